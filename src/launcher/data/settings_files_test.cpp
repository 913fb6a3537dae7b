/*
 * Runs the settings functions on real files in a temporary folder and judges them by what is on
 * disk afterwards. A test writes TOML text, calls the reading or saving functions, then compares
 * the settings, the text of the file, or a Python expression over the parsed table t. Python
 * serves as a second parser, so a mistake shared by the launcher's own reader and writer would
 * still show.
 */
#include "launcher/data/settings_files.h"

#include <gtest/gtest.h>

#include <thread>

#include "testing/python_toml.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using namespace orvane::testing;

TEST(SettingsFiles, ReadsEveryValueIntoItsRange) {
  // Broken text voids the lines before the error too, and a value of the wrong type gives the
  // default. 2.0 counts as 2, while 2.5 does not count. Monitor 9 is held to 5, yet 4294967299 is
  // 2^32 + 3 and gives 3, so the number is cut to 32 bits before it is held to its range. Scale 7
  // gives index 3, and the lowest 32-bit integer gives 0, where subtracting 1 from it in 32 bits
  // would overflow.
  const struct {
    const char* text;
    LauncherSettings expected;
  } cases[] = {
      {"", {1, 0, 1, 0, 1, 2, true, true, false, true, true, true, true}},
      {"fullscreen = false\n[", {}},
      {"fullscreen = 0\nveyra_show_game_fps = 7", {.display_mode = 0, .show_game_fps = true}},
      {"fullscreen = 'false'\npresent_vsync = 0.0\nvsync = false", {}},
      {"monitor = 2.0", {.monitor = 2}},
      {"monitor = 2.5\nresolution_scale = 1e30\nanisotropic_override = nan", {}},
      {"monitor = true", {.monitor = 1}},
      {"monitor = 9\nresolution_scale = 7", {.monitor = 5, .scale_index = 3}},
      {"monitor = -3\nresolution_scale = -2147483648", {}},
      {"monitor = 4294967299", {.monitor = 3}},
      {"resolution = '720P'\nswap_post_effect = 0", {}},
      {"resolution = '4k'\nswap_post_effect = 'none'",
       {.resolution_index = 3, .post_effect_index = 0}},
      {"anisotropic_override = 4", {.filtering_index = 1}},
      {"anisotropic_override = 2", {.filtering_index = 0}},
  };
  const TempFolder folder;
  for (const auto& row : cases) {
    WriteText(folder / "veyra.toml", row.text);
    EXPECT_EQ(ReadLauncherSettings(folder.path()), row.expected) << row.text;
  }
}

TEST(SettingsFiles, AreFoundWhateverTheirCase) {
  const TempFolder folder;
  WriteText(folder / "Veyra.TOML", "monitor = 2\nother = 7");
  fs::create_directories(folder / "Mods/Loose");
  // The value 2 has to come through this read: had it missed Veyra.TOML, the default 0 would be
  // saved and the next check would fail.
  ASSERT_TRUE(CollectLauncherSettings(folder.path(), ReadLauncherSettings(folder.path())));
  EXPECT_TRUE(PythonFinds(folder / "Veyra.TOML", R"(t["monitor"] == 2 and t["other"] == 7)"));
  EXPECT_FALSE(fs::exists(folder / "mods")) << "which would hide the mods in the other";
}

TEST(SettingsFiles, SavesItsKeysAndKeepsAllOthers) {
  const TempFolder folder;
  WriteText(folder / "veyra.toml",
            "# mine\nother = \"a\\nb\"\n[monitor]\nx = 1\n[log.levels]\ngpu = [1, 2]");
  // In the order of the fields. All but replay_autosave differ from the defaults, so a field that
  // the save ignored would show. Scale index 2 is written as 3, filtering index 1 also as 3.
  const LauncherSettings settings{0, 4, 2, 2, 2, 1, false, false, true, false, true, false, false};
  ASSERT_TRUE(CollectLauncherSettings(folder.path(), settings));
  EXPECT_EQ(ReadLauncherSettings(folder.path()), settings);
  EXPECT_TRUE(ReadText(folder / "veyra.toml").starts_with("# Tavric Veyra Recomp settings\n"));
  // By their text, in which True is not 1 and 60.0 is not 60.
  EXPECT_TRUE(PythonFinds(folder / "veyra.toml", R"(repr(sorted(t.items())) == repr(sorted(dict(
      other="a\nb", log={"levels": {"gpu": [1, 2]}}, fullscreen=False, monitor=4,
      resolution="1440p", resolution_scale=3, draw_resolution_scale_x=3, draw_resolution_scale_y=3,
      swap_post_effect="fxaa_extreme", anisotropic_override=3, present_vsync=False, vsync=True,
      video_mode_refresh_rate=60.0, present_letterbox=True, present_effect="cas",
      present_cas_additional_sharpness=0.3, render_target_path_d3d12="rov",
      async_shader_compilation=True, store_shaders=True, host_present_from_non_ui_thread=True,
      occlusion_query_enable=False, readback_memexport=False, readback_memexport_fast=False,
      veyra_shadow_compatibility=False, veyra_preserve_original_timing=True,
      veyra_show_game_fps=True, veyra_mods_enabled=False, veyra_replay_autosave=True,
      veyra_achievement_toasts=False, veyra_fast_media_verification=False).items())))"));
  for (const char* made : {"mods/loose", "replays/local", "achievements"}) {
    EXPECT_TRUE(fs::is_directory(folder / made)) << made;
  }

  ASSERT_TRUE(RecordImportedGamePath(folder.path(), "/Spiele \"ä\""));
  ASSERT_TRUE(CollectLauncherSettings(folder.path(), {}));
  // The first save left no "bilinear" in the file, so finding it shows that a value derived from
  // the settings is written anew.
  EXPECT_NE(ReadText(folder / "veyra.toml").find("\"bilinear\""), std::string::npos);
  EXPECT_TRUE(
      PythonFinds(folder / "launcher.toml",
                  R"(t == {"skip_launcher": False, "imported_game_path": "/Spiele \"\xe4\""})"));
}

TEST(SettingsFiles, CommentsStayUntilASettingChanges) {
  const TempFolder folder;
  LauncherSettings settings;
  ASSERT_TRUE(CollectLauncherSettings(folder.path(), settings));
  const std::string commented = ReadText(folder / "veyra.toml") + "mnk_mode = true  # mine\n";
  WriteText(folder / "veyra.toml", commented);
  ASSERT_TRUE(CollectLauncherSettings(folder.path(), ReadLauncherSettings(folder.path())));
  EXPECT_EQ(ReadText(folder / "veyra.toml"), commented);
  settings.monitor = 3;
  ASSERT_TRUE(CollectLauncherSettings(folder.path(), settings));
  EXPECT_TRUE(PythonFinds(folder / "veyra.toml", R"(t["monitor"] == 3 and t["mnk_mode"])"));
}

TEST(SettingsFiles, AFileWithATypingErrorIsKept) {
  const TempFolder folder;
  WriteText(folder / "veyra.toml", "mine = ");
  WriteText(folder / "launcher.toml", "imported_game_path = /x");
  EXPECT_EQ(ReadImportedGamePath(folder.path()), "");
  ASSERT_TRUE(CollectLauncherSettings(folder.path(), {}));
  EXPECT_EQ(ReadText(folder / "veyra.toml.unreadable"), "mine = ");
  EXPECT_EQ(ReadText(folder / "launcher.toml.unreadable"), "imported_game_path = /x");
}

TEST(SettingsFiles, ASaveEndsAtAFileThatCannotBeReplaced) {
  const TempFolder folder;
  // Valid TOML whose value has the wrong type: the path reads as empty although the file itself is
  // not broken.
  WriteText(folder / "launcher.toml", "imported_game_path = 1");
  fs::permissions(folder / "launcher.toml", fs::perms::owner_read);
  EXPECT_FALSE(CollectLauncherSettings(folder.path(), {}));
  // The save writes launcher.toml first and stops when that fails, so veyra.toml never appears.
  EXPECT_FALSE(fs::exists(folder / "veyra.toml"));
  EXPECT_EQ(ReadImportedGamePath(folder.path()), "");
}

TEST(SettingsFiles, SavesOnAnotherThreadNeverLoseTheImportedPath) {
  const TempFolder folder;
  // Declared after the folder and so destroyed before it: the jthread then requests the stop and
  // joins, even when an ASSERT leaves the test early.
  const std::jthread saver([&](std::stop_token stop) {
    while (!stop.stop_requested()) EXPECT_TRUE(CollectLauncherSettings(folder.path(), {}));
  });
  for (int round = 0; round < 30; ++round) {
    const fs::path game = "/game" + std::to_string(round);
    ASSERT_TRUE(RecordImportedGamePath(folder.path(), game));
    // Leaves time for a save that was under way while the path was recorded. If that save wrote
    // back what it had read earlier, the path of the round before would return, and the comparison
    // would notice since the paths differ.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    ASSERT_EQ(ReadImportedGamePath(folder.path()), game);
  }
}

}  // namespace
}  // namespace veyra
