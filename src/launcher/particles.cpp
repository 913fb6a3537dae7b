/*
 * Scatters a fixed set of sparks from a seed, then carries them upward in place by the seconds of
 * a frame, so the same seed gives the same start.
 */
#include "launcher/particles.h"

#include <cmath>
#include <numbers>
#include <random>

#include "launcher/launcher_window.h"

namespace veyra {

LauncherParticles CreateParticles(uint32_t seed) {
  std::mt19937 random(seed);
  // The upper 24 of the 32 random bits fit a float exactly, so the result can be 0 but stays below
  // 1.
  const auto uniform = [&] { return static_cast<float>(random() >> 8) * 0x1p-24f; };
  LauncherParticles particles;
  for (size_t i = 0; i < particles.size(); ++i) {
    particles[i] = {.x = kLauncherWidth * uniform(),
                    .y = kLauncherHeight * uniform(),
                    .speed = 10 + 24 * uniform(),
                    .size = 1.2f + 4.3f * uniform(),
                    .phase = 2 * std::numbers::pi_v<float> * uniform(),
                    .cool = i % 3 == 0};
  }
  return particles;
}

void MoveParticles(LauncherParticles& particles, float clock, float seconds) {
  constexpr float kSwayRate = 0.7f, kSwaySpeed = 8;
  constexpr float kOutOfSight = 12;
  constexpr float kReturnShift = 197;
  for (LauncherParticle& particle : particles) {
    particle.y -= particle.speed * seconds;
    particle.x += std::sin(clock * kSwayRate + particle.phase) * kSwaySpeed * seconds;
    if (particle.y < -kOutOfSight) {
      particle.y = kLauncherHeight + kOutOfSight;
      // The shift brings it back in another column, and the remainder keeps that within the width.
      particle.x = std::fmod(particle.x + kReturnShift, float{kLauncherWidth});
    }
  }
}

}  // namespace veyra
