/*
 * Holds the local player's identity and settings, and hands settings out as guest records. The
 * constructor takes XUID and name from the cvars and adds the defaults through AddSettings, the
 * same way that later values take. Title-specific settings also have files: AddSettings saves
 * them, and GetSetting loads them when a slot is not yet marked for the running title. The slots
 * are shared under mutex_, which LoadTitleSettings expects its caller to hold. kernel_state_ must
 * be set before a title-specific setting is requested or given a value.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/user_profile.h>
#include <orvane/system/xam/xuid.h>

#include <span>

#include "setting_files.h"

ORVANE_CVAR(std::string, user_profile_name, "User", "Profile",
            "Local profile name used by titles and system-link");
ORVANE_CVAR(std::string, user_profile_xuid, "B13EBABEBABEBABE", "Profile",
            "Hexadecimal local profile XUID used by titles and system-link")
    .lifecycle(orvane::cvar::Lifecycle::InitOnly);
ORVANE_CVAR(std::string, user_profile_machine, "", "Profile",
            "Owning machine key for the local player profile")
    .lifecycle(orvane::cvar::Lifecycle::InitOnly);

namespace orvane::system::xam {
namespace {

// The values are unsigned so that bit patterns can be written as they are. AddDefaultSettings
// casts them: 0xFFFF0000 becomes -65536 with the same bits.
constexpr std::pair<uint32_t, uint32_t> kDefaultIntegers[] = {
    {0x10040002, 0},   {0x10040003, 3},          {0x10040004, 0},          {0x10040005, 0},
    {0x10040006, 250}, {0x1004000C, 0},          {0x1004000D, 0},          {0x1004000E, 100},
    {0x10040012, 1},   {0x10040013, 0},          {0x10040015, 0},          {0x10040018, 0},
    {0x10040022, 1},   {0x1004001D, 0xFFFF0000}, {0x1004001E, 0xFF00FF00}, {0x10040023, 0},
    {0x10040024, 0},   {0x10040026, 0},          {0x10040027, 0},          {0x10040028, 0},
    {0x10040029, 0},   {0x10040038, 0},          {0x10040039, 0},
};
constexpr uint32_t kReputation = 0x5004000B;
constexpr uint32_t kMotto = 0x402C0011;
constexpr uint32_t kPictureKey = 0x4064000F;
constexpr uint32_t kTitleSettings[] = {0x63E83FFF, 0x63E83FFE, 0x63E83FFD};

uint64_t ConfiguredXuid() {
  const std::string text = cvars::user_profile_xuid();
  // Text that does not parse becomes 0, which is no player's XUID, so both cases end at the
  // fallback.
  if (const uint64_t xuid = ParseXuid(text).value_or(0); IsPlayerXuid(xuid)) return xuid;
  log::Warn(log::sys_category(),
            "Configured profile XUID '{}' is invalid; using the fallback identity", text);
  return UserProfile::kFallbackXuid;
}

std::string ConfiguredName() {
  // Made valid first, so that the cut falls between whole characters. The limit is in bytes: 14
  // ASCII letters and a two-byte letter make 16, and the last letter goes as a whole.
  const std::string name = string::ToValidUtf8(cvars::user_profile_name(), U'_');
  return std::string(name.empty() ? "User" : string::CutUtf8(name, UserProfile::kMaxNameSize));
}

void AppendBytes(std::span<const std::byte> bytes, X_USER_DATA& record,
                 UserProfile::ExtraData& extra) {
  const size_t offset = extra.stream.offset();
  // What does not fit leaves the stream where it is, so a smaller value may still follow. With 6
  // of 10 bytes used, 5 more are refused and the record gets an empty extent, but 3 more then go
  // to offset 6.
  if (bytes.empty() || offset + bytes.size() > extra.stream.data_length()) {
    record.set_extent({});
    return;
  }
  record.set_extent({.size = static_cast<uint32_t>(bytes.size()),
                     .address = extra.guest_address + static_cast<uint32_t>(offset)});
  extra.stream.Write(bytes.data(), bytes.size());
}

// LoadTitleSettings looks up each loaded id with at(), which holds because the ids come from the
// slots themselves.
template <typename Slots>
std::set<uint32_t> TitleSettingsIn(const Slots& settings_by_id) {
  std::set<uint32_t> ids;
  for (const auto& [id, slot] : settings_by_id) {
    if (UserProfile::Setting::IsTitleSpecific(id)) ids.insert(id);
  }
  return ids;
}

}  // namespace

void UserProfile::UnicodeSetting::Append(X_USER_DATA& record, ExtraData& extra) const {
  record.type = data_type;
  std::vector<be<char16_t>> units(value.begin(), value.end());
  // The terminating zero counts towards the size: "ab" takes 6 bytes. An empty text gets none, so
  // that its record has an empty extent.
  if (!units.empty()) units.emplace_back();
  AppendBytes(std::as_bytes(std::span(units)), record, extra);
}

void UserProfile::BinarySetting::Append(X_USER_DATA& record, ExtraData& extra) const {
  record.type = data_type;
  AppendBytes(std::as_bytes(std::span(value)), record, extra);
}

// Makes a new setting with the same id and leaves this one unchanged, as callers of GetSetting may
// still hold it.
std::unique_ptr<UserProfile::Setting> UserProfile::BinarySetting::Deserialize(
    std::vector<uint8_t> bytes) const {
  return std::make_unique<BinarySetting>(id, std::move(bytes));
}

UserProfile::UserProfile() : xuid_(ConfiguredXuid()), name_(ConfiguredName()) {
  log::Info(log::sys_category(), "User profile initialized: name='{}' xuid=0x{:016X}", name_,
            xuid_);
  AddDefaultSettings();
}

void UserProfile::AddDefaultSettings() {
  for (const auto& [id, value] : kDefaultIntegers) {
    AddSetting(std::make_unique<Int32Setting>(id, static_cast<int32_t>(value)));
  }
  AddSetting(std::make_unique<FloatSetting>(kReputation, 0.0f));
  AddSetting(std::make_unique<UnicodeSetting>(kMotto, u""));
  AddSetting(std::make_unique<UnicodeSetting>(kPictureKey, u"gamercard_picture_key"));
  for (const uint32_t id : kTitleSettings) AddSetting(std::make_unique<BinarySetting>(id));
}

bool UserProfile::AddSettings(std::vector<std::unique_ptr<Setting>> settings) {
  const std::lock_guard lock(mutex_);
  SettingValues values;
  for (std::unique_ptr<Setting>& setting : settings) {
    Slot& slot = settings_by_id_[setting->id];
    // Replaces the whole slot, including loaded_title. A title-specific setting without a value is
    // therefore looked up on the disk at the next request.
    slot = {.setting = std::move(setting)};
    // The defaults all stop here, which lets the constructor run before there is a kernel state.
    if (!slot.setting->has_value || !slot.setting->is_title_specific()) continue;
    // Also when the save fails: the older file must not be loaded over the value.
    slot.loaded_title = kernel_state_->title_id();
    const std::vector<uint8_t> bytes = slot.setting->Serialize();
    // If one call names an id twice, the later value is both kept and saved.
    values[slot.setting->id].assign(bytes.begin(), bytes.end());
  }
  // False means that the values were not saved. They are in their slots all the same and apply to
  // this run.
  return values.empty() ||
         SaveSettings(*kernel_state_->content_manager(), TitleSettingsIn(settings_by_id_), values);
}

bool UserProfile::AddSetting(std::unique_ptr<Setting> setting) {
  std::vector<std::unique_ptr<Setting>> settings;
  settings.push_back(std::move(setting));
  return AddSettings(std::move(settings));
}

// The shared pointer keeps the value alive for the caller when the slot gets another one after the
// lock is released.
std::shared_ptr<const UserProfile::Setting> UserProfile::GetSetting(uint32_t id) {
  const std::lock_guard lock(mutex_);
  const auto found = settings_by_id_.find(id);
  if (found == settings_by_id_.end()) return nullptr;
  Slot& slot = found->second;
  if (Setting::IsTitleSpecific(id) && slot.loaded_title != kernel_state_->title_id()) {
    LoadTitleSettings();
  }
  return slot.setting;
}

// All at once, since another copy of the program may save the next ones at any time.
void UserProfile::LoadTitleSettings() {
  const uint32_t title_id = kernel_state_->title_id();
  const SettingValues values =
      LoadSettings(*kernel_state_->content_manager(), TitleSettingsIn(settings_by_id_));
  for (const auto& [id, value] : values) {
    Slot& slot = settings_by_id_.at(id);
    // A value set or loaded during this title stays, whatever the file says by now.
    if (slot.loaded_title == title_id) continue;
    if (auto loaded = slot.setting->Deserialize({value.begin(), value.end()})) {
      slot.setting = std::move(loaded);
    }
    // Also when Deserialize gave nothing and the old setting stayed. Settings without a file are
    // not marked, so that a later request looks for them again.
    slot.loaded_title = title_id;
  }
}

}  // namespace orvane::system::xam
