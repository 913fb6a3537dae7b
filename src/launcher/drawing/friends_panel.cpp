// The panel of the friends' page: the first friends as rows, and the selected one in detail.
#include <orvane/platform/lossy_text.h>

#include <algorithm>
#include <string>

#include "launcher/actions.h"
#include "launcher/drawing/frame.h"

namespace veyra {
namespace {

using orvane::string::ToUtf16Lossy;

// The sixth row ends at 126 + 5 * 78 + 66 = 582, inside the panel, which ends at 638. A seventh
// would end at 660.
constexpr size_t kMostRows = 6;
constexpr float kFirstRowTop = 126, kRowPitch = 78;

constexpr Font kNameFont{19};
constexpr Font kSmallFont{12, Gdiplus::FontStyleRegular};
constexpr Font kInitialFont{44};

// Draws one friend at a given top; the other heights are measured from it, so a row can move as a
// whole. The dot is grey for Offline alone, and green for any other presence.
void DrawRow(LauncherCanvas& canvas, const FriendEntry& entry, float top, bool is_selected) {
  const Shape plate{Shape::kRectangle, {492, top, 420, 66}};
  canvas.Fill(plate, is_selected ? 0xEBCA4910 : 0xB90C141F);
  canvas.Outline(plate, is_selected ? Pen{0xFFFFB026, 2.5f} : Pen{0x82306280, 1});
  canvas.Fill({Shape::kEllipse, {510, top + 20, 22, 22}},
              entry.presence != FriendPresence::Offline ? 0xFF5CD634 : 0xFF686C72);
  canvas.Text(ToUtf16Lossy(entry.gamertag), {546, top + 8}, kNameFont, 0xFFF7F7F7);
  canvas.Text(ToUtf16Lossy(entry.rich_presence), {548, top + 37}, kSmallFont, 0xEB7ECDF5);
  if (entry.pending_incoming) canvas.Text(u"REQUEST", {825, top + 23}, kSmallFont, 0xFFFFBC3A);
}

std::u16string_view HintFor(FriendAction action) {
  if (action == FriendAction::kAccept) return u"A  ACCEPT REQUEST";
  return action == FriendAction::kInvite ? u"A  QUEUE GAME INVITE" : u"A  TOGGLE FAVORITE";
}

// Draws the card to the right of the rows. It takes only the entry, so it works as well for a
// friend beyond the last visible row.
void DrawDetails(LauncherCanvas& canvas, const FriendEntry& entry) {
  constexpr float kLeft = 962;
  constexpr Color kNameInk = 0xFFF8F8F8, kDetailInk = 0xEB82CDF2;
  // Names may hold bytes that are not valid UTF-8, hence the lossy conversion. It is done once,
  // for the initial and for the full name.
  const std::u16string name = ToUtf16Lossy(entry.gamertag);
  const std::string address = entry.radmin_ip.empty() ? "Not available" : entry.radmin_ip;
  const std::string record = "BP " + std::to_string(entry.battle_points) + "   W " +
                             std::to_string(entry.wins) + "   L " + std::to_string(entry.losses);

  canvas.Fill({Shape::kRectangle, {932, kFirstRowTop, 276, 374}}, 0xDC0F1824);
  canvas.Fill({Shape::kEllipse, {1010, 150, 120, 120}}, 0xFF19A1E2);
  // The initial is a single UTF-16 unit. An empty name gets a question mark, as the disc would
  // otherwise stay bare.
  canvas.Text(name.empty() ? u"?" : name.substr(0, 1), {1052, 181}, kInitialFont, kNameInk);
  canvas.Text(name, {kLeft, 292}, kNameFont, kNameInk);
  canvas.Text(ToUtf16Lossy("Radmin: " + address), {kLeft, 326}, kSmallFont, kDetailInk);
  canvas.Text(ToUtf16Lossy(record), {kLeft, 355}, kSmallFont, kDetailInk);
  // Asks the same ActionFor that the button's code asks, so the hint and the deed cannot drift
  // apart.
  canvas.Text(HintFor(ActionFor(entry)), {kLeft, 430}, kSmallFont, 0xFFFFBA30);
  // The box makes the sentence wrap: its right edge, 962 + 220 = 1182, stays within the card's,
  // 932 + 276 = 1208.
  canvas.Text(u"Networking is staged only. No live service calls are active.",
              {kLeft, 462, 220, 54}, kSmallFont, kDetailInk);
}

}  // namespace

void DrawFriends(const LauncherWindow& launcher, LauncherCanvas& canvas, float alpha) {
  const Shape panel{Shape::kRectangle, {470, 108, 760, 530}};
  canvas.Fill(panel, WithAlpha(alpha * 220, 0x070C14));
  canvas.Outline(panel, {WithAlpha(alpha * 180, 0x3291CD), 1.2f});

  const auto& friends = launcher.friends;
  // Must come before the details: with no friends, size() - 1 below would wrap round to a huge
  // index.
  if (friends.empty()) return;
  const auto selection = static_cast<size_t>(launcher.SelectionOn(LauncherPage::Friends));
  for (size_t i = 0; i < std::min(friends.size(), kMostRows); ++i) {
    DrawRow(canvas, friends[i], kFirstRowTop + kRowPitch * static_cast<float>(i), i == selection);
  }
  // The selection is limited to the list and not to the six rows, so a friend further down still
  // gets the details while no row is marked.
  DrawDetails(canvas, friends[std::min(selection, friends.size() - 1)]);
}

}  // namespace veyra
