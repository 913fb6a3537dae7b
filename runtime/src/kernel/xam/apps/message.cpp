/*
 * Holds the non-template half of guest memory access, where text reads, clearing and raw writes
 * pass Holds before a host pointer is used, plus the shared reply for messages an app does not
 * handle.
 */
#include "message.h"

#include <fmt/ranges.h>

namespace orvane::kernel::xam::apps {

std::u16string GuestView::ReadText(uint32_t address) const {
  std::u16string text;
  // Each unit is checked on its own, so text that runs into missing memory ends there as if
  // terminated.
  for (; const char16_t unit = Read<be<char16_t>>(address); address += sizeof unit) text += unit;
  return text;
}

void GuestView::Zero(uint32_t address, uint32_t size) const {
  if (Holds(address, size)) std::memset(Bytes(address), 0, size);
}

void GuestView::WriteBytes(uint32_t address, const void* bytes, size_t size) const {
  if (Holds(address, size)) std::memcpy(Bytes(address), bytes, size);
}

X_RESULT AnswerUnimplemented(std::string_view app_name, uint32_t app_id, const Message& message) {
  log::Error(log::krnl_category(),
             "Unimplemented {} message app={:08X}, msg={:08X}, arg1={:08X}, arg2={:08X}", app_name,
             app_id, message.id, message.buffer, message.length);
  return kFailure;
}

std::string FormatHexBytes(std::span<const uint8_t> bytes) {
  return fmt::format("{:02X}", fmt::join(bytes, ""));
}

}  // namespace orvane::kernel::xam::apps
