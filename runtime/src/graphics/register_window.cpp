#include "register_window.h"

#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/graphics/video_mode.h>
#include <orvane/platform/thread.h>
#include <orvane/system/memory.h>

#include <atomic>

namespace orvane::graphics {
namespace {

constexpr uint32_t kWindowSize = 0x10000;
constexpr uint32_t kUnnamedStatusRegister = 0x0F00;

constinit std::atomic<GraphicsSystem*> system_behind_window{nullptr};
constinit std::atomic<uint32_t> access_count{0};

// Keeps the system while it lives. Accesses to a closed window are not counted, or guest threads
// that poll it could keep the count above 0 for ever.
class Access {
 public:
  Access() : is_counted_(system_behind_window != nullptr) {
    if (is_counted_) ++access_count;
  }
  ~Access() {
    if (is_counted_) --access_count;
  }
  GraphicsSystem* system() const { return is_counted_ ? system_behind_window.load() : nullptr; }

 private:
  const bool is_counted_;
};

uint32_t Read(void*, void*, uint32_t address) {
  const Access access;
  GraphicsSystem* const system = access.system();
  return system ? system->ReadRegister(address) : 0;
}

void Write(void*, void*, uint32_t address, uint32_t value) {
  const Access access;
  if (GraphicsSystem* const system = access.system()) system->WriteRegister(address, value);
}

constexpr uint32_t IndexOf(uint32_t address) {
  return address % kWindowSize / sizeof(uint32_t);
}

}  // namespace

bool OpenRegisterWindow(GraphicsSystem& system) {
  constexpr uint32_t kBase = GraphicsSystem::kRegisterWindow;
  memory::Memory& memory = *system.memory();
  const runtime::MMIORange* const earlier = memory.FindMmioRange(kBase);
  const bool is_mapped =
      earlier ? earlier->read == &Read
              : memory.AddVirtualMappedRange(kBase, ~(kWindowSize - 1), kWindowSize - 1, nullptr,
                                             &Read, &Write);
  if (is_mapped) system_behind_window = &system;
  return is_mapped;
}

void CloseRegisterWindow(GraphicsSystem& system) {
  GraphicsSystem* expected = &system;
  if (!system_behind_window.compare_exchange_strong(expected, nullptr)) return;
  while (access_count != 0) thread::MaybeYield();
}

uint32_t GraphicsSystem::ReadRegister(uint32_t address) const {
  const uint32_t index = IndexOf(address);
  switch (index) {
    case kUnnamedStatusRegister:
      return 0x08100748;
    case reg::RB_BC_CONTROL:
      return 0x0000200E;
    // The beam is always just below the picture.
    case reg::D1MODE_V_COUNTER:
      return QueryVideoMode().display_height;
    case reg::D1MODE_VBLANK_VLINE_STATUS:
      return 1;
    case reg::AVIVO_D1MODE_VIEWPORT_SIZE: {
      const X_VIDEO_MODE mode = QueryVideoMode();
      return mode.display_width << 16 | mode.display_height;
    }
  }
  if (!RegisterFile::GetRegisterInfo(index)) {
    log::Debug(log::gpu_category(), "GPU: Read from unknown register ({:04X})", index);
  }
  return register_file_[index];
}

void GraphicsSystem::WriteRegister(uint32_t address, uint32_t value) {
  const uint32_t index = IndexOf(address);
  register_file_.Set(index, value);
  if (index == reg::CP_RB_WPTR) {
    if (command_processor_) command_processor_->UpdateWritePointer(value);
  } else if (index != reg::D1GRPH_PRIMARY_SURFACE_ADDRESS) {
    log::Warn(log::gpu_category(), "Unknown GPU register {:04X} write: {:08X}", index, value);
  }
}

}  // namespace orvane::graphics
