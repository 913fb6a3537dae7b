// Offsets are written out here, so that they check guest_records.h.
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/kernel/xam/net/system_link_handshake.h>
#include <veyra/hook_sites.h>
#include <veyra/hooks.h>
#include <windows.h>

#include <random>

#include "hooks/testing/stand_in_game.h"
#include "kernel/xam/net/testing/net_caller.h"
#include "testing/captured_log.h"

namespace veyra {
namespace {

using namespace std::chrono_literals;  // NOLINT
using orvane::LogLevel;
using orvane::kernel::xam::kSystemLinkHandshake;
using orvane::kernel::xam::kTitle;
using orvane::kernel::xam::NetCaller;
using orvane::ppc::Load;
using orvane::ppc::Store;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::SizeIs;
using Bytes = std::vector<uint8_t>;
using Lines = std::vector<std::string>;

constexpr uint32_t kShifted = 0xE0000000;
constexpr uint32_t kConfigPointer = 0x82A1F948;
constexpr uint64_t kAnna = 0xB13E00000000A11A, kBert = 0xB13E00000000BE27;

class Hooks : public orvane::kernel::xam::NetTest {
 protected:
  static void SetUpTestSuite() {
    NetTest::SetUpTestSuite();
    for (const uint32_t address : {kConfigPointer & ~0xFFFFu, kShifted - 0x10000, kShifted}) {
      ASSERT_TRUE(VirtualAlloc(orvane::ppc::HostAddress(base(), address), 0x10000, MEM_COMMIT,
                               PAGE_READWRITE));
    }
    LatchOnlineHandshakeConfirm(base(), 0);  // the banner
  }

  static uint8_t* base() { return memory().virtual_membase(); }
  static uint32_t Word(uint32_t address) { return Load<uint32_t>(base(), address); }
  static void SetWord(uint32_t address, uint32_t value) { Store(base(), address, value); }
  static void SetIdentity(uint32_t address, uint64_t value) { Store(base(), address, value); }
  static Bytes Read(uint32_t address, uint32_t size) {
    Bytes bytes;
    while (size--) bytes.push_back(Load<uint8_t>(base(), address++));
    return bytes;
  }
  static void Write(uint32_t address, std::span<const uint8_t> bytes) {
    for (const uint8_t byte : bytes) Store(base(), address++, byte);
  }
  // The hooks remember objects for good, so no address comes twice.
  static uint32_t New(uint32_t size = 0x2020) { return memory().SystemAlloc(size, 16); }

  static void Call(PPCFunc* function, uint32_t r3, uint32_t r4 = 0, uint32_t r5 = 0) {
    static const uint32_t stack = New(0x1000);
    PPCContext ctx{};
    ctx.r1 = stack + 0xF00;
    ctx.lr = 0x82001234;
    std::tie(ctx.r3, ctx.r4, ctx.r5) = std::tuple(r3, r4, r5);
    function(ctx, base());
  }

  struct Flow {
    uint32_t address = New(0x120), transport = New(0x30), flags = New(0x20);
    uint32_t state() const { return Word(address + 0x30); }
    uint32_t TakeFlags() const {
      const uint32_t value = Word(flags + 0x10);
      SetWord(flags + 0x10, 0);
      return value;
    }
  };
  static Flow NewFlow(uint32_t state, uint32_t transport_state = 3, uint32_t socket = 0x77) {
    const Flow flow;
    SetWord(flow.address + 0x30, state);
    SetWord(flow.address + 0x100, flow.flags);
    SetWord(flow.address + 0x110, flow.transport);
    SetWord(flow.transport + 0x0C, socket);
    SetWord(flow.transport + 0x10, transport_state);
    return flow;
  }

  static uint32_t Slot(uint32_t lobby, uint32_t index) { return lobby + 0x1808 + 0x100 * index; }
  // Anna plays here, in slot 1, and Bert elsewhere.
  static uint32_t PutLobby(uint32_t lobby) {
    Write(lobby, Bytes(0x2020));
    SetWord(lobby + 0x16CC, 4);
    SetWord(lobby + 0x174C, 2);
    SetWord(lobby + 0x200C, Slot(lobby, 1));
    SetIdentity(Slot(lobby, 1) + 0x78, kAnna);
    SetWord(Slot(lobby, 1) + 0xF0, 5000);
    SetIdentity(Slot(lobby, 7) + 0x78, kBert);
    SetWord(Slot(lobby, 7) + 0xF0, 4000);
    return lobby;
  }
  static void ReceivePacket(uint64_t identity, uint32_t size = 96, uint32_t type = 6) {
    const uint32_t packet = New(96);
    SetWord(packet + 4, 0x10000 | type);
    SetIdentity(packet + 16, identity);
    TraceSystemLinkNativePacket(base(), New(8), packet, size);
  }

  // Those since the last call.
  Lines NewLines() {
    Lines lines = log_.lines();
    lines.erase(lines.begin(), lines.begin() + std::exchange(seen_lines_, std::ssize(lines)));
    return lines;
  }

  orvane::testing::CapturedLog log_{orvane::log::core_category(), LogLevel::kInfo};
  ptrdiff_t seen_lines_ = 0;
};

TEST_F(Hooks, AConnectedFlowPassesItsHandshakeInOneStep) {
  const Flow flow = NewFlow(1);
  SetWord(flow.flags + 0x10, 1);
  for (const uint32_t field : {0x04, 0x14, 0x28, 0x2C}) SetWord(flow.transport + field, field);
  Call(stand_in::StepFlow, flow.address);
  EXPECT_EQ(flow.state(), 3u);
  EXPECT_EQ(flow.TakeFlags(), 0x1001u);
  EXPECT_THAT(
      NewLines(),
      ElementsAre(HasSubstr("caller=8222FF04 state=3 phase=20 listen=00000004 socket=00000077 "
                            "peer=00000028 error=44"),
                  HasSubstr("flow transition"), HasSubstr("mask=1000, attempt=1/40"),
                  HasSubstr("promoted native handshake flow to state 3")));
  Call(stand_in::StepFlow, flow.address);
  Call(stand_in::StepFlow, flow.address);
  EXPECT_THAT(NewLines(), ElementsAre(HasSubstr("flow transition")));
}

TEST_F(Hooks, OnlyAFlowThatWaitsWithASocketIsCarriedOn) {
  const struct {
    int line;
    uint32_t state, transport_state, socket, received_length, first_word;
    uint32_t next_state, flags;
  } rows[] = {
      {__LINE__, 2, 1, 0x77, 0, 0, 3, 0x1000}, {__LINE__, 1, 0, 0xFFFFFFFF, 0, 0, 3, 0x1000},
      {__LINE__, 1, 4, 0x77, 0, 0, 1, 0},      {__LINE__, 0, 3, 0x77, 0, 0, 0, 0},
      {__LINE__, 5, 3, 0x77, 0, 0, 5, 0},      {__LINE__, 2, 3, 0, 24, 24, 3, 0},
      {__LINE__, 2, 3, 0, 23, 24, 2, 0},       {__LINE__, 2, 3, 0, 24, 25, 2, 0},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    const Flow flow = NewFlow(row.state, row.transport_state, row.socket);
    Call(stand_in::StepFlow, flow.address, row.received_length, row.first_word);
    EXPECT_EQ(flow.state(), row.next_state);
    EXPECT_EQ(flow.TakeFlags(), row.flags);
  }
}

TEST_F(Hooks, AFlowIsLatchedFortyTimesAndNotTooOften) {
  const uint32_t config = New();
  SetWord(kConfigPointer, config);
  SetWord(config + 0x1C4, 0x40);
  const Flow flow = NewFlow(1);
  const auto latch_after = [&](std::chrono::nanoseconds time) {
    link_.Advance(time);
    LatchOnlineHandshakeConfirm(base(), flow.address);
    return flow.TakeFlags();
  };
  for (int attempt = 1; attempt <= 40; ++attempt) {
    ASSERT_EQ(latch_after(1ns), 0x40u) << attempt;
    ASSERT_EQ(latch_after(200ms - 1ns), 0u) << attempt;
  }
  EXPECT_EQ(flow.state(), 2u);
  EXPECT_EQ(latch_after(1h), 0u);

  CompleteOnlineHandshakeOnReceive(base(), flow.address, 24, 24);
  SetWord(flow.address + 0x30, 2);
  SetWord(config + 0x1C4, 0);
  EXPECT_EQ(latch_after(0ns), 0x1000u);
  SetWord(kConfigPointer, 0);
}

TEST_F(Hooks, TheNinthTransportTakesThePlaceOfTheFirst) {
  uint32_t transports[9];
  for (uint32_t& transport : transports) transport = New(0x30);
  for (int i = 0; i < 16; ++i) Call(site::TransportAcceptEntry, transports[i % 8]);
  EXPECT_THAT(NewLines(), SizeIs(8));
  for (const int i : {0, 8, 1}) Call(site::TransportCloseEntry, transports[i]);
  EXPECT_THAT(NewLines(), SizeIs(1));
  Call(site::TransportReceiveEntry, transports[0]);
  EXPECT_THAT(NewLines(), SizeIs(1));
}

TEST_F(Hooks, OnlyAWholeHandshakeIsStripped) {
  for (const uint32_t connection : {New(), kShifted - 0x20, kShifted - 0x35, kShifted + 0x100}) {
    for (const uint16_t buffered : {23, 24, 34, 1024, 1025}) {
      SCOPED_TRACE(fmt::format("{:X} {}", connection, buffered));
      Bytes buffer(1024);
      std::ranges::generate(buffer, std::mt19937(buffered));
      std::ranges::copy(kSystemLinkHandshake, buffer.begin());
      Write(connection + 0x18, buffer);
      Store(base(), connection + 0x418, buffered);
      const bool is_whole = buffered >= 24 && buffered <= 1024;
      EXPECT_EQ(StripSystemLinkCompatibilityHandshake(base(), connection), is_whole);
      if (is_whole) {
        buffer.insert(buffer.begin() + buffered, 24, 0);
        buffer.erase(buffer.begin(), buffer.begin() + 24);
      }
      EXPECT_EQ(Read(connection + 0x18, 1024), buffer);
      EXPECT_EQ(Load<uint16_t>(base(), connection + 0x418), buffered - (is_whole ? 24 : 0));
      EXPECT_FALSE(StripSystemLinkCompatibilityHandshake(base(), connection));
    }
  }
}

TEST_F(Hooks, ThePumpGetsExactlyThePeersPackets) {
  Bytes packets;
  std::mt19937 random(1);
  for (const uint32_t size : {24, 4, 96, 7, 1024, 24, 300}) {
    for (int shift = 24; shift >= 0; shift -= 8)
      packets.push_back(static_cast<uint8_t>(size >> shift));
    std::generate_n(std::back_inserter(packets), size - 4, std::ref(random));
  }
  const auto size = static_cast<uint32_t>(packets.size());
  AsGame([&](NetCaller& game) {
    const NetCaller::Bound listener = game.Listen();
    for (const uint32_t cut : {1, 5, 23, 24, 25, 1024}) {
      SCOPED_TRACE(cut);
      const uint32_t client = game.Open(SOCK_STREAM);
      ASSERT_EQ(game(__imp__NetDll_connect, {kTitle, client, listener.address, 16}), 0u);
      const uint32_t server = game.Accept(listener), sent = New(), output = New();
      Write(sent, packets);
      ASSERT_EQ(game(__imp__NetDll_send, {kTitle, server, sent, size, 0}), size);
      game.Close(server);

      const uint32_t connection = cut % 2 ? New() : kShifted + 0x1000;
      SetWord(connection + 4, client);
      uint32_t received = 0;
      for (uint32_t round = 0; round < size + 24 && received < size; ++round) {
        received += game(stand_in::PumpConnection, {output + received, connection, cut});
      }
      EXPECT_EQ(Read(output, received), packets);
      EXPECT_THAT(NewLines(), SizeIs(1 + 7));
      game.Close(client);
    }
  });
}

TEST_F(Hooks, APacketIsLoggedAsFarAsItGoes) {
  const uint32_t packet = New();
  for (uint32_t word = 1; word < 6; ++word) SetWord(packet + 4 * word, 0x10002 * word);
  for (const uint32_t size : {3, 7, 15, 24})
    TraceSystemLinkNativePacket(base(), New(), packet, size);
  EXPECT_THAT(
      NewLines(),
      ElementsAre(HasSubstr("size=7, channel=0, type=0, raw=00000000, word2=00000000"),
                  HasSubstr("channel=1, type=2, raw=00010002, word2=00020004, word3=00000000"),
                  HasSubstr("word3=00030006, identity=000400080005000A)")));
}

TEST_F(Hooks, AMemberWhoseHeartbeatsArriveStaysAlive) {
  const struct {
    int line;
    std::function<void(uint32_t lobby)> change;
    uint32_t berts_tick;
  } rows[] = {
      {__LINE__, [&](uint32_t) { link_.Advance(5s); }, 5000},
      {__LINE__, [&](uint32_t) { link_.Advance(5s + 1ns); }, 4000},
      {__LINE__, [](uint32_t) { ReceivePacket(kAnna); }, 4000},
      {__LINE__, [](uint32_t) { ReceivePacket(kAnna, 95); }, 5000},
      {__LINE__, [](uint32_t) { ReceivePacket(kAnna, 96, 5); }, 5000},
      {__LINE__, [](uint32_t) { ReceivePacket(0); }, 5000},
      {__LINE__, [](uint32_t lobby) { SetIdentity(Slot(lobby, 1) + 0x78, kBert); }, 5000},
      {__LINE__, [](uint32_t lobby) { SetWord(lobby + 0x16CC, 3); }, 4000},
      {__LINE__, [](uint32_t lobby) { SetWord(lobby + 0x174C, 1); }, 4000},
      {__LINE__, [](uint32_t lobby) { SetWord(lobby + 0x200C, 0); }, 4000},
      {__LINE__, [](uint32_t lobby) { SetWord(Slot(lobby, 1) + 0xF0, 0); }, 4000},
  };
  for (const LogLevel level : {LogLevel::kInfo, LogLevel::kOff}) {
    orvane::SetCategoryLevel(orvane::log::core_category(), level);
    for (const uint32_t lobby : {New(), kShifted - 0x1C00, kShifted + 0x2000}) {
      for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        PutLobby(lobby);
        ReceivePacket(kBert);
        row.change(lobby);
        Bytes expected = Read(lobby, 0x2020);
        expected[0x1FFA] = static_cast<uint8_t>(row.berts_tick >> 8);
        expected[0x1FFB] = static_cast<uint8_t>(row.berts_tick);
        Call(site::LobbyJoinStepEntry, lobby);
        EXPECT_EQ(Read(lobby, 0x2020), expected);
      }
    }
  }
}

TEST_F(Hooks, ALobbyIsLoggedByEachSiteWhenItsStateChanges) {
  const uint32_t lobby = New();
  for (uint32_t offset = 0x16C0; offset < 0x1750; offset += 4)
    SetWord(lobby + offset, (offset - 0x16C0) / 4);
  const std::string words =
      "return=82001234, controller=1, mode=3, operation=4, join=5, disconnect=7/8, remove=10, "
      "result=12/13, active=21, response=22, players=35, host_player=";
  for (int round = 0; round < 2; ++round) {
    for (PPCFunc* const entry : {site::LobbyControllerStepEntry, site::LobbyJoinStepEntry,
                                 site::LobbyOperationStepEntry, site::LobbyTeardownEntry}) {
      Call(entry, lobby);
      Call(entry, 0);
    }
    for (uint32_t i = 0; i < 4; ++i) SetWord(lobby + 0x2008 + 4 * i, 0xA + i);
  }
  EXPECT_THAT(
      NewLines(),
      ElementsAre(HasSubstr("site=822947D8, " + words), HasSubstr("site=82295170, " + words),
                  HasSubstr("site=822965D8, " + words), HasSubstr("teardown requested"),
                  HasSubstr(words + "0000000A, local_player=0000000B, network=0000000C, "
                                    "session=0000000D)")));
  SetWord(lobby + 0x1718, 0);
  Call(site::LobbyJoinStepEntry, lobby);
  EXPECT_THAT(NewLines(), ElementsAre(HasSubstr("response=0,")));
}

TEST_F(Hooks, AMemberWhoJoinsTwiceHasOneSlotAndCountsOnce) {
  const uint32_t lobby = PutLobby(kShifted - 0x1884), record = New();
  SetIdentity(record, kBert + 1);
  for (const uint32_t tick : {0, 700, 600, 0}) {
    SetWord(record + 0x54, tick);
    Call(stand_in::ReplicateJoin, lobby, record);
  }
  EXPECT_EQ(Word(lobby + 0x174C), 3u);
  EXPECT_EQ(Load<uint64_t>(base(), Slot(lobby, 0) + 0x78), kBert + 1);
  EXPECT_EQ(Word(Slot(lobby, 0) + 0xF0), 700u);
  EXPECT_EQ(Word(Slot(lobby, 2) + 0x78), 0u);
  EXPECT_THAT(NewLines(),
              ::testing::AllOf(SizeIs(3), ::testing::Each(HasSubstr("return=82295F04, slot=0"))));
  SetIdentity(record, 0);
  EXPECT_FALSE(ShouldSkipDuplicateSystemLinkMember(base(), lobby, record, 0));
}

TEST_F(Hooks, RepairWithoutALogToo) {
  orvane::SetCategoryLevel(orvane::log::core_category(), LogLevel::kOff);
  const Flow flow = NewFlow(1);
  Call(stand_in::StepFlow, flow.address);
  EXPECT_EQ(flow.state(), 3u);
  EXPECT_EQ(flow.TakeFlags(), 0x1000u);

  const uint32_t connection = New();
  Write(connection + 0x18, kSystemLinkHandshake);
  Store<uint16_t>(base(), connection + 0x418, 24);
  StripSystemLinkCompatibilityHandshake(base(), connection);
  EXPECT_EQ(Read(connection, 0x420), Bytes(0x420));

  const uint32_t lobby = PutLobby(New()), record = New();
  SetIdentity(record, kBert);
  SetWord(record + 0x54, 4001);
  Call(stand_in::ReplicateJoin, lobby, record);
  EXPECT_EQ(Word(lobby + 0x174C), 2u);
  EXPECT_EQ(Word(Slot(lobby, 7) + 0xF0), 4001u);
  EXPECT_THAT(NewLines(), SizeIs(0));
}

TEST_F(Hooks, TheMediaCheckWaitsOnlyWhenAskedTo) {
  const struct {
    int line;
    const char* is_fast;
    uint32_t start, now, state;
  } rows[] = {
      {__LINE__, "false", 100, 2099, 4},        {__LINE__, "false", 100, 2100, 5},
      {__LINE__, "false", 0xFFFFFFFF, 1998, 4}, {__LINE__, "false", 0xFFFFFFFF, 1999, 5},
      {__LINE__, "true", 100, 100, 5},
  };
  for (const auto& row : rows) {
    ASSERT_TRUE(orvane::cvar::SetFlagByName("veyra_fast_media_verification", row.is_fast));
    const uint32_t sequence = New(16), clock = New(4);
    SetWord(sequence + 8, 3);
    for (const uint32_t tick : {row.start, row.now}) {
      SetWord(clock, tick);
      Call(stand_in::StepMediaVerification, sequence, clock);
    }
    EXPECT_EQ(Word(sequence + 8), row.state) << row.line;
  }
}

}  // namespace
}  // namespace veyra
