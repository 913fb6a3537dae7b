/*
 * Calls the guest's audio clients whenever their drivers can take another frame. A worker thread
 * waits on one semaphore per client slot and runs the slot's guest callback for each count it
 * takes, and SubmitFrame passes a guest frame on to the slot's driver. RegisterClient fills a slot
 * and releases its semaphore once per frame of queue depth; later counts are up to the driver. The
 * slots are shared between threads under the global critical mutex. Shutdown takes down the
 * worker, then the decoder, then the clients.
 */
#include <orvane/audio/audio_system.h>
#include <orvane/audio/xma/xma_decoder.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <mutex>
#include <utility>

#include "first_few.h"

ORVANE_CVAR(
    int32_t, audio_maxqframes, 8, "Audio",
    "Max buffered audio frames (range 4-64). Lower reduces latency but may cause stuttering.");

namespace orvane::audio {
namespace {

constexpr uint32_t kWorkerStackSize = 0x20000;
constexpr uint32_t kIdleMilliseconds = 500;

// The cast comes before the clamp, so a negative setting turns into a huge number and gives the
// upper limit: -1 becomes 64, while 0 becomes 4.
int32_t ConfiguredQueueDepth() {
  return static_cast<int32_t>(
      std::clamp(static_cast<uint32_t>(cvars::audio_maxqframes()), 4u, 64u));
}

}  // namespace

AudioSystem::AudioSystem(runtime::FunctionDispatcher* dispatcher)
    : dispatcher_(dispatcher),
      memory_(dispatcher->memory()),
      xma_decoder_(std::make_unique<XmaDecoder>(memory_)),
      queue_depth_(ConfiguredQueueDepth()),
      shutdown_event_(thread::Event::CreateAutoResetEvent(false)) {
  // They start at zero and outlive the clients, so an unused slot never wakes the worker.
  for (auto& semaphore : semaphores_) semaphore = thread::Semaphore::Create(0, INT32_MAX);
}

AudioSystem::~AudioSystem() {
  Shutdown();
}

X_STATUS AudioSystem::Setup(system::KernelState* kernel_state) {
  if (const X_STATUS status = xma_decoder_->Setup(kernel_state); XFailed(status)) return status;
  // Must be set before the thread is created, or the worker's loop could end at once.
  is_running_ = true;
  worker_ = system::make_object<system::XHostThread>(kernel_state, kWorkerStackSize, 0, [this] {
    WorkerThreadMain();
    return 0;
  });
  worker_->set_name("Audio Worker");
  return worker_->Create();
}

void AudioSystem::Shutdown() {
  // Only the first call after Setup does the work, so the destructor may follow an explicit
  // Shutdown.
  if (!is_running_.exchange(false)) return;
  // First the worker, whose callback may still use the decoder, or wait for a thread that is gone.
  shutdown_event_->Set();
  // The event ends a waiting worker, but not one whose callback never returns; hence the
  // termination.
  worker_->Terminate(0);
  worker_->ReleaseHandle();
  worker_.reset();
  xma_decoder_->Shutdown();
  for (size_t index = 0; index < clients_.size(); ++index) {
    UnregisterClient(index);
    // The argument words are freed here and not in UnregisterClient, because a callback may
    // unregister its own client and read its argument afterwards.
    memory_->SystemFree(std::exchange(wrapped_arguments_[index], 0));
  }
}

void AudioSystem::WorkerThreadMain() {
  std::array<thread::WaitHandle*, kMaximumClientCount + 1> handles;
  std::ranges::transform(semaphores_, handles.begin(), [](auto& owner) { return owner.get(); });
  // The last handle is the shutdown event, so an index below kMaximumClientCount is a client's
  // slot.
  handles.back() = shutdown_event_.get();
  while (is_running_) {
    // A wait that a procedure call interrupts matches none of the results below and starts again
    // without a pause.
    const auto [result, index] = thread::WaitMultiple(handles, false, true, kIdleMilliseconds);
    if (result == thread::WaitResult::kSuccess) {
      if (index < kMaximumClientCount) CallClient(index);
    } else if (result == thread::WaitResult::kFailed) {
      log::Warn(log::apu_category(), "AudioWorker: WaitAny failed");
    } else if (result == thread::WaitResult::kTimeout) {
      if (call_count_ < 5 && cvars::log_noisy()) {
        log::Debug(log::apu_category(), "AudioWorker: WaitAny timed out (no semaphore signals)");
      }
      // A semaphore released during this pause keeps its count for the next round. The event
      // resets itself when taken here, but is_running_ is cleared before it is set, so the loop
      // still ends.
      thread::Wait(shutdown_event_.get(), false, kIdleMilliseconds);
    }
  }
}

// Copies what it needs under the lock and calls the guest without it, so a long callback does not
// keep other threads from the slots.
void AudioSystem::CallClient(size_t index) {
  std::unique_lock region(runtime::GetGlobalCriticalMutex());
  const uint32_t callback = clients_[index].callback;
  const uint64_t argument = wrapped_arguments_[index];
  region.unlock();
  // The client may have gone between the signal and the lock; UnregisterClient leaves 0 here.
  if (callback == 0) {
    log::Debug(log::apu_category(),
               "AudioWorker: semaphore signaled for client {} but callback is 0", index);
    return;
  }
  const bool is_logged = call_count_++ < 10;
  if (is_logged) {
    log::Debug(log::apu_category(),
               "AudioWorker: dispatching callback {:08X} with arg {:08X} for client {}", callback,
               argument, index);
  }
  // The callback gets the guest address of a big-endian word that holds its argument, not the
  // argument itself.
  dispatcher_->ExecuteWithArgs(ThreadState::Get(), callback, {&argument, 1});
  if (is_logged)
    log::Debug(log::apu_category(), "AudioWorker: callback returned for client {}", index);
}

X_STATUS AudioSystem::RegisterClient(uint32_t callback, uint32_t callback_argument,
                                     size_t* out_index) {
  log::Debug(log::apu_category(),
             "AudioSystem::RegisterClient: callback={:08X} callback_arg={:08X}", callback,
             callback_argument);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // A slot is free while it has no driver. It is filled only after everything that can fail, so an
  // early return leaves it free.
  const auto slot =
      std::ranges::find_if(clients_, [](const Client& client) { return !client.driver; });
  if (slot == clients_.end()) return X_STATUS_NO_MEMORY;
  const auto index = static_cast<size_t>(slot - clients_.begin());
  log::Debug(log::apu_category(),
             "AudioSystem::RegisterClient: using client index={} queued_frames={}", index,
             queue_depth_);

  // Made before the allocation, so that a failing driver leaves no guest memory behind.
  std::unique_ptr<AudioDriver> driver = CreateDriver(*semaphores_[index]);
  if (!driver) return X_STATUS_UNSUCCESSFUL;
  uint32_t& wrapped_argument = wrapped_arguments_[index];
  // Allocated at the slot's first use and kept for later clients.
  if (wrapped_argument == 0) wrapped_argument = memory_->SystemAlloc(sizeof(be_u32), 32);
  if (wrapped_argument == 0) return X_STATUS_NO_MEMORY;
  *memory_->TranslateVirtual<be_u32>(wrapped_argument) = callback_argument;
  *slot = {std::move(driver), callback};
  // With a depth of 8 the worker calls the new client eight times to fill the queue.
  semaphores_[index]->Release(queue_depth_, nullptr);
  if (out_index) *out_index = index;
  return X_STATUS_SUCCESS;
}

void AudioSystem::UnregisterClient(size_t index) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  if (index >= clients_.size() || !clients_[index].driver) return;
  // The driver must go before the semaphore is drained, since it could release it again. Counts
  // left over would be added to the next client's: 3 left and 8 new would make 11 calls.
  clients_[index] = {};
  while (thread::Wait(semaphores_[index].get(), false, 0) == thread::WaitResult::kSuccess) {
  }
}

void AudioSystem::SubmitFrame(size_t index, uint32_t frame_address) {
  if (static FirstFew logged; logged.Take()) {
    log::Debug(log::apu_category(), "AudioSystem::SubmitFrame called: index={} samples_ptr={:08X}",
               index, frame_address);
  }
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  if (index >= clients_.size() || !clients_[index].driver) return;
  // The whole frame must lie in guest memory, not just its first byte. Bad frames and unknown
  // clients are dropped without an error.
  if (frame_address == 0 || !memory_->IsGuestRange(frame_address, sizeof(AudioFrame))) return;
  clients_[index].driver->SubmitFrame(*memory_->TranslateVirtual<AudioFrame>(frame_address),
                                      frame_address);
}

}  // namespace orvane::audio
