// The menu as its commands drive it, with the registry of the whole runtime.
#include "menu/menu_state.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>
#include <orvane/ui/key_bindings.h>

#include <map>
#include <set>

#include "kernel/xam/locale_tables.h"
#include "launcher/data/settings_files.h"
#include "startup/runtime_settings.h"
#include "testing/hardships.h"
#include "testing/python_toml.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace cvar = orvane::cvar;
using enum MenuCommand;
using orvane::testing::ReadText;
using orvane::testing::WriteText;
using testing::HasSubstr;
using Values = std::map<std::string, std::string>;

// Runs the menu against the real flags of the process and a folder of its own. The host's
// callbacks read and write plain members, so a test can switch the window mode or take the gamepad
// away between two commands.
class MenuStateTest : public testing::Test {
 protected:
  MenuStateTest() { menu_.Open(); }
  // The flags belong to the whole process, and what one test has set would reach the next.
  ~MenuStateTest() override { cvar::ResetAllFlags(); }

  // Walks there as a player would. It needs a closed list and a label that the tab has, as
  // otherwise the loops would go round for ever.
  void GoTo(MenuTab tab, std::string_view label) {
    while (menu_.tab() != tab) menu_.Process(kNextTab);
    while (menu_.selected_option().label != label) menu_.Process(kDown);
  }
  // Returns the status after the last command, with "! " before a warning. With no commands it
  // returns the status as it stands.
  std::string Send(std::initializer_list<MenuCommand> commands) {
    for (const MenuCommand command : commands) menu_.Process(command);
    return std::string(menu_.status().is_warning ? "! " : "") + menu_.status().text;
  }
  // For rows that open a list. The value must be one of the row's, since the search wraps and does
  // not give up.
  std::string Choose(std::string_view value) {
    menu_.Process(kAccept);
    while (menu_.selected_option().values[*menu_.dropdown_value()] != value) menu_.Process(kDown);
    return Send({kAccept});
  }
  std::string Shown() const { return menu_.editor().GetOptionValueText(menu_.selected_option()); }
  // The flags that the registry counts as modified, by name. A map, so that two states can be
  // compared whole.
  static Values Modified() {
    Values values;
    for (const std::string& name : cvar::GetModifiedFlags())
      values[name] = cvar::GetFlagValue(name);
    return values;
  }

  const orvane::testing::TempFolder folder_;
  const std::filesystem::path config_ = folder_ / "settings" / "veyra.toml";
  // Made while the members are set up, after config_ and before the menu, so that the menu has a
  // folder to save into.
  const bool has_folder_ = create_directory(config_.parent_path());
  bool is_fullscreen_ = false;
  bool has_gamepad_ = true;
  std::string post_effect_;
  // No function to request with: the tests open the menu themselves.
  MenuInput input_{{}};
  MenuState menu_{
      input_,
      {config_, folder_ / "saves", [this] { return is_fullscreen_; },
       [this](bool wanted) { is_fullscreen_ = wanted; },
       [this](std::string_view name) { post_effect_ = name; }, [this] { return has_gamepad_; }}};
};

TEST_F(MenuStateTest, TabsRowsAndListsWrapAndAreRemembered) {
  EXPECT_EQ(menu_.tab(), MenuTab::kGraphics);
  // Up from the first row reaches the last of the graphics tab, and two tabs back, Up reaches the
  // last row there, CLOSE.
  Send({kUp, kPreviousTab, kPreviousTab, kUp});
  EXPECT_STREQ(menu_.selected_option().label, "CLOSE");
  Send({kAccept});
  EXPECT_FALSE(input_.IsOpen());
  menu_.Open();
  // Opening has put the status back, but the tab and the rows are kept: two tabs on is graphics
  // again, still on its last row.
  EXPECT_EQ(Send({kNextTab, kNextTab}), "READY");
  EXPECT_STREQ(menu_.selected_option().label, "D3D12 BINDLESS");

  // Down wraps to the first row, whose list then opens. Up moves within that list, and the tab
  // command has no effect there.
  EXPECT_EQ(Send({kDown, kAccept, kUp, kNextTab}), "SELECT A VALUE - A APPLY / B CANCEL");
  EXPECT_EQ(menu_.dropdown_value(), 4u);
  // The first kBack closes only the list; the one after it closes the menu.
  EXPECT_EQ(Send({kBack}), "DROPDOWN CLOSED");
  EXPECT_TRUE(input_.IsOpen());
  Send({kBack});
  EXPECT_FALSE(input_.IsOpen());
  // Moving about, and leaving a list without accepting, writes nothing.
  EXPECT_FALSE(exists(config_));
}

TEST_F(MenuStateTest, EveryRowGoesThroughItsValuesAndSavesThemOrRefuses) {
  size_t row_count = 0;
  std::set<std::string_view> refused;
  for (size_t tab = 0; tab < kMenuTabCount; ++tab) {
    for (const MenuOption& option : GetOptionCatalog(static_cast<MenuTab>(tab))) {
      ++row_count;
      // Actions have no value to go through, and names that begin with "__" are passed over, as
      // the flag would be looked up by that name below.
      if (option.kind == MenuOptionKind::kAction || option.cvar.starts_with("__")) continue;
      SCOPED_TRACE(option.label);
      GoTo(static_cast<MenuTab>(tab), option.label);
      const size_t count = option.kind == MenuOptionKind::kToggle ? 2 : option.values.size();
      std::set<std::string> seen;
      for (size_t i = 0; i < count; ++i) {
        // The file then holds only what the next change saves.
        remove(config_);
        // A refused row must not write a file either, and its other values are not tried.
        if (Send({kRight}).ends_with("THIS RUNTIME BUILD")) {
          EXPECT_FALSE(exists(config_));
          refused.insert(option.cvar);
          break;
        }
        const std::string value = cvar::GetFlagValue(option.cvar);
        // A value seen twice would mean that the steps do not reach them all: for a row of five
        // values, five steps must give five different ones.
        EXPECT_TRUE(seen.insert(value).second) << value;
        // Clears the change from memory, so that only the file can bring it back. The next step
        // then goes on from the loaded value.
        cvar::ResetAllFlags();
        ASSERT_TRUE(cvar::LoadConfig(config_));
        EXPECT_EQ(cvar::GetFlagValue(option.cvar), value);
      }
      cvar::ResetAllFlags();
    }
  }
  // Counts the rows that are skipped or refused too, so a row added or removed shows up here.
  EXPECT_EQ(row_count, 131u);
  EXPECT_THAT(refused,
              testing::ElementsAre("apu", "kernel_pix", "present_cas_additional_sharpness",
                                   "present_effect", "present_fsr_max_upsampling_passes",
                                   "present_fsr_quality_mode", "present_fsr_sharpness_reduction",
                                   "present_render_pass_clear", "vulkan_log_debug_messages",
                                   "vulkan_tessellation_wireframe", "vulkan_validation_enabled"));
}

// Compares what a status promises with what is left after a start. A change counts as lost when
// the flag differs after the restart, and the status must say so in just those cases.
TEST_F(MenuStateTest, EveryStatusHoldsAfterARestart) {
  const std::filesystem::path program_folder = config_.parent_path();
  // As the program starts, with PLAY in the launcher.
  const auto restart = [&] {
    ASSERT_TRUE(CollectLauncherSettings(program_folder, ReadLauncherSettings(program_folder)));
    cvar::ResetAllFlags();
    ASSERT_TRUE(cvar::LoadConfig(config_));
    // Comes after the file is loaded, so what it forces wins over what was saved.
    ForceRuntimeSettings();
  };
  std::set<std::string_view> lost;
  for (size_t tab = 0; tab < kMenuTabCount; ++tab) {
    for (const MenuOption& option : GetOptionCatalog(static_cast<MenuTab>(tab))) {
      if (option.kind == MenuOptionKind::kAction || option.cvar.starts_with("__")) continue;
      // Each row begins from a start without a saved file, so the row before has no part in the
      // result.
      remove(config_);
      restart();
      GoTo(static_cast<MenuTab>(tab), option.label);
      const size_t count = option.kind == MenuOptionKind::kToggle ? 2 : option.values.size();
      for (size_t i = 0; i < count; ++i) {
        const std::string status = Send({kRight});
        if (status.ends_with("THIS RUNTIME BUILD")) break;
        // Read before the restart, as the value the player believes to have chosen.
        const std::string chosen = cvar::GetFlagValue(option.cvar);
        restart();
        const bool is_lost = cvar::GetFlagValue(option.cvar) != chosen;
        EXPECT_EQ(is_lost, status.ends_with("EACH START SETS IT AGAIN"))
            << option.label << " at " << chosen << ": " << status;
        if (is_lost) lost.insert(option.cvar);
        cvar::SetFlagByName(option.cvar, chosen);  // or else the next value would never come
      }
    }
  }
  // Counted by flag, not by value: a row that loses several of its values adds one.
  EXPECT_EQ(lost.size(), 19u);
}

TEST_F(MenuStateTest, NoStatusClaimsAnEffectThatAChangeDoesNotHave) {
  // Each row is moved one step, and the whole text is compared. The kinds differ in what is left
  // to the player: restart, do without the value after this run, or expect no effect at all. Only
  // the last row's status comes without a warning.
  const struct {
    MenuTab tab;
    const char* label;
    const char* status;
  } kCases[] = {
      {MenuTab::kDeveloper, "VERBOSE LOGGING", "! SAVED - RESTART REQUIRED"},
      {MenuTab::kDeveloper, "LOG FLUSH INTERVAL", "! SAVED - RESTART REQUIRED"},
      {MenuTab::kDeveloper, "LOG ROTATION SIZE", "! SAVED - RESTART REQUIRED"},
      {MenuTab::kDeveloper, "GPU TRACE STREAM", "! SAVED - RESTART REQUIRED"},
      {MenuTab::kPerformance, "GPU QUEUE PRIORITY", "! SAVED - RESTART REQUIRED"},
      {MenuTab::kPerformance, "STORE SHADERS", "! NOT KEPT - EACH START SETS IT AGAIN"},
      {MenuTab::kPerformance, "PIPELINE THREADS", "! NOT KEPT - EACH START SETS IT AGAIN"},
      {MenuTab::kVideo, "GPU VSYNC", "! APPLIED FOR THIS RUN - EACH START SETS IT AGAIN"},
      {MenuTab::kRuntime, "RAW CLOCK SOURCE", "! SAVED - THIS BUILD MAKES NO USE OF IT"},
      {MenuTab::kRuntime, "CRT HEAP", "! SAVED - THIS BUILD MAKES NO USE OF IT"},
      {MenuTab::kRuntime, "CRT HEAP SIZE", "! SAVED - THIS BUILD MAKES NO USE OF IT"},
      {MenuTab::kDeveloper, "HIGH-FREQUENCY KERNEL LOG", "! SAVED - THIS BUILD MAKES NO USE OF IT"},
      {MenuTab::kGraphics, "DIRECT HOST RESOLVE", "! SAVED - THIS BUILD MAKES NO USE OF IT"},
      {MenuTab::kAudio, "MUTE AUDIO", "SETTING APPLIED"},
  };
  for (const auto& c : kCases) {
    GoTo(c.tab, c.label);
    EXPECT_EQ(Send({kRight}), c.status) << c.label;
  }
}

TEST_F(MenuStateTest, AnAdapterThatWasSetByHandStays) {
  // Not a value the row moves on from: the step is refused, and the flag has to stay as it was.
  cvar::SetFlagByName("system_link_adapter", "eth0");
  GoTo(MenuTab::kRuntime, "SYSTEM LINK ADAPTER");
  EXPECT_EQ(Send({kRight}), "! SET BY HAND IN VEYRA.TOML - CHANGE IT THERE");
  EXPECT_EQ(cvar::GetFlagValue("system_link_adapter"), "eth0");
}

TEST_F(MenuStateTest, OffersOnlyCountriesAndPortsThatWork) {
  const auto offers = [](MenuTab tab, std::string_view name) {
    // Looks the row up by its flag. The name must be in that tab, as the result is used without a
    // check.
    return std::ranges::find(GetOptionCatalog(tab), name, &MenuOption::cvar)->values;
  };
  std::u16string countries;
  for (const std::string_view id : offers(MenuTab::kGameplay, "user_country")) {
    // The ids are numbers written as text; one that the table does not have makes at() throw and
    // the test fail.
    countries += orvane::kernel::xam::kCountryCodes.at(std::stoul(std::string(id)));
  }
  // The codes run together in the order of the row, eight countries of two letters each.
  EXPECT_EQ(countries, u"USCAGBDEJPFRITES");
  EXPECT_THAT(offers(MenuTab::kRuntime, "system_link_discovery_port"),
              testing::Not(testing::Contains("3074")))
      << "the game's own";
}

TEST_F(MenuStateTest, OffersOnlyKeysThatThereAre) {
  int offered_count = 0;
  for (const MenuOption& option : GetOptionCatalog(MenuTab::kControls)) {
    if (!option.cvar.starts_with("keybind_")) continue;
    for (const std::string_view key : option.values) {
      ++offered_count;
      // A result of 0 is taken as a name that stands for no key.
      EXPECT_NE(orvane::ui::ParseKeyName(key), 0) << option.label << ": " << key;
    }
  }
  // Without this the test would also pass if no row began with "keybind_".
  EXPECT_GT(offered_count, 0);
}

// Changes each row that has a value, then has Python read the saved file and compare it with the
// flags, so that the format is judged by another reader than the program's own.
TEST_F(MenuStateTest, PythonReadsTheFileWithEveryRowChanged) {
  for (size_t tab = 0; tab < kMenuTabCount; ++tab, menu_.Process(kNextTab)) {
    for (const MenuOption& option : menu_.options()) {
      // Actions are left out because kLeft would run them.
      if (option.kind != MenuOptionKind::kAction) menu_.Process(kLeft);
      // After the last row this wraps to the first, so each tab is left where it was entered.
      menu_.Process(kDown);
    }
  }
  // A Python expression over the table t. It begins with a fraction and an empty string, two forms
  // that are easily written wrong, and grows by one comparison for each modified flag.
  std::string claim = R"(t["mnk_sensitivity"] == 0.75 and t["hid_mappings_file"] == "")";
  for (const auto& [name, value] : Modified()) {
    const std::string entry = "t[\"" + name + "\"]", text = '"' + value + '"';
    // Writes each value as Python would: True or False for a switch, quotes around a text, and a
    // number bare.
    switch (cvar::FindFlag(name)->type) {
      case cvar::FlagType::Bool:
        claim += " and " + entry + (value == "true" ? " is True" : " is False");
        break;
      case cvar::FlagType::String:
        claim += " and " + entry + " == " + text;
        break;
      default:
        claim += " and " + entry + " == " + value;
    }
  }
  // The count makes sure that the file was not all but empty, which would leave little to compare.
  EXPECT_TRUE(PythonFinds(config_, claim + " and len(t) > 80"));
}

// Chooses each preset and compares the flags it leaves with a list of what it should set, so an
// extra change fails as well as a missing one.
TEST_F(MenuStateTest, PresetsLeaveTheirValues) {
  const Values recommended = {{"present_vsync", "true"},
                              {"vsync", "true"},
                              {"present_letterbox", "true"},
                              {"async_shader_compilation", "true"},
                              {"store_shaders", "true"},
                              {"host_present_from_non_ui_thread", "true"},
                              {"readback_memexport", "true"},
                              {"readback_memexport_fast", "true"},
                              {"occlusion_query_enable", "true"},
                              {"clear_memory_page_state", "true"},
                              {"texture_cache_memory_limit_soft", "768"},
                              {"texture_cache_memory_limit_hard", "1536"},
                              {"texture_cache_memory_limit_render_to_texture", "64"},
                              {"texture_cache_memory_limit_soft_lifetime", "180"},
                              {"d3d12_pipeline_creation_threads", "4"},
                              {"anisotropic_override", "5"},
                              {"d3d12_queue_priority", "1"},
                              {"swap_post_effect", "fxaa"}};
  // One scale goes into three flags, the general one and one for each axis; the rest is the same
  // for all four scaler presets.
  const auto scaler = [](const char* scale, const char* effect) {
    return Values{{"resolution_scale", scale},        {"draw_resolution_scale_x", scale},
                  {"draw_resolution_scale_y", scale}, {"native_2x_msaa", "false"},
                  {"present_dither", "true"},         {"anisotropic_override", "5"},
                  {"swap_post_effect", effect}};
  };
  const struct {
    MenuTab tab;
    const char* value;
    std::string status;
    Values values;
  } kCases[] = {
      {MenuTab::kGraphics, "low_cost", "! LOW COST SCALER SAVED - RESTART REQUIRED",
       scaler("1", "fxaa")},
      {MenuTab::kGraphics, "balanced", "! BALANCED SCALER SAVED - RESTART REQUIRED",
       scaler("2", "none")},
      {MenuTab::kGraphics, "quality", "! QUALITY SCALER SAVED - RESTART REQUIRED",
       scaler("2", "none")},
      {MenuTab::kGraphics, "ultra", "! ULTRA SCALER SAVED - VERY HIGH GPU COST",
       scaler("3", "none")},
      {MenuTab::kGraphics, "custom", "SCALER PRESET SET TO CUSTOM", {}},
      {MenuTab::kPerformance, "recommended", "RECOMMENDED PROFILE APPLIED", recommended},
      {MenuTab::kPerformance, "nvidia", "! NVIDIA PROFILE SAVED - RESTART FOR UPSCALER",
       recommended},
      {MenuTab::kPerformance, "amd", "! AMD PROFILE SAVED - RESTART FOR UPSCALER", recommended},
      {MenuTab::kPerformance,
       "smooth_30",
       "SMOOTH 30 PROFILE APPLIED",
       {{"present_vsync", "true"},
        {"d3d12_allow_variable_refresh_rate_and_tearing", "true"},
        {"readback_memexport_fast", "true"},
        {"d3d12_pipeline_creation_threads", "4"},
        {"d3d12_queue_priority", "1"},
        {"audio_maxqframes", "6"}}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.value);
    cvar::ResetAllFlags();
    for (const auto& [name, value] : c.values)
      ASSERT_TRUE(cvar::SetFlagByName(name, value)) << name;
    // The expected values go through the registry first, so both sides are compared in the form
    // that Modified gives them.
    const Values expected = Modified();
    cvar::ResetAllFlags();
    post_effect_.clear();
    // In both tabs the preset is the first row.
    GoTo(c.tab, GetOptionCatalog(c.tab)[0].label);
    EXPECT_EQ(Choose(c.value), c.status);
    EXPECT_EQ(Modified(), expected);
    // Looked up in a copy, as [] adds a missing name. A preset without an effect gives an empty
    // text, which means the host was not told of one.
    EXPECT_EQ(post_effect_, Values(c.values)["swap_post_effect"]);
  }
  // The last case has left its preset in force, and the row still shows it.
  EXPECT_EQ(Shown(), "SMOOTH 30  v");
  // Changes the row below and comes back: the values are then no longer the preset's, and the row
  // has to say so.
  Send({kDown, kRight, kUp});
  EXPECT_EQ(Shown(), "CUSTOM  v");
}

TEST_F(MenuStateTest, MultisamplingNeverMeetsAHighScale) {
  cvar::SetFlagByName("native_2x_msaa", "true");
  GoTo(MenuTab::kGraphics, "INTERNAL SCALE");
  // At 2 the multisampling may stay, so the status is the usual one.
  EXPECT_EQ(Choose("2"), "! SAVED - RESTART REQUIRED");
  // At 3 it is switched off and the status says so. At 4 there is nothing left to switch off, so
  // the usual status returns.
  EXPECT_EQ(Choose("3"), "! HIGH SCALE SAVED; 2X MSAA DISABLED TO PREVENT EXTREME GPU COST");
  EXPECT_EQ(Choose("4"), "! SAVED - RESTART REQUIRED");
  EXPECT_EQ(cvar::GetFlagValue("draw_resolution_scale_y"), "4");
  GoTo(MenuTab::kGraphics, "NATIVE 2X MSAA");
  // The rule holds from the other side too: at scale 4 the row refuses to switch it on.
  EXPECT_EQ(Send({kAccept}), "! MSAA BLOCKED AT 3X/4X INTERNAL SCALE - LOWER SCALE FIRST");
  EXPECT_EQ(Shown(), "OFF");
}

TEST_F(MenuStateTest, APlayerWithoutAPadKeepsTheKeyboard) {
  const std::string blocked = "! BLOCKED: THE KEYBOARD IS THE ONLY CONTROLLER - ATTACH A PAD FIRST";
  has_gamepad_ = false;
  GoTo(MenuTab::kControls, "MOUSE + KEYBOARD MODE");
  EXPECT_EQ(Send({kAccept}), "SETTING APPLIED");  // on
  // Switching the mode on is allowed without a pad; switching it off would leave the player with
  // no controller.
  EXPECT_EQ(Send({kAccept}), blocked);
  EXPECT_EQ(Shown(), "ON");
  GoTo(MenuTab::kControls, "KEYBOARD PLAYER");
  // Moving the keyboard away from player 0 is refused by a step and by the list alike.
  EXPECT_EQ(Send({kRight}), blocked);
  EXPECT_EQ(Choose("3"), blocked);
  EXPECT_EQ(Shown(), "0  v");

  has_gamepad_ = true;
  EXPECT_EQ(Choose("1"), "SETTING APPLIED");
  has_gamepad_ = false;
  // With the pad gone again, the way back to player 0 stays open.
  EXPECT_EQ(Choose("0"), "SETTING APPLIED");
}

TEST_F(MenuStateTest, KeepsInTheFileWhatTheLauncherWouldTakeOtherwise) {
  GoTo(MenuTab::kVideo, "FULLSCREEN");
  EXPECT_EQ(Send({kLeft}), "FULLSCREEN APPLIED");
  // The window is full now, and the row shows the mode that the next press brings.
  EXPECT_EQ(Shown(), "WINDOWED");
  EXPECT_EQ(Send({kAccept}), "WINDOWED MODE APPLIED");
  for (const char* key : {"fullscreen = false",
                          "swap_post_effect = ", "anisotropic_override = ", "present_vsync = "}) {
    // Only the window mode was changed here, yet the other three settings must be in the file too,
    // and fullscreen even when it is false.
    EXPECT_THAT(ReadText(config_), HasSubstr(key));
  }
}

TEST_F(MenuStateTest, NoStatusClaimsASaveThatFailed) {
  // The folder is still empty and can be removed. A plain file then takes its name, so nothing can
  // be saved beneath it.
  remove(config_.parent_path());
  WriteText(config_.parent_path(), "no folder");
  // Covers the different ways to a save: a toggle, a choice, the window mode, a preset and the
  // actions.
  for (const auto& [tab, label] : {std::pair(MenuTab::kAudio, "MUTE AUDIO"),
                                   {MenuTab::kVideo, "MONITOR"},
                                   {MenuTab::kVideo, "FULLSCREEN"},
                                   {MenuTab::kGraphics, "POST AA"},
                                   {MenuTab::kGraphics, "SCALER PRESET"},
                                   {MenuTab::kInterface, "RESET INTERFACE"},
                                   {MenuTab::kGameplay, "SAVE CONFIG"}}) {
    GoTo(tab, label);
    EXPECT_EQ(Send({kRight}), "! SETTINGS COULD NOT BE SAVED") << label;
  }
  // The change itself still holds for this run; only the saving failed.
  EXPECT_TRUE(GetBoolFlag("audio_mute"));
}

TEST_F(MenuStateTest, BacksUpTheActivePlayersSaveAndOverwritesNothing) {
  const auto saves = folder_ / "saves", backups = saves / "recomp_backups";
  // Writes a file into a folder below saves, which it makes if need be.
  const auto put = [&](const std::string& folder, const char* name, const char* text) {
    create_directories(saves / folder);
    WriteText(saves / folder / name, text);
  };
  GoTo(MenuTab::kGameplay, "CREATE SAVE BACKUP");
  // The name differs only in case and must not be taken for a save.
  put("a", "pyral_k.s", "another case");
  EXPECT_EQ(Send({kAccept}), "! NO VEYRA SAVE FOUND");
  // With nothing to copy, not even the folder for the backups is made.
  EXPECT_FALSE(exists(backups));

  put("0000000000000001", "PYRAL_K.S", "old");
  // Six more saves in folders of other names; the backup must hold "old" and none of these.
  for (const char* other : {"2", "3", "4", "5", "6", "7"}) put(other, "PYRAL_K.S", "another");
  // A file where the folder should be makes the backup fail. Once it is gone, the same command
  // succeeds.
  WriteText(backups, "no folder");
  EXPECT_EQ(Send({kAccept}), "! BACKUP FOLDER FAILED");
  remove(backups);
  EXPECT_EQ(Send({kAccept}), "SAVE BACKUP CREATED");

  // Written with 0x and small letters, while the folder below has capitals and no prefix, and the
  // save lies deeper in it.
  ASSERT_TRUE(cvar::SetFlagByName("user_profile_xuid", "0xe000000000000abc"));
  put("E000000000000ABC/4F560001/00000001/save", "PYRAL_K.S", "mine");
  // Takes number 3 in another case, so the two backups that follow must become 2 and 4.
  put("recomp_backups", "pyral_k.s.backup.3", "kept");
  EXPECT_EQ(Send({kAccept, kAccept}), "SAVE BACKUP CREATED");
  Values found;
  for (const auto& entry : std::filesystem::directory_iterator(backups))
    found[entry.path().filename()] = ReadText(entry);
  EXPECT_EQ(found, (Values{{"PYRAL_K.S.backup", "old"},
                           {"PYRAL_K.S.backup.2", "mine"},
                           {"pyral_k.s.backup.3", "kept"},
                           {"PYRAL_K.S.backup.4", "mine"}}));
}

TEST_F(MenuStateTest, ABackupFollowsNoLinkAndIsWholeOrNone) {
  const auto saves = folder_ / "saves", elsewhere = folder_ / "elsewhere";
  for (const auto& folder : {saves / "a", elsewhere}) create_directories(folder);
  WriteText(elsewhere / "PYRAL_K.S", std::string(100, 'x'));
  // One link to a folder and one to the save itself. Both lead to a file of the right name, and
  // neither may count.
  create_directory_symlink(elsewhere, saves / "b");
  create_symlink(elsewhere / "PYRAL_K.S", saves / "PYRAL_K.S");
  GoTo(MenuTab::kGameplay, "CREATE SAVE BACKUP");
  EXPECT_EQ(Send({kAccept}), "! NO VEYRA SAVE FOUND");

  // A real copy of 100 bytes, so that there is a save to begin with.
  copy_file(elsewhere / "PYRAL_K.S", saves / "a/PYRAL_K.S");
  {
    // The limit is below the 100 bytes of the save, so the copy breaks off on the way.
    const orvane::testing::FullDisk disk(50);
    Send({kAccept});
  }
  // Sends nothing and reads the status only after the disk is back to normal.
  EXPECT_EQ(Send({}), "! SAVE BACKUP FAILED");
  // The part that was already written must be gone, or it would pass for a backup.
  EXPECT_TRUE(is_empty(saves / "recomp_backups"));
}

}  // namespace
}  // namespace veyra
