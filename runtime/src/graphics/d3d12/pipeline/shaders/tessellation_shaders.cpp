/*
 * Writes the vertex and hull shaders for tessellated draws. With uniform factors, the vertex
 * shader turns each index into a clamped float, and the hull shader passes the control points
 * through and sets every factor from a constant. In adaptive mode the index buffer holds factors
 * instead: the vertex shader clamps them, and the hull shader spreads them over the patch and
 * derives the index from the primitive number. The element names tie the stages together, so both
 * sides use the same two constants.
 */
#include "tessellation_shaders.h"

#include <orvane/dxbc/shader_writer.h>
#include <orvane/graphics/pipeline/texture/texture_code.h>

#include "system_cbuffer.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;
using enum SystemConstant;
using ::dxbc::TessDomain;
using ::dxbc::TessPartitioning;
using xenos::TessellationMode;

constexpr std::string_view kIndexName = "BRVERTEXID";
constexpr std::string_view kFactorName = "BRTESSFACTOR";
constexpr uint32_t kX = 0b0001;

template <typename T>
Value<T> Read(ConstantBuffer& constants, SystemConstant constant) {
  const SystemConstantInfo& info = GetSystemConstantInfo(constant);
  return constants.At<T>(info.offset, info.name, info.components);
}

UInt ReadSwappedIndex(ShaderWriter& shader, ConstantBuffer& constants) {
  const UInt index = shader.Input<uint32_t>({.name = "SV_VertexID", .size = 1});
  return texture_code::SwapEndian(shader, index, Read<uint32_t>(constants, br_vertex_index_endian),
                                  texture_code::SwapWidth::k32);
}

struct PatchShape {
  uint32_t factor_count() const { return edge_count + inside_count; }

  TessDomain domain;
  uint32_t edge_count;
  uint32_t inside_count;
  SystemValue first_name;  // Of the factors, which follow each other.
  // The guest's factor for the host's first edge; the others follow in a circle.
  uint32_t first_guest_edge;
};
constexpr PatchShape kTriangle = {TessDomain::kTriangle, 3, 1,
                                  SystemValue::kFinalTriUEq0EdgeTessFactor, 1};
constexpr PatchShape kQuad = {TessDomain::kQuad, 4, 2, SystemValue::kFinalQuadUEq0EdgeTessFactor,
                              3};

void DeclareFactors(Assembler& a, const PatchShape& shape) {
  for (uint32_t i = 0; i < shape.factor_count(); ++i) {
    // The registers hold the edges first and then the inside, in the order of the system values,
    // so one offset serves both.
    a.OpDclOutputSIV(Dest::O(i, kX), SystemValue{static_cast<uint32_t>(shape.first_name) + i});
  }
}

// Without a phase for them, the control points pass through.
void WriteUniformFactors(Assembler& a, const PatchShape& shape) {
  a.OpHsForkPhase();
  DeclareFactors(a, shape);
  for (uint32_t i = 0; i < shape.factor_count(); ++i) {
    // The upper end of the range is the factor for the whole patch.
    a.OpMov(Dest::O(i, kX), ReadSystemConstant(br_tessellation_factor_range).y());
  }
  a.OpRet();
}

void WritePatchIndex(Assembler& a) {
  const Scalar index(0, 0);
  const Src limits = ReadSystemConstant(br_vertex_index_min_max);
  a.OpHsControlPointPhase();
  a.OpDclInput(Dest::Of(OperandType::kInputPrimitiveId));
  a.OpDclOutput(Dest::O(0, kX));
  a.OpDclTemps(1);
  // The same steps as in the indexed vertex shader, but from the number of the patch: add the
  // offset, mask, clamp. The clamp has to follow the mask, which could otherwise move the index
  // out of the limits again.
  a.OpIAdd(index, Src::Of(OperandType::kInputPrimitiveId),
           ReadSystemConstant(br_vertex_index_offset));
  a.OpAnd(index, index, Src::L(xenos::kVertexIndexMask));
  a.OpUMax(index, index, limits.x());
  a.OpUMin(index, index, limits.y());
  a.OpUToF(Dest::O(0, kX), index);
  a.OpRet();
}

void WriteAdaptiveFactors(Assembler& a, const PatchShape& shape) {
  const auto factor = [](uint32_t guest_edge) { return Src::ControlPoint(guest_edge, 0, "x"); };
  a.OpHsForkPhase();
  a.OpDclInput(Dest::ControlPoint(shape.edge_count, 0, kX));
  DeclareFactors(a, shape);
  if (shape.domain == TessDomain::kTriangle) {
    a.OpDclTemps(1);
    // A minimum takes two operands, so the least of the three factors goes through r0.x.
    a.OpMin(Scalar(0, 0), factor(0), factor(1));
    a.OpMin(Dest::O(shape.edge_count, kX), Scalar(0, 0), factor(2));
  } else {
    // Each inside factor is the smaller one of two opposite edges: guest edges 0 and 2 for the
    // first, 1 and 3 for the second.
    a.OpMin(Dest::O(shape.edge_count, kX), factor(0), factor(2));
    a.OpMin(Dest::O(shape.edge_count + 1, kX), factor(1), factor(3));
  }
  for (uint32_t i = 0; i < shape.edge_count; ++i) {
    // Host edges 0, 1, 2 of a triangle take the guest's factors 1, 2, 0; those of a quad take 3,
    // 0, 1, 2.
    a.OpMov(Dest::O(i, kX), factor((i + shape.first_guest_edge) % shape.edge_count));
  }
  a.OpRet();
}

}  // namespace

std::vector<uint8_t> WriteIndexedTessellationVertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  ConstantBuffer constants = shader.Constants(kSystemCbufferName, 0);
  const UInt swapped = ReadSwappedIndex(shader, constants);
  const UInt offset = Read<uint32_t>(constants, br_vertex_index_offset);
  const UInt limits = Read<uint32_t>(constants, br_vertex_index_min_max);
  // The unsigned sum may wrap around; the mask then drops what lies above the bits of an index.
  const UInt index = (swapped + offset) & xenos::kVertexIndexMask;
  shader.Output<float>({.name = kIndexName, .size = 1}) =
      ToFloat(Min(Max(index, limits.x()), limits.y()));
  return shader.Finish();
}

std::vector<uint8_t> WriteAdaptiveTessellationVertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  ConstantBuffer constants = shader.Constants(kSystemCbufferName, 0);
  const Float range = Read<float>(constants, br_tessellation_factor_range);
  // The swapped bits are already a float and are reinterpreted, not converted: 0x40000000 is 2.0
  // and becomes 3.0 before the clamp.
  const Float factor = AsFloat(ReadSwappedIndex(shader, constants)) + 1.0f;
  shader.Output<float>({.name = kFactorName, .size = 1}) = Min(Max(factor, range.x()), range.y());
  return shader.Finish();
}

std::vector<uint32_t> WriteHullShader(TessellationMode mode, HostVertexShaderType domain) {
  using enum HostVertexShaderType;
  const bool is_triangle =
      domain == kTriangleDomainCPIndexed || domain == kTriangleDomainPatchIndexed;
  const bool is_quad = domain == kQuadDomainCPIndexed || domain == kQuadDomainPatchIndexed;
  const bool is_patch_indexed =
      domain == kTriangleDomainPatchIndexed || domain == kQuadDomainPatchIndexed;
  const bool is_adaptive = mode == TessellationMode::kAdaptive;
  // An empty result means that there is no hull shader for the combination. Adaptive mode requires
  // a patch index, because its control points carry factors and no indices.
  if (!(is_triangle || is_quad) || mode > TessellationMode::kAdaptive ||
      (is_adaptive && !is_patch_indexed)) {
    return {};
  }

  const PatchShape& shape = is_triangle ? kTriangle : kQuad;
  // A quad has 4 points in and out if its control points are indexed, 1 and 1 if the patch is, and
  // 4 factors in and 1 index out in adaptive mode. Outside adaptive mode the two counts must
  // agree, as the points pass through.
  const uint32_t output_points = is_patch_indexed ? 1 : shape.edge_count;
  ShaderInterface interface = {
      .type = ProgramType::kHull,
      .inputs = {{.name = std::string(is_adaptive ? kFactorName : kIndexName),
                  .mask = kX,
                  .read_mask = kX}},
      .outputs = {{.name = std::string(kIndexName), .mask = kX}},
      .patch_constants = TessellationFactors(shape.domain),
      .patches = {.input_point_count = is_adaptive ? shape.edge_count : output_points,
                  .domain = shape.domain,
                  .output_point_count = output_points,
                  .partitioning = mode == TessellationMode::kDiscrete
                                      ? TessPartitioning::kInteger
                                      : TessPartitioning::kFractionalEven}};
  if (is_adaptive) {
    AddSystemConstants(interface, {br_vertex_index_offset, br_vertex_index_min_max});
  } else {
    AddSystemConstants(interface, {br_tessellation_factor_range});
  }
  std::vector<uint32_t> words;
  WriteShader(words, interface, [&](Assembler& a) {
    if (is_adaptive) {
      // The control point phase has to stand before the fork phase in a hull shader.
      WritePatchIndex(a);
      WriteAdaptiveFactors(a, shape);
    } else {
      WriteUniformFactors(a, shape);
    }
  });
  return words;
}

}  // namespace orvane::graphics::d3d12
