// What a shader reads and writes besides its registers, as the device offers it to the executor.
#pragma once

#include "lanes.h"
#include "shader_code.h"

#include <array>
#include <cstdint>
#include <span>

namespace compat::shader {

// Red, green, blue and alpha, and a bit for each.
using LaneValues = std::array<Lanes, 4>;
using ComponentMask = uint32_t;
inline constexpr ComponentMask kAllComponents = 15;

// Reads outside of it give 0, writes outside are dropped.
struct BufferView {
  uint8_t* data = nullptr;
  uint32_t size = 0;  // In bytes.

  // Typed views. An element is one to four 32-bit words, or whatever `load` and `encode` make of
  // it. Components that the element lacks read as 0, the fourth as `missing_alpha`.
  uint32_t element_size = 4;
  uint32_t missing_alpha = 1;
  void (*load)(const BufferView& view, const Lanes& numbers, LaneMask lanes, ComponentMask wanted,
               LaneValues& elements) = nullptr;
  void (*encode)(const uint32_t components[4], uint8_t* element) = nullptr;
};

// The device's own; the executor only hands it on.
struct Sampler;

struct TextureAccess {
  LaneMask lanes = 0;  // Nothing is read or written for the others.
  // Floats for sampling, array layers included; integers for texels, with the mip level in the
  // fourth.
  std::array<const Lanes*, 4> coordinates{};
  std::array<const Lanes*, 3> x_gradients{};
  std::array<const Lanes*, 3> y_gradients{};
  const Lanes* level = nullptr;   // Of SampleLevel.
  const Lanes* sample = nullptr;  // The sample of a texel, where there are several.
  LaneValues* texels = nullptr;
  ComponentMask components = kAllComponents;  // Those that anybody will read.
};

class Texture {
 public:
  virtual ~Texture() = default;

  virtual void SampleLevel(const Sampler* sampler, const TextureAccess& access) const = 0;
  virtual void SampleGradient(const Sampler* sampler, const TextureAccess& access) const = 0;
  // The level that SampleGradient would choose: x within the limits of view and sampler, y without.
  virtual void QueryLevel(const Sampler* sampler, const TextureAccess& access) const = 0;
  virtual void Load(const TextureAccess& access) const = 0;
  virtual void Store(const TextureAccess& access) = 0;
};

// Everything bound for one draw or dispatch. Several executors ask at once.
class Resources {
 public:
  virtual ~Resources() = default;

  // Asked once when a program is bound.
  virtual std::span<const uint32_t> FindConstantBuffer(const ResourceRange& range,
                                                       uint32_t register_index) = 0;
  virtual BufferView FindBuffer(const ResourceRange& range, uint32_t register_index) = 0;

  // Asked at every access. Without a texture all components read as 0.
  virtual Texture* FindTexture(const ResourceRange& range, uint32_t register_index) = 0;
  virtual const Sampler* FindSampler(const ResourceRange& range, uint32_t register_index) = 0;
};

}  // namespace compat::shader
