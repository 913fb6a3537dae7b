/*
 * Runs the audio system with a silent driver, with SDL writing to a file, and with a driver whose
 * semaphore the test releases by hand. The guest callbacks capture nothing, so they reach the
 * system through a global pointer and report through global counters, both of which Start sets
 * afresh. The tests poll those counters and then compare calls, played samples, elapsed time or
 * used guest pages.
 */
#include <SDL3/SDL_hints.h>
#include <gtest/gtest.h>
#include <orvane/audio/nop/nop_audio_system.h>
#include <orvane/audio/sdl/sdl_audio_system.h>
#include <orvane/audio/xma/xma_decoder.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/thread.h>

#include <algorithm>
#include <cstring>

#include "audio/sdl/sdl_audio_driver.h"
#include "testing/captured_log.h"
#include "testing/guest_thread_test.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::audio {
namespace {

AudioSystem* audio;
// Atomic because the worker counts while the test's thread polls.
std::atomic<uint32_t> call_counts[2];

class AudioSystemTest : public testing::GuestThreadTest {
 protected:
  // Hints and flags are global to the process and would otherwise carry over into the next test.
  ~AudioSystemTest() override {
    SDL_ResetHints();
    cvar::ResetAllFlags();
  }

  template <typename System>
  void Start() {
    for (auto& count : call_counts) count = 0;
    system_ = std::make_unique<System>(&kernel_->dispatcher());
    audio = system_.get();
    ASSERT_EQ(audio->Setup(kernel_state()), X_STATUS_SUCCESS);
  }
  static void Await(const std::function<bool()>& condition) {
    while (!condition()) thread::Sleep(1000);
  }
  void PlayIntoFile() {
    // The override priority makes the hint win over an environment variable that names another
    // driver.
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
    SDL_SetHint(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, (folder_ / "sound").c_str());
  }
  // Without the silence.
  std::vector<float> Played() {
    // The file is read as 32-bit floats, and an incomplete one at the end is dropped: 4098 bytes
    // give 1024 samples. Erasing zeros loses nothing of the numbered frames, whose samples are
    // never zero.
    const std::string bytes = testing::ReadText(folder_ / "sound");
    std::vector<float> samples(bytes.size() / 4);
    std::ranges::copy(bytes.substr(0, samples.size() * 4), reinterpret_cast<char*>(samples.data()));
    std::erase(samples, 0.0f);
    return samples;
  }

  // Its argument says which client it is.
  static void Count(PPCContext& context, uint8_t* base) {
    // r3 holds the guest address of the argument's word, so the value is loaded through it.
    ++call_counts[LoadBigEndian<uint32_t>(base + uint32_t(context.r3))];
  }

  const testing::TempFolder folder_;
  std::unique_ptr<AudioSystem> system_;
};

TEST_F(AudioSystemTest, TheSilentDriverLetsAClientRunAsOftenAsTheQueueIsDeep) {
  // Covers both limits and a value between them. The silent driver gives no further counts, so the
  // calls stop at the depth.
  for (const auto& [setting, depth] : {std::pair("0", 4u), {"8", 8}, {"65", 64}, {"-1", 64}}) {
    SCOPED_TRACE(setting);
    cvar::SetFlagByName("audio_maxqframes", setting);
    // The old system goes before Start clears the counters, so its worker cannot count into the
    // new round.
    system_.reset();
    Start<nop::NopAudioSystem>();
    for (const uint32_t client : {0, 1})
      ASSERT_EQ(audio->RegisterClient(Guest(Count), client, nullptr), 0u);
    // The first client goes first as long as it may.
    Await([&] { return call_counts[1] == depth; });
    EXPECT_EQ(call_counts[0], depth);
  }
}

TEST_F(AudioSystemTest, NumberedFramesArePlayedInOrder) {
  static uint32_t frame_address;
  AllocateGuest<AudioFrame>(&frame_address);
  PlayIntoFile();
  Start<sdl::SDLAudioSystem>();
  const uint32_t submit = Guest([](PPCContext&, uint8_t* base) {
    auto& frame = *reinterpret_cast<AudioFrame*>(base + frame_address);
    const uint32_t number = call_counts[0]++;
    // The value tells frame and channel: frame 2, channel 3 gives (12 + 3 + 1) / 65536. Such
    // fractions are exact in a float, so the comparison below can ask for equality.
    for (size_t i = 0; i < 6 * 256; ++i)
      frame.samples[i % 6][i / 6] = (number * 6 + i % 6 + 1) / 65536.0f;
    audio->SubmitFrame(0, frame_address);
  });
  ASSERT_EQ(audio->RegisterClient(submit, 0, nullptr), X_STATUS_SUCCESS);
  const uint32_t count = testing::Rounds(60, 1875);
  // The 30 extra frames make up for those still queued or not yet written at shutdown.
  Await([&] { return call_counts[0] > count + 30; });
  // Ends the callbacks, so the counter stands still while the file is compared with it.
  audio->Shutdown();
  const std::vector<float> played = Played();
  ASSERT_GE(played.size(), count * 6 * 256);
  // A frame has 1536 samples. At i = 1540 it is frame 1, channel 4, so 6 + 4 + 1 = 11 is expected;
  // a lost, doubled or swapped frame breaks the sequence.
  for (size_t i = 0; i < played.size(); ++i)
    ASSERT_EQ(played[i] * 65536, i / 1536 * 6 + i % 6 + 1) << i;
  // The queue's eight, and what SDL had taken and not written.
  EXPECT_LE(call_counts[0], played.size() / 1536 + 8 + 8);
}

TEST_F(AudioSystemTest, WithoutAnyAudioDriverNobodyIsRegistered) {
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "none", SDL_HINT_OVERRIDE);
  Start<sdl::SDLAudioSystem>();
  // Taken after Start, so that only what the refused registration allocates would show.
  const auto used_pages = UsedPages();
  EXPECT_EQ(audio->RegisterClient(Guest(Count), 0, nullptr), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(UsedPages(), used_pages);
}

TEST_F(AudioSystemTest, AClientMayGoWhileItIsCalled) {
  const auto used_pages = UsedPages();
  Start<nop::NopAudioSystem>();
  // The new block has the size and alignment of the argument's word. Had unregistering freed that
  // word, this block could take its place and Count would no longer read 1.
  const uint32_t leave = Guest([](PPCContext& context, uint8_t* base) {
    audio->UnregisterClient(0);
    const uint32_t next = memory().SystemAlloc(4, 32);  // takes what is free
    Count(context, base);
    memory().SystemFree(next);
  });
  for (uint32_t round = 1; round <= 3; ++round) {
    ASSERT_EQ(audio->RegisterClient(leave, 1, nullptr), X_STATUS_SUCCESS);
    // The sum of both counters also ends the wait when a wrong argument was read, which the check
    // at the end then reports.
    Await([&] { return call_counts[0] + call_counts[1] == round; });
  }
  system_.reset();
  EXPECT_EQ(call_counts[1], 3u);
  EXPECT_EQ(UsedPages(), used_pages);
}

TEST_F(AudioSystemTest, ProcedureCallsToTheWorkerHoldUpNoSound) {
  // Keeps the semaphore that CreateDriver is given, so the test decides when the next frame is
  // due.
  static thread::Semaphore* client_semaphore;
  struct HandDrivenSystem : AudioSystem {
    struct Driver : AudioDriver {
      void SubmitFrame(const AudioFrame&, uint32_t) override {}
    };
    explicit HandDrivenSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}
    std::unique_ptr<AudioDriver> CreateDriver(thread::Semaphore& semaphore) override {
      client_semaphore = &semaphore;
      return std::make_unique<Driver>();
    }
  };
  constexpr uint32_t kFrameCount = 60;
  Start<HandDrivenSystem>();
  const uint32_t queue_call = Guest([](PPCContext&, uint8_t*) {
    // The worker queues the call to itself, so it interrupts the worker's next wait.
    XThread::GetCurrentThread()->EnqueueApc(0, 0, 0, 0);
    ++call_counts[0];
  });
  ASSERT_EQ(audio->RegisterClient(queue_call, 0, nullptr), X_STATUS_SUCCESS);
  const uint64_t start = Clock::QueryHostUptimeMillis();
  // The default depth of 8 gives the first eight calls, and each release gives one more.
  for (uint32_t frame = 8; frame < kFrameCount; ++frame) {
    Await([&] { return call_counts[0] == frame; });
    thread::Sleep(2000);  // so that the worker waits again
    client_semaphore->Release(1, nullptr);
  }
  // 52 releases with a pause of 500 ms each would take 26 s, so the limit lies well between that
  // and an undisturbed run.
  EXPECT_LT(Clock::QueryHostUptimeMillis() - start, 15'000u) << "a pause for each takes 26 s";
}

TEST_F(AudioSystemTest, ACallbackHasTheDecoderAsLongAsItRuns) {
  static bool had_decoder;
  Start<nop::NopAudioSystem>();
  const uint32_t wait = Guest([](PPCContext&, uint8_t*) {
    // The wait below never ends by itself, so this destructor runs only when the terminated worker
    // unwinds. Had the decoder been shut down first, no context could be expected from it.
    const struct AtTheEnd {
      ~AtTheEnd() { had_decoder = audio->xma_decoder()->AllocateContext() != 0; }
    } at_the_end;
    ++call_counts[0];
    thread::Wait(thread::Event::CreateAutoResetEvent(false).get(), false);
  });
  had_decoder = false;
  audio->RegisterClient(wait, 0, nullptr);
  Await([] { return call_counts[0] != 0; });
  audio->Shutdown();
  EXPECT_TRUE(had_decoder);
}

TEST_F(AudioSystemTest, ShutsDownUnderACallbackThatNeverReturns) {
  const auto used_pages = UsedPages();
  Start<nop::NopAudioSystem>();
  const uint32_t wait = Guest([](PPCContext&, uint8_t*) {
    ++call_counts[0];
    thread::Wait(thread::Event::CreateAutoResetEvent(false).get(), false);
  });
  audio->RegisterClient(wait, 0, nullptr);
  Await([] { return call_counts[0] != 0; });
  // Takes the destructor's way instead of an explicit Shutdown; equal page counts show that the
  // stuck callback kept no guest memory.
  system_.reset();
  EXPECT_EQ(UsedPages(), used_pages);
}

}  // namespace
}  // namespace orvane::audio
