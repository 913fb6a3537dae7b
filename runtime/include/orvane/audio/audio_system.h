// The console's sound: its render driver and its XMA decoder. The runtime owns it.
//
// A game registers clients. The thread "Audio Worker" calls a client whenever it may submit another
// frame: `audio_maxqframes` times at first, then as its driver plays.
#pragma once

#include <orvane/audio/audio_driver.h>
#include <orvane/platform/event.h>
#include <orvane/platform/semaphore.h>
#include <orvane/system/interfaces.h>
#include <orvane/system/object_ref.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>

namespace orvane::memory {
class Memory;
}
namespace orvane::system {
class XHostThread;
}

namespace orvane::audio {

class XmaDecoder;

class AudioSystem : public system::IAudioSystem {
 public:
  static constexpr size_t kMaximumClientCount = 8;

  ~AudioSystem() override;

  X_STATUS Setup(system::KernelState* kernel_state) override;
  void Shutdown() final;

  XmaDecoder* xma_decoder() const { return xma_decoder_.get(); }

  // From any thread. The callback gets the guest address of a word that holds its argument.
  X_STATUS RegisterClient(uint32_t callback, uint32_t callback_argument, size_t* out_index);
  // An index that names no client does nothing.
  void UnregisterClient(size_t index);
  void SubmitFrame(size_t index, uint32_t frame_address);

 protected:
  explicit AudioSystem(runtime::FunctionDispatcher* dispatcher);

  // How many frames a client may be ahead of what is played.
  int32_t queue_depth() const { return queue_depth_; }
  // Null when there is nothing to play on.
  virtual std::unique_ptr<AudioDriver> CreateDriver(thread::Semaphore& client_semaphore) = 0;

 private:
  struct Client {
    std::unique_ptr<AudioDriver> driver;  // null while the slot is free
    uint32_t callback = 0;
  };

  void WorkerThreadMain();
  void CallClient(size_t index);

  runtime::FunctionDispatcher* const dispatcher_;
  memory::Memory* const memory_;
  const std::unique_ptr<XmaDecoder> xma_decoder_;
  const int32_t queue_depth_;

  // Each counts the frames that its client may still submit.
  std::array<std::unique_ptr<thread::Semaphore>, kMaximumClientCount> semaphores_;
  // These two are guarded by the global critical region.
  std::array<Client, kMaximumClientCount> clients_;
  // Guest addresses of the words that callbacks get. They stay until the shutdown: a client may be
  // removed during its callback.
  std::array<uint32_t, kMaximumClientCount> wrapped_arguments_{};

  std::atomic<bool> is_running_ = false;
  const std::unique_ptr<thread::Event> shutdown_event_;
  system::object_ref<system::XHostThread> worker_;
  uint64_t call_count_ = 0;  // the worker's
};

}  // namespace orvane::audio
