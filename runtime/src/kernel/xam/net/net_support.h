// What all network exports share.
#pragma once

#include <orvane/core/log.h>
#include <orvane/core/x_status.h>
#include <orvane/kernel/export.h>
#include <orvane/kernel/xam/net/system_link_adapter.h>

#include <cstddef>
#include <span>
#include <string>

namespace orvane::kernel::xam {

using log::krnl_category;

// Of the blocks of guest memory that look-ups hand to the game.
inline constexpr uint32_t kResultAlignment = 32;

// "0A FF 03", of the first 24 bytes at most.
std::string FormatHexPreview(std::span<const uint8_t> bytes);

// The calling guest thread's last error.
void SetGuestError(uint32_t error);

// Completes a call for whoever waits on that handle. What is not an event is ignored.
void SignalIfEvent(X_HANDLE handle);

}  // namespace orvane::kernel::xam
