#include "sdl_audio_driver.h"

#include <compat/sound_cards.h>
#include <orvane/audio/sdl/sdl_audio_system.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>

#include <iterator>
#include <string_view>
#include <utility>

#include "audio/conversion.h"
#include "audio/first_few.h"
#include "audio/sdl/playback_device.h"

ORVANE_CVAR(bool, audio_mute, false, "Audio", "Mute audio output");

namespace orvane::audio::sdl {
namespace {

constexpr int kStereo = 2;
constexpr int kChunkBytesPerChannel = AudioFrame::kSampleCount * sizeof(float);

// So many frames pass at once while no device asks. They last whole milliseconds.
constexpr int kUnheardFrames = 3;
constexpr std::chrono::milliseconds kUnheardTime{kUnheardFrames * AudioFrame::kSampleCount * 1000 /
                                                 AudioFrame::kSampleRate};

bool Fail(const char* what) {
  log::Error(log::apu_category(), "{}: {}", what, SDL_GetError());
  return false;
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

SDLAudioSystem::SDLAudioSystem(runtime::FunctionDispatcher* dispatcher)
    : AudioSystem(dispatcher), device_(std::make_unique<PlaybackDevice>()) {}

SDLAudioSystem::~SDLAudioSystem() {
  Shutdown();  // while the drivers still have their device
}

std::unique_ptr<AudioDriver> SDLAudioSystem::CreateDriver(thread::Semaphore& client_semaphore) {
  auto driver = std::make_unique<SDLAudioDriver>(*device_, client_semaphore, queue_depth());
  if (!driver->Initialize()) return nullptr;
  return driver;
}

SDLAudioDriver::~SDLAudioDriver() {
  device_.Remove(*this);
  StopUnheard();
}

bool SDLAudioDriver::Initialize() {
  return device_.Add(*this);
}

const char* SDLAudioDriver::Open() {
  // For two speakers the mix is our own; for any other number it is SDL's.
  const bool is_stereo =
      IsSoundServer() && QueryChannelCount(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK) == kStereo;
  if (!OpenStream(is_stereo ? kStereo : AudioFrame::kChannelCount))
    return "SDL_OpenAudioDeviceStream() failed";
  SDL_AudioDeviceID device = SDL_GetAudioStreamDevice(stream_);
  if (!device) return "SDL_GetAudioStreamDevice() failed";
  if (!is_stereo && QueryChannelCount(device) == kStereo) {
    if (!OpenStream(kStereo)) return "SDL_OpenAudioDeviceStream() stereo fallback failed";
    device = SDL_GetAudioStreamDevice(stream_);
    if (!device) return "SDL_GetAudioStreamDevice() failed after stereo fallback";
  }
  return SDL_ResumeAudioDevice(device) ? nullptr : "SDL_ResumeAudioDevice() failed";
}

bool SDLAudioDriver::OpenStream(int channel_count) {
  Close();
  channel_count_ = channel_count;
  const SDL_AudioSpec format = {SDL_AUDIO_F32LE, channel_count, AudioFrame::kSampleRate};
  stream_ =
      SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &format, &SDLCallback, this);
  return stream_ != nullptr;
}

int SDLAudioDriver::QueryChannelCount(SDL_AudioDeviceID device) {
  SDL_AudioSpec format;
  if (!SDL_GetAudioDeviceFormat(device, &format, nullptr)) {
    log::Warn(log::apu_category(), "SDL_GetAudioDeviceFormat() failed: {}", SDL_GetError());
    return channel_count_;
  }
  // ALSA takes any number, and leaves out what the card has no speakers for: the dialogue, too.
  if (UsesSdlDriver("alsa") && compat::PlayedChannelCount() < format.channels) return kStereo;
  return format.channels;
}

void SDLAudioDriver::Close() {
  SDL_DestroyAudioStream(std::exchange(stream_, nullptr));  // after which no callback runs
}

void SDLAudioDriver::LoseStream() {
  stream_ = nullptr;
  PlayUnheard();
}

void SDLAudioDriver::PlayUnheard() {
  if (unheard_.lock()) return;
  unheard_ = thread::QueueTimerRecurring(
      [this](void*) {
        for (int i = 0; i < kUnheardFrames && !device_.has_asked(); ++i) TakeFrame(nullptr, {});
      },
      nullptr, std::chrono::steady_clock::now() + kUnheardTime, kUnheardTime);
}

void SDLAudioDriver::StopUnheard() {
  if (const auto timer = std::exchange(unheard_, {}).lock()) timer->Disarm();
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
  driver->device_.OnRequest();
  const int chunk_size = driver->channel_count_ * kChunkBytesPerChannel;
  driver->ProvideFor((wanted_bytes + chunk_size - 1) / chunk_size);
  // One that has nothing to say would hold up the others, for which the same thread asks.
  const bool is_awaited = std::exchange(driver->was_heard_, false);
  const auto deadline = std::chrono::steady_clock::now() +
                        (is_awaited ? driver->patience_ : std::chrono::milliseconds(0));
  while (wanted_bytes > 0 && driver->PutChunk(stream, deadline)) wanted_bytes -= chunk_size;
}

void SDLAudioDriver::ProvideFor(int frames_at_once) {
  const std::lock_guard lock(mutex_);
  const int missing = frames_at_once - queue_depth_;
  if (missing <= 0) return;
  queue_depth_ += missing;
  client_semaphore_.Release(missing, nullptr);
}

bool SDLAudioDriver::PutChunk(SDL_AudioStream* stream, SteadyTime deadline) {
  float chunk[AudioFrame::kChannelCount * AudioFrame::kSampleCount] = {};
  const bool has_frame = TakeFrame(chunk, deadline);
  was_heard_ |= has_frame;
  if (SDL_PutAudioStreamData(stream, chunk, channel_count_ * kChunkBytesPerChannel)) return true;
  return Fail(has_frame ? "SDL_PutAudioStreamData() failed"
                        : "SDL_PutAudioStreamData() failed while filling silence");
}

bool SDLAudioDriver::TakeFrame(float* out, SteadyTime deadline) {
  std::unique_lock lock(mutex_);
  if (!has_frames_.wait_until(lock, deadline, [this] { return !queue_.empty(); })) {
    if (static FirstFew logged; logged.Take()) {
      log::Debug(log::apu_category(), "SDLCallback: no frames queued (silence)");
    }
    // The game may have been called and have had nothing to submit, as while it is paused.
    if (client_semaphore_.GetCount() < queue_depth_) client_semaphore_.Release(1, nullptr);
    return false;
  }
  if (out && !cvars::audio_mute())
    (channel_count_ == kStereo ? MixToStereo : Interleave)(queue_.front(), out);
  pool_.splice(pool_.begin(), queue_, queue_.begin());
  // Also for a frame that is lost, or the game would be called less and less. Only after silence
  // for which the game was merely late it has submitted too many.
  if (std::ssize(queue_) < queue_depth_) client_semaphore_.Release(1, nullptr);
  return true;
}

}  // namespace orvane::audio::sdl
