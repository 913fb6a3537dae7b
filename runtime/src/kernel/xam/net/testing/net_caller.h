// A game that uses the network library, on the loopback device.
#pragma once

#include "kernel/xam/net/testing/loopback_link.h"
#include "testing/guest_caller.h"
#include "testing/guest_thread_test.h"

namespace orvane::kernel::xam {

// Lets a test call the network exports as a game does, with guest arguments and guest memory.
// NetCaller wraps the socket exports and turns their failures into error codes; NetTest runs a
// function with such a caller through OnThread, while its LoopbackLink stands in for the host.
inline constexpr uint32_t kTitle = 1;  // the caller, which most exports take first
inline constexpr uint32_t kFailed = UINT32_MAX;

class NetCaller : public testing::GuestCaller {
 public:
  struct Bound {
    uint32_t socket;
    uint16_t port;
    uint32_t address;  // of its record
  };

  uint32_t LastError() { return (*this)(__imp__NetDll_WSAGetLastError); }
  // 0 when the call succeeds.
  uint32_t ErrorOf(PPCFunc* function, std::initializer_list<uint64_t> arguments) {
    // The last error is read only after a failure, since it may still hold that of an earlier
    // call.
    return static_cast<uint32_t>((*this)(function, arguments)) == kFailed ? LastError() : 0;
  }

  uint32_t Open(uint32_t type) { return (*this)(__imp__NetDll_socket, {kTitle, AF_INET, type, 0}); }
  void Close(uint32_t socket) {
    EXPECT_EQ(ErrorOf(__imp__NetDll_closesocket, {kTitle, socket}), 0u);
  }
  void StopBlocking(uint32_t socket) {
    EXPECT_EQ((*this)(__imp__NetDll_ioctlsocket, {kTitle, socket, uint32_t(FIONBIO), PutWords(1)}),
              0u);
  }

  // The exports cannot tell which port the host chose, so one that was free is asked for.
  Bound OpenBound(uint32_t type) {
    const SOCKET probe = socket(AF_INET, static_cast<int>(type), 0);
    sockaddr_in local = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    int size = sizeof local;
    bind(probe, reinterpret_cast<sockaddr*>(&local), size);
    getsockname(probe, reinterpret_cast<sockaddr*>(&local), &size);
    Bound bound = {Open(type), ntohs(local.sin_port)};
    bound.address = PutWords(AF_INET << 16 | bound.port, INADDR_LOOPBACK, 0, 0);
    // The probe has to let go of the port before the guest's socket can bind to it.
    closesocket(probe);
    EXPECT_EQ(ErrorOf(__imp__NetDll_bind, {kTitle, bound.socket, bound.address, 16}), 0u);
    return bound;
  }
  Bound Listen() {
    const Bound listener = OpenBound(SOCK_STREAM);
    EXPECT_EQ(ErrorOf(__imp__NetDll_listen, {kTitle, listener.socket, 5}), 0u);
    return listener;
  }
  uint32_t Accept(const Bound& listener) {
    return (*this)(__imp__NetDll_accept, {kTitle, listener.socket, Reserve(16), PutWords(16)});
  }
};

class NetTest : public testing::GuestThreadTest {
 protected:
  static void AsGame(const std::function<void(NetCaller&)>& function) {
    testing::OnThread(kernel_state(), [&] {
      NetCaller game;
      function(game);
    });
  }

  // Built after the base fixture and destroyed before it, so discovery is stopped while the base
  // still exists.
  LoopbackLink link_;
};

}  // namespace orvane::kernel::xam
