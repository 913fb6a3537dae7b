// What a host assembles from a host draw, against what the console assembles from the guest's.
#include <cstring>
#include <numeric>
#include <random>

#include "graphics/shared_memory/testing/recording_shared_memory.h"
#include "testing/assemble.h"
#include "testing/captured_log.h"
#include "testing/draw_test.h"
#include "testing/long_tests.h"
#include "testing/test_primitive_processor.h"

namespace orvane::graphics {
namespace {

using enum xenos::PrimitiveType;
using Type = xenos::PrimitiveType;
using HostDraw = PrimitiveProcessor::HostDraw;

// Reads an index of two or four bytes at any alignment. The upper half of a two-byte index stays
// zero on a little-endian machine.
uint32_t Load(const uint8_t* buffer, uint32_t size, uint32_t position) {
  uint32_t index = 0;
  std::memcpy(&index, buffer + size * position, size);
  return index;
}

class PrimitiveModelTest : public DrawTest {
 protected:
  // The reference model: vertices count up from zero, and those of an indexed draw are then
  // overwritten with its indices. A count given together with indices must not be smaller than
  // their number.
  static Primitives OfConsole(const Draw& draw) {
    Vertices vertices(draw.count.value_or(draw.indices.size()));
    std::iota(vertices.begin(), vertices.end(), 0);
    const bool resets = draw.type == kLineStrip || draw.type == kLineLoop ||
                        draw.type == kTriangleStrip || draw.type == kTriangleFan;
    for (size_t i = 0; i < draw.indices.size(); ++i) {
      // The upper byte goes before the comparison, so an index of 0xFC001234 matches a reset index
      // of 0x1234. Without a reset index the optional is empty and equals nothing.
      vertices[i] = draw.indices[i] & 0xFFFFFF;
      if (resets && vertices[i] == draw.reset_index) vertices[i] = kCut;
    }
    return Assemble(draw.type, vertices);
  }

  // As the input assembler and the beginning of the vertex shader see them.
  static Vertices HostVertices(const TestPrimitiveProcessor& processor, const HostDraw& draw) {
    const uint32_t size = xenos::GetIndexSize(draw.index_format);
    const bool is_guest = draw.index_buffer_source == IndexBufferSource::kGuestMemory;
    const bool is_converted = draw.index_buffer_source == IndexBufferSource::kConverted;
    Vertices vertices;
    for (uint32_t i = 0; i < draw.host_vertex_count; ++i) {
      if (draw.index_buffer_source == IndexBufferSource::kNone) {
        // A loop drawn as a strip without indices has one vertex too many, which the shader has to
        // turn back into vertex 0.
        vertices.push_back(i == draw.loop_closing_vertex ? 0 : i);
        continue;
      }
      // The handle is a key for converted indices but a byte offset into the built-in buffer.
      const uint32_t index =
          Load(is_guest       ? Physical(draw.guest_index_address)
               : is_converted ? processor.converted.at(draw.index_buffer_handle).data()
                              : &processor.builtin.at(draw.index_buffer_handle),
               size, i);
      // Built-in indices are already in the byte order of the host.
      const uint32_t endian = is_guest || is_converted ? uint32_t(draw.shader_index_endian) : 0;
      // The input assembler compares the raw index, before any swap: 0xFFFF for two bytes,
      // 0xFFFFFFFF for four.
      const bool is_cut = draw.primitive_restart && index == ~0u >> (32 - 8 * size);
      vertices.push_back(is_cut ? kCut : Swap(index, 4, endian) & 0xFFFFFF);
    }
    return vertices;
  }

  // Each strip of four has to stand for one point or rectangle.
  static Primitives OfExpansion(const Vertices& vertices, const HostDraw& draw, uint32_t size) {
    const Primitives triangles = Assemble(draw.host_primitive, vertices);
    // A point takes one guest index and a rectangle three, so rectangle 1 has to read positions 3,
    // 4 and 5.
    const uint32_t corners = draw.guest_primitive == kPointList ? 1 : 3;
    Primitives primitives(triangles.size() / 2);
    for (uint32_t i = 0; i < primitives.size(); ++i) {
      // Primitive 1 has to arrive as triangles 4, 5, 6 and 5, 6, 7, which also shows that the
      // restarts keep neighbouring strips apart.
      EXPECT_EQ(triangles[2 * i], (Vertices{4 * i, 4 * i + 1, 4 * i + 2}));
      EXPECT_EQ(triangles[2 * i + 1], (Vertices{4 * i + 1, 4 * i + 2, 4 * i + 3}));
      for (uint32_t position = i * corners; position < (i + 1) * corners; ++position) {
        // Stands for the vertex shader, which fetches the guest's index itself. The size is passed
        // in because the draw's own format describes the built-in 32-bit indices.
        primitives[i].push_back(draw.index_buffer_source ==
                                        IndexBufferSource::kBuiltinForAutoIndexed
                                    ? position
                                    : Swap(Load(Physical(draw.guest_index_address), size, position),
                                           4, uint32_t(draw.shader_index_endian)) &
                                          0xFFFFFF);
      }
    }
    return primitives;
  }

  // Runs one draw through the processor and compares the assembled primitives. A failed ASSERT
  // only leaves this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
  void Check(TestPrimitiveProcessor& processor, const PrimitiveProcessor::HostAbilities& host,
             const Draw& draw) {
    Set(draw);
    HostDraw result;
    ASSERT_TRUE(processor.Process(result));
    const Type type = result.host_primitive;
    // A matching result is not enough: the host must not be handed a primitive that it lacks.
    ASSERT_TRUE((type != kTriangleFan || host.triangle_fans) &&
                (type != kLineLoop || host.line_loops) && (type != kQuadList || host.quad_lists) &&
                (type != kPointList || host.point_sprites) &&
                (type != kRectangleList || host.rectangle_lists));
    // Such a host loses the top byte of an index before the shader could swap it, so a conversion
    // has to swap beforehand.
    if (!host.full_32bit_vertex_indices && draw.index_size == 4 &&
        result.index_buffer_source == IndexBufferSource::kConverted) {
      ASSERT_EQ(result.shader_index_endian, xenos::Endian::kNone);
    }
    const Vertices vertices = HostVertices(processor, result);
    ASSERT_EQ(result.host_vertex_shader_kind == HostVertexShaderType::kVertex
                  ? Assemble(type, vertices)
                  : OfExpansion(vertices, result, draw.index_size),
              OfConsole(draw))
        << "type " << uint32_t(draw.type) << ", size " << draw.index_size << ", endian "
        << draw.endian << ", reset " << draw.reset_index.value_or(kCut) << ", base " << draw.base;
  }

  // Few different values, so that the special ones occur in some draws and not in others.
  std::vector<uint32_t> RandomIndices(uint32_t size, uint32_t reset_index) {
    std::vector<uint32_t> indices(1 + random_() % 50);
    const bool has_resets = random_() % 3, has_all_ones = random_() % 2;
    for (uint32_t& index : indices) {
      // The low half stays below 0xFFF0 and the next byte below 0xFF, so all ones in 16 or 24 bits
      // come only from the lines below.
      index = random_() % 0xFFF0 | (random_() % 0xFF) << 16;
      if (has_resets && random_() % 6 == 0) index = reset_index;
      if (has_all_ones && random_() % 20 == 0) index = 0xFFFFFF;
      // Four-byte indices get a top byte from 0xFC to 0xFF, which has to be ignored. Two-byte ones
      // are cut, so 0xFFFFFF becomes 0xFFFF.
      index = size == 2 ? index & 0xFFFF : index | (random_() | 0xFC) << 24;
    }
    return indices;
  }

  static constexpr Type kTypes[] = {kPointList,     kLineList,    kLineStrip,
                                    kTriangleList,  kTriangleFan, kTriangleStrip,
                                    kRectangleList, kLineLoop,    kQuadList};
  // One bit for each ability, so 0 to 63 covers every combination.
  static PrimitiveProcessor::HostAbilities HostOf(uint32_t bits) {
    const auto has = [&](int bit) { return (bits >> bit & 1) != 0; };
    return {has(0), has(1), has(2), has(3), has(4), has(5)};
  }

  // The fixed seed repeats the same draws in every run.
  std::mt19937 random_{1};
  RecordingSharedMemory shared_{*memory_};
  testing::CapturedLog quiet_{log::gpu_category(), LogLevel::kOff};
};

TEST_F(PrimitiveModelTest, IndexedDraws) {
  for (uint32_t abilities = 0; abilities < 64; ++abilities) {
    SCOPED_TRACE(abilities);
    TestPrimitiveProcessor processor(registers_, *memory_, trace_, shared_, HostOf(abilities));
    for (const Type type : kTypes) {
      // Forty consecutive forms pair both sizes, four swaps and five reset settings once each.
      // Form 29 has four-byte indices, swap 2 and reset index 0xFFFF.
      for (int form = 0; form < testing::Rounds(1, 16) * 2 * 4 * 5; ++form) {
        constexpr std::optional<uint32_t> kResets[] = {std::nullopt, 0, 0x1234, 0xFFFF, 0xFFFFFF};
        // Bases differ by less than sixteen bytes and need not be aligned, and one processor
        // serves all draws of a host, so conversions kept from earlier draws are put to the test
        // too.
        Draw draw{.type = type,
                  .index_size = form % 2 ? 4u : 2u,
                  .endian = form / 2 % 4u,
                  .reset_index = kResets[form / 8 % 5],
                  .base = kBlock + static_cast<uint32_t>(random_() % 16)};
        draw.indices = RandomIndices(draw.index_size, draw.reset_index.value_or(1));
        ASSERT_NO_FATAL_FAILURE(Check(processor, HostOf(abilities), draw));
      }
    }
  }
}

TEST_F(PrimitiveModelTest, CountedDrawsUpToTheLargest) {
  // Each ability is both present and absent among these four masks.
  for (const uint32_t abilities : {0b000000, 0b010101, 0b101010, 0b111111}) {
    SCOPED_TRACE(abilities);
    TestPrimitiveProcessor processor(registers_, *memory_, trace_, shared_, HostOf(abilities));
    for (const Type type : kTypes) {
      // The small counts surround the limits of lines, triangles and quads, including incomplete
      // ones. 0xFFFF is as far as the built-in patterns reach.
      for (const uint32_t count : {0, 1, 2, 3, 4, 5, 7, 8, 0xFFFF}) {
        ASSERT_NO_FATAL_FAILURE(
            Check(processor, HostOf(abilities), {.type = type, .count = count}));
      }
    }
  }
}

}  // namespace
}  // namespace orvane::graphics
