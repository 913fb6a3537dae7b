// The stages of a pipeline that make triangles of patches: the hull shader, whose phases work on
// control points and on the constants of a patch, and the domain shader for the new vertices.
#pragma once

#include <array>
#include <optional>

#include "linkage.h"
#include "shader_stage.h"

namespace compat::d3d12 {

struct Tessellation {
  struct Phase {
    ShaderStage stage;
    VertexLinks points;
    bool makes_points = false;
    uint32_t run_count = 1;  // For each new point, or as often as the phase asks for.
    shader::Place run_number = 0;
    shader::Place patch_number = 0;
    std::vector<Link> constants;  // What it leaves, and where in the patch's constants.
  };

  // False, with the reason in `error`, when the stages don't fit together.
  bool Connect(const shader::Program& vertex_shader, const RootSignature& signature,
               std::string& error);

  ShaderStage hull;
  ShaderStage domain;
  std::vector<Phase> phases;
  uint32_t input_points = 0;
  uint32_t output_points = 0;

  RecordLayout vertex_record;  // What the vertex shader leaves.
  // What the first phase makes of it. Without one that makes points they stay as they were.
  RecordLayout point_record;
  bool has_new_points = false;

  // The constants of a patch, among them the factors.
  uint32_t constant_count = 0;
  std::array<uint32_t, 4> edge_factors{};
  std::array<uint32_t, 2> inside_factors{};

  VertexLinks domain_points;
  std::vector<Link> domain_constants;
  std::array<shader::Place, 3> location{};
  shader::Place patch_number = 0;
};

}  // namespace compat::d3d12
