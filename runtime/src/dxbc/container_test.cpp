/*
 * Compares the writers' output word by word with layouts worked out by hand. The signature and
 * resource definition tests start from a vector that already holds a word, which shows that
 * offsets are relative to the block and that earlier content survives.
 */
#include <orvane/dxbc/checksum.h>
#include <orvane/dxbc/container.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>

namespace orvane::graphics::dxbc {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using Words = std::vector<uint32_t>;

TEST(Container, HeaderAndChunks) {
  Words words = {1, 2, 3};  // What was there before goes.
  ContainerWriter container(words, 2);
  container.BeginChunk(kChunkCode);
  words.insert(words.end(), {7, 8});
  container.EndChunk();
  const uint32_t features[] = {9};
  container.Chunk(kChunkFeatures, features);
  container.Finish();

  EXPECT_THAT(std::span(words).first(1), ElementsAre(0x43425844));
  // The header and two table entries take 10 words, so the first chunk starts at byte 40. It has
  // two words of its own and two of content, which puts the second at 56, and that one's three
  // words bring the total to 17.
  EXPECT_THAT(std::span(words).subspan(5),
              ElementsAre(1, 17 * 4, 2, 40, 56, kChunkCode, 8, 7, 8, kChunkFeatures, 4, 9));
  std::array<uint32_t, 4> checksum;
  // Finish computed the checksum while words 1 to 4 were still zero; here they are filled in.
  // Equal results mean that the checksum does not depend on its own words.
  ComputeContainerChecksum(words.data(), 17 * 4, reinterpret_cast<uint8_t*>(checksum.data()));
  EXPECT_THAT(std::span(words).subspan(1, 4), ElementsAreArray(checksum));
}

TEST(Container, Signature) {
  // The first and third elements share a name with another one between them, so the search for a
  // known name has to go past its direct neighbour. Both must end up with offset 80.
  const SignatureElement elements[] = {
      {.name = "SV_ClipDistance", .system_value = SystemValue::kClipDistance, .register_index = 4},
      {.name = "BRPSIZE", .register_index = 5, .mask = 0b0001, .second_mask = 0b1110},
      {.name = "SV_ClipDistance",
       .semantic_index = 1,
       .system_value = SystemValue::kClipDistance,
       .register_index = 6,
       .mask = 0b0011,
       .second_mask = 0b1100},
  };
  Words words = {0xDEAD};  // Offsets count from the start of the signature.
  WriteSignature(words, elements);
  EXPECT_THAT(std::span(words).subspan(1),
              ElementsAre(3, 8,                                            //
                          80, 0, 2, 3, 4, 0x000F,                          //
                          96, 0, 0, 3, 5, 0x0E01,                          //
                          80, 1, 2, 3, 6, 0x0C03,                          //
                          0x435F5653, 0x4470696C, 0x61747369, 0x0065636E,  // "SV_ClipDistance"
                          0x53505242, 0x00455A49));                        // "BRPSIZE"

  // Without elements, the two header words are still written.
  words.clear();
  WriteSignature(words, {});
  EXPECT_THAT(words, ElementsAre(0, 8));

  // With streams an element takes seven words, led by a zero, so the name moves to (2 + 7) * 4 =
  // 36.
  words.clear();
  WriteSignature(words, std::span(elements).subspan(1, 1), true);
  EXPECT_THAT(words, ElementsAre(1, 8, 0, 36, 0, 0, 3, 5, 0x0E01, 0x53505242, 0x00455A49));
}

TEST(Container, ResourceDefinitions) {
  Words words = {0xDEAD};
  ResourceDefinitionWriter writer(words, ProgramType::kCompute, 0x2500);
  // The two types differ in their element count alone, so they get separate entries but share the
  // text "dword" at offset 68.
  const TypeDescription types[] = {
      {"dword", VariableClass::kScalar, VariableType::kUInt, 1, 0},
      {"dword", VariableClass::kScalar, VariableType::kUInt, 1, 2},
  };
  writer.Types(types);
  const VariableDescription variables[] = {{"abc", 0, 4, true, 0}, {"d", 16, 20, false, 1}};
  writer.Variables(variables);
  // The buffer and the binding below reuse the variable's name "abc", so neither adds any text.
  const ConstantBufferDescription buffers[] = {{"abc", 2, 0, 48}};
  writer.ConstantBuffers(buffers);
  const BindingDescription bindings[] = {{.name = "abc", .flags = kBindingUserPacked}};
  writer.Bindings(bindings);

  // The 60-byte header, then "Brindle" and "dword", which take 8 bytes each with terminator and
  // padding.
  constexpr uint32_t kTypes = 60 + 8 + 8;
  // Two types of 36 bytes, then "abc" and "d" at 4 bytes each.
  constexpr uint32_t kVariables = kTypes + 72 + 4 + 4;
  constexpr uint32_t kBuffers = kVariables + 80;  // Its name is known already.
  constexpr uint32_t kAbc = kTypes + 72;
  EXPECT_THAT(std::span(words).subspan(1),
              ElementsAre(1, kBuffers, 1, kBuffers + 24, 0x43530501, 0x2500, 60, 0x25441313, 60, 24,
                          40, 40, 36, 12, 0,                                       //
                          0x6E697242, 0x00656C64,                                  // "Brindle"
                          0x726F7764, 0xABAB0064,                                  // "dword"
                          0x00130000, 0x00010001, 0, 0, 0, 0, 0, 0, 68,            //
                          0x00130000, 0x00010001, 2, 0, 0, 0, 0, 0, 68,            //
                          0x00636261, 0xABAB0064,                                  // "abc", "d"
                          kAbc, 0, 4, 2, kTypes, 0, 0xFFFFFFFF, 0, 0xFFFFFFFF, 0,  //
                          kAbc + 4, 16, 20, 0, kTypes + 36, 0, 0xFFFFFFFF, 0, 0xFFFFFFFF, 0,  //
                          kAbc, 2, kVariables, 48, 0, 0,                                      //
                          kAbc, 0, 0, 0, 0, 0, 1, 1, 0, 0));
}

}  // namespace
}  // namespace orvane::graphics::dxbc
