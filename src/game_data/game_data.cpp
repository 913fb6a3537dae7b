/*
 * Gives access to data built into the program as RT_RCDATA resources, as views into the loaded
 * module without a copy. Text loses the white space at both ends. A missing resource yields
 * nullopt, or an empty view for SaveUnlockTable.
 */
#include "game_data/game_data.h"

#include <libloaderapi.h>
#include <winresource.h>

#include <charconv>

namespace veyra {
namespace {

std::optional<std::span<const uint8_t>> EmbeddedBytes(LPCWSTR name) {
  const HRSRC resource = FindResourceW(nullptr, name, RT_RCDATA);
  if (!resource) return std::nullopt;
  return std::span(static_cast<const uint8_t*>(LockResource(LoadResource(nullptr, resource))),
                   SizeofResource(nullptr, resource));
}

std::string_view EmbeddedText(LPCWSTR name) {
  constexpr std::string_view kWhiteSpace = " \t\r\n";
  const auto bytes = EmbeddedBytes(name).value_or(std::span<const uint8_t>());
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const size_t first = text.find_first_not_of(kWhiteSpace);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kWhiteSpace) + 1 - first);
}

}  // namespace

std::optional<std::span<const uint8_t>> NativeOptionsBlob() {
  return EmbeddedBytes(u"native_options.bin");
}

std::string_view SaveUnlockTable() {
  return EmbeddedText(u"save_unlock.txt");
}

std::optional<uint32_t> TitleId() {
  const std::string_view text = EmbeddedText(u"title_id.txt");
  const char* const end = text.data() + text.size();
  uint32_t id = 0;
  // Needs exactly eight hexadecimal digits, which fit 32 bits. 0x123456 has the length but parsing
  // stops at x, so ptr is not end and there is no id.
  if (text.size() != 8 || std::from_chars(text.data(), end, id, 16).ptr != end) return std::nullopt;
  return id;
}

}  // namespace veyra
