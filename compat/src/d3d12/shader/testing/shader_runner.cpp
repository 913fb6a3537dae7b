/*
 * Decodes a shader container and runs it on the executor, with inputs, outputs and resources open
 * to the caller. Constants, buffers and the texture callback are kept in RunnerResources, which
 * the executor asks by register. Inputs go straight into the executor's lanes, and outputs are
 * read back from there. Each run binds the program and resources again before it starts, so
 * resources are to be set before it and outputs read after it. If decoding fails, the program
 * stays null, the error text says why, and running or linking by name returns early.
 */
#include "d3d12/shader/engine/executor.h"

#include <compat/testing/shader_runner.h>

#include <map>

namespace compat {
namespace {

using shader::kLaneCount;
using shader::Lanes;
using shader::Place;
using shader::TextureAccess;
using Register = ShaderRunner::Register;
using TextureRead = ShaderRunner::TextureRead;

// A lane number given to the runner indexes the words of Lanes directly, so the runner may offer
// fewer lanes than the executor but not more.
static_assert(ShaderRunner::kLaneCount <= kLaneCount);

// The executor keeps one Lanes per component, while the callback wants one lane's components
// together. Components from kCount on stay zero, and kCount may be at most four.
template <size_t kCount>
Register Gather(const std::array<const Lanes*, kCount>& components, int lane) {
  Register value{};
  for (size_t i = 0; i < kCount; ++i) value[i] = components[i]->words[lane];
  return value;
}

// Asks the callback for each lane.
class CallbackTexture : public shader::Texture {
 public:
  void SampleLevel(const shader::Sampler*, const TextureAccess& access) const override {
    Read(TextureRead::Kind::kSampleLevel, access);
  }
  void SampleGradient(const shader::Sampler*, const TextureAccess& access) const override {
    Read(TextureRead::Kind::kSampleGradient, access);
  }
  void QueryLevel(const shader::Sampler*, const TextureAccess& access) const override {
    Read(TextureRead::Kind::kQueryLevel, access);
  }
  void Load(const TextureAccess& access) const override { Read(TextureRead::Kind::kTexel, access); }
  void Store(const TextureAccess&) override {}

  // An empty function means that there are no textures, and FindTexture then returns null.
  std::function<Register(const TextureRead&)> read;
  // One object stands for all textures, so this holds the register numbers of the latest lookups.
  // A lookup has to come before the access that is to report it.
  TextureRead request;

 private:
  void Read(TextureRead::Kind kind, const TextureAccess& access) const {
    for (int lane = 0; lane < kLaneCount; ++lane) {
      // Lanes whose bit is clear are neither asked for nor written: with lanes 0b100 the callback
      // runs once, for lane 2.
      if (!(access.lanes >> lane & 1)) continue;
      // A copy, since this method is const and the register numbers must be the same for each
      // lane.
      TextureRead lane_request = request;
      lane_request.kind = kind;
      lane_request.coordinates = Gather(access.coordinates, lane);
      lane_request.x_gradient = Gather(access.x_gradients, lane);
      lane_request.y_gradient = Gather(access.y_gradients, lane);
      lane_request.level = access.level->words[lane];
      const Register texel = read(lane_request);
      for (int i = 0; i < 4; ++i) (*access.texels)[i].words[lane] = texel[i];
    }
  }
};

class RunnerResources : public shader::Resources {
 public:
  std::span<const uint32_t> FindConstantBuffer(const shader::ResourceRange&,
                                               uint32_t register_index) override {
    // A register that was not set gets an empty span here.
    return constants[register_index];
  }
  shader::BufferView FindBuffer(const shader::ResourceRange& range,
                                uint32_t register_index) override {
    const bool is_writable = range.type == dxbc::OperandType::kUnorderedAccessView;
    // The letter keeps t1 and u1 apart and must be the one passed to SetBuffer. A register that
    // was not set yields a default view.
    return buffers[{is_writable ? 'u' : 't', register_index}];
  }
  shader::Texture* FindTexture(const shader::ResourceRange& range,
                               uint32_t register_index) override {
    texture.request.space = range.space;
    texture.request.texture = register_index;
    return texture.read ? &texture : nullptr;
  }
  const shader::Sampler* FindSampler(const shader::ResourceRange&,
                                     uint32_t register_index) override {
    texture.request.sampler = register_index;
    // The callback learns the sampler by its number, so no sampler object is needed.
    return nullptr;
  }

  // The words belong to the caller and must outlive the runs that read them.
  std::map<uint32_t, std::span<const uint32_t>> constants;
  std::map<std::pair<char, uint32_t>, shader::BufferView> buffers;
  CallbackTexture texture;
};

}  // namespace

struct ShaderRunner::State {
  // Components lie in consecutive places. Place zero means that there is no such value, and the
  // result is then all zeros.
  Register Read(int lane, Place first) const {
    Register value{};
    for (int i = 0; i < 4 && first; ++i) {
      value[i] = executor.lanes(static_cast<Place>(first + i)).words[lane];
    }
    return value;
  }

  std::string error;
  std::shared_ptr<const shader::Program> program;
  // Declared before the executor, which is bound to it, and therefore destroyed after it.
  RunnerResources resources;
  shader::Executor executor;
};

ShaderRunner::ShaderRunner(std::span<const uint8_t> container) : state_(std::make_unique<State>()) {
  state_->program = shader::DecodeProgram(container, state_->error);
  // Inputs are written into the executor's lanes before the first run, so it gets its program here
  // already.
  if (state_->program) state_->executor.Bind(state_->program, state_->resources);
}

ShaderRunner::~ShaderRunner() = default;

const std::string& ShaderRunner::error() const {
  return state_->error;
}

void ShaderRunner::SetConstants(uint32_t register_index, std::span<const uint32_t> words) {
  state_->resources.constants[register_index] = words;
}

void ShaderRunner::SetBuffer(char kind, uint32_t register_index, std::span<uint32_t> words,
                             uint32_t words_per_element) {
  // Setting a register again replaces its view. Sizes are in bytes: four words per element give an
  // element size of 16. The view points into the caller's memory.
  shader::BufferView& view = state_->resources.buffers[{kind, register_index}];
  view.data = reinterpret_cast<uint8_t*>(words.data());
  view.size = static_cast<uint32_t>(words.size_bytes());
  view.element_size = words_per_element * 4;
}

void ShaderRunner::SetTextures(std::function<Register(const TextureRead&)> read) {
  state_->resources.texture.read = std::move(read);
}

void ShaderRunner::SetInput(int lane, std::string_view semantic, uint32_t semantic_index,
                            const Register& value, uint32_t vertex) {
  if (!state_->program) return;
  const Place first = state_->program->FindInput(semantic, semantic_index, vertex);
  // The element supplies the mask of the components the name owns. Without an element, as for
  // inputs outside the signature, all four are written.
  const auto* element = FindElement(state_->program->inputs, semantic, semantic_index);
  for (int i = 0; i < 4 && first; ++i) {
    // Values of several names may share a register.
    if (element && !(element->mask >> i & 1)) continue;
    state_->executor.lanes(static_cast<Place>(first + i)).words[lane] = value[i];
  }
}

Register ShaderRunner::Output(int lane, std::string_view semantic, uint32_t semantic_index) const {
  if (!state_->program) return {};
  return state_->Read(lane, state_->program->FindOutput(semantic, semantic_index));
}

// Gives direct access to one lane's word, or null if the program has no such input.
uint32_t* ShaderRunner::Input(dxbc::OperandType type, uint32_t register_index, int component,
                              int lane, uint32_t vertex) {
  if (!state_->program) return nullptr;
  const Place place = state_->program->FindInput(type, register_index, component, vertex);
  return place ? &state_->executor.lanes(place).words[lane] : nullptr;
}

const uint32_t* ShaderRunner::Output(dxbc::OperandType type, uint32_t register_index, int component,
                                     int lane) const {
  if (!state_->program) return nullptr;
  const Place place = state_->program->FindOutput(type, register_index, component);
  return place ? &state_->executor.lanes(place).words[lane] : nullptr;
}

uint32_t ShaderRunner::EmittedVertexCount(int lane) const {
  return state_->executor.emitted_vertices(lane);
}

Register ShaderRunner::EmittedOutput(int lane, uint32_t vertex, std::string_view semantic,
                                     uint32_t semantic_index) const {
  // Vertices the lane did not emit read as zeros. EmittedPlace turns the place of the current
  // output into that of the copy kept for the vertex.
  if (!state_->program || vertex >= EmittedVertexCount(lane)) return {};
  const Place output = state_->program->FindOutput(semantic, semantic_index);
  return output ? state_->Read(lane, state_->program->EmittedPlace(vertex, output)) : Register{};
}

ShaderRunner::Result ShaderRunner::Run(uint32_t lanes, uint32_t writing) {
  if (!state_->program) return {};
  state_->executor.Bind(state_->program, state_->resources);
  // Bits for lanes beyond the runner's own count are dropped.
  const auto result = state_->executor.Run(lanes & shader::FirstLanes(kLaneCount), writing);
  return {static_cast<uint32_t>(result.discarded), result.is_over_budget};
}

ShaderRunner::Result ShaderRunner::RunThreadGroup(const std::array<uint32_t, 3>& group) {
  if (!state_->program) return {};
  state_->executor.Bind(state_->program, state_->resources);
  const auto result = state_->executor.RunThreadGroup(group);
  return {static_cast<uint32_t>(result.discarded), result.is_over_budget};
}

}  // namespace compat
