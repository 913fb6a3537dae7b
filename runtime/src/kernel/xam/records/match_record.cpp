/*
 * Writes each finished match into a TOML file of its own. CommitLocalMatchRecord makes the folder,
 * locks it, picks a name that is still free and saves there what the Describe functions build from
 * the inside out: properties, views, writes, then the match. Nothing is returned to the caller;
 * success and failure both go to the log.
 */
#include "match_record.h"

#include <compat/folder_lock.h>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <orvane/core/log.h>
#include <orvane/core/toml_file.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/user_profile.h>

#include "record_files.h"

namespace orvane::kernel::xam {
namespace {

// The code is the index into the list, so the order of the names matters: 2 gives "int64", and 8
// or more gives "unknown".
std::string_view TypeName(uint8_t type_code) {
  constexpr std::string_view kNames[] = {"context",         "int32", "int64",  "double",
                                         "wstring_utf16be", "float", "binary", "datetime_filetime"};
  return type_code < std::size(kNames) ? kNames[type_code] : "unknown";
}

// IDs are written as hex text of fixed width. The value goes in as the text it already is, so no
// digits get lost, whatever its type.
toml::table Describe(const SessionStatView& view) {
  toml::array properties;
  for (const SessionStatProperty& property : view.properties) {
    properties.push_back(toml::table{{"id", Hex32(property.property_id)},
                                     {"type", TypeName(property.type_code)},
                                     {"value", property.value}});
  }
  return toml::table{{"id", Hex32(view.view_id)}, {"properties", std::move(properties)}};
}

// Keeps the writes apart even if several are about the same player; only LanDatabase brings them
// together.
toml::table Describe(const SessionStatWrite& write) {
  toml::array views;
  for (const SessionStatView& view : write.views) views.push_back(Describe(view));
  return toml::table{{"xuid", Hex64(write.xuid)}, {"views", std::move(views)}};
}

toml::table Describe(const system::KernelState& kernel_state, const FinishedMatch& match) {
  toml::array writes;
  for (const SessionStatWrite& write : match.track.stat_writes) writes.push_back(Describe(write));
  // Whole milliseconds, with the rest cut off: 2.9996 seconds are written as 2999.
  const auto duration = std::chrono::duration_cast<std::chrono::milliseconds>(
      match.ended_at - match.track.started_at);
  // XUIDs go in as hex text because TOML integers are signed and one with the top bit set would
  // not fit. The session ID becomes 16 digits, two for each of its 8 bytes. The local player is
  // looked up at the time of saving, not taken from the match.
  return toml::table{{"version", 1},
                     {"kind", "xsession_stat_record"},
                     {"playable_replay", false},
                     {"title_id", Hex32(kernel_state.title_id())},
                     {"session_object", Hex32(match.session_handle)},
                     {"session_id", fmt::format("{:02X}", fmt::join(match.session_id, ""))},
                     {"owner_xuid", Hex64(match.owner_xuid)},
                     {"host_xuid", Hex64(match.host_xuid)},
                     {"local_xuid", Hex64(kernel_state.user_profile()->xuid())},
                     {"local_name", kernel_state.user_profile()->name()},
                     {"is_host", match.is_host},
                     {"public_slots", match.public_slots},
                     {"private_slots", match.private_slots},
                     {"member_count", match.member_count},
                     {"started_at_utc", FormatUtcTime(match.track.started_at)},
                     {"ended_at_utc", FormatUtcTime(match.ended_at)},
                     {"duration_ms", duration.count()},
                     {"stat_writes", std::move(writes)}};
}

// A flush and the end that follows it often fall into the same second.
std::filesystem::path FreeName(const std::filesystem::path& folder, const FinishedMatch& match) {
  // The second in which the match ended, then the session handle as eight hex digits, so 42 ends
  // the stem with "_0000002A".
  const std::string stem = fmt::format(
      "match_{}_{:08X}", FormatUtcTime(match.ended_at, "%Y%m%d_%H%M%S"), match.session_handle);
  std::filesystem::path path = folder / (stem + ".toml");
  std::error_code ignored;
  // The first file has no number, the next ones end in "_2", "_3" and so on. If the check itself
  // fails, exists() returns false and the loop ends; saving then shows what is wrong. A name is
  // only sure to stay free while the caller holds the folder lock.
  for (int number = 2; std::filesystem::exists(path, ignored); ++number) {
    path = folder / fmt::format("{}_{}.toml", stem, number);
  }
  return path;
}

}  // namespace

void CommitLocalMatchRecord(const system::KernelState& kernel_state, const FinishedMatch& match) {
  const std::filesystem::path folder = RecordsRoot(kernel_state) / "replays" / "local";
  std::error_code no_folder;
  // With an error code to fill, this does not throw, and a folder that already exists is no error.
  // It has to come before the lock, which is taken on that folder.
  std::filesystem::create_directories(folder, no_folder);
  if (no_folder) {
    log::Error(log::krnl_category(), "Could not create local match-record directory '{}': {}",
               folder.string(), no_folder.message());
    return;
  }
  const compat::FolderLock lock(folder);  // from finding a name until it is taken
  const std::filesystem::path path = FreeName(folder, match);
  // The first line starts with "#", which makes it a TOML comment: people see it and parsers skip
  // it.
  const std::string error =
      SaveTomlFile(path, Describe(kernel_state, match),
                   {.first_line = "# Veyra local match metadata; not a playable replay"});
  // An empty text means that the file was saved.
  if (error.empty()) {
    log::Info(log::krnl_category(), "Saved local match record '{}' (stat writes={})", path.string(),
              match.track.stat_writes.size());
  } else {
    log::Error(log::krnl_category(), "Could not commit local match record '{}': {}", path.string(),
               error);
  }
}

}  // namespace orvane::kernel::xam
