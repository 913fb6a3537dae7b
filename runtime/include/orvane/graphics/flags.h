// Configuration variables that more than one part of the GPU reads.
#pragma once

#include <orvane/core/cvar_declare.h>

#include <cstdint>
#include <string>

// Shaders
// The folder that shaders are dumped into; none when empty.
ORVANE_CVAR_DECLARE(std::string, dump_shaders);
ORVANE_CVAR_DECLARE(bool, use_fuzzy_alpha_epsilon);
ORVANE_CVAR_DECLARE(bool, async_shader_compilation);
ORVANE_CVAR_DECLARE(bool, store_shaders);
ORVANE_CVAR_DECLARE(bool, gpu_allow_invalid_fetch_constants);

// Render targets
ORVANE_CVAR_DECLARE(bool, native_2x_msaa);
ORVANE_CVAR_DECLARE(bool, depth_float24_round);
ORVANE_CVAR_DECLARE(bool, depth_float24_convert_in_pixel_shader);
ORVANE_CVAR_DECLARE(bool, depth_transfer_not_equal_test);
ORVANE_CVAR_DECLARE(bool, gamma_render_target_as_unorm16);

// What comes back to the guest
ORVANE_CVAR_DECLARE(bool, clear_memory_page_state);
ORVANE_CVAR_DECLARE(bool, occlusion_query_enable);
ORVANE_CVAR_DECLARE(int32_t, query_occlusion_fake_sample_count);
ORVANE_CVAR_DECLARE(std::string, readback_resolve);
ORVANE_CVAR_DECLARE(bool, readback_resolve_half_pixel_offset);
ORVANE_CVAR_DECLARE(bool, readback_memexport);
ORVANE_CVAR_DECLARE(bool, readback_memexport_fast);

ORVANE_CVAR_DECLARE(bool, vsync);
ORVANE_CVAR_DECLARE(bool, gpu_debug_markers);
