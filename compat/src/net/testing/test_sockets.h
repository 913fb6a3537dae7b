// Sockets of the loopback device, for tests.
#pragma once

#include <gtest/gtest.h>
#include <handleapi.h>
#include <processthreadsapi.h>
#include <synchapi.h>
#include <winsock2.h>

#include <atomic>
#include <functional>
#include <string>
#include <utility>

namespace compat {

// Takes port and address in the host's byte order and swaps them here, so that callers can pass
// INADDR_LOOPBACK as it is.
inline sockaddr_in Address(USHORT port, ULONG address = INADDR_LOOPBACK) {
  return {
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(address)}, .sin_zero = {}};
}
inline const sockaddr* Generic(const sockaddr_in& address) {
  return reinterpret_cast<const sockaddr*>(&address);
}
inline sockaddr* Generic(sockaddr_in& address) {
  return reinterpret_cast<sockaddr*>(&address);
}

class TestSocket {
 public:
  explicit TestSocket(int type) : TestSocket(socket(AF_INET, type, 0), "socket") {}
  // Takes over the socket, which gets closed with this object. The source names the call that made
  // it, for the failure message.
  TestSocket(SOCKET taken, const char* source) : socket_(taken) {
    EXPECT_NE(taken, INVALID_SOCKET) << source << " failed with " << WSAGetLastError();
  }
  // The other one is left with INVALID_SOCKET, so the handle is closed only once.
  TestSocket(TestSocket&& other) noexcept : socket_(std::exchange(other.socket_, INVALID_SOCKET)) {}
  ~TestSocket() { Close(); }

  operator SOCKET() const { return socket_; }  // NOLINT
  void Close() {
    if (socket_ != INVALID_SOCKET) closesocket(socket_);
    socket_ = INVALID_SOCKET;
  }

  // To a port of the system's choice.
  TestSocket& Bind(ULONG address = INADDR_LOOPBACK) {
    // Port 0 asks for a free port. Local() tells which one it became.
    const sockaddr_in local = Address(0, address);
    EXPECT_EQ(bind(socket_, Generic(local), sizeof local), 0) << WSAGetLastError();
    return *this;
  }
  sockaddr_in Local() const {
    sockaddr_in local = {};
    int length = sizeof local;
    EXPECT_EQ(getsockname(socket_, Generic(local), &length), 0) << WSAGetLastError();
    EXPECT_EQ(length, 16);
    return local;
  }
  void SetBlocking(bool is_blocking) {
    // FIONBIO wants nonzero for non-blocking, hence the negation.
    ULONG value = !is_blocking;
    EXPECT_EQ(ioctlsocket(socket_, FIONBIO, &value), 0);
  }
  void SetOption(int option, int value) {
    EXPECT_EQ(
        setsockopt(socket_, SOL_SOCKET, option, reinterpret_cast<char*>(&value), sizeof value), 0)
        << WSAGetLastError();
  }

  int ConnectTo(const TestSocket& other) const {
    const sockaddr_in peer = other.Local();
    return connect(socket_, Generic(peer), sizeof peer);
  }
  int SendTo(const sockaddr_in& peer, const std::string& text) const {
    return sendto(socket_, text.data(), static_cast<int>(text.size()), 0, Generic(peer),
                  sizeof peer);
  }
  // Waits a moment for it. Or the error code.
  std::string Receive(sockaddr_in* from = nullptr, int room = 100) {
    // The timeout keeps a test from hanging when nothing comes. Room may be at most 100, the size
    // of the buffer.
    SetOption(SO_RCVTIMEO, 2000);
    char buffer[100] = {};
    int length = sizeof *from;
    const int size = recvfrom(socket_, buffer, room, 0, from ? Generic(*from) : nullptr, &length);
    // An error comes back as its number in text. An empty string stands for the end of a stream as
    // well as for an empty datagram.
    return size < 0 ? std::to_string(WSAGetLastError())
                    : std::string(buffer, static_cast<size_t>(size));
  }

 private:
  SOCKET socket_;
};

inline TestSocket Listener() {
  TestSocket listener(SOCK_STREAM);
  listener.Bind();
  EXPECT_EQ(listen(listener, 5), 0);
  return listener;
}

// Both ends of a connection.
struct Connection {
  static TestSocket ConnectedTo(const TestSocket& listener) {
    TestSocket client(SOCK_STREAM);
    // This succeeds before anybody accepts, because the host completes connections in the
    // listener's backlog. So one thread can make both ends.
    EXPECT_EQ(client.ConnectTo(listener), 0) << WSAGetLastError();
    return client;
  }

  // Members are initialized in the order of their declaration, and each of these needs the one
  // before: listen, connect, then accept.
  TestSocket listener = Listener();
  TestSocket client = ConnectedTo(listener);
  TestSocket server{accept(listener, nullptr, nullptr), "accept"};
};

// A thread that calls something which blocks.
class BlockedThread {
 public:
  explicit BlockedThread(std::function<int()> function) : function_(std::move(function)) {
    thread_ = CreateThread(nullptr, 0, Run, this, 0, nullptr);
    // Returns once Run has stored true, so the thread is known to be running.
    has_begun_.wait(false);
    // From here on nobody can suspend it before it waits.
    EXPECT_EQ(SuspendThread(thread_), 0u);
    // Both calls return the suspend count from before: 0 for a running thread, then 1 for the
    // suspended one.
    EXPECT_EQ(ResumeThread(thread_), 1u);
    EXPECT_FALSE(HasEnded(0));
  }
  ~BlockedThread() {
    // Run uses this object and whatever the function refers to, so the thread has to end before
    // they go.
    EXPECT_TRUE(HasEnded());
    CloseHandle(thread_);
  }

  HANDLE handle() const { return thread_; }
  bool HasEnded(DWORD milliseconds = 10'000) const {
    return WaitForSingleObject(thread_, milliseconds) == WAIT_OBJECT_0;
  }
  // 0, or the call's error.
  DWORD Result() const {
    DWORD code = 0;
    EXPECT_TRUE(HasEnded());
    GetExitCodeThread(thread_, &code);
    return code;
  }

 private:
  static DWORD Run(LPVOID self) {
    auto& thread = *static_cast<BlockedThread*>(self);
    thread.has_begun_ = true;
    thread.has_begun_.notify_one();
    // The last error belongs to the thread, so it has to be read here and travels out as the exit
    // code.
    return thread.function_() >= 0 ? 0 : static_cast<DWORD>(WSAGetLastError());
  }

  std::function<int()> function_;
  std::atomic<bool> has_begun_{false};
  // The thread may run before CreateThread's result is stored here, so Run must not use it.
  HANDLE thread_;
};

}  // namespace compat
