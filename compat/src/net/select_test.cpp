/*
 * Runs select on real sockets and checks which ones remain in the sets, whether it waits and what
 * it refuses. The return value counts a socket once for each set it remains in, so one socket can
 * account for 2. Sets are filled anew for each successful call, because select strikes out
 * whatever is not ready.
 */
#include <initializer_list>

#include "net/testing/test_sockets.h"

namespace compat {
namespace {

fd_set SetOf(std::initializer_list<SOCKET> sockets) {
  fd_set set;
  FD_ZERO(&set);
  for (const SOCKET socket : sockets) FD_SET(socket, &set);
  return set;
}

constexpr timeval kNow = {0, 0};
// An upper limit: news ends the wait sooner, and missing news fails the test instead of hanging
// it.
constexpr timeval kSoon = {5, 0};

int ErrorOf(SOCKET socket) {
  // Not 0, so that a value never written does not pass for success.
  int error = -1, length = sizeof error;
  EXPECT_EQ(getsockopt(socket, SOL_SOCKET, SO_ERROR, reinterpret_cast<char*>(&error), &length), 0);
  return error;
}

TEST(Select, LeavesTheReadyOnes) {
  Connection connection;
  TestSocket first(SOCK_DGRAM), second(SOCK_DGRAM), unconnected(SOCK_STREAM);
  first.Bind();
  second.Bind();
  const auto everything = [&] {
    return SetOf(
        {connection.listener, connection.client, connection.server, first, second, unconnected});
  };
  fd_set readable = everything(), writable = everything(), exceptional = everything();
  // The four are both ends of the connection and the two bound datagram sockets, all writable. The
  // listener and the unconnected stream are ready for nothing.
  EXPECT_EQ(select(0, &readable, &writable, &exceptional, &kNow), 4);
  EXPECT_EQ(readable.fd_count, 0u);
  EXPECT_EQ(exceptional.fd_count, 0u);
  for (const SOCKET socket :
       {SOCKET{connection.client}, SOCKET{connection.server}, SOCKET{first}, SOCKET{second}}) {
    EXPECT_TRUE(FD_ISSET(socket, &writable));
  }

  EXPECT_EQ(send(connection.client, "x", 1, 0), 1);
  EXPECT_EQ(first.SendTo(second.Local(), "x"), 1);
  const TestSocket further = Connection::ConnectedTo(connection.listener);
  readable = everything();
  EXPECT_EQ(select(0, &readable, nullptr, nullptr, &kSoon), 3);
  // Those left keep their order: they were first, third and fifth.
  EXPECT_EQ(readable.fd_array[0], connection.listener);
  EXPECT_EQ(readable.fd_array[1], connection.server);
  EXPECT_EQ(readable.fd_array[2], second);
}

TEST(Select, WaitsForNews) {
  TestSocket socket(SOCK_DGRAM);
  socket.Bind();
  BlockedThread thread([&] {
    fd_set readable = SetOf({socket});
    // Without a timeout only the datagram can end this call.
    return select(0, &readable, nullptr, nullptr, nullptr) == 1 ? 0 : SOCKET_ERROR;
  });
  EXPECT_EQ(socket.SendTo(socket.Local(), "x"), 1);
  EXPECT_EQ(thread.Result(), 0u);
}

TEST(Select, TellsWhenAConnectionIsMade) {
  const TestSocket listener = Listener();
  TestSocket socket(SOCK_STREAM);
  socket.SetBlocking(false);
  EXPECT_EQ(socket.ConnectTo(listener), SOCKET_ERROR);
  EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
  fd_set writable = SetOf({socket}), exceptional = writable;
  // A failed attempt would remain in both sets and give 2.
  EXPECT_EQ(select(0, nullptr, &writable, &exceptional, &kSoon), 1);
  EXPECT_EQ(writable.fd_count, 1u);
  EXPECT_EQ(ErrorOf(socket), 0);
  EXPECT_EQ(socket.ConnectTo(listener), SOCKET_ERROR);
  EXPECT_EQ(WSAGetLastError(), WSAEISCONN);
}

TEST(Select, TellsWhenAConnectionFails) {
  TestSocket listener = Listener();
  const sockaddr_in address = listener.Local();
  // Now nobody listens at this address, so connecting is refused.
  listener.Close();
  TestSocket socket(SOCK_STREAM);
  socket.SetBlocking(false);
  EXPECT_EQ(connect(socket, Generic(address), sizeof address), SOCKET_ERROR);
  EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
  for (int time = 0; time < 2; ++time) {  // and does not forget it
    fd_set readable = SetOf({socket}), writable = readable, exceptional = readable;
    // Writable and exceptional, for the same socket.
    EXPECT_EQ(select(0, &readable, &writable, &exceptional, &kSoon), 2);
    EXPECT_EQ(readable.fd_count, 0u);
    EXPECT_EQ(ErrorOf(socket), WSAECONNREFUSED);
  }

  // The next attempt is a new one.
  const TestSocket next(SOCK_STREAM);
  // Listens where nobody did before, so that the same socket can now reach the address that
  // refused it.
  ASSERT_EQ(bind(next, Generic(address), sizeof address), 0) << WSAGetLastError();
  ASSERT_EQ(listen(next, 1), 0);
  socket.SetBlocking(true);
  EXPECT_EQ(connect(socket, Generic(address), sizeof address), 0) << WSAGetLastError();
  EXPECT_EQ(ErrorOf(socket), 0);
}

TEST(Select, RefusesWhatItCannotWaitFor) {
  TestSocket socket(SOCK_DGRAM), gone(SOCK_DGRAM);
  fd_set nothing = SetOf({}), open = SetOf({socket}), closed = SetOf({socket, gone});
  // The set was filled before this and holds the handle that is now closed.
  gone.Close();
  const timeval negative = {-1, 0};
  // One closed socket fails the whole call, although the other in its set is open.
  const struct {
    int line;
    fd_set* set;
    const timeval* timeout;
    int error;
  } cases[] = {
      {__LINE__, &nothing, &kNow, WSAEINVAL},
      {__LINE__, &closed, &kNow, WSAENOTSOCK},
      {__LINE__, &open, &negative, WSAEINVAL},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(select(0, c.set, nullptr, nullptr, c.timeout), SOCKET_ERROR) << "line " << c.line;
    EXPECT_EQ(WSAGetLastError(), c.error) << "line " << c.line;
  }
}

}  // namespace
}  // namespace compat
