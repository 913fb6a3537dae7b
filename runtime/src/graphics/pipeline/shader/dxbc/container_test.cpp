/*
 * Checks the containers that the translator writes: signatures, declarations, bindings and what
 * gets published to the shader. Each test makes an AnalyzedShader and passes it to
 * TestTranslator::Write with the bits of a modification. An optional callback changes the
 * translator's state during that call, as if the shader's code had used the resources or inputs.
 * The container is then run through CheckContainer and turned into text for comparison. The last
 * two tests are about the state that several translations of one shader share.
 */
#include <orvane/dxbc/container.h>

#include "dxbc/testing/checker.h"
#include "graphics/pipeline/shader/testing/test_translator.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <barrier>
#include <cstring>
#include <thread>

namespace orvane::graphics {
namespace {

using dxbc::CheckContainer;
using dxbc::Dest;
using dxbc::Src;
using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;

// The position doubles as the bindless descriptor index. Bindful textures also take the next SRV
// index, from the same counter as other views, so the order of calls in a callback decides the
// ids; bindless ones have no SRV of their own.
void AddTexture(TestTranslator& t, uint32_t fetch_constant, TextureDimension dimension,
                std::string name) {
  const auto position = static_cast<uint32_t>(t.views_.texture_srv_bindings.size());
  uint32_t srv = TestTranslator::kUnassigned;
  if (!t.bindless_resources_used_) {
    srv = t.views_.srv_count++;
    t.views_.texture_bindings_for_bindful_srv_indices[srv] = position;
  }
  t.views_.texture_srv_bindings.push_back({srv, position, fetch_constant, dimension, true, name});
}

// The descriptor index is the number of textures so far, so all textures have to be added before
// the samplers.
void AddSampler(TestTranslator& t, uint32_t fetch_constant, std::string name) {
  t.views_.sampler_bindings.push_back({static_cast<uint32_t>(t.views_.texture_srv_bindings.size()),
                                       fetch_constant, TextureFilter::kLinear,
                                       TextureFilter::kPoint, TextureFilter::kBaseMap,
                                       AnisoFilter::kDisabled, name});
}

// A signature as text: name and index, register, mask, second mask.
std::vector<std::string> Signature(std::span<const uint8_t> container, uint32_t chunk) {
  // The first word is the number of elements, which start at word 2 and take 6 words each. Names
  // are byte offsets from the start of the chunk. The register is printed as signed, so outputs
  // without one, such as depth, show as r-1. The last word holds the mask in its low byte and the
  // second mask above it: 0x0E01 prints as "1 e".
  const std::span<const uint32_t> words = dxbc::FindChunk(container, chunk);
  std::vector<std::string> elements;
  for (uint32_t i = 0; i < words[0]; ++i) {
    const auto element = words.subspan(2 + i * 6, 6);
    elements.push_back(fmt::format(
        "{}{} r{} {:x} {:x}", reinterpret_cast<const char*>(words.data()) + element[0], element[1],
        static_cast<int32_t>(element[4]), element[5] & 0xFF, element[5] >> 8));
  }
  return elements;
}

// The names of all bindings with their register and id.
std::vector<std::string> Bindings(std::span<const uint8_t> container) {
  const std::span<const uint32_t> words =
      dxbc::FindChunk(container, dxbc::kChunkResourceDefinitions);
  std::vector<std::string> bindings;
  // Word 2 is the number of bindings and word 3 their offset in bytes, hence the division by 4.
  // Each takes 10 words, with the offset of the name first, the register at 5 and the id at 9.
  for (uint32_t i = 0; i < words[2]; ++i) {
    const auto binding = words.subspan(words[3] / 4 + i * 10, 10);
    bindings.push_back(fmt::format("{} {} id {}",
                                   reinterpret_cast<const char*>(words.data()) + binding[0],
                                   binding[5], binding[9]));
  }
  return bindings;
}

// A parameter of this type lets the tests write a modification as a braced list of named fields.
uint64_t VertexModification(VertexShaderModification modification) {
  return modification.bits();
}

TEST(DxbcContainer, EmptyVertexShader) {
  AnalyzedShader shader(ShaderType::kVertex, {});
  TestTranslator translator;
  const std::vector<uint8_t> container = translator.Write(shader, 0);
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  // The constant buffer has 29 registers of 16 bytes, which are the 464 bytes checked below.
  EXPECT_THAT(dxbc::DeclarationsToText(container),
              ElementsAre("dcl_globalFlags 0x0", "dcl_constantbuffer cb0[0:0] 29 0",
                          "dcl_output_siv o0 1"));
  EXPECT_THAT(Signature(container, dxbc::kChunkInputSignature), ElementsAre("SV_VertexID0 r0 1 0"));
  EXPECT_THAT(Signature(container, dxbc::kChunkOutputSignature),
              ElementsAre("SV_Position0 r0 f 0"));
  EXPECT_THAT(Bindings(container), ElementsAre("br_system_cbuffer 0 id 0"));

  // Header, creator, type names and types; then the 30 constants, none of them used.
  const auto words = dxbc::FindChunk(container, dxbc::kChunkResourceDefinitions);
  EXPECT_THAT(words.first(6), ElementsAre(1, words[1], 1, words[3], 0xFFFE0501, 0x2500));
  // The seven names are those of the scalar and vector types, 8 bytes each; arrays share the name
  // of their element. The types start at 60 + 8 + 56 = 124 and take 36 bytes each, so the type at
  // position 4 is at 268.
  constexpr uint32_t kTypes = 60 + 8 + (8 + 8 + 8 + 8 + 8 + 8 + 8);
  const auto buffer = words.subspan(words[1] / 4, 6);
  EXPECT_EQ(buffer[1], 30u);
  EXPECT_EQ(buffer[3], 464u);
  const auto flags = words.subspan(buffer[2] / 4, 10);
  // Words 1 to 4 of a constant are its offset, its size, whether it is used and the offset of its
  // type. Type 4 is a single unsigned integer.
  EXPECT_THAT(flags.subspan(1, 4), ElementsAre(0, 4, 0, kTypes + 4 * 36));
  const auto clip_planes = words.subspan(buffer[2] / 4 + 6 * 10, 10);
  EXPECT_THAT(clip_planes.subspan(1, 4), ElementsAre(32, 96, 0, kTypes + 8 * 36));
  // The last constant, a single float vector: 448 + 16 is the end of the buffer.
  const auto blend_constant = words.subspan(buffer[2] / 4 + 29 * 10, 10);
  EXPECT_THAT(blend_constant.subspan(1, 4), ElementsAre(448, 16, 0, kTypes + 3 * 36));
}

TEST(DxbcContainer, VertexOutputs) {
  // Interpolators are numbered without gaps, so bits 0, 3 and 9 become TEXCOORD0 to 2. Clip and
  // cull distances are packed four to a register after the position: 2 planes and the kill share
  // r1 with masks 3 and 4, while 4 planes fill r1 and move the kill to r2. With
  // user_clip_plane_cull the planes are cull distances too, so 6 of them and the kill make 7. The
  // second mask of an output here is the complement of the first.
  const struct {
    int line;
    VertexShaderModification modification;
    std::vector<std::string> outputs;
  } kCases[] = {
      {__LINE__,
       {.interpolator_mask = 0b1000001001, .output_point_size = 1},
       {"TEXCOORD0 r0 f 0", "TEXCOORD1 r1 f 0", "TEXCOORD2 r2 f 0", "SV_Position0 r3 f 0",
        "BRPSIZE0 r4 1 e"}},
      {__LINE__,
       {.user_clip_plane_count = 2, .output_vertex_kill_as_cull = 1},
       {"SV_Position0 r0 f 0", "SV_ClipDistance0 r1 3 c", "SV_CullDistance0 r1 4 b"}},
      {__LINE__,
       {.user_clip_plane_count = 6, .user_clip_plane_cull = 1, .output_vertex_kill_as_cull = 1},
       {"SV_Position0 r0 f 0", "SV_CullDistance0 r1 f 0", "SV_CullDistance1 r2 7 8"}},
      {__LINE__,
       {.user_clip_plane_count = 5, .output_vertex_kill_as_cull = 1, .output_point_size = 1},
       {"SV_Position0 r0 f 0", "SV_ClipDistance0 r1 f 0", "SV_ClipDistance1 r2 1 e",
        "SV_CullDistance0 r2 2 d", "BRPSIZE0 r3 1 e"}},
      {__LINE__,
       {.user_clip_plane_count = 4, .output_vertex_kill_as_cull = 1},
       {"SV_Position0 r0 f 0", "SV_ClipDistance0 r1 f 0", "SV_CullDistance0 r2 1 e"}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    AnalyzedShader shader(ShaderType::kVertex, {.register_static_address_bound = 2});
    const auto container = TestTranslator().Write(shader, VertexModification(test.modification));
    EXPECT_THAT(CheckContainer(container), IsEmpty());
    EXPECT_THAT(Signature(container, dxbc::kChunkOutputSignature), ElementsAreArray(test.outputs));
    EXPECT_THAT(Signature(container, dxbc::kChunkInputSignature),
                ElementsAre("SV_VertexID0 r0 1 1"));
  }
}

TEST(DxbcContainer, DomainShaders) {
  // A triangle has 3 edge factors and 1 inside factor, a quad has 4 and 2. The types indexed by
  // control points take one point for each corner; those indexed by patches take a single one.
  const struct {
    int line;
    HostVertexShaderType type;
    const char* control_points;
    const char* domain;
    size_t factor_count;
  } kCases[] = {
      {__LINE__, HostVertexShaderType::kTriangleDomainCPIndexed, "dcl_input_control_point_count 3",
       "dcl_tessellator_domain 2", 4},
      {__LINE__, HostVertexShaderType::kTriangleDomainPatchIndexed,
       "dcl_input_control_point_count 1", "dcl_tessellator_domain 2", 4},
      {__LINE__, HostVertexShaderType::kQuadDomainCPIndexed, "dcl_input_control_point_count 4",
       "dcl_tessellator_domain 3", 6},
      {__LINE__, HostVertexShaderType::kQuadDomainPatchIndexed, "dcl_input_control_point_count 1",
       "dcl_tessellator_domain 3", 6},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    AnalyzedShader shader(ShaderType::kVertex, {.register_static_address_bound = 1});
    const auto container = TestTranslator().Write(
        shader, VertexModification({.host_vertex_shader_type = static_cast<uint64_t>(test.type)}),
        [](TestTranslator& t) {
          // The translator declares inputs from these fields, so they have to agree with the
          // instructions emitted below: 0b011 becomes vDomain.xy.
          t.registers_.in_domain_location_used = 0b011;
          t.registers_.in_control_point_index_used = true;
          t.code_assembler_.OpMov(Dest::R(0, "xy"), Src::Of(dxbc::OperandType::kInputDomainPoint));
          t.code_assembler_.OpMov(Dest::R(0, "z"), Src::ControlPoint(0, 0, "xxxx"));
        });
    EXPECT_THAT(CheckContainer(container), IsEmpty());
    EXPECT_THAT(dxbc::DeclarationsToText(container),
                IsSupersetOf({test.control_points, test.domain, "dcl_input vDomain.xy"}));
    EXPECT_EQ(Signature(container, dxbc::kChunkPatchConstantSignature).size(), test.factor_count);
    EXPECT_TRUE(shader.translations().begin()->second->is_valid());
  }

  // Lines have no domain shaders; what comes out is whole, but not valid.
  AnalyzedShader shader(ShaderType::kVertex, {});
  const auto container =
      TestTranslator().Write(shader, VertexModification({.host_vertex_shader_type = 1}));
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  EXPECT_THAT(Signature(container, dxbc::kChunkPatchConstantSignature), IsEmpty());
  EXPECT_FALSE(shader.translations().begin()->second->is_valid());
}

TEST(DxbcContainer, PixelShaders) {
  const PixelShaderModification kFloat24 = {.depth_stencil_mode = 2};
  // In these cases mode 2 declares oDepthLE unless the shader writes depth itself; then it is
  // oDepth, as in mode 3. Color output brings coverage along except in mode 1, where only a kill
  // does. The second case has three interpolators but two registers, so just v0 and v1 are
  // declared. With the EDRAM as a rasterizer-ordered view there are no outputs, and coverage
  // becomes an input.
  const struct {
    int line;
    ShaderUsage usage;
    PixelShaderModification modification;
    bool edram_rov;
    std::vector<std::string> declarations;  // After the constant buffer.
    std::vector<std::string> outputs;
  } kCases[] = {
      // Nothing written: no outputs at all.
      {__LINE__, {}, {}, false, {}, {}},
      {__LINE__,
       {.register_static_address_bound = 2, .color_targets_written = 0b101},
       {.interpolator_mask = 0b100011, .centroid_interpolator_mask = 0b10},
       false,
       {"dcl_input_ps linear v0", "dcl_input_ps linearCentroid v1", "dcl_output o0",
        "dcl_output o2", "dcl_output oMask", "dcl_temps 2"},
       {"SV_Target0 r0 f 0", "SV_Target2 r2 f 0", "SV_Coverage0 r-1 1 e"}},
      // Early depth wants no coverage, unless something forbids it.
      {__LINE__,
       {.color_targets_written = 1},
       {.depth_stencil_mode = 1},
       false,
       {"dcl_output o0"},
       {"SV_Target0 r0 f 0"}},
      {__LINE__,
       {.color_targets_written = 1, .kills_pixels = true},
       {.depth_stencil_mode = 1},
       false,
       {"dcl_output o0", "dcl_output oMask"},
       {"SV_Target0 r0 f 0", "SV_Coverage0 r-1 1 e"}},
      {__LINE__, {}, kFloat24, false, {"dcl_output oDepthLE"}, {"SV_DepthLessEqual0 r-1 1 e"}},
      {__LINE__,
       {},
       {.depth_stencil_mode = 3},
       false,
       {"dcl_output oDepth"},
       {"SV_Depth0 r-1 1 e"}},
      {__LINE__,
       {.writes_depth = true},
       kFloat24,
       false,
       {"dcl_output oDepth"},
       {"SV_Depth0 r-1 1 e"}},
      // Per-sample depth and memory export together need to know the sample.
      {__LINE__,
       {.export_data_written = 1},
       kFloat24,
       false,
       {"dcl_input_ps_sgv v1.y 10", "dcl_input vCoverage", "dcl_output oDepthLE"},
       {"SV_DepthLessEqual0 r-1 1 e"}},
      {__LINE__,
       {.color_targets_written = 1, .writes_depth = true},
       {},
       true,
       {"dcl_input vCoverage"},
       {}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    AnalyzedShader shader(ShaderType::kPixel, test.usage);
    const auto container =
        TestTranslator({.edram_rov = test.edram_rov}).Write(shader, test.modification.bits());
    EXPECT_THAT(CheckContainer(container), IsEmpty());
    std::vector<std::string> declarations = dxbc::DeclarationsToText(container);
    // Drops the global flags and the constant buffer, which come first.
    declarations.erase(declarations.begin(), declarations.begin() + 2);
    EXPECT_THAT(declarations, ElementsAreArray(test.declarations));
    EXPECT_THAT(Signature(container, dxbc::kChunkOutputSignature), ElementsAreArray(test.outputs));
  }
}

TEST(DxbcContainer, PixelInputs) {
  // Two registers for three interpolators: the signature still lists TEXCOORD2, but its second
  // mask, the components read, is 0. The point coordinates, the position and the face follow in
  // the next registers.
  AnalyzedShader shader(ShaderType::kPixel, {.register_static_address_bound = 2});
  const auto container = TestTranslator().Write(
      shader, PixelShaderModification{.interpolator_mask = 0b100011, .param_gen_point = 1}.bits(),
      [](TestTranslator& t) {
        // Bits 0 and 2 are x and z, which give the mask 5 in the signature and v4.xz in the
        // declaration.
        t.registers_.in_position_used = 0b0101;
        t.registers_.in_front_face_used = true;
      });
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  EXPECT_THAT(
      Signature(container, dxbc::kChunkInputSignature),
      ElementsAre("TEXCOORD0 r0 f f", "TEXCOORD1 r1 f f", "TEXCOORD2 r2 f 0",
                  "BRSPRITETEXCOORD0 r3 3 3", "SV_Position0 r4 f 5", "SV_IsFrontFace0 r5 1 1"));
  EXPECT_THAT(
      dxbc::DeclarationsToText(container),
      IsSupersetOf({"dcl_input_ps linear v3.xy", "dcl_input_ps_siv linearNoPerspective v4.xz 1",
                    "dcl_input_ps_sgv v5.x 9"}));
}

// Ids follow the first use, declarations and names an order of their own.
TEST(DxbcContainer, Resources) {
  ShaderUsage usage;
  usage.constant_usage.float_count = 3;
  usage.constant_usage.float_dynamic_addressing = true;
  usage.register_static_address_bound = 7;
  usage.register_dynamic_addressing = true;
  const auto use_everything = [](TestTranslator& t) {
    // The system constants have id 0 already, so these three buffers get 1, 2 and 3 in the order
    // of the calls, while their registers are 2, 3 and 1.
    t.AssignCbuffer(t.buffers_.cbuffer_index_bool_loop_constants);
    t.AssignCbuffer(t.buffers_.cbuffer_index_fetch_constants);
    t.AssignCbuffer(t.buffers_.cbuffer_index_float_constants);
    t.AssignUav(t.views_.uav_index_shared_memory);
    t.PushSystemTemp(0b1111, 2);
  };
  AnalyzedShader bindless(ShaderType::kVertex, usage);
  // The 12 in the modification becomes the size of the indexable array, in place of the static
  // bound of 7. The four textures and two samplers make 6 descriptor indices, which take the 2
  // registers of cb4.
  auto container = TestTranslator({.bindless = true}).Write(bindless, 12ull << 22, [&](auto& t) {
    use_everything(t);
    t.AssignCbuffer(t.buffers_.cbuffer_index_descriptor_indices);
    t.AssignSrv(t.views_.srv_index_bindless_textures_cube);
    t.AssignSrv(t.views_.srv_index_shared_memory);
    t.AssignSrv(t.views_.srv_index_bindless_textures_2d);
    for (uint32_t i = 0; i < 4; ++i) AddTexture(t, i, TextureDimension::k2D, "");
    AddSampler(t, 9, "");
    AddSampler(t, 2, "");
  });
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  // Constant buffers are declared in the order in which DescribeBuffers adds them, whereas the
  // bindings below are sorted by id within each kind. A leading 1 marks the float constants as
  // dynamically indexed.
  EXPECT_THAT(
      dxbc::DeclarationsToText(container),
      ElementsAreArray({"dcl_globalFlags 0x0", "dcl_constantbuffer 1 cb3[1:1] 3 0",
                        "dcl_constantbuffer cb0[0:0] 29 0", "dcl_constantbuffer cb2[3:3] 48 0",
                        "dcl_constantbuffer cb4[4:4] 2 0", "dcl_constantbuffer cb1[2:2] 10 0",
                        "dcl_sampler s0[0:*] 0", "dcl_resource 6 t0[0:*] 21845 3",
                        "dcl_resource_raw t1[0:0] 0", "dcl_resource 8 t2[0:*] 21845 1",
                        "dcl_uav_raw u0[0:0] 0", "dcl_input_sgv v0.x 6", "dcl_output_siv o0 1",
                        "dcl_temps 2", "dcl_indexableTemp 0 12 4"}));
  EXPECT_THAT(Bindings(container),
              ElementsAre("br_samplers 0 id 0", "br_textures_cube 0 id 0",
                          "br_shared_memory_srv 0 id 1", "br_textures_2d 0 id 2",
                          "br_shared_memory_uav 0 id 0", "br_system_cbuffer 0 id 0",
                          "br_bool_loop_cbuffer 2 id 1", "br_fetch_cbuffer 3 id 2",
                          "br_float_cbuffer 1 id 3", "br_descriptor_indices_cbuffer 4 id 4"));
  EXPECT_EQ(bindless.used_texture_mask(), 0b1111u);
  ASSERT_EQ(bindless.host_sampler_bindings().size(), 2u);
  EXPECT_EQ(bindless.host_sampler_bindings()[1].fetch_constant, 2u);
  // AddSampler counts only textures, and there are four of them.
  EXPECT_EQ(bindless.host_sampler_bindings()[1].bindless_descriptor_index, 4u);
  EXPECT_EQ(bindless.host_texture_bindings()[3].is_signed, 1u);

  AnalyzedShader bindful(ShaderType::kPixel, usage);
  // The SRV ids follow the calls: texture 4 gets 0, the shared memory 1 and texture 2 gets 2. The
  // registers don't, since the shared memory has t0 and the textures t1 and t2.
  container = TestTranslator({.edram_rov = true}).Write(bindful, 0, [&](auto& t) {
    use_everything(t);
    t.AssignUav(t.views_.uav_index_edram);
    AddTexture(t, 4, TextureDimension::k3D, "br_texture4_3d_s");
    t.AssignSrv(t.views_.srv_index_shared_memory);
    AddTexture(t, 2, TextureDimension::kCube, "br_texture2_cube_s");
    AddSampler(t, 1, "br_sampler1");
    AddSampler(t, 2, "br_sampler2");
  });
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  EXPECT_THAT(dxbc::DeclarationsToText(container),
              IsSupersetOf({"dcl_sampler s1[1:1] 0", "dcl_resource 5 t0[1:1] 21845 0",
                            "dcl_resource_raw t1[0:0] 0", "dcl_resource 6 t2[2:2] 21845 0"}));
  EXPECT_THAT(Bindings(container), IsSupersetOf({"br_sampler2 1 id 1", "br_texture4_3d_s 1 id 0",
                                                 "br_shared_memory_srv 0 id 1",
                                                 "br_texture2_cube_s 2 id 2", "br_edram 1 id 1"}));
}

TEST(DxbcContainer, OnlyTheFirstValidTranslationPublishes) {
  AnalyzedShader shader(ShaderType::kVertex, {});
  TestTranslator translator({.bindless = true});
  const auto use_texture = [](uint32_t fetch_constant) {
    return [=](TestTranslator& t) {
      t.AssignCbuffer(t.buffers_.cbuffer_index_descriptor_indices);
      AddTexture(t, fetch_constant, TextureDimension::k2D, "");
    };
  };
  // Type 1 makes the translation invalid, as in DomainShaders, so nothing is published and the
  // next one still can. That one leaves bit 2 in the mask, and texture 3 of the third has no
  // influence.
  translator.Write(shader, VertexModification({.host_vertex_shader_type = 1}), use_texture(1));
  EXPECT_THAT(shader.host_texture_bindings(), IsEmpty());
  translator.Write(shader, 0, use_texture(2));
  translator.Write(shader, 1, use_texture(3));
  EXPECT_EQ(shader.used_texture_mask(), 0b100u);

  // The same translation gives the same bytes.
  AnalyzedShader again(ShaderType::kVertex, {});
  // The translator has done other work since it translated modification 0, so equal bytes also
  // show that nothing of it was left behind.
  EXPECT_EQ(translator.Write(again, 0, use_texture(2)),
            shader.GetTranslation(0)->translated_binary());
}

TEST(DxbcContainer, NoTranslationEndsBeforeTheBindingsAreWhole) {
  // The outcome depends on how the threads happen to interleave, hence the many rounds.
  for (int round = 0; round < 500; ++round) {
    AnalyzedShader shader(ShaderType::kVertex, {});
    // Both translations exist before the thread starts, so neither thread has to add one while the
    // other runs.
    for (const uint64_t modification : {0, 1}) shader.GetOrCreateTranslation(modification);
    std::barrier together(2);
    const auto translate = [&](uint64_t modification) {
      TestTranslator({.bindless = true}).Write(shader, modification, [&](TestTranslator& t) {
        t.AssignCbuffer(t.buffers_.cbuffer_index_descriptor_indices);
        // A long list keeps the publishing thread busy for longer. The fetch constants wrap at 32
        // to stay within the bits of the mask.
        for (uint32_t i = 0; i < 256; ++i) AddTexture(t, i % 32, TextureDimension::k2D, "");
        // Both threads leave their callbacks together and so get to the publishing at about the
        // same time.
        together.arrive_and_wait();
      });
      // Fewer would mean that this thread went on before the other had finished publishing, and
      // 512 that both had published.
      EXPECT_EQ(shader.host_texture_bindings().size(), 256u);
    };
    // Declared last, so it is joined before the barrier and the shader that it refers to are
    // destroyed.
    const std::jthread other(translate, 1);
    translate(0);
  }
}

}  // namespace
}  // namespace orvane::graphics
