// Session keys and random bytes. Neither is fit for secrets.
#include <orvane/core/split_mix.h>
#include <orvane/kernel/xam/net/system_link_host.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/user_profile.h>

#include <algorithm>
#include <atomic>
#include <bit>

#include "kernel/xam/net/net_support.h"
#include "kernel/xam/net/xnet/address_book.h"

namespace orvane::kernel::xam {
namespace {

// Makes session ids, keys and filler bytes by mixing the player's XUID with counters, so a user
// profile has to exist before XNetCreateKey or XNetRandom is called. XNetCreateKey only hands out
// a pair; it counts as registered once the game passes it to XNetRegisterKey, which stores it in
// the AddressBook. XNetReplaceKey is the same call, and XNetUnregisterKey drops the key with the
// addresses translated for it.
uint64_t PlayerXuid() {
  return system::kernel_state()->user_profile()->xuid();
}

}  // namespace

u32 NetDll_XNetCreateKey_entry(u32 caller, MappedPtr<XnKid> out_id, MappedPtr<XnKey> out_key) {
  if (!out_id || !out_key) return X_ERROR_INVALID_PARAMETER;
  // Makes ids differ for one player. Swapped, number 1 is 0x0100000000000000, so XUID
  // 0xE000010203040506 gives an id with the bytes E1 00 01 02 03 04 05 06; number 2 changes the
  // first to E2.
  const uint64_t number = AddressBook::Get().TakeKeyNumber();
  const uint64_t xuid = PlayerXuid();
  // The number counts in the first bytes, players differ in the last.
  *out_id = std::bit_cast<XnKid>(be_u64(xuid ^ ByteSwap(number)));
  // Depends on the player alone, so the first half is the same in all of a player's keys; the
  // number enters the second half.
  const uint64_t half = SplitMix64(xuid + kSplitMixIncrement);
  *out_key = std::bit_cast<XnKey>(std::array{half, SplitMix64(half + number)});
  log::Info(krnl_category(), "[XEXONLINE][XNET] XNetCreateKey caller={} id={}", caller,
            FormatHexPreview(*out_id));
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetCreateKey);

u32 NetDll_XNetRegisterKey_entry(u32 caller, MappedPtr<XnKid> id, MappedPtr<XnKey> key) {
  if (!id || !key) return X_ERROR_INVALID_PARAMETER;
  // A zero id stands for no session in the address book, so none may be registered under it.
  if (*id == XnKid{} || *key == XnKey{}) {
    log::Error(krnl_category(),
               "[XEXONLINE][XNET] XNetRegisterKey rejected invalid key caller={} id={:016X}",
               caller, std::bit_cast<uint64_t>(*id));
    return X_ERROR_INVALID_PARAMETER;
  }
  const bool replaced_different = AddressBook::Get().RegisterKey(*id, *key);
  log::Info(krnl_category(),
            "[XEXONLINE][XNET] XNetRegisterKey caller={} id={:016X} replaced_different={}", caller,
            std::bit_cast<uint64_t>(*id), replaced_different);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetRegisterKey);

u32 NetDll_XNetReplaceKey_entry(u32 caller, MappedPtr<XnKid> id, MappedPtr<XnKey> key) {
  return NetDll_XNetRegisterKey_entry(caller, id, key);
}
ORVANE_EXPORT(NetDll_XNetReplaceKey);

u32 NetDll_XNetUnregisterKey_entry(u32 caller, MappedPtr<XnKid> id) {
  if (!id) return X_ERROR_INVALID_PARAMETER;
  // An id that was never registered is no error; the count is then usually 0.
  const size_t removed = AddressBook::Get().UnregisterKey(*id);
  log::Info(krnl_category(),
            "[XEXONLINE][XNET] XNetUnregisterKey caller={} id={:016X} removed_addresses={}", caller,
            std::bit_cast<uint64_t>(*id), removed);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetUnregisterKey);

u32 NetDll_XNetRandom_entry(u32 caller, MappedPtr<uint8_t> buffer, u32 length) {
  if (!buffer && length != 0) return X_ERROR_INVALID_PARAMETER;
  static std::atomic<uint64_t> calls;
  const auto time = static_cast<uint64_t>(SystemLinkHost::Current().Now().count());
  // The call count keeps two calls apart even when the clock stands still. The shift binds before
  // the XOR, so the caller lands in the upper 32 bits.
  const uint64_t seed = ++calls ^ time ^ PlayerXuid() ^ uint64_t { caller } << 32;
  const std::span bytes(buffer.get(), length);
  for (size_t i = 0; i < bytes.size(); ++i) {
    // Each position gets its own mix and takes a different byte of it: position 0 the lowest,
    // position 9 bits 8 to 15 of the mix for seed + 10 increments.
    bytes[i] = static_cast<uint8_t>(SplitMix64(seed + (i + 1) * kSplitMixIncrement) >> i % 8 * 8);
  }
  log::Info(krnl_category(), "[XEXONLINE][XNET] XNetRandom caller={} length={} prefix={}", caller,
            length, FormatHexPreview(bytes.first(std::min(length, 8u))));
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetRandom);

}  // namespace orvane::kernel::xam
