#include <orvane/graphics/flags.h>

ORVANE_CVAR(std::string, dump_shaders, "", "GPU", "Path to dump shaders to");
ORVANE_CVAR(bool, use_fuzzy_alpha_epsilon, false, "GPU",
            "Use approximate compare for alpha test values to prevent flickering on NVIDIA "
            "graphics cards");
