// Numbers of the shader container's token format, shader model 5.1: shared by the code that writes
// shaders, the one that checks them and the device that runs them.
#pragma once

#include <cstdint>

namespace dxbc {

enum class Opcode : uint32_t {
  kAdd = 0,
  kAnd = 1,
  kBreak = 2,
  kCase = 6,
  kContinue = 7,
  kDefault = 10,
  kDiscard = 13,
  kDiv = 14,
  kDp2 = 15,
  kDp3 = 16,
  kDp4 = 17,
  kElse = 18,
  kEndIf = 21,
  kEndLoop = 22,
  kEndSwitch = 23,
  kEq = 24,
  kExp = 25,
  kFrc = 26,
  kFToI = 27,
  kFToU = 28,
  kGe = 29,
  kIAdd = 30,
  kIf = 31,
  kIEq = 32,
  kIGe = 33,
  kILt = 34,
  kIMad = 35,
  kIMax = 36,
  kIMin = 37,
  kIMul = 38,
  kINe = 39,
  kINeg = 40,
  kIShl = 41,
  kIShr = 42,
  kIToF = 43,
  kLd = 45,
  kLdMs = 46,
  kLog = 47,
  kLoop = 48,
  kLt = 49,
  kMad = 50,
  kMin = 51,
  kMax = 52,
  kCustomData = 53,
  kMov = 54,
  kMovC = 55,
  kMul = 56,
  kNe = 57,
  kNot = 59,
  kOr = 60,
  kRet = 62,
  kRetC = 63,
  kRoundNe = 64,
  kRoundNi = 65,
  kRoundPi = 66,
  kRoundZ = 67,
  kRsq = 68,
  kSampleL = 72,
  kSampleD = 73,
  kSqrt = 75,
  kSwitch = 76,
  kSinCos = 77,
  kUDiv = 78,
  kULt = 79,
  kUGe = 80,
  kUMul = 81,
  kUMad = 82,
  kUMax = 83,
  kUMin = 84,
  kUShr = 85,
  kUToF = 86,
  kXor = 87,
  kDclResource = 88,
  kDclConstantBuffer = 89,
  kDclSampler = 90,
  kDclGsOutputPrimitiveTopology = 92,
  kDclGsInputPrimitive = 93,
  kDclMaxOutputVertexCount = 94,
  kDclInput = 95,
  kDclInputSgv = 96,
  kDclInputSiv = 97,
  kDclInputPs = 98,
  kDclInputPsSgv = 99,
  kDclInputPsSiv = 100,
  kDclOutput = 101,
  kDclOutputSiv = 103,
  kDclTemps = 104,
  kDclIndexableTemp = 105,
  kDclGlobalFlags = 106,
  kLod = 108,
  kHsDecls = 113,
  kHsControlPointPhase = 114,
  kHsForkPhase = 115,
  kHsJoinPhase = 116,
  kEmitStream = 117,
  kCutStream = 118,
  kDerivRtxCoarse = 122,
  kDerivRtxFine = 123,
  kDerivRtyCoarse = 124,
  kDerivRtyFine = 125,
  kRcp = 129,
  kF32ToF16 = 130,
  kF16ToF32 = 131,
  kFirstBitHi = 135,
  kFirstBitLo = 136,
  kUBfe = 138,
  kIBfe = 139,
  kBfi = 140,
  kBfRev = 141,
  kDclStream = 143,
  kDclInputControlPointCount = 147,
  kDclOutputControlPointCount = 148,
  kDclTessDomain = 149,
  kDclTessPartitioning = 150,
  kDclTessOutputPrimitive = 151,
  kDclHsMaxTessFactor = 152,
  kDclHsForkPhaseInstanceCount = 153,
  kDclHsJoinPhaseInstanceCount = 154,
  kDclThreadGroup = 155,
  kDclUavTyped = 156,
  kDclUavRaw = 157,
  kDclResourceRaw = 161,
  kLdUavTyped = 163,
  kStoreUavTyped = 164,
  kLdRaw = 165,
  kStoreRaw = 166,
  kAtomicAnd = 169,
  kAtomicOr = 170,
};

enum class OperandType : uint32_t {
  kTemp = 0,
  kInput = 1,
  kOutput = 2,
  kIndexableTemp = 3,
  kImmediate32 = 4,
  kSampler = 6,
  kResource = 7,
  kConstantBuffer = 8,
  kImmediateConstantBuffer = 9,
  kLabel = 10,
  kInputPrimitiveId = 11,
  kOutputDepth = 12,
  kNull = 13,
  kOutputCoverageMask = 15,
  kStream = 16,
  kOutputControlPointId = 22,
  kInputForkInstanceId = 23,
  kInputControlPoint = 25,
  kOutputControlPoint = 26,
  kInputPatchConstant = 27,
  kInputDomainPoint = 28,
  kUnorderedAccessView = 30,
  kInputThreadId = 32,
  kInputThreadGroupId = 33,
  kInputThreadIdInGroup = 34,
  kInputCoverageMask = 35,
  kOutputDepthLessEqual = 39,
  kOutputStencilRef = 41,
};

// System-value names in declarations. Signatures use the same numbers up to kSampleIndex; the
// outputs of pixel shaders have names of their own there.
enum class SystemValue : uint32_t {
  kUndefined = 0,
  kPosition = 1,
  kClipDistance = 2,
  kCullDistance = 3,
  kRenderTargetArrayIndex = 4,
  kViewportArrayIndex = 5,
  kVertexId = 6,
  kPrimitiveId = 7,
  kInstanceId = 8,
  kIsFrontFace = 9,
  kSampleIndex = 10,
  kFinalQuadUEq0EdgeTessFactor = 11,
  kFinalQuadVEq0EdgeTessFactor = 12,
  kFinalQuadUEq1EdgeTessFactor = 13,
  kFinalQuadVEq1EdgeTessFactor = 14,
  kFinalQuadUInsideTessFactor = 15,
  kFinalQuadVInsideTessFactor = 16,
  kFinalTriUEq0EdgeTessFactor = 17,
  kFinalTriVEq0EdgeTessFactor = 18,
  kFinalTriWEq0EdgeTessFactor = 19,
  kFinalTriInsideTessFactor = 20,
  kTarget = 64,
  kDepth = 65,
  kCoverage = 66,
  kDepthGreaterEqual = 67,
  kDepthLessEqual = 68,
  kStencilRef = 69,
};

enum class ProgramType : uint32_t {
  kPixel = 0,
  kVertex = 1,
  kGeometry = 2,
  kHull = 3,
  kDomain = 4,
  kCompute = 5,
};

enum class ResourceDimension : uint32_t {
  kUnknown = 0,
  kBuffer = 1,
  kTexture1D = 2,
  kTexture2D = 3,
  kTexture2DMs = 4,
  kTexture3D = 5,
  kTextureCube = 6,
  kTexture1DArray = 7,
  kTexture2DArray = 8,
  kTexture2DMsArray = 9,
  kTextureCubeArray = 10,
  kRawBuffer = 11,
};

enum class ReturnType : uint32_t {
  kUNorm = 1,
  kSNorm = 2,
  kSInt = 3,
  kUInt = 4,
  kFloat = 5,
  kMixed = 6,
};

enum class InterpolationMode : uint32_t {
  kUndefined = 0,
  kConstant = 1,
  kLinear = 2,
  kLinearCentroid = 3,
  kLinearNoPerspective = 4,
  kLinearNoPerspectiveCentroid = 5,
  kLinearSample = 6,
  kLinearNoPerspectiveSample = 7,
};

// Component types of signature elements.
enum class ComponentType : uint32_t { kUnknown = 0, kUInt32 = 1, kSInt32 = 2, kFloat32 = 3 };

enum class GsInputPrimitive : uint32_t {
  kPoint = 1,
  kLine = 2,
  kTriangle = 3,
  kLineAdjacency = 6,
  kTriangleAdjacency = 7
};
enum class PrimitiveTopology : uint32_t {
  kPointList = 1,
  kLineList = 2,
  kLineStrip = 3,
  kTriangleList = 4,
  kTriangleStrip = 5
};
enum class TessDomain : uint32_t { kIsoline = 1, kTriangle = 2, kQuad = 3 };
enum class TessPartitioning : uint32_t {
  kInteger = 1,
  kPow2 = 2,
  kFractionalOdd = 3,
  kFractionalEven = 4
};
enum class TessOutputPrimitive : uint32_t {
  kPoint = 1,
  kLine = 2,
  kTriangleClockwise = 3,
  kTriangleCounterClockwise = 4
};
enum class SamplerMode : uint32_t { kDefault = 0, kComparison = 1 };

// Opcode token: opcode in bits 0-10, fields of the opcode from bit 11, length in words in 24-30.
inline constexpr uint32_t kOpcodeMask = 0x7FF;
inline constexpr uint32_t kControlShift = 11;
inline constexpr uint32_t kSaturateBit = 1u << 13;
inline constexpr uint32_t kTestNonZeroBit = 1u << 18;
inline constexpr uint32_t kLengthShift = 24;
inline constexpr uint32_t kLengthMask = 0x7F;
inline constexpr uint32_t kExtendedBit = 1u << 31;

// Custom data has no length in its opcode token: the class is in the control bits, the length in
// words, both tokens included, in the word that follows.
enum class CustomDataClass : uint32_t { kComment = 0, kImmediateConstantBuffer = 3 };

// The extended token of loads and samples with texel offsets: three of 4 bits, signed.
inline constexpr uint32_t kSampleControlsExtension = 1;
inline constexpr uint32_t kSampleOffsetShift[3] = {9, 13, 17};

// Flags in the opcode tokens of declarations.
inline constexpr uint32_t kConstantBufferDynamicIndexed = 1u << 11;
inline constexpr uint32_t kGlobalFlagForceEarlyDepthStencil = 1u << 13;
inline constexpr uint32_t kGlobalFlagAllResourcesBound = 1u << 19;
inline constexpr uint32_t kUavGloballyCoherent = 1u << 16;
inline constexpr uint32_t kUavRasterizerOrdered = 1u << 17;

// Feature bits of the SFI0 chunk that our shaders set.
inline constexpr uint64_t kFeatureUavsAtEveryStage = 0x4;
inline constexpr uint64_t kFeatureStencilRef = 0x200;
inline constexpr uint64_t kFeatureRasterizerOrderedViews = 0x1000;

// Operand token: component count in bits 0-1, selection mode in 2-3, mask, swizzle or selected
// component from bit 4, type in 12-19, index dimension in 20-21, a representation per index.
enum class ComponentCount : uint32_t { kZero = 0, kOne = 1, kFour = 2 };
enum class SelectionMode : uint32_t { kMask = 0, kSwizzle = 1, kSelectOne = 2 };
enum class IndexRepresentation : uint32_t {
  kImmediate32 = 0,
  kRelative = 2,
  kImmediate32PlusRelative = 3
};
enum class OperandModifier : uint32_t {
  kNone = 0,
  kNegate = 1,
  kAbsolute = 2,
  kAbsoluteNegate = 3
};
inline constexpr uint32_t kSelectionModeShift = 2;
inline constexpr uint32_t kSelectionShift = 4;
inline constexpr uint32_t kOperandTypeShift = 12;
inline constexpr uint32_t kIndexDimensionShift = 20;
inline constexpr uint32_t kIndexRepresentationShift = 22;
inline constexpr uint32_t kIndexRepresentationBits = 3;
inline constexpr uint32_t kModifierExtension = 1;
inline constexpr uint32_t kModifierShift = 6;

inline constexpr uint32_t kIdentitySwizzle = 0xE4;
inline constexpr uint32_t kUnboundedRange = 0xFFFFFFFF;

constexpr uint32_t FourCc(char a, char b, char c, char d) {
  return static_cast<uint32_t>(static_cast<unsigned char>(a)) |
         static_cast<uint32_t>(static_cast<unsigned char>(b)) << 8 |
         static_cast<uint32_t>(static_cast<unsigned char>(c)) << 16 |
         static_cast<uint32_t>(static_cast<unsigned char>(d)) << 24;
}

// The container: FourCC, 16-byte checksum, version 1, total size, chunk count, chunk offsets.
inline constexpr uint32_t kContainerFourCc = FourCc('D', 'X', 'B', 'C');
inline constexpr uint32_t kChecksumStart = 20;

}  // namespace dxbc
