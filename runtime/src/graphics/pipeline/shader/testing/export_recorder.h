// For tests: keeps what the interpreted shader exports, by export register. A component that was
// not written is 0.
#pragma once

#include <orvane/graphics/shader_interpreter.h>

#include <map>
#include <utility>
#include <vector>

namespace orvane::graphics {

class ExportRecorder : public ShaderInterpreter::ExportSink {
 public:
  struct Value {
    ShaderInterpreter::Float4 components{};
    uint32_t mask = 0;
  };

  void AllocExport(AllocKind kind, uint32_t size) override { allocs.emplace_back(kind, size); }
  void Export(uint32_t export_register, const float* value, uint32_t value_mask) override {
    Value& kept = values[export_register];
    kept.mask |= value_mask;
    for (uint32_t i = 0; i < 4; ++i) {
      if (value_mask >> i & 1) kept.components[i] = value[i];
    }
  }
  void Clear() { *this = {}; }

  std::map<uint32_t, Value> values;
  std::vector<std::pair<AllocKind, uint32_t>> allocs;
};

}  // namespace orvane::graphics
