/*
 * Checks the stream writer and its arena by comparing the words and bytes they produce with values
 * worked out independently, without running a GPU. The tests share one fixture arena, into which
 * streams, indices and texels go, and read the results back as big-endian words or plain bytes.
 * They cover packet headers, byte order and texture tiling. The last one writes the same scene at
 * two bases and checks that the arena's list of address offsets is enough to turn one into the
 * other.
 */
#include "graphics/testing/command_stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/graphics/util/texture_util.h>

#include <numeric>

namespace orvane::graphics::cmd {
namespace {

using ::testing::ElementsAre;
using xenos::Endian;
using xenos::TextureFormat;

class CommandStreamTest : public ::testing::Test {
 protected:
  static constexpr uint32_t kBase = 0x100000;

  // Must be declared before arena_, which keeps a span over it, and must not be resized
  // afterwards.
  std::vector<uint8_t> bytes_ = std::vector<uint8_t>(4 << 20);
  Arena arena_{kBase, bytes_};
};

TEST_F(CommandStreamTest, WritesTheWordsThatTheConsoleDoes) {
  const auto stream = [&] { return Stream(arena_); };
  // Copied, because words() refers into a temporary stream that is gone after this statement.
  const Words swap = stream().Swap({.width = 1280, .height = 720, .address = 0x5000}).words();
  ASSERT_EQ(swap.size(), 12u);
  // A count field holds one less than the number of values: 5 here means six fetch constant words
  // from register 0x4800 on. With the header that makes seven, so the swap packet starts at word
  // 7.
  EXPECT_EQ(swap[0], 0x00054800u);
  EXPECT_THAT(Words(swap.begin() + 7, swap.end()),
              ElementsAre(0xC0036400, 0x53574150, 0x5000, 1280, 720));
  // Bit 15 of the header keeps both values going to the same register instead of to successive
  // ones.
  EXPECT_THAT(stream().FeedRegister(0x123, {1, 2}).words(), ElementsAre(0x00018123, 1, 2));
  EXPECT_THAT(stream().Filler().words(), ElementsAre(0x80000000));
  // The second index sits 11 bits up: 2 << 11 | 1 gives 0x1001.
  EXPECT_THAT(stream().SetRegisterPair(1, 5, 2, 6).words(), ElementsAre(0x40001001, 5, 6));
  // Only the call has the low predicate bit, so predication ends after one packet. The interrupt
  // has one payload word, but its count field of 2 claims three.
  EXPECT_THAT(stream().Predicated().Call(Buffer{0x40, 3}).Interrupt(1).FalseCount(3).words(),
              ElementsAre(0xC0013F01, 0x40, 3, 0xC0025400, 1));
  EXPECT_THROW(stream().Set(Surface{.pitch = 0x4000}), std::logic_error);
}

TEST_F(CommandStreamTest, DataLiesInEachByteOrder) {
  // The expected values are the stored bytes read in big-endian order. On a little-endian host,
  // 0x11223344 unswapped lies as 44 33 22 11; swapping within halves gives 33 44 11 22.
  const std::pair<Endian, uint32_t> kCases[] = {{Endian::kNone, 0x44332211},
                                                {Endian::kSwapBytesIn16, 0x33441122},
                                                {Endian::kSwapBytesIn32, 0x11223344},
                                                {Endian::kSwapHalvesIn32, 0x22114433}};
  for (const auto& [endian, stored] : kCases) {
    EXPECT_EQ(arena_.Word(arena_.PutIndices32({0x11223344}, endian).address), stored);
  }
  EXPECT_EQ(arena_.Word(arena_.PutIndices16({0x1122, 0x3344}).address), 0x11223344u);
}

// Two writings of the tiling, which share nothing.
TEST_F(CommandStreamTest, TexelsLieWhereTheGpuLooksForThem) {
  // Indexed by the log2 of the texel size, so the order matters: 1, 2, 4, 8 and 16 bytes.
  const TextureFormat kFormats[] = {TextureFormat::k_8, TextureFormat::k_16, TextureFormat::k_32,
                                    TextureFormat::k_32_32, TextureFormat::k_32_32_32_32};
  for (uint32_t size_log2 = 0; size_log2 < 5; ++size_log2) {
    for (const uint32_t depth : {1u, 6u}) {
      std::vector<uint8_t> texels((70 * 40 * depth) << size_log2);
      // 251 is prime, so the pattern does not repeat at power-of-two distances, where misplaced
      // tiles would otherwise compare equal.
      for (size_t i = 0; i < texels.size(); ++i) texels[i] = static_cast<uint8_t>(i % 251);
      const Texture texture =
          arena_.PutTexture({.width = 70,
                             .height = 40,
                             .format = kFormats[size_log2],
                             .endian = Endian::kNone,
                             .dimension = depth > 1 ? TextureDimension::k3D : TextureDimension::k2D,
                             .depth = depth},
                            texels);
      for (int32_t i = 0; i < static_cast<int32_t>(70 * 40 * depth); ++i) {
        const int32_t x = i % 70, y = i / 70 % 40, z = i / (70 * 40);
        // The pitch of 96 is the width of 70 rounded up to a multiple of 32.
        const uint32_t offset = depth > 1
                                    ? texture_util::GetTiledOffset3D(x, y, z, 96, 40, size_log2)
                                    : texture_util::GetTiledOffset2D(x, y, 96, size_log2);
        // Compares only a texel's first byte; the read back below covers the rest.
        ASSERT_EQ(arena_.Bytes(texture.address + offset, 1)[0], texels[i << size_log2])
            << size_log2 << ": " << x << ' ' << y << ' ' << z;
      }
      EXPECT_EQ(arena_.ReadTexels<uint8_t>(texture), texels);
    }
  }
}

TEST_F(CommandStreamTest, MovingTheListedAddressesEqualsWritingForAnotherBase) {
  const auto write = [](Arena& arena) {
    const Texture frame = arena.Allocate({.width = 64, .height = 64});
    const Place word = InMemory(arena.Allocate(32));
    const Buffer shader = {arena.PutWords(PlainPixelShader()), 6};
    Stream scene(arena);
    scene.Set(Target{})
        .Clear(0)
        .LoadShaders(PlainVertexShader(), TexturePixelShader())
        .Set(frame, 1);
    scene.DrawIndexed({{}, {}, {}}, {0, 1, 2}).Resolve(frame).Swap(frame);
    Stream(arena)
        .Call(scene)
        .LoadShader(ShaderType::kPixel, shader)
        .LoadConstants(Bank::kLoop, 0, shader)
        .Wait({word})
        .WriteIf({InRegister(1)}, word, 1)
        .WriteIf({word}, InRegister(1), 1)
        .WriteMemory(word, {1})
        .StoreRegister(1, word)
        .Fence(frame.address, 1)
        .EventExtent(0, frame.address)
        .CountSamples(frame.address)
        .Store();
  };
  // A multiple of the page size, so adding it leaves the low 12 bits alone: 0x100022, an address
  // with its byte order in the low bits, becomes 0x1334022.
  constexpr uint32_t kDistance = 0x1234000;
  std::vector<uint8_t> other_bytes(bytes_.size());
  Arena other(kBase + kDistance, other_bytes);
  write(arena_);
  write(other);
  // An address missing from the list would stay kDistance too low, and one listed twice would end
  // up too high; either makes the comparison fail.
  for (const uint32_t offset : arena_.address_offsets()) arena_.Word(kBase + offset) += kDistance;
  EXPECT_TRUE(bytes_ == other_bytes);
}

}  // namespace
}  // namespace orvane::graphics::cmd
