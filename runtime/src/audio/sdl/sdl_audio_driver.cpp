#include "sdl_audio_driver.h"

#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <compat/sdl.h>
#include <orvane/audio/sdl/sdl_audio_system.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>

#include <iterator>
#include <string_view>

#include "audio/conversion.h"
#include "audio/first_few.h"

ORVANE_CVAR(bool, audio_mute, false, "Audio", "Mute audio output");

namespace orvane::audio::sdl {
namespace {

constexpr int kStereo = 2;
constexpr int kChunkBytesPerChannel = AudioFrame::kSampleCount * sizeof(float);

// In samples. PulseAudio plays on from this buffer while SDL's threads wait for a processor, on a
// busy machine often for longer than SDL's own choice of 1024 samples lasts.
constexpr const char* kPulseAudioBuffer = "2048";

bool Fail(const char* what) {
  log::Error(log::apu_category(), "{}: {}", what, SDL_GetError());
  return false;
}

// Through PulseAudio's interface where there is one, which PipeWire has, too. By PipeWire's own,
// SDL takes the device for lost when that was late once, and is silent for good.
bool StartPreferredDriver() {
  const bool may_choose = SDL_SetHint(SDL_HINT_AUDIO_DRIVER, "pulseaudio");
  const bool has_started = compat::StartSdl(SDL_INIT_AUDIO);
  if (!may_choose) return has_started;
  SDL_ResetHint(SDL_HINT_AUDIO_DRIVER);
  return has_started || compat::StartSdl(SDL_INIT_AUDIO);
}

// SDL's thread that looks for new devices takes the lock of PulseAudio's library at each request
// for sound. SDL would give it the lowest priority, so that on a busy machine it can hold the lock
// for half a second. Asked for real time, SDL gets that for the thread or leaves it as it is.
bool StartSdlAudio() {
  SDL_SetHint(SDL_HINT_THREAD_PRIORITY_POLICY, "rr");
  // From an earlier start. The library's thread, which now lists the devices, would leak a copy.
  SDL_ResetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES);
  const bool has_started = StartPreferredDriver();
  SDL_ResetHint(SDL_HINT_THREAD_PRIORITY_POLICY);
  return has_started;
}

bool UsesSdlDriver(std::string_view name) {
  return SDL_GetCurrentAudioDriver() == name;
}

// A sound server knows its speakers, but of an open device it tells what that was opened with. Of
// anything else SDL can only guess until it is open.
bool IsSoundServer() {
  return UsesSdlDriver("pulseaudio") || UsesSdlDriver("pipewire");
}

}  // namespace

std::unique_ptr<AudioDriver> SDLAudioSystem::CreateDriver(thread::Semaphore& client_semaphore) {
  auto driver = std::make_unique<SDLAudioDriver>(client_semaphore, queue_depth());
  if (!driver->Initialize()) return nullptr;
  return driver;
}

SDLAudioDriver::~SDLAudioDriver() {
  if (stream_) SDL_DestroyAudioStream(stream_);  // after which no callback runs
  if (has_sdl_) compat::QuitSdl(SDL_INIT_AUDIO);
}

bool SDLAudioDriver::Initialize() {
  SDL_SetHintWithPriority(SDL_HINT_TIMER_RESOLUTION, "0", SDL_HINT_OVERRIDE);
  SDL_SetHint(SDL_HINT_AUDIO_CATEGORY, "playback");
  SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_NAME_STRING, "orvanekit");
  has_sdl_ = StartSdlAudio();
  if (!has_sdl_) return Fail("SDL_InitSubSystem(SDL_INIT_AUDIO) failed");
  if (UsesSdlDriver("pulseaudio"))
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, kPulseAudioBuffer);

  // For two speakers the mix is our own; for any other number it is SDL's.
  const bool is_stereo =
      IsSoundServer() && QueryChannelCount(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK) == kStereo;
  if (!OpenStream(is_stereo ? kStereo : AudioFrame::kChannelCount))
    return Fail("SDL_OpenAudioDeviceStream() failed");
  SDL_AudioDeviceID device = SDL_GetAudioStreamDevice(stream_);
  if (!device) return Fail("SDL_GetAudioStreamDevice() failed");
  if (!is_stereo && QueryChannelCount(device) == kStereo) {
    if (!OpenStream(kStereo)) return Fail("SDL_OpenAudioDeviceStream() stereo fallback failed");
    device = SDL_GetAudioStreamDevice(stream_);
    if (!device) return Fail("SDL_GetAudioStreamDevice() failed after stereo fallback");
  }
  return SDL_ResumeAudioDevice(device) || Fail("SDL_ResumeAudioDevice() failed");
}

bool SDLAudioDriver::OpenStream(int channel_count) {
  if (stream_) SDL_DestroyAudioStream(stream_);
  channel_count_ = channel_count;
  const SDL_AudioSpec format = {SDL_AUDIO_F32LE, channel_count, AudioFrame::kSampleRate};
  stream_ =
      SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &format, &SDLCallback, this);
  return stream_ != nullptr;
}

int SDLAudioDriver::QueryChannelCount(SDL_AudioDeviceID device) {
  if (SDL_AudioSpec format; SDL_GetAudioDeviceFormat(device, &format, nullptr))
    return format.channels;
  log::Warn(log::apu_category(), "SDL_GetAudioDeviceFormat() failed: {}", SDL_GetError());
  return channel_count_;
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

void SDLAudioDriver::SDLCallback(void* user_data, SDL_AudioStream* stream, int wanted_bytes, int) {
  auto* const driver = static_cast<SDLAudioDriver*>(user_data);
  if (!driver || !stream) {
    log::Error(log::apu_category(), "SDLAudioDriver::SDLCallback called with nullptr.");
    return;
  }
  const int chunk_size = driver->channel_count_ * kChunkBytesPerChannel;
  driver->ProvideFor((wanted_bytes + chunk_size - 1) / chunk_size);
  const auto deadline = std::chrono::steady_clock::now() + driver->patience_;
  while (wanted_bytes > 0 && driver->PutChunk(stream, deadline)) wanted_bytes -= chunk_size;
}

void SDLAudioDriver::ProvideFor(int frames_at_once) {
  const int missing = frames_at_once - queue_depth_;
  if (missing <= 0) return;
  queue_depth_ += missing;
  client_semaphore_.Release(missing, nullptr);
}

bool SDLAudioDriver::PutChunk(SDL_AudioStream* stream,
                              std::chrono::steady_clock::time_point deadline) {
  float chunk[AudioFrame::kChannelCount * AudioFrame::kSampleCount] = {};
  const int size = channel_count_ * kChunkBytesPerChannel;
  std::unique_lock lock(mutex_);
  if (!has_frames_.wait_until(lock, deadline, [this] { return !queue_.empty(); })) {
    if (static FirstFew logged; logged.Take()) {
      log::Debug(log::apu_category(), "SDLCallback: no frames queued (silence)");
    }
    if (!SDL_PutAudioStreamData(stream, chunk, size))
      return Fail("SDL_PutAudioStreamData() failed while filling silence");
    // The game may have been called and have had nothing to submit, as while it is paused.
    if (client_semaphore_.GetCount() < queue_depth_) client_semaphore_.Release(1, nullptr);
    return true;
  }
  if (!cvars::audio_mute())
    (channel_count_ == kStereo ? MixToStereo : Interleave)(queue_.front(), chunk);
  pool_.splice(pool_.begin(), queue_, queue_.begin());
  // Also for a frame that is lost, or the game would be called less and less. Only after silence
  // for which the game was merely late it has submitted too many.
  if (std::ssize(queue_) < queue_depth_) client_semaphore_.Release(1, nullptr);
  return SDL_PutAudioStreamData(stream, chunk, size) || Fail("SDL_PutAudioStreamData() failed");
}

}  // namespace orvane::audio::sdl
