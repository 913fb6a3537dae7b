/*
 * Turns format numbers and fetch opcodes of the microcode into the names to print for them. Both
 * functions are plain lookups that share no state and return string literals, so the result is not
 * to be freed. A value without a name gives a null pointer, which has to be tested before
 * printing.
 */
#include <orvane/graphics/pipeline/shader/microcode.h>

namespace orvane::graphics {

// The number may be any value: 6 gives FMT_8_8_8_8, while 8 falls to the default and gives null.
const char* GetVertexFormatName(uint32_t format) {
  switch (format) {
    case 6:
      return "FMT_8_8_8_8";
    case 7:
      return "FMT_2_10_10_10";
    case 16:
      return "FMT_10_11_11";
    case 17:
      return "FMT_11_11_10";
    case 25:
      return "FMT_16_16";
    case 26:
      return "FMT_16_16_16_16";
    case 31:
      return "FMT_16_16_FLOAT";
    case 32:
      return "FMT_16_16_16_16_FLOAT";
    case 33:
      return "FMT_32";
    case 34:
      return "FMT_32_32";
    case 35:
      return "FMT_32_32_32_32";
    case 36:
      return "FMT_32_FLOAT";
    case 37:
      return "FMT_32_32_FLOAT";
    case 38:
      return "FMT_32_32_32_32_FLOAT";
    case 57:
      return "FMT_32_32_32_FLOAT";
    default:
      return nullptr;
  }
}

const char* GetTextureFetchOpcodeName(FetchOpcode opcode, TextureDimension dimension) {
  static constexpr const char* kByDimension[4][4] = {
      {"tfetch1D", "tfetch2D", "tfetch3D", "tfetchCube"},
      {"getBCF1D", "getBCF2D", "getBCF3D", "getBCFCube"},
      {"getCompTexLOD1D", "getCompTexLOD2D", "getCompTexLOD3D", "getCompTexLODCube"},
      {"getWeights1D", "getWeights2D", "getWeights3D", "getWeightsCube"},
  };
  // The dimension picks one of four names in a row, so it has to be 0 to 3, and each row has to
  // keep the order of its values.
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
