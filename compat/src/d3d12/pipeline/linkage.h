// How values pass from one stage of a pipeline to the next. Between stages the values of a vertex
// are in a record of floats; all look-ups by name happen once, when the pipeline is made.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "d3d12/shader/program/program.h"

namespace compat::d3d12 {

// What a stage leaves: the places of its outputs in the order of the record. Place 0 stands for
// nothing and gives 0.
struct RecordLayout {
  std::vector<shader::Place> places;

  // In floats; whole vectors of four.
  uint32_t stride() const { return static_cast<uint32_t>(places.size() + 3) & ~3u; }
};

// The records that the rasteriser gets begin with the position in four components, then the clip
// distances, the cull distances, and what the pixel shader reads.
struct RasterRecord : RecordLayout {
  uint32_t clip_count = 0;
  uint32_t cull_count = 0;
};

// An input component of a stage and its place in the record.
struct Link {
  shader::Place place = 0;
  uint16_t index = 0;
  dxbc::InterpolationMode interpolation = dxbc::InterpolationMode::kUndefined;
};

// Inputs of pixel shaders that the rasteriser itself makes; 0 for those that are not read.
struct PixelSystemInputs {
  shader::Place position[4]{};
  shader::Place is_front_face = 0;
  shader::Place sample_index = 0;
  shader::Place coverage = 0;
  // The position of the sample that the shader runs for, instead of the pixel's center.
  bool has_sample_position = false;
};

struct PixelInputs {
  std::vector<Link> links;
  PixelSystemInputs system;
  // Whether any input lies evenly on the primitive itself instead of the screen, and whether any is
  // wanted within the part of a pixel that is covered.
  bool has_perspective = false;
  bool has_centroids = false;
};

// False, with the reason in `error`, when the later stage reads what the earlier one does not
// write. The pixel shader may be missing.
bool LinkToRaster(const shader::Program& producer, const shader::Program* pixel_shader,
                  RasterRecord& record, PixelInputs& inputs, std::string& error);

// For shaders that see whole primitives: the links of each vertex or control point. What such
// shaders are told besides, they have to find themselves.
using VertexLinks = std::vector<std::vector<Link>>;
bool LinkVertices(const shader::Program& producer, const shader::Program& consumer,
                  RecordLayout& record, VertexLinks& links, std::string& error);

// The signature's name for one component of an input register.
const shader::SignatureElement* FindInputElement(const shader::Program& program,
                                                 uint32_t register_index, int component);

}  // namespace compat::d3d12
