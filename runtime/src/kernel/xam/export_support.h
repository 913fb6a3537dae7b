// What the system library's exports share: the guest's buffers and texts, and the ways in which a
// call hands over its result.
#pragma once

#include <orvane/core/log.h>
#include <orvane/core/x_status.h>
#include <orvane/kernel/export.h>
#include <orvane/system/kernel_state.h>

#include <span>
#include <string>
#include <string_view>

namespace orvane::system {
class XEnumerator;
}

namespace orvane::kernel::xam {

using log::krnl_category;
using system::kernel_state;

inline constexpr X_RESULT X_E_INVALIDARG = HResultOf(X_ERROR_INVALID_PARAMETER);
inline constexpr uint32_t kSystemBlockAlignment = 32;
// As a user index.
inline constexpr uint32_t kNoUser = 0xFE;
inline constexpr uint32_t kEveryUser = 0xFF;

// Whether that many elements, a number that the guest chose, can lie there. None lie anywhere.
bool IsGuestBuffer(uint32_t address, uint64_t size);
template <typename T>
bool IsGuestBuffer(MappedPtr<T> buffer, uint64_t count) {
  return IsGuestBuffer(buffer.guest_address, count * sizeof(T));
}

// Up to the terminator; empty for a null pointer.
std::u16string ReadGuestText(mapped_wstring text);
std::string ReadGuestTextAsUtf8(mapped_wstring text);
// As much as fits before a terminator. The rest of the buffer stays, and so does an empty one.
void WriteGuestText(std::span<be<char16_t>> buffer, std::u16string_view text);
void WriteGuestText(std::span<char> buffer, std::string_view text);

// What an export returns that has its result at once: the result itself, or X_ERROR_IO_PENDING when
// the game gave an overlapped block, which then has the result.
X_RESULT Deliver(X_RESULT result, uint32_t overlapped);

// The app that answers for an enumerator, and the messages by which a game would ask it.
struct EnumeratorSource {
  uint32_t app_id;
  uint32_t open_message;
  uint32_t close_message;
};
// An enumerator that fails here loses its handle.
X_STATUS InitializeEnumerator(system::XEnumerator& enumerator, uint32_t user_index,
                              const EnumeratorSource& source);

}  // namespace orvane::kernel::xam

// An export that reads nothing and always gives the same answer.
#define ORVANE_EXPORT_CONSTANT(name, result) \
  ::orvane::kernel::u32 name##_entry() {     \
    return result;                           \
  }                                          \
  ORVANE_EXPORT(name)
