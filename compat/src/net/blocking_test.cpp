// Threads that wait in socket calls can be woken, paused and ended.
#include <cstdlib>
#include <optional>
#include <vector>

#include "kernel/sync/futex.h"
#include "net/testing/test_sockets.h"
#include "testing/long_tests.h"
#include "testing/second_host.h"

namespace compat {
namespace {

// One of each call that can wait, with nobody at the other end.
class BlockingTest : public testing::Test {
 protected:
  BlockingTest() {
    datagrams_.Bind();
    selected_.Bind();
    // The host does not answer connections beyond those that the listener lets wait.
    deaf_listener_.Bind();
    EXPECT_EQ(listen(deaf_listener_, 0), 0);
    // These connections take up the listener's queue, so that the connect of connecting_ gets no
    // answer and waits. They are non-blocking, as the constructor would otherwise hang itself;
    // connect reports SOCKET_ERROR because the attempt is still under way.
    for (TestSocket& socket : waiting_) {
      socket.SetBlocking(false);
      EXPECT_EQ(socket.ConnectTo(deaf_listener_), SOCKET_ERROR);
    }
  }

  // Each call has a socket of its own, since a test closes them one after another.
  // `error_when_closed` is what the waiting thread must report then.
  struct Call {
    const char* name;
    TestSocket* socket;
    std::function<int(SOCKET)> function;
    DWORD error_when_closed = WSAEINTR;
  };
  // More than the host takes while the other end reads nothing.
  static int SendMuch(SOCKET socket) {
    static const std::string text(50'000'000, 'x');
    return send(socket, text.data(), static_cast<int>(text.size()), 0);
  }
  std::vector<Call> Calls() {
    const auto receive = [](SOCKET socket) {
      char byte;
      return recv(socket, &byte, 1, 0);
    };
    return {
        {"recv", &quiet_.client, receive},
        {"recv of a datagram", &datagrams_, receive},
        {"send", &full_.client, SendMuch},
        {"accept", &listener_,
         [](SOCKET socket) { return static_cast<int>(accept(socket, nullptr, nullptr)); }},
        {"connect", &connecting_,
         [this](SOCKET socket) {
           const sockaddr_in peer = deaf_listener_.Local();
           return connect(socket, Generic(peer), sizeof peer);
         }},
        {"select", &selected_,
         [](SOCKET socket) {
           // A Winsock set is a count and an array of handles, and the first argument of select is
           // ignored. Without a timeout the call waits until something happens to the socket.
           fd_set set = {1, {socket}};
           return select(0, &set, nullptr, nullptr, nullptr);
         },
         WSAENOTSOCK},
    };
  }

  Connection quiet_;
  Connection full_;
  TestSocket datagrams_{SOCK_DGRAM};
  TestSocket selected_{SOCK_DGRAM};
  TestSocket listener_ = Listener();
  TestSocket deaf_listener_{SOCK_STREAM};
  TestSocket waiting_[3] = {TestSocket(SOCK_STREAM), TestSocket(SOCK_STREAM),
                            TestSocket(SOCK_STREAM)};
  TestSocket connecting_{SOCK_STREAM};
};

TEST_F(BlockingTest, ClosingTheSocketEndsTheCall) {
  for (Call& call : Calls()) {
    SCOPED_TRACE(call.name);
    // The handle is copied out before the thread starts, so that the thread does not read the
    // TestSocket while Close works on it.
    BlockedThread thread([&, socket = SOCKET{*call.socket}] { return call.function(socket); });
    call.socket->Close();
    EXPECT_EQ(thread.Result(), call.error_when_closed);
  }
}

TEST_F(BlockingTest, ThreadsEndInTheirCalls) {
  // The first round ends 6 calls and the other 19 end 5 each, 101 threads in all on the same
  // sockets. Whatever an ended call left behind could disturb a later round.
  for (int round = 0; round < 20; ++round) {
    for (Call& call : Calls()) {
      SCOPED_TRACE(call.name);
      // A second connect would be told of the first.
      if (round > 0 && call.socket == &connecting_) continue;
      BlockedThread thread([&] { return call.function(*call.socket); });
      TerminateThread(thread.handle(), 77);
      EXPECT_EQ(thread.Result(), 77u);
    }
  }
  // The sockets are as good as before.
  EXPECT_EQ(datagrams_.SendTo(datagrams_.Local(), "text"), 4);
  // A receive that outlived its thread would take this text away.
  EXPECT_EQ(datagrams_.Receive(), "text");
  EXPECT_EQ(send(quiet_.server, "text", 4, 0), 4);
  EXPECT_EQ(quiet_.client.Receive(), "text");
}

TEST_F(BlockingTest, APausedThreadReceivesNothing) {
  BlockedThread thread([&] { return datagrams_.Receive() == "text" ? 0 : SOCKET_ERROR; });
  SuspendThread(thread.handle());
  EXPECT_EQ(datagrams_.SendTo(datagrams_.Local(), "text"), 4);
  EXPECT_FALSE(thread.HasEnded(20));
  ULONG pending = 0;
  EXPECT_EQ(ioctlsocket(datagrams_, FIONREAD, &pending), 0);
  // The 4 bytes still lie in the host's queue, so the paused thread did not take them. After
  // ResumeThread the same receive gets them.
  EXPECT_EQ(pending, 4u);
  ResumeThread(thread.handle());
  EXPECT_EQ(thread.Result(), 0u);
}

TEST_F(BlockingTest, WaitsAsLongAsItShall) {
  datagrams_.SetOption(SO_RCVTIMEO, 30);
  full_.client.SetOption(SO_SNDTIMEO, 30);
  char byte = 0;
  for (const auto& call : {std::function([&] { return recv(datagrams_, &byte, 1, 0); }),
                           std::function([&] { return SendMuch(full_.client); })}) {
    const uint64_t start = MonotonicNow();
    EXPECT_EQ(call(), SOCKET_ERROR);
    EXPECT_EQ(WSAGetLastError(), WSAETIMEDOUT);
    // The timeouts are in milliseconds and the clock is in nanoseconds, so 30 becomes 30'000'000.
    // There is no upper bound, as a busy machine may wake the thread late.
    EXPECT_GE(MonotonicNow() - start, 30'000'000u);
  }
}

// Two threads wait for the same socket, and each gets its share.
TEST_F(BlockingTest, SeveralThreadsShareASocket) {
  const auto receive = [&] { return datagrams_.Receive() == "text" ? 0 : SOCKET_ERROR; };
  BlockedThread first(receive), second(receive);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(datagrams_.SendTo(datagrams_.Local(), "text"), 4);
  EXPECT_EQ(first.Result(), 0u);
  EXPECT_EQ(second.Result(), 0u);
}

// Whoever waits for a machine that was switched off learns of it, at either end.
TEST(LostPeer, EndsTheConnection) {
  if (orvane::testing::Rounds(0, 1) == 0) GTEST_SKIP() << "VEYRA_LONG_TESTS=1 waits for it.";
  if (!orvane::testing::IsInOwnNetwork()) return;
  const orvane::testing::SecondHost other;
  std::optional<TestSocket> listener;
  // A socket belongs for life to the network it was created in, so it is made inside Visit and can
  // be used out here. 0x0A090002 is 10.9.0.2.
  other.Visit([&] {
    listener.emplace(SOCK_STREAM).Bind(0x0A090002);
    EXPECT_EQ(listen(*listener, 5), 0);
  });
  TestSocket client = Connection::ConnectedTo(*listener);
  TestSocket server(accept(*listener, nullptr, nullptr), "accept");
  ASSERT_EQ(std::system(other.Enter("ip link set vb down").c_str()), 0);
  // With the link down neither end is told anything. send only hands the byte to the host and so
  // succeeds; that unacknowledged byte is what makes the host find out, where an idle connection
  // would just wait.
  for (TestSocket* const end : {&client, &server}) EXPECT_EQ(send(*end, "x", 1, 0), 1);
  for (TestSocket* const end : {&client, &server}) {
    // A minute must be longer than the host takes to give up. If it ran out first, the error would
    // be WSAETIMEDOUT.
    end->SetOption(SO_RCVTIMEO, 60'000);
    char byte;
    EXPECT_EQ(recv(*end, &byte, 1, 0), SOCKET_ERROR);
    EXPECT_EQ(WSAGetLastError(), WSAECONNRESET);
  }
}

}  // namespace
}  // namespace compat
