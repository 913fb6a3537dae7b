// For tests: a primitive processor whose index buffers are plain memory.
#pragma once

#include <orvane/graphics/primitives/primitive_processor.h>

#include <vector>

namespace orvane::graphics {

class TestPrimitiveProcessor final : public PrimitiveProcessor {
 public:
  TestPrimitiveProcessor(const RegisterFile& registers, memory::Memory& memory, TraceWriter& trace,
                         SharedMemory& shared_memory, const HostAbilities& host)
      : PrimitiveProcessor(registers, memory, trace, shared_memory) {
    InitializeCommon(host);
  }

  using PrimitiveProcessor::EndFrame;

  std::vector<uint8_t> builtin;
  std::vector<std::vector<uint8_t>> converted;  // By handle, and of the very size that was asked.
  // Runs in the middle of a conversion; false makes it fail.
  std::function<bool()> on_request = [] { return true; };

 private:
  bool InitializeBuiltinIndexBuffer(size_t size, std::function<void(void*)> fill) override {
    builtin.resize(size);
    fill(builtin.data());
    return true;
  }
  void* RequestConvertedIndexBuffer(xenos::IndexFormat format, uint32_t count, bool, uint32_t,
                                    size_t& handle) override {
    if (!on_request()) return nullptr;
    handle = converted.size();
    std::vector<uint8_t>& buffer = converted.emplace_back(count * xenos::GetIndexSize(format));
    if (buffer.empty()) buffer.reserve(1);
    return buffer.data();
  }
};

}  // namespace orvane::graphics
