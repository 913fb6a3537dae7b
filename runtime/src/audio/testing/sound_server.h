// A PulseAudio server of the test's own. Its speakers are a pipe that is always read, so it plays
// as fast as the machine can, and needs no device.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "testing/temp_folder.h"

namespace orvane::testing {

class SoundServer {
 public:
  // `speakers` as PulseAudio names them, with commas between.
  explicit SoundServer(const std::string& speakers)
      : speakers_(speakers), speaker_count_(1 + std::ranges::count(speakers, ',')) {
    setenv("PULSE_SERVER", ("unix:" + socket_).c_str(), 1);
    setenv("PULSE_COOKIE", (folder_ / "cookie").c_str(), 1);
    Start();
  }
  ~SoundServer() {
    End(SIGTERM);
    unsetenv("PULSE_SERVER");
    unsetenv("PULSE_COOKIE");
  }
  SoundServer(const SoundServer&) = delete;
  SoundServer& operator=(const SoundServer&) = delete;

  // Also anew, at the same address.
  void Start() {
    const std::string here = folder_.path().string(), pipe = here + "/speakers";
    std::filesystem::remove(pipe);  // one that was killed has left it
    // The speakers come before the socket, for which the test waits.
    const std::string command =
        "HOME=" + here + " XDG_RUNTIME_DIR=" + here + " exec pulseaudio -n --daemonize=no" +
        " --exit-idle-time=-1 --use-pid-file=no --disable-shm" +
        " -L 'module-pipe-sink format=float32le rate=48000 channels=" +
        std::to_string(speaker_count_) + " channel_map=" + speakers_ + " file=" + pipe +
        "' -L 'module-native-protocol-unix auth-anonymous=1 socket=" + socket_ + "' >" + here +
        "/log 2>&1";
    id_ = fork();
    if (id_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);
      execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
      _exit(1);
    }
    while (IsRunning() && !Answers()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (IsRunning()) {
      heard_.clear();
      listener_ = std::jthread(&SoundServer::Listen, this, std::ifstream(pipe, std::ios::binary));
    } else {
      ADD_FAILURE() << "PulseAudio doesn't start: " << ReadText(folder_ / "log");
    }
  }
  void End(int signal) {
    if (!IsRunning()) return;
    kill(id_, signal);
    waitpid(std::exchange(id_, 0), nullptr, 0);
    listener_ = {};
  }
  // Such as SIGSTOP, after which it doesn't answer.
  void Send(int signal) const { kill(id_, signal); }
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
  // The socket's file is there a moment before the server listens.
  bool Answers() const {
    sockaddr_un address = {.sun_family = AF_UNIX};
    socket_.copy(address.sun_path, sizeof address.sun_path - 1);
    const int client = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool answers =
        connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(client);
    return answers;
  }
  void Listen(std::ifstream pipe) {
    std::vector<float> samples(speaker_count_);
    while (pipe.read(reinterpret_cast<char*>(samples.data()),
                     static_cast<std::streamsize>(samples.size() * sizeof(float)))) {
      if (std::ranges::count(samples, 0.0f) == std::ssize(samples)) continue;
      std::lock_guard lock(mutex_);
      if (heard_.empty() || heard_.back() != samples) heard_.push_back(samples);
    }
  }

  const TempFolder folder_;
  const std::string socket_ = folder_ / "socket";
  const std::string speakers_;
  const size_t speaker_count_;
  pid_t id_ = 0;
  mutable std::mutex mutex_;
  std::vector<std::vector<float>> heard_;
  std::jthread listener_;  // ends when the server has closed the pipe
};

}  // namespace orvane::testing
