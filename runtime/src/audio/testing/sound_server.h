// A PulseAudio server of the test's own. Its speakers are a pipe that is always read, so it plays
// as fast as the machine can, and needs no device.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "testing/temp_folder.h"

namespace orvane::testing {

class SoundServer {
 public:
  // `speakers` as PulseAudio names them, with commas between.
  explicit SoundServer(const std::string& speakers)
      : speaker_count_(1 + std::ranges::count(speakers, ',')) {
    const std::string here = folder_.path().string(), socket = here + "/socket";
    // The speakers come before the socket, for which the test waits.
    const std::string command =
        "HOME=" + here + " XDG_RUNTIME_DIR=" + here + " exec pulseaudio -n --daemonize=no" +
        " --exit-idle-time=-1 --use-pid-file=no --disable-shm" +
        " -L 'module-pipe-sink format=float32le rate=48000 channels=" +
        std::to_string(speaker_count_) + " channel_map=" + speakers + " file=" + here +
        "/speakers' -L 'module-native-protocol-unix auth-anonymous=1 socket=" + socket + "' >" +
        here + "/log 2>&1";
    id_ = fork();
    if (id_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);
      execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
      _exit(1);
    }
    setenv("PULSE_SERVER", ("unix:" + socket).c_str(), 1);
    setenv("PULSE_COOKIE", (here + "/cookie").c_str(), 1);
    while (IsRunning() && !std::filesystem::exists(socket))
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (IsRunning()) {
      listener_ = std::jthread([this] { Listen(); });
    } else {
      ADD_FAILURE() << "PulseAudio doesn't start: " << ReadText(folder_ / "log");
    }
  }
  ~SoundServer() {
    if (IsRunning()) {
      kill(id_, SIGTERM);
      waitpid(id_, nullptr, 0);
    }
    unsetenv("PULSE_SERVER");
    unsetenv("PULSE_COOKIE");
  }
  SoundServer(const SoundServer&) = delete;
  SoundServer& operator=(const SoundServer&) = delete;

  bool IsRunning() {
    if (id_ > 0 && waitpid(id_, nullptr, WNOHANG) != 0) id_ = 0;
    return id_ > 0;
  }

  // What the speakers have played, without silence and repetitions: a sample for each of them.
  std::vector<std::vector<float>> Heard() const {
    std::lock_guard lock(mutex_);
    return heard_;
  }

 private:
  void Listen() {
    std::ifstream pipe(folder_ / "speakers", std::ios::binary);
    std::vector<float> samples(speaker_count_);
    while (pipe.read(reinterpret_cast<char*>(samples.data()),
                     static_cast<std::streamsize>(samples.size() * sizeof(float)))) {
      if (std::ranges::count(samples, 0.0f) == std::ssize(samples)) continue;
      std::lock_guard lock(mutex_);
      if (heard_.empty() || heard_.back() != samples) heard_.push_back(samples);
    }
  }

  const TempFolder folder_;
  const size_t speaker_count_;
  pid_t id_;
  mutable std::mutex mutex_;
  std::vector<std::vector<float>> heard_;
  std::jthread listener_;  // ends when the server has closed the pipe
};

}  // namespace orvane::testing
