// The sparks that rise behind the launcher's pages. One that leaves at the top comes back below.
#pragma once

#include <array>
#include <cstdint>

namespace veyra {

// In pixels, seconds and radians.
struct LauncherParticle {
  float x;
  float y;
  float speed;
  float size;
  float phase;
  bool cool;  // blue instead of orange
};
using LauncherParticles = std::array<LauncherParticle, 92>;

LauncherParticles CreateParticles(uint32_t seed);
// By the seconds that the clock has just advanced.
void MoveParticles(LauncherParticles& particles, float clock, float seconds);

}  // namespace veyra
