/*
 * Tests the settings window from both sides: the model's functions on a few made-up entries, and
 * the dialog through clicks and keys on variables registered here. A dialog test searches for a
 * variable with Find, which narrows the list to one row, then clicks at a distance from that row's
 * editor and checks what was stored. The positions follow the layout in settings_dialog.cpp and
 * have to change with it.
 */
#include <orvane/core/cvar.h>
#include <orvane/ui/key_bindings.h>
#include <orvane/ui/overlays/settings_dialog.h>

#include "ui/overlays/settings_model.h"
#include "ui/testing/dialog_test.h"

ORVANE_CVAR(int32_t, edit_ranged, 5, "Test", "").range(0, 100);
// Beyond the range of int32_t, so a detour through that type would show.
ORVANE_CVAR(uint32_t, edit_unsigned, 4000000000, "Test", "");
ORVANE_CVAR(int64_t, edit_long, 0, "Test", "");
ORVANE_CVAR(uint64_t, edit_huge, 0, "Test", "");
ORVANE_CVAR(double, edit_double, 1, "Test", "").range(0.5, 2);
ORVANE_CVAR(std::string, edit_text, "old", "Test", "");
ORVANE_CVAR(std::string, edit_choice, "a", "Test", "").allowed({"", "a"});
ORVANE_CVAR(bool, edit_bool, false, "Test", "");
ORVANE_CVAR(bool, edit_fixed, false, "Test", "").lifecycle(orvane::cvar::Lifecycle::InitOnly);

namespace orvane::ui {
namespace {

using ::testing::ElementsAre;
using ::testing::Key;

TEST(SettingsModel, CategoriesAndSearch) {
  // "UIX" begins with "UI" without lying below it, and "UIX/Deep" is a step that no entry names.
  const cvar::FlagEntry entries[] = {{.name = "Speed", .category = "UI", .description = "How Fast"},
                                     {.name = "b", .category = "UI/Window"},
                                     {.name = "c", .category = "UIX/Deep/Down"}};
  const CatNode root = BuildCategoryTree(entries);
  ASSERT_THAT(root.children, ElementsAre(Key("UI"), Key("UIX")));
  EXPECT_TRUE(root.children.at("UI").has_entries);
  const CatNode& deep = root.children.at("UIX").children.at("Deep");
  EXPECT_FALSE(deep.has_entries);
  EXPECT_EQ(deep.children.at("Down").path, "UIX/Deep/Down");

  // A search ignores the category, as "SPE" in "UIX" shows. It is lowered, while descriptions are
  // compared as written: "AST" finds "How Fast", but "fast" does not.
  for (const auto& [search, category, expected] : {std::tuple("", "", "Speedbc"),
                                                   {"", "UI", "Speedb"},
                                                   {"SPE", "UIX", "Speed"},
                                                   {"AST", "", "Speed"},
                                                   {"fast", "", ""}}) {
    std::string names;
    for (const auto& entry : entries)
      names += PassesFilter(entry, search, category) ? entry.name : "";
    EXPECT_EQ(names, expected) << search << ' ' << category;
  }
}

class SettingsTest : public orvane::testing::DialogTest {
 protected:
  // Leaves it as the only row.
  void Find(std::string_view name) {
    // ImGui knows the window only once a frame has drawn it.
    Settle();
    const ImVec2 corner = WindowWith("Settings##orvane").DC.CursorStartPos;
    Click({corner.x + 300, corner.y + 5});
    // Typing then replaces the previous search instead of adding to it.
    SelectAll();
    Type(std::u16string(name.begin(), name.end()));
  }
  // From the left edge of the editor, and the top of the row.
  void ClickEditor(float x = 5, float y = 5) {
    const ImVec2 corner = WindowWith("##cvars").Pos;
    // 240 is kEditorColumn of the dialog, where the editors begin.
    Click({corner.x + 240 + x, corner.y + y});
  }

  SettingsDialog dialog_{&drawer_, "test.toml"};
};

TEST_F(SettingsTest, TypedValuesAreKeptWithinTypeAndRange) {
  // 150 stops at the variable's own range, 5000000000 and -5 at the limits of uint32_t. The two
  // long numbers have more digits than a double keeps, so they must stay integers all the way.
  const struct {
    const char* name;
    const char16_t* typed;
    const char* stored;
  } cases[] = {
      {"edit_ranged", u"150", "100"},
      {"edit_unsigned", u"4000000001", "4000000001"},
      {"edit_unsigned", u"5000000000", "4294967295"},
      {"edit_unsigned", u"-5", "0"},
      {"edit_long", u"-9000000000000000001", "-9000000000000000001"},
      {"edit_huge", u"18446744073709551615", "18446744073709551615"},
      {"edit_text", u"new é", "new é"},
  };
  for (const auto& c : cases) {
    Find(c.name);
    ClickEditor();
    SelectAll();
    Type(c.typed);
    Press(kEnter);
    EXPECT_EQ(cvar::GetFlagValue(c.name), c.stored);
  }
  Find("edit_double");
  ClickEditor();
  // No Enter here: unlike the text editor, this one reports a value while it is being typed.
  Type(u"0.25");
  EXPECT_EQ(cvars::edit_double(), 0.5);
}

TEST_F(SettingsTest, ClickedEditors) {
  // Both get the same click, but the row of the second is disabled by its lifecycle.
  for (const char* const name : {"edit_bool", "edit_fixed"}) {
    Find(name);
    ClickEditor();
  }
  EXPECT_TRUE(cvars::edit_bool());
  EXPECT_FALSE(cvars::edit_fixed());

  Find("edit_unsigned");
  ClickEditor(155);  // the step upwards
  EXPECT_EQ(cvars::edit_unsigned(), 4000000001);

  Find("edit_choice");
  ClickEditor();
  // The first click has opened the list, and this one falls on its first entry, the empty text.
  ClickEditor(20, 28);
  EXPECT_EQ(cvars::edit_choice(), "");

  int runs = 0;
  // The first button has no action, and clicking it must do no harm; only the second one counts.
  for (const std::function<void()>& action : {std::function<void()>(), {[&] { ++runs; }}}) {
    const cvar::FlagRegistrar button(
        {.name = "edit_button", .type = cvar::FlagType::Button, .reset = action});
    Find("edit_button");
    ClickEditor();
  }
  EXPECT_EQ(runs, 1);
}

TEST_F(SettingsTest, RebindingTakesTheNextKeyOrButton) {
  RegisterBind("bind_edited", "F1", "First", [] {});
  RegisterBind("bind_rival", "F5", "Second", [] {});
  const auto rebind = [&](const std::function<void()>& answer) {
    // Falls on "Rebind", to the right of the key's name.
    ClickEditor(85);
    answer();
    // The answer has ended the waiting, so this key must change nothing.
    Press('Z');  // too late
    return cvar::GetFlagValue("bind_edited");
  };
  const auto rivals = [] {
    return CountRivalBindings(*cvar::FindFlag("bind_rival"), cvar::GetFlagEntries());
  };
  Find("bind_edited");
  EXPECT_EQ(rivals(), 0);
  EXPECT_EQ(rebind([&] { Press(kF5); }), "F5");
  // Counted from the other binding, which now shares F5 with the edited one.
  EXPECT_EQ(rivals(), 1);
  EXPECT_EQ(rebind([&] { Press(kEscape); }), "F5");
  // A key without a name ends the waiting as Escape does, and F5 stays.
  EXPECT_EQ(rebind([&] { Press(VK_LWIN); }), "F5");
  // Far from the row, since a click counts wherever it lands.
  EXPECT_EQ(rebind([&] { Click({1000, 600}); }), "LMB");
  // Falls on "Reset", which brings back the key given at registration.
  ClickEditor(130);
  EXPECT_EQ(cvar::GetFlagValue("bind_edited"), "F1");
  UnregisterBind("bind_edited");
  UnregisterBind("bind_rival");
}

}  // namespace
}  // namespace orvane::ui
