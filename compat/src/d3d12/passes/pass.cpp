#include "pass.h"

#include <algorithm>

namespace compat::d3d12 {

using dxbc::OperandType;

const shader::ResourceRange* PassInput::Find(OperandType type, uint32_t register_index) const {
  const auto& ranges = stage_.program->declarations.resources;
  const auto found = std::ranges::find_if(ranges, [&](const shader::ResourceRange& range) {
    return range.type == type && range.first == register_index;
  });
  return found == ranges.end() ? nullptr : &*found;
}

bool PassInput::Covers(uint32_t width, uint32_t height) const {
  const auto& group = stage_.program->declarations.thread_group_size;
  return groups_[0] * group[0] >= width && groups_[1] * group[1] >= height && groups_[2] == 1;
}

std::span<const uint32_t> PassInput::Constants() const {
  const auto* range = Find(OperandType::kConstantBuffer, 0);
  return range ? resources_.FindConstantBuffer(*range, 0) : std::span<const uint32_t>();
}

shader::BufferView PassInput::Buffer(uint32_t register_index) const {
  const auto* range = Find(OperandType::kResource, register_index);
  return range ? resources_.FindBuffer(*range, register_index) : shader::BufferView();
}

const TextureView* PassInput::FindPicture(OperandType type, uint32_t register_index) const {
  const auto* range = Find(type, register_index);
  const TextureView* view = range ? resources_.FindView(*range, register_index) : nullptr;
  const bool is_picture = view && view->texture && view->shape == TextureView::Shape::kArray &&
                          view->sample_count == 1 && view->slice_count == 1;
  return is_picture ? view : nullptr;
}
const TextureView* PassInput::Texture(uint32_t register_index) const {
  return FindPicture(OperandType::kResource, register_index);
}
const TextureView* PassInput::WritableTexture(uint32_t register_index) const {
  return FindPicture(OperandType::kUnorderedAccessView, register_index);
}

const PassKind* FindPass(const shader::Checksum& checksum) {
  for (const std::span<const PassKind> kinds : {GammaPasses(), FxaaPasses()}) {
    const auto found = std::ranges::find(kinds, checksum, &PassKind::checksum);
    if (found != kinds.end()) return &*found;
  }
  return nullptr;
}

}  // namespace compat::d3d12
