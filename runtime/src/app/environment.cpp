// What the application needs before anything can be seen: folders, configuration and log.
#include <orvane/app/orvane_app.h>
#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>
#include <orvane/core/log.h>
#include <orvane/core/log_config.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/crash_log.h>

#include <string>
#include <system_error>

ORVANE_CVAR_DECLARE(std::string, cache_path);
ORVANE_CVAR_DECLARE(std::string, game_data_root);
ORVANE_CVAR_DECLARE(std::string, update_data_root);
ORVANE_CVAR_DECLARE(std::string, user_data_root);
ORVANE_CVAR_DECLARE(std::string, log_file);
ORVANE_CVAR_DECLARE(std::string, log_level);
ORVANE_CVAR_DECLARE(bool, log_verbose);

namespace orvane {

using filesystem::PathFromUtf8;
using filesystem::PathToUtf8;

// With nothing configured and the name "demo", the user data goes to "demo" in the user's folder,
// the cache to "demo/cache" there, and the configuration is "demo.toml" beside the executable. The
// game and update roots have no default and stay empty.
PathConfig PathsFromConfiguration(const std::string& app_name) {
  PathConfig paths = {.game_data_root = PathFromUtf8(cvars::game_data_root()),
                      .user_data_root = PathFromUtf8(cvars::user_data_root()),
                      .update_data_root = PathFromUtf8(cvars::update_data_root()),
                      .cache_root = PathFromUtf8(cvars::cache_path()),
                      .config_path = filesystem::GetExecutableFolder() / (app_name + ".toml")};
  if (paths.user_data_root.empty()) paths.user_data_root = filesystem::GetUserFolder() / app_name;
  // Comes after the user root has its own default, so that setting user_data_root alone moves the
  // cache too.
  if (paths.cache_root.empty()) paths.cache_root = paths.user_data_root / "cache";
  return paths;
}

bool OrvaneApp::SetupEnvironment() {
  PathConfig paths = PathsFromConfiguration(name());
  // The title edits the local copy in place, so this has to come before the members are filled
  // from it.
  OnConfigurePaths(paths);
  game_data_root_ = paths.game_data_root;
  user_data_root_ = paths.user_data_root;
  update_data_root_ = paths.update_data_root;
  cache_root_ = paths.cache_root;
  config_path_ = filesystem::SpellAsOnDisk(paths.config_path);  // which a save would replace
  path_config_ = std::move(paths);

  std::error_code unreachable;
  // A path that cannot be examined counts as present, so that the failed load is reported below
  // and not taken for a missing file.
  const bool has_config = std::filesystem::exists(config_path_, unreachable) || unreachable;
  // Loaded before logging starts, because SetupLogging reads settings and category levels from it.
  // The outcome is therefore kept and logged only afterwards; a file that simply does not exist is
  // passed over in silence.
  const bool is_config_valid = cvar::LoadConfig(config_path_);
  SetupLogging();
  OnLoggingReady();

  const LogCategoryId core = log::core_category();
  if (is_config_valid) {
    log::Info(core, "Loaded config: {}", PathToUtf8(config_path_));
  } else if (has_config) {
    log::Error(core, "{} is not valid: none of its settings is used", PathToUtf8(config_path_));
  }
  log::Info(core, "{} starting", name());
  if (!game_data_root_.empty()) {
    log::Info(core, "  Game directory: {}", PathToUtf8(game_data_root_));
  }
  if (!user_data_root_.empty()) {
    log::Info(core, "  User data:      {}", PathToUtf8(user_data_root_));
  }
  if (!update_data_root_.empty()) {
    log::Info(core, "  Update data:    {}", PathToUtf8(update_data_root_));
  }
  log::Info(core, "  Cache root:     {}", PathToUtf8(cache_root_));
  return true;
}

void OrvaneApp::SetupLogging() {
  const std::string log_file = cvars::log_file();
  std::string level = cvars::log_level();
  // Verbose changes only the level "info": "warn" or "debug" stays as it is.
  if (cvars::log_verbose() && level == "info") level = "trace";

  LogConfig config = BuildLogConfig(log_file.empty() ? nullptr : log_file.c_str(), level,
                                    ReadCategoryLevels(config_path_));
  if (log_file.empty()) {
    config.app_name = name();
    config.log_dir = PathToUtf8(filesystem::GetExecutableFolder() / "logs");
  }
  InitLogging(config);
  RegisterLogLevelCallback();
  system::LogCrashes();
  // The member keeps hold of the sink so that the destructor can take the same one off the loggers
  // again.
  log_capture_sink_ = std::make_shared<LogCaptureSink>();
  AddSinkToAllLoggers(log_capture_sink_);
}

}  // namespace orvane
