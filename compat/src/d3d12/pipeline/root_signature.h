// How the registers of shaders are fed: from constants in the command list, from addresses, and
// from tables of descriptors.
#pragma once

#include <compat/device.h>

#include <span>
#include <string>
#include <vector>

#include "d3d12/device_object.h"
#include "d3d12/resources/descriptors.h"

namespace compat::d3d12 {

// The interface allows this many words in a signature, and so never more parameters.
inline constexpr uint32_t kMostRootWords = 64;

struct RootParameter {
  D3D12_ROOT_PARAMETER_TYPE type{};
  D3D12_SHADER_VISIBILITY visibility{};
  // Of constants and single descriptors.
  uint32_t shader_register = 0;
  uint32_t space = 0;
  // Of constants: where they are among those of all parameters.
  uint32_t first_constant = 0;
  uint32_t constant_count = 0;
  // Of tables. Offsets are complete.
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges;
};

struct StaticSampler {
  D3D12_STATIC_SAMPLER_DESC description{};
  shader::Sampler sampler;
};

// Where the descriptors of some neighbouring registers come from.
struct RegisterSource {
  enum class Kind : uint8_t { kNone, kConstants, kAddress, kTable, kStaticSampler };

  Kind kind = Kind::kNone;
  uint8_t parameter = 0;        // Or the number of the static sampler.
  uint32_t first_register = 0;  // What the offset leads to.
  uint32_t offset = 0;          // Of a table, in descriptors.
};

class RootSignature final : public DeviceObject<ID3D12RootSignature> {
 public:
  static HRESULT Create(const void* blob, SIZE_T size, const DeviceFaults& faults, REFIID id,
                        void** signature);

  const std::vector<RootParameter>& parameters() const { return parameters_; }
  const std::vector<StaticSampler>& static_samplers() const { return static_samplers_; }
  // Pipelines made with one may be used with the other.
  bool IsLike(const RootSignature& other) const { return this == &other || blob_ == other.blob_; }

  // The source of registers `first` to `last`, as far as that stage sees it.
  RegisterSource Find(D3D12_DESCRIPTOR_RANGE_TYPE type, uint32_t first, uint32_t last,
                      uint32_t space, D3D12_SHADER_VISIBILITY stage) const;

 private:
  RootSignature(std::string blob, std::vector<RootParameter> parameters,
                std::vector<StaticSampler> static_samplers)
      : blob_(std::move(blob)),
        parameters_(std::move(parameters)),
        static_samplers_(std::move(static_samplers)) {}

  const std::string blob_;
  const std::vector<RootParameter> parameters_;
  const std::vector<StaticSampler> static_samplers_;
};

}  // namespace compat::d3d12
