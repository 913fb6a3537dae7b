#include "guest_shader_runner.h"

#include "graphics/dxbc/testing/checker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

namespace orvane::graphics {

namespace {

template <typename T>
std::vector<uint32_t> Words(const T& data) {
  std::vector<uint32_t> words(sizeof(T) / sizeof(uint32_t));
  std::memcpy(words.data(), &data, sizeof(T));
  return words;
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
  return translation.translated_binary();
}

}  // namespace

GuestShaderRunner::GuestShaderRunner(Shader& shader, uint64_t modification, Options options)
    : shader_(shader), container_(Translate(shader, modification, options)), host_(container_) {
  system.br_flags = kWNotReciprocal;
  system.br_line_loop_closing_index = 0xFFFFFFFF;
  system.br_vertex_index_min_max = {0, 0xFFFFFF};
  system.br_ndc_scale = {1.0f, 1.0f, 1.0f};
  system.br_point_vertex_diameter_max = 8192.0f;
}

uint32_t GuestShaderRunner::Run(uint32_t lanes, uint32_t writing) {
  host_.constants[0] = Words(system);
  std::vector<uint32_t>& packed = host_.constants[1];
  packed.clear();
  for (uint32_t i = 0; i < floats.size(); ++i) {
    if (!shader_.usage().constant_usage.UsesFloat(i)) continue;
    for (const float component : floats[i]) packed.push_back(std::bit_cast<uint32_t>(component));
  }
  host_.constants[2] = Words(bools);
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

std::vector<std::string> GuestShaderRunner::code() const {
  return dxbc::ContainerToText(container_);
}

VertexShaderRunner::VertexShaderRunner(Shader& shader, VertexShaderModification modification,
                                       Options options)
    : GuestShaderRunner(shader, modification.bits(), options), modification_(modification) {
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
    host().Input(dxbc::OperandType::kInput, 0, 0, lane) = lane;
  }
}

GuestShaderRunner::Vector VertexShaderRunner::Interpolator(uint32_t index, uint32_t lane) const {
  const uint32_t mask = modification_.interpolator_mask;
  return Output(static_cast<uint32_t>(std::popcount(mask & ((1u << index) - 1))), lane);
}

GuestShaderRunner::Vector VertexShaderRunner::Position(uint32_t lane) const {
  return Output(modification_.interpolator_count(), lane);
}

}  // namespace orvane::graphics
