/*
 * Draws single patches or pairs of them through the cache's hull and domain shaders and checks
 * where the vertices land. Tessellate draws each patch twice: with the cache's own pipeline, to
 * count covered pixels, and with a copy of it whose geometry shader records vertices and indices
 * in a buffer. A guest shader that puts the place in the domain into the position makes the two
 * comparable. The tests set the factor range, index offset and index limits in system_constants
 * first, since each draw uploads them as they stand.
 */
#include "tessellation_shaders.h"

#include <gmock/gmock.h>
#include <orvane/dxbc/checksum.h>
#include <orvane/dxbc/shader_writer.h>

#include "dxbc/testing/checker.h"
#include "graphics/d3d12/pipeline/pipeline_state.h"
#include "graphics/d3d12/pipeline/testing/cache_fixture.h"

namespace orvane::graphics::d3d12 {
namespace {

using enum HostVertexShaderType;
using enum xenos::TessellationMode;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using xenos::Endian;
using xenos::TessellationMode;

constexpr Endian kEndians[] = {Endian{0}, Endian::kSwapBytesIn16, Endian::kSwapBytesIn32,
                               Endian::kSwapHalvesIn32};

// Relies on the order of the enumeration: the quad domains have to come after the triangle ones.
bool IsQuad(HostVertexShaderType domain) {
  return domain >= kQuadDomainCPIndexed;
}

// The position is the place in the domain, so that a patch fills the upper right quarter of the
// target, or half of that. The interpolator holds the indices that the guest got.
Microcode DomainShader(HostVertexShaderType domain) {
  using namespace ucode;
  // The place arrives in different components of R0 for each domain. These swizzles bring it to x
  // and y alike, so that the recorder needs no cases.
  const Register place = !IsQuad(domain)                  ? R(0, "zy")
                         : domain == kQuadDomainCPIndexed ? R(0, "xy")
                                                          : R(0, "yz");
  // The indices move too: four control points of a quad have the first in R0.z and the rest in
  // R1.xyz, while a quad patch has its single index in R0.x. Reading the wrong register shows up
  // as a wrong value in Mesh::indices.
  std::vector<Instruction> indices = {Move(Interpolator(0), R(1, "xyzw"))};
  if (domain == kQuadDomainCPIndexed) {
    indices = {Move(Interpolator(0, "x"), R(0, "z")), Move(Interpolator(0, "_yzw"), R(1, "xxyz"))};
  } else if (domain == kQuadDomainPatchIndexed) {
    indices = {Move(Interpolator(0, "x"), R(0, "x"))};
  }
  return GuestProgram({Alloc(AllocKind::kPosition), Exec({Move(Position("xy01"), place)}),
                       Alloc(AllocKind::kInterpolators), ExecEnd(indices)});
}

class TessellationShadersTest : public ::testing::Test, protected CacheFixture {
 protected:
  static constexpr uint32_t kSteps = 120;  // every factor that is tried divides it

  // What one call of Tessellate saw. It stays without edges if there is no pipeline, so a
  // comparison with expected edges fails then.
  struct Mesh {
    // The segments of the edges u = 0, v = 0, then w = 0 or u = 1 and v = 1.
    std::vector<int> edges;
    // Points off the edges.
    int inner_points = 0;
    std::array<float, 4> indices{};  // of the last patch
    int drawn_pixels = 0;
  };

  // Marks the vertices of the triangles in a grid, and keeps the interpolator after it.
  static std::vector<uint8_t> WriteRecorder() {
    using namespace dxbc;
    ShaderWriter shader(ProgramType::kGeometry);
    shader.SetPrimitives(
        {::dxbc::GsInputPrimitive::kTriangle, ::dxbc::PrimitiveTopology::kTriangleStrip, 3});
    // Register u0, which the fixture binds as a root view from DrawCall::output.
    const RawBuffer grid = shader.WritableBytes("grid", 0);
    const std::vector<Float> values = shader.VertexInputs<float>({"TEXCOORD"});
    const std::vector<Float> places = shader.VertexInputs<float>({"SV_Position"});
    shader.Output<float>({"TEXCOORD"}) = values[0];
    shader.Output<float>({"SV_Position"}) = places[0];
    for (const Float& place : places) {
      // Positions lie between 0 and 1, so a vertex at (0.5, 0.25) gives cell (60, 30), stored at
      // byte (30 * 121 + 60) * 4 = 14760. Rounding absorbs the small errors of the floats.
      const UInt cell = ToUInt(Round(place("xy") * float{kSteps}));
      // Triangles share vertices, but they all store the same 1, so it does not matter who writes
      // last.
      grid.Store(Mad(cell.y(), kSteps + 1, cell.x()) * 4u, 1u);
    }
    // The interpolator takes the four words behind the 121 * 121 cells, from byte 58564.
    // Tessellate sizes the buffer and reads it back by the same layout.
    grid.Store((kSteps + 1) * (kSteps + 1) * 4, AsUInt(values[0]));
    return shader.Finish();
  }

  // May return null, or a pipeline without a state; Tessellate turns both into an empty Mesh. Back
  // faces are culled, so a hull shader with the wrong winding would show as missing pixels.
  const Pipeline* Configure(TessellationMode mode, HostVertexShaderType domain) {
    registers.Set(reg::OutputPathControl{.path = xenos::OutputPath::kTessellation});
    // Clockwise in the domain, whose v points down, is counter-clockwise here.
    registers.Set(reg::RasterizerMode{.cull_back = true});
    PipelineRequest request = Request(
        DomainShader(domain), TestPixelShader(),
        IsQuad(domain) ? xenos::PrimitiveType::kQuadPatch : xenos::PrimitiveType::kTrianglePatch,
        domain);
    request.tessellation_mode = mode;
    return cache->ConfigurePipeline(request);
  }

  Mesh Tessellate(TessellationMode mode, HostVertexShaderType domain, std::vector<uint32_t> indices,
                  Endian endian, uint32_t patch_count = 1) {
    const Pipeline* pipeline = Configure(mode, domain);
    if (!pipeline || !pipeline->state) return {};
    // Stores the words as a guest with this byte order would. The constant below tells the shader
    // to undo it, so the results must not depend on the byte order.
    for (uint32_t& index : indices) index = xenos::SwapWord(index, endian);
    system_constants.br_vertex_index_endian = static_cast<uint32_t>(endian);
    constexpr auto kState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
    constexpr uint32_t kCells = (kSteps + 1) * (kSteps + 1);
    const Resource output = queue.Create(
        BufferDescription((kCells + 4) * 4, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS), kState);
    // The patch list topologies are consecutive, one for each number of control points. Six
    // indices in two patches make three points each: the first value, plus 6 / 2 - 1 = 2.
    const DrawCall call = {
        static_cast<D3D12_PRIMITIVE_TOPOLOGY>(D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST +
                                              indices.size() / patch_count - 1),
        indices, output.Get()};
    Mesh mesh;
    mesh.drawn_pixels = static_cast<int>(
        std::ranges::count_if(Draw(pipeline->state, call), [](uint32_t pixel) { return pixel; }));

    // Starts from the description of the very pipeline drawn above and replaces just the geometry
    // shader, so that the recorded vertices come from the same hull and domain shaders.
    D3D12_GRAPHICS_PIPELINE_STATE_DESC description;
    DescribePipelineState(*pipeline, host, built_in_, description);
    description.GS = {recorder_.data(), recorder_.size()};
    ComPtr<ID3D12PipelineState> recording;
    CheckResult(queue->CreateGraphicsPipelineState(&description, IID_PPV_ARGS(&recording)));
    Draw(recording.Get(), call);
    const std::vector<uint32_t> grid = queue.Download(output, kState);
    std::memcpy(mesh.indices.data(), &grid[kCells], sizeof mesh.indices);
    // An edge of n segments has n + 1 vertices, so counting from -1 gives the segments: five
    // marked cells make 4. An edge that nothing touched keeps -1.
    mesh.edges.assign(IsQuad(domain) ? 4 : 3, -1);
    for (uint32_t cell = 0; cell < kCells; ++cell) {
      if (!grid[cell]) continue;
      const uint32_t u = cell % (kSteps + 1), v = cell / (kSteps + 1);
      // A corner lies on two edges and counts for both. For triangles u + v = 120 is the edge w =
      // 0; the last entry is not counted as an edge then, and its only point, the corner at v =
      // 120, is on u = 0 anyway, so inner_points stays right.
      const bool is_on[] = {u == 0, v == 0, (IsQuad(domain) ? u : u + v) == kSteps, v == kSteps};
      for (size_t i = 0; i < mesh.edges.size(); ++i) mesh.edges[i] += is_on[i];
      mesh.inner_points += std::ranges::count(is_on, true) == 0;
    }
    return mesh;
  }

  // The index buffer carries the bits of each float, so byte swapping applies to them as to any
  // index.
  static std::vector<uint32_t> Factors(std::initializer_list<float> factors) {
    std::vector<uint32_t> words;
    for (const float factor : factors) words.push_back(std::bit_cast<uint32_t>(factor));
    return words;
  }

  // The fixture is a base class, so `host` is already filled in when this is built.
  const BuiltInShaders built_in_{host};
  const std::vector<uint8_t> recorder_ = WriteRecorder();
};

// Discrete and continuous modes each have four hull shaders, for control points and patches of
// triangles and quads. Adaptive adds the two patch-indexed ones, which makes ten. The loops also
// ask for combinations that have none and skip them.
TEST_F(TessellationShadersTest, ThereAreTenHullShadersAndAllAreSound) {
  const auto check = [](D3D12_SHADER_BYTECODE code) {
    EXPECT_THAT(dxbc::CheckContainer(
                    {static_cast<const uint8_t*>(code.pShaderBytecode), code.BytecodeLength}),
                IsEmpty());
  };
  int count = 0;
  for (uint32_t mode = 0; mode < 4; ++mode) {
    check(built_in_.tessellation_vertex(TessellationMode{mode}));
    for (uint32_t domain = 0; domain < 16; ++domain) {
      const auto hull = built_in_.hull(TessellationMode{mode}, HostVertexShaderType{domain});
      if (!hull.pShaderBytecode) continue;
      check(hull);
      ++count;
    }
  }
  EXPECT_EQ(count, 10);
  // The two refusals differ: here a pipeline comes back without a state, while for lines there is
  // no pipeline at all.
  EXPECT_FALSE(Configure(kAdaptive, kQuadDomainCPIndexed)->state);
  EXPECT_FALSE(Configure(kDiscrete, kLineDomainCPIndexed));
}

TEST_F(TessellationShadersTest, TheCheckerComparesFactorsWithTheirSignature) {
  std::vector<uint32_t> words = WriteHullShader(kDiscrete, kQuadDomainCPIndexed);
  const std::span bytes(reinterpret_cast<const uint8_t*>(words.data()), words.size() * 4);
  // FindChunk gives a read-only view into `words`, so the pointer is turned into an offset to
  // write there. The chunk starts with its count of elements; one less drops the last of the six
  // factors of a quad, four for edges and two inside, which is in register 5.
  const uint32_t* count = dxbc::FindChunk(bytes, dxbc::kChunkPatchConstantSignature).data();
  --words[static_cast<size_t>(count - words.data())];
  // The checksum covers the changed count. Left stale, it could add a complaint of its own, and
  // the test wants exactly one.
  dxbc::ComputeContainerChecksum(words.data(), static_cast<uint32_t>(bytes.size()),
                                 reinterpret_cast<uint8_t*>(&words[1]));
  EXPECT_THAT(dxbc::CheckContainer(bytes),
              ElementsAre("an output (type 2, register 5) is not in the signature"));
}

TEST_F(TessellationShadersTest, UniformPatchesGetTheLargestFactorAndTheirIndices) {
  system_constants.br_tessellation_factor_range = {1, 3};
  system_constants.br_vertex_index_offset = 0x10;
  system_constants.br_vertex_index_min_max = {0x20, 0x200000};
  // Wrapped to 24 bits, raised, lowered, and plain.
  const std::vector<uint32_t> indices = {0x7F010203, 1, 0x300000, 0x40};
  // The offset 0x10 is added first: 1 becomes 0x11 and is raised to 0x20, and 0x300010 is lowered
  // to 0x200000. All of them fit in 24 bits, so a float holds them exactly.
  const std::array<float, 4> remapped = {0x010213, 0x20, 0x200000, 0x50};
  for (const TessellationMode mode : {kDiscrete, kContinuous}) {
    for (const auto& [domain, count] : {std::pair(kTriangleDomainCPIndexed, 3),
                                        {kTriangleDomainPatchIndexed, 1},
                                        {kQuadDomainCPIndexed, 4},
                                        {kQuadDomainPatchIndexed, 1}}) {
      for (const Endian endian : kEndians) {
        SCOPED_TRACE(::testing::Message() << "mode " << int(mode) << ", domain " << int(domain));
        const Mesh mesh =
            Tessellate(mode, domain, {indices.begin(), indices.begin() + count}, endian);
        // Even partitioning makes four segments of it.
        EXPECT_EQ(mesh.edges, std::vector(IsQuad(domain) ? 4 : 3, mode == kDiscrete ? 3 : 4));
        for (int i = 0; i < count; ++i) EXPECT_EQ(mesh.indices[i], remapped[i]);
        // A quarter of the target is 32 * 32 = 1024 pixels, bounded by pixel edges and so exact.
        // The slanted edge of the triangle runs through the centres of 32 pixels, 496 being wholly
        // inside, so 512 may be off by 16.
        EXPECT_NEAR(mesh.drawn_pixels, IsQuad(domain) ? 1024 : 512, IsQuad(domain) ? 0 : 16);
      }
    }
  }
}

TEST_F(TessellationShadersTest, AdaptiveFactorsLandOnTheirEdges) {
  system_constants.br_tessellation_factor_range = {2, 10};
  system_constants.br_vertex_index_offset = 7;
  for (const Endian endian : kEndians) {
    SCOPED_TRACE(static_cast<uint32_t>(endian));
    // The guest's factors are one less. The first and last are out of range.
    const Mesh triangle =
        Tessellate(kAdaptive, kTriangleDomainPatchIndexed, Factors({-5, 3, 50}), endian);
    // With one added and the range applied, -5, 3 and 50 become 2, 4 and 10. The first factor
    // belongs to w = 0, the second to u = 0 and the third to v = 0.
    EXPECT_THAT(triangle.edges, ElementsAre(4, 10, 2));
    EXPECT_EQ(triangle.inner_points, 1);
    EXPECT_EQ(triangle.indices[0], 7);
    EXPECT_NEAR(triangle.drawn_pixels, 512, 16);

    const Mesh quad = Tessellate(kAdaptive, kQuadDomainPatchIndexed, Factors({3, 5, 7, 9}), endian);
    // The factors become 4, 6, 8 and 10, for v = 0, u = 1, v = 1 and u = 0 in that order.
    EXPECT_THAT(quad.edges, ElementsAre(10, 4, 6, 8));
    // Inside, the quad has 4 by 6 segments, here the smaller factor of each pair of opposite
    // edges, and so 3 * 5 = 15 points.
    EXPECT_EQ(quad.inner_points, (4 - 1) * (6 - 1));
    EXPECT_EQ(quad.drawn_pixels, 1024);
  }
  // The second patch alone is drawn: the first has a factor of 0.
  system_constants.br_tessellation_factor_range = {0, 10};
  // The lower limit has to be 0 here, or the first patch's factor, -1 + 1 = 0, would be raised and
  // the patch drawn.
  const auto second_index = [&] {
    return Tessellate(kAdaptive, kTriangleDomainPatchIndexed, Factors({-1, 1, 1, 1, 1, 1}),
                      kEndians[0], 2)
        .indices[0];
  };
  // The index of the second patch is 1, plus the offset of 7. The limit set next lowers it to 5.
  EXPECT_EQ(second_index(), 8);
  system_constants.br_vertex_index_min_max = {0, 5};
  EXPECT_EQ(second_index(), 5);
}

}  // namespace
}  // namespace orvane::graphics::d3d12
