#include "profile/profile_identity.h"

#include <fmt/core.h>
#include <orvane/core/cvar.h>
#include <orvane/core/file_replacement.h>
#include <orvane/core/log.h>
#include <orvane/core/tell_player.h>
#include <orvane/core/toml_file.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/xam/user_profile.h>
#include <orvane/system/xam/xuid.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <random>
#include <stdexcept>

namespace veyra {
namespace {

namespace cvar = orvane::cvar;
namespace fs = std::filesystem;
namespace log = orvane::log;
using orvane::TellPlayer;
using orvane::filesystem::PathToUtf8;
using orvane::system::xam::IsPlayerXuid;
using orvane::system::xam::ParseXuid;
using orvane::system::xam::UserProfile;

constexpr std::string_view kProfileFile = "profile.toml";
constexpr std::string_view kUsedXuidsFile = "used_xuids.txt";
// The file's keys, which are also the runtime's variables
constexpr std::string_view kNameKey = "user_profile_name";
constexpr std::string_view kXuidKey = "user_profile_xuid";
constexpr std::string_view kMachineKey = "user_profile_machine";

std::string_view Environment(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "";
}

std::string FormatId(uint64_t id) {
  return fmt::format("{:016X}", id);
}

bool IsNameCharacter(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == ' ' ||
         c == '_' || c == '-';
}

bool IsValidXuid(uint64_t xuid) {
  return IsPlayerXuid(xuid) && xuid != UserProfile::kFallbackXuid;
}

bool IsValid(const ProfileIdentity& identity) {
  return identity.name == SanitizeProfileName(identity.name) && IsValidXuid(identity.xuid);
}

std::set<uint64_t> XuidsOfFolders(const fs::path& save_root) {
  constexpr size_t kFolderNameSize = 16;
  std::set<uint64_t> xuids;
  for (const orvane::filesystem::FileInfo& entry : orvane::filesystem::ListFiles(save_root)) {
    const std::string name = PathToUtf8(entry.name);
    const auto xuid = name.size() == kFolderNameSize ? ParseXuid(name) : std::nullopt;
    if (xuid && entry.type == orvane::filesystem::FileInfo::Type::kDirectory) xuids.insert(*xuid);
  }
  return xuids;
}

std::set<uint64_t> XuidsOfFile(const fs::path& save_root) {
  std::set<uint64_t> xuids;
  std::ifstream file(save_root / kUsedXuidsFile);
  for (std::string line; std::getline(file, line);) {
    if (line.ends_with('\r')) line.pop_back();  // the saves may have come from another system
    if (const std::optional<uint64_t> xuid = ParseXuid(line)) xuids.insert(*xuid);
  }
  return xuids;
}

bool HasSaves(const fs::path& save_root, uint64_t xuid) {
  const fs::path folder = orvane::filesystem::SpellAsOnDisk(save_root / FormatId(xuid));
  if (orvane::filesystem::LeadsOutOf(save_root, folder)) return false;
  std::error_code error;
  fs::recursive_directory_iterator walk(folder, error);
  for (; !error && walk != end(walk); walk.increment(error)) {
    if (walk->is_regular_file(error)) return true;
  }
  return false;
}

fs::path ProfilePath(const fs::path& save_root) {
  return orvane::filesystem::SpellAsOnDisk(save_root / kProfileFile);
}

void TellAboutSaves(const fs::path& save_root, const std::set<uint64_t>& xuids,
                    std::string_view news) {
  std::string values;
  for (const uint64_t xuid : xuids) {
    values += fmt::format("{}\"{}\"", values.empty() ? "" : " or ", FormatId(xuid));
  }
  TellPlayer(fmt::format(
      "{} To go on with earlier saves, end the game and change {} in {} to {}. Two PCs with the "
      "same one do not find each other's games.",
      news, kXuidKey, PathToUtf8(ProfilePath(save_root)), values));
}

// The player whose profile was lost, as far as the saves tell. Those of somebody who never played
// here were copied: that player still has the XUID.
std::optional<uint64_t> FindLostXuid(const fs::path& save_root) {
  std::set<uint64_t> xuids = XuidsOfFolders(save_root);
  std::erase_if(xuids,
                [&](uint64_t xuid) { return !IsValidXuid(xuid) || !HasSaves(save_root, xuid); });
  if (xuids.empty()) return std::nullopt;
  const bool was_player = fs::is_regular_file(ProfilePath(save_root)) ||
                          XuidsOfFile(save_root).contains(*xuids.begin());
  if (xuids.size() == 1 && was_player) return *xuids.begin();
  const std::string others =
      xuids.size() == 1 ? "another player has" : fmt::format("{} players have", xuids.size());
  TellAboutSaves(save_root, xuids,
                 fmt::format("There is no valid player profile, and {} saves in {}. A new player "
                             "begins.",
                             others, PathToUtf8(save_root)));
  return std::nullopt;
}

// Only the profile's own keys count: the file may have come with somebody else's saves.
void ApplyProfileFile(const fs::path& path) {
  const orvane::TomlDocument document = orvane::ReadTomlFile(path);
  if (document.state == orvane::TomlDocument::State::kUnreadable) {
    throw std::runtime_error(fmt::format("cannot read {}: {}", PathToUtf8(path), document.error));
  }
  if (document.is_damaged()) {
    log::Error(log::core_category(), "Failed to parse config {}: {}", PathToUtf8(path),
               document.error);
  }
  for (const std::string_view key : {kNameKey, kXuidKey, kMachineKey}) {
    if (const auto* const text = document.table[key].as_string()) {
      cvar::SetFlagByName(key, text->get());
    } else if (const auto* const number = document.table[key].as_integer()) {
      cvar::SetFlagByName(key, std::to_string(number->get()));
    }
  }
}

// What went wrong, or an empty text.
std::string Store(const fs::path& save_root, const ProfileIdentity& identity) {
  if (!IsValid(identity) || identity.machine_id != ComputeMachineId()) {
    return "The selected profile identity is invalid.";
  }
  std::error_code error;
  fs::create_directories(save_root, error);
  if (error) {
    std::error_code is_no_link;
    const fs::path target = fs::read_symlink(save_root, is_no_link);
    if (is_no_link) return "Could not create the saves folder: " + error.message();
    const bool is_there = fs::exists(save_root, error);
    return fmt::format("The saves folder is a link to {}{}", PathToUtf8(target),
                       error      ? ": " + error.message()
                       : is_there ? ", which is no folder."
                                  : ", which is not there.");
  }

  const fs::path path = ProfilePath(save_root);
  orvane::FileReplacement file(path,
                               {.follow_link = !orvane::filesystem::LeadsOutOf(save_root, path)});
  if (!file.is_open() || fs::is_directory(file.target(), error)) {
    return "Could not write saves/profile.toml.";
  }
  file.Write(fmt::format(
      "# Tavric Veyra Recomp player profile\n{} = \"{}\"\n{} = \"{}\"\n{} = \"{}\"\n", kNameKey,
      identity.name, kXuidKey, FormatId(identity.xuid), kMachineKey, identity.machine_id));
  const toml::table old = orvane::ReadTomlFile(path).table;
  // One with a typing error still tells which saves were the player's.
  const bool is_readable = IsValidXuid(ParseXuid(old[kXuidKey].value_or("")).value_or(0));
  const fs::path kept = is_readable ? fs::path() : file.KeepOldFile(".unreadable");
  if (!file.Commit()) return "Could not finish writing saves/profile.toml.";
  if (!kept.empty()) {
    TellPlayer(fmt::format(
        "The player profile was damaged and is kept as {}. The player's saves are now those in {}.",
        PathToUtf8(kept), PathToUtf8(save_root / FormatId(identity.xuid))));
  }
  return "";
}

bool Activate(const ProfileIdentity& identity) {
  return cvar::SetFlagByName(kNameKey, identity.name) &&
         cvar::SetFlagByName(kXuidKey, FormatId(identity.xuid)) &&
         cvar::SetFlagByName(kMachineKey, identity.machine_id);
}

}  // namespace

std::optional<ProfileIdentity> LoadProfileIdentity(const fs::path& save_root) {
  const fs::path path = ProfilePath(save_root);
  if (!fs::is_regular_file(path)) return std::nullopt;
  ApplyProfileFile(path);

  // Whatever the player has made of the name, the saves belong to the XUID.
  ProfileIdentity identity = {.name = SanitizeProfileName(cvar::GetFlagValue(kNameKey)),
                              .xuid = ParseXuid(cvar::GetFlagValue(kXuidKey)).value_or(0),
                              .machine_id = ComputeMachineId()};
  if (!IsValid(identity)) {
    log::Warn(log::core_category(), "Ignoring invalid player profile at {}", PathToUtf8(path));
    return std::nullopt;
  }
  if (cvar::GetFlagValue(kMachineKey) != identity.machine_id) {
    TellPlayer("Player profile belongs to another PC; a new XUID will be created");
    if (HasSaves(save_root, identity.xuid)) {
      TellAboutSaves(save_root, {identity.xuid},
                     fmt::format("The saves so far stay in {}.",
                                 PathToUtf8(save_root / FormatId(identity.xuid))));
    }
    identity.xuid = GenerateUniqueXuid(save_root);
  }
  return identity;
}

ProfileIdentity CreateProfileIdentity(const fs::path& save_root, std::string_view requested_name) {
  std::string_view name = requested_name;
  if (name.empty()) name = Environment("USERNAME");
  if (name.empty()) name = Environment("USER");
  const std::optional<uint64_t> lost_xuid = FindLostXuid(save_root);
  return {.name = SanitizeProfileName(name),
          .xuid = lost_xuid ? *lost_xuid : GenerateUniqueXuid(save_root),
          .machine_id = ComputeMachineId()};
}

bool SaveAndActivateProfileIdentity(const fs::path& save_root, const ProfileIdentity& identity,
                                    std::string* error) {
  std::string problem = Store(save_root, identity);
  if (problem.empty() && !Activate(identity)) {
    problem = "The runtime rejected the selected profile.";
  }
  if (!problem.empty()) {
    if (error) *error = std::move(problem);
    return false;
  }
  const fs::path used_xuids = save_root / kUsedXuidsFile;
  // Also that of copied saves: by now they are the player's own.
  if (!XuidsOfFile(save_root).contains(identity.xuid) &&
      !orvane::filesystem::LeadsOutOf(save_root, used_xuids)) {
    std::ofstream(used_xuids, std::ios::app) << FormatId(identity.xuid) + '\n';
  }
  log::Info(log::core_category(), "Active player profile: name='{}' xuid=0x{:016X} saves='{}'",
            identity.name, identity.xuid, PathToUtf8(save_root));
  return true;
}

std::string ComputeMachineId() {
  std::string text;
  for (const char* const name :
       {"COMPUTERNAME", "USERNAME", "USERDOMAIN", "PROCESSOR_IDENTIFIER", "NUMBER_OF_PROCESSORS"}) {
    const std::string_view value = Environment(name);
    if (!value.empty()) text += fmt::format("{}={}|", name, value);
  }
  if (text.empty()) text = "unknown-machine";

  // FNV-1a. Stored profiles depend on it: with another hash every player would get a new XUID.
  uint64_t hash = 0xCBF29CE484222325;
  for (const char c : text) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001B3;
  return FormatId(hash);
}

std::string SanitizeProfileName(std::string_view text) {
  const size_t first = text.find_first_not_of(' ');
  if (first == std::string_view::npos) return "Player";
  std::string name(text.substr(first, UserProfile::kMaxNameSize));
  std::ranges::replace_if(name, std::not_fn(IsNameCharacter), '_');
  return name.erase(name.find_last_not_of(' ') + 1);
}

std::set<uint64_t> ReadUsedXuids(const fs::path& save_root) {
  std::set<uint64_t> used = {UserProfile::kFallbackXuid};
  if (std::error_code error; !fs::is_symlink(save_root, error)) {
    used.merge(XuidsOfFolders(save_root));
  }
  used.merge(XuidsOfFile(save_root));
  return used;
}

uint64_t GenerateUniqueXuid(const fs::path& save_root) {
  constexpr uint64_t kPrefix = 0xB13E000000000000;
  constexpr uint64_t kFreeBits = 0xFFFFFFFFFFFF;
  constexpr int kMaxDraws = 1024;
  const std::set<uint64_t> used = ReadUsedXuids(save_root);
  const auto now = static_cast<uint64_t>(
      std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count());
  std::random_device entropy;
  std::seed_seq seed = {entropy(),
                        entropy(),
                        entropy(),
                        entropy(),
                        static_cast<uint32_t>(now),
                        static_cast<uint32_t>(now >> 32)};
  std::mt19937_64 random(seed);
  // Counting on from the clock ends even when the generator does not help.
  for (uint64_t attempt = 0;; ++attempt) {
    const uint64_t bits = attempt < kMaxDraws ? random() : now + (attempt - kMaxDraws);
    const uint64_t xuid = kPrefix | (bits & kFreeBits);
    if (!used.contains(xuid)) return xuid;
  }
}

}  // namespace veyra
