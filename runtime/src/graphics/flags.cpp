/*
 * Defines the GPU's configuration variables, each with its default, its "GPU" category and its
 * help text. Code elsewhere reads them through accessors in cvars, as GraphicsSystem does with
 * store_shaders. Some definitions also limit the accepted values with a range or a list of words.
 * Nothing here ties one variable to another, so code that reads several must settle their
 * combinations itself.
 */
#include <orvane/core/cvar.h>
#include <orvane/graphics/flags.h>

ORVANE_CVAR(std::string, dump_shaders, "", "GPU", "Path to dump shaders to");
ORVANE_CVAR(bool, use_fuzzy_alpha_epsilon, false, "GPU",
            "Use approximate compare for alpha test values to prevent flickering on NVIDIA "
            "graphics cards");
ORVANE_CVAR(
    bool, async_shader_compilation, true, "GPU",
    "Compile shaders and create pipelines asynchronously in background threads. This reduces "
    "stutter but may cause brief visual artifacts while pipelines are being prepared.");
// When this is off, GraphicsSystem::InitializeShaderStorage returns before it queues anything,
// even for a blocking call.
ORVANE_CVAR(bool, store_shaders, true, "GPU",
            "Store shaders persistently and load them when loading games to avoid runtime spikes "
            "and freezes when playing the game not for the first time.");
ORVANE_CVAR(bool, gpu_allow_invalid_fetch_constants, false, "GPU", "Allow invalid fetch constants");

ORVANE_CVAR(bool, native_2x_msaa, true, "GPU", "Enable native 2x MSAA");
// This and the next flag are set independently; neither definition looks at the other.
ORVANE_CVAR(bool, depth_float24_round, false, "GPU", "Round float24 depth values");
ORVANE_CVAR(bool, depth_float24_convert_in_pixel_shader, false, "GPU",
            "Convert float24 depth in pixel shader");
ORVANE_CVAR(bool, depth_transfer_not_equal_test, true, "GPU",
            "Use not-equal test for depth transfer");
// Four channels of 16 bits take 8 bytes a pixel, twice as much as an sRGB target with 8 bits a
// channel.
ORVANE_CVAR(bool, gamma_render_target_as_unorm16, true, "GPU",
            "Use R16G16B16A16_UNORM for gamma render targets (more accurate than sRGB)");

ORVANE_CVAR(bool, clear_memory_page_state, true, "GPU",
            "Refresh page-valid state from GPU-written memory at frame end. Disable for minor CPU "
            "overhead reduction, but may break memory coherency.");
ORVANE_CVAR(bool, occlusion_query_enable, true, "GPU", "Enable host occlusion query handling");
// The range starts at 1 because a count of 0 would mean that nothing was visible.
ORVANE_CVAR(int32_t, query_occlusion_fake_sample_count, 1000, "GPU",
            "Fake sample count for occlusion queries")
    .range(1, 100000);
// The value is a plain string, so a new mode has to be added to the allowed list as well as to the
// help text.
ORVANE_CVAR(std::string, readback_resolve, "none", "GPU",
            "Controls CPU readback of render-to-texture resolve results.\n"
            " none: Disable readback (default)\n"
            " fast: Read previous frame (delayed, copy every frame)\n"
            " some: Read previous frame (delayed, copy on cache miss)\n"
            " full: Immediate sync readback (accurate but stalls)")
    .allowed({"none", "fast", "some", "full"});
ORVANE_CVAR(bool, readback_resolve_half_pixel_offset, true, "GPU",
            "When draw resolution scaling is active, sample from the center of each scaled block "
            "during resolve readback downscale");
ORVANE_CVAR(bool, readback_memexport, true, "GPU",
            "Enable CPU readback of shader memexport writes for guest memory coherency (can reduce "
            "correctness issues, but may add GPU/CPU sync cost)");
ORVANE_CVAR(bool, readback_memexport_fast, true, "GPU",
            "Use fast double-buffered memexport readback when possible, with automatic fallback to "
            "full synchronous readback");

// The vertical blank thread in GraphicsSystem starts without looking at this flag, and takes its
// rate from the video mode.
ORVANE_CVAR(bool, vsync, true, "GPU", "Enable vertical sync");
ORVANE_CVAR(bool, gpu_debug_markers, false, "GPU",
            "Insert debug markers into GPU command streams for tools like PIX and RenderDoc. "
            "Automatically enabled when RenderDoc is detected.");
