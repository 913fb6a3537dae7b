// What the sample's picture must be when the tour saves it, worked out without the GPU.
#pragma once

#include <compat/image.h>

#include <string>

#include "gpu/stage.h"

namespace sample {

// As the game's threads draw it.
compat::Image DrawExpectedBackdrop(float pixel_width);

// What the gamma ramp makes of a colour.
uint32_t Displayed(uint32_t color);

// Says where the picture is wrong, and is empty when it is right. It may be a whole number of times
// the frame's size. Frames count from 1. Pixels have a height of 1.
std::string FindFault(const compat::Image& picture, uint32_t frame = kTurningFrameCount,
                      float pixel_width = 1);

// Empty when the file is not a PNG.
compat::Image LoadPicture(const std::string& path);

}  // namespace sample
