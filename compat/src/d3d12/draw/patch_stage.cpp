/*
 * Turns patches of control points into the vertices and corners of triangles. The hull shader's
 * phases come first and leave patch constants and perhaps new control points in arena memory.
 * Divide then reads the tessellation factors among those constants and lists new vertices and
 * corners, and the domain shader runs once for each new vertex, a group of lanes at a time. The
 * steps depend on each other in this order, and all share the patch count that Run sets first.
 */
#include "patch_stage.h"

#include <algorithm>

#include "vertex_records.h"

namespace compat::d3d12 {

using shader::kLaneCount;
using shader::LaneMask;

void PatchStage::Run(const DrawCall& draw, uint32_t first, const RecordLayout& layout, Arena& arena,
                     VertexList& vertices) {
  const Tessellation& tessellation = *draw.pipeline->tessellation;
  // Corners that don't fill a patch are dropped: 10 corners with 3 points each make 3 patches.
  patch_count_ = static_cast<uint32_t>(vertices.corners.size()) / tessellation.input_points;
  const size_t constant_count = size_t{patch_count_} * tessellation.constant_count;
  constants_ = arena.Take<float>(constant_count);
  // Constants that no phase writes are zero, whatever the memory held before.
  std::fill_n(constants_, constant_count, 0.0f);
  points_ = arena.Take<float>(size_t{patch_count_} * tessellation.output_points *
                              tessellation.point_record.stride());
  for (const Tessellation::Phase& phase : tessellation.phases) {
    RunPhase(draw, phase, first, vertices);
  }

  std::vector<uint32_t> corners;
  Divide(tessellation, corners);

  const uint32_t stride = layout.stride();
  auto* records = arena.Take<float>(new_vertices_.size() * stride);
  resources_.Set(*draw.arguments, tessellation.domain);
  executor_.Bind(tessellation.domain.program, resources_, draw.has_run_away);
  for (size_t i = 0; i < new_vertices_.size(); i += kLaneCount) {
    const auto group =
        std::span(new_vertices_).subspan(i, std::min<size_t>(kLaneCount, new_vertices_.size() - i));
    const float* inputs[kLaneCount];
    for (uint32_t point = 0; point < tessellation.domain_points.size(); ++point) {
      for (size_t lane = 0; lane < group.size(); ++lane) {
        // The lanes of a group may belong to different patches, so each looks up its own.
        inputs[lane] = PointOf(tessellation, vertices, group[lane].patch, point);
      }
      ReadRecords(tessellation.domain_points[point], {inputs, group.size()}, executor_);
    }
    for (size_t lane = 0; lane < group.size(); ++lane) {
      inputs[lane] = constants_ + size_t{group[lane].patch} * tessellation.constant_count;
    }
    ReadRecords(tessellation.domain_constants, {inputs, group.size()}, executor_);
    constexpr float DomainPoint::*kCoordinates[] = {&DomainPoint::u, &DomainPoint::v,
                                                    &DomainPoint::w};
    for (int j = 0; j < 3; ++j) {
      // Place 0 means that the shader doesn't read this coordinate. The patch number below works
      // alike.
      if (!tessellation.location[j]) continue;
      float* values = executor_.lanes(tessellation.location[j]).floats();
      for (const NewVertex& vertex : group) *values++ = vertex.location.*kCoordinates[j];
    }
    if (tessellation.patch_number) {
      uint32_t* numbers = executor_.lanes(tessellation.patch_number).words;
      // `vertex.patch` counts within this list only: with `first` at 100, patch 3 is number 103.
      for (const NewVertex& vertex : group) *numbers++ = first + vertex.patch;
    }
    const LaneMask lanes = shader::FirstLanes(static_cast<int>(group.size()));
    executor_.Run(lanes, lanes);
    WriteRecords(executor_, layout, static_cast<int>(group.size()), records + i * stride);
  }
  // The old list goes last, since PointOf may read control points from it for every group.
  vertices = {records, new_vertices_.size(), std::move(corners)};
}

// Runs one phase with a patch in each lane, `run_count` times for each group of patches. Results
// go to `constants_` and `points_`, which Run must have allocated.
void PatchStage::RunPhase(const DrawCall& draw, const Tessellation::Phase& phase, uint32_t first,
                          const VertexList& vertices) {
  const Tessellation& tessellation = *draw.pipeline->tessellation;
  const uint32_t input_stride = tessellation.vertex_record.stride();
  const uint32_t stride = tessellation.point_record.stride();
  // A point beyond the patch's own would read the corners of the next patch.
  const size_t point_count = std::min<size_t>(phase.points.size(), tessellation.input_points);
  resources_.Set(*draw.arguments, phase.stage);
  executor_.Bind(phase.stage.program, resources_, draw.has_run_away);
  for (uint32_t patch = 0; patch < patch_count_; patch += kLaneCount) {
    const uint32_t count = std::min<uint32_t>(kLaneCount, patch_count_ - patch);
    const LaneMask lanes = shader::FirstLanes(static_cast<int>(count));
    for (uint32_t run = 0; run < phase.run_count; ++run) {
      for (size_t point = 0; point < point_count; ++point) {
        const float* inputs[kLaneCount];
        for (uint32_t lane = 0; lane < count; ++lane) {
          // With 3 points to a patch, point 1 of patch 2 is corner 7.
          const size_t corner = size_t{patch + lane} * tessellation.input_points + point;
          inputs[lane] = vertices.records + size_t{vertices.corners[corner]} * input_stride;
        }
        ReadRecords(phase.points[point], {inputs, count}, executor_);
      }
      if (phase.run_number) {
        std::fill_n(executor_.lanes(phase.run_number).words, kLaneCount, run);
      }
      if (phase.patch_number) {
        uint32_t* numbers = executor_.lanes(phase.patch_number).words;
        for (uint32_t lane = 0; lane < count; ++lane) numbers[lane] = first + patch + lane;
      }
      executor_.Run(lanes, lanes);
      // Run r makes point r of each patch. With 5 patches, run 2 of patch 3 writes record 2 * 5 +
      // 3 = 13. This way the lanes of a group fill neighbouring records with one call, and PointOf
      // has to use the same formula.
      if (phase.makes_points) {
        // The patches' first points come in a row, then their second ones.
        WriteRecords(executor_, tessellation.point_record, static_cast<int>(count),
                     points_ + (size_t{run} * patch_count_ + patch) * stride);
      }
      // Each run copies to the same indices, so the values after the last run are those that stay.
      for (const Link& link : phase.constants) {
        const float* values = executor_.lanes(link.place).floats();
        for (uint32_t lane = 0; lane < count; ++lane) {
          constants_[size_t{patch + lane} * tessellation.constant_count + link.index] =
              values[lane];
        }
      }
    }
  }
}

// Picks each patch's factors from its constants and collects what the tessellator makes of them. A
// patch that it turns down adds neither vertices nor corners.
void PatchStage::Divide(const Tessellation& tessellation, std::vector<uint32_t>& corners) {
  const shader::ShaderCode& hull = tessellation.hull.program->declarations;
  const bool is_clockwise = hull.output_primitive == dxbc::TessOutputPrimitive::kTriangleClockwise;
  Tessellator tessellator(hull.domain, hull.partitioning);
  new_vertices_.clear();
  for (uint32_t patch = 0; patch < patch_count_; ++patch) {
    const float* constants = constants_ + size_t{patch} * tessellation.constant_count;
    TessellationFactors factors;
    for (int i = 0; i < 4; ++i) factors.edges[i] = constants[tessellation.edge_factors[i]];
    for (int i = 0; i < 2; ++i) factors.inside[i] = constants[tessellation.inside_factors[i]];
    if (!tessellator.Divide(factors)) continue;
    // The tessellator numbers points from 0 for each patch. If the first patch made 4 points,
    // triangle 0, 1, 2 of the second becomes 4, 5, 6.
    const auto first = static_cast<uint32_t>(new_vertices_.size());
    for (const DomainPoint& point : tessellator.points()) new_vertices_.push_back({patch, point});
    for (const Tessellator::Triangle& triangle : tessellator.triangles()) {
      corners.push_back(first + triangle[0]);
      // Triangle 0, 1, 2 stays so if the hull shader asks for clockwise ones, and becomes 0, 2, 1
      // otherwise.
      corners.push_back(first + triangle[is_clockwise ? 1 : 2]);
      corners.push_back(first + triangle[is_clockwise ? 2 : 1]);
    }
  }
}

const float* PatchStage::PointOf(const Tessellation& tessellation, const VertexList& vertices,
                                 uint32_t patch, uint32_t point) const {
  if (tessellation.has_new_points) {
    return points_ + (size_t{point} * patch_count_ + patch) * tessellation.point_record.stride();
  }
  // Without new points the domain shader gets the hull shader's input, found through the corners
  // as in RunPhase.
  const size_t corner = size_t{patch} * tessellation.input_points + point;
  return vertices.records + size_t{vertices.corners[corner]} * tessellation.vertex_record.stride();
}

}  // namespace compat::d3d12
