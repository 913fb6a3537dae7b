/*
 * Runs the socket exports the way a game would, through guest memory and guest handles, and checks
 * results, error codes, bytes left in memory and log lines. Most tests enter a guest thread with
 * AsGame and let a NetCaller place the arguments and make the calls. Peers are other sockets of
 * the same process, a Python process or a second host in its own network. Trace counters live as
 * long as the process, so the tests about logging must hold whatever ran before them. The last
 * test ends a whole process while its threads wait.
 */
#include <gmock/gmock.h>
#include <orvane/kernel/xam/net/system_link_handshake.h>
#include <orvane/system/xsocket.h>

#include <filesystem>
#include <random>
#include <source_location>

#include "kernel/xam/net/testing/net_caller.h"
#include "kernel/xam/net/testing/python_peer.h"
#include "kernel/xam/net/testing/sample_lobby.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/second_host.h"

namespace orvane::kernel::xam {
namespace {

using Sockets = NetTest;
using Service = SystemLinkDiscoveryService;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Fails when the peer has ended without connecting.
uint32_t AcceptFrom(const PythonPeer& peer, NetCaller& game, const NetCaller::Bound& listener) {
  // Each select waits at most 50 ms, so the loop soon notices that the peer has ended.
  const uint32_t set = game.Reserve(8), timeout = game.PutWords(0, 50'000);
  while (peer.IsRunning()) {
    // The set is written anew each round, because a select that times out leaves its count at 0.
    game.At<std::array<be_u32, 2>>(set) = {1, listener.socket};
    if (game(__imp__NetDll_select, {kTitle, 0, set, 0, 0, timeout}) == 1) {
      return game.Accept(listener);
    }
  }
  return kFailed;
}

TEST_F(Sockets, AConnectionBeginsWithTheHandshake) {
  Service::Publish(1, SampleLobby(1));
  AsGame([](NetCaller& game) {
    const NetCaller::Bound listener = game.Listen();
    // A second listener must not displace the first one's port, as the next two checks show.
    game.Listen();
    EXPECT_EQ(game(__imp__NetDll_XNetGetSystemLinkPort, {kTitle}), listener.port);
    EXPECT_EQ(Service::GetPublished()[1].game_port, listener.port);

    const uint32_t client = game.Open(SOCK_STREAM);
    game.StopBlocking(client);
    EXPECT_EQ(game(__imp__NetDll_connect, {kTitle, client, listener.address, 16}), 0u);
    const uint32_t peer = game.PutWords(0, 0xAAAAAAAA), room = game.PutWords(6);
    // An address without a length is refused before the waiting connection is taken, so the next
    // accept still gets it.
    EXPECT_EQ(game.ErrorOf(__imp__NetDll_accept, {kTitle, listener.socket, peer, 0}), 10014u);
    const uint32_t server = game(__imp__NetDll_accept, {kTitle, listener.socket, peer, room});
    EXPECT_EQ(game.Word(peer) >> 16, 2u);
    EXPECT_EQ(game.Word(peer + 4), 0x7F00AAAAu);
    EXPECT_EQ(game.Word(room), 16u);

    // The server has nothing to read, 0x1234 is no handle, and the client has the handshake
    // waiting. The second client stands behind the end mark, so the result is 1 and not 2.
    const uint32_t set = game.PutWords(5, server, 0x1234, client, kFailed, client);
    EXPECT_EQ(game(__imp__NetDll_select, {kTitle, 0, set, 0, 0, game.PutWords(20, 0)}), 1u);
    EXPECT_EQ(game(__imp__NetDll___WSAFDIsSet, {client, set}), 1u);
    EXPECT_EQ(game(__imp__NetDll___WSAFDIsSet, {server, set}), 0u);
    const uint32_t pending = game.Reserve(4), buffer = game.Reserve(100);
    game(__imp__NetDll_ioctlsocket, {kTitle, client, FIONREAD, pending});
    // Accepting has already sent the 24 bytes of the handshake, though the game sent nothing.
    EXPECT_EQ(game.Word(pending), 24u);
    EXPECT_EQ(game(__imp__NetDll_recv, {kTitle, client, buffer, 100, 0}), 24u);
    EXPECT_EQ(game.At<decltype(kSystemLinkHandshake)>(buffer), kSystemLinkHandshake);

    // Closing without lingering resets the connection.
    const uint32_t linger = game.PutWords(1 << 16);
    game(__imp__NetDll_setsockopt, {kTitle, client, SOL_SOCKET, SO_LINGER, linger, 4});
    // Nothing follows the handshake, so the client, which does not block, gets 10035.
    EXPECT_EQ(game.ErrorOf(__imp__NetDll_recv, {kTitle, client, buffer, 100, 0}), 10035u);
    game.Close(client);
    EXPECT_EQ(game.ErrorOf(__imp__NetDll_recv, {kTitle, server, buffer, 100, 0}), 10054u);
  });
}

TEST_F(Sockets, FailuresLeaveTheirError) {
  AsGame([](NetCaller& game) {
    // The stream socket called deaf is bound but never listens, so its port is taken and
    // connections to it are refused.
    const NetCaller::Bound udp = game.OpenBound(SOCK_DGRAM), deaf = game.OpenBound(SOCK_STREAM);
    const uint32_t tcp = game.Open(SOCK_STREAM), hasty = game.Open(SOCK_STREAM);
    // The event is a valid handle of the wrong kind, and 70000 bytes are more than a UDP datagram
    // can hold.
    const uint32_t event = game(__imp__NetDll_WSACreateEvent), data = game.Reserve(70000);
    const uint32_t count = game.Reserve(4);
    game.StopBlocking(hasty);
    // The default argument is evaluated where expect is called, so a failure names the line of the
    // case and not the line of this helper.
    const auto expect = [&](uint32_t error, PPCFunc* function,
                            std::initializer_list<uint64_t> arguments,
                            std::source_location where = std::source_location::current()) {
      EXPECT_EQ(game.ErrorOf(function, arguments), error) << "line " << where.line();
    };
    expect(10047, __imp__NetDll_socket, {kTitle, 99, SOCK_STREAM, 0});
    expect(10038, __imp__NetDll_closesocket, {kTitle, event});
    expect(10014, __imp__NetDll_bind, {kTitle, tcp, 0, 16});
    expect(10048, __imp__NetDll_bind, {kTitle, tcp, deaf.address, 16});
    expect(10061, __imp__NetDll_connect, {kTitle, tcp, deaf.address, 16});
    // A negative timeout reaches the host as such and is refused, which gives 10022.
    expect(10022, __imp__NetDll_select,
           {kTitle, 0, 0, game.PutWords(1, udp.socket), 0, game.PutWords(-1, 0)});
    expect(10061, __imp__NetDll_connect, {kTitle, hasty, deaf.address, 16});
    // The refused connection is taken out of the set, so the UDP socket moves from the second
    // place to the first.
    const uint32_t writable = game.PutWords(2, hasty, udp.socket);
    EXPECT_EQ(game(__imp__NetDll_select, {kTitle, 0, 0, writable, 0, 0}), 1u);
    EXPECT_EQ(game.Word(writable + 4), udp.socket);

    expect(0, __imp__NetDll_setsockopt,
           {kTitle, udp.socket, SOL_SOCKET, SO_RCVTIMEO, game.PutWords(20), 4});
    expect(10060, __imp__NetDll_recvfrom, {kTitle, udp.socket, data, 10, 0, 0, 0});
    expect(10040, __imp__NetDll_sendto, {kTitle, udp.socket, data, 70000, 0, udp.address, 16});
    expect(0, __imp__NetDll_sendto, {kTitle, udp.socket, data, 11, 0, udp.address, 16});
    // Eleven bytes were sent and there is room for ten.
    expect(10040, __imp__NetDll_recvfrom, {kTitle, udp.socket, data, 10, 0, 0, 0});
    // The arrays are bad in four ways: no array, a byte at address null, a buffer that runs past
    // the top of the 32-bit address space (0xFFFFF000 + 0x2000), and lengths whose sum overflows
    // (0xFFFFFFF0 + 0x20 wraps to 0x10).
    for (const uint32_t array :
         {0u, game.PutWords(1, 0, 0, 0), game.PutWords(0x2000, -0x1000, 0, 0),
          game.PutWords(0xFFFFFFF0, data, 0x20, data)}) {
      expect(10014, __imp__NetDll_WSARecv, {kTitle, udp.socket, array, 2, count, 0, 0});
    }
    // Shutdown returns a signed -1, which fills 64 bits, whereas listen fills only 32.
    EXPECT_EQ(game(__imp__NetDll_shutdown, {kTitle, event, 0}), UINT64_MAX);
    EXPECT_EQ(game(__imp__NetDll_listen, {kTitle, event, 0}), UINT32_MAX);
  });
}

TEST_F(Sockets, APortThatOnlyRootMayOpenIsNamed) {
  // The right to open low ports is taken away here, so that port 1000 is refused even to a user
  // who would otherwise have it.
  if (!testing::IsInOwnNetwork("set -- setpriv --bounding-set -net_bind_service \"$@\"")) return;
  const testing::CapturedLog log(log::krnl_category(), LogLevel::kError);
  AsGame([](NetCaller& game) {
    // The first word of an address packs the family into its upper half and the port into its
    // lower half.
    const uint32_t address = game.PutWords(AF_INET << 16 | 1000, 0, 0, 0);
    EXPECT_EQ(game.ErrorOf(__imp__NetDll_bind, {kTitle, game.Open(SOCK_DGRAM), address, 16}),
              10013u);
  });
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("port 1000")));
}

// Two PCs on one cable have no gateway.
TEST_F(Sockets, TheGamesBroadcastReachesTheOtherEndOfACable) {
  if (!testing::IsInOwnNetwork()) return;
  const testing::SecondHost other;
  SOCKET receiver = INVALID_SOCKET;
  sockaddr_in local = {.sin_family = AF_INET};
  int size = sizeof local;
  // The receiver is made inside the other host and used outside it later, since a socket stays in
  // the network where it was made.
  other.Visit([&] {
    receiver = socket(AF_INET, SOCK_DGRAM, 0);
    EXPECT_EQ(bind(receiver, reinterpret_cast<sockaddr*>(&local), size), 0);
  });
  // The bind asked for port 0, so the system chose one, and it has to be read back before the game
  // can send to it.
  getsockname(receiver, reinterpret_cast<sockaddr*>(&local), &size);
  AsGame([&](NetCaller& game) {
    const uint32_t sender = game.Open(SOCK_DGRAM), on = game.PutWords(1);
    // The word -1 is the address 255.255.255.255.
    const uint32_t everybody = game.PutWords(AF_INET << 16 | ntohs(local.sin_port), -1, 0, 0);
    game(__imp__NetDll_setsockopt, {kTitle, sender, SOL_SOCKET, SO_BROADCAST, on, 4});
    EXPECT_EQ(
        game.ErrorOf(__imp__NetDll_sendto, {kTitle, sender, game.Put("who?"), 4, 0, everybody, 16}),
        0u);
  });
  fd_set readable = {};
  FD_SET(receiver, &readable);
  // The wait ends as soon as the datagram arrives; the 20 seconds only matter on a slow machine or
  // in a failure.
  const timeval patience = {.tv_sec = 20, .tv_usec = 0};
  EXPECT_EQ(select(0, &readable, nullptr, nullptr, &patience), 1);
  closesocket(receiver);
}

TEST_F(Sockets, PythonKeepsSilentAndThenResets) {
  AsGame([](NetCaller& game) {
    const NetCaller::Bound listener = game.Listen();
    const PythonPeer peer(PYTHON_PEER " reset " + std::to_string(listener.port));
    const uint32_t socket = AcceptFrom(peer, game, listener), data = game.Reserve(4);
    ASSERT_NE(socket, kFailed);
    // The timeout is in milliseconds, and 0 means waiting without limit.
    const auto receive_within = [&](uint32_t milliseconds) {
      game(__imp__NetDll_setsockopt,
           {kTitle, socket, SOL_SOCKET, SO_RCVTIMEO, game.PutWords(milliseconds), 4});
      return game.ErrorOf(__imp__NetDll_recv, {kTitle, socket, data, 4, 0});
    };
    EXPECT_EQ(receive_within(20), 10060u);
    // The peer is silent until this byte reaches it. The receive after it has no time limit, so it
    // ends only with the reset.
    EXPECT_EQ(game(__imp__NetDll_send, {kTitle, socket, data, 1, 0}), 1u);
    EXPECT_EQ(receive_within(0), 10054u);
    EXPECT_EQ(game.ErrorOf(__imp__NetDll_send, {kTitle, socket, data, 1, 0}), 10054u);
  });
}

TEST_F(Sockets, APeerThatIsGoneBeforeItsHandshakeIsStillAccepted) {
  const testing::CapturedLog log(log::krnl_category(), LogLevel::kWarn);
  AsGame([](NetCaller& game) {
    const NetCaller::Bound listener = game.Listen();
    const uint32_t client = game.Open(SOCK_STREAM);
    game(__imp__NetDll_connect, {kTitle, client, listener.address, 16});
    // With zero lingering the close resets the connection while it still waits to be accepted.
    game(__imp__NetDll_setsockopt,
         {kTitle, client, SOL_SOCKET, SO_LINGER, game.PutWords(1 << 16), 4});
    game.Close(client);
    const uint32_t server = game.Accept(listener);
    // The accept yields a socket all the same, and the reset shows only in the last error and in
    // the warning that 0 of 24 bytes were sent.
    EXPECT_EQ(game.LastError(), 10054u);
    game.Close(server);
  });
  EXPECT_THAT(log.lines(), Contains(HasSubstr("error=10054 sent=0/24")));
}

TEST_F(Sockets, ClosingReleasesTheHandleThatWasGiven) {
  AsGame([](NetCaller& game) {
    const uint32_t first = game.Open(SOCK_DGRAM);
    X_HANDLE second = 0;
    // Both handles name one object. Closing the second must remove that entry and leave the first
    // for its own close.
    ASSERT_EQ(table().DuplicateHandle(first, &second), X_STATUS_SUCCESS);
    game.Close(second);
    EXPECT_FALSE(table().LookupObject(second));
    game.Close(first);
  });
}

TEST_F(Sockets, PollingAndPlayingDoNotFillTheLog) {
  AsGame([](NetCaller& game) {
    const NetCaller::Bound udp = game.OpenBound(SOCK_DGRAM);
    const uint32_t data = game.Reserve(4);
    game.StopBlocking(udp.socket);
    // Each frame makes one receive that would block, one send, and receives until the datagram is
    // back.
    const auto play = [&](int frames) {
      for (int frame = 0; frame < frames; ++frame) {
        EXPECT_EQ(game.ErrorOf(__imp__NetDll_recv, {kTitle, udp.socket, data, 4, 0}), 10035u);
        game(__imp__NetDll_sendto, {kTitle, udp.socket, data, 4, 0, udp.address, 16});
        while (game(__imp__NetDll_recvfrom, {kTitle, udp.socket, data, 4, 0, 0, 0}) != 4) continue;
      }
    };
    // These frames use up the traces that are given to the first calls of each kind.
    play(64);
    const testing::CapturedLog log(log::krnl_category());
    play(2048);
    // Any 2048 attempts in a row hold exactly one multiple of 2048, so one recv line appears
    // wherever the counter stood. The second line allowed below leaves room for a recvfrom that
    // would block on such a count.
    EXPECT_THAT(log.lines(), Contains(HasSubstr("[NETTRACE] recv caller")).Times(1));
    EXPECT_LE(log.lines().size(), 2u);
    // An address length of 15 is too short. Real errors are logged even when the first traces are
    // spent.
    game(__imp__NetDll_sendto, {kTitle, udp.socket, data, 4, 0, udp.address, 15});
    EXPECT_THAT(log.lines().back(), HasSubstr("result=-1 error=10014"));
  });
}

TEST_F(Sockets, BufferArraysAreOneDatagramAndCompleteAtOnce) {
  AsGame([](NetCaller& game) {
    const NetCaller::Bound from = game.OpenBound(SOCK_DGRAM), to = game.OpenBound(SOCK_DGRAM);
    const uint32_t event = game(__imp__NetDll_WSACreateEvent), count = game.Reserve(4);
    const uint32_t record = game.PutWords(0x103, 0, 0, 0, event);
    // The middle buffer is empty and has a null address, which is allowed. The datagram is "a" and
    // "bcdef", six bytes.
    const uint32_t out = game.PutWords(1, game.Put("a"), 0, 0, 5, game.Put("bcdef"));
    EXPECT_NE(game(__imp__NetDll_WSASendTo, {kTitle, from.socket, out, 3, count, 0, 0, 0, record}),
              0u);
    // A send that fails at once must leave the record as it was.
    EXPECT_EQ(game.Word(record), 0x103u);
    EXPECT_EQ(
        game(__imp__NetDll_WSASendTo, {kTitle, from.socket, out, 3, count, 0, to.address, 16, 0}),
        0u);

    const uint32_t head = game.Put("...."), tail = game.Put("...."), sender = game.Reserve(16);
    const uint32_t in = game.PutWords(4, head, 4, tail);
    EXPECT_EQ(game(__imp__NetDll_WSARecvFrom, {kTitle, to.socket, in, 2, 0, 0, sender, record}),
              0u);
    // Six bytes fill the first buffer and half of the second, whose last two dots stay.
    EXPECT_EQ(game.Text(head, 4) + game.Text(tail, 4), "abcdef..");
    EXPECT_EQ(game.Text(sender, 16), game.Text(from.address, 16));
    // The count is cleared so that the 6 checked below can only come from the result call. With
    // the event reset, that call must find the completion in the record, for waiting on the event
    // would not end.
    game.At<be_u32>(count) = 0;
    game(__imp__NetDll_WSAResetEvent, {event});  // as games do that have waited for it themselves
    EXPECT_EQ(game(__imp__NetDll_WSAGetOverlappedResult, {0, record, count, 1, 0}), 1u);
    EXPECT_EQ(game.Word(count), 6u);
  });
}

TEST_F(Sockets, EventsAreWaitedFor) {
  AsGame([](NetCaller& game) {
    const uint32_t first = game(__imp__NetDll_WSACreateEvent);
    const uint32_t second = game(__imp__NetDll_WSACreateEvent);
    const uint32_t both = game.PutWords(first, second);
    const auto wait = [&](bool for_all, uint32_t milliseconds) {
      return game(__imp__NetDll_WSAWaitForMultipleEvents, {2, both, for_all, milliseconds, 0});
    };
    EXPECT_EQ(game(__imp__NetDll_WSASetEvent, {second}), 1u);
    // Only the second event is set, so waiting for either gives index 1.
    EXPECT_EQ(wait(false, kFailed), 1u);
    const auto before = std::chrono::steady_clock::now();
    EXPECT_EQ(wait(true, 30), 0x102u);
    // The limit is 25 ms and not 30, to allow for coarse timers.
    EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(25));
    game(__imp__NetDll_WSASetEvent, {first});
    EXPECT_EQ(wait(true, 0), 0u);
    game(__imp__NetDll_WSAResetEvent, {first});
    // The second event is still set after the successful wait for both, so waiting does not reset
    // it.
    EXPECT_EQ(wait(false, 0), 1u);
    // One more than the 64 events that a wait can take.
    EXPECT_EQ(game.ErrorOf(__imp__NetDll_WSAWaitForMultipleEvents, {65, both, 0, 0, 0}), 87u);
    EXPECT_EQ(game(__imp__NetDll_WSACloseEvent, {first}), 1u);
    EXPECT_EQ(game(__imp__NetDll_WSACloseEvent, {first}), 0u);
    EXPECT_EQ(game.LastError(), 6u);
  });
}

// Pieces of random size go out and come back, by either kind of call, into watched pages.
TEST_F(Sockets, AStreamThroughPythonArrivesWhole) {
  AsGame([](NetCaller& game) {
    constexpr uint32_t kLongest = 0x10000;
    const NetCaller::Bound listener = game.Listen();
    const PythonPeer peer(PYTHON_PEER " echo " + std::to_string(listener.port));
    const uint32_t socket = AcceptFrom(peer, game, listener);
    ASSERT_NE(socket, kFailed);
    // Small pieces should leave at once instead of being gathered.
    game(__imp__NetDll_setsockopt, {kTitle, socket, IPPROTO_TCP, TCP_NODELAY, game.PutWords(1), 4});
    const uint32_t out = game.Reserve(kLongest), array = game.Reserve(16), count = game.Reserve(4);
    const uint32_t in = memory().SystemAlloc(kLongest, 0x1000, memory::SystemHeap::kPhysical);
    // The fixed seed makes each run cut the same pieces.
    std::mt19937 random(1);
    // Half of the transfers use the plain call, the others split the piece in two at a random
    // place. A cut at 0 gives an empty first buffer.
    const auto transfer = [&](PPCFunc* plain, PPCFunc* by_array, uint32_t at, uint32_t size) {
      if (random() % 2) return static_cast<uint32_t>(game(plain, {kTitle, socket, at, size, 0}));
      const uint32_t cut = random() % size;
      game.At<std::array<be_u32, 4>>(array) = {cut, at, size - cut, at + cut};
      EXPECT_EQ(game(by_array, {kTitle, socket, array, 2, count, 0, 0}), 0u);
      return game.Word(count);
    };
    for (int left = testing::Rounds(2'000'000, 100'000'000); left > 0 && !HasFailure();) {
      // The shift lowers the limit to anything from 65536 down to 512 bytes, so that short pieces
      // come up often too.
      const uint32_t size = 1 + random() % (kLongest >> random() % 8);
      std::generate_n(&game.At<uint8_t>(out), size, std::ref(random));
      EXPECT_EQ(transfer(__imp__NetDll_send, __imp__NetDll_WSASend, out, size), size);
      // The watch is set again for every piece, so that each one is received into watched pages.
      memory().WatchPhysicalRange(memory().PhysicalAddressOf(in), kLongest, true, false);
      // A stream keeps no piece borders, so the receives go on until the whole piece is back. A
      // result of 0 would never advance the loop, so a failure ends it.
      for (uint32_t done = 0; done < size && !HasFailure();) {
        const uint32_t wanted = 1 + random() % (size - done);
        const uint32_t got = transfer(__imp__NetDll_recv, __imp__NetDll_WSARecv, in + done, wanted);
        EXPECT_TRUE(got > 0 && got <= wanted);
        done += got;
      }
      // Comparing inside EXPECT_TRUE keeps a mismatch from printing up to 64 KB twice.
      EXPECT_TRUE(game.Text(in, size) == game.Text(out, size));
      left -= static_cast<int>(size);
    }
    game.Close(socket);
  });
}

TEST_F(Sockets, SocketsAndLookUpsLeaveNothingBehind) {
  link_.Advertise(SampleLobby(1));
  AsGame([](NetCaller& game) {
    const auto count_everything = [] {
      // Listing the directory opens a descriptor of its own, which is in both counts and so
      // cancels out.
      const std::filesystem::directory_iterator descriptors("/proc/self/fd");
      return std::tuple(table().GetObjectsByType<system::XSocket>().size(), UsedPages(),
                        std::distance(descriptors, {}));
    };
    const uint32_t id = game.Put(SessionId(1)), result = game.Reserve(4);
    const auto before = count_everything();
    for (int round = 0; round < testing::Rounds(100, 10'000); ++round) {
      game.Close(game.Open(round % 2 ? SOCK_STREAM : SOCK_DGRAM));
      // A socket of type 99 cannot be made, and its handle must not stay behind.
      game.Open(99);
      game(__imp__NetDll_XNetQosLookup, {kTitle, 1, 0, id, 0, 0, 0, 0, 0, 0, 0, 0, result});
      ASSERT_EQ(game(__imp__NetDll_XNetQosRelease, {kTitle, game.Word(result)}), 0u);
    }
    EXPECT_EQ(count_everything(), before);
  });
}

TEST_F(Sockets, AGameThatPollsDoesNotFillTheLog) {
  AsGame([](NetCaller& game) {
    const NetCaller::Bound udp = game.OpenBound(SOCK_DGRAM);
    const uint32_t set = game.PutWords(1, udp.socket);
    const testing::CapturedLog log(log::krnl_category());
    // The socket is writable each time, so select leaves the set as it was and it need not be
    // refilled.
    for (int i = 0; i < 2000; ++i) ASSERT_EQ(game(__imp__NetDll_select, {kTitle, 0, 0, set}), 1u);
    // At most 256 lines come from ready calls and 65 from sockets found connected, 321 together.
    EXPECT_LT(log.lines().size(), 400u);
  });
}

std::atomic<int> threads_about_to_wait;

// Its argument says in which call.
void WaitForGood(PPCContext& ctx, uint8_t*) {
  NetCaller game;
  const NetCaller::Bound listener = game.Listen(), udp = game.OpenBound(SOCK_DGRAM);
  const uint32_t set = game.PutWords(1, udp.socket);
  // This counts just before the wait, so a thread may not yet be inside it when the count reaches
  // 4.
  ++threads_about_to_wait;
  if (ctx.r3 == 0) game.Accept(listener);
  if (ctx.r3 == 1) game(__imp__NetDll_recv, {kTitle, udp.socket, set, 4, 0});
  if (ctx.r3 == 2) game(__imp__NetDll_select, {kTitle, 0, set, 0, 0, 0});
  while (ctx.r3 == 3) Service::Discover(kSampleTitle, 1);
  // Reached only if a wait returns, which then spoils the exit code that the test expects.
  std::abort();
}

TEST_F(Sockets, TheProcessEndsWithThreadsInEveryWait) {
  // Searches really sleep here.
  struct Host final : SystemLinkHost {
    std::vector<HostAdapter> ListAdapters() override { return adapters; }
    std::vector<HostAdapter> adapters;
  };
  const auto close_title = [&] {
    // It is static because other threads may use it until the process ends, after this function's
    // locals would be gone.
    static Host host;
    host.adapters = link_.ListAdapters();
    SystemLinkHost::Replace(&host);
    Service::Publish(1, SampleLobby(1));
    for (uint32_t call = 0; call < 4; ++call) Start(WaitForGood, call);
    while (threads_about_to_wait < 4) std::this_thread::yield();
    // The random pause of up to 3 ms makes the end meet the threads at different points from run
    // to run.
    std::this_thread::sleep_for(std::chrono::microseconds(std::random_device()() % 3000));
    kernel_state()->TerminateTitle();
    kernel_.reset();
    std::exit(HasFailure());
  };
  // In this style the child starts the test program afresh instead of going on from a fork of a
  // process that may have threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(close_title(), ::testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace orvane::kernel::xam
