/*
 * Runs XSocket against real host sockets on the loopback address, with a guest kernel supplied by
 * the fixture's base. Tests bind to port 0 and ask the host which port it chose, so they need no
 * fixed one. Output records are often filled with 0xEE first, which makes untouched bytes tell
 * apart from written zeros. The last test ends guest threads that are blocked in a receive and
 * then checks that their socket still works.
 */
#include <compat/thread_control.h>
#include <orvane/platform/clock.h>
#include <orvane/system/xsocket.h>
#include <winsock2.h>

#include <cstring>
#include <string>

#include "system/testing/translated_sample.h"
#include "testing/guest_thread_test.h"

namespace orvane::system {
namespace {

constexpr int32_t kLength = sizeof(XSocketAddress);

// With port and address as guest memory has them.
XSocketAddress AddressOf(uint16_t port, uint32_t address = INADDR_LOOPBACK) {
  // Port and address are swapped to network order, so the loopback address 0x7F000001 lies in
  // memory as 7F 00 00 01. The family is left in host order.
  return {.family = 2, .port = htons(port), .address = htonl(address), .zero = {}};
}

class XSocketTest : public testing::GuestThreadTest {
 protected:
  static object_ref<XSocket> Make(int32_t type, int32_t proto = 0) {
    auto socket = make_object<XSocket>(kernel_state());
    EXPECT_EQ(socket->Initialize(AF_INET, type, proto), X_STATUS_SUCCESS);
    return socket;
  }
  // To a free port, which it tells.
  static uint16_t Bind(XSocket& socket) {
    const XSocketAddress any = AddressOf(0);
    EXPECT_EQ(socket.Bind(&any, kLength), X_STATUS_SUCCESS);
    sockaddr_in local = {};
    int length = sizeof local;
    // bound_port() would still say 0 here, so the host is asked.
    EXPECT_EQ(getsockname(socket.native_socket(), reinterpret_cast<sockaddr*>(&local), &length), 0);
    return ntohs(local.sin_port);
  }
  static void Close(object_ref<XSocket>& socket) {
    // The handle goes first, while the reference still points to the object.
    socket->ReleaseHandle();
    socket.reset();
  }
};

TEST_F(XSocketTest, SendsDatagramsOfTheConsolesProtocol) {
  auto receiver = Make(SOCK_DGRAM, 254);
  auto sender = Make(SOCK_DGRAM, 254);
  const XSocketAddress to = AddressOf(Bind(*receiver));
  EXPECT_EQ(sender->SendTo("datagram", 8, 0, &to, kLength), 8);

  char buffer[16] = {};
  XSocketAddress from;
  std::memset(&from, 0xEE, sizeof from);
  // RecvFrom only writes the length, so starting from 0 still yields 16.
  int32_t from_length = 0;
  EXPECT_EQ(receiver->RecvFrom(buffer, sizeof buffer, 0, &from, &from_length), 8);
  EXPECT_STREQ(buffer, "datagram");
  EXPECT_EQ(from_length, 16);
  EXPECT_EQ(from.family, 2);
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&from);
  // Bytes 4 to 7 are the address and the other eight are zero. The port in bytes 2 and 3 is
  // skipped, since the host picked it for the sender.
  EXPECT_EQ(std::string(bytes + 4, bytes + 16), std::string("\x7F\0\0\x01\0\0\0\0\0\0\0\0", 12));

  // The sender's own record can be used to answer it.
  EXPECT_EQ(receiver->SendTo("back", 4, 0, &from, kLength), 4);
  // The sender never called Bind; its first SendTo gave it the port that this answer reaches.
  EXPECT_EQ(sender->Recv(buffer, sizeof buffer, 0), 4);
  Close(receiver);
  Close(sender);
}

TEST_F(XSocketTest, KnowsItsPort) {
  auto probe = Make(SOCK_STREAM);
  const uint16_t port = Bind(*probe);
  EXPECT_EQ(probe->bound_port(), 0);  // as it was asked for
  // The probe has to let go of the port before the second socket can bind to it.
  Close(probe);

  auto socket = Make(SOCK_STREAM);
  const XSocketAddress address = AddressOf(port);
  EXPECT_EQ(socket->Bind(&address, kLength), X_STATUS_SUCCESS);
  EXPECT_EQ(socket->bound_port(), port);
  Close(socket);
}

TEST_F(XSocketTest, AcceptsConnections) {
  auto listener = Make(SOCK_STREAM);
  const XSocketAddress address = AddressOf(Bind(*listener));
  EXPECT_EQ(listener->Listen(1), X_STATUS_SUCCESS);
  const struct {
    int line;
    int32_t room;
    // A room of 100 is cut to the 16 bytes of a record, 8 gets the first half, and -1 gets
    // nothing.
    int32_t written;
  } cases[] = {{__LINE__, 16, 16}, {__LINE__, 100, 16}, {__LINE__, 8, 8}, {__LINE__, -1, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    auto client = Make(SOCK_STREAM);
    // The host completes the connection from the listener's backlog, so one thread can connect
    // first and accept afterwards.
    EXPECT_EQ(client->Connect(&address, kLength), X_STATUS_SUCCESS);
    uint8_t peer[32];
    std::memset(peer, 0xEE, sizeof peer);
    int32_t length = c.room;
    auto server = listener->Accept(reinterpret_cast<XSocketAddress*>(peer), &length);
    ASSERT_TRUE(server);
    EXPECT_EQ(length, c.written);
    const uint8_t loopback[] = {0x7F, 0, 0, 1};
    if (c.written >= 8) {
      EXPECT_EQ(std::memcmp(peer + 4, loopback, 4), 0);
    }
    // Beyond the reported length the fill must be intact, which shows that Accept wrote no further
    // than the room it was given.
    for (size_t i = static_cast<size_t>(c.written); i < sizeof peer; ++i) {
      ASSERT_EQ(peer[i], 0xEE) << i;
    }

    EXPECT_EQ(table().LookupObject<XSocket>(server->handle()), server);
    EXPECT_EQ(client->Send("text", 4, 0), 4);
    // Ending the client's sending side makes the second Recv below return 0 for end of stream;
    // without it that call would block.
    EXPECT_EQ(client->Shutdown(SD_SEND), 0);
    char buffer[16];
    EXPECT_EQ(server->Recv(buffer, sizeof buffer, 0), 4);
    EXPECT_EQ(server->Recv(buffer, sizeof buffer, 0), 0);
    Close(server);
    Close(client);
  }
  Close(listener);
}

TEST_F(XSocketTest, RefusesRecordsThatAreCutShort) {
  auto socket = Make(SOCK_DGRAM);
  const XSocketAddress address = AddressOf(Bind(*socket));
  auto other = Make(SOCK_DGRAM);
  const auto expect_fault = [](bool has_failed, int line) {
    EXPECT_TRUE(has_failed) << "line " << line;
    EXPECT_EQ(WSAGetLastError(), WSAEFAULT) << "line " << line;
    // Cleared so that the next check cannot pass on an error left by this one.
    WSASetLastError(0);
  };
  // 15 is one byte short of a record.
  expect_fault(other->Bind(&address, 15) == X_STATUS_UNSUCCESSFUL, __LINE__);
  expect_fault(other->Bind(nullptr, 16) == X_STATUS_UNSUCCESSFUL, __LINE__);
  expect_fault(other->Connect(&address, 0) == X_STATUS_UNSUCCESSFUL, __LINE__);
  expect_fault(other->SendTo("x", 1, 0, &address, 8) == -1, __LINE__);
  // No record at all is for sockets that have a peer.
  EXPECT_EQ(other->SendTo("x", 1, 0, nullptr, 16), -1);
  EXPECT_EQ(WSAGetLastError(), WSAENOTCONN);
  // A length above 16 is accepted. Connecting a datagram socket only fixes its peer, after which
  // the send without an address succeeds.
  EXPECT_EQ(other->Connect(&address, 100), X_STATUS_SUCCESS);
  EXPECT_EQ(other->SendTo("x", 1, 0, nullptr, 0), 1);
  Close(socket);
  Close(other);
}

TEST_F(XSocketTest, FailsWithoutAHostSocket) {
  auto socket = make_object<XSocket>(kernel_state());
  // Nothing has been opened yet, and closing that counts as success.
  EXPECT_EQ(socket->Close(), X_STATUS_SUCCESS);
  EXPECT_EQ(socket->Initialize(23, SOCK_STREAM, 0), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(WSAGetLastError(), WSAEAFNOSUPPORT);
  EXPECT_EQ(socket->native_socket(), XSocket::kInvalidSocket);
  // The failed Initialize left the invalid handle in place, so the host itself refuses the call.
  EXPECT_EQ(socket->Listen(1), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(WSAGetLastError(), WSAENOTSOCK);

  EXPECT_EQ(socket->Initialize(AF_INET, SOCK_STREAM, 0), X_STATUS_SUCCESS);
  XSocketAddress peer;
  // Filled so that the comparison with zero proves that the failed Accept cleared the record.
  std::memset(&peer, 0xEE, sizeof peer);
  int32_t length = kLength;
  EXPECT_FALSE(socket->Accept(&peer, &length));  // it does not listen
  EXPECT_EQ(length, 0);
  const XSocketAddress zero = {};
  EXPECT_EQ(std::memcmp(&peer, &zero, sizeof peer), 0);
  EXPECT_EQ(socket->Close(), X_STATUS_SUCCESS);
  EXPECT_EQ(socket->Close(), X_STATUS_SUCCESS);
  EXPECT_EQ(socket->Recv(&peer, 1, 0), -1);
  EXPECT_EQ(WSAGetLastError(), WSAENOTSOCK);
  Close(socket);
}

TEST_F(XSocketTest, TakesOptions) {
  auto socket = Make(SOCK_DGRAM);
  const uint32_t off = 0;
  const struct {
    int line;
    int32_t level;
    int32_t option;
    X_STATUS status;
  } cases[] = {
      {__LINE__, 0xFFFF, 0x5801, X_STATUS_SUCCESS},
      {__LINE__, 0xFFFF, 0x5802, X_STATUS_SUCCESS},
      {__LINE__, 0xFFFF, 0x5803, X_STATUS_UNSUCCESSFUL},
      {__LINE__, 6, 0x5801, X_STATUS_UNSUCCESSFUL},
      {__LINE__, 0xFFFF, 0x20, X_STATUS_SUCCESS},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(socket->SetOption(c.level, c.option, &off, sizeof off), c.status)
        << "line " << c.line;
  }
  Bind(*socket);
  // The host only looks for a value other than zero, so the guest's byte order still turns
  // non-blocking mode on. The empty socket then fails at once where it would otherwise wait.
  uint32_t non_blocking = 0x01000000;  // as the guest writes it
  EXPECT_EQ(socket->IOControl(FIONBIO, &non_blocking), X_STATUS_SUCCESS);
  char byte;
  EXPECT_EQ(socket->Recv(&byte, 1, 0), -1);
  EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
  Close(socket);
}

// Global because the thread function below captures nothing.
object_ref<XSocket> silent;

TEST_F(XSocketTest, ThreadsThatReceiveEndWithTheTitle) {
  silent = Make(SOCK_DGRAM);
  const XSocketAddress address = AddressOf(Bind(*silent));
  static std::atomic<bool> has_returned;
  // Being static, the flag would keep its value if the test ran again in the same process.
  has_returned = false;
  const auto receive = [](PPCContext&, uint8_t*) {
    char buffer[16];
    XSocketAddress from;
    silent->RecvFrom(buffer, sizeof buffer, 0, &from, nullptr);
    has_returned = true;
  };
  object_ref<XThread> threads[] = {Start(receive), Start(receive), Start(receive)};
  EXPECT_FALSE(HasEnded(*threads[0], 0));
  const uint64_t start = Clock::QueryHostUptimeMillis();
  kernel_state()->TerminateTitle();
  // Nothing is ever sent to the socket, so the threads cannot leave the receive by themselves;
  // ending the title has to stop them within ten seconds.
  EXPECT_LT(Clock::QueryHostUptimeMillis() - start, 10'000u) << "it gave up";
  for (auto& thread : threads) {
    EXPECT_TRUE(HasEnded(*thread, 0));
    // Qualified because the fixture's Close for sockets hides the one for threads.
    GuestThreadTest::Close(thread);
  }
  // The threads ended inside RecvFrom and never reached the line after it.
  EXPECT_FALSE(has_returned);

  char buffer[16];
  // The socket sends to itself. That Recv gets the text shows that no receive left over from the
  // ended threads took it.
  EXPECT_EQ(silent->SendTo("text", 4, 0, &address, kLength), 4);
  EXPECT_EQ(silent->Recv(buffer, sizeof buffer, 0), 4);
  Close(silent);
}

}  // namespace
}  // namespace orvane::system
