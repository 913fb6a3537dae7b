// A game of dice against another copy of the sample on the local network. The one with a file
// "host" in its folder waits for the one with a file "join". Without either nothing is sent.
//
// Most calls answer 0 when they succeed, so their results are gathered with `or`.
#include "veyra_recomp.h"
#include "match_data.h"

namespace sample {

// r28: datagram socket, r29: connection, r30: rounds left, r31: failures.
void ShowNetwork(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<28>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.r3 = MATCH(host_path);
  ctx.lr = 0x82187014;
  __imp__SampleHasFile(ctx, base);
  ctx.r30 = ctx.r3;
  stw(base, ctx.r30, MATCH(create.is_host));
  ctx.r3 = MATCH(join_path);
  ctx.lr = 0x82187024;
  __imp__SampleHasFile(ctx, base);
  ctx.r11 = ctx.r3 | ctx.r30;
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 0);
  ctx.r31 = 0;
  if (ctx.cr0.eq) goto end;

  ctx.r3 = 0;
  ctx.r4 = 7;  // of any kind
  ctx.r5 = MATCH(self.xuid);
  ctx.lr = 0x8218703C;
  __imp__XamUserGetXUID(ctx, base);
  ctx.r3 = 2;
  ctx.lr = 0x82187044;
  OpenMatchSocket(ctx, base);  // for datagrams
  ctx.r28 = ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, 0);
  if (ctx.cr0.eq) goto join;
  ctx.lr = 0x82187054;
  HostMatch(ctx, base);
  goto connected;
join:
  ctx.lr = 0x8218705C;
  JoinMatch(ctx, base);
connected:
  ctx.r29 = ctx.r3;
  ctx.r31 = 1;
  ctx.cr0 = cmplw(ctx.xer, ctx.r29, 0);
  if (ctx.cr0.eq) goto end;

  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0014;
  ctx.r5 = MATCH(whole_session);
  ctx.r6 = 16;
  ctx.lr = 0x82187080;
  __imp__XMsgInProcessCall(ctx, base);  // starts the session
  ctx.r31 = ctx.r3;
  ctx.r11 = MatchData::kPort;
  sth(base, ctx.r11, MATCH(other_address.port));
  ctx.r30 = 10;
round:
  ctx.r3 = ctx.r28;
  ctx.lr = 0x82187098;
  PlayRound(ctx, base);
  ctx.r30 = ctx.r30 - 1;
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, 0);
  if (!ctx.cr0.eq) goto round;

  // Over the connection both make sure that they have counted alike.
  ctx.r3 = 1;
  ctx.r4 = ctx.r29;
  ctx.r5 = MATCH(self.points);
  ctx.r6 = 4;
  ctx.r7 = 0;
  ctx.lr = 0x821870BC;
  __imp__NetDll_send(ctx, base);
  ctx.r3 = 1;
  ctx.r4 = ctx.r29;
  ctx.r5 = MATCH(packet);
  ctx.r6 = 4;
  ctx.r7 = 8;
  ctx.lr = 0x821870D4;
  __imp__NetDll_recv(ctx, base);  // waits for all
  ctx.r10 = lwz(base, MATCH(packet));
  ctx.r11 = lwz(base, MATCH(other.points));
  ctx.r11 = ctx.r11 ^ ctx.r10;
  ctx.r31 = ctx.r31 | ctx.r11;
  ctx.r3 = MATCH(outcome);
  ctx.r4 = lwz(base, MATCH(self.points));
  ctx.r5 = ctx.r10;
  ctx.lr = 0x821870F4;
  __imp__SamplePrint(ctx, base);

  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0025;
  ctx.r5 = MATCH(self);
  ctx.r6 = 20;
  ctx.lr = 0x82187108;
  __imp__XMsgInProcessCall(ctx, base);  // writes statistics
  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0025;
  ctx.r5 = MATCH(other);
  ctx.r6 = 20;
  ctx.lr = 0x8218711C;
  __imp__XMsgInProcessCall(ctx, base);
  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0015;
  ctx.r5 = MATCH(whole_session);
  ctx.r6 = 16;
  ctx.lr = 0x82187130;
  __imp__XMsgInProcessCall(ctx, base);  // ends the session
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0011;
  ctx.r5 = MATCH(whole_session);
  ctx.r6 = 16;
  ctx.lr = 0x82187148;
  __imp__XMsgInProcessCall(ctx, base);  // deletes it
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = ctx.r29;
  ctx.lr = 0x82187158;
  __imp__NetDll_closesocket(ctx, base);
  ctx.r3 = 1;
  ctx.r4 = ctx.r28;
  ctx.lr = 0x82187164;
  __imp__NetDll_closesocket(ctx, base);
end:
  ctx.r11 = cntlzw(ctx.r31);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<28>(ctx, base);
}

// (type), gives a socket on the game's port.
void OpenMatchSocket(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.r31 = ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = 2;
  ctx.r5 = ctx.r31;
  ctx.r6 = 0;
  ctx.lr = 0x82187224;
  __imp__NetDll_socket(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = ctx.r31;
  ctx.r5 = 0xFFFF;
  ctx.r6 = 4;
  ctx.r7 = MATCH(join_self.count);
  ctx.r8 = 4;
  ctx.lr = 0x82187244;
  __imp__NetDll_setsockopt(ctx, base);  // the port may be reused
  ctx.r3 = 1;
  ctx.r4 = ctx.r31;
  ctx.r5 = MATCH(own_address);
  ctx.r6 = 16;
  ctx.lr = 0x82187258;
  __imp__NetDll_bind(ctx, base);
  ctx.r3 = ctx.r31;
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<31>(ctx, base);
}

// Gives the connection to the player who joined, or 0.
void HostMatch(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<29>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.lr = 0x82187310;
  EnterSession(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = MATCH(info.id);
  ctx.r5 = MATCH(payload);
  ctx.r6 = 4;
  ctx.r7 = 0;
  ctx.r8 = 5;
  ctx.lr = 0x82187330;
  __imp__NetDll_XNetQosListen(ctx, base);
  ctx.r3 = 1;
  ctx.lr = 0x82187338;
  OpenMatchSocket(ctx, base);  // for a stream
  ctx.r30 = ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = ctx.r30;
  ctx.r5 = 1;
  ctx.lr = 0x8218734C;
  __imp__NetDll_listen(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r3 = MATCH(hosting);
  ctx.r4 = MatchData::kPort;
  ctx.lr = 0x8218735C;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = 1;
  ctx.r4 = ctx.r30;
  ctx.r5 = MATCH(other_address);
  ctx.r6 = MATCH(address_size);
  ctx.lr = 0x82187370;
  __imp__NetDll_accept(ctx, base);
  ctx.r29 = ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = ctx.r30;
  ctx.lr = 0x82187380;
  __imp__NetDll_closesocket(ctx, base);

  // The other says who it is, and hears who we are once it is a member.
  ctx.r3 = 1;
  ctx.r4 = ctx.r29;
  ctx.r5 = MATCH(other.xuid);
  ctx.r6 = 8;
  ctx.r7 = 8;
  ctx.lr = 0x82187398;
  __imp__NetDll_recv(ctx, base);
  ctx.r11 = ctx.r3 ^ 8;
  ctx.r31 = ctx.r31 | ctx.r11;
  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0012;
  ctx.r5 = MATCH(join_other);
  ctx.r6 = 20;
  ctx.lr = 0x821873B4;
  __imp__XMsgInProcessCall(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = ctx.r29;
  ctx.r5 = MATCH(self.xuid);
  ctx.r6 = 8;
  ctx.r7 = 0;
  ctx.lr = 0x821873D0;
  __imp__NetDll_send(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  ctx.r3 = ctx.r29;
  if (!ctx.cr0.eq) ctx.r3 = 0;
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<29>(ctx, base);
}

// Gives the connection to the host, or 0.
void JoinMatch(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.lr = 0x82187510;
  FindHost(ctx, base);
  ctx.lr = 0x82187514;
  CheckPayload(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.lr = 0x82187518;
  EnterSession(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = MATCH(info.address);
  ctx.r5 = MATCH(info.id);
  ctx.r6 = MATCH(other_address.address);
  ctx.lr = 0x82187530;
  __imp__NetDll_XNetXnAddrToInAddr(ctx, base);
  ctx.r11 = lhz(base, MATCH(info.port));
  sth(base, ctx.r11, MATCH(other_address.port));
  ctx.r3 = 1;
  ctx.r4 = 2;
  ctx.r5 = 1;
  ctx.r6 = 0;
  ctx.lr = 0x8218754C;
  __imp__NetDll_socket(ctx, base);
  ctx.r30 = ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = ctx.r30;
  ctx.r5 = MATCH(other_address);
  ctx.r6 = 16;
  ctx.lr = 0x82187564;
  __imp__NetDll_connect(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;

  ctx.r3 = 1;
  ctx.r4 = ctx.r30;
  ctx.r5 = MATCH(packet);
  ctx.r6 = 24;
  ctx.r7 = 8;
  ctx.lr = 0x82187580;
  __imp__NetDll_recv(ctx, base);
  ctx.r3 = MATCH(handshake);
  ctx.r4 = lwz(base, MATCH(packet));
  ctx.lr = 0x8218758C;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = 1;
  ctx.r4 = ctx.r30;
  ctx.r5 = MATCH(self.xuid);
  ctx.r6 = 8;
  ctx.r7 = 0;
  ctx.lr = 0x821875A4;
  __imp__NetDll_send(ctx, base);
  ctx.r3 = 1;
  ctx.r4 = ctx.r30;
  ctx.r5 = MATCH(other.xuid);
  ctx.r6 = 8;
  ctx.r7 = 8;
  ctx.lr = 0x821875BC;
  __imp__NetDll_recv(ctx, base);

  // By now the host has advertised its session anew, and the payload is still to be there.
  ctx.lr = 0x821875C0;
  Pause(ctx, base);
  ctx.lr = 0x821875C4;
  CheckPayload(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  ctx.r3 = ctx.r30;
  if (!ctx.cr0.eq) ctx.r3 = 0;
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<30>(ctx, base);
}

// Creates the session here, hosted or joined, with this machine's player in it. Gives 0.
void EnterSession(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0010;
  ctx.r5 = MATCH(create);
  ctx.r6 = 28;
  ctx.lr = 0x82187720;
  __imp__XMsgInProcessCall(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0012;
  ctx.r5 = MATCH(join_self);
  ctx.r6 = 20;
  ctx.lr = 0x82187738;
  __imp__XMsgInProcessCall(ctx, base);
  ctx.r3 = ctx.r3 | ctx.r31;
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<31>(ctx, base);
}

// Searches until there is a session.
void FindHost(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -160);

search:
  ctx.r3 = 0xFB;
  ctx.r4 = 0xB0016;
  ctx.r5 = MATCH(search);
  ctx.r6 = 32;
  ctx.lr = 0x82187820;
  __imp__XMsgInProcessCall(ctx, base);
  ctx.r11 = lwz(base, MATCH(result_count));
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 0);
  if (!ctx.cr0.eq) goto found;
  // Without a network a search comes back at once.
  ctx.lr = 0x82187830;
  Pause(ctx, base);
  goto search;
found:
  ctx.r1 = ctx.r1 + 160;
  return RestoreGprs<31>(ctx, base);
}

// Gives 0 when the host has the payload of this game.
void CheckPayload(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -160);

  // Probes, rate, flags and event are left out; these arguments and the last go on the stack.
  ctx.r11 = 0;
  stw(base, ctx.r11, ctx.r1 + 84);
  stw(base, ctx.r11, ctx.r1 + 92);
  stw(base, ctx.r11, ctx.r1 + 100);
  stw(base, ctx.r11, ctx.r1 + 108);
  ctx.r11 = MATCH(qos_result);
  stw(base, ctx.r11, ctx.r1 + 116);
  ctx.r3 = 1;
  ctx.r4 = 1;
  ctx.r5 = 0;
  ctx.r6 = MATCH(session_id_address);
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x82187998;
  __imp__NetDll_XNetQosLookup(ctx, base);
  ctx.r11 = lwz(base, MATCH(qos_result));
  ctx.r31 = lwz(base, ctx.r11 + 16);
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  if (!ctx.cr0.eq) ctx.r31 = lwz(base, ctx.r31);
  ctx.r3 = 1;
  ctx.r4 = ctx.r11;
  ctx.lr = 0x821879B4;
  __imp__NetDll_XNetQosRelease(ctx, base);
  ctx.r3 = MATCH(found);
  ctx.r4 = lwz(base, MATCH(info.address));
  ctx.r5 = ctx.r31;
  ctx.lr = 0x821879C4;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = ctx.r31 ^ MatchData::kPayload;
  ctx.r1 = ctx.r1 + 160;
  return RestoreGprs<31>(ctx, base);
}

// For a quarter of a second.
void Pause(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.r3 = 250;
  ctx.lr = 0x82187B34;
  __imp__SampleStartTimer(ctx, base);
  stw(base, ctx.r3, ctx.r1 + 80);
  ctx.r3 = 1;
  ctx.r4 = ctx.r1 + 80;
  ctx.r5 = 1;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x82187B54;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  ctx.r3 = lwz(base, ctx.r1 + 80);
  ctx.lr = 0x82187B5C;
  __imp__SampleClose(ctx, base);
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<31>(ctx, base);
}

// (datagram socket). Each throws a die of eight sides and tells the other.
void PlayRound(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.r31 = ctx.r3;
  ctx.r3 = 1;
  ctx.r4 = MATCH(packet);
  ctx.r5 = 4;
  ctx.lr = 0x82187A20;
  __imp__NetDll_XNetRandom(ctx, base);
  ctx.r10 = lwz(base, MATCH(packet));
  ctx.r10 = rlwinm(ctx.r10, 0, 29, 31);
  ctx.r10 = ctx.r10 + 1;
  stw(base, ctx.r10, MATCH(packet));
  ctx.r11 = lwz(base, MATCH(self.points));
  ctx.r11 = ctx.r11 + ctx.r10;
  stw(base, ctx.r11, MATCH(self.points));
  ctx.r3 = 1;
  ctx.r4 = ctx.r31;
  ctx.r5 = MATCH(packet);
  ctx.r6 = 4;
  ctx.r7 = 0;
  ctx.r8 = MATCH(other_address);
  ctx.r9 = 16;
  ctx.lr = 0x82187A5C;
  __imp__NetDll_sendto(ctx, base);
  ctx.r3 = 1;
  ctx.r4 = ctx.r31;
  ctx.r5 = MATCH(packet);
  ctx.r6 = 4;
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.r9 = 0;
  ctx.lr = 0x82187A7C;
  __imp__NetDll_recvfrom(ctx, base);
  ctx.r10 = lwz(base, MATCH(packet));
  ctx.r11 = lwz(base, MATCH(other.points));
  ctx.r11 = ctx.r11 + ctx.r10;
  stw(base, ctx.r11, MATCH(other.points));
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<31>(ctx, base);
}

}  // namespace sample
