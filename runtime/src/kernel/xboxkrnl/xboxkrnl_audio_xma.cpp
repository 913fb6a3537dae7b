// The XMA decoder's contexts, and single fields of their records. Games may also write records and
// registers themselves.
#include <orvane/audio/xma/xma_context_data.h>
#include <orvane/audio/xma/xma_decoder.h>
#include <orvane/core/log.h>
#include <orvane/kernel/export.h>
#include <orvane/platform/thread.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>

#include <optional>

#include "xboxkrnl_audio.h"

namespace orvane::kernel::xboxkrnl {
namespace {

using audio::XMA_CONTEXT_DATA;
using audio::XmaDecoder;
using Context = MappedPtr<audio::XmaContextRecord>;

// The exports below answer with this when there is no decoder, when the context is no record, or
// when an address cannot be translated.
constexpr u32 kFailure = 0x80000000;

// Null when either the audio system or its decoder is missing, so one check covers both.
XmaDecoder* FindDecoder() {
  audio::AudioSystem* const audio = FindAudioSystem();
  return audio ? audio->xma_decoder() : nullptr;
}

// Failure means only that there is no decoder. How the command itself went is not reported.
u32 Send(XmaDecoder::Command command, Context context) {
  XmaDecoder* const decoder = FindDecoder();
  if (!decoder) return kFailure;
  decoder->SendCommand(command, context.guest_address);
  return X_STATUS_SUCCESS;
}

// Each Load, Update and Store here comes after this check, which turns away null and misaligned
// addresses.
bool IsRecord(Context context) {
  return context && context.guest_address % alignof(audio::XmaContextRecord) == 0;
}

// Anything that is no record reads as all zeros, so the getters answer 0 for it and need no check
// of their own.
XMA_CONTEXT_DATA Read(Context context) {
  return IsRecord(context) ? context->Load() : XMA_CONTEXT_DATA{};
}

// Values are cut to the width of their fields.
template <typename Function>
u32 Change(Context context, Function change) {
  if (!IsRecord(context)) return kFailure;
  // The record is changed in place through one Update, so fields that the function does not touch
  // keep their values.
  context->Update(change);
  return X_STATUS_SUCCESS;
}

// 0xFFFFFFFF from the lookup means that the address has no physical counterpart. It becomes an
// empty optional here, so that it never ends up in a record. The complaint opens the log line and
// tells which buffer was wrong.
std::optional<u32> ToPhysical(u32 address, const char* complaint) {
  const u32 physical = ValueOf(system::kernel_state()->memory()->PhysicalAddressOf(address));
  if (physical != 0xFFFFFFFF) return physical;
  log::Error(log::krnl_category(), "{} virtual address {:08X}", complaint, address);
  return std::nullopt;
}

// Sets the five loop fields and leaves the others alone, so it serves both a new record and one
// already in use.
void SetLoop(XMA_CONTEXT_DATA& data, const audio::XMA_LOOP_DATA& loop) {
  data.loop_start_offset = loop.loop_start_offset;
  data.loop_end_offset = loop.loop_end_offset;
  data.loop_count = loop.loop_count;
  data.loop_end_subframe = loop.loop_end_subframe;
  data.loop_start_skip = loop.loop_start_skip;
}

}  // namespace

u32 XMACreateContext_entry(mapped_u32 out_context) {
  if (cvars::log_noisy()) log::Debug(log::krnl_category(), "XMACreateContext called!");
  if (!out_context) return X_STATUS_INVALID_PARAMETER;
  XmaDecoder* const decoder = FindDecoder();
  // A missing decoder and a failed allocation both give 0. The game then finds 0 in its variable
  // and gets X_STATUS_NO_MEMORY in either case.
  const u32 address = decoder ? decoder->AllocateContext() : 0;
  *out_context = address;
  return address ? X_STATUS_SUCCESS : X_STATUS_NO_MEMORY;
}
ORVANE_EXPORT(XMACreateContext);

u32 XMAReleaseContext_entry(Context context) {
  // Releasing succeeds even without a decoder.
  if (XmaDecoder* const decoder = FindDecoder()) decoder->ReleaseContext(context.guest_address);
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XMAReleaseContext);

// All three addresses are translated before anything is stored, so a bad one leaves the old record
// untouched.
u32 XMAInitializeContext_entry(Context context, MappedPtr<audio::XMA_CONTEXT_INIT> init) {
  if (!IsRecord(context) || !init) return kFailure;
  const auto input = [](u32 address, const char* complaint) {
    // An input buffer may be left out. Address 0 then becomes an optional that holds 0, which
    // passes the checks below, while only a failed translation is empty.
    return address ? ToPhysical(address, complaint) : 0;
  };
  const auto input_0 =
      input(init->input_buffer_0_address, "XMAInitializeContext: Invalid input buffer 0");
  if (!input_0) return kFailure;
  const auto input_1 =
      input(init->input_buffer_1_address, "XMAInitializeContext: Invalid input buffer 1");
  if (!input_1) return kFailure;
  // The output buffer may not be left out in this way: its address is translated even when it is
  // 0.
  const auto output =
      ToPhysical(init->output_buffer_address, "XMAInitializeContext: Invalid output buffer");
  if (!output) return kFailure;

  // Starting from zeros also clears what is not set below, such as the valid flags and the output
  // offsets. Buffers therefore count as valid only after they are marked so in a later step.
  XMA_CONTEXT_DATA data = {};
  data.input_buffer_0_address = *input_0;
  data.input_buffer_0_packet_count = init->input_buffer_0_packet_count;
  data.input_buffer_1_address = *input_1;
  data.input_buffer_1_packet_count = init->input_buffer_1_packet_count;
  data.input_buffer_read_offset = init->input_buffer_read_offset;
  data.output_buffer_address = *output;
  data.output_buffer_block_count = init->output_buffer_block_count;
  data.step_block_count = init->step_block_count;
  // Any value but 0 counts as stereo. The comparison makes 2 into 1, where a plain assignment
  // could lose it to the width of the field.
  data.stereo = init->stereo != 0;
  data.sample_rate_code = init->sample_rate_code;
  SetLoop(data, init->loop);
  context->Store(data);
  // Sent only after the new record is in place. Without a decoder the call fails here, but the
  // record has been written by then.
  return Send(XmaDecoder::Command::kClear, context);
}
ORVANE_EXPORT(XMAInitializeContext);

u32 XMASetLoopData_entry(Context context, MappedPtr<audio::XMA_LOOP_DATA> loop) {
  // Checked here because the function passed to Change reads through the pointer, while Change
  // checks only the context.
  if (!loop) return kFailure;
  return Change(context, [&](XMA_CONTEXT_DATA& data) { SetLoop(data, *loop); });
}
ORVANE_EXPORT(XMASetLoopData);

// Input

u32 XMAGetInputBufferReadOffset_entry(Context context) {
  return Read(context).input_buffer_read_offset;
}
ORVANE_EXPORT(XMAGetInputBufferReadOffset);

u32 XMASetInputBufferReadOffset_entry(Context context, u32 offset) {
  return Change(context, [&](XMA_CONTEXT_DATA& data) { data.input_buffer_read_offset = offset; });
}
ORVANE_EXPORT(XMASetInputBufferReadOffset);

u32 XMASetInputBuffer0_entry(Context context, u32 address, u32 packet_count) {
  // Translated before the record is touched, so a bad address changes nothing. Unlike in
  // XMAInitializeContext, 0 has no special meaning here.
  const auto physical = ToPhysical(address, "XMASetInputBuffer0: Invalid buffer");
  if (!physical) return kFailure;
  // Address and packet count belong together and so go into one Update. The valid flag is not
  // raised here.
  return Change(context, [&](XMA_CONTEXT_DATA& data) {
    data.input_buffer_0_address = *physical;
    data.input_buffer_0_packet_count = packet_count;
  });
}
ORVANE_EXPORT(XMASetInputBuffer0);

u32 XMAIsInputBuffer0Valid_entry(Context context) {
  return Read(context).input_buffer_0_valid;
}
ORVANE_EXPORT(XMAIsInputBuffer0Valid);

// Kept apart from setting the buffer, so that a game can put the address and count in place first
// and only then mark them as valid.
u32 XMASetInputBuffer0Valid_entry(Context context) {
  return Change(context, [](XMA_CONTEXT_DATA& data) { data.input_buffer_0_valid = 1; });
}
ORVANE_EXPORT(XMASetInputBuffer0Valid);

// Works as for buffer 0, on the fields of buffer 1 alone.
u32 XMASetInputBuffer1_entry(Context context, u32 address, u32 packet_count) {
  const auto physical = ToPhysical(address, "XMASetInputBuffer1: Invalid buffer");
  if (!physical) return kFailure;
  return Change(context, [&](XMA_CONTEXT_DATA& data) {
    data.input_buffer_1_address = *physical;
    data.input_buffer_1_packet_count = packet_count;
  });
}
ORVANE_EXPORT(XMASetInputBuffer1);

u32 XMAIsInputBuffer1Valid_entry(Context context) {
  return Read(context).input_buffer_1_valid;
}
ORVANE_EXPORT(XMAIsInputBuffer1Valid);

u32 XMASetInputBuffer1Valid_entry(Context context) {
  return Change(context, [](XMA_CONTEXT_DATA& data) { data.input_buffer_1_valid = 1; });
}
ORVANE_EXPORT(XMASetInputBuffer1Valid);

u32 XMAGetPacketMetadata_entry(Context context) {
  return Read(context).packet_metadata;
}
ORVANE_EXPORT(XMAGetPacketMetadata);

// Output

u32 XMAIsOutputBufferValid_entry(Context context) {
  return Read(context).output_buffer_valid;
}
ORVANE_EXPORT(XMAIsOutputBufferValid);

// Only raises the flag. XMAInitializeContext is what stores a record with the flag at 0.
u32 XMASetOutputBufferValid_entry(Context context) {
  return Change(context, [](XMA_CONTEXT_DATA& data) { data.output_buffer_valid = 1; });
}
ORVANE_EXPORT(XMASetOutputBufferValid);

u32 XMAGetOutputBufferReadOffset_entry(Context context) {
  return Read(context).output_buffer_read_offset;
}
ORVANE_EXPORT(XMAGetOutputBufferReadOffset);

// Moves the read position only. The write offset has a getter below but no setter among these
// exports.
u32 XMASetOutputBufferReadOffset_entry(Context context, u32 offset) {
  return Change(context, [&](XMA_CONTEXT_DATA& data) { data.output_buffer_read_offset = offset; });
}
ORVANE_EXPORT(XMASetOutputBufferReadOffset);

u32 XMAGetOutputBufferWriteOffset_entry(Context context) {
  return Read(context).output_buffer_write_offset;
}
ORVANE_EXPORT(XMAGetOutputBufferWriteOffset);

// Passes

u32 XMAEnableContext_entry(Context context) {
  return Send(XmaDecoder::Command::kKick, context);
}
ORVANE_EXPORT(XMAEnableContext);

u32 XMADisableContext_entry(Context context, u32 wait) {
  // The lock is sent before the wait. Send fails only without a decoder, so getting past this line
  // is also what allows FindDecoder to be used unchecked below.
  if (Send(XmaDecoder::Command::kLock, context) == kFailure) return kFailure;
  // The second argument has the opposite sense of wait: it is true when the game passes 0. A false
  // answer reaches the game as a failure.
  return FindDecoder()->BlockOnContext(context.guest_address, wait == 0) ? X_STATUS_SUCCESS
                                                                         : kFailure;
}
ORVANE_EXPORT(XMADisableContext);

u32 XMABlockWhileInUse_entry(Context context) {
  // The record is loaded again in each round, since a copy would never show the change. The wait
  // ends when the input is gone or the context is no longer in use. A null or misaligned context
  // reads as zeros and so returns at once.
  for (auto data = Read(context); data.has_input() && data.in_use; data = Read(context))
    thread::Sleep(1000);
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XMABlockWhileInUse);

}  // namespace orvane::kernel::xboxkrnl
