/*
 * Checks that a client's frames reach a device without holes, and that the client may go on when
 * no device plays them. The first tests pull sound by hand through an SDL stream whose callback
 * asks the mixer, so samples and semaphore counts can be compared exactly. The later ones run a
 * PlaybackDevice, with its own thread, on ALSA or on a PulseAudio server that the test controls
 * and listens to. In both, the driver releases counts as frames are taken or missed, and the test
 * or a Game answers them with new frames. Hints and environment variables hold for the whole
 * process, so a test sets them before the device's thread starts SDL.
 */
#include "sdl_audio_driver.h"

#include <SDL3/SDL_hints.h>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>
#include <thread>

#include "audio/sdl/mixer.h"
#include "audio/sdl/playback_device.h"
#include "audio/testing/sound_server.h"
#include "testing/captured_log.h"

namespace orvane::audio::sdl {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;

// In frames of 256 samples, so a client may be 2048 samples ahead.
constexpr int kQueueDepth = 8;
// On a busy machine a device that stays may soon seem to be gone.
constexpr std::chrono::hours kForever{1};

AudioFrame FrameOf(AudioFrame::Channel channel, float value) {
  AudioFrame frame = {};
  std::ranges::fill(frame.samples[channel], value);
  return frame;
}

// Gives each test a mixer without a device and a semaphore that starts at zero, so that the counts
// in it come from the driver or from the test itself.
class SDLAudioDriverTest : public ::testing::Test {
 protected:
  // Hints and flags outlive a test, and the next one would otherwise start with this one's sound
  // driver or muted.
  ~SDLAudioDriverTest() override {
    SDL_ResetHints();
    cvar::ResetAllFlags();
  }
  // The override beats an environment variable. It also makes the plain SDL_SetHint() in
  // PlaybackDevice::StartSdl() fail, so the device neither replaces nor resets the driver named
  // here.
  static void UseSdlDriver(const char* name) {
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, name, SDL_HINT_OVERRIDE);
  }

  // As the audio system does for each frame that the client may submit.
  int TakeCounts() {
    // Takes the counts as well as telling how many there were, so a second call tells only what
    // has been released since.
    int count = 0;
    while (thread::Wait(counts_.get(), false, 0) == thread::WaitResult::kSuccess) ++count;
    return count;
  }

  // With an hour of patience the mixer skips no frames by itself while a test plays by hand, and
  // the counts stay exact.
  Mixer mixer_{kForever};
  const std::unique_ptr<thread::Semaphore> counts_ = thread::Semaphore::Create(0, INT32_MAX);
};

// On a device that plays when the test says so.
class HandDrivenDriver : public SDLAudioDriver {
 public:
  HandDrivenDriver(Mixer& mixer, thread::Semaphore& counts, int speaker_count = 6,
                   std::chrono::milliseconds patience = kPatience)
      : SDLAudioDriver(mixer, counts, kQueueDepth, patience),
        mixer_(mixer),
        speaker_count_(speaker_count) {
    // The same format goes in and comes out, so SDL converts nothing and the samples can be
    // compared with what was mixed.
    const SDL_AudioSpec format = {SDL_AUDIO_F32LE, speaker_count, AudioFrame::kSampleRate};
    stream_.reset(SDL_CreateAudioStream(&format, &format));
    // SDL calls this within SDL_GetAudioStreamData(), on the thread of the test. So the frames of
    // a request are taken before Play() returns.
    SDL_SetAudioStreamGetCallback(stream_.get(), &Fill, this);
  }

  // Of each speaker in turn.
  std::vector<float> Play(int sample_count) {
    std::vector<float> samples(speaker_count_ * sample_count);
    const int size = static_cast<int>(samples.size() * sizeof(float));
    // SDL returns the bytes that it had, or -1 on failure, which becomes an empty result here
    // instead of a huge size.
    samples.resize(std::max(SDL_GetAudioStreamData(stream_.get(), samples.data(), size), 0) /
                   sizeof(float));
    return samples;
  }
  // No chunk is a whole number of samples in five channels.
  bool SpoilStream() {
    // Changes what goes in, not what comes out. A mixed frame of six channels has 6 * 256 * 4 =
    // 6144 bytes, and at 20 bytes for five channels that makes 307.2 samples.
    const SDL_AudioSpec format = {SDL_AUDIO_F32LE, 5, AudioFrame::kSampleRate};
    return SDL_SetAudioStreamFormat(stream_.get(), &format, nullptr);
  }

 private:
  static void Fill(void* driver, SDL_AudioStream* stream, int wanted_bytes, int) {
    auto* const self = static_cast<HandDrivenDriver*>(driver);
    self->mixer_.Fill(stream, wanted_bytes, self->speaker_count_);
  }

  Mixer& mixer_;
  const int speaker_count_;
  std::unique_ptr<SDL_AudioStream, decltype(&SDL_DestroyAudioStream)> stream_{
      nullptr, &SDL_DestroyAudioStream};
};

// The center goes to both speakers at 0.2. Muting may leave out the mixing but not the taking, or
// the count would be missing and the game would stop.
TEST_F(SDLAudioDriverTest, TwoSpeakersGetOurOwnMixAndMutingStillTakesFrames) {
  HandDrivenDriver driver(mixer_, *counts_, 2);
  for (const bool is_muted : {true, false, true}) {
    cvar::SetFlagByName("audio_mute", is_muted ? "true" : "false");
    TakeCounts();
    driver.SubmitFrame(FrameOf(AudioFrame::kCenter, 1), 0);
    EXPECT_THAT(driver.Play(256), Each(is_muted ? 0.0f : 0.2f));
    EXPECT_EQ(TakeCounts(), 1);
  }
}

// The driver releases the count as the frame leaves the queue, before the stream can refuse the
// mix. Twenty frames are more than the depth of eight, so the refusals go on well after a first
// queue would have been used up.
TEST_F(SDLAudioDriverTest, AFrameThatTheStreamRefusesGivesItsCountBack) {
  constexpr int kFrameCount = 20;
  HandDrivenDriver driver(mixer_, *counts_);
  ASSERT_TRUE(driver.SpoilStream());
  const testing::CapturedLog log(log::apu_category(), LogLevel::kError);
  for (int i = 0; i < kFrameCount; ++i) {
    TakeCounts();
    driver.SubmitFrame({}, 0);
    driver.Play(256);
    EXPECT_EQ(TakeCounts(), 1);
  }
  const auto is_refusal = [](const std::string& line) {
    return line.starts_with("error: SDL_PutAudioStreamData() failed: ");
  };
  EXPECT_EQ(std::ranges::count_if(log.lines(), is_refusal), kFrameCount);
}

TEST_F(SDLAudioDriverTest, AGameThatIsNeverLateIsHeardWithoutHoles) {
  // 100 and 1000 samples are no whole number of frames. 4096 are sixteen frames, twice the depth,
  // for which OnRequest() has to let the game get further ahead.
  for (const int period : {100, 256, 1000, 1024, 2048, 4096, 16384}) {
    SCOPED_TRACE(period);
    HandDrivenDriver driver(mixer_, *counts_, 2);
    // Counts that the driver of the period before has left would let this one's game submit too
    // many.
    TakeCounts();
    counts_->Release(kQueueDepth, nullptr);
    for (int round = 0; round < 50; ++round) {
      for (int count = TakeCounts(); count > 0; --count)
        driver.SubmitFrame(FrameOf(AudioFrame::kCenter, 1), 0);
      const std::vector<float> played = driver.Play(period);
      // At 4096 samples the game has eight frames ready at first, and the rest of the request is
      // silent. The eight counts that OnRequest() adds make the next round full.
      if (round < 3) continue;
      ASSERT_THAT(played, Each(0.2f)) << round;
    }
  }
}

// As games do while they are paused. The first frames that it may submit are gone then.
TEST_F(SDLAudioDriverTest, AGameWithoutFramesIsStillCalledForEachAndComesBackWithoutHoles) {
  HandDrivenDriver driver(mixer_, *counts_, 2);
  TakeCounts();
  for (int round = 0; round < 100; ++round) {
    EXPECT_THAT(driver.Play(1024), Each(0));
    // Four frames of 256 samples were missed, and each gives a count while fewer than eight are
    // waiting.
    EXPECT_EQ(TakeCounts(), 4);
  }
  for (int round = 0; round < 50; ++round) {
    // Played before the game submits, so a round lives on the frames of the one before: the
    // silence of the first gives four counts, and their four frames fill the second.
    const std::vector<float> played = driver.Play(1024);
    for (int count = TakeCounts(); count > 0; --count)
      driver.SubmitFrame(FrameOf(AudioFrame::kCenter, 1), 0);
    if (round < 3) continue;
    ASSERT_THAT(played, Each(0.2f)) << round;
  }
}

TEST_F(SDLAudioDriverTest, FramesThatComeAllAtOnceDelayNoLaterOnes) {
  HandDrivenDriver driver(mixer_, *counts_, 2);
  driver.Play(kQueueDepth * AudioFrame::kSampleCount);  // as a server fills its buffer at first
  // The game owes its first eight frames and the eight that were just missed. Fifty rounds of four
  // make that 216.
  int owed = kQueueDepth + TakeCounts(), submitted = 0;
  for (int round = 0; round < 50; ++round, owed += TakeCounts()) driver.Play(1024);
  for (int round = 0; round < 100; ++round, owed += TakeCounts()) {
    // Each frame carries its own number as its value, so that what is played tells how far behind
    // the game it is.
    for (; owed > 0; --owed) driver.SubmitFrame(FrameOf(AudioFrame::kFrontLeft, ++submitted), 0);
    // The front left is mixed at 0.4, which this undoes.
    const float played = driver.Play(1024)[0] * 2.5f;
    // Of the 216 frames, four go in a round. No count comes back until fewer than eight are
    // queued, which is after 52 rounds; from then on the delay has to stay within the depth.
    if (round < 60) continue;
    ASSERT_LE(submitted - played, kQueueDepth) << round;
  }
}

TEST_F(SDLAudioDriverTest, AGameMayRefillBetweenRequestsThatComeAtOnce) {
  // A patience of a minute, so that a busy machine can't turn a slow refill into a hole.
  HandDrivenDriver driver(mixer_, *counts_, 2, std::chrono::minutes(1));
  for (int i = 0; i < kQueueDepth; ++i) driver.SubmitFrame(FrameOf(AudioFrame::kCenter, 1), 0);
  TakeCounts();
  // Declared after the driver, so that the thread is joined before the driver goes.
  std::jthread game([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      if (thread::Wait(counts_.get(), false, 1) != thread::WaitResult::kSuccess) continue;
      std::this_thread::sleep_for(std::chrono::microseconds(100));  // to make it
      driver.SubmitFrame(FrameOf(AudioFrame::kCenter, 1), 0);
    }
  });
  for (int round = 0; round < 50; ++round)
    ASSERT_THAT(driver.Play(kQueueDepth * AudioFrame::kSampleCount), Each(0.2f)) << round;
}

// Or it would hold up the others, for which SDL's same thread asks.
TEST_F(SDLAudioDriverTest, AClientThatSubmitsNothingIsNotWaitedFor) {
  // The driver has not been heard yet, so its deadline is the moment of the request. Were the
  // patience used, the first missing frame alone would take these 30 seconds.
  constexpr std::chrono::seconds kLong{30};
  const auto start = std::chrono::steady_clock::now();
  HandDrivenDriver driver(mixer_, *counts_, 2, kLong);
  EXPECT_THAT(driver.Play(1024), Each(0));
  EXPECT_LT(std::chrono::steady_clock::now() - start, kLong);
}

// As games do between levels, also where there is no device.
TEST_F(SDLAudioDriverTest, AClientThatComesWhenTheDeviceIsKnownToBeGoneDoesNotWaitForIt) {
  // Without this the mixer would give a device an hour to open before it skips frames.
  mixer_.PassUnheard();
  const SDLAudioDriver driver(mixer_, *counts_, kQueueDepth);
  EXPECT_EQ(thread::Wait(counts_.get(), false, 60000), thread::WaitResult::kSuccess);
}

// What SDL has opened, once that plays what the mixer has.
struct OpenDevice {
  // The first count shows that a frame was asked for, but skipping gives counts, too, so
  // is_heard() has to tell that it was the device. The format is read while the driver still keeps
  // that open.
  OpenDevice(PlaybackDevice& device, thread::Semaphore& counts) {
    const SDLAudioDriver driver(device.mixer(), counts, kQueueDepth);
    thread::Wait(&counts, false);
    EXPECT_TRUE(device.mixer().is_heard());
    SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &format, &buffered_samples);
  }
  SDL_AudioSpec format = {};
  int buffered_samples = 0;
};

// ALSA would leave out the other channels.
TEST_F(SDLAudioDriverTest, ACardWithTwoSpeakersGetsTwoChannels) {
  const testing::TempFolder folder;
  // The plug takes six channels although its slave has two, so the device has to find out what is
  // really played and open the stream again.
  testing::WriteText(folder / "cards",
                     "pcm.!default { type plug slave { pcm { type null } channels 2 } }");
  setenv("ALSA_CONFIG_PATH", (folder / "cards").c_str(), 1);
  UseSdlDriver("alsa");
  PlaybackDevice device(kForever);
  EXPECT_EQ(OpenDevice(device, *counts_).format.channels, 2);
  unsetenv("ALSA_CONFIG_PATH");
}

bool HasPulseAudio() {
  return std::system("command -v pulseaudio >/dev/null") == 0;
}

constexpr const char* kNoPulseAudio =
    "PulseAudio isn't installed, as where PipeWire takes its place.";

TEST_F(SDLAudioDriverTest, PulseAudioIsReadyForABusyMachine) {
  if (!HasPulseAudio()) GTEST_SKIP() << kNoPulseAudio;
  UseSdlDriver("pulseaudio");
  const testing::SoundServer server("front-left,front-right");
  PlaybackDevice device(kForever);
  // The server plays from this while the program waits for a processor.
  EXPECT_GE(OpenDevice(device, *counts_).buffered_samples, 2048);
  // SDL's threads wait for each other, so none may get a processor later than the rest.
  const int own_niceness = getpriority(PRIO_PROCESS, 0);
  // A higher niceness is a lower priority. On Linux getpriority() takes the id of a single thread,
  // too.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    const int id = std::stoi(thread.path().filename());
    EXPECT_LE(getpriority(PRIO_PROCESS, id), own_niceness)
        << testing::ReadText(thread.path() / "comm");
  }
}

TEST_F(SDLAudioDriverTest, ASoundServersSpeakersGetTheMixMeantForThem) {
  if (!HasPulseAudio()) GTEST_SKIP() << kNoPulseAudio;
  UseSdlDriver("pulseaudio");
  // In stereo there are five results for six channels, as the fourth, the LFE, is not in that mix.
  // With six speakers each channel goes unchanged to its own.
  const struct {
    int line;
    const char* speakers;
    // What is heard of each channel in turn, where it is heard at all.
    std::vector<std::vector<float>> heard;
  } kCases[] = {
      {__LINE__,
       "front-left,front-right",
       {{0.4f, 0}, {0, 0.4f}, {0.2f, 0.2f}, {0.4f, 0}, {0, 0.4f}}},
      {__LINE__,
       "front-left,front-right,front-center,lfe,rear-left,rear-right",
       {{1, 0, 0, 0, 0, 0},
        {0, 1, 0, 0, 0, 0},
        {0, 0, 1, 0, 0, 0},
        {0, 0, 0, 1, 0, 0},
        {0, 0, 0, 0, 1, 0},
        {0, 0, 0, 0, 0, 1}}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    testing::SoundServer server(c.speakers);
    PlaybackDevice device(kForever);
    SDLAudioDriver driver(device.mixer(), *counts_, kQueueDepth);
    // Six channels and the end make seven frames, which fit into the depth of eight without
    // waiting for a count.
    for (int channel = 0; channel < AudioFrame::kChannelCount; ++channel)
      driver.SubmitFrame(FrameOf(static_cast<AudioFrame::Channel>(channel), 1), 0);
    // The end: all that is heard of this is negative.
    driver.SubmitFrame(FrameOf(AudioFrame::kFrontLeft, -1), 0);

    std::vector<std::vector<float>> heard;
    // Also ends when the server does, so that a crash fails the comparison instead of hanging the
    // test.
    while (server.IsRunning() && (heard.empty() || heard.back()[0] >= 0)) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      heard = server.Heard();
    }
    if (!heard.empty()) heard.pop_back();
    EXPECT_EQ(heard, c.heard);
  }
}

// A client that submits its frame whenever it may.
class Game {
 public:
  Game(PlaybackDevice& device, float sample)
      : frame_(FrameOf(AudioFrame::kFrontLeft, sample)),
        driver_(device.mixer(), *counts_, kQueueDepth) {}
  // Waits for that many more from now on. The semaphore starts with eight, so a hundred come only
  // if frames are taken, whether heard or skipped.
  void AwaitFrames(int count) const {
    for (const int first = frame_count_; frame_count_ - first < count;)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

 private:
  void Run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      // Waits for a millisecond at most, so that a stop is seen even when no count comes.
      if (thread::Wait(counts_.get(), false, 1) != thread::WaitResult::kSuccess) continue;
      driver_.SubmitFrame(frame_, 0);
      ++frame_count_;
    }
  }

  const AudioFrame frame_;
  const std::unique_ptr<thread::Semaphore> counts_ =
      thread::Semaphore::Create(kQueueDepth, INT32_MAX);
  SDLAudioDriver driver_;
  std::atomic<int> frame_count_ = 0;
  // The last member, so that it starts when the driver is there and is joined before that leaves
  // the mixer.
  std::jthread thread_{[this](const std::stop_token& stop) { Run(stop); }};
};

TEST_F(SDLAudioDriverTest, TheSoundComesWithItsServer) {
  if (!HasPulseAudio()) GTEST_SKIP() << kNoPulseAudio;
  // SDL may choose, but finds nothing else to play on.
  SDL_Environment* const environment = SDL_GetEnvironment();
  // While the variable is set, SDL_SetHint() can't change the driver, and the device could not
  // choose PulseAudio first.
  SDL_UnsetEnvironmentVariable(environment, SDL_HINT_AUDIO_DRIVER);
  setenv("PIPEWIRE_REMOTE", "none", 1);
  SDL_SetHint(SDL_HINT_AUDIO_ALSA_DEFAULT_PLAYBACK_DEVICE, "none");
  testing::SoundServer server("front-left,front-right");
  PlaybackDevice device(std::chrono::milliseconds(250));
  // After the device, whose mixer the drivers leave when they are destroyed.
  std::optional<Game> games[2];
  for (const int end : {SIGTERM, SIGTERM, SIGKILL}) {
    SCOPED_TRACE(end);
    server.End(end);
    // Only in the first round, when the server has already ended: so the device is opened in vain
    // at first, and in later rounds is lost while it plays.
    if (!games[0]) games[0].emplace(device, 0.25f), games[1].emplace(device, 0.5f);
    // Both games have to go on at their pace while there is no server.
    for (const auto& game : games) game->AwaitFrames(100);
    server.Start();
    const auto hears_both = [&] {
      return std::ranges::any_of(server.Heard(), [](const std::vector<float>& sample) {
        // Both front left samples at 0.4 are 0.1 + 0.2; either game alone would miss this sum.
        return std::abs(sample[0] - 0.3f) < 1e-6f;
      });
    };
    while (server.IsRunning() && !hears_both())
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  unsetenv("PIPEWIRE_REMOTE");
  SDL_SetEnvironmentVariable(environment, SDL_HINT_AUDIO_DRIVER, "dummy", true);
}

// The game holds the global critical region then.
TEST_F(SDLAudioDriverTest, ClientsComeAndGoWhileTheServerDoesNotAnswer) {
  if (!HasPulseAudio()) GTEST_SKIP() << kNoPulseAudio;
  UseSdlDriver("pulseaudio");
  const testing::SoundServer server("front-left,front-right");
  // First the server stops before the device is opened, then while it plays.
  for (const bool was_heard : {false, true}) {
    SCOPED_TRACE(was_heard);
    PlaybackDevice device(std::chrono::milliseconds(250));
    const testing::CapturedLog log(log::apu_category(), LogLevel::kWarn);
    std::optional<Game> game;
    if (was_heard) game.emplace(device, 0.25f), game->AwaitFrames(100);
    // A stopped server keeps its connections but answers nothing, unlike one that has ended.
    server.Send(SIGSTOP);
    // Then SDL begins to wait for the server.
    while (was_heard && log.lines().empty())
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const auto start = std::chrono::steady_clock::now();
    // Lives for this one statement, so a client comes, plays and goes while SDL waits.
    Game(device, 0.5f).AwaitFrames(100);
    game.reset();
    game.emplace(device, 0.5f);
    game->AwaitFrames(100);
    game.reset();
    // The client's library gives up after 30 seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    // Before the device is destroyed, which joins its thread, and that may still wait for the
    // server.
    server.Send(SIGCONT);
  }
}

// Such as one that another program had.
TEST_F(SDLAudioDriverTest, ACardIsLookedForQuietlyUntilItIsThere) {
  const testing::TempFolder folder;
  testing::WriteText(folder / "cards", "pcm.other { type null }");
  setenv("ALSA_CONFIG_PATH", (folder / "cards").c_str(), 1);
  UseSdlDriver("alsa");
  PlaybackDevice device(std::chrono::milliseconds(20));
  // In place before the driver is added, as the device opens nothing until then and so can't warn
  // too early.
  const testing::CapturedLog log(log::apu_category(), LogLevel::kInfo);
  const auto await = [&](const char* line) {
    while (std::ranges::count(log.lines(), line) == 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  const SDLAudioDriver driver(device.mixer(), *counts_, kQueueDepth);
  await("warning: No sound device answers; until one does, the game is silent");
  ::testing::internal::CaptureStderr();
  // Time for several looks at 20 milliseconds each. ALSA's library writes its errors to stderr
  // unless it is told not to.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(::testing::internal::GetCapturedStderr(), "");
  testing::WriteText(folder / "cards", "pcm.!default { type null }");
  // The library sees no change within a second.
  last_write_time(folder / "cards", std::filesystem::file_time_type());
  await("info: The game is heard again");
  unsetenv("ALSA_CONFIG_PATH");
}

}  // namespace
}  // namespace orvane::audio::sdl

#ifdef __SANITIZE_ADDRESS__
// SDL loses a list of ALSA's devices whenever it starts with them. The sanitizer knows only the
// libraries that are loaded at the end.
[[maybe_unused]] static void* const alsa = dlopen("libasound.so.2", RTLD_LAZY);
// The sanitizer's runtime finds this by its plain name, hence the C linkage.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libasound\n";
}
#endif
