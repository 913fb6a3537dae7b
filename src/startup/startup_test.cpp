/*
 * Runs the startup steps against temporary folders, real environment variables, the variable
 * registry and a captured log. Several tests loop over a table whose rows hold an input and the
 * expected result. Environment and registry belong to the whole process and are not put back here,
 * so a test must first set what it depends on.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/filesystem/read_patch.h>

#include <cstdlib>

#include "startup/diagnostic_modes.h"
#include "startup/game_folder.h"
#include "startup/native_options_patch.h"
#include "startup/runtime_settings.h"
#include "testing/captured_log.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::cvar::GetFlagValue;
using orvane::cvar::SetFlagByName;
using orvane::testing::CapturedLog;
using orvane::testing::TempFolder;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::SizeIs;

// Makes empty files along with their parent folders. A name such as "default.xex/x" therefore
// yields a folder called default.xex, which the tests use as a decoy.
void MakeFiles(const TempFolder& folder, const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    fs::create_directories((folder / name).parent_path());
    orvane::testing::WriteText(folder / name, "");
  }
}

TEST(GameFolder, IsTheImportThenTheProgramsThenGame) {
  // The first row shows that an import wins and may differ in case. In the second, the import's
  // default.xex is a folder, so the program's own folder is taken. In the third, a number stands
  // where a path belongs, which counts as no import but not as damage. In the last, the quote is
  // never closed: that gives the one warning, and the good copy goes unused.
  const struct {
    int line;
    std::vector<std::string> files;
    std::string imported_path;  // as TOML, with {} for the program's folder
    std::string folder;
    size_t warnings = 0;
  } rows[] = {
      {__LINE__, {"default.xex", "copy/DEFAULT.XEX"}, "'{}/copy'", "copy"},
      {__LINE__, {"Default.xex", "copy/default.xex/x"}, "'{}/copy'", "."},
      {__LINE__, {"default.xex"}, "5", "."},
      {__LINE__, {"game/x", "copy/default.xex"}, "'{}/copy", "game", 1},
  };
  for (const auto& row : rows) {
    // Names the table row in a failure, as the checks are shared by them all.
    SCOPED_TRACE(row.line);
    const TempFolder program;
    MakeFiles(program, row.files);
    orvane::testing::WriteText(
        program / "launcher.toml",
        "imported_game_path = " +
            fmt::format(fmt::runtime(row.imported_path), program.path().string()));
    const CapturedLog log(orvane::log::core_category());
    // Compares what is on disk, not the spelling of the paths.
    EXPECT_TRUE(fs::equivalent(PackageGameDirectory(program.path()), program / row.folder));
    EXPECT_THAT(log.lines(), SizeIs(row.warnings));
  }
}

// 42 bytes: a header of 12, a record of 14 with offset 0x100000201 and length 1, and a record of
// 16 with offset 7 and length 2. The first offset needs more than 32 bits, so reading it too
// narrowly would show.
const std::vector<uint8_t> kBlob = {'a', 'n', 'y', 0, 0, 0, 0, 0, 9, 0, 0, 0,            //
                                    1,   2,   0,   0, 1, 0, 0, 0, 1, 0, 0, 0, 'a', 'A',  //
                                    7,   0,   0,   0, 0, 0, 0, 0, 2, 0, 0, 0, 'b', 'c', 'B', 'C'};

TEST(NativeOptions, PatchTheArchiveOfTheUsualRegionElseAny) {
  // In the third row EU/data.cpk is a folder, so the search goes on to US. The fourth fails
  // because the name outside EU must match in case, and the fifth because the file lies outside
  // data/cpk.
  const struct {
    int line;
    std::vector<std::string> files;  // the first is the one
    bool is_found = true;
  } rows[] = {
      {__LINE__, {"data/cpk/EU/data.cpk", "data/cpk/A/data.cpk", "data/cpk/data.cpk"}},
      {__LINE__, {"DATA/CPK/eu/DATA.CPK"}},
      {__LINE__, {"Data/Cpk/US/a/data.cpk", "Data/Cpk/EU/data.cpk/x"}},
      {__LINE__, {"data/cpk/US/DATA.CPK"}, false},
      {__LINE__, {"data.cpk"}, false},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    const TempFolder game;
    MakeFiles(game, row.files);
    EXPECT_EQ(InstallNativeOptionsPatch(game.path(), kBlob), row.is_found);
    const auto set =
        orvane::filesystem::FindReadPatchSet(orvane::filesystem::ReadPatchKey(game / row.files[0]));
    ASSERT_EQ(set != nullptr, row.is_found);
    if (!set) continue;
    // Sorted by offset here, although the blob has the range at 7 last.
    EXPECT_THAT(set->ranges,
                ElementsAre(::testing::FieldsAre(7, ElementsAre('b', 'c'), ElementsAre('B', 'C')),
                            ::testing::FieldsAre(0x100000201, ElementsAre('a'), ElementsAre('A'))));
  }
}

TEST(NativeOptions, NeedAWholeBlob) {
  const TempFolder game;
  MakeFiles(game, {"data/cpk/EU/data.cpk"});
  const auto expect_refused = [&](std::vector<uint8_t> blob, const std::string& reason) {
    const CapturedLog log(orvane::log::core_category());
    EXPECT_FALSE(InstallNativeOptionsPatch(game.path(), blob));
    EXPECT_THAT(log.lines(), ElementsAre("error: Native Options patch " + reason)) << blob.size();
  };
  // Tries each shorter length. The first record ends at 12 + 12 + 2 = 26, so a cut before that
  // hits range 0, and one from 26 to 41 hits range 1.
  for (ptrdiff_t size = 0; size < std::ssize(kBlob); ++size) {
    expect_refused({kBlob.begin(), kBlob.begin() + size},
                   size < 26 ? "range 0 is truncated" : "range 1 is truncated");
  }
  std::vector<uint8_t> blob = kBlob;
  // The records end at 42 and the blob now has 43 bytes.
  blob.push_back(0);
  expect_refused(blob, "has trailing data");
  // Byte 20 is the lowest of the first length, at 12 + 8. With 0 there the length is 0, which is
  // reported as truncated too, ahead of the surplus byte.
  blob[20] = 0;
  expect_refused(blob, "range 0 is truncated");
  // Byte 23 is the highest of that length, which becomes 0x80000000.
  blob[23] = 0x80;  // twice that is 0 in 32 bits
  expect_refused(blob, "range 0 is truncated");

  const CapturedLog log(orvane::log::core_category());
  // Needs a test program that was built without the blob.
  EXPECT_FALSE(InstallNativeOptionsPatch(game.path()));
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("built without native_options.bin")));
}

TEST(RuntimeSettings, AreForcedUnlessTheirSwitchIsOff) {
  // `chosen` is set beforehand, `forced` is expected with both switches on and `without_switches`
  // with both off. The render target path has two rows, since an empty one is filled and a chosen
  // one is kept.
  const struct {
    const char *name, *chosen, *forced, *without_switches;
  } rows[] = {
      {"store_shaders", "false", "true", "true"},
      {"async_shader_compilation", "false", "true", "true"},
      {"clear_memory_page_state", "false", "true", "true"},
      {"texture_cache_memory_limit_soft", "512", "768", "768"},
      {"texture_cache_memory_limit_hard", "512", "1536", "1536"},
      {"texture_cache_memory_limit_render_to_texture", "8", "64", "64"},
      {"texture_cache_memory_limit_soft_lifetime", "8", "180", "180"},
      {"d3d12_pipeline_creation_threads", "1", "4", "4"},
      {"render_target_path_d3d12", "", "rov", "rov"},
      {"render_target_path_d3d12", "rtv", "rtv", "rtv"},
      {"vsync", "false", "true", "false"},
      {"occlusion_query_enable", "false", "true", "false"},
      {"readback_memexport", "false", "true", "false"},
      {"readback_memexport_fast", "false", "true", "false"},
      {"half_pixel_offset", "false", "true", "false"},
      {"resolve_resolution_scale_fill_half_pixel_offset", "false", "true", "false"},
  };
  for (const bool switches : {false, true}) {
    SetFlagByName("veyra_preserve_original_timing", switches ? "true" : "false");
    SetFlagByName("veyra_shadow_compatibility", switches ? "true" : "false");
    SetFlagByName("video_mode_refresh_rate", "50");
    for (const auto& row : rows) {
      EXPECT_TRUE(SetFlagByName(row.name, row.chosen)) << row.name;
      // Applies the whole list for each row, though only that row's variable is looked at.
      ForceRuntimeSettings();
      EXPECT_EQ(GetFlagValue(row.name), switches ? row.forced : row.without_switches) << row.name;
    }
    // Compared as a number, because the registry may write 50 with decimals.
    EXPECT_EQ(std::stod(GetFlagValue("video_mode_refresh_rate")), switches ? 60 : 50);
  }
}

TEST(ModsFolder, AnotherOneStaysWhenOursIsNotUsed) {
  const TempFolder program;
  SetFlagByName("game_mods_root", "/elsewhere");
  SetFlagByName("veyra_mods_enabled", "false");
  SetUpModsFolder(program.path());
  EXPECT_FALSE(fs::exists(program / "mods"));

  SetFlagByName("veyra_mods_enabled", "true");
  // An empty file called mods stands in the way of the folder mods/loose, so making it fails.
  MakeFiles(program, {"mods"});
  const CapturedLog log(orvane::log::core_category());
  SetUpModsFolder(program.path());
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Could not create loose mod directory")));
  EXPECT_EQ(GetFlagValue("game_mods_root"), "/elsewhere");
}

TEST(ModsFolder, OfACopiedProgramIsNotTheOriginals) {
  const TempFolder original, copy;
  // The spelling differs from mods/loose, and veyra.toml marks the folder as one that a program
  // owns. Without that file the copy would leave the variable as it is.
  MakeFiles(original, {"veyra.toml", "Mods/Loose/x"});
  SetFlagByName("veyra_mods_enabled", "true");
  SetUpModsFolder(original.path());
  SetFlagByName("veyra_mods_enabled", "false");
  SetUpModsFolder(copy.path());
  EXPECT_EQ(GetFlagValue("game_mods_root"), "");
}

TEST(ModsFolder, IsTheOneThatIsThereInWhateverCase) {
  const TempFolder program;
  MakeFiles(program, {"Mods/Loose/data/x"});
  SetFlagByName("veyra_mods_enabled", "true");
  SetUpModsFolder(program.path());
  EXPECT_EQ(GetFlagValue("game_mods_root"), (program / "Mods/Loose").string());
  // On a disk that tells case apart, a second folder would show up here.
  EXPECT_FALSE(fs::exists(program / "mods"));
}

TEST(DiagnosticModes, NeedTheHiddenOne) {
  // "false" is not "0", so this one counts as on, while the "0" below counts as off.
  setenv("PYRAL_RECOMP_DEBUG_AUTOPILOT", "false", true);
  setenv("PYRAL_RECOMP_DEBUG_OPEN_MENU", "0", true);
  // Only "00" switches the hidden mode on; with the other two, autopilot stays off although its
  // own variable is set.
  for (const std::string hidden : {"", "0", "00"}) {
    setenv("PYRAL_RECOMP_DEBUG_HIDDEN", hidden.c_str(), true);
    EXPECT_THAT(DiagnosticModes::FromEnvironment(),
                ::testing::FieldsAre(hidden == "00", false, hidden == "00"));
  }
}

TEST(Autopilot, TapsStartAndAForTheFirstPlayer) {
  // Both edges of each tap: held at 159 ms and released at 160, held from 500 and released at 660.
  // 2000 starts the next period, and 4500 falls on 500 in the third.
  const struct {
    int milliseconds;
    uint16_t buttons;
  } rows[] = {{0, 0x0010},   {159, 0x0010}, {160, 0},  {499, 0},       {500, 0x1000},
              {659, 0x1000}, {660, 0},      {1999, 0}, {2000, 0x0010}, {4500, 0x1000}};
  for (const auto& row : rows) {
    for (const uint32_t user : {0, 1}) {
      // Bits that are set beforehand must survive: at 0 ms the first player gets 0x0111, the
      // second keeps 0x0101.
      orvane::input::X_INPUT_STATE state{.gamepad = {.buttons = 0x0101}};
      PressAutopilotButtons(std::chrono::milliseconds(row.milliseconds), user, state);
      EXPECT_EQ(state.gamepad.buttons, 0x0101 | (user == 0 ? row.buttons : 0)) << row.milliseconds;
    }
  }
}

}  // namespace
}  // namespace veyra
