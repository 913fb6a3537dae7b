/*
 * Translates a guest shader to DXBC, checks the container and runs it on the processor with
 * constants that a test sets through public fields. The constructor does the translation once; Run
 * then copies the fields into the host's constant buffers and executes, and the getters read the
 * registers afterwards. Inputs and outputs are raw 32-bit words, so floats are cast bit by bit on
 * the way in and out. The vertex and pixel runners add starting values that suit their stage and
 * know which registers hold what.
 */
#include "guest_shader_runner.h"

#include "dxbc/testing/checker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace orvane::graphics {

namespace {

// The host's descriptors of a bindless shader come after other things.
constexpr uint32_t kHeapStart = 1000;
// Descriptor indices 0 to 511 lead to places 1000 to 1511 in the heap.
constexpr uint32_t kDescriptorCount = 512;

// The type must be trivially copyable and its size a multiple of four bytes, or the copy would run
// past the end of the vector.
template <typename T>
std::vector<uint32_t> Words(const T& data) {
  std::vector<uint32_t> words(sizeof(T) / sizeof(uint32_t));
  std::memcpy(words.data(), &data, sizeof(T));
  return words;
}

// By its place in the heap, or by its register.
template <typename Binding>
Binding FindBinding(const std::vector<Binding>& bindings, uint32_t place, uint32_t first_register) {
  // Places below 1000 are registers: with a first register of 1, place 1 is the first binding.
  // Place 1003 is looked up as descriptor index 3, wherever that stands in the list.
  const auto binding = place < kHeapStart ? bindings.begin() + place - first_register
                                          : std::ranges::find(bindings, place - kHeapStart,
                                                              &Binding::bindless_descriptor_index);
  // A search without a match gives end(), which ends in a test failure and an empty binding.
  if (binding >= bindings.begin() && binding < bindings.end()) return *binding;
  ADD_FAILURE() << "Nothing is bound to " << place;
  return {};
}

// Numbers floats so that neighbours differ by one. Positive zero and denormals give 0 and the
// smallest normal number, 0x00800000, gives 1; negative zero gives -1 and its smallest normal
// number -2. With 64 bits the difference of two such numbers cannot overflow.
int64_t GetOrder(float value) {
  const auto bits = std::bit_cast<uint32_t>(value);
  const int64_t magnitude = std::max<int64_t>(bits & 0x7FFFFFFF, 0x7FFFFF) - 0x7FFFFF;
  return bits >> 31 ? -magnitude - 1 : magnitude;
}

std::vector<uint8_t> Translate(Shader& shader, uint64_t modification,
                               GuestShaderRunner::Options options) {
  DxbcShaderTranslator translator(options.vendor_id, options.bindless, options.edram_rov,
                                  options.gamma_as_srgb, options.msaa_2x, options.scale,
                                  options.scale, options.source_map);
  // Another translation of the same must not be in the way.
  shader.DestroyTranslation(modification);
  Shader::Translation& translation = *shader.GetOrCreateTranslation(modification);
  EXPECT_TRUE(translator.TranslateAnalyzedShader(translation));
  EXPECT_THAT(dxbc::CheckContainer(translation.translated_binary()), testing::IsEmpty());
  // The caller gets a copy, which outlives the translation when a later runner with the same
  // modification destroys it.
  return translation.translated_binary();
}

}  // namespace

// The smallest normal numbers of either sign are 3 steps apart, with the two zeros between them. A
// NaN is numbered by its bits like other values, so it is 0 steps from itself.
int64_t GetDistance(float a, float b) {
  return std::abs(GetOrder(a) - GetOrder(b));
}

// host_ is built from container_, so container_ must stay declared before it.
GuestShaderRunner::GuestShaderRunner(DxbcShader& shader, uint64_t modification, Options options)
    : shader_(shader), container_(Translate(shader, modification, options)), host_(container_) {
  system.br_flags = kWNotReciprocal;
  system.br_line_loop_closing_index = 0xFFFFFFFF;
  system.br_vertex_index_min_max = {0, 0xFFFFFF};
  system.br_ndc_scale = {1.0f, 1.0f, 1.0f};
  system.br_point_vertex_diameter_max = 8192.0f;
  // Filled once, as Run rewrites just the buffers 0 to 3.
  std::vector<uint32_t>& descriptors = host_.constants[4];
  for (uint32_t i = 0; i < kDescriptorCount; ++i) descriptors.push_back(kHeapStart + i);
}

uint32_t GuestShaderRunner::Run(uint32_t lanes, uint32_t writing) {
  host_.constants[0] = Words(system);
  std::vector<uint32_t>& packed = host_.constants[1];
  // The buffer still holds the constants of the run before.
  packed.clear();
  for (uint32_t i = 0; i < floats.size(); ++i) {
    // Constants the shader does not use take no room: if it uses just 3 and 7, constant 7 lies
    // second, in words 4 to 7.
    if (!shader_.usage().constant_usage.UsesFloat(i)) continue;
    for (const float component : floats[i]) packed.push_back(std::bit_cast<uint32_t>(component));
  }
  host_.constants[2] = Words(bools);
  // The loops follow the 8 words of bools, so loop 0 is word 8.
  const std::vector<uint32_t> loop_words = Words(loops);
  host_.constants[2].insert(host_.constants[2].end(), loop_words.begin(), loop_words.end());
  host_.constants[3] = Words(fetches);
  return host_.Run(lanes, writing);
}

GuestShaderRunner::Vector GuestShaderRunner::Output(uint32_t register_index, uint32_t lane) const {
  Vector value;
  for (uint32_t i = 0; i < 4; ++i) {
    value[i] =
        std::bit_cast<float>(host_.Output(dxbc::OperandType::kOutput, register_index, i, lane));
  }
  return value;
}

HostTextureBinding GuestShaderRunner::FindView(const dxbc::ShaderRunner::TextureRead& read) const {
  // The shared memory has the first register.
  return FindBinding(shader_.host_texture_bindings(), read.texture, 1);
}

HostSamplerBinding GuestShaderRunner::FindSampler(
    const dxbc::ShaderRunner::TextureRead& read) const {
  return FindBinding(shader_.host_sampler_bindings(), read.sampler, 0);
}

std::vector<std::string> GuestShaderRunner::code() const {
  return dxbc::ContainerToText(container_);
}

VertexShaderRunner::VertexShaderRunner(DxbcShader& shader, VertexShaderModification modification,
                                       Options options)
    : GuestShaderRunner(shader, modification.bits(), options), modification_(modification) {
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
    // Stored as an integer, not as float bits. Run does not reset it, so a test can put in another
    // index.
    host().Input(dxbc::OperandType::kInput, 0, 0, lane) = lane;
  }
}

GuestShaderRunner::Vector VertexShaderRunner::Interpolator(uint32_t index, uint32_t lane) const {
  return Output(GetInterpolatorRegister(modification_.interpolator_mask, index), lane);
}

// The position comes right after the interpolators: with two of them it is register 2.
GuestShaderRunner::Vector VertexShaderRunner::Position(uint32_t lane) const {
  return Output(modification_.interpolator_count(), lane);
}

// Three interpolators and a generated point parameter put the position in input 4; without the
// parameter it is 3.
PixelShaderRunner::PixelShaderRunner(DxbcShader& shader, PixelShaderModification modification,
                                     Options options)
    : GuestShaderRunner(shader, modification.bits(), options),
      position_input_(modification.interpolator_count() +
                      static_cast<uint32_t>(modification.param_gen_point)) {
  // This replaces the flags set by the base constructor. With all three bits, alpha passes whether
  // it is less, equal or greater.
  system.br_flags = kAlphaPassIfLess | kAlphaPassIfEqual | kAlphaPassIfGreater;
  system.br_color_exp_bias.fill(1.0f);
}

void PixelShaderRunner::SetInput(uint32_t lane, uint32_t input, uint32_t component, float value) {
  host().Input(dxbc::OperandType::kInput, input, component, lane) = std::bit_cast<uint32_t>(value);
}

// Pixel centers lie at half coordinates, so x = 3 goes in as 3.5. The fourth component is left as
// it was.
void PixelShaderRunner::SetPosition(uint32_t lane, uint32_t x, uint32_t y, float depth) {
  SetInput(lane, position_input_, 0, static_cast<float>(x) + 0.5f);
  SetInput(lane, position_input_, 1, static_cast<float>(y) + 0.5f);
  SetInput(lane, position_input_, 2, depth);
}

// A true value in DXBC has all its bits set, so the face is a mask and not a float.
void PixelShaderRunner::SetFace(uint32_t lane, bool is_front) {
  host().Input(dxbc::OperandType::kInput, position_input_ + 1, 0, lane) = is_front ? 0xFFFFFFFF : 0;
}

uint32_t PixelShaderRunner::Coverage(uint32_t lane) const {
  return host().Output(dxbc::OperandType::kOutputCoverageMask, 0, 0, lane);
}

// DXBC has separate operands for plain and conservative depth, so the caller must name the one the
// shader writes.
float PixelShaderRunner::Depth(uint32_t lane, dxbc::OperandType output) const {
  return std::bit_cast<float>(host().Output(output, 0, 0, lane));
}

}  // namespace orvane::graphics
