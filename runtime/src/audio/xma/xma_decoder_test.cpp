// The decoder's registers and exports.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/kernel/imports.h>
#include <orvane/ppc/global_region.h>
#include <orvane/ppc/instructions.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <span>
#include <thread>

#include "audio/testing/xma_runtime.h"
#include "testing/long_tests.h"

namespace orvane::audio {
namespace {

class XmaDecoderTest : public ::testing::Test, protected testing::XmaRuntime {
 protected:
  // The byte-reversed load undoes the swap in ReadRegister, so tests compare plain numbers. Write
  // does the same for stores.
  uint32_t Read(uint32_t offset) {
    return ppc::lwbrx(memory().virtual_membase(), 0x7FEA0000 + offset);
  }
  void Write(uint32_t offset, uint32_t value) {
    ppc::stwbrx(memory().virtual_membase(), value, 0x7FEA0000 + offset);
  }
  // Calls an export as translated code would: arguments go in r3 to r5, and the low 32 bits of r3
  // are the result.
  uint32_t Call(PPCFunc* function, uint32_t r3, uint32_t r4 = 0, uint32_t r5 = 0) {
    PPCContext context{};
    context.r3 = r3, context.r4 = r4, context.r5 = r5;
    function(context, memory().virtual_membase());
    return static_cast<uint32_t>(context.r3);
  }
  // Offset 0x1940 is register 0x650, the first of the kick group, and bit 0 is context 0.
  // WriteRegister expects a swapped value.
  static void KickByCall(XmaDecoderTest& test) {
    test.decoder().WriteRegister(0x1940, ByteSwap(1u));
  }
  // Like translated code it has nothing to clean up, so it may be left at its store.
  [[gnu::no_sanitize("address", "undefined")]] static void KickByFault(XmaDecoderTest& test) {
    *reinterpret_cast<volatile uint32_t*>(test.memory().virtual_membase() + 0x7FEA1940) = 1;
  }
  // So that a pass, which finds packets and no valid buffer, leaves a trace.
  void Arm(uint32_t context) {
    XMA_CONTEXT_DATA data = Describe(0, false, 4);
    data.input_buffer_0_packet_count = 1;
    Record(context).Store(data);
  }
  // Holds only for a record that Arm has prepared, since the pass shows itself by dropping the
  // output buffer's valid bit.
  bool WasWorked(uint32_t context) { return !Record(context).Load().output_buffer_valid; }
};

TEST_F(XmaDecoderTest, RegistersNameContextsByBits) {
  std::vector<uint32_t> contexts;
  while (const uint32_t context = decoder().AllocateContext()) contexts.push_back(context);
  // The loop ended because AllocateContext gives 0 once every context is taken.
  ASSERT_EQ(contexts.size(), 320u);
  EXPECT_EQ(Read(0x1800), ValueOf(memory().PhysicalAddressOf(contexts[0])));
  for (const uint32_t context : contexts) Arm(context);
  Write(0x1940, 5);
  // Register 0x659 is the tenth of its group, so its bits start at context 9 * 32 = 288. Bits 0
  // and 31 are then 288 and 319.
  Write(0x1964, 0x80000001);
  for (size_t id = 0; id < contexts.size(); ++id) {
    EXPECT_EQ(WasWorked(contexts[id]), id == 0 || id == 2 || id == 288 || id == 319) << id;
  }
  // Register 0x6A1 is the second of the clear group: 32 + 5 = 37. Clearing puts the read offset at
  // bit 32, not at 0.
  Write(0x1A84, 0x20);
  EXPECT_EQ(Record(contexts[37]).Load().input_buffer_read_offset, 32u);

  decoder().ReleaseContext(contexts[70]);
  // This address lies past the last record and releases nothing, which leaves 70 as the one free
  // context.
  decoder().ReleaseContext(contexts[319] + 64);
  EXPECT_EQ(Record(contexts[70]).Load().output_buffer_address, 0u);
  EXPECT_EQ(decoder().AllocateContext(), contexts[70]);

  EXPECT_EQ(Read(0x1818), 1u);
  // Offset 0x181C holds the next index. Reading 0x1818 returns it and moves it on, and after 319
  // it wraps to 0.
  Write(0x181C, 319);
  EXPECT_EQ(Read(0x1818), 319u);
  EXPECT_EQ(Read(0x1818), 0u);
}

TEST_F(XmaDecoderTest, EveryKickReturnsAndNoneEarly) {
  const uint32_t shared = decoder().AllocateContext();
  {
    // The threads join at the end of this block, before the decoder is shut down below.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      // The capture is evaluated on the main thread, so each thread starts with a context of its
      // own.
      threads.emplace_back([&, own = decoder().AllocateContext(), i] {
        for (int round = 0; round < testing::Rounds(300, 25'000); ++round) {
          Arm(own);
          // Thread 0 keeps disabling the shared context while the others kick it, so commands and
          // passes overlap in many orders.
          decoder().SendCommand(i ? XmaDecoder::Command::kKick : XmaDecoder::Command::kLock,
                                shared);
          Kick(own);
          // Checked as soon as the kick returns. A kick released by a pass that had begun before
          // it could fail here.
          ASSERT_TRUE(WasWorked(own));
        }
      });
    }
  }
  {
    // The kick below waits for the worker while this thread holds the global mutex. If the worker
    // needed that mutex to write the watched record, neither would ever go on.
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    memory().WatchPhysicalRange(memory().PhysicalAddressOf(shared), 64, true, false);
    Arm(shared);
    Write(0x1940, 0x8001);  // the second is not allocated
    EXPECT_TRUE(WasWorked(shared));
  }
  audio().Shutdown();
  // After the shutdown a kick must return at once, as there is no worker to wait for. It is called
  // directly because the window is closed.
  decoder().WriteRegister(0x1940, ByteSwap(1u));
  // Shutdown leaves the register's value alone, so a 0 shows that the load no longer reaches the
  // decoder.
  EXPECT_EQ(Read(0x1800), 0u);
}

// Threads are ended at arbitrary points of a kick, also while they wait for the pass. Later rounds
// kick the same decoder, so a lock left held would hang them.
TEST_F(XmaDecoderTest, AThreadCanBeEndedWhileItKicks) {
  decoder().AllocateContext();
  for (int round = 0; round < testing::Rounds(20, 200); ++round) {
    const auto kick = round % 2 ? &KickByFault : &KickByCall;
    // The thread is left to finish 0 to 4 kicks first, depending on the round, so that the end
    // comes at different stages.
    std::atomic<int> kicks = 0;
    const auto thread = system::make_object<system::XHostThread>(kernel_state(), 0x10000, 0, [&] {
      for (;; ++kicks) kick(*this);
      return 0;
    });
    thread->Create();
    while (kicks < round % 5) std::this_thread::yield();
    thread->Terminate(0);
    // The thread uses this round's local variables by reference, so it must be gone before they
    // are.
    EXPECT_FALSE(thread->is_running());
    thread->ReleaseHandle();
  }
}

TEST_F(XmaDecoderTest, ExportsMakeAndChangeRecords) {
  const uint32_t word = memory().SystemAlloc(4, 32), init_address = memory().SystemAlloc(64, 32);
  ASSERT_EQ(Call(__imp__XMACreateContext, word), 0u);
  const uint32_t context = *memory().TranslateVirtual<be_u32>(word);
  auto& init = *memory().TranslateVirtual<XMA_CONTEXT_INIT>(init_address);
  init = {0, 0x1003, 0xA0200000, 5, 500, 0, 0x28, 9, 0x12, 7, 6, {0x4000041, 0x50, 3, 9, 10}};
  EXPECT_EQ(Call(__imp__XMAInitializeContext, context, init_address), 0x80000000u);
  // The output address is the one change between the refused call and the accepted one.
  init.output_buffer_address = 0xE0300000;
  ASSERT_EQ(Call(__imp__XMAInitializeContext, context, init_address), 0u);
  const std::span words(memory().TranslateVirtual<be_u32>(context), 10);
  // Values are cut to the width of their fields: the packet count 0x1003 leaves 3, and the loop
  // start 0x4000041 leaves 0x41. Addresses become physical, and 0xE0300000 gives 0x301000 because
  // that window is shifted by 0x1000.
  EXPECT_THAT(words, ::testing::ElementsAre(0x02003003, 0x30244005, 32, 0x41, 0x50, 0, 0x200000,
                                            0x301000, 0, 0));

  // Sets bits above the 26-bit offsets. The calls below must keep those in word 2 and read those
  // in word 4 as metadata: 0x14000000 >> 26 = 5.
  words[2] = 0x10000000;
  words[4] = 0x14000000;
  // The rows run in order on one record, and later ones read what earlier ones set. The line
  // number tells which row failed.
  const struct {
    int line;
    PPCFunc* function;
    uint32_t r4, r5, result;
  } kCalls[] = {
      {__LINE__, __imp__XMASetInputBuffer0, 0x40000000, 1, 0x80000000},
      {__LINE__, __imp__XMASetInputBuffer0, 0xC0100000, 0x1002, 0},
      {__LINE__, __imp__XMASetInputBufferReadOffset, 0xFC000123, 0, 0},
      {__LINE__, __imp__XMAGetInputBufferReadOffset, 0, 0, 0x123},
      {__LINE__, __imp__XMASetInputBuffer1Valid, 0, 0, 0},
      {__LINE__, __imp__XMAIsInputBuffer0Valid, 0, 0, 0},
      {__LINE__, __imp__XMAIsInputBuffer1Valid, 0, 0, 1},
      {__LINE__, __imp__XMASetOutputBufferReadOffset, 33, 0, 0},
      {__LINE__, __imp__XMAGetOutputBufferReadOffset, 0, 0, 1},
      {__LINE__, __imp__XMAGetPacketMetadata, 0, 0, 5},
      {__LINE__, __imp__XMABlockWhileInUse, 0, 0, 0},
      {__LINE__, __imp__XMADisableContext, 0, 0, 0},
      {__LINE__, __imp__XMASetOutputBufferValid, 0, 0, 0},
      {__LINE__, __imp__XMAIsOutputBufferValid, 0, 0, 1},
  };
  for (const auto& c : kCalls)
    EXPECT_EQ(Call(c.function, context, c.r4, c.r5), c.result) << "line " << c.line;
  // Setting the read offset 0xFC000123 changed only the low 26 bits of word 2. The output offset
  // 33 was cut to five bits, which leaves 1.
  EXPECT_THAT(words, ::testing::ElementsAre(0x02203002, 0xB0244005, 0x10000123, 0x41, 0x14000000,
                                            0x100000, 0x200000, 0x301000, 0, 1));

  Arm(context);
  Call(__imp__XMAEnableContext, context);
  EXPECT_TRUE(WasWorked(context));
  Call(__imp__XMAReleaseContext, context);
  EXPECT_THAT(words, ::testing::Each(0));
}

// A game cuts a loud sound off, and uses the context for silence.
TEST_F(XmaDecoderTest, AContextThatIsUsedAgainHasNothingOfItsLastSound) {
  const uint32_t word = memory().SystemAlloc(4, 32), init_address = memory().SystemAlloc(64, 32);
  *memory().TranslateVirtual<XMA_CONTEXT_INIT>(init_address) = {
      .input_buffer_0_address = 0xA0000000 + kInput[0],
      .input_buffer_0_packet_count = 1,
      .output_buffer_address = 0xA0000000 + kOutput,
      .output_buffer_block_count = 30,
      .sample_rate_code = 3};
  const auto create = [&] {
    EXPECT_EQ(Call(__imp__XMACreateContext, word), 0u);
    return uint32_t{*memory().TranslateVirtual<be_u32>(word)};
  };
  const uint32_t context = create();
  // Plays 20 frames of one constant level and returns the largest sample in the output. Enabling
  // returns after the pass, so the output can be read at once.
  const auto play_loudest = [&](float level) {
    const xma_writer::Samples samples(20 * xma_writer::kFrameSampleCount, level);
    const auto stream = xma_writer::Pack(xma_writer::EncodeFrames(48000, {samples}));
    std::ranges::copy(stream.packets, Physical(kInput[0]));
    Call(__imp__XMASetInputBuffer0, context, 0xA0000000 + kInput[0], stream.packet_count());
    Call(__imp__XMASetInputBuffer0Valid, context);
    Call(__imp__XMASetOutputBufferValid, context);
    Call(__imp__XMAEnableContext, context);
    int loudest = 0;
    for (const be_i16 sample : std::span(reinterpret_cast<be_i16*>(Physical(kOutput)), 30 * 128))
      loudest = std::max(loudest, std::abs(int{sample}));
    return loudest;
  };

  Call(__imp__XMAInitializeContext, context, init_address);
  // Kept from before the first sound, to be written back later in place of an initializing call.
  const XMA_CONTEXT_DATA fresh_record = Record(context).Load();
  // A level of 0.9 is about 29,490 of 32,767, which leaves room for coding loss.
  EXPECT_GT(play_loudest(0.9f), 20'000);
  // Frames overlap with the one before, so decoder state kept from the loud sound would be heard
  // in the silence.
  Call(__imp__XMAInitializeContext, context, init_address);
  EXPECT_EQ(play_loudest(0), 0);

  // Games may also write the record of a new context themselves.
  Call(__imp__XMAInitializeContext, context, init_address);
  EXPECT_GT(play_loudest(0.9f), 20'000);
  Call(__imp__XMAReleaseContext, context);
  // It must be the same context, or the silence would prove nothing about leftovers.
  ASSERT_EQ(create(), context);
  Record(context).Store(fresh_record);
  EXPECT_EQ(play_loudest(0), 0);
}

TEST_F(XmaDecoderTest, ClientsGetHandlesUntilAllSlotsAreTaken) {
  const uint32_t client = memory().SystemAlloc(12, 32), handle = client + 8;
  be_u32* const words = memory().TranslateVirtual<be_u32>(client);
  EXPECT_EQ(Call(__imp__XAudioRegisterRenderDriverClient, client, handle), 0x80070057u);
  // The first word is all that changes between the refused call and the accepted ones.
  words[0] = 0x82000000;
  for (uint32_t index = 0; index < 8; ++index) {
    ASSERT_EQ(Call(__imp__XAudioRegisterRenderDriverClient, client, handle), 0u);
    // A handle is a fixed upper half with the slot number in the lower half.
    EXPECT_EQ(words[2], 0x41550000 | index);
  }
  EXPECT_TRUE(XFailed(Call(__imp__XAudioRegisterRenderDriverClient, client, handle)));
  // All three calls succeed, but only the second handle has both the right upper half and a slot
  // that exists. So slot 2 alone becomes free, and the next client gets it.
  for (const uint32_t any : {0x12340002, 0x41550002, 0x41550008}) {
    EXPECT_EQ(Call(__imp__XAudioUnregisterRenderDriverClient, any), 0u);
    EXPECT_EQ(Call(__imp__XAudioSubmitRenderDriverFrame, any, client), 0u);
  }
  ASSERT_EQ(Call(__imp__XAudioRegisterRenderDriverClient, client, handle), 0u);
  EXPECT_EQ(words[2], 0x41550002u);

  Call(__imp__XAudioGetSpeakerConfig, client);
  Call(__imp__XAudioGetVoiceCategoryVolume, 0, client + 4);
  Call(__imp__XAudioGetVoiceCategoryVolumeChangeMask, 0, handle);
  // The middle word, 0x3F800000, is 1.0 as a float.
  EXPECT_THAT(std::span(words, 3), ::testing::ElementsAre(0x00010001, 0x3F800000, 0));
}

}  // namespace
}  // namespace orvane::audio
