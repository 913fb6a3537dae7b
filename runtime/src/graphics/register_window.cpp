/*
 * Answers the guest's reads and writes of GPU registers. A few reads get a fixed value or one from
 * the video mode, whatever was written there before; the rest come from the register file.
 */
#include "register_window.h"

#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/graphics/video_mode.h>

namespace orvane::graphics {
namespace {

constexpr uint32_t kUnnamedStatusRegister = 0x0F00;

}  // namespace

uint32_t GraphicsSystem::ReadRegister(uint32_t address) const {
  const uint32_t index = RegisterWindow::IndexOf(address);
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
      // Width in the upper half, height in the lower: 1280 by 720 reads as 0x050002D0.
      return mode.display_width << 16 | mode.display_height;
    }
  }
  if (!RegisterFile::GetRegisterInfo(index)) {
    log::Debug(log::gpu_category(), "GPU: Read from unknown register ({:04X})", index);
  }
  return register_file_[index];
}

void GraphicsSystem::WriteRegister(uint32_t address, uint32_t value) {
  const uint32_t index = RegisterWindow::IndexOf(address);
  // The value is stored before anything reacts to it, and also when there is no command processor
  // yet or the register is unknown.
  register_file_.Set(index, value);
  if (index == reg::CP_RB_WPTR) {
    if (command_processor_) command_processor_->UpdateWritePointer(value);
  } else if (index != reg::D1GRPH_PRIMARY_SURFACE_ADDRESS) {
    log::Warn(log::gpu_category(), "Unknown GPU register {:04X} write: {:08X}", index, value);
  }
}

}  // namespace orvane::graphics
