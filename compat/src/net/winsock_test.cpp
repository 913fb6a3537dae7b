/*
 * Tests the WinSock functions from the caller's side, with real sockets on the loopback device.
 * The tests build on TestSocket, Connection and BlockedThread, and cover moving data, protected
 * memory, error codes, resets, sharing of ports and version numbers. Ports are chosen by the
 * system and read back with Local(), so no test depends on a fixed one being free.
 * TestSocket::Receive gives errors as text, which is why some expectations compare with a number
 * turned into a string.
 */
#include <errhandlingapi.h>
#include <memoryapi.h>

#include <cstring>

#include "net/testing/test_sockets.h"

namespace compat {
namespace {

TEST(WinSock, MovesBytesBothWays) {
  Connection connection;
  EXPECT_EQ(send(connection.client, "to the server", 13, 0), 13);
  EXPECT_EQ(connection.server.Receive(), "to the server");
  EXPECT_EQ(send(connection.server, "back", 4, 0), 4);
  EXPECT_EQ(connection.client.Receive(), "back");

  const sockaddr_in expected = connection.client.Local();
  sockaddr_in peer = {};
  int length = sizeof peer;
  EXPECT_EQ(getpeername(connection.server, Generic(peer), &length), 0);
  // The server has to see the client under the client's own address. Comparing the bytes covers
  // family, port, address and padding at once.
  EXPECT_EQ(std::memcmp(&peer, &expected, sizeof peer), 0);

  connection.client.Close();
  EXPECT_EQ(connection.server.Receive(), "");  // an orderly end
}

TEST(WinSock, MovesMoreThanFitsAtOnce) {
  Connection connection;
  // Far more than the 65,536 bytes that Send and Receive move in one round: it takes at least 306
  // of them.
  std::string sent(20'000'000, '\0');
  for (size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<char>(i * i >> 8);
  std::string received(sent.size(), '\0');
  {
    // Sending needs its own thread, because it blocks until the other end has made room. A single
    // thread would wait for itself. BlockedThread also checks that the send is still waiting
    // before the first byte is read.
    BlockedThread sender([&] {
      const int size = static_cast<int>(sent.size());
      return send(connection.client, sent.data(), size, 0) == size ? 0 : SOCKET_ERROR;
    });
    const int size = static_cast<int>(received.size());
    // MSG_WAITALL keeps Receive looping until the whole size has come. Without it the call would
    // return after the first piece.
    EXPECT_EQ(recv(connection.server, received.data(), size, MSG_WAITALL), size);
    EXPECT_EQ(sender.Result(), 0u);
  }
  // A plain comparison, so that a failure does not print both strings.
  EXPECT_TRUE(sent == received);
}

TEST(WinSock, KeepsDatagramsApart) {
  // The sender is not bound. Its first send gives it a port, which Local() can tell further down.
  TestSocket receiver(SOCK_DGRAM), sender(SOCK_DGRAM);
  receiver.Bind();
  const sockaddr_in address = receiver.Local();
  EXPECT_EQ(sender.SendTo(address, "one"), 3);
  // An empty datagram is a message of its own and has to arrive as one, between its neighbours.
  EXPECT_EQ(sender.SendTo(address, ""), 0);
  EXPECT_EQ(sender.SendTo(address, "three"), 5);
  EXPECT_EQ(sender.SendTo(address, "four"), 4);
  ULONG pending = 0;
  EXPECT_EQ(ioctlsocket(receiver, FIONREAD, &pending), 0);
  // Only the first datagram counts, not the 12 bytes of all four.
  EXPECT_EQ(pending, 3u);

  sockaddr_in from = {};
  EXPECT_EQ(receiver.Receive(&from), "one");
  EXPECT_EQ(from.sin_family, AF_INET);
  EXPECT_EQ(from.sin_port, sender.Local().sin_port);
  EXPECT_EQ(from.sin_addr.s_addr, htonl(INADDR_LOOPBACK));
  EXPECT_EQ(receiver.Receive(), "");
  // Room for 2 of the 5 bytes of "three", so the call reports that the message was too long.
  EXPECT_EQ(receiver.Receive(nullptr, 2), std::to_string(WSAEMSGSIZE));
  EXPECT_EQ(receiver.Receive(), "four");  // the rest of the longer one is lost
}

// As the game has it: the memory's owner opens it when it is touched.
TEST(WinSock, TakesWatchedMemory) {
  constexpr size_t kPage = 4096;
  // Static, because the handler is a lambda without captures and could not reach locals.
  static char* memory;
  static int faults;
  // Set anew here, as a static keeps its count when the test is repeated in one process.
  faults = 0;
  memory = static_cast<char*>(
      VirtualAlloc(nullptr, 2 * kPage, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE));
  // Counts the fault, opens both pages and has the faulting instruction run again, which then
  // succeeds.
  const PVOID handler = AddVectoredExceptionHandler(1, [](EXCEPTION_POINTERS*) -> LONG {
    DWORD old;
    ++faults;
    VirtualProtect(memory, 2 * kPage, PAGE_READWRITE, &old);
    return EXCEPTION_CONTINUE_EXECUTION;
  });
  const auto protect_second_page = [](DWORD protect) {
    DWORD old;
    ASSERT_TRUE(VirtualProtect(memory + kPage, kPage, protect, &old));
  };

  TestSocket receiver(SOCK_DGRAM);
  receiver.Bind();
  EXPECT_EQ(receiver.SendTo(receiver.Local(), "datagram"), 8);
  protect_second_page(PAGE_READONLY);
  // The buffer begins 4 bytes before the second page, so "datagram" is split: 4 bytes go to the
  // open page and 4 to the protected one.
  EXPECT_EQ(recv(receiver, memory + kPage - 4, 100, 0), 8);
  EXPECT_EQ(std::memcmp(memory + kPage - 4, "datagram", 8), 0);
  // One fault for the whole copy, since the handler opened the page at the first touch.
  EXPECT_EQ(faults, 1);

  // Sending only reads the memory, and a read-only page would not fault.
  protect_second_page(PAGE_NOACCESS);
  const sockaddr_in self = receiver.Local();
  EXPECT_EQ(sendto(receiver, memory + kPage - 4, 8, 0, Generic(self), sizeof self), 8);
  EXPECT_EQ(receiver.Receive(), "datagram");
  EXPECT_EQ(faults, 2);

  // The handler uses the memory, so it goes first.
  RemoveVectoredExceptionHandler(handler);
  VirtualFree(memory, 0, MEM_RELEASE);
}

TEST(WinSock, SaysWhatWentWrong) {
  const TestSocket listener = Listener();
  const sockaddr_in taken = listener.Local();
  // The socket is closed when the lambda returns. Its port is then without a listener, and
  // connecting to it is refused.
  const sockaddr_in free = [] { return TestSocket(SOCK_STREAM).Bind().Local(); }();
  const sockaddr_in foreign = Address(0, 0xC6336401);  // 198.51.100.1, which nobody has
  const sockaddr_in nowhere = Address(ntohs(taken.sin_port), INADDR_ANY);
  const sockaddr_in other_family = {
      .sin_family = 23, .sin_port = 0, .sin_addr = {}, .sin_zero = {}};
  Connection connection;
  // Each end shuts one direction of its own, so that the send and the receive below fail with
  // WSAESHUTDOWN.
  ASSERT_EQ(shutdown(connection.client, SD_SEND), 0);
  ASSERT_EQ(shutdown(connection.server, SD_RECEIVE), 0);
  TestSocket datagrams(SOCK_DGRAM), bound(SOCK_DGRAM);
  bound.Bind();
  // Otherwise receiving from this socket, to which nobody sends, would wait instead of failing.
  bound.SetBlocking(false);
  TestSocket stream(SOCK_STREAM);
  const HANDLE event = CreateEventA(nullptr, TRUE, FALSE, nullptr);
  // A valid handle of the wrong kind. closesocket has to refuse it and leave it open.
  const auto not_a_socket = reinterpret_cast<SOCKET>(event);
  // Large enough for both oversized sends. 66,000 bytes exceed the 65,536 of Send's own buffer and
  // are refused there. 65,510 bytes fit into it, but exceed the 65,507 that a UDP datagram can
  // carry over IPv4, so the host refuses them.
  static char buffer[70'000];
  // One byte less than an address takes, so calls that would write one fail with WSAEFAULT.
  int length = 15;
  sockaddr_in address;
  ULONG value = 0;

  // The calls run while this list is being initialized. Braces guarantee the order from left to
  // right, so the last error is cleared, the call made and its error read before the next case
  // starts. Cases share sockets, so their order matters.
  const struct {
    int line;
    int64_t result;
    int error;
    int expected;
  } cases[] = {
#define CASE(call, wanted) \
  {__LINE__, (WSASetLastError(0), static_cast<int64_t>(call)), WSAGetLastError(), wanted}
      CASE(socket(23, SOCK_STREAM, 0), WSAEAFNOSUPPORT),
      CASE(socket(AF_INET, 3, 0), WSAESOCKTNOSUPPORT),
      CASE(socket(AF_INET, SOCK_STREAM, IPPROTO_UDP), WSAEPROTONOSUPPORT),
      CASE(closesocket(not_a_socket), WSAENOTSOCK),
      CASE(closesocket(INVALID_SOCKET), WSAENOTSOCK),
      CASE(recv(not_a_socket, buffer, 1, 0), WSAENOTSOCK),
      CASE(bind(stream, Generic(taken), 15), WSAEFAULT),
      CASE(bind(stream, nullptr, 16), WSAEFAULT),
      CASE(bind(stream, Generic(other_family), 16), WSAEAFNOSUPPORT),
      CASE(bind(stream, Generic(taken), 16), WSAEADDRINUSE),
      CASE(bind(stream, Generic(foreign), 16), WSAEADDRNOTAVAIL),
      CASE(bind(datagrams, Generic(foreign), 16), WSAEADDRNOTAVAIL),
      CASE(connect(stream, Generic(free), 16), WSAECONNREFUSED),
      CASE(connect(stream, Generic(nowhere), 16), WSAEADDRNOTAVAIL),
      CASE(connect(connection.client, Generic(taken), 16), WSAEISCONN),
      CASE(accept(stream, nullptr, nullptr), WSAEINVAL),
      CASE(accept(listener, Generic(address), &length), WSAEFAULT),
      CASE(send(stream, buffer, 1, 0), WSAENOTCONN),
      CASE(recv(stream, buffer, 1, 0), WSAENOTCONN),
      CASE(shutdown(stream, SD_BOTH), WSAENOTCONN),
      CASE(shutdown(connection.client, 3), WSAEINVAL),
      CASE(getpeername(stream, Generic(address), &length), WSAEFAULT),
      CASE(send(connection.client, buffer, 1, 0), WSAESHUTDOWN),
      CASE(recv(connection.server, buffer, 1, 0), WSAESHUTDOWN),
      CASE(recv(connection.client, buffer, -1, 0), WSAEFAULT),
      CASE(recv(connection.client, nullptr, 1, 0), WSAEFAULT),
      CASE(recv(connection.client, buffer, 1, 0x4000), WSAEOPNOTSUPP),
      CASE(recv(datagrams, buffer, 1, 0), WSAEINVAL),  // not bound, so nothing could come
      CASE(send(datagrams, buffer, 1, 0), WSAENOTCONN),
      CASE(datagrams.SendTo(Address(9, 0x7FFFFFFF), "x"), WSAEACCES),
      CASE(datagrams.SendTo(nowhere, "x"), WSAEADDRNOTAVAIL),
      CASE(sendto(datagrams, buffer, 66'000, 0, Generic(taken), 16), WSAEMSGSIZE),
      CASE(sendto(datagrams, buffer, 65'510, 0, Generic(taken), 16), WSAEMSGSIZE),
      CASE(recv(bound, buffer, 1, 0), WSAEWOULDBLOCK),
      CASE(setsockopt(stream, SOL_SOCKET, 0x7777, buffer, 4), WSAENOPROTOOPT),
      CASE(setsockopt(stream, SOL_SOCKET, SO_KEEPALIVE, buffer, 0), WSAEFAULT),
      CASE(getsockopt(stream, SOL_SOCKET, SO_KEEPALIVE, buffer, &length), WSAENOPROTOOPT),
      CASE(ioctlsocket(stream, 0x1234, &value), WSAEOPNOTSUPP),
#undef CASE
  };
  for (const auto& c : cases) {
    // The signed cast makes -1 of INVALID_SOCKET as well as of SOCKET_ERROR.
    EXPECT_EQ(c.result, -1) << "line " << c.line;
    EXPECT_EQ(c.error, c.expected) << "line " << c.line;
  }
  CloseHandle(event);
}

TEST(WinSock, TellsAResetFromAnEndHoweverItIsAsked) {
  enum Asked { kReceive, kSend, kState };
  // Asks for the connection's state in one of three ways. 0 means that nothing is wrong.
  const auto error_of = [](TestSocket& socket, Asked asked) {
    // The leading zero turns an empty string into 0 and leaves an error such as 10054 as it is.
    // Data that is not a number would make stoi throw.
    if (asked == kReceive) return std::stoi("0" + socket.Receive());
    if (asked == kSend) return send(socket, "x", 1, 0) == 1 ? 0 : WSAGetLastError();
    int error = 0, length = sizeof error;
    getsockopt(socket, SOL_SOCKET, SO_ERROR, reinterpret_cast<char*>(&error), &length);
    return error;
  };
  // The host may take a moment to hear of it.
  const auto expect_reset = [&](TestSocket& socket, Asked first) {
    // Tries up to 1000 times with 10 milliseconds in between, and stops at the first error.
    for (int i = 0; i < 1000 && error_of(socket, first) == 0; ++i) Sleep(10);
    // The host reports a reset once, but every later question has to get the same answer. NoteLoss
    // keeps it for them.
    for (const Asked asked : {first, kReceive, kSend, kState, kReceive}) {
      EXPECT_EQ(error_of(socket, asked), WSAECONNRESET) << asked << " after " << first;
    }
  };
  for (const Asked first : {kReceive, kSend, kState}) {
    Connection connection;
    // Lingering for no time makes closing drop the connection, so the server sees a reset instead
    // of an end.
    const linger at_once = {.l_onoff = 1, .l_linger = 0};
    EXPECT_EQ(setsockopt(connection.client, SOL_SOCKET, SO_LINGER,
                         reinterpret_cast<const char*>(&at_once), sizeof at_once),
              0);
    connection.client.Close();
    expect_reset(connection.server, first);
  }

  for (const Asked first : {kSend, kState}) {
    Connection connection;
    connection.client.Close();
    // Sending comes last. The host still accepts that byte, but the closed peer answers it with a
    // reset.
    for (const Asked asked : {kReceive, kState, kReceive, kSend}) {
      EXPECT_EQ(error_of(connection.server, asked), 0) << asked;
    }
    expect_reset(connection.server, first);  // as nobody took that
  }
}

TEST(WinSock, AListenersPortIsFreeAtOnce) {
  sockaddr_in address;
  {
    Connection connection;
    address = connection.listener.Local();
    // The server's end has to close first, as the end that does so is the one that lingers.
    connection.server.Close();  // this end of the connection lingers on the port
    EXPECT_EQ(connection.client.Receive(), "");
  }
  // The option to reuse the address is not set here: bind has to succeed without the program
  // asking for it.
  const TestSocket next(SOCK_STREAM);
  EXPECT_EQ(bind(next, Generic(address), sizeof address), 0) << WSAGetLastError();
  EXPECT_EQ(listen(next, 1), 0);
}

TEST(WinSock, StreamsShareAPortOnlyWhenTheyAskForIt) {
  // Both sockets are only bound and never listen, so this is about bind alone.
  for (const bool reuses : {false, true}) {
    TestSocket first(SOCK_STREAM), second(SOCK_STREAM);
    first.SetOption(SO_REUSEADDR, reuses);
    second.SetOption(SO_REUSEADDR, reuses);
    const sockaddr_in taken = first.Bind().Local();
    const int error = bind(second, Generic(taken), sizeof taken) ? WSAGetLastError() : 0;
    EXPECT_EQ(error, reuses ? 0 : WSAEADDRINUSE);
  }
}

TEST(WinSock, TellsItsVersion) {
  // The line tells which case failed. The low byte of a version is the major number, so 0x0100
  // means 0.1 and is refused.
  const struct {
    int line;
    WORD wanted;
    int result;
    WORD version;
  } cases[] = {
      {__LINE__, 0x0202, 0, 0x0202}, {__LINE__, 0x0101, 0, 0x0101},
      {__LINE__, 0x0002, 0, 0x0002}, {__LINE__, 0x0102, 0, 0x0102},
      {__LINE__, 0x0003, 0, 0x0202}, {__LINE__, 0x0100, WSAVERNOTSUPPORTED, 0},
  };
  for (const auto& c : cases) {
    WSADATA data;
    EXPECT_EQ(WSAStartup(c.wanted, &data), c.result) << "line " << c.line;
    if (c.result == 0) {
      EXPECT_EQ(data.wVersion, c.version) << "line " << c.line;
    }
    // The newest version is filled in even when the wanted one is refused.
    EXPECT_EQ(data.wHighVersion, 0x0202) << "line " << c.line;
  }
  EXPECT_EQ(WSACleanup(), 0);
}

}  // namespace
}  // namespace compat
