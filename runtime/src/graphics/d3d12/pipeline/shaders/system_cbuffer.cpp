/*
 * Lists system constants in the interface of a generated shader and builds the operands that read
 * them, both from GetSystemConstantInfo, so that declaration and reads agree.
 */
#include "system_cbuffer.h"

#include <algorithm>

namespace orvane::graphics::d3d12 {

using namespace dxbc;

void AddSystemConstants(ShaderInterface& interface,
                        std::initializer_list<SystemConstant> constants) {
  ShaderInterface::Buffer& buffer = interface.buffers.emplace_back();
  buffer.name = kSystemCbufferName;
  for (const SystemConstant constant : constants) {
    const SystemConstantInfo& info = GetSystemConstantInfo(constant);
    const VariableType type = info.is_float ? VariableType::kFloat : VariableType::kUInt;
    buffer.constants.push_back(
        {std::string(info.name), info.offset, info.size,
         interface.FindOrAddType(DescribeType(type, info.components, info.elements))});
    // Each pass overwrites the size, so the constant with the highest offset has to come last.
    buffer.size = info.offset + info.size;
  }
}

Src ReadSystemConstant(SystemConstant constant, uint32_t element) {
  constexpr uint32_t kVectorSize = 16;
  const SystemConstantInfo& info = GetSystemConstantInfo(constant);
  const uint32_t first = info.offset % kVectorSize / sizeof(uint32_t);
  // Two components at byte 24 lie in vector 1 from z up; repeating the last one gives zwww.
  const auto component = [&](uint32_t i) { return first + std::min(i, info.components - 1); };
  return Src::CB(0, 0, info.offset / kVectorSize + element,
                 Swizzle::Of(component(0), component(1), component(2), component(3)));
}

}  // namespace orvane::graphics::d3d12
