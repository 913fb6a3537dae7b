// A socket of the host that behaves as WinSock's do. The host's own never blocks: calls that have
// to wait do it in the dispatcher and try again. Any thread may call any function.
//
// Numbers that callers pass are WinSock's. Functions return one of its error codes, 0 for success.
#pragma once

#include <poll.h>
#include <winerror.h>

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "descriptor_wait.h"
#include "kernel/sync/waitable.h"
#include "socket_error.h"

namespace compat {

// Both in network order.
struct Endpoint {
  uint32_t address = 0;
  uint16_t port = 0;
};

class Socket final : public KernelObject {
 public:
  static int Create(int family, int type, int protocol, std::shared_ptr<Socket>* out);
  ~Socket() override;
  // Frees the port and ends calls that wait.
  void OnHandlesClosed() override;

  int Bind(Endpoint local);
  int Listen(int backlog);
  int Accept(std::shared_ptr<Socket>* accepted, Endpoint* peer);
  int Connect(Endpoint peer);
  int Shutdown(int how);
  int GetLocal(Endpoint* local);
  int GetPeer(Endpoint* peer);

  // Either may have moved bytes when it fails.
  int Receive(std::span<std::byte> buffer, int flags, size_t* received, Endpoint* from);
  int Send(std::span<const std::byte> data, int flags, size_t* sent, const Endpoint* to);

  int SetOption(int level, int option, std::span<const std::byte> value);
  int GetError(int* error);
  void SetBlocking(bool is_blocking) { is_blocking_ = is_blocking; }
  int CountPending(uint32_t* size);

  enum Readiness : unsigned { kReadable = 1, kWritable = 2, kExceptional = 4 };
  bool is_closed() const { return is_closed_; }
  // What to ask the host for, and what its answer means.
  pollfd Watch(unsigned asked);
  unsigned ReadinessOf(unsigned asked, short host_events);

 private:
  enum class Connection { kNone, kListening, kPending, kMade, kFailed };

  Socket(int descriptor, bool is_stream) : descriptor_(descriptor), is_stream_(is_stream) {}

  int BindToDevice(const std::string& device, Endpoint local);
  // For a socket whose device was removed and made again, as tunnels are.
  bool FollowDevice();
  Connection UpdateConnection();
  int HostOption(int level, int option, int value);
  // The error as WinSock has it. A lost connection was reset, whatever the host calls it, and later
  // calls must find it so.
  int NoteLoss(int host_error);

  // Makes the host's call, which returns -1 with errno, until it need not wait any more. A timeout
  // of 0 is none.
  template <typename Call>
  int Complete(short events, uint32_t timeout, Call call) {
    uint64_t deadline = kNever;
    for (bool has_waited = false;; has_waited = true) {
      if (call() >= 0) return 0;
      const int error = errno;
      if (is_closed_) return WSAEINTR;
      // A peer that takes no more datagrams counts as one that went away.
      if (error == ECONNREFUSED && !is_stream_) return WSAECONNRESET;
      if (error != EAGAIN) return NoteLoss(error);
      if (!is_blocking_) return WSAEWOULDBLOCK;
      if (!has_waited) deadline = timeout == 0 ? kNever : DeadlineAfter(timeout);
      if (MonotonicNow() >= deadline) return WSAETIMEDOUT;
      const pollfd descriptor = {.fd = descriptor_, .events = events, .revents = 0};
      WaitForDescriptors({&descriptor, 1}, deadline);
    }
  }

  const int descriptor_;
  const bool is_stream_;
  std::atomic<bool> is_closed_{false};
  std::atomic<bool> is_blocking_{true};
  std::atomic<bool> has_port_{false};
  std::atomic<bool> is_receiving_shut_{false};
  std::atomic<bool> is_sending_shut_{false};
  std::atomic<uint32_t> receive_timeout_{0};  // milliseconds
  std::atomic<uint32_t> send_timeout_{0};
  // The address that the program bound a datagram socket to, when the host knows of none.
  std::atomic<uint32_t> local_address_{0};

  std::mutex connection_lock_;
  Connection connection_ = Connection::kNone;
  // Why it failed or was lost. The host says so only once.
  std::atomic<int> connection_error_{0};
};

// Waits until one of the sockets is as asked. None is at the deadline.
struct Selection {
  std::shared_ptr<Socket> socket;
  unsigned asked = 0;
  unsigned ready = 0;
};
int Select(std::span<Selection> selections, uint64_t deadline);

}  // namespace compat
