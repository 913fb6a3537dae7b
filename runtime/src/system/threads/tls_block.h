// What each thread has for itself: a copy of the image's data, and slots of a word each after it.
#pragma once

#include <orvane/system/xex_format.h>

#include <cstdint>
#include <optional>

namespace orvane::system {

inline constexpr uint32_t kTlsSlotSize = 4;

struct TlsBlock {
  uint32_t data_size;
  uint32_t total_size;
};

// Nothing when the image asks for something impossible.
inline std::optional<TlsBlock> LayOutTlsBlock(const runtime::XexTlsInfo& info, uint32_t image_base,
                                              uint32_t image_size) {
  // Slots come in fours, since processes give them away so.
  const uint64_t slots = (uint64_t{info.slot_count} + 3) / 4 * 4;
  const uint64_t total_size = info.data_size + slots * kTlsSlotSize;
  const uint64_t source_offset = info.raw_data_address - image_base;
  const bool is_source_in_image =
      info.raw_data_size == 0 ||
      (info.raw_data_address >= image_base && source_offset + info.raw_data_size <= image_size);
  if (total_size > UINT32_MAX || info.raw_data_size > info.data_size || !is_source_in_image) {
    return std::nullopt;
  }
  return TlsBlock{info.data_size, static_cast<uint32_t>(total_size)};
}

}  // namespace orvane::system
