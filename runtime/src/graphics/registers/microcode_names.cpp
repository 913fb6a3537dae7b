/*
 * Turns decoded format and opcode numbers into the names that disassembly prints. Both functions
 * return string literals, which need no freeing, and null for a number without a name, so a caller
 * has to test the result before formatting it.
 */
#include <orvane/graphics/registers/microcode.h>

namespace orvane::graphics {

// Takes the raw number from the instruction, which may match no enumerator; the cast is harmless
// then and the switch falls to the default. Disassembly prints such a format as FMT_ and its
// number.
const char* GetVertexFormatName(uint32_t format) {
  switch (static_cast<VertexFormat>(format)) {
    case VertexFormat::k_8_8_8_8:
      return "FMT_8_8_8_8";
    case VertexFormat::k_2_10_10_10:
      return "FMT_2_10_10_10";
    case VertexFormat::k_10_11_11:
      return "FMT_10_11_11";
    case VertexFormat::k_11_11_10:
      return "FMT_11_11_10";
    case VertexFormat::k_16_16:
      return "FMT_16_16";
    case VertexFormat::k_16_16_16_16:
      return "FMT_16_16_16_16";
    case VertexFormat::k_16_16_FLOAT:
      return "FMT_16_16_FLOAT";
    case VertexFormat::k_16_16_16_16_FLOAT:
      return "FMT_16_16_16_16_FLOAT";
    case VertexFormat::k_32:
      return "FMT_32";
    case VertexFormat::k_32_32:
      return "FMT_32_32";
    case VertexFormat::k_32_32_32_32:
      return "FMT_32_32_32_32";
    case VertexFormat::k_32_FLOAT:
      return "FMT_32_FLOAT";
    case VertexFormat::k_32_32_FLOAT:
      return "FMT_32_32_FLOAT";
    case VertexFormat::k_32_32_32_32_FLOAT:
      return "FMT_32_32_32_32_FLOAT";
    case VertexFormat::k_32_32_32_FLOAT:
      return "FMT_32_32_32_FLOAT";
    default:
      return nullptr;
  }
}

const char* GetTextureFetchOpcodeName(FetchOpcode opcode, TextureDimension dimension) {
  // Rows follow the cases below, and columns the numeric values of TextureDimension, so reordering
  // either breaks the names. A 2D fetch has column 1 and gives tfetch2D.
  static constexpr const char* kByDimension[4][4] = {
      {"tfetch1D", "tfetch2D", "tfetch3D", "tfetchCube"},
      {"getBCF1D", "getBCF2D", "getBCF3D", "getBCFCube"},
      {"getCompTexLOD1D", "getCompTexLOD2D", "getCompTexLOD3D", "getCompTexLODCube"},
      {"getWeights1D", "getWeights2D", "getWeights3D", "getWeightsCube"},
  };
  // Not range-checked: the dimension has to be below 4.
  const auto column = static_cast<uint32_t>(dimension);
  switch (opcode) {
    case FetchOpcode::kTextureFetch:
      return kByDimension[0][column];
    case FetchOpcode::kGetBorderColorFraction:
      return kByDimension[1][column];
    case FetchOpcode::kGetComputedLod:
      return kByDimension[2][column];
    case FetchOpcode::kGetWeights:
      return kByDimension[3][column];
    case FetchOpcode::kGetGradients:
      return "getGradients";
    case FetchOpcode::kSetLod:
      return "setTexLOD";
    case FetchOpcode::kSetGradientsHorizontal:
      return "setGradientH";
    case FetchOpcode::kSetGradientsVertical:
      return "setGradientV";
    default:
      return nullptr;
  }
}

}  // namespace orvane::graphics
