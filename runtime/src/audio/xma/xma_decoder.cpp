/*
 * Decodes a fixed set of audio contexts on one worker thread and lets the game drive them through
 * a window of registers. A register write, direct or built by SendCommand, names contexts by the
 * bits of its value and enables, disables or clears them. A write that enables some also wakes the
 * worker and returns after a full pass over the contexts. The mutex kick_mutex_ guards the running
 * flag and the event on which such writers wait. Setup must finish before contexts are handed out,
 * and Shutdown joins the worker before it frees their records.
 */
#include <compat/thread_control.h>
#include <fmt/format.h>
#include <orvane/audio/xma/xma_decoder.h>
#include <orvane/core/log.h>
#include <orvane/system/memory.h>
#include <orvane/system/register_window.h>
#include <orvane/system/xthread.h>

#include <bit>
#include <string>
#include <utility>

#include "xma_context.h"

namespace orvane::audio {
namespace {

using Window = system::RegisterWindow<XmaDecoder, XmaDecoder::kWindowAddress>;

constexpr uint32_t kWorkerStackSize = 0x20000;
constexpr uint32_t kContextArraySize = XmaDecoder::kContextCount * sizeof(XmaContextRecord);

constexpr uint32_t kContextArrayAddress = 0x600;
constexpr uint32_t kCurrentContextIndex = 0x606;
constexpr uint32_t kNextContextIndex = 0x607;
// Each command has one register per 32 contexts, with one bit for each context.
constexpr uint32_t kGroupSize = XmaDecoder::kContextCount / 32;

// Empty for a register that has none.
std::string NameOf(uint32_t index) {
  constexpr std::pair<uint32_t, const char*> kGroups[] = {
      {0x610, "Unknown610"}, {0x620, "Unknown620"}, {0x650, "Kick"},
      {0x660, "Unknown660"}, {0x690, "Lock"},       {0x6A0, "Clear"}};
  for (const auto& [first, suffix] : kGroups) {
    // The subtraction is unsigned, so an index below the group wraps to a huge number and fails
    // the same test. Index 0x651 gives "Context1Kick".
    if (index - first < kGroupSize) return fmt::format("Context{}{}", index - first, suffix);
  }
  return index == kContextArrayAddress   ? "ContextArrayAddress"
         : index == kCurrentContextIndex ? "CurrentContextIndex"
         : index == kNextContextIndex    ? "NextContextIndex"
                                         : "";
}

}  // namespace

XmaDecoder::XmaDecoder(memory::Memory* memory)
    : memory_(memory), work_event_(thread::Event::CreateAutoResetEvent(false)) {}

XmaDecoder::~XmaDecoder() {
  Shutdown();
}

X_STATUS XmaDecoder::Setup(system::KernelState* kernel_state) {
  InstallFFmpegLog();
  context_array_address_ =
      memory_->SystemAlloc(kContextArraySize, 256, memory::SystemHeap::kPhysical);
  if (context_array_address_ == 0) return X_STATUS_NO_MEMORY;
  const memory::PhysicalAddress array = memory_->PhysicalAddressOf(context_array_address_);
  auto* const records = reinterpret_cast<XmaContextRecord*>(memory_->TranslatePhysical(array));
  for (uint32_t id = 0; id < kContextCount; ++id) {
    contexts_.push_back(std::make_unique<XmaContext>(id, *memory_, records[id]));
  }
  // Registers are kept in host order and swapped on the way in and out. The game gets the physical
  // address of the array here, not the one that AllocateContext builds on.
  registers_[kContextArrayAddress] = ValueOf(array);
  registers_[kNextContextIndex] = 1;
  // The contexts and first register values must exist by now, since accesses can arrive as soon as
  // the window is open.
  if (!Window::Open(*memory_, *this)) return X_STATUS_UNSUCCESSFUL;
  log::Debug(log::apu_category(), "XMA: Registered MMIO handlers at 0x7FEA0000-0x7FEAFFFF");

  // Must be set before the thread starts, or its first wake-up would end it.
  is_running_ = true;
  worker_ = system::make_object<system::XHostThread>(kernel_state, kWorkerStackSize, 0, [this] {
    WorkerThreadMain();
    return 0;
  });
  worker_->set_name("XMA Decoder");
  return worker_->Create();
}

void XmaDecoder::Shutdown() {
  const compat::StopDeferral deferral;
  {
    std::lock_guard lock(kick_mutex_);
    // Under the lock, a kicker either sees false and leaves, or has already put up its event,
    // which the worker then takes and sets on its last round.
    is_running_ = false;
  }
  if (worker_) {
    work_event_->Set();
    // Negative means relative, in units of 100 ns.
    constexpr int64_t kTwoSeconds = -20'000'000;
    if (worker_->Wait(0, 0, 0, &kTwoSeconds) == X_STATUS_TIMEOUT) {
      // It still has the contexts, so they are waited for all the same. Every pass ends.
      log::Warn(log::apu_category(), "XMA: Worker thread did not exit within 2s, abandoning");
      worker_->Wait(0, 0, 0, nullptr);
    }
    worker_->ReleaseHandle();
    worker_.reset();
  }
  Window::Close(*this);
  // The zero makes lookups and allocations fail from here on.
  memory_->SystemFree(context_array_address_.exchange(0));
}

// The worker

void XmaDecoder::WorkerThreadMain() {
  for (bool is_running = true; is_running;) {
    thread::Wait(work_event_.get(), false);
    std::unique_lock lock(kick_mutex_);
    // Taken before the pass begins. A kick that comes later gets a new event and the next pass,
    // because this one may already be past its context.
    const std::shared_ptr<thread::Event> round_done = std::exchange(round_done_event_, nullptr);
    is_running = is_running_;
    lock.unlock();
    if (is_running) {
      for (const auto& context : contexts_) context->Work();
    }
    // Also set on the last round, so that no waiter is left hanging. It is null when a wake-up had
    // no waiter, as after a kick of zero.
    if (round_done) round_done->Set();
  }
}

// Returns after a pass that began after this call. Callers that arrive before the worker takes the
// event share it, and manual reset lets one Set free them all.
void XmaDecoder::WaitForPass() {
  std::unique_lock lock(kick_mutex_);
  if (!is_running_) return;
  if (!round_done_event_) round_done_event_ = thread::Event::CreateManualResetEvent(false);
  // The worker drops the member, so the waiter needs its own reference.
  const std::shared_ptr<thread::Event> round_done = round_done_event_;
  lock.unlock();
  thread::SignalAndWait(work_event_.get(), round_done.get(), false);
}

// Contexts

std::optional<uint32_t> XmaDecoder::GetContextId(uint32_t address) const {
  const uint32_t array = context_array_address_;
  // An address below the array wraps and is refused too. An address inside a record names that
  // record.
  if (array == 0 || address - array >= kContextArraySize) return std::nullopt;
  return (address - array) / uint32_t{sizeof(XmaContextRecord)};
}

uint32_t XmaDecoder::AllocateContext() {
  const uint32_t array = context_array_address_;
  const std::optional<size_t> id = array ? context_bitmap_.Acquire() : std::nullopt;
  if (!id) return 0;
  contexts_[*id]->Allocate();
  return static_cast<uint32_t>(array + *id * sizeof(XmaContextRecord));
}

void XmaDecoder::ReleaseContext(uint32_t address) {
  const std::optional<uint32_t> id = GetContextId(address);
  if (!id) return;
  // Released before its bit is given back, so that no other caller can get the context halfway
  // through.
  contexts_[*id]->Release();
  context_bitmap_.Release(*id);
}

bool XmaDecoder::BlockOnContext(uint32_t address, bool poll) {
  const std::optional<uint32_t> id = GetContextId(address);
  return !id || contexts_[*id]->Block(poll);
}

void XmaDecoder::SendCommand(Command command, uint32_t address) {
  // The game may name the record through another window.
  const uint32_t offset = ValueOf(memory_->PhysicalAddressOf(address)) -
                          ValueOf(memory_->PhysicalAddressOf(context_array_address_));
  if (const std::optional<uint32_t> id = GetContextId(context_array_address_ + offset)) {
    // Context 37 with kClear becomes bit 5 (0x20) of register 0x6A1, at offset 0x1A84. The value
    // is swapped because WriteRegister swaps it back.
    WriteRegister(4 * (static_cast<uint32_t>(command) + *id / 32), ByteSwap(1u << *id % 32));
  }
}

// Registers

uint32_t XmaDecoder::ReadRegister(uint32_t address) {
  const uint32_t index = Window::IndexOf(address);
  // Reading this register moves it on: the next index becomes current, and the one after it wraps
  // at the end. Setup starts the next index at 1, so the first read gives 1.
  if (index == kCurrentContextIndex) {
    const uint32_t current = registers_[kNextContextIndex];
    registers_[kCurrentContextIndex] = current;
    registers_[kNextContextIndex] = (current + 1) % kContextCount;
  } else if (index != kContextArrayAddress) {
    if (const std::string name = NameOf(index); !name.empty()) {
      log::Debug(log::apu_category(), "XMA: Read from unhandled register ({:04X}, {})", index,
                 name);
    } else {
      log::Debug(log::apu_category(), "XMA: Read from unknown register ({:04X})", index);
    }
  }
  return ByteSwap(registers_[index].load());
}

void XmaDecoder::WriteRegister(uint32_t address, uint32_t swapped_value) {
  const uint32_t index = Window::IndexOf(address), value = ByteSwap(swapped_value);
  registers_[index] = value;
  // Whether the register is one of the command's. If so, the contexts that it names get it.
  const auto serves = [&](Command command, void (XmaContext::*operation)()) {
    const uint32_t group = index - static_cast<uint32_t>(command);
    if (group >= kGroupSize) return false;
    // Each step clears the lowest set bit. In group 9, 0x80000001 names contexts 288 and 319.
    // Without an array no context is touched, but the register still counts as served.
    for (uint32_t bits = context_array_address_ ? value : 0; bits; bits &= bits - 1) {
      (*contexts_[32 * group + std::countr_zero(bits)].*operation)();
    }
    return true;
  };
  // A kick of zero names nobody, so it wakes the worker without waiting for it.
  if (serves(Command::kKick, &XmaContext::Enable))
    return value ? WaitForPass() : work_event_->Set();
  if (serves(Command::kLock, &XmaContext::Disable) || serves(Command::kClear, &XmaContext::Clear))
    return;
  if (const std::string name = NameOf(index); !name.empty()) {
    log::Debug(log::apu_category(), "XMA: Write to unhandled register ({:04X}, {}): {:08X}", index,
               name, value);
  } else {
    log::Debug(log::apu_category(), "XMA: Write to unknown register ({:04X}): {:08X}", index,
               value);
  }
}

}  // namespace orvane::audio
