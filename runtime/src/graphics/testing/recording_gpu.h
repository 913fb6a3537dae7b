// A GPU without a device: its backend only writes down what it is asked.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <ostream>
#include <variant>
#include <vector>

#include "graphics/testing/test_gpu.h"

namespace orvane::graphics::cmd {

struct ShaderCall {
  bool operator==(const ShaderCall&) const = default;
  // Equality covers every field, so the same microcode loaded from two addresses makes two
  // different calls.
  ShaderType type;
  uint32_t address;
  Words microcode;  // in the host's byte order
};

struct DrawingCall {
  bool operator==(const DrawingCall&) const = default;
  xenos::PrimitiveType primitive;
  uint32_t count;
  // Held by value, whereas IssueDraw is handed a pointer, so a recorded call stays readable after
  // the packet is done. It is empty for a draw without an index buffer.
  std::optional<DrawIndexBuffer> indices;
  bool is_major_mode_explicit = false;
};

struct SwapCall {
  bool operator==(const SwapCall&) const = default;
  uint32_t address;
  uint32_t width;
  uint32_t height;
};

// Requests recorded by their kind alone. Those that have arguments, such as
// InitializeShaderStorage, lose them here.
enum class PlainCall {
  kCopy,
  kGammaTable,
  kGammaPwl,
  kClearCaches,
  kInvalidateMemory,
  kShaderStorage
};

using BackendCall = std::variant<ShaderCall, DrawingCall, SwapCall, PlainCall>;
// BackendCall is only an alias of a std type, but lookup still finds this operator because the
// variant's alternatives live in this namespace. Moving it elsewhere would hide it from test
// frameworks that print values.
std::ostream& operator<<(std::ostream& out, const BackendCall& call);

// Its members are the GPU thread's; tests use them while the ring is idle.
class RecordingCommandProcessor final : public CommandProcessor {
 public:
  explicit RecordingCommandProcessor(GraphicsSystem* graphics,
                                     const char* legacy_readback_name = nullptr)
      : CommandProcessor(graphics, graphics->kernel_state(), legacy_readback_name) {}

  using CommandProcessor::gamma_ramps;
  using CommandProcessor::swap_post_effect;

  std::vector<BackendCall> TakeCalls();
  // Runs in every draw and resolve, and gives its result.
  std::function<bool(const DrawingCall&)> on_draw;

 private:
  bool SetupContext() override { return CommandProcessor::SetupContext(); }
  void ShutdownContext() override { CommandProcessor::ShutdownContext(); }
  Shader* LoadShader(ShaderType type, uint32_t address, const uint32_t* microcode,
                     uint32_t word_count) override;
  bool IssueDraw(xenos::PrimitiveType primitive, uint32_t count, const DrawIndexBuffer* indices,
                 bool is_major_mode_explicit) override;
  bool IssueCopy() override;
  void IssueSwap(uint32_t address, uint32_t width, uint32_t height) override {
    calls_.emplace_back(SwapCall{address, width, height});
  }
  void OnGammaRampTableWritten() override { calls_.emplace_back(PlainCall::kGammaTable); }
  void OnGammaRampPwlWritten() override { calls_.emplace_back(PlainCall::kGammaPwl); }
  void ClearCaches() override { calls_.emplace_back(PlainCall::kClearCaches); }
  void InvalidateGpuMemory() override { calls_.emplace_back(PlainCall::kInvalidateMemory); }
  void InitializeShaderStorage(const std::filesystem::path&, uint32_t, bool) override {
    calls_.emplace_back(PlainCall::kShaderStorage);
  }
  // Neither of these two adds to calls_, so a test that compares whole lists won't see them.
  void TracePlaybackWroteMemory(uint32_t, uint32_t) override {}
  void RestoreEdramSnapshot(const void*) override {}

  // One list for all kinds of calls, in the order they came, so that a test can check, say, that a
  // gamma write came before a draw.
  std::vector<BackendCall> calls_;
};

class RecordingGraphicsSystem : public GraphicsSystem {
 public:
  std::string GetBackendDescription() const override { return "Recording"; }

 private:
  // No provider is made, since nothing here needs a device.
  void CreateProvider(bool) override {}
  std::unique_ptr<CommandProcessor> CreateCommandProcessor() override {
    return std::make_unique<RecordingCommandProcessor>(this);
  }
};

class RecordingGpu : public TestGpu {
 public:
  RecordingGpu() : TestGpu(std::make_unique<RecordingGraphicsSystem>()) {}
  // The cast holds because the constructor above hands TestGpu a RecordingGraphicsSystem, which
  // makes no other kind of command processor.
  RecordingCommandProcessor& backend() {
    return static_cast<RecordingCommandProcessor&>(processor());
  }
};

}  // namespace orvane::graphics::cmd
