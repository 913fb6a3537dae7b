#include "sdl_audio_driver.h"

#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <compat/sdl.h>
#include <orvane/audio/sdl/sdl_audio_system.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>

#include "audio/conversion.h"
#include "audio/first_few.h"

ORVANE_CVAR(bool, audio_mute, false, "Audio", "Mute audio output");

namespace orvane::audio::sdl {
namespace {

constexpr int kStereo = 2;
constexpr int kChunkBytesPerChannel = AudioFrame::kSampleCount * sizeof(float);

bool Fail(const char* what) {
  log::Error(log::apu_category(), "{}: {}", what, SDL_GetError());
  return false;
}

}  // namespace

std::unique_ptr<AudioDriver> SDLAudioSystem::CreateDriver(thread::Semaphore& client_semaphore) {
  auto driver = std::make_unique<SDLAudioDriver>(client_semaphore);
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
  has_sdl_ = compat::StartSdl(SDL_INIT_AUDIO);
  if (!has_sdl_) return Fail("SDL_InitSubSystem(SDL_INIT_AUDIO) failed");

  if (!OpenStream(AudioFrame::kChannelCount)) return Fail("SDL_OpenAudioDeviceStream() failed");
  SDL_AudioDeviceID device = SDL_GetAudioStreamDevice(stream_);
  if (!device) return Fail("SDL_GetAudioStreamDevice() failed");
  // For two speakers the mix is our own; for any other number it is SDL's.
  if (QueryChannelCount(device) == kStereo) {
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
}

void SDLAudioDriver::SDLCallback(void* user_data, SDL_AudioStream* stream, int wanted_bytes, int) {
  auto* const driver = static_cast<SDLAudioDriver*>(user_data);
  if (!driver || !stream) {
    log::Error(log::apu_category(), "SDLAudioDriver::SDLCallback called with nullptr.");
    return;
  }
  while (wanted_bytes > 0 && driver->PutChunk(stream)) {
    wanted_bytes -= driver->channel_count_ * kChunkBytesPerChannel;
  }
}

bool SDLAudioDriver::PutChunk(SDL_AudioStream* stream) {
  float chunk[AudioFrame::kChannelCount * AudioFrame::kSampleCount] = {};
  const int size = channel_count_ * kChunkBytesPerChannel;
  std::lock_guard lock(mutex_);
  if (queue_.empty()) {
    if (static FirstFew logged; logged.Take()) {
      log::Debug(log::apu_category(), "SDLCallback: no frames queued (silence)");
    }
    return SDL_PutAudioStreamData(stream, chunk, size) ||
           Fail("SDL_PutAudioStreamData() failed while filling silence");
  }
  if (!cvars::audio_mute())
    (channel_count_ == kStereo ? MixToStereo : Interleave)(queue_.front(), chunk);
  pool_.splice(pool_.begin(), queue_, queue_.begin());
  // Also for a frame that is lost, or the game would be called less and less.
  client_semaphore_.Release(1, nullptr);
  return SDL_PutAudioStreamData(stream, chunk, size) || Fail("SDL_PutAudioStreamData() failed");
}

}  // namespace orvane::audio::sdl
