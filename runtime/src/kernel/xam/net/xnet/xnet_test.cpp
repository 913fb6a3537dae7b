/*
 * Calls the network exports as a game would, with plain argument words and guest addresses, and
 * checks the returned codes and the bytes left in guest memory. Each test does so through the
 * NetCaller that AsGame hands it: Reserve, Put and PutWords yield guest addresses, while Word,
 * Text and At read them back. Other consoles are played by link_, whose advertisements and
 * datagrams feed the discovery service that look-ups draw on. Two tests use seeded random input,
 * one to damage datagrams and one to mix calls from several threads.
 */
#include <gmock/gmock.h>
#include <orvane/system/xam/user_profile.h>

#include <random>

#include "kernel/xam/net/testing/net_caller.h"
#include "kernel/xam/net/testing/sample_lobby.h"
#include "testing/long_tests.h"

namespace orvane::kernel::xam {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using XNet = NetTest;
using Service = SystemLinkDiscoveryService;
using ::testing::ElementsAre;

// The address of the result, or the export's error.
uint32_t LookUp(NetCaller& game, uint32_t sessions, uint32_t ids, uint32_t addresses = 0,
                uint32_t address_array = 0) {
  // Receives the block's address. The zeros for probes and bandwidth make the export fall back on
  // 1 probe and its default rate.
  const uint32_t result = game.Reserve(4);
  const uint32_t error = game(__imp__NetDll_XNetQosLookup, {kTitle, sessions, 0, ids, 0, addresses,
                                                            address_array, 0, 0, 0, 0, 0, result});
  return error != 0 ? error : game.Word(result);
}

// Needs a valid result. The header takes 8 bytes and an entry 24, with the flags in its first
// byte, so entry 1 has its flags at block + 32.
std::vector<int> FlagsOf(NetCaller& game, uint32_t block) {
  std::vector<int> flags;
  for (uint32_t i = 0; i < game.Word(block); ++i) {
    flags.push_back(game.At<uint8_t>(block + 8 + 24 * i));
  }
  return flags;
}

TEST_F(XNet, StartupParametersAreKeptUntilCleanup) {
  AsGame([](NetCaller& game) {
    const uint32_t value = game.Reserve(13), size = game.PutWords(12);
    game(__imp__NetDll_XNetStartupEx, {kTitle, game.Put("thirteen byte"), 0});
    EXPECT_EQ(game(__imp__NetDll_XNetGetOpt, {2, 1, value, size}), 10022u);
    // The 13 bytes do not fit into 12. The same call succeeds two lines on, so the refused one is
    // expected to store the needed size.
    EXPECT_EQ(game(__imp__NetDll_XNetGetOpt, {kTitle, 1, value, size}), 10040u);
    // A refused change must leave the kept parameters alone, as the text below shows.
    EXPECT_EQ(game(__imp__NetDll_XNetSetOpt, {kTitle, 1, value, 12}), 10040u);
    EXPECT_EQ(game(__imp__NetDll_XNetGetOpt, {kTitle, 1, value, size}), 0u);
    EXPECT_EQ(game.Text(value, 13), "thirteen byte");
    EXPECT_EQ(game(__imp__NetDll_XNetSetSystemLinkPort, {kTitle, 3074}), 0u);
    // One more than 16 bits can hold; the port set before must survive the refusal.
    EXPECT_EQ(game(__imp__NetDll_XNetSetSystemLinkPort, {kTitle, 0x10000}), 87u);
    EXPECT_EQ(game(__imp__NetDll_XNetGetSystemLinkPort, {kTitle}), 3074u);

    game(__imp__NetDll_XNetCleanup, {kTitle});
    game(__imp__NetDll_XNetGetOpt, {kTitle, 1, value, size});
    EXPECT_EQ(game.Text(value, 13), std::string(13, 0));
    EXPECT_EQ(game(__imp__NetDll_XNetGetSystemLinkPort, {kTitle}), 0u);

    const uint32_t data = game.Reserve(400);
    EXPECT_EQ(game(__imp__NetDll_WSAStartupEx, {kTitle, 0x10101, data, 0}), 0u);
    // Version 1.1 granted, 2.2 as the highest, then the description. The limits follow at 4 + 257
    // + 129 = 390: 32767 sockets and datagrams of 65467 bytes.
    EXPECT_EQ(game.Text(data, 11), "\1\1\2\2WinSock");
    EXPECT_EQ(game.Word(data + 390), 32767u << 16 | 65467);
  });
}

TEST_F(XNet, AnAddressIsConnectedWhileItsKeyIsKnown) {
  AsGame([](NetCaller& game) {
    const uint32_t id = game.Reserve(8), key = game.Reserve(16), word = game.Reserve(4);
    // Numbering starts anew here, so the two keys below are numbers 1 and 2.
    game(__imp__NetDll_XNetCleanup, {kTitle});
    EXPECT_EQ(game(__imp__NetDll_XNetRegisterKey, {kTitle, id, key}), 87u);
    for (const uint64_t number : {1, 2}) {
      game(__imp__NetDll_XNetCreateKey, {kTitle, id, key});
      // The number goes into the top byte of the id, mixed with the player's xuid by exclusive or.
      EXPECT_EQ(game.At<be_u64>(id), kernel_state()->user_profile()->xuid() ^ number << 56);
    }
    EXPECT_EQ(game(__imp__NetDll_XNetReplaceKey, {kTitle, id, key}), 0u);

    const uint32_t peer = game.PutWords(0x0A000005, 0, 0x020A, 0x00000501, 0, 0, 0, 0, 0);
    game(__imp__NetDll_XNetXnAddrToMachineId, {kTitle, peer, word});
    EXPECT_EQ(game.Word(word), 0x0FFA1369u);
    EXPECT_EQ(game(__imp__NetDll_XNetConnect, {kTitle, 0x0A000005}), 87u);
    // Ties the peer to the registered key. The same address was refused just before and is
    // accepted just after.
    game(__imp__NetDll_XNetXnAddrToInAddr, {kTitle, peer, id, word});
    EXPECT_EQ(game(__imp__NetDll_XNetConnect, {kTitle, game.Word(word)}), 0u);
    EXPECT_EQ(game(__imp__NetDll_XNetGetConnectStatus, {kTitle, 0x0A000005}), 2u);
    EXPECT_THAT(FlagsOf(game, LookUp(game, 0, 0, 2, game.PutWords(0x0A000006, 0x0A000005))),
                ElementsAre(1, 3));

    const uint32_t found_id = game.Reserve(8);
    EXPECT_EQ(game(__imp__NetDll_XNetInAddrToXnAddr, {kTitle, word, peer, found_id}), 0u);
    EXPECT_EQ(game.Text(found_id, 8), game.Text(id, 8));
    // The MAC address put in above is overwritten by that of the link.
    EXPECT_EQ(game.At<MacAddress>(peer + 10), LoopbackLink::kOwnMac);
    game(__imp__NetDll_XNetUnregisterKey, {kTitle, id});
    EXPECT_EQ(game(__imp__NetDll_XNetGetConnectStatus, {kTitle, 0x0A000005}), 0u);
  });
}

TEST_F(XNet, TheOwnAddressIsTheAdapters) {
  AsGame([&](NetCaller& game) {
    const uint32_t own = game.Reserve(36);
    EXPECT_EQ(game(__imp__NetDll_XNetGetTitleXnAddr, {kTitle, own}), 0xE4u);
    EXPECT_EQ(game.Text(own, 16), "\x7F\0\0\2\0\0\0\0\0\0\0\x22\x48\1\2\3"s);
    EXPECT_EQ(game(__imp__NetDll_XNetGetEthernetLinkStatus, {kTitle}), 11u);
    link_.SetAdapters({});
    EXPECT_EQ(game(__imp__NetDll_XNetInAddrToXnAddr, {kTitle, own, game.Reserve(36), 0}), 1627u);
    EXPECT_EQ(game(__imp__NetDll_XNetGetTitleXnAddr, {kTitle, own}), 1u);
    // The buffer still held the address from before, so the failing call must have cleared all 36
    // bytes.
    EXPECT_EQ(game.Text(own, 36), std::string(36, 0));
  });
}

TEST_F(XNet, NamesAndTextsBecomeAddresses) {
  AsGame([](NetCaller& game) {
    EXPECT_EQ(game(__imp__NetDll_inet_addr, {game.Put("192.168.1.20")}), 0xC0A80114u);
    // Empty text is address 0, unlike text that is no address.
    EXPECT_EQ(game(__imp__NetDll_inet_addr, {game.Put("")}), 0u);
    EXPECT_EQ(game(__imp__NetDll_inet_addr, {game.Put("none")}), kFailed);
    const uint32_t text = game.Put("..........");
    game(__imp__NetDll_XNetInAddrToString, {kTitle, 0xC0A864C8, text, 8});
    // The whole text would be 192.168.100.200. Eight bytes hold seven characters and the
    // terminator, and the dot in the ninth shows that nothing was written past them.
    EXPECT_EQ(game.Text(text, 9), "192.168\0."s);

    const uint32_t event = game(__imp__NetDll_WSACreateEvent), word = game.Reserve(4);
    EXPECT_EQ(game(__imp__NetDll_XNetDnsLookup, {kTitle, game.Put("10.1.2.3"), event, word}), 0u);
    EXPECT_EQ(game.Text(game.Word(word), 12), "\0\0\0\0\0\0\0\1\12\1\2\3"s);
    // With a timeout of 0 this succeeds only if the look-up has already signalled the event.
    EXPECT_EQ(game(__imp__NetDll_WSAWaitForMultipleEvents, {1, game.PutWords(event), 0, 0, 0}), 0u);
    EXPECT_EQ(game(__imp__NetDll_XNetDnsRelease, {kTitle, game.Word(word)}), 0u);
  });
}

// Two fills in quick succession would be alike if each were seeded from a coarse clock.
TEST_F(XNet, RandomBytesDifferWithinOneInstant) {
  AsGame([](NetCaller& game) {
    const uint32_t first = game.Reserve(16), second = game.Reserve(16);
    for (const uint32_t at : {first, second}) game(__imp__NetDll_XNetRandom, {kTitle, at, 16});
    EXPECT_NE(game.Text(first, 16), game.Text(second, 16));
    EXPECT_EQ(game(__imp__NetDll_XNetRandom, {kTitle, 0, 1}), 87u);
  });
}

TEST_F(XNet, AQosLookUpIsAnsweredFromWhatWasHeard) {
  // Its second word, 0x70000000, looks like a guest address, while its first, 1, does not.
  constexpr uint64_t kLikeAnAddress = 0x0000'0001'7000'0000;
  for (const uint64_t session : {uint64_t{1}, kLikeAnAddress})
    link_.Advertise(SampleLobby(session));
  AsGame([&](NetCaller& game) {
    const uint32_t known = game.Put(SessionId(1)), unknown = game.Put(SessionId(2));
    // Passes addresses of ids: one advertised, one not, and one that leads to no lobby.
    const uint32_t block = LookUp(game, 3, game.PutWords(known, unknown, 0x7FFF0000));
    EXPECT_THAT(FlagsOf(game, block), ElementsAre(0x0B, 1, 1));
    const uint32_t data = game.Word(block + 16);
    // The whole entry in words: flags 0x0B and 1 probe sent, 1 received and 3 bytes of data, their
    // address, both round trips 1 ms, then 100,000,000 bits each way.
    EXPECT_EQ(game.Text(block + 8, 24),
              game.Text(game.PutWords(0x0B000001, 0x10003, data, 0x10001, 1e8, 1e8), 24));
    EXPECT_EQ(game.Text(data, 3), "qos");
    EXPECT_EQ(game(__imp__NetDll_XNetQosRelease, {kTitle, block}), 0u);
    // A second release is refused instead of freeing the memory twice.
    EXPECT_EQ(game(__imp__NetDll_XNetQosRelease, {kTitle, block}), 87u);

    const uint32_t ids = game.Put(std::array{SessionId(kLikeAnAddress), SessionId(1)});
    EXPECT_THAT(FlagsOf(game, LookUp(game, 2, ids)), ElementsAre(0x0B, 0x0B));
    // Long enough without a new advertisement for both lobbies to be forgotten.
    link_.Advance(16s);
    EXPECT_THAT(FlagsOf(game, LookUp(game, 2, ids)), ElementsAre(1, 1));
    // The first size exceeds 32 bits when multiplied by 24, the second count when the 2 addresses
    // are added.
    EXPECT_EQ(LookUp(game, 0x0AAAAAAB, ids), 0xC0000017u);
    EXPECT_EQ(LookUp(game, kFailed, ids, 2), 0xC0000017u);
  });
}

TEST_F(XNet, ListeningPutsAPayloadIntoTheLobby) {
  Service::Publish(1, SampleLobby(5));
  AsGame([](NetCaller& game) {
    const auto listen = [&](uint32_t id, uint32_t data, uint32_t size, uint32_t flags) {
      game(__imp__NetDll_XNetQosListen, {kTitle, id, data, size, 0, flags});
      const std::vector<uint8_t> payload = Service::GetPublished()[1].qos_data;
      return std::string(payload.begin(), payload.end());
    };
    const uint32_t id = game.Put(SessionId(5));
    // 20 bytes (octal 24): the tag, version 1, the size, session 5 with its high byte first, and
    // flags 5 with their low byte first.
    EXPECT_EQ(listen(id, 0, 0, 5), "OKLQ\1\0\24\0\0\0\0\0\0\0\0\5\5\0\0\0"s);
    // The game's own bytes replace the default and are cut from 300 to 256.
    EXPECT_EQ(listen(id, game.Reserve(300), 300, 1), std::string(256, 0));
    // No id is given, so the session of the call before must be the one that is emptied.
    EXPECT_EQ(listen(0, 0, 0, 2), "");
  });
}

TEST_F(XNet, DamagedDatagramsDoNoHarm) {
  AsGame([&](NetCaller& game) {
    const uint32_t id = game.Reserve(8), result = game.Reserve(4);
    // Lets the look-up below meet the same id both in place and by address.
    const uint32_t by_address = game.PutWords(id);
    std::mt19937 random(1);
    for (int round = 0; round < testing::Rounds(5'000, 1'000'000); ++round) {
      // Waits for the service to catch up, so that the socket drops nothing.
      if (round % 50 == 0) link_.Advertise(SampleLobby(uint64_t{1} << 40 | round));
      if (round % 5000 == 0) Service::Discover(kSampleTitle, 100);
      SystemLinkDatagram datagram =
          EncodeSystemLinkDatagram(SystemLinkMessageType::kAdvertisement, SampleLobby(round % 64));
      for (int damage = random() % 40; damage > 0; --damage) {
        // Half of the hits fall on the first 430 bytes, the rest anywhere in the 918, so the front
        // is damaged more heavily.
        datagram[random() % (random() % 2 ? 918 : 430)] = random();
      }
      // One datagram in 16 is also cut short, possibly to nothing.
      link_.Send(std::span(datagram).first(random() % 16 ? 918 : random() % 918));
      if (round % 10 != 0) continue;
      // Taken after the damage, so the look-up asks for the id that was really sent.
      std::copy_n(datagram.begin() + 12, 8, &game.At<uint8_t>(id));
      const uint32_t ids = random() % 2 ? id : by_address;
      game(__imp__NetDll_XNetQosLookup, {kTitle, 1, 0, ids, 0, 0, 0, 0, 0, 0, 0, 0, result});
      // Byte 14 is the data size of the first entry: 8 for the header and 6 into the entry.
      ASSERT_LE(game.At<be_u16>(game.Word(result) + 14), 256);
      ASSERT_EQ(game(__imp__NetDll_XNetQosRelease, {kTitle, game.Word(result)}), 0u);
    }
  });
}

TEST_F(XNet, StartsAndStopsFromManyThreads) {
  const auto act_at_random = [](uint32_t seed) {
    AsGame([&](NetCaller& game) {
      std::mt19937 random(seed);
      const uint32_t id = game.Put(SessionId(seed));
      for (int round = 0; round < testing::Rounds(40, 1000); ++round) {
        const uint32_t choice = random() % 4;
        if (choice == 0) Service::Publish(seed, SampleLobby(seed));
        if (choice == 1) Service::Discover(kSampleTitle, 8);
        if (choice == 2) game(__imp__NetDll_XNetCleanup, {kTitle});
        // Flags 2 and 3 stop listening, 0 and 1 start it.
        if (choice == 3) game(__imp__NetDll_XNetQosListen, {kTitle, id, 0, 0, 0, random() % 4});
      }
    });
  };
  std::vector<std::jthread> threads;
  for (uint32_t seed = 1; seed <= 8; ++seed) threads.emplace_back(act_at_random, seed);
  // Destroying a jthread joins it, so all eight are done before the last advertisement, which the
  // service must still take in.
  threads.clear();
  link_.Advertise(SampleLobby(100));
}

TEST_F(XNet, ThePartyIsEmpty) {
  AsGame([](NetCaller& game) {
    // The 7 is there to be overwritten; the 0 expected below cannot be left over from a blank
    // word.
    const uint32_t word = game.PutWords(7);
    EXPECT_EQ(game(__imp__XamPartyGetBandwidth, {4, word}), 87u);
    EXPECT_EQ(game(__imp__XamPartyGetBandwidth, {3, word}), 0u);
    EXPECT_EQ(game.Word(word), 10'000'000u);
    EXPECT_EQ(game(__imp__XamPartyGetUserList, {9, word}), 0u);
    EXPECT_EQ(game.Word(word), 0u);
    EXPECT_EQ(game(__imp__XamPartySetCustomData, {0, word, 256}), 0u);
    // 256 bytes are the most that is accepted.
    EXPECT_EQ(game(__imp__XamPartySetCustomData, {0, word, 257}), 87u);
    EXPECT_EQ(game(__imp__XamPartySetCustomData, {0, 0, 1}), 87u);
  });
}

}  // namespace
}  // namespace orvane::kernel::xam
