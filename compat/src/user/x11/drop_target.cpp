/*
 * Acts as the target of a drag and turns the dropped URI list into local paths. An enter message
 * opens a session by setting source_, positions are answered from what that source offered, and a
 * drop asks it to put its list into a property of our window. The selection event that follows
 * must go to TakeFiles, which reads the property and closes the session through Finish. While
 * source_ is XCB_NONE, messages other than an enter are ignored.
 */
#include "drop_target.h"

#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <sstream>

#include "kernel/text.h"

namespace compat::x11 {
namespace {

constexpr std::string_view kUriList = "text/uri-list";
constexpr std::string_view kSelection = "XdndSelection";  // and the property that it is put into

bool IsThisHost(std::string_view host) {
  // One byte more than gethostname may fill, so that a name that is cut still ends in a zero.
  char own[HOST_NAME_MAX + 1] = "";
  gethostname(own, HOST_NAME_MAX);
  return host.empty() || host == "localhost" || host == own;
}

std::string PercentDecode(std::string_view text) {
  std::string bytes;
  while (!text.empty()) {
    uint8_t byte = 0;
    // Both digits must have been read: for "%4z" from_chars stops at the z, and the % stays as it
    // is.
    const bool is_escape =
        text.size() >= 3 && text[0] == '%' &&
        std::from_chars(&text[1], text.data() + 3, byte, 16).ptr == text.data() + 3;
    bytes += is_escape ? static_cast<char>(byte) : text[0];
    text.remove_prefix(is_escape ? 3 : 1);
  }
  return bytes;
}

// "file:/path" or "file://host/path"
std::optional<std::u16string> LocalFileOf(std::string_view uri) {
  constexpr std::string_view kScheme = "file:";
  if (!uri.starts_with(kScheme)) return std::nullopt;
  uri.remove_prefix(kScheme.size());
  if (uri.starts_with("//")) {
    // With no slash after the host, the path is left empty and is refused below.
    const size_t path = std::min(uri.find('/', 2), uri.size());
    if (!IsThisHost(uri.substr(2, path - 2))) return std::nullopt;
    uri.remove_prefix(path);
  }
  // Decoded before the checks, so that %00 and %FF are seen there as the bytes they stand for.
  const std::string path = PercentDecode(uri);
  std::u16string wide = ToUtf16(path);
  // A name that UTF-16 cannot hold, or that would be cut short, would be another file's.
  if (!path.starts_with('/') || path.find('\0') != std::string::npos || ToUtf8(wide) != path) {
    return std::nullopt;
  }
  return wide;
}

}  // namespace

std::vector<std::u16string> LocalFilesOf(std::string_view uri_list) {
  std::vector<std::u16string> files;
  std::istringstream lines{std::string(uri_list)};
  for (std::string line; std::getline(lines, line);) {
    while (line.ends_with('\r') || line.ends_with('\0')) line.pop_back();
    // Blank lines, # comments and other schemes give no file and are skipped; order and duplicates
    // stay.
    if (auto file = LocalFileOf(line)) files.push_back(std::move(*file));
  }
  return files;
}

bool DropTarget::OffersFiles(std::span<const uint32_t, 5> enter_words) {
  // Up to three types are in words 2 to 4. Bit 0 of word 1 says that the full list is in a
  // property of the source.
  const bool has_more_than_three = enter_words[1] & 1;
  const std::vector<uint32_t> types = has_more_than_three
                                          ? connection_.GetWords(source_, "XdndTypeList")
                                          : std::vector(enter_words.begin() + 2, enter_words.end());
  return std::ranges::count(types, connection_.Atom(kUriList)) != 0;
}

xcb_atom_t DropTarget::ActionIf(bool is_accepted) {
  return is_accepted ? connection_.Atom("XdndActionCopy") : xcb_atom_t{XCB_NONE};
}

void DropTarget::OnMessage(const xcb_client_message_event_t& message) {
  const std::span words(message.data.data32);
  if (message.type == connection_.Atom("XdndEnter")) {
    source_ = words[0];
    offers_files_ = OffersFiles(words);
  }
  // A source other than the one that entered last must not steer this drag.
  if (source_ == XCB_NONE || words[0] != source_) return;
  if (message.type == connection_.Atom("XdndPosition")) {
    connection_.Tell(source_, "XdndStatus",
                     {message.window, offers_files_, 0, 0, ActionIf(offers_files_)});
  } else if (message.type == connection_.Atom("XdndLeave")) {
    source_ = XCB_NONE;
  } else if (message.type == connection_.Atom("XdndDrop")) {
    if (!offers_files_) return Finish(message.window, false);
    // The answer comes later as an event, so source_ stays set until TakeFiles has seen it.
    xcb_convert_selection(connection_.xcb(), message.window, connection_.Atom(kSelection),
                          connection_.Atom(kUriList), connection_.Atom(kSelection),
                          /*time=*/words[2]);
  }
}

std::vector<std::u16string> DropTarget::TakeFiles(const xcb_selection_notify_event_t& event) {
  if (source_ == XCB_NONE || event.selection != connection_.Atom(kSelection)) return {};
  auto files = LocalFilesOf(connection_.GetText(event.requestor, kSelection));
  xcb_delete_property(connection_.xcb(), event.requestor, connection_.Atom(kSelection));
  Finish(event.requestor, !files.empty());
  return files;
}

void DropTarget::Finish(xcb_window_t window, bool is_accepted) {
  connection_.Tell(source_, "XdndFinished", {window, is_accepted, ActionIf(is_accepted)});
  // A second answer to the same drop then finds no session and yields nothing.
  source_ = XCB_NONE;
}

}  // namespace compat::x11
