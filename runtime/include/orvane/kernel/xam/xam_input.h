// The export that translated code also calls through its shim: ExportShim<XamInputGetState>.
#pragma once

#include <orvane/input/input_records.h>
#include <orvane/system/mapped_ptr.h>

namespace orvane::kernel::xam {

u32 XamInputGetState_entry(u32 user_index, u32 flags, MappedPtr<input::X_INPUT_STATE> state);
inline constexpr auto* XamInputGetState = &XamInputGetState_entry;

}  // namespace orvane::kernel::xam
