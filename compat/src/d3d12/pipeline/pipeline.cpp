/*
 * Turns the descriptions that a program passes in into pipeline objects, or refuses them with a
 * message. For graphics, a Builder loads the shaders, links them from the first stage to the last,
 * and then reads the input layout, the outputs and the fixed state into a GraphicsPipeline. The
 * finished pipeline is compared with what the device denies, and matched with a pass where the
 * settings allow it. Compute pipelines need just their one stage and, likewise, a pass. An object
 * is created after the checks have succeeded.
 */
#include "pipeline.h"

#include <algorithm>

#include "d3d12/passes/pass.h"
#include "d3d12/report.h"
#include "d3d12/settings.h"

namespace compat::d3d12 {
namespace {

using dxbc::OperandType;
using dxbc::SystemValue;
using shader::Program;

// Builds a graphics pipeline and remembers what is wrong with it.
class Builder {
 public:
  // Keeps references to all three, so they have to live as long as the builder.
  Builder(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& description, const RootSignature& signature,
          GraphicsPipeline& pipeline)
      : description_(description), signature_(signature), pipeline_(pipeline) {}

  // The order matters: links need the programs, ReadOutputs looks at the system inputs that
  // linking found, and ReadState decides about early tests from what ReadOutputs stored. The first
  // failure ends it and leaves its message in error().
  bool Build() {
    return LoadShaders() && LinkStages() && ReadInputLayout() && ReadOutputs() && ReadState();
  }
  const std::string& error() const { return error_; }

 private:
  bool Fail(const std::string& error) {
    error_ = error;
    return false;
  }

  // A shader that is not given counts as success and leaves the stage as it was; LoadShaders
  // itself insists on those that are required. LoadStage writes its reason to error_, and Fail
  // puts the stage's name before it.
  bool Load(const char* name, const D3D12_SHADER_BYTECODE& code, dxbc::ProgramType type,
            ShaderStage& stage) {
    return !code.pShaderBytecode || LoadStage(code, type, signature_, stage, error_) ||
           Fail(std::string(name) + " shader: " + error_);
  }

  bool LoadShaders() {
    if (!description_.VS.pShaderBytecode) return Fail("no vertex shader");
    // True when exactly one of the two is given.
    if (!description_.HS.pShaderBytecode != !description_.DS.pShaderBytecode) {
      return Fail("one of the two shaders for tessellation alone");
    }
    if (description_.HS.pShaderBytecode) {
      // The pipeline has a tessellation from here on, which is how the later steps know that the
      // vertex shader is not the last stage before the geometry shader or the rasteriser.
      Tessellation& tessellation = pipeline_.tessellation.emplace();
      if (!Load("hull", description_.HS, dxbc::ProgramType::kHull, tessellation.hull) ||
          !Load("domain", description_.DS, dxbc::ProgramType::kDomain, tessellation.domain)) {
        return false;
      }
    }
    if (description_.StreamOutput.NumEntries) return Fail("stream output, which is not supported");
    return Load("vertex", description_.VS, dxbc::ProgramType::kVertex, pipeline_.vertex) &&
           Load("geometry", description_.GS, dxbc::ProgramType::kGeometry, pipeline_.geometry) &&
           Load("pixel", description_.PS, dxbc::ProgramType::kPixel, pipeline_.pixel);
  }

  // Follows the stages in the order in which they run. `last` is the program whose outputs the
  // next one reads: the vertex shader, then the domain shader, then the geometry shader, as far as
  // they are there.
  bool LinkStages() {
    const Program* last = pipeline_.vertex.program.get();
    if (pipeline_.tessellation) {
      if (!pipeline_.tessellation->Connect(*last, signature_, error_)) {
        return Fail("tessellation: " + error_);
      }
      last = pipeline_.tessellation->domain.program.get();
    }
    if (const Program* geometry = pipeline_.geometry.program.get()) {
      if (!LinkVertices(*last, *geometry, pipeline_.geometry_record, pipeline_.geometry_links,
                        error_)) {
        return Fail("geometry shader: " + error_);
      }
      last = geometry;
    }
    // The pixel shader may be null here; the record then has just the position and the distances.
    return LinkToRaster(*last, pipeline_.pixel.program.get(), pipeline_.raster_record,
                        pipeline_.pixel_inputs, error_) ||
           Fail("pixel shader: " + error_);
  }

  // Offsets are complete for elements that say "after the one before".
  uint32_t OffsetOf(UINT index) const {
    const D3D12_INPUT_ELEMENT_DESC* elements = description_.InputLayout.pInputElementDescs;
    if (elements[index].AlignedByteOffset != D3D12_APPEND_ALIGNED_ELEMENT) {
      return elements[index].AlignedByteOffset;
    }
    // Goes back to the nearest earlier element of the same slot, whose own offset may again depend
    // on one before it. Three elements of 12, 2 and 4 bytes in a slot, all appended, get the
    // offsets 0, 12 and 16, since the end at 14 is rounded up to a multiple of 4. The first of a
    // slot gets 0.
    for (UINT i = index; i-- > 0;) {
      if (elements[i].InputSlot != elements[index].InputSlot) continue;
      const Format* format = FindFormat(elements[i].Format);
      const uint32_t end = OffsetOf(i) + (format ? format->block_size : 0);
      return (end + 3) & ~3u;
    }
    return 0;
  }

  // Goes through the inputs that the shader declares, not through the layout, so elements that the
  // shader does not read are neither fetched nor checked.
  bool ReadInputLayout() {
    const Program& program = *pipeline_.vertex.program;
    const D3D12_INPUT_LAYOUT_DESC& layout = description_.InputLayout;
    for (const shader::RegisterDeclaration& input : program.declarations.inputs) {
      // The extra bit makes an empty mask give 4, a component that no element has, instead of 32,
      // which would be too far for the shift in FindInputElement.
      const int first = std::countr_zero(static_cast<uint32_t>(input.mask | 0x10));
      const shader::SignatureElement* element =
          FindInputElement(program, input.register_index, first);
      const SystemValue value = element && input.system_value == SystemValue::kUndefined
                                    ? element->system_value
                                    : input.system_value;
      const shader::Place place = program.FindInput(input.type, input.register_index, first);
      // The two numbers are counted, not fetched, so they need no element in the layout. Their
      // places are kept for whoever runs the shader.
      if (value == SystemValue::kVertexId) {
        pipeline_.vertex_id = place;
        continue;
      }
      if (value == SystemValue::kInstanceId) {
        pipeline_.instance_id = place;
        continue;
      }
      if (!element) return Fail("vertex shader: an input without a name");
      const D3D12_INPUT_ELEMENT_DESC* end = layout.pInputElementDescs + layout.NumElements;
      const D3D12_INPUT_ELEMENT_DESC* found = std::find_if(
          layout.pInputElementDescs, end, [&](const D3D12_INPUT_ELEMENT_DESC& candidate) {
            // Dresses the layout's element as one of a signature, so that names are compared by
            // the same function that links the stages.
            const shader::SignatureElement name{.name = candidate.SemanticName,
                                                .semantic_index = candidate.SemanticIndex};
            return shader::FindElement({&name, 1}, element->name, element->semantic_index);
          });
      if (found == end) {
        return Fail("vertex shader: the input layout lacks " + element->name +
                    std::to_string(element->semantic_index));
      }
      VertexElement fetch;
      fetch.slot = found->InputSlot;
      fetch.offset = OffsetOf(static_cast<UINT>(found - layout.pInputElementDescs));
      fetch.format = FindFormat(found->Format);
      if (found->InputSlotClass == D3D12_INPUT_CLASSIFICATION_PER_INSTANCE_DATA) {
        fetch.instance_step = std::max(found->InstanceDataStepRate, 1u);
      }
      // The format is tested for null first, as the layout can name one that FindFormat does not
      // know. The slot comes from the program and has to be within the number of vertex buffers.
      if (!fetch.format || !fetch.format->decode || fetch.slot >= kVertexBufferCount) {
        return Fail("an unsupported element in the input layout");
      }
      for (int i = 0; i < 4; ++i) {
        if (!(input.mask >> i & 1)) continue;
        // Counted from the first component of the element: for an input packed into z and w, z
        // goes to places[0] and w to places[1].
        fetch.places[i - std::countr_zero(element->mask)] =
            program.FindInput(input.type, input.register_index, i);
      }
      pipeline_.vertex_elements.push_back(fetch);
    }
    return true;
  }

  // Goes by declarations: a view that can be written counts even if no instruction writes to it. A
  // stage without a program gives false.
  static bool WritesMemory(const ShaderStage& stage) {
    return stage.program &&
           std::ranges::any_of(stage.program->declarations.resources,
                               [](const shader::ResourceRange& range) {
                                 return range.type == OperandType::kUnorderedAccessView;
                               });
  }

  bool ReadOutputs() {
    // Read before the return below, as it matters for pipelines without a pixel shader, too.
    pipeline_.vertex_writes_memory =
        WritesMemory(pipeline_.vertex) || WritesMemory(pipeline_.geometry) ||
        (pipeline_.tessellation && (WritesMemory(pipeline_.tessellation->hull) ||
                                    WritesMemory(pipeline_.tessellation->domain)));
    const Program* program = pipeline_.pixel.program.get();
    if (!program) return true;
    for (UINT i = 0; i < D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT; ++i) {
      // The place of the first component, or 0 for a target that the shader does not write.
      pipeline_.color_outputs[i] = program->FindOutput("SV_Target", i);
    }
    const shader::Place depth = program->FindOutput("SV_Depth", 0);
    // Either name gives the depth, and SV_Depth goes first.
    pipeline_.depth_output = depth ? depth : program->FindOutput("SV_DepthLessEqual", 0);
    pipeline_.stencil_output = program->FindOutput("SV_StencilRef", 0);
    pipeline_.coverage_output = program->FindOutput("SV_Coverage", 0);
    // Reading the sample's index makes the shader run for each sample, and so does an input that
    // is interpolated at the sample, which the loop below looks for.
    pipeline_.runs_per_sample = pipeline_.pixel_inputs.system.sample_index != 0;
    for (const shader::RegisterDeclaration& input : program->declarations.inputs) {
      pipeline_.runs_per_sample |=
          input.interpolation == dxbc::InterpolationMode::kLinearSample ||
          input.interpolation == dxbc::InterpolationMode::kLinearNoPerspectiveSample;
    }
    pipeline_.writes_memory = WritesMemory(pipeline_.pixel);
    return true;
  }

  // Turns away what is not supported first, and copies the state after that, so a refused
  // description leaves these fields unset.
  bool ReadState() {
    const D3D12_RASTERIZER_DESC& raster = description_.RasterizerState;
    const uint32_t target_samples = description_.SampleDesc.Count;
    const uint32_t forced_samples = raster.ForcedSampleCount;
    if (target_samples != 1 && target_samples != 4 && target_samples != 2) {
      return Fail(std::to_string(target_samples) + " samples");
    }
    // Zero means that nothing is forced, and the samples of the targets apply.
    if (forced_samples != 0 && forced_samples != 1 && forced_samples != 4) {
      return Fail(std::to_string(forced_samples) + " forced samples");
    }
    if (description_.NumRenderTargets > D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT) {
      return Fail("too many render targets");
    }
    for (UINT i = 0; i < description_.NumRenderTargets; ++i) {
      const DXGI_FORMAT format = description_.RTVFormats[i];
      const Format* found = FindFormat(format);
      // An unknown format is allowed, for a target that is left empty. Any other needs an encoder,
      // because colors have to be written in it.
      if (format != DXGI_FORMAT_UNKNOWN && (!found || !found->encode)) {
        return Fail(std::string("a render target of ") + FormatName(format));
      }
    }
    const D3D12_DEPTH_STENCIL_DESC& depth_stencil = description_.DepthStencilState;
    const bool has_test = depth_stencil.DepthEnable || depth_stencil.StencilEnable;
    // The rasteriser would then work with another number of samples than the depth buffer has.
    if (forced_samples && has_test) return Fail("forced samples with a depth buffer");
    if (raster.ConservativeRaster) return Fail("conservative rasterisation");
    const D3D12_BLEND_DESC& blend = description_.BlendState;
    if (blend.AlphaToCoverageEnable) return Fail("coverage from alpha");
    // Looks at all eight entries, even when the first one is going to stand for the rest.
    if (std::ranges::any_of(blend.RenderTarget, [](const D3D12_RENDER_TARGET_BLEND_DESC& target) {
          return target.LogicOpEnable;
        })) {
      return Fail("logic operations instead of blending");
    }

    pipeline_.topology_type = description_.PrimitiveTopologyType;
    pipeline_.strip_cut = description_.IBStripCutValue;
    pipeline_.raster = raster;
    pipeline_.blend = blend;
    // Without independent blending the first entry holds for all targets. Copying it here lets
    // later code take the entry of its target and forget about the flag.
    if (!pipeline_.blend.IndependentBlendEnable) {
      std::fill(std::begin(pipeline_.blend.RenderTarget) + 1,
                std::end(pipeline_.blend.RenderTarget), pipeline_.blend.RenderTarget[0]);
    }
    pipeline_.depth_stencil = depth_stencil;
    pipeline_.target_count = description_.NumRenderTargets;
    pipeline_.sample_mask = description_.SampleMask;
    pipeline_.target_samples = target_samples;
    // With four forced samples and targets of one, coverage is found for four while the targets
    // keep one, so the two numbers are stored apart.
    pipeline_.raster_samples = forced_samples ? forced_samples : target_samples;

    const Program* program = pipeline_.pixel.program.get();
    // Depth, stencil and coverage from the shader are known after it has run, so tests that need
    // them cannot come before it.
    const bool changes_tests =
        pipeline_.depth_output || pipeline_.stencil_output || pipeline_.coverage_output;
    const bool is_forced = program && program->declarations.force_early_depth_stencil;
    // Tests before the shader save its work, but must not change the result. A pixel that fails
    // early would lose its writes to memory, and one that passes early and is then discarded would
    // already have left its depth. A shader that demands early tests gets them regardless, and
    // without a shader nothing speaks against them.
    pipeline_.tests_early = !program || is_forced ||
                            (!changes_tests && !pipeline_.writes_memory && !program->may_discard);
    return true;
  }

  const D3D12_GRAPHICS_PIPELINE_STATE_DESC& description_;
  const RootSignature& signature_;
  GraphicsPipeline& pipeline_;
  std::string error_;
};

// What the pipeline needs and the device denies; null when there is nothing.
const char* FindDenied(const GraphicsPipeline& pipeline, const DeviceFaults& faults) {
  // Asks for the samples of the targets; forced samples cannot be two, as ReadState refuses that.
  if (faults.no_two_samples && pipeline.target_samples == 2) return "two samples";
  if (faults.no_stencil_reference && pipeline.stencil_output) {
    return "a stencil reference from the pixel shader";
  }
  // The stage is tested first, since there is no program to look into without a pixel shader.
  if (faults.no_rasterizer_ordered_views && pipeline.pixel &&
      std::ranges::any_of(pipeline.pixel.program->declarations.resources,
                          &shader::ResourceRange::is_rasterizer_ordered)) {
    return "a rasterizer-ordered view";
  }
  return nullptr;
}

}  // namespace

HRESULT PipelineState::Create(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description,
                              const DeviceFaults& faults, REFIID id, void** state) {
  constexpr char kFunction[] = "CreateGraphicsPipelineState";
  if (!description || !description->pRootSignature) {
    return Refuse(E_INVALIDARG, "%s: no root signature", kFunction);
  }
  auto* signature = static_cast<RootSignature*>(description->pRootSignature);
  // Owned here until the pipeline object takes it, so each refusal below frees it.
  auto pipeline = std::make_unique<GraphicsPipeline>();
  Builder builder(*description, *signature, *pipeline);
  if (!builder.Build()) {
    return Refuse(E_INVALIDARG, "%s: %s", kFunction, builder.error().c_str());
  }
  if (const char* denied = FindDenied(*pipeline, faults)) {
    return Refuse(E_INVALIDARG, "%s: %s, which is not supported", kFunction, denied);
  }
  // Needs the finished pipeline, as it compares state and raster samples besides the checksums.
  // The choice is made once, so a later change of the setting does not reach this pipeline.
  if (CurrentSettings().has_passes) pipeline->pass = FindPass(*pipeline);
  auto* created = new PipelineState(signature);
  created->graphics_ = std::move(pipeline);
  return HandOut(created, id, state);
}

HRESULT PipelineState::Create(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description, REFIID id,
                              void** state) {
  constexpr char kFunction[] = "CreateComputePipelineState";
  if (!description || !description->pRootSignature) {
    return Refuse(E_INVALIDARG, "%s: no root signature", kFunction);
  }
  auto* signature = static_cast<RootSignature*>(description->pRootSignature);
  ShaderStage stage;
  std::string error;
  if (!LoadStage(description->CS, dxbc::ProgramType::kCompute, *signature, stage, error)) {
    return Refuse(E_INVALIDARG, "%s: %s", kFunction, error.c_str());
  }
  auto* created = new PipelineState(signature);
  // Has to come before the stage is moved away, because it reads the checksum from the stage's
  // program.
  if (CurrentSettings().has_passes) created->pass_ = FindPass(stage);
  created->compute_ = std::move(stage);
  return HandOut(created, id, state);
}

}  // namespace compat::d3d12
