// The one way in which tests start the program: a copy in a folder of its own, with the sample's
// files beside it. Its home, cache, saves and logs lie there too. For one thread.
//
//   ProgramCopy program(VEYRA_PROGRAM);
//   WriteText(program / "veyra.toml", "log_level = \"debug\"");
//   ASSERT_EQ(program.Run({.arguments = "--vsync"}), 0);
//   EXPECT_THAT(program.Log(), HasSubstr("The game ended with code 100"));
#pragma once

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "testing/temp_folder.h"

namespace orvane::testing {

// How the program gets to the game.
enum class Entry {
  kHidden,     // past the launcher, with a hidden window and no sound
  kWithSound,  // the same with sound, and without the diagnostic modes
  kSeen,       // through the launcher's short run into a window that shows
  kLauncher,   // not by itself: the launcher waits for the player
};

struct StartOptions {
  Entry entry = Entry::kHidden;
  std::string environment;  // as `env` takes it: "-u USERNAME ORV_VSYNC=1"
  std::string arguments;    // as a shell takes them
};

class ProgramCopy {
 public:
  // The name is the copy's own, and that of its process.
  explicit ProgramCopy(const std::filesystem::path& program, std::string name = "veyra")
      : built_(program.parent_path()), name_(std::move(name)) {
    std::filesystem::copy(program, folder_ / name_);
    std::filesystem::copy(built_ / "game", folder_ / "game",
                          std::filesystem::copy_options::recursive);
    // Left from trying it by hand. The last two would take it onto the machine's network.
    for (const char* const role : {"game/stay", "game/host", "game/join"}) {
      std::filesystem::remove(folder_ / role);
    }
  }
  ~ProgramCopy() {
    Signal(SIGKILL);
    Wait();
  }

  const std::filesystem::path& path() const { return folder_.path(); }
  std::filesystem::path operator/(std::string_view name) const { return folder_ / name; }

  // The sample is not to end by itself.
  void Stay() const { WriteText(folder_ / "game/stay", ""); }
  // Those that ./run gives the sample, unless there are settings. Whoever meets the launcher gets
  // them, since it would otherwise save full screen, and what it saves wins over `arguments`.
  void UseSampleSettings() const {
    std::filesystem::copy(built_ / "sample_settings.toml", folder_ / "veyra.toml",
                          std::filesystem::copy_options::skip_existing);
  }

  // Forgets the log and the output of the run before.
  void Start(const StartOptions& options = {}) {
    if (IsRunning()) throw std::logic_error("the program is running already");
    if (options.entry >= Entry::kSeen) UseSampleSettings();
    for (const char* const old : {kLog, "output", "errors"}) {
      std::error_code ignored;
      std::filesystem::remove(folder_ / old, ignored);
    }
    const std::string command =
        "cd '" + path().string() + "' && exec env -u XDG_CONFIG_HOME -u XDG_DOCUMENTS_DIR " +
        "-u PYRAL_RECOMP_DEBUG_HIDDEN -u PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE HOME=\"$PWD\" " +
        SwitchOf(options.entry) + " env " + options.environment + " ./" + name_ +
        " --cache_path \"$PWD/cache\" " + options.arguments + " >output 2>errors";
    process_ = fork();
    if (process_ < 0) throw std::runtime_error("no process can be made");
    if (process_ != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    _exit(127);
  }
  // The exit code, or 128 and the signal that ended it. A program that hangs is killed.
  int Wait() {
    if (!Await([this] { return !IsRunning(); })) Signal(SIGKILL);
    Collect(0);
    return exit_code_;
  }
  int Run(const StartOptions& options = {}) {
    Start(options);
    return Wait();
  }
  bool IsRunning() {
    Collect(WNOHANG);
    return process_ > 0;
  }
  void Signal(int number) const {
    if (process_ > 0) kill(process_, number);
  }
  pid_t process_id() const { return process_; }

  std::string Log() const { return ReadText(folder_ / kLog); }
  std::string Output() const { return ReadText(folder_ / "output"); }
  std::string Errors() const { return ReadText(folder_ / "errors"); }

  // False when the program ends or hangs before the condition holds.
  template <typename Condition>
  [[nodiscard]] bool RunUntil(Condition condition) {
    return Await([&] { return !IsRunning() || condition(); }) && (IsRunning() || condition());
  }
  [[nodiscard]] bool AwaitLog(std::string_view text) {
    return RunUntil([&] { return Log().find(text) != std::string::npos; });
  }

 private:
  static constexpr const char* kLog = "logs/veyra_001.log";

  static const char* SwitchOf(Entry entry) {
    constexpr const char* kSwitches[] = {"PYRAL_RECOMP_DEBUG_HIDDEN=1",
                                         "PYRAL_RECOMP_DEBUG_HIDDEN=0",
                                         "PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE=1", ""};
    return kSwitches[static_cast<int>(entry)];
  }

  template <typename Condition>
  static bool Await(Condition condition) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(3);
    while (!condition()) {
      if (std::chrono::steady_clock::now() > deadline) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
  }

  void Collect(int wait_options) {
    int status = 0;
    if (process_ <= 0 || waitpid(process_, &status, wait_options) != process_) return;
    exit_code_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    process_ = 0;
  }

  const TempFolder folder_;
  const std::filesystem::path built_;
  const std::string name_;
  pid_t process_ = 0;
  int exit_code_ = -1;
};

}  // namespace orvane::testing
