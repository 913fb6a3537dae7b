/*
 * Moves a title's settings between memory and the files of one folder. LoadSettings and
 * SaveSettings both resolve the folder, hold a SettingFolder while they work in it, and first read
 * what an earlier save left unfinished. A load finishes that save and then reads the remaining ids
 * from their own files. A save lays its new values over the unfinished ones, and if there is more
 * than one new value or something was left over, writes them all to the unfinished file before the
 * single files.
 */
#include "setting_files.h"

#include <compat/folder_lock.h>
#include <fmt/core.h>
#include <orvane/core/byte_reader.h>
#include <orvane/core/file_replacement.h>
#include <orvane/core/log.h>
#include <orvane/system/xam/content_manager.h>

#include <system_error>

namespace orvane::system::xam {
namespace {

constexpr const char* kUnfinishedName = "unfinished";

// Before the bytes of each setting in the unfinished save
struct SettingHeader {
  be_u32 id;
  // Counts the value alone, without these 8 bytes. A setting of 1 byte thus takes 9 bytes in the
  // file.
  be_u32 size;
};

// The lock is held from construction to destruction, so one object must span reading the
// unfinished save and finishing it. path_ is declared before lock_ because members are initialised
// in that order and the lock is made from the path.
class SettingFolder {
 public:
  SettingFolder(const ContentManager& content, std::filesystem::path path)
      : content_(content), path_(std::move(path)), lock_(path_) {}

  std::optional<std::string> Read(uint32_t id) const { return ReadFile(NameOf(id)); }

  SettingValues ReadUnfinished(const std::set<uint32_t>& ids) const {
    const std::string bytes = ReadFile(kUnfinishedName).value_or("");
    const ByteReader reader(bytes.data(), bytes.size());
    SettingValues values;
    for (size_t at = 0; const auto header = reader.Read<SettingHeader>(at);) {
      at += sizeof *header;
      // The header was read whole, so `at` is at most the file's size and the subtraction cannot
      // wrap. A value that is cut off ends the reading, and those before it still count.
      if (header->size > bytes.size() - at) break;
      // An unknown id is skipped, but its size still moves the position on to the next header. Of
      // two values with one id the later counts.
      if (ids.contains(header->id)) values[header->id] = bytes.substr(at, header->size);
      at += header->size;
    }
    return values;
  }

  bool WriteUnfinished(const SettingValues& values) const {
    std::string bytes;
    for (const auto& [id, value] : values) {
      const SettingHeader header = {id, static_cast<uint32_t>(value.size())};
      bytes.append(reinterpret_cast<const char*>(&header), sizeof header) += value;
    }
    return WriteFile(kUnfinishedName, bytes);
  }

  // What cannot be written stays unfinished.
  bool Finish(const SettingValues& values) const {
    for (const auto& [id, value] : values) {
      if (!WriteFile(NameOf(id), value)) return false;
    }
    std::error_code ignored;
    // Comes after the last file is written, since until then this is the one complete copy. If the
    // removal fails, the next use writes the same values again.
    std::filesystem::remove(path_ / kUnfinishedName, ignored);
    return true;
  }

 private:
  static std::string NameOf(uint32_t id) { return fmt::format("{:08X}", id); }

  std::optional<std::string> ReadFile(const std::string& name) const {
    return ReadWholeFile(content_.Locate(path_ / name));
  }
  bool WriteFile(const std::string& name, std::string_view bytes) const {
    FileReplacement file(content_.Locate(path_ / name));
    file.Write(bytes);
    if (file.Commit()) return true;
    log::Error(log::sys_category(), "Could not save profile setting '{}': {}",
               (path_ / name).string(), file.error());
    return false;
  }

  const ContentManager& content_;
  const std::filesystem::path path_;
  const compat::FolderLock lock_;
};

}  // namespace

SettingValues LoadSettings(const ContentManager& content, const std::set<uint32_t>& ids) {
  const std::filesystem::path path = content.ResolveProfileSettingsPath();
  if (path.empty()) return {};  // behind a link, of which the player was told
  const SettingFolder folder(content, path);
  SettingValues values = folder.ReadUnfinished(ids);
  // The result does not matter here: the values are already in memory and are returned even if a
  // file could not be written.
  if (!values.empty()) folder.Finish(values);
  for (const uint32_t id : ids) {
    // The unfinished save is newer than the setting's own file, which may still hold the older
    // value.
    if (values.contains(id)) continue;
    if (std::optional<std::string> bytes = folder.Read(id)) values[id] = std::move(*bytes);
  }
  return values;
}

bool SaveSettings(const ContentManager& content, const std::set<uint32_t>& ids,
                  const SettingValues& new_values) {
  const std::filesystem::path path = content.ResolveProfileSettingsPath();
  if (path.empty()) return false;
  std::error_code no_folder;
  std::filesystem::create_directories(path, no_folder);
  if (no_folder) {
    log::Error(log::sys_category(), "Could not create the folder of profile settings '{}': {}",
               path.string(), no_folder.message());
    return false;
  }
  const SettingFolder folder(content, path);
  SettingValues values = folder.ReadUnfinished(ids);
  // A single value cannot end up half saved with others, so it goes straight to its file. With a
  // save left over it must join that one, or finishing it later would bring back the older value.
  const bool is_one_file = values.empty() && new_values.size() == 1;
  for (const auto& [id, value] : new_values) values[id] = value;
  if (is_one_file) return folder.Finish(values);
  if (!folder.WriteUnfinished(values)) return false;
  // Once the unfinished file is written the save counts as done, as the next use can finish it.
  folder.Finish(values);
  return true;
}

}  // namespace orvane::system::xam
