/*
 * Sends datagrams to broadcast and plain addresses and checks who gets them, which sends are
 * refused and what a failed bind leaves behind. Tests that need an adapter at a known address do
 * their work only where IsInOwnNetwork agrees; the rest run without it. Receivers' ports are read
 * back through Local and then used as targets.
 */
#include <cstdlib>
#include <optional>

#include "net/testing/test_sockets.h"
#include "testing/second_host.h"

namespace compat {
namespace {

using orvane::testing::IsInOwnNetwork;
using orvane::testing::kOneAdapter;

constexpr ULONG kAdapterAddress = 0x0A090001;
constexpr ULONG kLoopbackBroadcast = 0x7FFFFFFF;

TEST(Broadcast, ReachesSocketsBoundToAnAddress) {
  if (!IsInOwnNetwork(kOneAdapter)) return;
  TestSocket receiver(SOCK_DGRAM), sender(SOCK_DGRAM);
  receiver.Bind(kAdapterAddress);
  sender.Bind(kAdapterAddress).SetOption(SO_BROADCAST, 1);
  const USHORT port = ntohs(receiver.Local().sin_port);

  EXPECT_EQ(receiver.Local().sin_addr.s_addr, htonl(kAdapterAddress));
  for (const ULONG address : {kAdapterAddress | 0xFF, INADDR_BROADCAST, kAdapterAddress}) {
    SCOPED_TRACE(address);
    EXPECT_EQ(sender.SendTo(Address(port, address), "anybody?"), 8) << WSAGetLastError();
    sockaddr_in from = {};
    EXPECT_EQ(receiver.Receive(&from), "anybody?");
    EXPECT_EQ(from.sin_addr.s_addr, htonl(kAdapterAddress));
    EXPECT_EQ(receiver.SendTo(from, "I"), 1);
    EXPECT_EQ(sender.Receive(), "I");
  }
}

// Two PCs on one cable have no gateway, and games bind their sockets to every address.
TEST(Broadcast, ReachesTheOtherEndOfACableFromSocketsOfEveryAddress) {
  if (!IsInOwnNetwork()) return;
  const orvane::testing::SecondHost other;
  std::optional<TestSocket> receiver;
  // Created inside Visit, so that the socket belongs to the other host's network.
  other.Visit([&] { receiver.emplace(SOCK_DGRAM).Bind(INADDR_ANY); });
  const sockaddr_in everybody = Address(ntohs(receiver->Local().sin_port), INADDR_BROADCAST);
  TestSocket unbound(SOCK_DGRAM), bound(SOCK_DGRAM);
  bound.Bind(INADDR_ANY);
  for (TestSocket* const sender : {&unbound, &bound}) {
    // The refusal must not spoil the socket: the same one sends once it has permission.
    EXPECT_EQ(sender->SendTo(everybody, "anybody?"), SOCKET_ERROR);
    EXPECT_EQ(WSAGetLastError(), WSAEACCES);
    sender->SetOption(SO_BROADCAST, 1);
    ASSERT_EQ(sender->SendTo(everybody, "anybody?"), 8) << WSAGetLastError();
    sockaddr_in from = {};
    EXPECT_EQ(receiver->Receive(&from), "anybody?");
    EXPECT_EQ(from.sin_addr.s_addr, inet_addr(other.kOwnAddress));
  }
}

TEST(Broadcast, NeedsPermission) {
  TestSocket sender(SOCK_DGRAM);
  EXPECT_EQ(sender.SendTo(Address(9, kLoopbackBroadcast), "x"), SOCKET_ERROR);
  EXPECT_EQ(WSAGetLastError(), WSAEACCES);
  sender.SetOption(SO_BROADCAST, 1);
  EXPECT_EQ(sender.SendTo(Address(9, kLoopbackBroadcast), "x"), 1);
  sender.SetOption(SO_BROADCAST, 0);
  EXPECT_EQ(sender.SendTo(Address(9, kLoopbackBroadcast), "x"), SOCKET_ERROR);
}

// A socket of one device can be bound again after a port was taken.
TEST(Broadcast, BindingCanBeTriedAgain) {
  TestSocket first(SOCK_DGRAM), second(SOCK_DGRAM);
  const sockaddr_in taken = first.Bind().Local();
  // The failed bind must leave `second` unbound, as a socket can be bound only once.
  EXPECT_EQ(bind(second, Generic(taken), sizeof taken), SOCKET_ERROR);
  EXPECT_EQ(WSAGetLastError(), WSAEADDRINUSE);
  second.Bind();
  EXPECT_EQ(first.SendTo(second.Local(), "text"), 4);
  EXPECT_EQ(second.Receive(), "text");
}

TEST(Broadcast, AFailedBindingTiesTheSocketToNoDevice) {
  if (!IsInOwnNetwork(kOneAdapter)) return;
  TestSocket first(SOCK_DGRAM), second(SOCK_DGRAM), sender(SOCK_DGRAM);
  const sockaddr_in taken = first.Bind(kAdapterAddress).Local();
  EXPECT_EQ(bind(second, Generic(taken), sizeof taken), SOCKET_ERROR);
  second.Bind(INADDR_ANY);
  EXPECT_EQ(sender.SendTo(Address(ntohs(second.Local().sin_port)), "text"), 4);
  // Had the failed bind left the socket tied to the adapter, datagrams that come in by another
  // device would not reach it.
  EXPECT_EQ(second.Receive(), "text");
}

TEST(Broadcast, GoesOnWhenATunnelIsBack) {
  if (!IsInOwnNetwork(kOneAdapter)) return;
  TestSocket socket(SOCK_DGRAM);
  socket.Bind(kAdapterAddress).SetOption(SO_BROADCAST, 1);
  const sockaddr_in local = socket.Local();
  const sockaddr_in everybody = Address(ntohs(local.sin_port), INADDR_BROADCAST);
  ASSERT_EQ(std::system("ip link delete va"), 0);
  EXPECT_EQ(socket.SendTo(everybody, "anybody?"), SOCKET_ERROR);

  // kOneAdapter is also the shell command that sets up va. To the kernel this is a new device in
  // spite of its name, so whatever was tied to the old one no longer fits.
  ASSERT_EQ(std::system(kOneAdapter), 0);
  EXPECT_EQ(socket.SendTo(everybody, "anybody?"), 8) << WSAGetLastError();
  // The socket is itself bound to the port it calls, so it hears its own broadcast.
  EXPECT_EQ(socket.Receive(), "anybody?");
  EXPECT_EQ(socket.Local().sin_port, local.sin_port);
}

TEST(Broadcast, EachLoopbackAddressIsAHostOfItsOwn) {
  TestSocket first(SOCK_DGRAM), second(SOCK_DGRAM);
  const sockaddr_in other = Address(ntohs(first.Bind().Local().sin_port), INADDR_LOOPBACK + 1);
  ASSERT_EQ(bind(second, Generic(other), sizeof other), 0) << WSAGetLastError();
  EXPECT_EQ(first.SendTo(other, "text"), 4);
  EXPECT_EQ(second.Receive(), "text");
}

}  // namespace
}  // namespace compat
