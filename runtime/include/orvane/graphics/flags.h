// Configuration variables that more than one part of the GPU reads.
#pragma once

#include <orvane/core/cvar.h>

#include <string>

// The folder that shaders are dumped into; none when empty.
ORVANE_CVAR_DECLARE(std::string, dump_shaders);
ORVANE_CVAR_DECLARE(bool, use_fuzzy_alpha_epsilon);
