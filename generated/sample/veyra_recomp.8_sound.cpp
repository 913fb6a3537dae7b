// A tune from an XMA context, which goes on as long as the game does. As games do, it writes the
// context's record and the decoder's registers itself.
#include "call.h"
#include "tune.h"

namespace sample {
namespace {

constexpr uint32_t kContextArrayRegister = 0x7FEA1800;
constexpr uint32_t kFirstKickRegister = 0x7FEA1940;
constexpr uint32_t kFirstFrames = 4;  // as many as even the silent driver asks for

// The decoder's own record of what to decode.
struct ContextRecord {
  be_u32 words[16];
};

uint32_t PhysicalAddressOf(uint32_t address) {
  return address & 0x1FFFFFFF;
}

// Gives whether the tune is there and its context is ready to be kicked.
bool LoadTune(PPCContext& ctx, uint8_t* base, Jukebox& jukebox) {
  TuneFile& tune = jukebox.tune;
  if (Call(ctx, base, __imp__SampleReadFile, ADDRESS_OF(tune_path), &tune, sizeof tune) !=
          sizeof tune ||
      Call(ctx, base, __imp__XMACreateContext, &jukebox.context) != 0) {
    return false;
  }
  auto& [words] = At<ContextRecord>(base, jukebox.context);
  words[0] = 0x009FF000 | tune.packet_count;  // an endless loop over valid input, into two blocks
  words[1] = 0x1820C000;  // mono at 48,000 Hz, two blocks a step, whole frames at the loop
  words[4] = tune.loop_end_offset;
  words[5] = PhysicalAddressOf(ToGuest(base, &tune));
  words[7] = PhysicalAddressOf(ToGuest(base, &jukebox.ring));

  // The record's place in the decoder's array gives its register and its bit.
  const auto array = static_cast<uint32_t>(lwbrx(base, kContextArrayRegister));
  const uint32_t index =
      (PhysicalAddressOf(jukebox.context) + 0x1000 - array) / sizeof(ContextRecord);
  jukebox.kick_register = kFirstKickRegister + index / 32 * 4;
  jukebox.kick_bit = 1u << index % 32;
  return true;
}

}  // namespace

void ShowSound(PPCContext& ctx, uint8_t* base) {
  struct Variables {
    be_u32 routine, argument;
  };
  auto& jukebox = At<Jukebox>(base, Call(ctx, base, __imp__SampleAllocate, sizeof(Jukebox)));
  if (!LoadTune(ctx, base, jukebox)) {
    ctx.r3 = 0;
    return;
  }
  jukebox.first_frames_event = Call(ctx, base, __imp__SampleCreateEvent);
  auto& client = VariablesOf<Variables>(base);
  client = {kPlayFrameAddress, ToGuest(base, &jukebox)};
  const uint32_t no_sound =
      Call(ctx, base, __imp__XAudioRegisterRenderDriverClient, &client, &jukebox.driver);
  if (!no_sound) Await(ctx, base, jukebox.first_frames_event);
  Call(ctx, base, __imp__SamplePrint, no_sound ? ADDRESS_OF(no_sound) : ADDRESS_OF(sound),
       jukebox.tune.packet_count);
  ctx.r3 = 1;
}

// The client's routine: has the ring filled, and submits it on the two front channels.
void PlayFrame(PPCContext& ctx, uint8_t* base) {
  auto& jukebox = At<Jukebox>(base, At<be_u32>(base, ctx.r3));
  At<ContextRecord>(base, jukebox.context).words[1] |= 0x80000000;  // the ring is valid again
  stwbrx(base, jukebox.kick_bit, jukebox.kick_register);

  const float scale = At<be_f32>(base, ADDRESS_OF(sample_scale));
  for (size_t i = 0; i < std::size(jukebox.ring); ++i) {
    const float sample = jukebox.ring[i] * scale;
    jukebox.frame.samples[0][i] = jukebox.frame.samples[1][i] = sample;
  }
  Call(ctx, base, __imp__XAudioSubmitRenderDriverFrame, jukebox.driver, &jukebox.frame);

  jukebox.frame_count += 1;
  if (jukebox.frame_count == kFirstFrames) {
    Call(ctx, base, __imp__NtSetEvent, jukebox.first_frames_event, 0);
  }
}

}  // namespace sample
