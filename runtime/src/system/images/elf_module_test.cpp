#include <image_builder/elf_file.h>
#include <orvane/system/elf_module.h>

#include "system/testing/image_fixture.h"

namespace orvane::runtime {
namespace {

using image_builder::BuildElf;
using image_builder::Bytes;
using image_builder::ElfSegment;

class ElfModuleTest : public ImageFixture {};

TEST_F(ElfModuleTest, PlacesItsSegments) {
  // The second shares a page with the first, the dynamic one lies in it and notes do not count.
  const std::vector<ElfSegment> segments = {
      {.address = 0x82000000, .data = {1, 2, 3, 4}, .memory_size = 0x1000},
      {.address = 0x82001000, .data = {5, 6, 7, 8}, .memory_size = 0x40000, .alignment = 0},
      {.address = 0x82001002, .data = {7, 8}, .type = 2},
      {.address = 0x10000000, .data = {9}, .type = 4}};
  ElfModule module(&dispatcher_);
  ASSERT_TRUE(module.Load("homebrew", "homebrew.elf", BuildElf(0x82000004, segments)));
  EXPECT_EQ(module.entry_point(), 0x82000004u);
  EXPECT_EQ(module.base_address(), 0x82000000u);
  EXPECT_EQ(module.image_size(), 0x41000u);
  EXPECT_TRUE(module.is_executable());
  EXPECT_TRUE(std::ranges::equal(GuestBytes(0x82000000, 5), Bytes{1, 2, 3, 4, 0}));
  EXPECT_TRUE(std::ranges::equal(GuestBytes(0x82001000, 5), Bytes{5, 6, 7, 8, 0}));
  EXPECT_EQ(GuestBytes(0x82040FFF, 1)[0], 0);
}

TEST_F(ElfModuleTest, RefusesWhatItCannotLoad) {
  const ElfSegment good{.address = 0x82000000, .data = {1, 2, 3, 4}, .memory_size = 0x1000};
  const auto at = [&](uint32_t address) {
    ElfSegment segment = good;
    segment.address = address;
    return BuildElf(0x82000000, {good, segment});
  };
  const auto changed = [&](uint32_t offset, uint8_t value) {
    Bytes file = BuildElf(0x82000000, {good});
    file.at(offset) = value;
    return file;
  };
  constexpr uint32_t kProgramHeader = 52;
  const struct {
    int line;
    Bytes file;
  } cases[] = {
      {__LINE__, {}},
      {__LINE__, changed(0, 0)},
      {__LINE__, changed(17, 1)},   // an object file
      {__LINE__, changed(19, 21)},  // 64 bits
      {__LINE__, changed(31, 0)},   // no program headers
      {__LINE__, BuildElf(0, {good})},
      {__LINE__, changed(44, 1)},  // more program headers than there are
      {__LINE__, at(0x7FFF0000)},
      {__LINE__, at(0xA0000000)},
      {__LINE__, at(0x8FFFFFF0)},  // over the end of its heap
      {__LINE__, at(kLargePageBase + kRoomForImage)},
      {__LINE__, at(kSmallPageBase + kRoomForImage)},
      {__LINE__, changed(kProgramHeader + 4, 0xFF)},   // data outside the file
      {__LINE__, changed(kProgramHeader + 22, 0)},     // memory smaller than the data
      {__LINE__, changed(kProgramHeader + 28, 0xFF)},  // an alignment that leaves the heap
  };
  for (const auto& c : cases) {
    ElfModule module(&dispatcher_);
    EXPECT_FALSE(module.Load("homebrew", "homebrew.elf", c.file)) << "line " << c.line;
    EXPECT_TRUE(IsUntouched()) << "line " << c.line;
  }
}

}  // namespace
}  // namespace orvane::runtime
