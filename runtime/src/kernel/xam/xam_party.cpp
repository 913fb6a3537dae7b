// There are no parties here: players meet in system-link sessions. Nothing that the game passes is
// kept.
#include <kernel/export_stubs.h>
#include <orvane/core/log.h>
#include <orvane/core/x_status.h>
#include <orvane/kernel/export.h>
#include <orvane/kernel/xam/xam_party.h>

#include <atomic>
#include <string_view>

XAM_PARTY_STUBS;

namespace orvane::kernel::xam {
namespace {

// User indices run from 0 to 3.
constexpr u32 kUserCount = 4;
// The limit is itself allowed: 256 bytes pass and 257 are refused.
constexpr u32 kMaxCustomDataSize = 256;
constexpr u32 kBandwidth = 10'000'000;

// Games ask in every frame.
void CompletePartyCall(std::string_view name) {
  constexpr uint32_t kFirstCalls = 16;
  constexpr uint32_t kPeriod = 600;
  // One count for all names, so an export that is called often can use up the first lines of
  // another.
  static std::atomic<uint32_t> calls;
  // The number of calls before this one. Calls 1 to 16 are logged, and then the next is call 601,
  // for which this is 600.
  const uint32_t earlier = calls++;
  if (earlier >= kFirstCalls && earlier % kPeriod != 0) return;
  log::Info(log::krnl_category(), "[XEXONLINE][PARTY] {} -> local System Link service (call={})",
            name, earlier + 1);
}

}  // namespace

void XamModuleInitNoOp() {}

u32 XamPartyGetUserList_entry(u32, mapped_u32 out_user_count) {
  // The count may be left out. Success with a count of 0 tells the game that the list is empty.
  if (out_user_count) *out_user_count = 0;
  CompletePartyCall("XamPartyGetUserList");
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamPartyGetUserList);

// Succeeds whatever is passed: the arguments are logged but not checked, and the list of ids is
// not read.
u32 XamPartySendGameInvites_entry(u32 user_index, u32 xuids, u32 count) {
  log::Info(log::krnl_category(),
            "[XEXONLINE][PARTY] XamPartySendGameInvites user={} xuids={:08X} count={} -> local "
            "System Link success",
            user_index, xuids, count);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamPartySendGameInvites);

u32 XamPartySetCustomData_entry(u32 user_index, u32 data, u32 size) {
  // A null address is accepted only together with a size of 0. The data behind it are never read,
  // so a bad address that is not null goes unnoticed.
  if (user_index >= kUserCount || size > kMaxCustomDataSize || (size != 0 && data == 0)) {
    return X_ERROR_INVALID_PARAMETER;
  }
  log::Info(log::krnl_category(), "[XEXONLINE][PARTY] custom data stored user={} size={}",
            user_index, size);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamPartySetCustomData);

u32 XamPartyGetBandwidth_entry(u32 user_index, mapped_u32 out_bandwidth) {
  // Unlike the count of the user list, this output is required.
  if (user_index >= kUserCount || !out_bandwidth) return X_ERROR_INVALID_PARAMETER;
  *out_bandwidth = kBandwidth;
  CompletePartyCall("XamPartyGetBandwidth");
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamPartyGetBandwidth);

}  // namespace orvane::kernel::xam
