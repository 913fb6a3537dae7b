/*
 * Describes the 64 texture and vertex formats in a constant table that is looked up by format
 * number. An entry's position has to equal the number in its first column, because the lookup goes
 * by position and does not compare the two. The size of a block follows from the last three
 * columns as width times height times bits per texel: k_DXT1 has 4 * 4 * 4 = 64 bits, or 8 bytes,
 * and k_32_AS_8 has 4 * 1 * 8 = 32 bits, or 4 bytes. For uncompressed formats the block is a
 * single texel, so the last column is already its size.
 */
#include <orvane/graphics/registers/format_info.h>

namespace orvane::graphics::xenos {

namespace {

using enum FormatType;

// Number, name, type, size of a block in texels, bits per texel.
constexpr FormatInfo kFormats[64] = {
    {0, "k_1_REVERSE", kUncompressed, 1, 1, 1},
    {1, "k_1", kUncompressed, 1, 1, 1},
    {2, "k_8", kResolvable, 1, 1, 8},
    {3, "k_1_5_5_5", kResolvable, 1, 1, 16},
    {4, "k_5_6_5", kResolvable, 1, 1, 16},
    {5, "k_6_5_5", kResolvable, 1, 1, 16},
    {6, "k_8_8_8_8", kResolvable, 1, 1, 32},
    {7, "k_2_10_10_10", kResolvable, 1, 1, 32},
    {8, "k_8_A", kResolvable, 1, 1, 8},
    {9, "k_8_B", kResolvable, 1, 1, 8},
    {10, "k_8_8", kResolvable, 1, 1, 16},
    {11, "k_Cr_Y1_Cb_Y0_REP", kCompressed, 2, 1, 16},
    {12, "k_Y1_Cr_Y0_Cb_REP", kCompressed, 2, 1, 16},
    {13, "k_16_16_EDRAM", kUncompressed, 1, 1, 32},
    {14, "k_8_8_8_8_A", kResolvable, 1, 1, 32},
    {15, "k_4_4_4_4", kResolvable, 1, 1, 16},
    {16, "k_10_11_11", kResolvable, 1, 1, 32},
    {17, "k_11_11_10", kResolvable, 1, 1, 32},
    {18, "k_DXT1", kCompressed, 4, 4, 4},
    {19, "k_DXT2_3", kCompressed, 4, 4, 8},
    {20, "k_DXT4_5", kCompressed, 4, 4, 8},
    {21, "k_16_16_16_16_EDRAM", kUncompressed, 1, 1, 64},
    {22, "k_24_8", kUncompressed, 1, 1, 32},
    {23, "k_24_8_FLOAT", kUncompressed, 1, 1, 32},
    {24, "k_16", kResolvable, 1, 1, 16},
    {25, "k_16_16", kResolvable, 1, 1, 32},
    {26, "k_16_16_16_16", kResolvable, 1, 1, 64},
    {27, "k_16_EXPAND", kUncompressed, 1, 1, 16},
    {28, "k_16_16_EXPAND", kUncompressed, 1, 1, 32},
    {29, "k_16_16_16_16_EXPAND", kUncompressed, 1, 1, 64},
    {30, "k_16_FLOAT", kResolvable, 1, 1, 16},
    {31, "k_16_16_FLOAT", kResolvable, 1, 1, 32},
    {32, "k_16_16_16_16_FLOAT", kResolvable, 1, 1, 64},
    {33, "k_32", kUncompressed, 1, 1, 32},
    {34, "k_32_32", kUncompressed, 1, 1, 64},
    {35, "k_32_32_32_32", kUncompressed, 1, 1, 128},
    {36, "k_32_FLOAT", kResolvable, 1, 1, 32},
    {37, "k_32_32_FLOAT", kResolvable, 1, 1, 64},
    {38, "k_32_32_32_32_FLOAT", kResolvable, 1, 1, 128},
    {39, "k_32_AS_8", kCompressed, 4, 1, 8},
    {40, "k_32_AS_8_8", kCompressed, 2, 1, 16},
    {41, "k_16_MPEG", kUncompressed, 1, 1, 16},
    {42, "k_16_16_MPEG", kUncompressed, 1, 1, 32},
    {43, "k_8_INTERLACED", kUncompressed, 1, 1, 8},
    {44, "k_32_AS_8_INTERLACED", kCompressed, 4, 1, 8},
    {45, "k_32_AS_8_8_INTERLACED", kCompressed, 1, 1, 16},
    {46, "k_16_INTERLACED", kUncompressed, 1, 1, 16},
    {47, "k_16_MPEG_INTERLACED", kUncompressed, 1, 1, 16},
    {48, "k_16_16_MPEG_INTERLACED", kUncompressed, 1, 1, 32},
    {49, "k_DXN", kCompressed, 4, 4, 8},
    {50, "k_8_8_8_8_AS_16_16_16_16", kResolvable, 1, 1, 32},
    {51, "k_DXT1_AS_16_16_16_16", kCompressed, 4, 4, 4},
    {52, "k_DXT2_3_AS_16_16_16_16", kCompressed, 4, 4, 8},
    {53, "k_DXT4_5_AS_16_16_16_16", kCompressed, 4, 4, 8},
    {54, "k_2_10_10_10_AS_16_16_16_16", kResolvable, 1, 1, 32},
    {55, "k_10_11_11_AS_16_16_16_16", kResolvable, 1, 1, 32},
    {56, "k_11_11_10_AS_16_16_16_16", kResolvable, 1, 1, 32},
    {57, "k_32_32_32_FLOAT", kUncompressed, 1, 1, 96},
    {58, "k_DXT3A", kCompressed, 4, 4, 4},
    {59, "k_DXT5A", kCompressed, 4, 4, 4},
    {60, "k_CTX1", kCompressed, 4, 4, 4},
    {61, "k_DXT3A_AS_1_1_1_1", kCompressed, 4, 4, 4},
    {62, "k_8_8_8_8_GAMMA_EDRAM", kUncompressed, 1, 1, 32},
    {63, "k_2_10_10_10_FLOAT_EDRAM", kUncompressed, 1, 1, 32},
};

}  // namespace

// The format must be from 0 to 63, which a six-bit field taken from a fetch instruction or
// constant satisfies by itself. A wider value has to be masked or checked by the caller first.
const FormatInfo* FormatInfo::Get(uint32_t format) {
  // The pointer leads into the constant table, so it is not null, stays valid for the whole run
  // and must not be freed. Two lookups of one format give the same pointer.
  return &kFormats[format];
}

}  // namespace orvane::graphics::xenos
