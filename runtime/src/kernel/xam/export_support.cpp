/*
 * Moves text and results between exports and guest memory. Text is read up to its terminator and
 * written cut to its buffer, and a result goes either straight back to the caller or into an
 * overlapped block. A failed enumerator setup also gives up the handle.
 */
#include "kernel/xam/export_support.h"

#include <orvane/platform/lossy_text.h>
#include <orvane/system/memory.h>
#include <orvane/system/xenumerator.h>

#include <algorithm>

namespace orvane::kernel::xam {
namespace {

// Without the check for an empty buffer, size() - 1 would wrap around to a huge number. A buffer
// of 4 receives "pic" and a terminator from "picture".
template <typename Unit, typename Character>
void WriteTerminated(std::span<Unit> buffer, std::basic_string_view<Character> text) {
  if (buffer.empty()) return;
  *std::ranges::copy(text.substr(0, buffer.size() - 1), buffer.begin()).out = Character();
}

}  // namespace

// The size has 64 bits, so a 32-bit count times the size of an element does not wrap before the
// check.
bool IsGuestBuffer(uint32_t address, uint64_t size) {
  return size == 0 || (address != 0 && kernel_state()->memory()->IsGuestRange(address, size));
}

std::u16string ReadGuestText(mapped_wstring text) {
  std::u16string units;
  for (const auto* unit = text.get(); unit && *unit != u'\0'; ++unit) units += unit->get();
  return units;
}

std::string ReadGuestTextAsUtf8(mapped_wstring text) {
  return string::ToUtf8Lossy(ReadGuestText(text));
}

void WriteGuestText(std::span<be<char16_t>> buffer, std::u16string_view text) {
  WriteTerminated(buffer, text);
}

void WriteGuestText(std::span<char> buffer, std::string_view text) {
  WriteTerminated(buffer, text);
}

X_RESULT Deliver(X_RESULT result, uint32_t overlapped) {
  if (overlapped == 0) return result;
  kernel_state()->CompleteOverlappedImmediate(overlapped, result);
  return X_ERROR_IO_PENDING;
}

X_STATUS InitializeEnumerator(system::XEnumerator& enumerator, uint32_t user_index,
                              const EnumeratorSource& source) {
  const X_STATUS status = enumerator.Initialize(user_index, source.app_id, source.open_message,
                                                source.close_message, /*flags=*/0);
  if (XFailed(status)) enumerator.ReleaseHandle();
  return status;
}

}  // namespace orvane::kernel::xam
