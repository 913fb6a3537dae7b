// A game of dice against another copy of the sample on the local network. The one with a file
// "host" in its folder waits for the one with a file "join". Without either nothing is sent.
//
// The other player may leave at any time. So only their arrival is waited for without end, and all
// that they send is checked.
#include "call.h"
#include "match_data.h"

namespace sample {
namespace {

constexpr uint32_t kTitle = 1;  // who calls the network library
constexpr uint32_t kInternet = 2;
constexpr uint32_t kStream = 1, kDatagrams = 2;
constexpr uint32_t kSocketLevel = 0xFFFF, kReuseAddress = 4, kReceiveTimeout = 0x1006;
constexpr uint32_t kWaitForAll = 8;
constexpr int kRounds = 10;

// Messages to the console's session service
constexpr uint32_t kCreate = 0xB0010, kDelete = 0xB0011, kJoin = 0xB0012;
constexpr uint32_t kStart = 0xB0014, kEnd = 0xB0015, kSearch = 0xB0016, kWriteStatistics = 0xB0025;

MatchData& Match(uint8_t* base) {
  return At<MatchData>(base, kMatchData);
}

bool Tell(PPCContext& ctx, uint8_t* base, uint32_t message, const auto& block) {
  return Call(ctx, base, __imp__XMsgInProcessCall, kGameInterface, message, &block, sizeof block) ==
         0;
}

bool Send(PPCContext& ctx, uint8_t* base, const auto& data) {
  return Call(ctx, base, __imp__NetDll_send, kTitle, Match(base).connection, &data, sizeof data,
              0) == sizeof data;
}
bool HasCome(PPCContext& ctx, uint8_t* base, bool is_whole) {
  if (!is_whole) Call(ctx, base, __imp__SamplePrint, Match(base).silence);
  return is_whole;
}
bool Receive(PPCContext& ctx, uint8_t* base, auto& data) {
  return HasCome(ctx, base,
                 Call(ctx, base, __imp__NetDll_recv, kTitle, Match(base).connection, &data,
                      sizeof data, kWaitForAll) == sizeof data);
}

uint32_t OpenSocket(PPCContext& ctx, uint8_t* base, uint32_t type) {
  const uint32_t socket = Call(ctx, base, __imp__NetDll_socket, kTitle, kInternet, type, 0);
  Call(ctx, base, __imp__NetDll_setsockopt, kTitle, socket, kSocketLevel, kReceiveTimeout,
       &Match(base).patience, 4);
  return socket;
}

// On the game's port.
uint32_t OpenMatchSocket(PPCContext& ctx, uint8_t* base, uint32_t type) {
  const MatchData& match = Match(base);
  const uint32_t socket = OpenSocket(ctx, base, type);
  Call(ctx, base, __imp__NetDll_setsockopt, kTitle, socket, kSocketLevel, kReuseAddress, &match.on,
       4);
  Call(ctx, base, __imp__NetDll_bind, kTitle, socket, &match.own_address, 16);
  return socket;
}

// For a quarter of a second.
void Pause(PPCContext& ctx, uint8_t* base) {
  be_u32& timer = Match(base).timer;
  timer = Call(ctx, base, __imp__SampleStartTimer, 250);
  Await(ctx, base, timer);
  Call(ctx, base, __imp__SampleClose, timer);
}

// Creates the session here, hosted or joined, with this machine's player in it.
bool EnterSession(PPCContext& ctx, uint8_t* base) {
  const MatchData& match = Match(base);
  return Tell(ctx, base, kCreate, match.create) && Tell(ctx, base, kJoin, match.join_self);
}

// The other says who it is, and hears who we are once it is a member.
bool HostMatch(PPCContext& ctx, uint8_t* base) {
  MatchData& match = Match(base);
  if (!EnterSession(ctx, base)) return false;
  Call(ctx, base, __imp__NetDll_XNetQosListen, kTitle, &match.info.id, &match.payload, 4, 0, 5);
  const uint32_t listener = OpenMatchSocket(ctx, base, kStream);
  const uint32_t failure = Call(ctx, base, __imp__NetDll_listen, kTitle, listener, 1);
  if (failure == 0) {
    Call(ctx, base, __imp__SamplePrint, match.hosting, MatchData::kPort);
    match.connection = Call(ctx, base, __imp__NetDll_accept, kTitle, listener, &match.other_address,
                            &match.address_size);
  }
  Call(ctx, base, __imp__NetDll_closesocket, kTitle, listener);
  return failure == 0 && Receive(ctx, base, match.other.xuid) &&
         Tell(ctx, base, kJoin, match.join_other) && Send(ctx, base, match.self.xuid);
}

void FindHost(PPCContext& ctx, uint8_t* base) {
  MatchData& match = Match(base);
  while (!Tell(ctx, base, kSearch, match.search) || match.result_count == 0) {
    Pause(ctx, base);  // without a network a search comes back at once
  }
}

// Gives whether the host has the payload of this game.
bool CheckPayload(PPCContext& ctx, uint8_t* base) {
  MatchData& match = Match(base);
  Call(ctx, base, __imp__NetDll_XNetQosLookup, kTitle, 1, 0, &match.session_id_address, 0, 0, 0, 0,
       0, 0, 0, 0, &match.qos_result);
  const uint32_t address = At<be_u32>(base, match.qos_result + 16);
  const uint32_t payload = address != 0 ? At<be_u32>(base, address).get() : 0;
  Call(ctx, base, __imp__NetDll_XNetQosRelease, kTitle, match.qos_result);
  Call(ctx, base, __imp__SamplePrint, match.found, match.info.address, payload);
  return payload == MatchData::kPayload;
}

bool JoinMatch(PPCContext& ctx, uint8_t* base) {
  MatchData& match = Match(base);
  FindHost(ctx, base);
  if (!CheckPayload(ctx, base) || !EnterSession(ctx, base)) return false;
  Call(ctx, base, __imp__NetDll_XNetXnAddrToInAddr, kTitle, &match.info.address, &match.info.id,
       &match.other_address.address);
  match.other_address.port = match.info.port;
  match.connection = OpenSocket(ctx, base, kStream);
  Call(ctx, base, __imp__NetDll_connect, kTitle, match.connection, &match.other_address, 16);
  if (!Receive(ctx, base, match.packet)) return false;
  Call(ctx, base, __imp__SamplePrint, match.handshake, match.packet[0]);
  if (!Send(ctx, base, match.self.xuid) || !Receive(ctx, base, match.other.xuid)) return false;

  // By now the host has advertised its session again, and the payload is still to be there.
  Pause(ctx, base);
  return CheckPayload(ctx, base);
}

// Each throws a die of eight sides and tells the other.
bool PlayRound(PPCContext& ctx, uint8_t* base) {
  MatchData& match = Match(base);
  be_u32& points = match.packet[0];
  Call(ctx, base, __imp__NetDll_XNetRandom, kTitle, &points, 4);
  points = points % 8 + 1;
  match.self.points += points;
  Call(ctx, base, __imp__NetDll_sendto, kTitle, match.dice, &points, 4, 0, &match.other_address,
       16);
  const uint32_t size =
      Call(ctx, base, __imp__NetDll_recvfrom, kTitle, match.dice, &points, 4, 0, 0, 0);
  if (!HasCome(ctx, base, size == 4)) return false;
  match.other.points += points;
  return true;
}

// Over the connection both make sure that they have counted alike.
bool PlayMatch(PPCContext& ctx, uint8_t* base) {
  MatchData& match = Match(base);
  if (!Tell(ctx, base, kStart, match.whole_session)) return false;
  match.other_address.port = MatchData::kPort;
  for (int round = 0; round < kRounds; ++round) {
    if (!PlayRound(ctx, base)) return false;
  }
  be_u32& count = match.packet[0];
  if (!Send(ctx, base, match.self.points) || !Receive(ctx, base, count)) return false;
  Call(ctx, base, __imp__SamplePrint, match.outcome, match.self.points, count);
  Tell(ctx, base, kWriteStatistics, match.self);
  Tell(ctx, base, kWriteStatistics, match.other);
  return Tell(ctx, base, kEnd, match.whole_session) && count == match.other.points;
}

}  // namespace

void ShowNetwork(PPCContext& ctx, uint8_t* base) {
  MatchData& match = Match(base);
  match.create.is_host = Call(ctx, base, __imp__SampleHasFile, match.host_path);
  if (match.create.is_host == 0 && !Call(ctx, base, __imp__SampleHasFile, match.join_path)) {
    ctx.r3 = 1;
    return;
  }
  Call(ctx, base, __imp__XamUserGetXUID, 0, 7, &match.self.xuid);  // of any kind
  match.dice = OpenMatchSocket(ctx, base, kDatagrams);
  const bool is_connected = match.create.is_host != 0 ? HostMatch(ctx, base) : JoinMatch(ctx, base);
  const bool is_fair = is_connected && PlayMatch(ctx, base);
  const bool is_deleted = Tell(ctx, base, kDelete, match.whole_session);
  for (const be_u32& socket : {match.connection, match.dice}) {
    Call(ctx, base, __imp__NetDll_closesocket, kTitle, socket);
  }
  ctx.r3 = is_fair && is_deleted;
}

}  // namespace sample
