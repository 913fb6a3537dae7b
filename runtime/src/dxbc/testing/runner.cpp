/*
 * Adapts the executor in compat to a form that suits tests. Registers live in public maps that Run
 * hands over on each call, so a test can fill them after construction and change them between
 * runs. Inputs and outputs go straight to the executor. A container that does not load or a shader
 * that does not end becomes a test failure here.
 */
#include "runner.h"

#include <compat/testing/shader_runner.h>

#include <gtest/gtest.h>

namespace orvane::graphics::dxbc {

struct ShaderRunner::Machine {
  compat::ShaderRunner runner;
  uint32_t unused = 0;
};

ShaderRunner::ShaderRunner(std::span<const uint8_t> container)
    : machine_(new Machine{compat::ShaderRunner(container)}) {
  static_assert(kLaneCount == compat::ShaderRunner::kLaneCount);
  EXPECT_EQ(machine_->runner.error(), "");
}

// Defined here because deleting Machine needs its full type, which the header only declares.
ShaderRunner::~ShaderRunner() = default;

uint32_t ShaderRunner::Run(uint32_t lanes, uint32_t writing) {
  compat::ShaderRunner& runner = machine_->runner;
  for (auto& [register_index, words] : constants) runner.SetConstants(register_index, words);
  for (auto& [register_index, buffer] : resources) {
    // Element sizes are bytes here and words there, so 8 becomes 2.
    runner.SetBuffer('t', register_index, buffer.words, buffer.element_size / 4);
  }
  for (auto& [register_index, buffer] : views) {
    runner.SetBuffer('u', register_index, buffer.words, buffer.element_size / 4);
  }
  runner.SetTextures(textures);
  const auto result = runner.Run(lanes, writing);
  EXPECT_FALSE(result.is_over_budget) << "The shader does not end.";
  return result.discarded;
}

uint32_t& ShaderRunner::Input(OperandType type, uint32_t register_index, uint32_t component,
                              uint32_t lane, uint32_t vertex) {
  uint32_t* value = machine_->runner.Input(type, register_index, static_cast<int>(component),
                                           static_cast<int>(lane), vertex);
  // Inputs that the executor does not have share one spare word, which Run never passes on.
  return value ? *value : machine_->unused;
}

uint32_t ShaderRunner::Output(OperandType type, uint32_t register_index, uint32_t component,
                              uint32_t lane) const {
  const compat::ShaderRunner& runner = machine_->runner;
  const uint32_t* value =
      runner.Output(type, register_index, static_cast<int>(component), static_cast<int>(lane));
  return value ? *value : 0;
}

}  // namespace orvane::graphics::dxbc
