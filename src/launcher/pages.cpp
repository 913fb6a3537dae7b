/*
 * Holds the menu as constant tables: each page has a title and rows, and a row's value is a
 * switch, a choice from a list of texts or a command. Switches and choices keep no value of their
 * own but point to a member of LauncherSettings, so ValueText and Step work on whichever settings
 * they are given. Navigation finds a page's rows through RowsOf and changes them through Step.
 * Commands carry a function that takes the launcher.
 */
#include "launcher/pages.h"

#include <algorithm>

#include "launcher/actions.h"

namespace veyra {
namespace {

using Choice = PageRow::Choice;
using Command = PageRow::Command;
using Settings = LauncherSettings;

// A text's position is the index kept in the settings, so reordering a list changes what a stored
// index means. A text too many does not compile, but one too few leaves an empty entry.
constexpr std::u16string_view kDisplayModes[Settings::kDisplayModeCount] = {
    u"WINDOWED", u"BORDERLESS FULLSCREEN"};
constexpr std::u16string_view kResolutions[Settings::kResolutionCount] = {
    u"1280 x 720", u"1920 x 1080", u"2560 x 1440", u"3840 x 2160"};
constexpr std::u16string_view kScales[Settings::kScaleCount] = {u"NATIVE 1X", u"HIGH 2X",
                                                                u"VERY HIGH 3X", u"ULTRA 4X"};
constexpr std::u16string_view kPostEffects[Settings::kPostEffectCount] = {u"OFF", u"FXAA",
                                                                          u"FXAA EXTREME"};
constexpr std::u16string_view kFilterings[Settings::kFilteringCount] = {u"GAME DEFAULT", u"8X",
                                                                        u"16X"};

// Makes a plain function for each page, whose address can stand in a constexpr table.
template <LauncherPage Page>
void Open(LauncherWindow& launcher) {
  launcher.StartTransition(Page, +1);
}

// MoveSelection counts rows by their position here, so a new or moved row changes how many presses
// lead to the others.
constexpr PageRow kMainRows[] = {
    {u"PLAY", Command{u"ENTER THE VANGUARD WORLD", Play}},
    {u"FRIENDS", Command{u"PRESENCE, INVITES AND RADMIN", Open<LauncherPage::Friends>}},
    {u"SETTINGS", Command{u"GRAPHICS AND DISPLAY", Open<LauncherPage::Settings>}},
    {u"MODS", Command{u"LOCAL MOD CONTENT", Open<LauncherPage::Mods>}},
    {u"OPTIONS", Command{u"TOOLS AND SAVE FEATURES", Open<LauncherPage::Options>}},
    {u"ABOUT", Command{u"PROJECT INFORMATION", Open<LauncherPage::About>}},
};

constexpr PageRow kSettingsRows[] = {
    {u"DISPLAY MODE", Choice{&Settings::display_mode, kDisplayModes}},
    {u"OUTPUT RESOLUTION", Choice{&Settings::resolution_index, kResolutions}},
    {u"INTERNAL SCALE", Choice{&Settings::scale_index, kScales}},
    {u"ANTI-ALIASING", Choice{&Settings::post_effect_index, kPostEffects}},
    {u"TEXTURE FILTERING", Choice{&Settings::filtering_index, kFilterings}},
    {u"VSYNC", &Settings::vsync},
    {u"SHADOW COMPATIBILITY", &Settings::shadow_compatibility},
    {u"FPS COUNTER", &Settings::show_game_fps},
};

// Step would work on these switches, but Navigate calls it on the settings page alone.
constexpr PageRow kModsRows[] = {
    {u"ENABLE MODS", &Settings::mods_enabled},
    {u"OPEN MODS FOLDER", Command{u"ACTION", OpenModsFolder}},
    {u"LOCAL MATCH RECORDS", &Settings::replay_autosave},
    {u"ACHIEVEMENT TOASTS", &Settings::achievement_toasts},
};

constexpr PageRow kOptionsRows[] = {
    {u"RECOMMENDED SETTINGS", Command{u"APPLY", ApplyRecommendedSettings}},
    {u"RESTORE DEFAULTS", Command{u"APPLY", RestoreDefaultSettings}},
    {u"UNLOCK ALL + MAX MOZA", Command{u"SAVE TOOL", UnlockSave}},
    {u"OPEN SAVE FOLDER", Command{u"ACTION", OpenSaveFolder}},
    {u"CLEAR SHADER CACHE", Command{u"ACTION", ClearShaderCache}},
    {u"IMPORT / EXTRACT GAME", Command{u"SETUP", ImportGame}},
    {u"OPEN INSTALLED GAME", Command{u"ACTION", OpenInstalledGame}},
};

constexpr PageRow kAboutRows[] = {
    {u"BACK TO MAIN MENU", Command{u"TAVRIC VEYRA RECOMP", ReturnToMain}},
};

// The friends page has a title but no rows, since its list changes at run time; MoveSelection
// counts `friends` instead.
struct Page {
  std::u16string_view title;
  std::span<const PageRow> rows;
};
// In the order of LauncherPage.
constexpr Page kPages[] = {
    {u"TAVRIC VEYRA RECOMP", kMainRows}, {u"FRIENDS", {}},
    {u"SETTINGS", kSettingsRows},        {u"MODS", kModsRows},
    {u"OPTIONS", kOptionsRows},          {u"ABOUT", kAboutRows},
};

const Page& Find(LauncherPage page) {
  // A value beyond the last page is taken as About, which keeps the index inside the table. A page
  // added after About needs this bound moved too.
  return kPages[static_cast<size_t>(std::min(page, LauncherPage::About))];
}

}  // namespace

std::u16string_view PageRow::ValueText(const LauncherSettings& settings) const {
  // get_if gives a pointer to a pointer to member: the second star reads it and `.*` applies it to
  // the settings.
  if (const auto* is_on = std::get_if<Switch>(&value)) return settings.**is_on ? u"ON" : u"OFF";
  // The index is not checked here, so it has to lie within the texts already.
  if (const auto* choice = std::get_if<Choice>(&value))
    return choice->texts[settings.*choice->index];
  return std::get<Command>(value).text;
}

// A switch flips in either direction, and a command row stays as it is.
void PageRow::Step(LauncherSettings& settings, int32_t direction) const {
  if (const auto* is_on = std::get_if<Switch>(&value)) {
    settings.** is_on = !(settings.**is_on);
  } else if (const auto* choice = std::get_if<Choice>(&value)) {
    const auto count = static_cast<int32_t>(choice->texts.size());
    // Adding `count` first lets a step left wrap: with three texts, (0 + 3 - 1) % 3 = 2. This
    // holds for steps no longer than the list.
    settings.*choice->index = (settings.*choice->index + count + direction) % count;
  }
}

std::u16string_view TitleOf(LauncherPage page) {
  return Find(page).title;
}

std::span<const PageRow> RowsOf(LauncherPage page) {
  return Find(page).rows;
}

}  // namespace veyra
