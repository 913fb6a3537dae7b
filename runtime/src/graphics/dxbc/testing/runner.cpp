/*
 * Runs one decoded DXBC shader on the CPU so that a test can set its inputs and read its outputs
 * lane by lane. The runner's own buffers stand behind the executor's resource lookups, and
 * textures and samplers are answered with null. A test constructs the runner, fills buffers and
 * inputs, calls Run and then reads outputs. If the container cannot be decoded, the calls that
 * follow do nothing or give zero.
 */
#include "runner.h"

#include <d3d12/shader/executor.h>

#include <gtest/gtest.h>

#include <string>

namespace orvane::graphics::dxbc {

struct ShaderRunner::Machine : compat::shader::Resources {
  explicit Machine(ShaderRunner& owner) : runner(owner) {}

  std::span<const uint32_t> FindConstantBuffer(const compat::shader::ResourceRange&,
                                               uint32_t register_index) override {
    return runner.constants[register_index];
  }
  compat::shader::BufferView FindBuffer(const compat::shader::ResourceRange& range,
                                        uint32_t register_index) override {
    Buffer& buffer = range.type == OperandType::kResource ? runner.resources[register_index]
                                                          : runner.views[register_index];
    // The size is in bytes, four to a word, so six words give 24.
    return {.data = reinterpret_cast<uint8_t*>(buffer.words.data()),
            .size = static_cast<uint32_t>(buffer.words.size() * 4),
            .element_size = buffer.element_size};
  }
  compat::shader::Texture* FindTexture(const compat::shader::ResourceRange&, uint32_t) override {
    return nullptr;
  }
  const compat::shader::Sampler* FindSampler(const compat::shader::ResourceRange&,
                                             uint32_t) override {
    return nullptr;
  }

  ShaderRunner& runner;
  std::shared_ptr<const compat::shader::Program> program;
  compat::shader::Executor executor;
  uint32_t unused = 0;
};

ShaderRunner::ShaderRunner(std::span<const uint8_t> container)
    : machine_(std::make_unique<Machine>(*this)) {
  static_assert(kLaneCount == compat::shader::kLaneCount);
  std::string error;
  machine_->program = compat::shader::DecodeProgram(container, error);
  // A failed expectation does not stop the test, so the methods below check for a null program
  // themselves.
  EXPECT_TRUE(machine_->program) << error;
  if (machine_->program) machine_->executor.Bind(machine_->program, *machine_);
}

ShaderRunner::~ShaderRunner() = default;

uint32_t ShaderRunner::Run(uint32_t lanes, uint32_t writing) {
  if (!machine_->program) return 0;
  // Input has written straight into the executor's lanes by now, so this second Bind must leave
  // them as they are.
  machine_->executor.Bind(machine_->program, *machine_);
  // Lanes that do not run may not write: lanes 0b0011 with writing 0b0110 leaves 0b0010.
  const auto result = machine_->executor.Run(lanes, lanes & writing);
  EXPECT_FALSE(result.is_over_budget) << "The shader does not end.";
  return result.discarded;
}

uint32_t& ShaderRunner::Input(OperandType type, uint32_t register_index, uint32_t component,
                              uint32_t lane, uint32_t vertex) {
  const auto place =
      machine_->program
          ? machine_->program->FindInput(type, register_index, static_cast<int>(component), vertex)
          : 0;
  // Place 0 means the shader has no such input. The write then lands in a spare word shared by all
  // missing inputs.
  return place ? machine_->executor.lanes(place).words[lane] : machine_->unused;
}

uint32_t ShaderRunner::Output(OperandType type, uint32_t register_index, uint32_t component,
                              uint32_t lane) const {
  const auto place = machine_->program ? machine_->program->FindOutput(type, register_index,
                                                                       static_cast<int>(component))
                                       : 0;
  // A missing output reads as 0, just like one that holds 0.
  return place ? machine_->executor.lanes(place).words[lane] : 0;
}

}  // namespace orvane::graphics::dxbc
