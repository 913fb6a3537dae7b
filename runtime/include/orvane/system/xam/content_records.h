// What names a package of content, in guest memory and in the package's header file.
#pragma once

#include <orvane/core/endian.h>

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

namespace orvane::system::xam {

inline constexpr uint32_t kRunningTitle = 0xFFFFFFFF;  // as a title id
inline constexpr uint64_t kCallersXuid = UINT64_MAX;   // as an owner; 0 means the same
inline constexpr uint32_t kSavedGameContent = 1;
inline constexpr uint32_t kSharedContent = 2;  // belongs to no user

struct XCONTENT_DATA {
  // Neither need be well-formed text.
  std::u16string display_name_text() const {
    return {display_name, std::ranges::find(display_name, u'\0', &be<char16_t>::get)};
  }
  std::string_view file_name_text() const {
    return {file_name, std::ranges::find(file_name, '\0')};
  }

  be_u32 device_id;
  be_u32 content_type;
  be<char16_t> display_name[128];
  char file_name[42];  // without a NUL when it is full
  uint8_t reserved_306[2];
};
static_assert(sizeof(XCONTENT_DATA) == 308);

struct XCONTENT_OWNED_DATA : XCONTENT_DATA {
  uint8_t reserved_308[4];
  be_u64 xuid;
  be_u32 title_id;
  uint8_t reserved_324[4];
};
static_assert(sizeof(XCONTENT_OWNED_DATA) == 328);

}  // namespace orvane::system::xam
