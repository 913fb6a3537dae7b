// The GPU as games use it: a ring of commands, an interrupt routine, and a frame for each blank.
#include <orvane/graphics/video_mode.h>

#include <algorithm>
#include <cstring>

#include "call.h"
#include "gpu/gpu_commands.h"

namespace sample {
namespace {

using orvane::graphics::X_VIDEO_MODE;

constexpr uint32_t kWritePointerRegister = 0x7FC80714;
constexpr uint32_t kMostBlanks = 3600;      // for a frame; then the GPU is given up
constexpr uint32_t kMostFrames = 600;       // until all pipelines exist
constexpr uint32_t kEstimatedCount = 1000;  // of a query, where the host does not count
constexpr uint64_t kTicksPerMillisecond = 50'000;

GpuCommands& Gpu(uint8_t* base) {
  return At<GpuCommands>(base, At<Data>(base, kData).gpu);
}
// An array in the block that begins with the commands.
template <typename T>
T* InBlock(GpuCommands& gpu, uint32_t place) {
  return reinterpret_cast<T*>(reinterpret_cast<uint8_t*>(&gpu) + place);
}

// Reads the commands into a new block, and tells the GPU of it. False when there is no such file.
bool SetUpGpu(PPCContext& ctx, uint8_t* base, bool is_wide) {
  const uint32_t block = Call(ctx, base, __imp__SampleAllocate, kGpuBlockSize);
  const uint32_t physical = block & 0x1FFFFFFF;
  if (Call(ctx, base, __imp__SampleReadFile, ADDRESS_OF(gpu_path), block, kGpuRingPlace) == 0) {
    return false;
  }
  auto& data = At<Data>(base, kData);
  data.gpu = block;
  GpuCommands& gpu = Gpu(base);
  const be_u32* const places = InBlock<be_u32>(gpu, gpu.relocations);
  for (uint32_t i = 0; i < gpu.relocation_count; ++i) *InBlock<be_u32>(gpu, places[i]) += physical;
  gpu.front_buffer[1] += block;
  gpu.mark_stream[0] += physical / 4;
  gpu.backdrop[1] |= data.picture & 0x1FFFFFFF;
  if (!is_wide) {
    gpu.projection[0][0] = gpu.projection[0][0] / kNarrowPixelWidth;
    gpu.firefly_width = static_cast<uint16_t>(gpu.firefly_width / kNarrowPixelWidth);
  }

  gpu.event = Call(ctx, base, __imp__SampleCreateEvent);
  Call(ctx, base, __imp__VdInitializeRingBuffer, physical + kGpuRingPlace, kGpuRingSizeLog2);
  Call(ctx, base, __imp__VdEnableRingBufferRPtrWriteBack,
       physical + offsetof(GpuCommands, read_index), 6);
  Call(ctx, base, __imp__VdSetGraphicsInterruptCallback, kOnGpuInterruptAddress, block);
  return true;
}

// The ring has room for four frames, and the game is never more than one ahead.
void SubmitFrame(PPCContext& ctx, uint8_t* base) {
  GpuCommands& gpu = Gpu(base);
  be_u32* const end = std::copy_n(InBlock<be_u32>(gpu, gpu.slot), kGpuSlotWords,
                                  InBlock<be_u32>(gpu, kGpuRingPlace) + gpu.write_index);
  end[-1] = gpu.frame_count;  // for the fence
  Call(ctx, base, __imp__VdSwap, end, gpu.front_buffer, 0, 0, 0, 0, 0, 0, &gpu.width, &gpu.height);
  gpu.write_index = (gpu.write_index + 2 * kGpuSlotWords) % kGpuRingWords;
  StoreDevice(gpu.write_index, kWritePointerRegister);
}

// Waits from blank to blank until the GPU has written the value. False when that does not happen.
bool AwaitGpu(PPCContext& ctx, uint8_t* base, const be_u32& word, uint32_t value) {
  const GpuCommands& gpu = Gpu(base);
  for (uint32_t blanks = 0; blanks < kMostBlanks; ++blanks) {
    if (Await(ctx, base, gpu.event, &gpu.patience) != 0) return false;
    if (word == value) return true;
  }
  return false;
}

// How many draws have left the angles as they are now.
uint32_t CountMarks(uint8_t* base) {
  constexpr size_t kYawAndPitch = 2 * sizeof(be_f32);
  GpuCommands& gpu = Gpu(base);
  const auto* const marks = InBlock<be_f32[4]>(gpu, kGpuMarksPlace);
  return static_cast<uint32_t>(std::count_if(marks, marks + kGpuDrawCount, [&](const auto& mark) {
    return std::memcmp(mark, gpu.angles, kYawAndPitch) == 0;
  }));
}

// The die turns for a while. Then it holds still, until every draw has left these angles as its
// mark and the query has counted something. False when the GPU does not answer.
bool ShowDie(PPCContext& ctx, uint8_t* base) {
  const GpuCommands& gpu = Gpu(base);
  const auto is_complete = [&] {
    return CountMarks(base) == kGpuDrawCount && gpu.sample_counts[0] != 0;
  };
  while (gpu.frame_count < kTurningFrameCount) {
    if (!Call(ctx, base, DrawFrame, kYawPerFrame, 0)) return false;
  }
  while (gpu.frame_count < kMostFrames && !is_complete()) {
    if (!Call(ctx, base, DrawFrame, 0, 0)) return false;
  }
  // A frame's swap comes after its fence.
  return Call(ctx, base, DrawFrame, 0, 0) && AwaitGpu(ctx, base, gpu.read_index, gpu.write_index);
}

// The player may have turned off both the exports and the counting; nothing else is right.
bool ReportResults(PPCContext& ctx, uint8_t* base) {
  const GpuCommands& gpu = Gpu(base);
  const uint32_t marks = CountMarks(base), samples = gpu.sample_counts[0];
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(gpu_results), marks, kGpuDrawCount, samples);
  return (marks == kGpuDrawCount || marks == 0) &&
         (samples == kGaugePixelCount || samples == kEstimatedCount) &&
         gpu.interrupt_count == gpu.frame_count;
}

}  // namespace

void ShowGpu(PPCContext& ctx, uint8_t* base) {
  const auto& mode = VariablesOf<X_VIDEO_MODE>(base);
  Call(ctx, base, __imp__VdQueryVideoMode, &mode);
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(video_mode), mode.display_width,
       mode.display_height, mode.refresh_rate.get());
  const uint64_t start = mftb();
  const bool is_wide = mode.is_widescreen != 0;
  if (!SetUpGpu(ctx, base, is_wide) || !ShowDie(ctx, base)) {
    ctx.r3 = 0;
    return;
  }
  const GpuCommands& gpu = Gpu(base);
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(gpu_frames), gpu.fence, gpu.blank_count,
       (mftb() - start) / kTicksPerMillisecond);
  ctx.r3 = ReportResults(ctx, base) && Call(ctx, base, __imp__SampleSavePicture);
}

// (source, block), on the GPU's threads and with interrupts disabled. Source 0 is a vertical blank.
void OnGpuInterrupt(PPCContext& ctx, uint8_t* base) {
  auto& gpu = At<GpuCommands>(base, ctx.r4);
  if (ctx.r3 == 0) {
    gpu.blank_count += 1;
    Call(ctx, base, __imp__NtSetEvent, gpu.event, 0);
  } else {
    gpu.interrupt_count += 1;
  }
}

// (steps of yaw, steps of pitch) turns the die and shows it. Gives 0 when the GPU does not answer.
void DrawFrame(PPCContext& ctx, uint8_t* base) {
  GpuCommands& gpu = Gpu(base);
  const auto yaw = static_cast<int16_t>(gpu.yaw + ctx.r3);
  const auto pitch = static_cast<int16_t>(gpu.pitch + ctx.r4);
  gpu.yaw = yaw;
  gpu.pitch = pitch;
  gpu.angles[0] = yaw * gpu.radians_per_step;
  gpu.angles[1] = pitch * gpu.radians_per_step;

  auto* const cells = InBlock<be_u32>(gpu, kGpuGaugePlace);
  const uint32_t last_lit = static_cast<uint16_t>(yaw) / (0x10000 / kGaugeCellCount);
  for (uint32_t i = 0; i < kGaugeCellCount; ++i) cells[i] = i <= last_lit ? kGaugeOn : kGaugeOff;

  gpu.frame_count += 1;
  SubmitFrame(ctx, base);
  ctx.r3 = AwaitGpu(ctx, base, gpu.fence, gpu.frame_count);
}

}  // namespace sample
