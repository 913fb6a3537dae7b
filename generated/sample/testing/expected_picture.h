// What the sample's picture must be when the tour saves it, worked out without the GPU.
#pragma once

#include <compat/image.h>

#include <string>

namespace sample {

// As the game's threads draw it.
compat::Image DrawExpectedBackdrop();

// Says where the picture is wrong, and is empty when it is right. It may be a whole number of times
// the frame's size. The tolerance is in steps of a colour.
std::string FindFault(const compat::Image& picture, int tolerance = 0);

// Empty when the file is no PNG.
compat::Image LoadPicture(const std::string& path);

}  // namespace sample
