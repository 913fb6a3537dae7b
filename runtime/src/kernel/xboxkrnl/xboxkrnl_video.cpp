/*
 * Answers the video calls of games. Display queries are filled from QueryVideoMode, while the
 * interrupt callback, the ring buffer and the read pointer's address go on to the graphics system,
 * or nowhere when there is none. VdSwap writes packets into room in the game's own ring, so the
 * GPU meets the swap in order with the commands before it. Several other calls do nothing but
 * return a constant. Guest pointers pass IsUsable before they are followed. RegisterVideoExports
 * adds the variables and gives the clock and the lock their starting values.
 */
#include <kernel/export_stubs.h>
#include <orvane/core/log.h>
#include <orvane/graphics/registers/register_names.h>
#include <orvane/kernel/export.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_rtl.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_video.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/runtime.h>

#include <algorithm>
#include <array>
#include <bit>

#include "graphics/commands/pm4.h"
#include "xboxkrnl_variables.h"

namespace orvane::kernel::xboxkrnl {

namespace {

namespace pm4 = graphics::pm4;

// Laid out as the guest reads it: big-endian, 88 bytes long, with the last field at 0x56. The
// handler names only some of the fields, so both filters keep their default of 1 in the first
// element.
struct X_DISPLAY_INFO {
  be_u16 front_buffer_width;
  be_u16 front_buffer_height;
  be_u32 unknown_04[3];
  be_u32 source_right;
  be_u32 source_bottom;
  be_u32 scaled_width;
  be_u32 scaled_height;
  be_u32 vertical_filter[4] = {1};
  be_u32 horizontal_filter[4] = {1};
  be_u16 overscan_left;
  be_u16 overscan_top;
  be_u16 overscan_right;
  be_u16 overscan_bottom;
  be_u16 display_width;
  be_u16 display_height;
  be<float> refresh_rate;
  be_u16 unknown_50[3];
  be_u16 actual_display_width;
};
static_assert(sizeof(X_DISPLAY_INFO) == 88);

// The defaults are the whole content: assigning {} in the handler writes the marker and clears the
// other 36 words.
struct SystemCommandBuffer {
  be_u32 marker = 0xBEEF0000;
  be_u32 rest[36];
};

using FetchWords = std::array<be_u32, 6>;

// What VdSwap puts into the room that the game has left in its ring.
struct SwapCommands {
  // count_m1 holds the number of words less one, so the six fetch words give 5. The run loads them
  // into the registers of the first fetch constant.
  be_u32 fetch_header = std::bit_cast<uint32_t>(
      pm4::RegisterRunHeader{.first_index = graphics::reg::SHADER_CONSTANT_FETCH_00_0,
                             .count_m1 = FetchWords().size() - 1});
  FetchWords fetch;
  // The payload starts at marker, so the fields after this header must keep the order of
  // pm4::SwapPayload.
  be_u32 swap_header = std::bit_cast<uint32_t>(pm4::OperationHeader{
      .opcode = pm4::PM4_SWAP, .count_m1 = sizeof(pm4::SwapPayload) / sizeof(uint32_t) - 1});
  be_u32 marker = pm4::SwapPayload().marker;
  be_u32 front_buffer_address;
  be_u32 width;
  be_u32 height;
  std::array<be_u32, 52> filler;
};
// 1 + 6 + 1 + 1 + 3 + 52 = 64 words. A new field must take its room from the filler, or the
// packets would outgrow the space they are written to.
static_assert(sizeof(SwapCommands) == 256);

template <typename T>
bool IsUsable(MappedPtr<T> pointer, uint64_t count = 1) {
  // The 64-bit count keeps the product from wrapping: 0x40000000 words are 2^32 bytes, which 32
  // bits would turn into 0.
  return pointer &&
         system::kernel_state()->memory()->IsGuestRange(pointer.guest_address, count * sizeof(T));
}

// Null without a runtime or a graphics system, so callers must test the result before they use it.
system::IGraphicsSystem* graphics_system() {
  const Runtime* const runtime = Runtime::GetInstance();
  return runtime ? runtime->graphics_system() : nullptr;
}

}  // namespace

XBOXKRNL_VIDEO_STUBS;

void VdGetCurrentDisplayGamma_entry(mapped_u32 type, MappedPtr<be<float>> power) {
  constexpr uint32_t kTelevision = 2;
  // Both pointers are checked before either is written, so the game gets both values or neither.
  if (!IsUsable(type) || !IsUsable(power)) return;
  *type = kTelevision;
  *power = 2.2222223f;
}
ORVANE_EXPORT(VdGetCurrentDisplayGamma);

void VdGetCurrentDisplayInformation_entry(MappedPtr<X_DISPLAY_INFO> info) {
  if (!IsUsable(info)) return;
  const graphics::X_VIDEO_MODE mode = graphics::QueryVideoMode();
  const auto width = static_cast<uint16_t>(mode.display_width);
  const auto height = static_cast<uint16_t>(mode.display_height);
  // A quarter of the size on each side: 1280 x 720 gives 320 and 180.
  const uint16_t margin_x = width / 4, margin_y = height / 4;
  *info = {.front_buffer_width = width,
           .front_buffer_height = height,
           .source_right = width,
           .source_bottom = height,
           .scaled_width = width,
           .scaled_height = height,
           .overscan_left = margin_x,
           .overscan_top = margin_y,
           .overscan_right = margin_x,
           .overscan_bottom = margin_y,
           .display_width = width,
           .display_height = height,
           .refresh_rate = mode.refresh_rate,
           .actual_display_width = width};
}
ORVANE_EXPORT(VdGetCurrentDisplayInformation);

void VdQueryVideoMode_entry(MappedPtr<graphics::X_VIDEO_MODE> mode) {
  if (IsUsable(mode)) *mode = graphics::QueryVideoMode();
}
ORVANE_EXPORT(VdQueryVideoMode);

u32 VdQueryVideoFlags_entry() {
  constexpr uint32_t kWidescreen = 1, kFrom1024 = 2, kFrom1920 = 4;
  const graphics::X_VIDEO_MODE mode = graphics::QueryVideoMode();
  // A widescreen mode 1280 wide gives 1 | 2 = 3; at 1920 the last bit joins in and makes it 7.
  return (mode.is_widescreen ? kWidescreen : 0) | (mode.display_width >= 1024 ? kFrom1024 : 0) |
         (mode.display_width >= 1920 ? kFrom1920 : 0);
}
ORVANE_EXPORT(VdQueryVideoFlags);

u32 VdSetDisplayMode_entry() {
  return 0;
}
ORVANE_EXPORT(VdSetDisplayMode);

u32 VdSetDisplayModeOverride_entry() {
  return 0;
}
ORVANE_EXPORT(VdSetDisplayModeOverride);

u32 VdInitializeEngines_entry() {
  return 1;
}
ORVANE_EXPORT(VdInitializeEngines);

void VdShutdownEngines_entry() {}
ORVANE_EXPORT(VdShutdownEngines);

u32 VdGetGraphicsAsicID_entry() {
  return 0x11;
}
ORVANE_EXPORT(VdGetGraphicsAsicID);

u32 VdEnableDisableClockGating_entry() {
  return 0;
}
ORVANE_EXPORT(VdEnableDisableClockGating);

void VdSetGraphicsInterruptCallback_entry(u32 routine, u32 data) {
  if (auto* const gpu = graphics_system()) gpu->SetInterruptCallback(routine, data);
}
ORVANE_EXPORT(VdSetGraphicsInterruptCallback);

void VdInitializeRingBuffer_entry(u32 ring_base, u32 size_log2) {
  if (auto* const gpu = graphics_system()) gpu->InitializeRingBuffer(ring_base, size_log2);
}
ORVANE_EXPORT(VdInitializeRingBuffer);

void VdEnableRingBufferRPtrWriteBack_entry(u32 address, u32 block_size_log2) {
  if (auto* const gpu = graphics_system())
    gpu->EnableReadPointerWriteBack(address, block_size_log2);
}
ORVANE_EXPORT(VdEnableRingBufferRPtrWriteBack);

void VdGetSystemCommandBuffer_entry(MappedPtr<SystemCommandBuffer> buffer, mapped_u32 identifier) {
  if (!IsUsable(buffer) || !IsUsable(identifier)) return;
  *buffer = {};
  *identifier = 0xBEEF0001;
}
ORVANE_EXPORT(VdGetSystemCommandBuffer);

void VdSetSystemCommandBufferGpuIdentifierAddress_entry() {}
ORVANE_EXPORT(VdSetSystemCommandBufferGpuIdentifierAddress);

// The presenter scales, so the game gets commands that do nothing.
u32 VdInitializeScalerCommandBuffer_entry(u32, u32, u32, u32, u32, u32, u32, u32, u32, u32,
                                          mapped_u32 commands, u32 count) {
  // The count is the game's, so the whole range is checked before it is filled. The count goes
  // back in either case.
  if (IsUsable(commands, count)) std::fill_n(commands.get(), count, pm4::kFillerPacket);
  return count;
}
ORVANE_EXPORT(VdInitializeScalerCommandBuffer);

u32 VdCallGraphicsNotificationRoutines_entry() {
  return 0;
}
ORVANE_EXPORT(VdCallGraphicsNotificationRoutines);

u32 VdIsHSIOTrainingSucceeded_entry() {
  return 1;
}
ORVANE_EXPORT(VdIsHSIOTrainingSucceeded);

// Games only give the block back.
u32 VdPersistDisplay_entry(u32, mapped_u32 out_address) {
  // The result is 1 even when there is nowhere to put the address.
  if (!IsUsable(out_address)) return 1;
  uint32_t address = 0;
  system::kernel_state()
      ->memory()
      ->HeapForType(/*physical=*/true, 0x4000)
      ->Alloc(64, 32, memory::MemoryAllocation::kReserveCommit, memory::MemoryProtect{},
              /*top_down=*/false, &address);
  *out_address = address;
  return 1;
}
ORVANE_EXPORT(VdPersistDisplay);

u32 VdRetrainEDRAMWorker_entry() {
  return 0;
}
ORVANE_EXPORT(VdRetrainEDRAMWorker);

u32 VdRetrainEDRAM_entry() {
  return 0;
}
ORVANE_EXPORT(VdRetrainEDRAM);

// Builds the packets in a host copy and stores them in one assignment at the end, so a bad pointer
// or an address that cannot be translated leaves the game's ring as it was.
void VdSwap_entry(MappedPtr<SwapCommands> commands, MappedPtr<FetchWords> front_buffer, u32, u32,
                  u32, u32, u32, u32, mapped_u32 width, mapped_u32 height) {
  if (!IsUsable(commands) || !IsUsable(front_buffer) || !IsUsable(width) || !IsUsable(height))
    return;
  // The game's fetch constant holds a virtual address where the GPU wants a physical one.
  constexpr uint32_t kPageMask = 0xFFFFF000;
  SwapCommands swap = {.fetch = *front_buffer, .width = *width, .height = *height};
  // Refers to the copy, so the game's own fetch constant keeps its virtual address.
  be_u32& address_word = swap.fetch[1];
  const uint32_t virtual_address = address_word & kPageMask;
  const uint32_t address =
      memory::ValueOf(system::kernel_state()->memory()->PhysicalAddressOf(virtual_address));
  // UINT32_MAX marks an address without a physical counterpart; the swap is then left out.
  if (address == UINT32_MAX) {
    log::Error(log::krnl_category(), "VdSwap: Invalid front buffer virtual address 0x{:08X}",
               virtual_address);
    return;
  }
  // Only the page bits are replaced, because the low 12 bits of this word hold other settings. If
  // the page 0xA0123000 lies at physical 0x00123000, the word 0xA0123045 becomes 0x00123045.
  address_word = (address_word & ~kPageMask) | (address & kPageMask);
  swap.front_buffer_address = address;
  // The rest of the 256 bytes must hold valid packets too, since the GPU reads through them after
  // the swap.
  swap.filler.fill(pm4::kFillerPacket);
  *commands = swap;
}
ORVANE_EXPORT(VdSwap);

// Places four variables in the physical heap under fixed ordinals; the two device pointers stay
// zero.
void RegisterVideoExports(runtime::ExportResolver* export_resolver,
                          system::KernelState* kernel_state) {
  constexpr uint32_t kGpuClockInMHz = 500;
  constexpr uint32_t kSpinCount = 10'000;
  const auto add = [&](uint16_t ordinal, uint32_t size) {
    return AddVariable(*export_resolver, *kernel_state->memory(), ordinal, size,
                       memory::SystemHeap::kPhysical);
  };
  add(0x1BE, 4);                                                 // VdGlobalDevice
  add(0x1BF, 4);                                                 // VdGlobalXamDevice
  // Guest memory is big-endian, so the number cannot be stored through the host pointer as it is.
  StoreBigEndian<uint32_t>(add(0x1C0, 4).host, kGpuClockInMHz);  // VdGpuClockInMHz
  const auto lock = add(0x1C1, sizeof(X_RTL_CRITICAL_SECTION));  // VdHSIOCalibrationLock
  // Zeroed memory is not a free lock, whose lock_count is -1, so the section has to be initialized
  // here.
  brRtlInitializeCriticalSectionAndSpinCount(reinterpret_cast<X_RTL_CRITICAL_SECTION*>(lock.host),
                                             lock.guest_address, kSpinCount);
}

}  // namespace orvane::kernel::xboxkrnl
