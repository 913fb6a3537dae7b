// What outlives the game: a save with a thumbnail, and a setting of the player's profile. The game
// reads what its last run has left; when that is not all there, it writes it.
#include <orvane/system/guest_records.h>
#include <orvane/system/xam/user_data.h>

#include <cstring>

#include "call.h"

namespace sample {
namespace {

using orvane::system::XOVERLAPPED;
using orvane::system::xam::UserDataType;
using orvane::system::xam::X_USER_DATA;

// Writing replaces a package of the same name, so a save that is only partly there does not stand
// in the way. Reading opens what exists and creates nothing.
constexpr uint32_t kReplace = 2, kOpenExisting = 3;

struct Setting {
  be_u32 source[4];
  be_u32 id, reserved;
  X_USER_DATA data;
};

// The system calls fill these fields through their addresses. The size is shared by several calls,
// so it has to be set or filled anew before each one.
struct Variables {
  decltype(PlayerData::save) save;
  be_u32 size, enumerator;
  be_u32 score;
  uint8_t thumbnail[80];
  XOVERLAPPED overlapped;
  Setting new_setting;
  // What reading settings gives
  struct {
    be_u32 count, records;
    Setting first;
    // Room for the data that the record points to. The whole struct is offered as one buffer.
    uint8_t values[1000];
  } settings;
};

// Both give whether everything worked, and was as expected.

bool ReadSave(PPCContext& ctx, uint8_t* base) {
  auto& data = VariablesOf<Variables>(base);
  // One item at a time is asked for, so only the first save found is looked at. This call gives
  // the size of the buffer that the enumeration then needs.
  Call(ctx, base, __imp__XamContentCreateEnumerator, 0, 0, 1, 0, 1, &data.size, &data.enumerator);
  const uint32_t no_save =
      Call(ctx, base, __imp__XamEnumerate, data.enumerator, 0, &data.save, data.size, 0, 0);
  Call(ctx, base, __imp__SampleClose, data.enumerator);
  if (no_save) return false;

  Call(ctx, base, __imp__XamContentCreate, 0, ADDRESS_OF(player.root_name), &data.save,
       kOpenExisting, 0, 0, 0);
  // The score has to be read between opening the package and closing it.
  const uint32_t score_size = Call(ctx, base, __imp__SampleReadFile, ADDRESS_OF(player.score_path),
                                   &data.score, sizeof data.score);
  Call(ctx, base, __imp__XamContentClose, ADDRESS_OF(player.root_name), 0);

  // Goes in as the room in the buffer, here 80 bytes.
  data.size = sizeof data.thumbnail;
  const uint32_t no_thumbnail =
      Call(ctx, base, __imp__XamContentGetThumbnail, 0, &data.save, data.thumbnail, &data.size, 0);
  const auto& thumbnail = At<decltype(PlayerData::thumbnail)>(base, ADDRESS_OF(player.thumbnail));
  const bool is_other = std::memcmp(data.thumbnail, thumbnail, sizeof thumbnail) != 0;

  data.size = sizeof data.settings;
  const uint32_t no_setting = Call(ctx, base, __imp__XamUserReadProfileSettings, 0, 0, 0, 0, 1,
                                   ADDRESS_OF(player.setting_id), &data.size, &data.settings, 0);
  const auto [size, value] = data.settings.first.data.extent();
  // The checks are gathered here, so one missing part is enough to have everything written again.
  // The value's address is followed only after its size has proved to be 4.
  if (score_size != sizeof data.score || no_thumbnail || is_other || no_setting || size != 4) {
    return false;
  }
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(player.found), data.save.file_name, data.score,
       At<be_u32>(base, value));
  return true;
}

bool WriteSave(PPCContext& ctx, uint8_t* base) {
  auto& data = VariablesOf<Variables>(base);
  // The package is made in the background, and an event tells when.
  data.overlapped = {.event = Call(ctx, base, __imp__SampleCreateEvent)};
  Call(ctx, base, __imp__XamContentCreateEx, 0, ADDRESS_OF(player.root_name),
       ADDRESS_OF(player.save), kReplace, 0, 0, 0, 0, &data.overlapped);
  // The last argument makes this wait until the package is complete. Only then can the score be
  // written into it and the event be closed.
  uint32_t failures = Call(ctx, base, __imp__XamGetOverlappedResult, &data.overlapped, 0, 1);
  Call(ctx, base, __imp__SampleClose, data.overlapped.event);
  // This gives a count of bytes, not an error code, so it is kept out of the failures and compared
  // with 4 at the end.
  const uint32_t score_size = Call(ctx, base, __imp__SampleWriteFile, ADDRESS_OF(player.score_path),
                                   ADDRESS_OF(player.score), sizeof data.score);
  failures |= Call(ctx, base, __imp__XamContentClose, ADDRESS_OF(player.root_name), 0);
  failures |= Call(ctx, base, __imp__XamContentSetThumbnail, 0, ADDRESS_OF(player.save),
                   ADDRESS_OF(player.thumbnail), sizeof PlayerData::thumbnail, 0);

  // The setting is stored as four binary bytes, the size that ReadSave insists on.
  data.new_setting = {.id = kSettingId, .data = {.type = UserDataType::kBinary}};
  data.new_setting.data.set_extent({4, ADDRESS_OF(player.volume)});
  failures |= Call(ctx, base, __imp__XamUserWriteProfileSettings, 0, 0, 1, &data.new_setting, 0);
  if (failures != 0 || score_size != sizeof data.score) return false;
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(player.written),
       ADDRESS_OF(player.save.file_name));
  return true;
}

}  // namespace

void ShowSave(PPCContext& ctx, uint8_t* base) {
  // WriteSave runs only when ReadSave gives false. A first run thus succeeds by writing, and a
  // later one by reading.
  ctx.r3 = ReadSave(ctx, base) || WriteSave(ctx, base);
}

}  // namespace sample
