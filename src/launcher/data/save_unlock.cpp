/*
 * Edits the active player's save in place of a running game. The profile's xuid and the title id
 * lead to a folder, the first fitting save below it is read whole into memory, a backup is
 * written, and only then is the memory copy patched and put back over the file. Each stage that
 * fails ends the run with its own status text, so the order of the stages is what keeps the save
 * unchanged on failure.
 */
#include "launcher/data/save_unlock.h"

#include <fmt/core.h>
#include <orvane/core/endian.h>
#include <orvane/core/file_replacement.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/string.h>
#include <sysinfoapi.h>

#include <algorithm>
#include <cctype>
#include <charconv>

#include "launcher/data/running_game.h"
#include "launcher/data/settings_table.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;

constexpr char kSaveName[] = "PYRAL_K.S";
constexpr std::string_view kFormatTag = "\x82\x05\x6A\x38";
// ApplySaveUnlock relies on this minimum: the four bytes of money at 0x11C68 lie below 0x12400, so
// they need no range check of their own.
constexpr size_t kSmallestSave = 0x12400;
constexpr size_t kLargestSave = 128 << 20;
constexpr size_t kContentFlagsOffset = 0xEF00;
constexpr size_t kMoneyOffset = 0x11C68;
constexpr uint32_t kMostMoney = 9'999'999;
constexpr size_t kRecordLength = 6;
constexpr size_t kXuidLength = 16;

struct UnlockRecord {
  size_t offset;  // in the save
  uint8_t value;
};

// Splits 24 bits into a 16-bit offset and a byte: "003702" gives offset 0xEF00 + 0x37 = 0xEF37 and
// value 2. The checks before the conversion admit exactly six upper-case digits, so from_chars
// cannot fail or overflow and its result is not looked at.
std::optional<UnlockRecord> DecodeRecord(std::string_view text) {
  if (text.size() != kRecordLength || text.find_first_not_of("0123456789ABCDEF") != text.npos) {
    return std::nullopt;
  }
  uint32_t digits = 0;
  std::from_chars(text.data(), text.data() + text.size(), digits, 16);
  return UnlockRecord{kContentFlagsOffset + (digits >> 8), static_cast<uint8_t>(digits)};
}

// The text names a folder, so it must not be able to name any other place.
std::optional<std::string> ReadActiveXuid(const fs::path& saves) {
  std::string xuid =
      ReadSettingString(LoadSettingsTable(saves / "profile.toml"), "user_profile_xuid", "");
  // The parameter is unsigned because isalnum is undefined for negative char values, which bytes
  // of UTF-8 text may be.
  const bool is_name = std::ranges::all_of(xuid, [](unsigned char c) { return std::isalnum(c); });
  if (xuid.size() != kXuidLength || !is_name) return std::nullopt;
  return xuid;
}

bool IsSave(const fs::directory_entry& entry) {
  std::error_code error;
  const std::string name = entry.path().filename().string();
  // On failure file_size returns the largest possible number, which passes the comparison, so the
  // error has to be tested after it.
  return orvane::string::stricmp(name.c_str(), kSaveName) == 0 && entry.is_regular_file(error) &&
         entry.file_size(error) >= kSmallestSave && !error;
}

std::optional<fs::path> FindActiveSave(const fs::path& saves, std::optional<uint32_t> title_id) {
  const std::optional<std::string> xuid = ReadActiveXuid(saves);
  if (!xuid || !title_id) return std::nullopt;
  const fs::path root =
      orvane::filesystem::SpellAsOnDisk(saves / *xuid / fmt::format("{:08X}", *title_id));
  std::error_code error;
  // symlink_status does not follow a link, so a title folder that is itself a link is refused.
  if (!fs::is_directory(fs::symlink_status(root, error))) return std::nullopt;
  fs::recursive_directory_iterator walk(root, fs::directory_options::skip_permission_denied, error);
  // By name, since the disk's order is chance: a copy that the player keeps beside it comes later.
  std::optional<fs::path> first;
  for (; !error && walk != end(walk); walk.increment(error)) {
    // A save that somebody passed on may have links to anywhere.
    if (IsSave(*walk) && !orvane::filesystem::LeadsOutOf(saves, walk->path()) &&
        (!first || walk->path() < *first)) {
      first = walk->path();
    }
  }
  return first;
}

std::optional<std::string> ReadSave(const fs::path& path) {
  std::error_code error;
  // A size that cannot be read comes back as the largest number and is refused here too, before
  // any memory is spent on the contents.
  if (fs::file_size(path, error) > kLargestSave) return std::nullopt;
  std::optional<std::string> save = orvane::ReadWholeFile(path);
  if (!save || save->size() < kSmallestSave || !save->starts_with(kFormatTag)) return std::nullopt;
  return save;
}

bool WriteFileAtomically(const fs::path& path, std::string_view bytes) {
  orvane::FileReplacement file(path);
  file.Write(bytes);
  return file.Commit();
}

// Whole and on the disk before the save is touched, and never in the place of an earlier one.
bool WriteBackup(const fs::path& folder, std::string_view save) {
  SYSTEMTIME now;
  GetLocalTime(&now);
  const fs::path path =
      folder / fmt::format("PYRAL_K_before_unlock_{:04}{:02}{:02}_{:02}{:02}{:02}.bak", now.wYear,
                           now.wMonth, now.wDay, now.wHour, now.wMinute, now.wSecond);
  std::error_code error;
  fs::create_directories(folder, error);
  // Looking at the link itself makes even a dangling link count as a taken name. The name is exact
  // to the second, so a second run within the same second fails here instead of replacing the
  // first backup.
  return !error && !fs::exists(fs::symlink_status(path, error)) && WriteFileAtomically(path, save);
}

}  // namespace

bool ApplySaveUnlock(std::span<uint8_t> save, std::string_view unlock_table) {
  // The table comes from a text file, which may end its one line.
  unlock_table = unlock_table.substr(0, unlock_table.find_last_not_of("\r\n") + 1);
  if (save.size() < kSmallestSave || unlock_table.empty()) return false;
  for (size_t at = 0; at < unlock_table.size(); at += kRecordLength) {
    const std::optional<UnlockRecord> record = DecodeRecord(unlock_table.substr(at, kRecordLength));
    if (!record || record->offset >= save.size()) return false;
    save[record->offset] = record->value;
  }
  // Stored after the records, so the money wins even if a record's offset falls on these bytes.
  orvane::StoreBigEndian<uint32_t>(&save[kMoneyOffset], kMostMoney);
  return true;
}

std::u16string_view UnlockActiveSave(const fs::path& program_folder, const SaveUnlockData& data) {
  const fs::path saves = program_folder / "saves";
  const std::optional<fs::path> path = FindActiveSave(saves, data.title_id);
  if (!path) return u"NO ACTIVE SAVE FOUND";
  std::optional<std::string> save = ReadSave(*path);
  if (!save) return u"SAVE FORMAT DID NOT MATCH";
  if (!WriteBackup(saves / "backups", *save)) return u"BACKUP FAILED - SAVE WAS NOT CHANGED";
  const std::span bytes(reinterpret_cast<uint8_t*>(save->data()), save->size());
  // The records change only the copy in memory. If a later one is damaged, the write is skipped
  // and the half-patched bytes are dropped.
  if (!ApplySaveUnlock(bytes, data.unlock_table) || !WriteFileAtomically(*path, *save)) {
    return u"UNLOCK FAILED - BACKUP IS SAFE";
  }
  return u"ALL CONTENT UNLOCKED + MAX MOZA";
}

std::u16string_view RunSaveUnlock(const fs::path& program_folder, const SaveUnlockData& data) {
  if (IsGameRunningElsewhere()) return u"CLOSE THE GAME BEFORE EDITING THE SAVE";
  return UnlockActiveSave(program_folder, data);
}

}  // namespace veyra
