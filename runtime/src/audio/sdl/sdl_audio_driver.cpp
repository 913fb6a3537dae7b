#include "sdl_audio_driver.h"

#include <orvane/audio/sdl/sdl_audio_system.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>

#include <iterator>
#include <utility>

#include "audio/conversion.h"
#include "audio/first_few.h"
#include "audio/sdl/mixer.h"
#include "audio/sdl/playback_device.h"

ORVANE_CVAR(bool, audio_mute, false, "Audio", "Mute audio output");

namespace orvane::audio::sdl {

SDLAudioSystem::SDLAudioSystem(runtime::FunctionDispatcher* dispatcher)
    : AudioSystem(dispatcher), device_(std::make_unique<PlaybackDevice>()) {}

SDLAudioSystem::~SDLAudioSystem() {
  Shutdown();  // while the drivers still have their device
}

std::unique_ptr<AudioDriver> SDLAudioSystem::CreateDriver(thread::Semaphore& client_semaphore) {
  if (!PlaybackDevice::HasSdlDriver()) {
    log::Error(log::apu_category(), "SDL has no audio driver of the name that was chosen");
    return nullptr;
  }
  return std::make_unique<SDLAudioDriver>(device_->mixer(), client_semaphore, queue_depth());
}

SDLAudioDriver::SDLAudioDriver(Mixer& mixer, thread::Semaphore& client_semaphore, int queue_depth,
                               std::chrono::milliseconds patience)
    : mixer_(mixer),
      client_semaphore_(client_semaphore),
      queue_depth_(queue_depth),
      patience_(patience) {
  mixer_.Add(*this);
}

SDLAudioDriver::~SDLAudioDriver() {
  mixer_.Remove(*this);
}

void SDLAudioDriver::SubmitFrame(const AudioFrame& frame, uint32_t guest_address) {
  std::list<AudioFrame> buffer;
  std::unique_lock lock(mutex_);
  if (!pool_.empty()) buffer.splice(buffer.end(), pool_, pool_.begin());
  const size_t queued_count = queue_.size() + 1;
  lock.unlock();
  buffer.resize(1);
  buffer.front() = frame;
  if (static FirstFew logged; logged.Take()) {
    log::Debug(log::apu_category(), "SDLAudioDriver::SubmitFrame: frame_ptr={:08X} queued_count={}",
               guest_address, queued_count);
  }
  lock.lock();
  queue_.splice(queue_.end(), buffer);
  has_frames_.notify_one();
}

// A device that takes more at once than the client may submit would play a hole each time.
void SDLAudioDriver::OnRequest(int frame_count) {
  // One that has nothing to say would hold up the others, for which the same thread asks.
  const bool is_awaited = std::exchange(was_heard_, false);
  deadline_ =
      std::chrono::steady_clock::now() + (is_awaited ? patience_ : std::chrono::milliseconds(0));
  const std::lock_guard lock(mutex_);
  const int missing = frame_count - queue_depth_;
  if (missing <= 0) return;
  queue_depth_ += missing;
  client_semaphore_.Release(missing, nullptr);
}

bool SDLAudioDriver::MixFrame(float* out, int channel_count) {
  const bool has_frame = TakeFrame(out, channel_count, deadline_);
  was_heard_ |= has_frame;
  return has_frame;
}

void SDLAudioDriver::SkipFrame() {
  TakeFrame(nullptr, 0, {});
}

bool SDLAudioDriver::TakeFrame(float* out, int channel_count, SteadyTime deadline) {
  std::unique_lock lock(mutex_);
  if (!has_frames_.wait_until(lock, deadline, [this] { return !queue_.empty(); })) {
    if (static FirstFew logged; logged.Take()) {
      log::Debug(log::apu_category(), "SDLCallback: no frames queued (silence)");
    }
    // The game may have been called and have had nothing to submit, as while it is paused.
    if (client_semaphore_.GetCount() < queue_depth_) client_semaphore_.Release(1, nullptr);
    return false;
  }
  if (out && !cvars::audio_mute()) {
    float samples[AudioFrame::kChannelCount * AudioFrame::kSampleCount];
    (channel_count == AudioFrame::kChannelCount ? Interleave : MixToStereo)(queue_.front(),
                                                                            samples);
    for (size_t i = 0; i < channel_count * AudioFrame::kSampleCount; ++i) out[i] += samples[i];
  }
  pool_.splice(pool_.begin(), queue_, queue_.begin());
  // Also for a frame that is lost, or the game would be called less and less. Only after silence
  // for which the game was merely late it has submitted too many.
  if (std::ssize(queue_) < queue_depth_) client_semaphore_.Release(1, nullptr);
  return true;
}

}  // namespace orvane::audio::sdl
