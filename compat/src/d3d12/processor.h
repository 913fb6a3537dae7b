// What a queue's commands work on: the current state, and the means to draw, compute and copy with
// it. Commands are carried out at once, except that draws wait for each other; see Renderer.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "d3d12/draw/renderer.h"
#include "d3d12/pipeline/pipeline.h"
#include "d3d12/resources/query_heap.h"
#include "d3d12/resources/resource.h"
#include "d3d12/resources/states.h"
#include "turn_lock.h"
#include "workers.h"

namespace compat::d3d12 {

class Processor {
 public:
  // With the lock, whose holder it works for, long lists let others in between. Without one it is
  // strict.
  Processor(Workers& workers, TurnLock* lock);

  // Command lists begin without any state.
  void BeginList(PipelineState* pipeline);
  void EndList();

  // State.
  enum class Bind { kGraphics, kCompute };
  void SetPipeline(PipelineState* pipeline) { pipeline_ = pipeline; }
  void SetHeaps(std::span<DescriptorHeap* const> heaps);
  void SetSignature(Bind bind, const RootSignature* signature);
  void SetTable(Bind bind, uint32_t parameter, uint64_t handle);
  void SetConstants(Bind bind, uint32_t parameter, uint32_t first,
                    std::span<const uint32_t> values);
  void SetAddress(Bind bind, uint32_t parameter, uint64_t address);
  void SetTopology(D3D12_PRIMITIVE_TOPOLOGY topology) { topology_ = topology; }
  void SetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view);
  void SetVertexBuffer(uint32_t slot, const D3D12_VERTEX_BUFFER_VIEW& view);
  void SetViewport(const D3D12_VIEWPORT& viewport) { output_.Change().viewport = viewport; }
  void SetScissor(const D3D12_RECT& rect);
  void SetBlendFactor(const std::array<float, 4>& factor) {
    output_.Change().blend_factor = factor;
  }
  void SetStencilReference(uint8_t reference) { output_.Change().stencil_reference = reference; }
  void SetTargets(std::span<const TargetView> targets, const TargetView& depth_stencil);

  // Work.
  struct DrawRange {
    bool is_indexed;
    uint32_t vertex_count;
    uint32_t instance_count;
    uint32_t first_vertex;
    int32_t base_vertex;
    uint32_t first_instance;
  };
  void Draw(const DrawRange& range);
  void Dispatch(uint32_t x, uint32_t y, uint32_t z);

  // Nothing is under way any more. To be called by everything else that touches memory. Others may
  // have worked meanwhile.
  void Finish();
  void PassBarriers(std::span<const D3D12_RESOURCE_BARRIER> barriers);

  void BeginQuery(QueryHeap& heap, uint32_t index);
  void EndQuery() { counter_ = nullptr; }

  // Only a strict processor judges states.
  void Check(const Resource* resource, const Use& use) const {
    if (is_strict_) CheckUse(resource, use);
  }
  void CheckCopy(ID3D12Resource* destination, ID3D12Resource* source) const {
    Check(Resource::From(destination), kCopyDestination);
    Check(Resource::From(source), kCopySource);
  }

 private:
  // A part of the state that draws refer to. It is copied once for all draws until it changes.
  template <typename T>
  class Shared {
   public:
    T& Change() {
      kept_ = nullptr;
      return value_;
    }
    const T* Keep(Renderer& renderer) {
      if (!kept_) kept_ = renderer.Keep(value_);
      return kept_;
    }
    void Forget() { kept_ = nullptr; }
    const T& value() const { return value_; }

   private:
    T value_{};
    const T* kept_ = nullptr;
  };

  RootArguments& Arguments(Bind bind) {
    return bind == Bind::kGraphics ? graphics_arguments_.Change() : compute_arguments_;
  }
  // Null, with a report, when the signature has no such parameter.
  const RootParameter* FindParameter(Bind bind, uint32_t parameter) const;
  bool IsReady(const char* action, const RootSignature* signature) const;
  void CheckDraw(const GraphicsPipeline& pipeline, bool is_indexed) const;
  void CheckTables(const ShaderStage& stage, const RootArguments& arguments) const;

  Workers& workers_;
  TurnLock* const lock_;
  const bool is_strict_;
  Renderer renderer_;

  // Of compute shaders; one for each thread.
  struct ComputeStage {
    shader::Executor executor;
    ShaderResources resources;
  };
  std::vector<std::unique_ptr<ComputeStage>> compute_stages_;

  PipelineState* pipeline_ = nullptr;
  std::vector<DescriptorHeap*> heaps_;
  Shared<RootArguments> graphics_arguments_;
  RootArguments compute_arguments_;
  D3D12_PRIMITIVE_TOPOLOGY topology_{};
  Shared<InputState> input_;
  Shared<OutputState> output_;
  std::atomic<uint64_t>* counter_ = nullptr;
};

}  // namespace compat::d3d12
