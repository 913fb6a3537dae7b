// The hooks in the online title flow and its transport.
#include <orvane/core/log.h>
#include <orvane/kernel/xam/net/system_link_host.h>
#include <veyra/hooks.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <utility>

#include "hooks/guest_records.h"
#include "hooks/trace_cache.h"

namespace veyra {
namespace {

namespace log = orvane::log;
using std::chrono::nanoseconds;

constexpr uint32_t kMaxAttempts = 40;
constexpr std::chrono::milliseconds kAttemptInterval{200};

struct FlowView {
  FlowView(uint8_t* base, uint32_t address)
      : flow(base, address),
        state(flow[GuestTitleFlow::state]),
        transport(flow.Follow(GuestTitleFlow::transport)),
        transport_state(transport ? transport[GuestTransport::state] : 0),
        socket(transport ? transport[GuestTransport::socket] : 0) {}

  // The handle of a closed socket, 0xFFFFFFFF, counts as one.
  bool is_ready_for_handshake() const {
    return socket != 0 && transport_state < GuestTransport::kClosing &&
           (state == GuestTitleFlow::kAwaitingTransport || state == GuestTitleFlow::kHandshaking);
  }

  const GuestRecord flow;
  const uint32_t state;
  const GuestRecord transport;
  const uint32_t transport_state;
  const uint32_t socket;
};

// Follows one flow, the one seen last. Its lock is held neither over guest memory nor over the log,
// both of which may wait.
class HandshakeLatchState {
 public:
  struct Step {
    bool is_transition = false;
    uint32_t attempt = 0;  // from 1 on, when one is due
  };

  Step Advance(const FlowView& view, bool has_flags, nanoseconds now) {
    const std::lock_guard lock(mutex_);
    if (flow_ != view.flow.address()) {
      flow_ = view.flow.address();
      attempts_ = 0;
      logged_states_.reset();
    }
    const std::pair states(view.state, view.transport_state);
    Step step = {.is_transition = std::exchange(logged_states_, states) != states};
    if (!view.is_ready_for_handshake()) {
      attempts_ = 0;
    } else if (has_flags && IsAttemptDue(now)) {
      step.attempt = ++attempts_;
      last_attempt_ = now;
    }
    return step;
  }
  void Restart() {
    const std::lock_guard lock(mutex_);
    attempts_ = 0;
  }

 private:
  bool IsAttemptDue(nanoseconds now) const {
    return attempts_ == 0 || (attempts_ < kMaxAttempts && now - last_attempt_ >= kAttemptInterval);
  }

  std::mutex mutex_;
  uint32_t flow_ = 0;
  std::optional<std::pair<uint32_t, uint32_t>> logged_states_;
  uint32_t attempts_ = 0;
  nanoseconds last_attempt_{0};
};

// By transport: its state and its caller
using TransportTraceCache = TraceCache<uint32_t, std::pair<uint32_t, uint32_t>, 8>;

constinit HandshakeLatchState latch_state;
constinit TransportTraceCache transport_traces;
constinit std::atomic<bool> is_banner_shown = false;
constinit std::atomic<uint32_t> last_promoted_flow = 0;

uint32_t ConfirmMask(uint8_t* base) {
  constexpr uint32_t kUsualMask = 0x1000;
  const GuestRecord config(base,
                           orvane::ppc::Load<uint32_t>(base, GuestNetworkConfig::kPointerAddress));
  const uint32_t mask = config ? config[GuestNetworkConfig::confirm_mask] : 0;
  return mask != 0 ? mask : kUsualMask;
}

}  // namespace

void LatchOnlineHandshakeConfirm(uint8_t* base, uint32_t flow) {
  if (!is_banner_shown.exchange(true)) {
    log::Info(log::core_category(),
              "Veyra native online handshake patch active (flow hook=8222FEE8, transport "
              "hooks=8228Bxxx)");
  }
  if (flow == 0) return;
  const FlowView view(base, flow);
  const GuestRecord flags = view.flow.Follow(GuestTitleFlow::flags_object);
  const HandshakeLatchState::Step step = latch_state.Advance(
      view, static_cast<bool>(flags), orvane::kernel::xam::SystemLinkHost::Current().Now());
  if (step.is_transition) {
    log::Info(
        log::core_category(),
        "Online title flow transition: flow={:08X} state={} transport={:08X} transport_state={}",
        flow, view.state, view.transport.address(), view.transport_state);
  }
  if (step.attempt == 0) return;

  const uint32_t mask = ConfirmMask(base);
  flags.Set(GuestHandshakeFlags::flags, flags[GuestHandshakeFlags::flags] | mask);
  if (view.state == GuestTitleFlow::kAwaitingTransport) {
    view.flow.Set(GuestTitleFlow::state, GuestTitleFlow::kHandshaking);
  }
  log::Info(log::core_category(),
            "Online transport protocol-ready; latched native handshake confirm (flow={:08X}, "
            "mask={:04X}, attempt={}/{}, transport_state={}, socket={:08X})",
            flow, mask, step.attempt, kMaxAttempts, view.transport_state, view.socket);
}

void PromoteConnectedFlow(uint8_t* base, uint32_t flow) {
  if (flow == 0) return;
  const FlowView view(base, flow);
  if (!view.is_ready_for_handshake()) return;
  view.flow.Set(GuestTitleFlow::state, GuestTitleFlow::kHandshakeDone);
  if (last_promoted_flow.exchange(flow) == flow) return;
  log::Info(log::core_category(),
            "System Link transport connected; promoted native handshake flow to state 3 "
            "(flow={:08X}, transport={:08X}, socket={:08X}, transport_state={})",
            flow, view.transport.address(), view.socket, view.transport_state);
}

void CompleteOnlineHandshakeOnReceive(uint8_t* base, uint32_t flow, uint32_t received_length,
                                      uint32_t first_word) {
  constexpr uint32_t kMessageSize = 24;  // which the message begins with
  const GuestRecord record(base, flow);
  if (!record || first_word != kMessageSize || received_length != kMessageSize ||
      record[GuestTitleFlow::state] != GuestTitleFlow::kHandshaking) {
    return;
  }
  record.Set(GuestTitleFlow::state, GuestTitleFlow::kHandshakeDone);
  latch_state.Restart();
  log::Info(log::core_category(),
            "Online peer handshake received ({} bytes); advancing native title flow to completion "
            "(flow={:08X})",
            received_length, flow);
}

void TraceOnlineTransportPoll(uint8_t* base, uint32_t transport, uint32_t caller) {
  const GuestRecord record(base, transport);
  if (!record) return;
  const uint32_t state = record[GuestTransport::state];
  if (!transport_traces.Note(transport, {state, caller})) return;
  log::Info(log::core_category(),
            "Online transport poll: object={:08X} caller={:08X} state={} phase={} listen={:08X} "
            "socket={:08X} peer={:08X} error={}",
            transport, caller, state, record[GuestTransport::phase], record[GuestTransport::listen],
            record[GuestTransport::socket], record[GuestTransport::peer],
            record[GuestTransport::error]);
}

}  // namespace veyra
