/*
 * Turns a range of a draw's primitives into a chunk of screen primitives listed by tile. Shared
 * vertices are found first, so that the vertex shader runs once for each distinct index within the
 * range; tessellation and a geometry shader follow where the pipeline has them. PrimitiveSetup
 * then collects the primitives in primitives_, and SortIntoTiles copies them out. The member
 * vectors are scratch space that the next Run overwrites, while records and results are in arena_
 * and last until Clear.
 */
#include "geometry_stage.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "vertex_records.h"

namespace compat::d3d12 {
namespace {

using shader::kLaneCount;
using shader::LaneMask;
using shader::Place;

// Whether the triangle lies completely beside the tile.
bool Misses(const Primitive& triangle, int tile_x, int tile_y) {
  // Vertex positions are in subpixels, so the tile's corners are scaled to match. An edge's
  // expression is negative on its outer side, which relies on one winding order: from (0, 0) to
  // (10, 0) the inside has the greater y. If even the most favourable corner is negative, the
  // whole tile is outside. A false result does not prove a hit, as a tile near a sharp tip can
  // pass all three edges.
  const int left = tile_x << kTileSizeLog2;
  const int top = tile_y << kTileSizeLog2;
  for (int i = 0; i < 3; ++i) {
    const int next = i == 2 ? 0 : i + 1;
    // The products below multiply two coordinate differences, so they are taken in 64 bits.
    const int64_t x_step = triangle.y[i] - triangle.y[next];
    const int64_t y_step = triangle.x[next] - triangle.x[i];
    // At the corner that is farthest inside.
    const int x = (x_step > 0 ? left + kTileSize : left) * kSubpixels;
    const int y = (y_step > 0 ? top + kTileSize : top) * kSubpixels;
    if (x_step * (x - triangle.x[i]) + y_step * (y - triangle.y[i]) < 0) return true;
  }
  return false;
}

}  // namespace

void GeometryStage::VertexSet::Clear() {
  // A new round number makes the old slots count as free without touching the table. When the
  // number wraps to 0, slots from earlier rounds could match again, so the table is wiped. Round 0
  // is left to slots that were not used yet.
  if (++round_ == 0) {
    std::ranges::fill(slots_, Slot());
    round_ = 1;
  }
}

uint32_t GeometryStage::VertexSet::Add(uint32_t index, std::vector<uint32_t>& indices) {
  // Parts are smaller than the table, so there always is a free slot.
  for (uint32_t i = index * 0x9E3779B1u >> 20;; ++i) {
    Slot& slot = slots_[i % kSlotCount];
    if (slot.round != round_) {
      slot = {round_, index, static_cast<uint32_t>(indices.size())};
      indices.push_back(index);
      return slot.number;
    }
    if (slot.index == index) return slot.number;
  }
}

PrimitiveChunk GeometryStage::Run(const DrawCall& draw, const PrimitiveSource& source,
                                  uint32_t instance, uint32_t first, uint32_t count) {
  const GraphicsPipeline& pipeline = *draw.pipeline;
  const bool has_geometry = static_cast<bool>(pipeline.geometry);
  // The layout is that of the stage that reads the records next: the geometry shader or the
  // rasteriser. With tessellation the vertex shader writes for the patch stage instead, and this
  // layout is for what comes out of that.
  const RecordLayout& layout = has_geometry
                                   ? pipeline.geometry_record
                                   : static_cast<const RecordLayout&>(pipeline.raster_record);
  uint32_t corner_count = source.vertices_per_primitive();
  CollectVertices(source, first, count);
  if (pipeline.tessellation) {
    ShadeVertices(draw, instance, pipeline.tessellation->vertex_record);
    patch_stage_.Run(draw, first, layout, arena_, vertices_);
    // The patch stage leaves triangles, however many control points a patch had.
    corner_count = 3;
  } else {
    ShadeVertices(draw, instance, layout);
  }

  primitives_.clear();
  PrimitiveSetup setup(draw, arena_, primitives_);
  // A geometry shader runs even if nothing can be drawn, and drops its output itself. Without one,
  // an empty area leaves nothing to do after the vertex shader.
  if (has_geometry) {
    RunGeometryShader(draw, corner_count, setup);
  } else if (!draw.area.is_empty()) {
    AssemblePrimitives(corner_count, layout.stride(), setup);
  }
  return SortIntoTiles();
}

void GeometryStage::CollectVertices(const PrimitiveSource& source, uint32_t first, uint32_t count) {
  vertex_set_.Clear();
  indices_.clear();
  vertices_.corners.clear();
  const uint32_t corner_count = source.vertices_per_primitive();
  for (uint32_t i = first; i < first + count; ++i) {
    uint32_t positions[PrimitiveSource::kMostVertices];
    source.Find(i, positions);
    for (uint32_t j = 0; j < corner_count; ++j) {
      // Corners hold vertex numbers instead of the draw's indices, so they can address the records
      // and projected vertices directly.
      vertices_.corners.push_back(vertex_set_.Add(source.IndexAt(positions[j]), indices_));
    }
  }
}

void GeometryStage::ShadeVertices(const DrawCall& draw, uint32_t instance,
                                  const RecordLayout& layout) {
  const GraphicsPipeline& pipeline = *draw.pipeline;
  const uint32_t stride = layout.stride();
  auto* records = arena_.Take<float>(indices_.size() * stride);
  vertex_resources_.Set(*draw.arguments, pipeline.vertex);
  vertex_executor_.Bind(pipeline.vertex.program, vertex_resources_, draw.has_run_away);
  for (size_t i = 0; i < indices_.size(); i += kLaneCount) {
    // The last batch may be smaller: 20 vertices on 8 lanes would run as 8, 8 and 4.
    const int count = static_cast<int>(std::min<size_t>(kLaneCount, indices_.size() - i));
    // A place of zero means that the shader does not take this input. The number it gets is
    // without the base vertex, which FetchElements adds for fetching alone.
    if (pipeline.vertex_id) {
      std::copy_n(&indices_[i], count, vertex_executor_.lanes(pipeline.vertex_id).words);
    }
    if (pipeline.instance_id) {
      std::fill_n(vertex_executor_.lanes(pipeline.instance_id).words, count, instance);
    }
    if (!pipeline.vertex_elements.empty()) FetchElements(draw, &indices_[i], count, instance);
    const LaneMask lanes = shader::FirstLanes(count);
    vertex_executor_.Run(lanes, lanes);
    WriteRecords(vertex_executor_, layout, count, records + i * stride);
  }
  vertices_.records = records;
  vertices_.count = indices_.size();
}

void GeometryStage::FetchElements(const DrawCall& draw, const uint32_t* indices, int count,
                                  uint32_t instance) {
  // A negative base works through unsigned wrapping: base -2 and index 5 give 3.
  const uint32_t first_vertex =
      draw.is_indexed ? static_cast<uint32_t>(draw.base_vertex) : draw.first_vertex;
  for (const VertexElement& element : draw.pipeline->vertex_elements) {
    const VertexBuffer& buffer = draw.input->vertex_buffers[element.slot];
    for (int lane = 0; lane < count; ++lane) {
      // With a step of 2, instance 5 of a draw whose first instance is 10 reads element 12. A step
      // of zero makes the element advance by vertex.
      const uint32_t index = element.instance_step
                                 ? draw.first_instance + instance / element.instance_step
                                 : first_vertex + indices[lane];
      // In 64 bits neither the product nor the end of the element can wrap around and slip past
      // the bounds check.
      const uint64_t offset = uint64_t{index} * buffer.stride + element.offset;
      // An element that does not fit completely in the buffer is read as zeros.
      Components components{};
      if (offset + element.format->block_size <= buffer.data.size()) {
        element.format->decode(buffer.data.data() + offset, components);
      }
      for (int i = 0; i < 4; ++i) {
        if (element.places[i]) {
          vertex_executor_.lanes(element.places[i]).words[lane] = components[i];
        }
      }
    }
  }
}

void GeometryStage::AssemblePrimitives(uint32_t corner_count, uint32_t stride,
                                       PrimitiveSetup& setup) {
  // Projecting by vertex rather than by corner does the work once for vertices that primitives
  // share.
  screen_vertices_.resize(vertices_.count);
  for (size_t i = 0; i < vertices_.count; ++i) {
    screen_vertices_[i] = setup.Project(vertices_.records + i * stride);
  }
  const std::vector<uint32_t>& corners = vertices_.corners;
  const auto vertex = [&](size_t corner) -> const ScreenVertex& {
    return screen_vertices_[corners[corner]];
  };
  for (size_t i = 0; i < corners.size(); i += corner_count) {
    switch (corner_count) {
      case 1:
        setup.AddPoint(vertex(i));
        break;
      case 2:
        setup.AddLine(vertex(i), vertex(i + 1));
        break;
      case 3:
        setup.AddTriangle(vertex(i), vertex(i + 1), vertex(i + 2));
        break;
      default:
        // The neighbours of a line are there for geometry shaders only.
        setup.AddLine(vertex(i + 1), vertex(i + 2));
    }
  }
}

void GeometryStage::RunGeometryShader(const DrawCall& draw, uint32_t corner_count,
                                      PrimitiveSetup& setup) {
  const GraphicsPipeline& pipeline = *draw.pipeline;
  const shader::Program& program = *pipeline.geometry.program;
  const uint32_t input_stride = pipeline.geometry_record.stride();
  const RasterRecord& layout = pipeline.raster_record;
  const uint32_t stride = layout.stride();
  // Vertices are linked up to the smaller of the two counts, so neither the corners nor the links
  // are overrun.
  const size_t vertex_count = std::min<size_t>(corner_count, pipeline.geometry_links.size());
  const size_t primitive_count = vertices_.corners.size() / corner_count;
  const uint32_t most_vertices = program.declarations.max_output_vertices;

  geometry_resources_.Set(*draw.arguments, pipeline.geometry);
  geometry_executor_.Bind(pipeline.geometry.program, geometry_resources_, draw.has_run_away);
  for (size_t first = 0; first < primitive_count; first += kLaneCount) {
    const int count = static_cast<int>(std::min<size_t>(kLaneCount, primitive_count - first));
    // Each lane takes one primitive. For a given vertex of the primitive, the record of every lane
    // is looked up and handed over together.
    for (size_t vertex = 0; vertex < vertex_count; ++vertex) {
      const float* inputs[kLaneCount];
      for (int lane = 0; lane < count; ++lane) {
        const size_t corner = (first + lane) * corner_count + vertex;
        inputs[lane] = vertices_.records + size_t{vertices_.corners[corner]} * input_stride;
      }
      ReadRecords(pipeline.geometry_links[vertex], {inputs, static_cast<size_t>(count)},
                  geometry_executor_);
    }
    const LaneMask lanes = shader::FirstLanes(count);
    geometry_executor_.Run(lanes, lanes);
    // This comes after Run so that the shader still has its other effects.
    if (draw.area.is_empty()) continue;

    // For each vertex number the records of all lanes.
    auto* created = arena_.Take<float>(size_t{most_vertices} * count * stride);
    uint32_t emitted = 0;
    for (int lane = 0; lane < count; ++lane) {
      emitted = std::max(emitted, geometry_executor_.emitted_vertices(lane));
    }
    // Lanes that emitted fewer vertices get records here, too. They are not used, because assembly
    // stops at the lane's own count.
    for (uint32_t vertex = 0; vertex < emitted; ++vertex) {
      WriteRecords(
          geometry_executor_, layout,
          [&](Place place) { return place ? program.EmittedPlace(vertex, place) : place; }, count,
          created + size_t{vertex} * count * stride);
    }
    // Going lane by lane keeps the output in the order of the input primitives.
    for (int lane = 0; lane < count; ++lane) {
      screen_vertices_.clear();
      uint32_t strip = 0;
      for (uint32_t vertex = 0; vertex < geometry_executor_.emitted_vertices(lane); ++vertex) {
        const uint32_t number = geometry_executor_.lanes(program.StripPlace(vertex)).words[lane];
        // A new strip number ends the strip so far: numbers 0, 0, 0, 1, 1, 1 give two strips of
        // three. The last one has no successor to end it, so it is assembled after the loop.
        if (number != strip) {
          AssembleStrip(program.declarations.output_topology, screen_vertices_, setup);
          screen_vertices_.clear();
          strip = number;
        }
        screen_vertices_.push_back(
            setup.Project(created + (size_t{vertex} * count + lane) * stride));
      }
      AssembleStrip(program.declarations.output_topology, screen_vertices_, setup);
    }
  }
}

void GeometryStage::AssembleStrip(dxbc::PrimitiveTopology topology,
                                  std::span<const ScreenVertex> vertices, PrimitiveSetup& setup) {
  switch (topology) {
    case dxbc::PrimitiveTopology::kPointList:
      for (const ScreenVertex& vertex : vertices) setup.AddPoint(vertex);
      break;
    case dxbc::PrimitiveTopology::kLineStrip:
      for (size_t i = 1; i < vertices.size(); ++i) setup.AddLine(vertices[i - 1], vertices[i]);
      break;
    default:
      for (size_t i = 2; i < vertices.size(); ++i) {
        // Odd triangles swap their last two vertices to keep the winding of the even ones: a strip
        // of four gives 0, 1, 2 and 1, 3, 2. Strips that are too short give nothing.
        const size_t swap = i % 2;
        setup.AddTriangle(vertices[i - 2], vertices[i - 1 + swap], vertices[i - swap]);
      }
  }
}

PrimitiveChunk GeometryStage::SortIntoTiles() {
  PrimitiveChunk chunk;
  if (primitives_.empty()) return chunk;
  // The chunk outlives this Run, but primitives_ is cleared by the next one, hence the copy.
  auto* primitives = arena_.Take<Primitive>(primitives_.size());
  std::memcpy(static_cast<void*>(primitives), primitives_.data(),
              primitives_.size() * sizeof(Primitive));
  chunk.primitives = primitives;
  const auto tiles_of = [](const Area& pixels) {
    // Right and bottom lie outside, so the last pixel inside decides. With tiles of 64 pixels, a
    // right of 64 would give 1 and a right of 65 would give 2.
    return Area{pixels.left >> kTileSizeLog2, pixels.top >> kTileSizeLog2,
                ((pixels.right - 1) >> kTileSizeLog2) + 1,
                ((pixels.bottom - 1) >> kTileSizeLog2) + 1};
  };
  for (const Primitive& primitive : primitives_) chunk.tiles.Include(tiles_of(primitive.bounds));

  const int width = chunk.tiles.right - chunk.tiles.left;
  const int tile_count = width * (chunk.tiles.bottom - chunk.tiles.top);
  auto* first_entries = arena_.Take<uint32_t>(static_cast<size_t>(tile_count) + 1);
  std::fill_n(first_entries, tile_count + 1, 0);
  touched_tiles_.clear();
  for (size_t i = 0; i < primitives_.size(); ++i) {
    const Primitive& primitive = primitives_[i];
    const Area tiles = tiles_of(primitive.bounds);
    // Other kinds, and triangles within one row or column of tiles, are entered in every tile of
    // their bounds without a test.
    const bool may_miss = primitive.kind == Primitive::Kind::kTriangle &&
                          tiles.right - tiles.left > 1 && tiles.bottom - tiles.top > 1;
    for (int y = tiles.top; y < tiles.bottom; ++y) {
      for (int x = tiles.left; x < tiles.right; ++x) {
        if (may_miss && Misses(primitive, x, y)) continue;
        const auto tile =
            static_cast<uint32_t>((y - chunk.tiles.top) * width + x - chunk.tiles.left);
        // Counting one place ahead lets the sum below yield starts. Counts of 2, 0, 3 are stored
        // as 0, 2, 0, 3 and add up to 0, 2, 2, 5.
        ++first_entries[tile + 1];
        touched_tiles_.push_back(uint64_t{tile} << 32 | i);
      }
    }
  }
  for (int i = 0; i < tile_count; ++i) first_entries[i + 1] += first_entries[i];
  auto* entries = arena_.Take<uint32_t>(touched_tiles_.size());
  // Touched tiles were recorded primitive by primitive, so the entries of a tile stay in drawing
  // order. The cast keeps the lower half, which is the primitive's number.
  for (const uint64_t touched : touched_tiles_) {
    entries[first_entries[touched >> 32]++] = static_cast<uint32_t>(touched);
  }
  // Each start has moved to the next one.
  std::copy_backward(first_entries, first_entries + tile_count, first_entries + tile_count + 1);
  // In the example, filling leaves 2, 2, 5, 5. Moving these up by one and setting the first to
  // zero restores 0, 2, 2, 5, where the entry after a tile's start is its end.
  first_entries[0] = 0;
  chunk.first_entries = first_entries;
  chunk.entries = entries;
  return chunk;
}

}  // namespace compat::d3d12
