// What the exports for saves and downloadable content share. Names go to the content manager as the
// game gave them: it alone makes paths, and knows which names cannot be.
#pragma once

#include <orvane/platform/lossy_text.h>
#include <orvane/system/xam/content_manager.h>
#include <orvane/system/xam/user_profile.h>

#include <string>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {

using system::xam::XCONTENT_DATA;
using system::xam::XCONTENT_OWNED_DATA;

inline system::xam::ContentManager& Content() {
  return *kernel_state()->content_manager();
}

inline uint64_t ActiveXuid() {
  return kernel_state()->user_profile()->xuid();
}

inline std::string_view RootNameOf(mapped_string root_name) {
  return root_name ? root_name.get() : "";
}

// As the caller's own, of the running title, and without what lies past the ends of its names.
inline XCONTENT_OWNED_DATA Widen(const XCONTENT_DATA& record) {
  XCONTENT_OWNED_DATA wide{};
  wide.device_id = record.device_id;
  wide.content_type = record.content_type;
  WriteGuestText(wide.display_name, record.display_name_text());
  record.file_name_text().copy(wide.file_name, sizeof wide.file_name);
  wide.title_id = system::xam::kRunningTitle;
  return wide;
}

// As whom to ask the content manager for the package: the player, or nobody for what all players
// have. That is shared content, and a save in their folder unless the player has one of the name.
inline uint64_t CallerFor(const XCONTENT_OWNED_DATA& record) {
  if (record.content_type == system::xam::kSharedContent) return 0;
  const uint64_t player = ActiveXuid();
  const bool is_everyones =
      !Content().ContentExists(player, record) && Content().ContentExists(0, record);
  return is_everyones ? 0 : player;
}

// For the log.
inline std::string DescribeNames(const XCONTENT_DATA& record) {
  return fmt::format("file='{}' display='{}'", string::ToValidUtf8(record.file_name_text()),
                     string::ToUtf8Lossy(record.display_name_text()));
}

}  // namespace orvane::kernel::xam
