// Saves and downloadable content: listing, closing and deleting packages, and their thumbnails.
#include <kernel/export_stubs.h>
#include <orvane/system/xenumerator.h>

#include <algorithm>
#include <vector>

#include "kernel/xam/content/content_devices.h"
#include "kernel/xam/content/content_support.h"

namespace orvane::kernel::xam {
namespace {

using ContentEnumerator = system::XStaticEnumerator<XCONTENT_DATA>;
using mapped_content = MappedPtr<XCONTENT_DATA>;

// Whose packages, and what the log calls them.
struct Owner {
  // Zero stands for the packages of all players, as in CallerFor.
  uint64_t xuid;
  const char* query;
  const char* item;
};

// Called once for the player and once for what is common. CallerFor decides which of the two
// passes may list a package, so that a name appears once and means the package that opening it
// would reach. If both folders hold a save "A", the common pass gets the player's xuid for it, not
// 0, and skips it. Shared content gives 0 and is left to the common pass.
void AppendPackages(ContentEnumerator& enumerator, const Owner& owner, u32 content_type) {
  const std::vector<XCONTENT_OWNED_DATA> records = Content().ListContent(owner.xuid, content_type);
  log::Info(krnl_category(), "SaveEnum: {} query returned {} item(s)", owner.query, records.size());
  for (const XCONTENT_OWNED_DATA& record : records) {
    if (CallerFor(record) != owner.xuid) continue;  // the player's own of that name is listed
    log::Info(krnl_category(), "SaveEnum: {} item type=0x{:08X} title=0x{:08X} xuid=0x{:016X} {}",
              owner.item, record.content_type.get(), record.title_id.get(), record.xuid.get(),
              DescribeNames(record));
    *enumerator.AppendItem() = record;
  }
}

// The order of the checks shows in the result: a package that does not exist is reported before a
// missing out_is_creator. The xuid is optional.
X_RESULT GetCreator(mapped_content record, mapped_u32 out_is_creator, MappedPtr<be_u64> out_xuid) {
  if (!record) return X_ERROR_INVALID_PARAMETER;
  const XCONTENT_OWNED_DATA package = Widen(*record);
  if (!Content().ContentExists(CallerFor(package), package)) return X_ERROR_PATH_NOT_FOUND;
  if (!out_is_creator) return X_ERROR_INVALID_PARAMETER;
  const bool is_save = record->content_type == system::xam::kSavedGameContent;
  *out_is_creator = is_save;
  // A save counts as made by the active player, even when it was found in the folder of all
  // players.
  if (out_xuid) *out_xuid = is_save ? ActiveXuid() : 0;
  return X_ERROR_SUCCESS;
}

// The size is the buffer's on the way in, the thumbnail's on the way out.
X_RESULT GetThumbnail(mapped_content record, MappedPtr<uint8_t> buffer, mapped_u32 size) {
  if (!record || !size) return X_ERROR_INVALID_PARAMETER;
  // Must be read before the size is overwritten below, as both use the same word.
  const u32 capacity = *size;
  std::vector<uint8_t> bytes;
  const XCONTENT_OWNED_DATA package = Widen(*record);
  const X_RESULT result = Content().GetContentThumbnail(CallerFor(package), package, bytes);
  *size = static_cast<u32>(bytes.size());
  // Without a buffer the call asks just for the size, which has been written by now.
  if (!buffer) return result;
  // The game has the needed size even when this fails: with room for 1000 bytes and a thumbnail of
  // 4096, it reads back 4096 and can call again.
  if (capacity < bytes.size()) return X_ERROR_INSUFFICIENT_BUFFER;
  if (!IsGuestBuffer(buffer, bytes.size())) return X_ERROR_INVALID_PARAMETER;
  std::ranges::copy(bytes, buffer.get());
  return result;
}

// The buffer is checked over its whole length before a span is made of it, since the content
// manager reads straight from guest memory.
X_RESULT SetThumbnail(mapped_content record, MappedPtr<uint8_t> buffer, u32 size) {
  if (!record || !IsGuestBuffer(buffer, size)) return X_ERROR_INVALID_PARAMETER;
  const XCONTENT_OWNED_DATA package = Widen(*record);
  return Content().SetContentThumbnail(CallerFor(package), package, {buffer.get(), size});
}

}  // namespace

u32 XamContentCreateEnumerator_entry(u32 user_index, u32 device_id, u32 content_type,
                                     u32 content_flags, u32 items_per_call,
                                     mapped_u32 out_buffer_size, mapped_u32 out_handle) {
  constexpr EnumeratorSource kSource = {kContentAppId, 0x20005, 0x20007};
  // kAnyDevice is tested apart, because no device in the table has that id and FindContentDevice
  // would give null for it.
  if ((device_id != kAnyDevice && !FindContentDevice(device_id)) || !out_handle) {
    if (out_buffer_size) *out_buffer_size = 0;
    return X_E_INVALIDARG;
  }
  // Room for one call's worth of records, not for the whole list.
  if (out_buffer_size) *out_buffer_size = items_per_call * u32{sizeof(XCONTENT_DATA)};
  const uint64_t xuid = ActiveXuid();
  log::Info(krnl_category(),
            "SaveEnum: XamContentCreateEnumerator user={} device=0x{:08X} type=0x{:08X} "
            "flags=0x{:08X} requested={} active_xuid=0x{:016X} title=0x{:08X}",
            user_index, device_id, content_type, content_flags, items_per_call, xuid,
            kernel_state()->title_id());

  const auto enumerator = system::make_object<ContentEnumerator>(kernel_state(), items_per_call);
  const X_STATUS status = InitializeEnumerator(*enumerator, kEveryUser, kSource);
  // The handle has not been written yet, so on failure the game's word keeps its old value.
  if (XFailed(status)) return status;
  // Another known device is no error: its enumerator is handed out empty.
  if (device_id == kAnyDevice || device_id == kHardDiskDevice) {
    AppendPackages(*enumerator, {xuid, "user-specific", "user"}, content_type);
    // When the active xuid is 0, the first pass has already listed the common packages, and a
    // second would list them twice.
    if (xuid != 0) AppendPackages(*enumerator, {0, "common", "common"}, content_type);
  }
  log::Info(krnl_category(), "SaveEnum: enumerator handle will contain {} item(s)",
            enumerator->item_count());
  *out_handle = enumerator->handle();
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamContentCreateEnumerator);

// The package is closed before Deliver is called, so that step is over even when the game passes
// an overlapped. A null root name is looked up as an empty one.
u32 XamContentClose_entry(mapped_string root_name, u32 overlapped) {
  return Deliver(Content().CloseContent(RootNameOf(root_name)), overlapped);
}
ORVANE_EXPORT(XamContentClose);

u32 XamContentFlush_entry(mapped_string /*root_name*/, u32 overlapped) {
  return Deliver(X_ERROR_SUCCESS, overlapped);
}
ORVANE_EXPORT(XamContentFlush);

u32 XamContentGetCreator_entry(u32 /*user_index*/, mapped_content record, mapped_u32 out_is_creator,
                               MappedPtr<be_u64> out_xuid, u32 overlapped) {
  return Deliver(GetCreator(record, out_is_creator, out_xuid), overlapped);
}
ORVANE_EXPORT(XamContentGetCreator);

u32 XamContentGetThumbnail_entry(u32 /*user_index*/, mapped_content record,
                                 MappedPtr<uint8_t> buffer, mapped_u32 size, u32 overlapped) {
  return Deliver(GetThumbnail(record, buffer, size), overlapped);
}
ORVANE_EXPORT(XamContentGetThumbnail);

u32 XamContentSetThumbnail_entry(u32 /*user_index*/, mapped_content record,
                                 MappedPtr<uint8_t> buffer, u32 size, u32 overlapped) {
  return Deliver(SetThumbnail(record, buffer, size), overlapped);
}
ORVANE_EXPORT(XamContentSetThumbnail);

// Widen sets the running title, so a game reaches just its own packages here. If both folders hold
// a save of this name, the player's goes first; once it is gone, the same call reaches the one of
// all players.
u32 XamContentDelete_entry(u32 /*user_index*/, mapped_content record, u32 overlapped) {
  if (!record) return Deliver(X_ERROR_INVALID_PARAMETER, overlapped);
  const XCONTENT_OWNED_DATA package = Widen(*record);
  return Deliver(Content().DeleteContent(CallerFor(package), package), overlapped);
}
ORVANE_EXPORT(XamContentDelete);

// Takes the longer record, whose title id is used as given and not replaced by the running
// title's.
u32 XamContentDeleteInternal_entry(MappedPtr<XCONTENT_OWNED_DATA> record, u32 overlapped) {
  if (!record) return Deliver(X_ERROR_INVALID_PARAMETER, overlapped);
  const XCONTENT_OWNED_DATA copy = *record;  // so that no name changes after it was checked
  return Deliver(Content().DeleteContent(CallerFor(copy), copy), overlapped);
}
ORVANE_EXPORT(XamContentDeleteInternal);

ORVANE_EXPORT_CONSTANT(XamContentOpenFile, X_ERROR_FILE_NOT_FOUND);

u32 XamContentResolve_entry() {
  log::Warn(krnl_category(), "XamContentResolve unimplemented!");
  return X_ERROR_NOT_FOUND;
}
ORVANE_EXPORT(XamContentResolve);

}  // namespace orvane::kernel::xam

XAM_CONTENT_STUBS;
