// What a shader's registers stand for in one draw or dispatch. Each thread has objects of its own.
#pragma once

#include <array>

#include "d3d12/resources/descriptors.h"
#include "d3d12/resources/states.h"
#include "d3d12/shader/resources.h"
#include "root_signature.h"
#include "shader_stage.h"

namespace compat::d3d12 {

// What the root parameters are set to.
struct RootArguments {
  // Descriptors from the start of a table to the end of their heap, or bytes from an address to the
  // end of its buffer.
  struct Argument {
    const void* data = nullptr;
    uint64_t count = 0;
  };

  const RootSignature* signature = nullptr;
  bool checks_states = false;
  std::array<Argument, kMostRootWords> arguments{};
  std::array<uint32_t, kMostRootWords> constants{};
};

class ShaderResources final : public shader::Resources {
 public:
  // Both have to outlive the use of the shader.
  void Set(const RootArguments& arguments, const ShaderStage& stage) {
    arguments_ = &arguments;
    stage_ = &stage;
  }

  std::span<const uint32_t> FindConstantBuffer(const shader::ResourceRange& range,
                                               uint32_t register_index) override;
  shader::BufferView FindBuffer(const shader::ResourceRange& range,
                                uint32_t register_index) override;
  shader::Texture* FindTexture(const shader::ResourceRange& range,
                               uint32_t register_index) override;
  const shader::Sampler* FindSampler(const shader::ResourceRange& range,
                                     uint32_t register_index) override;
  // Null where there is no texture's view.
  const TextureView* FindView(const shader::ResourceRange& range, uint32_t register_index) const;

 private:
  class BoundTexture final : public shader::Texture {
   public:
    void SampleLevel(const shader::Sampler* sampler,
                     const shader::TextureAccess& access) const override;
    void SampleGradient(const shader::Sampler* sampler,
                        const shader::TextureAccess& access) const override;
    void QueryLevel(const shader::Sampler* sampler,
                    const shader::TextureAccess& access) const override;
    void Load(const shader::TextureAccess& access) const override;
    void Store(const shader::TextureAccess& access) override;

    const TextureView* view = nullptr;
  };

  const RegisterSource& SourceOf(const shader::ResourceRange& range) const {
    return stage_->sources[&range - stage_->program->declarations.resources.data()];
  }
  const Use& UseOf(const shader::ResourceRange& range) const;
  // Null outside of the heap, and for descriptors of another kind.
  template <typename T>
  const T* FindDescriptor(const RegisterSource& source, uint32_t register_index) const {
    const RootArguments::Argument& table = arguments_->arguments[source.parameter];
    const uint64_t index = uint64_t{source.offset} + (register_index - source.first_register);
    if (index >= table.count) return nullptr;
    return std::get_if<T>(static_cast<const Descriptor*>(table.data) + index);
  }

  const RootArguments* arguments_ = nullptr;
  const ShaderStage* stage_ = nullptr;
  BoundTexture texture_;
};

}  // namespace compat::d3d12
