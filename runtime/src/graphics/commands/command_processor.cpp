// The command processor's thread, its ring and its settings.
#include <orvane/core/cvar.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/flags.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/platform/thread.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <cctype>
#include <utility>

#include "graphics/gpu_thread.h"
#include "packet_executor.h"

namespace orvane::graphics {
namespace {

constexpr uint32_t kPhysicalSize = memory::Memory::kPhysicalSize;
constexpr uint32_t kWordSize = sizeof(uint32_t);

// The next commands usually follow closely, so the idle thread yields for a while before it sleeps.
constexpr uint32_t kYieldingPasses = 501;
constexpr uint32_t kIdleSleepMilliseconds = 5;

}  // namespace

CommandProcessor::CommandProcessor(GraphicsSystem* graphics_system,
                                   system::KernelState* kernel_state,
                                   const char* legacy_readback_memexport_name)
    : graphics_system_(*graphics_system),
      kernel_state_(*kernel_state),
      memory_(*graphics_system->memory()),
      register_file_(graphics_system->register_file()),
      legacy_readback_memexport_name_(legacy_readback_memexport_name),
      wake_event_(thread::Event::CreateAutoResetEvent(false)),
      stop_event_(thread::Event::CreateManualResetEvent(false)),
      trace_writer_(memory_.physical_membase()),
      packets_(std::make_unique<PacketExecutor>(*this)) {}

// Defined here because deleting the PacketExecutor needs its complete type.
CommandProcessor::~CommandProcessor() = default;

bool CommandProcessor::Initialize() {
  if (!wake_event_ || !stop_event_) return false;
  gamma_ramps_ = GammaRamps::Linear();
  // A manual reset event stays set after an earlier Shutdown until it is reset.
  stop_event_->Reset();
  // Set before the thread starts, or its loop could end at once.
  worker_running_ = true;
  // The new thread may reach CallInThread, which reads worker_thread_ under this lock, before the
  // assignment is done.
  const std::lock_guard lock(calls_mutex_);
  worker_thread_ = StartGpuThread(kernel_state_, "GPU Commands", [this] { WorkerThreadMain(); });
  return static_cast<bool>(worker_thread_);
}

void CommandProcessor::Shutdown() {
  if (!worker_thread_) return;
  // Cleared before the events are set, so that the woken worker sees it and leaves its loop.
  worker_running_ = false;
  stop_event_->Set();
  wake_event_->Set();
  // Joined without calls_mutex_, which the worker needs for its pending calls; holding it here
  // could leave both threads waiting for each other.
  JoinGpuThread(*worker_thread_);
  EndTracing();

  std::queue<std::function<void()>> dropped_calls;  // destroyed without the lock
  const std::lock_guard lock(calls_mutex_);
  worker_thread_.reset();
  dropped_calls.swap(pending_calls_);
}

bool CommandProcessor::SetupContext() {
  return true;
}

void CommandProcessor::ShutdownContext() {}

// Runs the call at once only on the worker with nothing queued; otherwise it waits its turn behind
// the earlier calls. While the worker is not running, the call is dropped.
void CommandProcessor::CallInThread(std::function<void()> call) {
  std::unique_lock lock(calls_mutex_);
  if (pending_calls_.empty() && worker_thread_ &&
      system::XThread::IsInThread(worker_thread_.get())) {
    lock.unlock();
    call();
  } else if (worker_running_) {
    pending_calls_.push(std::move(call));
    if (worker_thread_) wake_event_->Set();
  }
}

bool CommandProcessor::HasPendingCalls() {
  const std::lock_guard lock(calls_mutex_);
  return !pending_calls_.empty();
}

// Takes one call at a time and lets go of the lock while it runs, so a call may queue others.
// Those are run in the same pass.
void CommandProcessor::RunPendingCalls() {
  for (;;) {
    std::unique_lock lock(calls_mutex_);
    if (pending_calls_.empty()) return;
    const std::function<void()> call = std::move(pending_calls_.front());
    pending_calls_.pop();
    lock.unlock();
    call();
  }
}

void CommandProcessor::InitializeRingBuffer(uint32_t address, uint32_t size_log2) {
  // The size is in bytes: a size_log2 of 12 gives 8 << 12 = 32768, or 8192 words. The limit of 32
  // keeps the shift defined, and its result is still far too large to fit.
  const uint64_t size = uint64_t{8} << std::min(size_log2, 32u);
  const bool fits = PhysicalRange(address, size) != nullptr;
  if (!fits) {
    log::Error(log::gpu_category(),
               "A ring buffer at {:08X} with size log2 {} does not fit in physical memory", address,
               size_log2);
  }
  const std::lock_guard lock(ring_mutex_);
  // The new generation lets FinishRun tell that a run belongs to an earlier ring. A size of 0
  // keeps NextRun from handing out any run.
  ring_ = {.base = address,
           .size = fits ? static_cast<uint32_t>(size) : 0,
           .generation = ring_.generation + 1};
}

void CommandProcessor::EnableReadPointerWriteBack(uint32_t address, uint32_t /*block_size_log2*/) {
  write_back_address_ = address;
}

void CommandProcessor::UpdateWritePointer(uint32_t write_index) {
  write_index_ = write_index;
  // Set after the index is stored, so that the woken worker finds the new value.
  wake_event_->Set();
}

void CommandProcessor::WorkerThreadMain() {
  if (!SetupContext()) FatalError("Unable to setup command processor internal state");
  while (worker_running_) {
    // In this order, so that what was queued before a submission is done before it.
    const std::optional<Run> run = NextRun();
    RunPendingCalls();
    if (run) {
      ExecutePrimaryBuffer(*run);
      FinishRun(*run);
    } else {
      WaitForWork();
    }
  }
  ShutdownContext();
}

auto CommandProcessor::NextRun() -> std::optional<Run> {
  const std::lock_guard lock(ring_mutex_);
  const uint32_t write_index = write_index_;
  // Equal indices mean an empty ring, so a run has at least one word to read.
  if (ring_.size == 0 || write_index == kNoWritePointer || write_index == ring_.read_index)
    return std::nullopt;
  return Run{ring_, write_index};
}

void CommandProcessor::WaitForWork() {
  FlushTrace();
  uint32_t pass = 0;
  do {
    if (pass == kYieldingPasses) {
      // The timeout has the loop look at its conditions again every few milliseconds, even if
      // nobody sets the event.
      thread::Wait(wake_event_.get(), /*alertable=*/true, kIdleSleepMilliseconds);
    } else {
      ++pass;
    }
    thread::MaybeYield();
  } while (worker_running_ && !HasPendingCalls() && !NextRun());
  OnWaitEnded();
}

void CommandProcessor::ExecutePrimaryBuffer(const Run& run) {
  const Ring& ring = run.ring;
  TraceRunStart();
  // Only the offset within physical memory wraps, while the upper part of the address is kept.
  // With 512 MiB, a base of A0001000 and a read index of 4 give A0001010.
  const uint32_t window = ring.base - ring.base % kPhysicalSize;
  trace_writer_.WritePrimaryBufferStart(
      window + (ring.base + ring.read_index * kWordSize) % kPhysicalSize,
      run.write_index - ring.read_index);

  // The range is not null, because a ring that does not fit has size 0 and gets no run.
  RingBuffer reader(PhysicalRange(ring.base, ring.size), ring.size);
  reader.set_read_offset(ring.read_index * kWordSize);
  reader.set_write_offset(run.write_index * kWordSize);
  do {
    // After a failure the rest of the run is skipped, since the start of the next packet is no
    // longer known. FinishRun still moves the read index up to the write index.
    if (!packets_->ExecutePacket(&reader)) {
      log::Error(log::gpu_category(), "**** PRIMARY RINGBUFFER: Failed to execute packet.");
      break;
    }
  } while (!reader.empty() && worker_running_);

  OnPrimaryBufferEnd();
  trace_writer_.WritePrimaryBufferEnd();
}

void CommandProcessor::FinishRun(const Run& run) {
  const std::lock_guard lock(ring_mutex_);
  // The ring was set up anew during the run, so this run's index means nothing in it.
  if (ring_.generation != run.ring.generation) return;
  ring_.read_index = run.write_index;
  // An address of 0 means that no write back is wanted.
  if (const uint32_t address = write_back_address_) WriteBack(address, run.write_index);
}

// Takes the address modulo the physical size and returns null if the range passes the end. With
// 512 MiB, BFFFFFFC becomes offset 1FFFFFFC, where 4 bytes fit and 8 do not. The sum is made in 64
// bits, so a large length does not wrap around.
uint8_t* CommandProcessor::PhysicalRange(uint32_t address, uint64_t length) const {
  const uint32_t offset = address % kPhysicalSize;
  return offset + length <= kPhysicalSize ? memory_.physical_membase() + offset : nullptr;
}

// The guest polls these words, and then uses what the GPU has done before.
void CommandProcessor::WriteBack(uint32_t address, uint32_t value) {
  uint8_t* const bytes = PhysicalRange(address, kWordSize);
  if (!bytes) return;
  // An atomic_ref needs an aligned word. The release order makes earlier memory writes visible to
  // a reader that acquires the new value.
  if (address % kWordSize == 0) {
    std::atomic_ref(*reinterpret_cast<uint32_t*>(bytes))
        .store(ByteSwap(value), std::memory_order_release);
  } else {
    StoreBigEndian<uint32_t>(bytes, value);
  }
}

// Ignores case and takes a dash for an underscore, so FXAA-Extreme is read as fxaa_extreme.
// Unknown names turn the effect off.
CommandProcessor::SwapPostEffect CommandProcessor::ParseSwapPostEffect(std::string name) {
  for (char& c : name)
    c = c == '-' ? '_' : static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
  if (name == "fxaa") return SwapPostEffect::kFxaa;
  return name == "fxaa_extreme" || name == "extreme" ? SwapPostEffect::kFxaaExtreme
                                                     : SwapPostEffect::kNone;
}

void CommandProcessor::SetDesiredSwapPostEffect(SwapPostEffect effect) {
  if (desired_swap_post_effect_.exchange(effect) == effect) return;
  // Reads the wish when the call runs, not when it is queued, so after two quick changes both
  // calls set the later one.
  CallInThread([this] { swap_post_effect_ = desired_swap_post_effect_; });
}

ReadbackResolveMode CommandProcessor::GetReadbackResolveMode(bool legacy_flag) const {
  const std::string mode = cvars::readback_resolve();
  if (mode == "fast") return ReadbackResolveMode::kFast;
  if (mode == "some") return ReadbackResolveMode::kSome;
  if (mode == "full") return ReadbackResolveMode::kFull;
  // The old flag counts only while readback_resolve has not been changed; any other value set
  // there on purpose turns readback off.
  return legacy_flag && !cvar::IsFlagModified("readback_resolve") ? ReadbackResolveMode::kFast
                                                                  : ReadbackResolveMode::kNone;
}

bool CommandProcessor::IsReadbackMemexportEnabled(bool legacy_value) const {
  const char* const legacy_name = legacy_readback_memexport_name_;
  // Here the old flag wins once it has been modified, unlike in the resolve mode above. Without an
  // old name, only the new setting counts.
  return legacy_name && cvar::IsFlagModified(legacy_name) ? legacy_value
                                                          : cvars::readback_memexport();
}

}  // namespace orvane::graphics
