// The vertices and the texture that the sample's scene is made of.
#pragma once

#include <vector>

#include "graphics/testing/command_stream.h"

namespace sample {

namespace cmd = orvane::graphics::cmd;

using Vertices = std::vector<cmd::Vertex>;

cmd::Float4 ColorOf(uint32_t rgb, float alpha = 1);

// The corners of an area of the frame, clockwise from the upper left, which show a whole texture.
// A rectangle takes the first three.
Vertices Corners(const cmd::Rectangle& area);

// For the emblem: a fan, and two triangles that go through each other.
Vertices Disc();
Vertices Star();

// Four for each face, as Corners: the four sides, then the top and the bottom.
Vertices Die();
std::vector<uint16_t> FaceIndices(uint16_t first_face, uint16_t face_count);
// Compressed and tiled, with mips.
cmd::Texture PutChequers(cmd::Arena& arena);

Vertices Fireflies();

}  // namespace sample
