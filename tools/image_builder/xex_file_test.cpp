#include <gtest/gtest.h>
#include <image_builder/xex_file.h>
#include <orvane/core/byte_reader.h>

namespace orvane::image_builder {
namespace {

Image SmallImage() {
  return {.entry_point = 0x82010000,
          .sections = {{".rdata", 0x82000400, SectionKind::kReadOnly, {'h', 'i'}},
                       {".text", 0x82010000, SectionKind::kCode, {0x38, 0x60, 0x00, 0x05}},
                       {".data", 0x82020000, SectionKind::kData, {1, 2, 3}, 0x18000}},
          .imports = {{"xboxkrnl.exe", {{.ordinal = 0x0AD, .variable = 0x82000800}}},
                      {"xam.xex", {{.ordinal = 0x123, .thunk = 0x82010100}}}}};
}

TEST(LayOut, PutsSectionsAndImportsWhereTheySay) {
  const MemoryImage memory = LayOut(SmallImage());
  const ByteReader image(memory.bytes);
  ASSERT_EQ(image.size(), 0x40000u) << "whole pages of 64 KiB";
  EXPECT_EQ(image.Big<uint32_t>(0), 0x4D5A9000u);
  EXPECT_EQ(image.Text(0x400), "hi");
  EXPECT_EQ(image.Big<uint32_t>(0x10000), 0x38600005u);
  EXPECT_EQ(image.Big<uint32_t>(0x800), 0x000000ADu);
  EXPECT_EQ(image.Big<uint32_t>(0x10100), 0x01000123u);
  using enum SectionKind;
  EXPECT_EQ(memory.pages, (std::vector{kReadOnly, kCode, kData, kData}));
}

TEST(LayOut, RefusesWhatLiesOutside) {
  Image image = SmallImage();
  image.sections[0].address = image.base;
  EXPECT_THROW(LayOut(image), std::invalid_argument) << "a section over the headers";
  image = SmallImage();
  image.imports[0].imports[0].variable = 0x82040000;
  EXPECT_THROW(LayOut(image), std::invalid_argument) << "an import past the image";
}

TEST(BuildXex, StoresBlocksThatGiveTheImageBack) {
  const XexFile file = BuildXex(SmallImage(), {.compression = Compression::kBasic});
  const uint32_t info = file.DatumOf(kFileFormatInfo);
  Bytes image;
  uint32_t source = file.header_size();
  for (uint32_t block = info + 8; block < info + file.BigAt(info); block += 8) {
    const auto from = file.bytes.begin() + source;
    image.insert(image.end(), from, from + file.BigAt(block));
    image.resize(image.size() + file.BigAt(block + 4));
    source += file.BigAt(block);
  }
  EXPECT_TRUE(image == file.image);
  EXPECT_EQ(source, file.bytes.size());
  EXPECT_LT(source, 0x2000u) << "zeros are only counted";
}

}  // namespace
}  // namespace orvane::image_builder
