// The settings of the player's profile, as games read and write them.
#include <orvane/system/memory.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "kernel/xam/user/local_user.h"

namespace orvane::kernel::xam {
namespace {

using system::xam::UserDataType;
using system::xam::UserProfile;

constexpr u32 kMaxXuids = 32;
constexpr u32 kMaxSettings = 32;
// One bound for every value that is written, whatever its own setting ID would allow.
constexpr u32 kMaxValueSize = UserProfile::Setting::MaxSizeOf(UINT32_MAX);
// A record with this type is passed over silently when settings are written.
constexpr auto kSkippedRecord = static_cast<UserDataType>(0xFF);

// Games read these numbers in a record's source field, so their order must stay.
enum SettingSource : u32 { kNoValue, kProfileValue, kTitleValue };

// Guest layout: 24 bytes of fields and 16 of data make 40.
struct X_PROFILE_SETTING_RECORD {
  be_u32 source;
  be_u32 reserved_04;
  be_u64 owner;  // an XUID, or a user index in the upper half
  be_u32 setting_id;
  be_u32 reserved_14;
  system::xam::X_USER_DATA data;
};
static_assert(sizeof(X_PROFILE_SETTING_RECORD) == 40);

// The records follow, and after them the bytes of strings and binary values.
struct ReadResults {
  be_u32 record_count;
  be_u32 records_address;
};

// Counts the largest size of each string or binary setting, not the present one, so the answer
// depends on the IDs alone. Other types fit in the record and add nothing. An ID that is listed
// twice counts twice.
u32 RoomForValues(std::span<const be_u32> ids) {
  u32 size = 0;
  for (const u32 id : ids) {
    const UserDataType type = system::xam::TypeOfId(id);
    if (type == UserDataType::kUnicode || type == UserDataType::kBinary) {
      size += UserProfile::Setting::MaxSizeOf(id);
    }
  }
  return size;
}

X_PROFILE_SETTING_RECORD ReadSetting(u32 id, u64 owner, UserProfile::ExtraData& values) {
  // The fields not named start as zero, so the source is kNoValue until a value is found. An unset
  // setting and one without a value thus look the same to the game.
  X_PROFILE_SETTING_RECORD record = {.owner = owner, .setting_id = id};
  const auto setting = Profile().GetSetting(id);
  if (!setting) {
    log::Info(krnl_category(),
              "[XEXONLINE][PROFILE] setting {:08X} is unset; returning an empty value", id);
  } else if (setting->has_value) {
    record.source = setting->is_title_specific() ? kTitleValue : kProfileValue;
    // Gets both the record's data and the space behind the records, where strings and binary
    // values go.
    setting->Append(record.data, values);
  }
  return record;
}

using NewSettings = std::vector<std::unique_ptr<UserProfile::Setting>>;

// False for a value that cannot be. One of a type that is not kept is no fault of the game's.
bool ReadNewSetting(const X_PROFILE_SETTING_RECORD record, u32 index, NewSettings& settings) {
  // The record is a copy, so the size and address checked below are the ones used later, even if
  // the game changes its memory meanwhile.
  const UserDataType type = record.data.type;
  if (type == kSkippedRecord) return true;
  const u32 id = record.setting_id;
  log::Debug(krnl_category(),
             "XamUserWriteProfileSettings: setting index [{}]: from={} setting_id={:08X} "
             "data.type={}",
             index, record.source.get(), id, static_cast<u32>(type));
  if (type != UserDataType::kBinary && type != UserDataType::kContext) {
    log::Error(krnl_category(), "XamUserWriteProfileSettings: Unimplemented data type {}",
               static_cast<u32>(type));
    return true;
  }

  const u32 size = record.data.extent().size;
  const u32 address = record.data.extent().address;  // 0 stands for zeros
  // The size is tested first, and both tests come before the allocation, so a huge size from the
  // game reserves no memory.
  if (size > kMaxValueSize || (address != 0 && !IsGuestBuffer(address, size))) {
    log::Error(krnl_category(),
               "XamUserWriteProfileSettings: setting {:08X} cannot have {} bytes at {:08X}", id,
               size, address);
    return false;
  }
  // The vector starts out zeroed, and for address 0 it simply stays that way.
  std::vector<uint8_t> bytes(size);
  if (address != 0) {
    std::copy_n(kernel_state()->memory()->TranslateVirtual(address), size, bytes.data());
  }
  settings.push_back(std::make_unique<UserProfile::BinarySetting>(id, std::move(bytes)));
  return true;
}

}  // namespace

// Asks for room for every XUID, but answers once, with the local player's values.
u32 XamUserReadProfileSettings_entry(u32 /*title_id*/, u32 user_index, u32 xuid_count,
                                     MappedPtr<be_u64> xuids, u32 setting_count,
                                     mapped_u32 setting_ids, mapped_u32 buffer_size,
                                     MappedPtr<uint8_t> buffer, u32 overlapped) {
  // The XUID count and pointer must come together or not at all. The limits of 32 also keep the
  // size below small: the records take at most 8 + 40 * 32 * 32 = 40968 bytes.
  if ((xuid_count != 0) != static_cast<bool>(xuids) || xuid_count > kMaxXuids ||
      setting_count == 0 || setting_count > kMaxSettings || !setting_ids || !buffer_size) {
    return X_ERROR_INVALID_PARAMETER;
  }
  const u32 capacity = *buffer_size;
  if (!IsGuestBuffer(buffer, capacity)) return X_ERROR_INVALID_PARAMETER;

  const std::span ids(setting_ids.get(), setting_count);
  // Without XUIDs, the room is for one owner, the user index.
  const u32 owner_count = std::max(xuid_count, 1u);
  // For 3 settings and 2 XUIDs, the values begin at 8 + 40 * 3 * 2 = 248.
  const auto values_offset = static_cast<u32>(
      sizeof(ReadResults) + sizeof(X_PROFILE_SETTING_RECORD) * setting_count * owner_count);
  const u32 needed = values_offset + RoomForValues(ids) * owner_count;
  if (capacity < needed) {
    // A size of 0 is a question and gets the size needed, along with the same error. A buffer that
    // is merely too small gets the error alone.
    if (capacity == 0) *buffer_size = needed;
    return X_ERROR_INSUFFICIENT_BUFFER;
  }
  // The user index counts only when there are no XUIDs. It is checked after the size, so a
  // question about the size is answered for any index. From here on, results go through Deliver.
  if (!xuids && user_index != kLocalUser) return Deliver(X_ERROR_NO_SUCH_USER, overlapped);

  // Only the first XUID is used. Without XUIDs the index has just been found to be kLocalUser, so
  // the owner is 0.
  const u64 owner = xuids ? xuids->get() : u64{user_index} << 32;
  // The record stream ends where the values begin, so neither can run into the other.
  stream::ByteStream records(buffer.get(), values_offset);
  UserProfile::ExtraData values = {{buffer.get(), capacity, values_offset}, buffer.guest_address};
  records.Write(ReadResults{setting_count, buffer.guest_address + u32{sizeof(ReadResults)}});
  // Each setting gets a record, in the order asked for, even if it has no value. That keeps the
  // count written above true.
  for (const u32 id : ids) records.Write(ReadSetting(id, owner, values));
  return Deliver(X_ERROR_SUCCESS, overlapped);
}
ORVANE_EXPORT(XamUserReadProfileSettings);

u32 XamUserReadProfileSettingsEx_entry(u32 title_id, u32 user_index, u32 xuid_count,
                                       MappedPtr<be_u64> xuids, u32 setting_count,
                                       mapped_u32 setting_ids, mapped_u32 buffer_size, u32,
                                       MappedPtr<uint8_t> buffer, u32 overlapped) {
  // The argument before the buffer is dropped; all else is passed on unchanged.
  return XamUserReadProfileSettings_entry(title_id, user_index, xuid_count, xuids, setting_count,
                                          setting_ids, buffer_size, buffer, overlapped);
}
ORVANE_EXPORT(XamUserReadProfileSettingsEx);

u32 XamUserWriteProfileSettings_entry(u32 /*title_id*/, u32 user_index, u32 count,
                                      MappedPtr<X_PROFILE_SETTING_RECORD> records, u32 overlapped) {
  if (count == 0 || !IsGuestBuffer(records, count)) return X_ERROR_INVALID_PARAMETER;
  if (user_index != kLocalUser) return Deliver(X_ERROR_NO_SUCH_USER, overlapped);
  X_RESULT result = X_ERROR_SUCCESS;
  NewSettings settings;
  for (u32 i = 0; i < count; ++i) {
    // A bad value does not end the loop: the good ones before and after it are still added, though
    // the call reports an error.
    if (!ReadNewSetting(records.get()[i], i, settings)) result = X_ERROR_INVALID_PARAMETER;
  }
  // Called once with the whole list, which may be empty if every record was passed over. A refusal
  // here replaces an earlier error.
  if (!Profile().AddSettings(std::move(settings))) result = X_ERROR_ACCESS_DENIED;
  return Deliver(result, overlapped);
}
ORVANE_EXPORT(XamUserWriteProfileSettings);

}  // namespace orvane::kernel::xam
