// Making, setting up and closing sockets.
#include <orvane/system/kernel_state.h>

#include "kernel/xam/net/sockets/guest_socket.h"

namespace orvane::kernel::xam {
namespace {

// Options of four bytes are numbers, in the guest's byte order. Single bytes have no order.
X_STATUS SetGuestOption(XSocket& socket, u32 level, u32 option, const void* value, u32 length) {
  // Null and short values go on unchanged, so that the host judges them.
  if (!value || length < sizeof(be_u32)) return socket.SetOption(level, option, value, length);
  if (level == SOL_SOCKET && option == SO_LINGER) {
    // The guest's structure is two 16-bit halves, which must be swapped one by one; swapped as one
    // number they would change places. The guest word 0x00010000 gives l_onoff 1 and l_linger 0.
    const auto* const halves = static_cast<const be_u16*>(value);
    const linger setting = {.l_onoff = halves[0], .l_linger = halves[1]};
    return socket.SetOption(level, option, &setting, sizeof setting);
  }
  // Only the first four bytes are passed on, and the length becomes 4 even if the game gave more.
  const uint32_t number = *static_cast<const be_u32*>(value);
  return socket.SetOption(level, option, &number, sizeof number);
}

}  // namespace

u32 NetDll_socket_entry(u32, u32 family, u32 type, u32 protocol) {
  const SocketRef socket = system::make_object<XSocket>(system::kernel_state());
  if (XFailed(socket->Initialize(family, type, protocol))) {
    log::Warn(krnl_category(), "NetDll_socket failed: af={} type={} proto={} error={}", family,
              type, protocol, PassHostError());
    // The object has its handle before Initialize runs, so a failed socket must give it back or it
    // would stay in the table. The host's error is taken first, before the release can disturb it.
    socket->ReleaseHandle();
    return kSocketFailure;
  }
  log::Info(krnl_category(), "NetDll_socket: af={} type={} proto={} -> handle={:08X}", family, type,
            protocol, socket->handle());
  return socket->handle();
}
ORVANE_EXPORT(NetDll_socket);

u32 NetDll_closesocket_entry(u32, u32 handle) {
  // FindSocket leaves the game's error itself, such as 10038 for an event's handle, so callers
  // just return.
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  // The socket is closed for whoever else holds the object, but only the handle that was given is
  // released. A duplicate handle stays in the table until it is closed in turn. The local
  // reference keeps the object alive across both steps.
  socket->Close();
  system::kernel_state()->object_table()->ReleaseHandle(handle);
  log::Info(krnl_category(), "NetDll_closesocket: handle={:08X}", handle);
  return 0;
}
ORVANE_EXPORT(NetDll_closesocket);

// The signed result matters: a failure reaches the game as 64 set bits, while the u32 exports set
// only the lower 32.
int32_t NetDll_shutdown_entry(u32, u32 handle, int32_t how) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return SOCKET_ERROR;
  if (socket->Shutdown(how) == 0) return 0;
  log::Warn(krnl_category(), "NetDll_shutdown failed: handle={:08X} how={} error={}", handle, how,
            PassHostError());
  return SOCKET_ERROR;
}
ORVANE_EXPORT(NetDll_shutdown);

u32 NetDll_setsockopt_entry(u32, u32 handle, u32 level, u32 option, mapped_void value, u32 length) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  if (XFailed(SetGuestOption(*socket, level, option, value.get(), length))) {
    log::Warn(krnl_category(),
              "NetDll_setsockopt failed: handle={:08X} level={:08X} opt={:08X} len={} error={}",
              handle, level, option, length, PassHostError());
    return kSocketFailure;
  }
  log::Info(krnl_category(), "NetDll_setsockopt: handle={:08X} level={:08X} opt={:08X} len={}",
            handle, level, option, length);
  return 0;
}
ORVANE_EXPORT(NetDll_setsockopt);

u32 NetDll_ioctlsocket_entry(u32, u32 handle, u32 command, mapped_u32 argument) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  // The command works on a copy in the host's byte order, which is written back only if it
  // changed. Without an argument the socket gets null, not the address of this copy.
  uint32_t word = argument ? argument->get() : 0;
  if (XFailed(socket->IOControl(command, argument ? &word : nullptr))) {
    log::Warn(krnl_category(), "NetDll_ioctlsocket failed: handle={:08X} cmd={:08X} error={}",
              handle, command, PassHostError());
    return kSocketFailure;
  }
  // A word that is only read may be a constant of the game's.
  if (word != *argument) *argument = word;
  log::Info(krnl_category(), "NetDll_ioctlsocket: handle={:08X} cmd={:08X}", handle, command);
  return 0;
}
ORVANE_EXPORT(NetDll_ioctlsocket);

u32 NetDll_bind_entry(u32, u32 handle, mapped_sockaddr guest_address, u32 length) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  if (!guest_address) return FailWith(WSAEFAULT);
  const XSocketAddress address = ToHost(*guest_address);
  const std::string text = FormatSockaddr(address);
  if (XFailed(socket->Bind(&address, length))) {
    // The error is kept because it is needed twice, for the log and for the test below.
    const int error = PassHostError();
    log::Warn(krnl_category(), "NetDll_bind failed: handle={:08X} addr={} len={} error={}", handle,
              text, length, error);
    // Hosts may reserve low ports for privileged users, port 1000 for example. The port is stored
    // in network order, hence ntohs in the message.
    if (error == WSAEACCES) {
      log::Error(krnl_category(),
                 "The system does not let this user open port {}, which the game needs for play on "
                 "the network",
                 ntohs(address.port));
    }
    return kSocketFailure;
  }
  log::Info(krnl_category(), "NetDll_bind: handle={:08X} addr={} len={}", handle, text, length);
  return 0;
}
ORVANE_EXPORT(NetDll_bind);

}  // namespace orvane::kernel::xam
