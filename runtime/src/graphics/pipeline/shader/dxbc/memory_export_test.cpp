/*
 * Runs small guest shaders that export to memory and compares what they leave there with what is
 * expected. For the formats the expectation comes from a model in plain C++, which packs an
 * element into bits, then bytes, and moves those by the byte order; the shader gets the same
 * stream and values as float constants. The fixture fills memory with random words and copies them
 * before the run, so a byte written where none belongs shows up as well as a wrong one. The other
 * two tests use fixed expectations: exports that must leave memory alone, and pixels killed
 * between two exports.
 */
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;
using Value = GuestShaderRunner::Vector;

constexpr uint32_t kLaneCount = GuestShaderRunner::kLaneCount;

// What a shader exports to, in words.
struct Stream {
  // Counted in words of 32 bits; ExportElement multiplies it by 4 to get bytes.
  uint32_t address = 0;
  uint32_t first = 0;
  // A limit for the index, with `first` already added to it: a first of 3 and a count of 10 leave
  // room for 7 elements.
  uint32_t count = 0;
  uint32_t format = 0;
  bool is_signed = false;
  bool is_integer = false;
  bool swaps_red_and_blue = false;
  // An index into kMoves in ExportElement, so 0 to 5.
  uint32_t byte_order = 0;

  // The marker is the bit pattern of 2^23, where one step of the mantissa is worth exactly 1. A
  // shader can therefore add an index in floating point and it lands in the low bits: 2^23 + 3
  // plus 10 has the bits kMarker | 13.
  Value ToConstant() const {
    constexpr uint32_t kMarker = 0x96u << 23;
    return std::bit_cast<Value>(
        std::array<uint32_t, 4>{1u << 30 | address, kMarker | first,
                                kMarker | byte_order | format << 8 | uint32_t{is_signed} << 16 |
                                    uint32_t{is_integer} << 17 | uint32_t{swaps_red_and_blue} << 19,
                                kMarker | count});
  }
};

// What the console would have in memory, component by component and byte by byte.
struct Format {
  enum class Type { kFixedPoint, kHalf, kFloat };

  uint32_t number;
  Type type;
  // Bits of each component, the first one lowest in the element. They add up to whole bytes, which
  // ExportElement relies on.
  std::vector<uint32_t> widths;
};

const Format kFormats[] = {
    {2, Format::Type::kFixedPoint, {8}},
    {3, Format::Type::kFixedPoint, {5, 5, 5, 1}},
    {4, Format::Type::kFixedPoint, {5, 6, 5}},
    {5, Format::Type::kFixedPoint, {5, 5, 6}},
    {6, Format::Type::kFixedPoint, {8, 8, 8, 8}},
    {7, Format::Type::kFixedPoint, {10, 10, 10, 2}},
    {8, Format::Type::kFixedPoint, {8}},
    {9, Format::Type::kFixedPoint, {8}},
    {10, Format::Type::kFixedPoint, {8, 8}},
    {14, Format::Type::kFixedPoint, {8, 8, 8, 8}},
    {15, Format::Type::kFixedPoint, {4, 4, 4, 4}},
    {16, Format::Type::kFixedPoint, {11, 11, 10}},
    {17, Format::Type::kFixedPoint, {10, 11, 11}},
    {24, Format::Type::kFixedPoint, {16}},
    {25, Format::Type::kFixedPoint, {16, 16}},
    {26, Format::Type::kFixedPoint, {16, 16, 16, 16}},
    {30, Format::Type::kHalf, {16}},
    {31, Format::Type::kHalf, {16, 16}},
    {32, Format::Type::kHalf, {16, 16, 16, 16}},
    {36, Format::Type::kFloat, {32}},
    {37, Format::Type::kFloat, {32, 32}},
    {38, Format::Type::kFloat, {32, 32, 32, 32}},
    {50, Format::Type::kFixedPoint, {8, 8, 8, 8}},
    {54, Format::Type::kFixedPoint, {10, 10, 10, 2}},
    {55, Format::Type::kFixedPoint, {11, 11, 10}},
    {56, Format::Type::kFixedPoint, {10, 11, 11}},
};

// Eight signed bits give -128 to 127 for integers. Normalized values are scaled by 127, so -1
// becomes -127 and -128 does not occur. NaN has to leave first, because clamping would let it
// through to the integer cast.
int64_t ToFixedPoint(float value, uint32_t width, const Stream& stream) {
  if (std::isnan(value)) return 0;
  const int64_t range = int64_t{1} << width;
  const int64_t lowest = stream.is_signed ? -range / 2 : 0;
  const int64_t highest = stream.is_signed ? range / 2 - 1 : range - 1;
  if (stream.is_integer) {
    value = std::clamp(value, static_cast<float>(lowest), static_cast<float>(highest));
  } else {
    // A sign alone has nothing to be scaled.
    value = std::clamp(value, stream.is_signed ? -1.0f : 0.0f, 1.0f) *
            static_cast<float>(std::max<int64_t>(highest, 1));
  }
  // The cast truncates, so half a unit away from zero rounds halves outward: 2.5 becomes 3 and
  // -2.5 becomes -3. The sum is a float and is rounded itself, which takes 0.49999997 to 1.
  return static_cast<int64_t>(value + std::copysign(0.5f, value));
}

// Only for values that have an exact counterpart.
uint32_t ToHalf(float value) {
  // Dropping 13 bits of the mantissa and 112 from the exponent changes the bias from 127 to 15:
  // 1.0 is 0x3F800000, then 0x1FC00, then 0x3C00. Zero is kept apart, as the subtraction would
  // wrap.
  const auto bits = std::bit_cast<uint32_t>(value);
  const uint32_t magnitude = bits & 0x7FFFFFFF;
  return (bits >> 16 & 0x8000) | (magnitude ? (magnitude >> 13) - (112 << 10) : 0);
}

void ExportElement(std::vector<uint8_t>& memory, const Stream& stream, uint32_t index,
                   Value value) {
  const auto format = std::ranges::find(kFormats, stream.format, &Format::number);
  // An unknown format or an index past the end leaves the memory as it was.
  if (format == std::end(kFormats) || index >= stream.count) return;
  // This comes before the widths are applied, so a format with a single component then takes the
  // third one of the value.
  if (stream.swaps_red_and_blue) std::swap(value[0], value[2]);

  std::vector<bool> bits;
  for (uint32_t i = 0; i < format->widths.size(); ++i) {
    // Floats keep these bits as they are, NaN included.
    uint64_t number = std::bit_cast<uint32_t>(value[i]);
    if (format->type == Format::Type::kFixedPoint) {
      // A negative number stays in two's complement, and the loop below takes only its low bits:
      // -1 in ten bits is 0x3FF.
      number = static_cast<uint64_t>(ToFixedPoint(value[i], format->widths[i], stream));
    } else if (format->type == Format::Type::kHalf) {
      number = ToHalf(value[i]);
    }
    for (uint32_t j = 0; j < format->widths[i]; ++j) bits.push_back(number >> j & 1);
  }
  std::vector<uint8_t> bytes(bits.size() / 8);
  for (size_t i = 0; i < bits.size(); ++i) bytes[i / 8] |= uint8_t{bits[i]} << i % 8;

  // Each byte goes to another place in its unit of two, four, eight or sixteen.
  constexpr size_t kMoves[] = {0, 0b1, 0b11, 0b10, 0b111, 0b1111};
  // Elements follow each other without gaps.
  const size_t start = stream.address * 4 + index * bytes.size();
  for (size_t i = 0; i < bytes.size(); ++i) {
    // The exclusive or acts on the place in memory, not in the element, so the units are aligned
    // ones. With byte order 2, byte 5 goes to 5 ^ 3 = 6, within the same word.
    memory[(start + i) ^ kMoves[stream.byte_order]] = bytes[i];
  }
}

// Every lane exports five elements, one after the other, and then a single one to another stream.
// The fourth of the five is missing in the lower half of the lanes.
constexpr uint32_t kElementCount = 5;
constexpr uint32_t kStream = 0, kStep = 1, kOtherStream = 2, kOtherStep = 3, kHalfOfLanes = 4;
// One block of kLaneCount constants for each element, so element e of a lane is at kData + e *
// kLaneCount + lane.
constexpr uint32_t kData = 64, kOtherData = kData + kElementCount * kLaneCount;

// The lane number in r0.x does three jobs: it goes into the address register that picks the lane's
// data, it is compared with half the lane count to set the predicate, and it is multiplied by the
// step to give each lane its own elements. The fixture's Run has to mirror all of this when it
// fills expected_.
std::vector<uint32_t> MakeProgram() {
  const auto data = [](uint32_t element) { return C(kData + element * kLaneCount).a0(); };
  return Program(
      {Exec({Alu(Scalar(S::kMaxAddress, R(1, "___w"), R(0, "x"))),
             Alu(Vector(V::kAdd, R(2, "x"), R(0), -C(kHalfOfLanes))),
             Alu(Scalar(S::kPredicateGreaterEqual, R(1, "x"), R(2, "x")))}),
       Alloc(AllocKind::kMemExport),
       Exec({Alu(Vector(V::kMad, ExportAddress(), R(0, "x"), C(kStep), C(kStream))),
             Move(ExportData(0), data(0)), Move(ExportData(1), data(1)),
             Move(ExportData(2), data(2)), Move(ExportData(3), data(3)).IfPredicate(true),
             Move(ExportData(4), data(4))}),
       Alloc(AllocKind::kMemExport),
       ExecEnd({Alu(Vector(V::kMad, ExportAddress(), R(0, "x"), C(kOtherStep), C(kOtherStream))),
                Move(ExportData(1), C(kOtherData).a0())})});
}

class MemoryExportTest : public ::testing::Test {
 protected:
  MemoryExportTest() {
    // Only the second component, the index, moves on with the lane. The zeros keep the address,
    // format and count of the stream constant unchanged.
    runner_.floats[kStep] = {0, kElementCount};
    runner_.floats[kOtherStep] = {0, 1};
    runner_.floats[kHalfOfLanes].fill(kLaneCount / 2);
    // Without this flag nothing is written, as NothingIsWritten checks.
    runner_.system.br_flags |= kSharedMemoryIsUav;
  }

  uint32_t Random() { return static_cast<uint32_t>(random_()); }
  uint32_t Below(uint32_t end) { return Random() % end; }

  // The values have to suit the model. Floats are copied, so random bits will do, but ToHalf takes
  // only numbers that a half holds exactly.
  float RandomValue(Format::Type type) {
    if (type == Format::Type::kFloat) return std::bit_cast<float>(Random());
    const float sign = Below(2) ? 1.0f : -1.0f;
    if (type == Format::Type::kHalf) {
      // With 1024 to 2047 times 2^-24 to 2^5, the other numbers run from 2^-14, the smallest
      // normal half, to 65504, the largest.
      if (Below(8) == 0) return std::copysign(0.0f, sign);
      return sign *
             std::ldexp(static_cast<float>(1024 + Below(1024)), static_cast<int>(Below(30)) - 24);
    }
    constexpr float kSpecial[] = {0.0f, -0.0f, 1.0f,     -1.0f,     0.5f,      -0.5f,
                                  1e9f, -1e9f, 127.5f,   -127.5f,   NAN,       INFINITY,
                                  2.5f, -2.5f, 65535.0f, -32768.0f, -INFINITY, 0.49999997f};
    if (Below(2)) return kSpecial[Below(std::size(kSpecial))];
    // Up to 2^17 in size, so that the integers of 16 bits are exceeded too.
    const float fraction = sign * static_cast<float>(Below(1 << 24)) / (1 << 24);
    return Below(2) ? fraction : fraction * static_cast<float>(1 << Below(18));
  }

  // What is in memory after the run, and what should be.
  void Run(const Stream& stream, Format::Type type) {
    // It has to lie above all that the first stream reaches; if they overlapped, the result would
    // depend on the order of the writes.
    const Stream other = {.address = 0x300, .first = 2, .count = 100, .format = 38};
    runner_.floats[kStream] = stream.ToConstant();
    runner_.floats[kOtherStream] = other.ToConstant();
    std::vector<uint32_t>& words = runner_.host().views[0].words;
    words.resize(0x400);
    for (uint32_t& word : words) word = Random();
    expected_.resize(words.size() * 4);
    // The copy must be made before the run, since the shader writes into `words` itself.
    std::memcpy(expected_.data(), words.data(), expected_.size());

    for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
      const uint32_t first = stream.first + lane * kElementCount;
      for (uint32_t i = 0; i < kElementCount; ++i) {
        Value& value = runner_.floats[kData + i * kLaneCount + lane];
        for (float& component : value) component = RandomValue(type);
        // The same condition as the predicate in MakeProgram. The elements after a skipped one
        // keep their places.
        if (i != 3 || lane >= kLaneCount / 2) ExportElement(expected_, stream, first + i, value);
      }
      Value& value = runner_.floats[kOtherData + lane];
      for (float& component : value) component = RandomValue(Format::Type::kFloat);
      // It is the second element of its own kind.
      ExportElement(expected_, other, other.first + lane + 1, value);
    }
    runner_.Run();
    memory_.resize(expected_.size());
    std::memcpy(memory_.data(), words.data(), memory_.size());
  }

  std::mt19937 random_{1};
  // Declared before the runner, which is constructed from it.
  AssembledShader shader_{ShaderType::kVertex, MakeProgram()};
  VertexShaderRunner runner_{shader_, {}};
  std::vector<uint8_t> memory_, expected_;
};

TEST_F(MemoryExportTest, Formats) {
  for (const Format& format : kFormats) {
    // Over 24 rounds each of the eight combinations of flags comes up three times and each byte
    // order four times.
    for (uint32_t round = 0; round < 24; ++round) {
      const Stream stream = {.address = 0x10 + 4 * Below(4),
                             .first = Below(4),
                             .count = kLaneCount * kElementCount - Below(20),
                             .format = format.number,
                             .is_signed = (round & 1) != 0,
                             .is_integer = (round & 2) != 0,
                             .swaps_red_and_blue = (round & 4) != 0,
                             .byte_order = round % 6};
      Run(stream, format.type);
      // Comparing the position of the first difference with the size makes a failure show the
      // offset of the wrong byte.
      const auto difference = std::ranges::mismatch(memory_, expected_);
      ASSERT_EQ(difference.in1 - memory_.begin(), std::ssize(memory_))
          << "format " << format.number << ", signed " << stream.is_signed << ", integers "
          << stream.is_integer << ", byte order " << stream.byte_order;
    }
  }
}

TEST_F(MemoryExportTest, NothingIsWritten) {
  const Stream stream = {.address = 0x10, .count = 100, .format = 6};
  const auto expect_unchanged = [&](Value constant) {
    runner_.floats[kStream] = constant;
    runner_.floats[kOtherStream] = constant;
    std::vector<uint32_t>& words = runner_.host().views[0].words;
    words.assign(0x400, 0x12345678);
    runner_.Run();
    EXPECT_THAT(words, testing::Each(0x12345678));
  };
  // To a plain number, to what is not a format for it.
  expect_unchanged({1.0f, 2.0f, 3.0f, 4.0f});
  // Everything else in the constant stays valid, so the last component alone has to stop the
  // export.
  Value marker_lost = stream.ToConstant();
  marker_lost[3] = 100.0f;
  expect_unchanged(marker_lost);
  // None of these is in kFormats.
  for (const uint32_t format : {0, 1, 18, 33, 34, 35, 57, 63}) {
    Stream other = stream;
    other.format = format;
    expect_unchanged(other.ToConstant());
  }
  // While the memory is bound for reading.
  runner_.system.br_flags &= ~kSharedMemoryIsUav;
  // The constant is a good one here, so only the flag can be the reason. This case comes last
  // because the flag stays cleared.
  expect_unchanged(stream.ToConstant());
}

// A killed pixel exports what it has until then. After that it only helps its neighbours.
TEST(MemoryExport, KilledPixels) {
  // One bit for each lane of the quad: the two in the middle are killed.
  constexpr uint32_t kKilled = 0b0110;
  const Stream stream = {.count = 100, .format = 36};
  // Each pixel owns two words. The first gets r0.x before the kill, the second the horizontal
  // gradient of r0.x after it.
  AssembledShader shader(
      ShaderType::kPixel,
      {Alloc(AllocKind::kMemExport),
       ExecEnd({Alu(Vector(V::kMad, ExportAddress(), R(0, "y"), C(kStep), C(kStream))),
                Move(ExportData(0), R(0)), Alu(Scalar(S::kKillNotEqual, R(1, "x"), R(0, "z"))),
                TextureFetch(FetchOpcode::kGetGradients, R(1, "xy__"), R(0, "xy"), 0),
                Move(ExportData(1), R(1))})});
  for (const bool bindless : {false, true}) {
    PixelShaderRunner runner(shader, {.interpolator_mask = 1},
                             {.bindless = bindless, .edram_rov = false});
    runner.floats[kStep] = {0, 2};
    runner.floats[kStream] = stream.ToConstant();
    runner.system.br_flags = kSharedMemoryIsUav;
    runner.host().views[0].words.assign(8, 0);
    for (uint32_t lane = 0; lane < 4; ++lane) {
      const Value input = {static_cast<float>(10 + lane), static_cast<float>(lane),
                           kKilled >> lane & 1 ? 1.0f : 0.0f};
      for (uint32_t i = 0; i < 3; ++i) {
        runner.host().Input(dxbc::OperandType::kInput, 0, i, lane) =
            std::bit_cast<uint32_t>(input[i]);
      }
    }
    // All four lanes start, and the mask that comes back holds those that were killed.
    EXPECT_EQ(runner.Run(0b1111), kKilled);
    std::vector<float> words;
    for (const uint32_t word : runner.host().views[0].words) {
      words.push_back(std::bit_cast<float>(word));
    }
    // The pairs are 10 + lane and the gradient. Lane 0 gets 11 - 10 = 1 although lane 1 is killed,
    // so killed lanes go on computing; their own second words keep the initial 0.
    EXPECT_THAT(words, testing::ElementsAre(10, 1, 11, 0, 12, 0, 13, 1));
  }
}

}  // namespace
}  // namespace orvane::graphics
