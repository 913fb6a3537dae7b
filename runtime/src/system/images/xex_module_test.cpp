/*
 * Loads XEX files built in memory and checks both the guest memory and what the module reports
 * about them. Loading has two steps: Load unpacks and places the image, LoadContinue then reads
 * sections, code ranges and imports. The tests for damaged files tell which of the two has to
 * refuse. All modules of a test share the fixture's guest memory, so one must be unloaded or
 * destroyed before another can take its place.
 */
#include <image_builder/xex_file.h>
#include <orvane/core/endian.h>
#include <orvane/system/xex_module.h>

#include <functional>

#include "system/testing/image_fixture.h"

namespace orvane::runtime {
namespace {

using image_builder::BuildXex;
using image_builder::Bytes;
using image_builder::Compression;
using image_builder::Image;
using image_builder::LayOut;
using image_builder::MemoryImage;
using image_builder::XexFile;

// Adds a comparison of guest memory with an expected image to the shared fixture.
class XexModuleTest : public ImageFixture {
 protected:
  // Compares as many guest bytes as the image has, so bytes past its end are not looked at.
  bool IsInMemory(const Bytes& image, uint32_t address) {
    return std::ranges::equal(GuestBytes(address, image.size()), image);
  }
};

// The module lives inside the innermost loop: its destruction has to free the place, or the next
// round's Load at the same base would fail.
TEST_F(XexModuleTest, EveryStorageFormGivesTheSameImage) {
  for (uint32_t base : {kLargePageBase, kSmallPageBase}) {
    const Image image = SampleImage(base);
    for (int version : {1, 2}) {
      // Two bases, two format versions and three compressions make twelve files, and the expected
      // bytes do not depend on how they are stored.
      for (auto compression : {Compression::kNone, Compression::kBasic, Compression::kLzx}) {
        SCOPED_TRACE(testing::Message() << std::hex << base << " version " << version
                                        << " compression " << static_cast<int>(compression));
        const XexFile file = BuildXex(
            image, {.compression = compression, .block_size = 0x100, .format_version = version});
        XexModule module(&dispatcher_);
        ASSERT_TRUE(module.Load("sample", "game:\\sample.xex", file.bytes));
        // file.image is the unpacked image, so this one comparison serves compressed and plain
        // files alike.
        EXPECT_TRUE(IsInMemory(file.image, base));
        EXPECT_EQ(module.base_address(), base);
        EXPECT_EQ(module.image_size(), file.image.size());
        EXPECT_EQ(module.entry_point(), image.entry_point);
        EXPECT_TRUE(module.is_executable());
        EXPECT_FALSE(module.ContainsAddress(image.entry_point)) << "known only after the next step";
        EXPECT_TRUE(module.LoadContinue());
        EXPECT_TRUE(module.ContainsAddress(image.entry_point));
      }
    }
  }
}

// Uses the base with 64 KB pages, where the end of a section and the end of its last page lie far
// apart.
TEST_F(XexModuleTest, TellsSectionsAndCode) {
  const Image image = SampleImage(kLargePageBase);
  XexModule module(&dispatcher_);
  ASSERT_TRUE(module.Load("sample", "sample.xex", BuildXex(image).bytes));
  ASSERT_TRUE(module.LoadContinue());

  ASSERT_EQ(module.sections().size(), 4u) << "the exports have their own";
  const Section* text = module.FindSectionByName(".text");
  ASSERT_TRUE(text);
  EXPECT_EQ(text->address, 0x82010000u);
  EXPECT_EQ(text->size, 0x10008u);
  // The host pointer must lead to the guest's own memory, not to a copy of the section.
  EXPECT_EQ(text->host, memory_->TranslateVirtual(0x82010000));
  EXPECT_TRUE(text->is_executable);
  EXPECT_FALSE(text->is_writable);
  // The last byte of .text: 0x82010000 + 0x10008 - 1.
  EXPECT_EQ(module.FindSectionByAddress(0x82020007), text);
  EXPECT_FALSE(module.FindSectionByAddress(0x82020008)) << "one past its end";
  EXPECT_TRUE(module.FindSectionByName(".data")->is_writable);
  // A prefix of a section's name must not match.
  EXPECT_FALSE(module.FindSectionByName(".tex"));
  EXPECT_EQ(module.FindPeSection(".text")->address, 0x82010000u);

  EXPECT_TRUE(module.ContainsAddress(0x82010000));
  // 0x10008 bytes take two pages of 0x10000, so code reaches up to 0x82030000, well past the
  // section's own end at 0x82020008.
  EXPECT_TRUE(module.ContainsAddress(0x8202FFFC)) << "whole pages";
  EXPECT_FALSE(module.ContainsAddress(0x82030000));
  EXPECT_EQ(module.exception_directory_address(), 0x82000600u);
  EXPECT_EQ(module.exception_directory_size(), 16u);
  EXPECT_TRUE(std::ranges::equal(module.alternate_title_ids(), image.alternate_title_ids));

  // One address in each of five successive pages. The one at 0x82020000 is the second page of
  // .text, which is readable but not writable, and the two after it can be written.
  const struct {
    int line;
    uint32_t address;
    memory::MemoryProtect protect;
  } pages[] = {{__LINE__, 0x82000000, memory::MemoryProtect::kRead},
               {__LINE__, 0x82020000, memory::MemoryProtect::kRead},
               {__LINE__, 0x82030000, memory::MemoryProtect::kReadWrite},
               {__LINE__, 0x82040000, memory::MemoryProtect::kReadWrite},
               {__LINE__, 0x82050000, memory::MemoryProtect::kRead}};
  for (const auto& page : pages) {
    memory::MemoryProtect protect;
    EXPECT_TRUE(memory_->HeapForAddress(page.address)->QueryProtect(page.address, &protect));
    EXPECT_EQ(protect, page.protect) << "line " << page.line;
  }
}

// Covers the three outcomes for an import record: a variable with an address, a variable without
// one, and a function.
TEST_F(XexModuleTest, BindsVariablesAndRecordsThunks) {
  Export variable{0x0AD, ExportType::kVariable, "KeTimeStampBundle", Export::kImplemented,
                  0x30001000};
  Export without_address{0x123, ExportType::kVariable, "NotThere", 0, 0};
  Export function{0x321, ExportType::kFunction, "SomeCall", 0, 0};
  // The index holds pointers to the rows above, so these must outlive the module's use of the
  // resolver. Slots that stay empty stand for unknown ordinals.
  ExportIndex index(kExportIndexSize);
  for (Export* row : {&variable, &without_address, &function}) index[row->ordinal] = row;
  resolver_.RegisterTable("xboxkrnl.exe", &index);

  XexModule module(&dispatcher_);
  ASSERT_TRUE(module.Load("sample", "sample.xex", BuildXex(SampleImage(kSmallPageBase)).bytes));
  ASSERT_TRUE(module.LoadContinue());
  // Reads one big-endian word of the loaded image, by its offset from the base.
  const auto word = [&](uint32_t offset) {
    return LoadBigEndian<uint32_t>(GuestBytes(kSmallPageBase + offset, 4).data());
  };
  // LoadContinue has replaced the import record with the variable's address.
  EXPECT_EQ(word(0x500), 0x30001000u);
  // The marker carries the ordinal in its upper half: 0xD000BEEF + (0x123 << 16) = 0xD123BEEF.
  EXPECT_EQ(word(0x504), 0xD123BEEFu) << "a variable that nobody provides";
  EXPECT_EQ(word(0x508), 0x00000321u) << "a function's record stays";

  ASSERT_EQ(module.import_libraries().size(), 2u);
  const XexModule::ImportLibrary& kernel = module.import_libraries()[0];
  EXPECT_EQ(kernel.name, "xboxkrnl");
  // Two variables and one function. The function has a record and a thunk, and both are joined in
  // a single entry.
  ASSERT_EQ(kernel.entries.size(), 3u);
  EXPECT_EQ(kernel.entries[2].ordinal, 0x321u);
  EXPECT_EQ(kernel.entries[2].variable_address, kSmallPageBase + 0x508);
  EXPECT_EQ(kernel.entries[2].thunk_address, kSmallPageBase + 0x1100);
  // Symbols of thunks are named by library and ordinal, joined with @.
  const Symbol* thunk = module.FindSymbolByName("xam@7");
  ASSERT_TRUE(thunk);
  EXPECT_EQ(thunk->address, kSmallPageBase + 0x1110);
  // The last byte of the thunk: it covers 16 bytes, from 0x1110 to 0x111F.
  EXPECT_EQ(module.FindSymbolByAddress(kSmallPageBase + 0x111F), thunk);
}

// Exports can be looked up right after Load; LoadContinue is not needed for them.
TEST_F(XexModuleTest, FindsExportsInBothTables) {
  XexFile file = BuildXex(SampleImage());
  {
    // Its own scope, so that this module frees the place before the second one loads at the same
    // base.
    XexModule module(&dispatcher_);
    ASSERT_TRUE(module.Load("sample", "sample.xex", file.bytes));
    EXPECT_EQ(module.GetProcAddress(3), kSmallPageBase + 0x1000);
    EXPECT_EQ(module.GetProcAddress(5), kSmallPageBase + 0x1004);
    // The table starts at ordinal 3, so 2 - 3 wraps to 0xFFFF in 16 bits, and the check against
    // the count refuses it.
    EXPECT_EQ(module.GetProcAddress(2), 0u) << "before the first";
    // Ordinal 4 is within the table, but its entry is zero, which means no export.
    EXPECT_EQ(module.GetProcAddress(4), 0u) << "none between them";
    EXPECT_EQ(module.GetProcAddress(6), 0u) << "past the last";
    EXPECT_EQ(module.GetProcAddressByName("Return"), kSmallPageBase + 0x1004);
    // The whole name has to match, not only its start.
    EXPECT_EQ(module.GetProcAddressByName("Retur"), 0u);
  }
  // With a zero address here, GetProcAddress turns to the PE export directory, which takes the
  // ordinal as a plain index with no first ordinal taken off.
  file.PutBig<uint32_t>(file.security_info() + 352, 0);  // no table by ordinal
  XexModule module(&dispatcher_);
  ASSERT_TRUE(module.Load("sample", "sample.xex", file.bytes));
  EXPECT_EQ(module.GetProcAddress(1), kSmallPageBase + 0x1004) << "an index into the functions";
  EXPECT_EQ(module.GetProcAddress(2), 0u);
}

// A refused Load must leave the image that is already there untouched, and so must the Unload that
// follows it.
TEST_F(XexModuleTest, KeepsWhatOthersHold) {
  const XexFile file = BuildXex(SampleImage(kLargePageBase));
  XexModule first(&dispatcher_);
  ASSERT_TRUE(first.Load("first", "first.xex", file.bytes));
  // Both bases are refused while the first module holds only the large-page one, so a place taken
  // at one base counts for the other too.
  for (uint32_t base : {kLargePageBase, kSmallPageBase}) {
    XexModule second(&dispatcher_);
    EXPECT_FALSE(second.Load("second", "second.xex", BuildXex(SampleImage(base)).bytes));
    // This module never got its place, so unloading must not free or clear what the first one
    // holds.
    second.Unload();
    EXPECT_TRUE(IsInMemory(file.image, kLargePageBase));
  }
  first.Unload();
  XexModule second(&dispatcher_);
  EXPECT_TRUE(second.Load("second", "second.xex", file.bytes)) << "the place is free again";
}

// The room for an image ends at the function table, and one step of 0x1000 past it must be refused
// at either base.
TEST_F(XexModuleTest, RefusesImagesThatReachTheFunctionTable) {
  for (uint32_t base : {kLargePageBase, kSmallPageBase}) {
    Image image = SampleImage(base);
    // Without exports the last section ends the image, so its size alone decides how far the image
    // reaches.
    image.exports.clear();
    image.sections.back().size = kRoomForImage + 0x1000;
    XexModule module(&dispatcher_);
    EXPECT_FALSE(module.Load("sample", "sample.xex", BuildXex(image).bytes)) << std::hex << base;
  }
}

// One thing wrong at a time.
TEST_F(XexModuleTest, RefusesDamagedFiles) {
  using Damage = std::function<void(XexFile&)>;
  // Makes a damage that overwrites one big-endian word in the datum of an optional header. The
  // lambda captures by value because it runs after this call has returned.
  const auto put = [](uint32_t key, uint32_t offset, uint32_t value) -> Damage {
    return [=](XexFile& file) { file.PutBig<uint32_t>(file.DatumOf(key) + offset, value); };
  };
  // The same for a word in the security info, counted from its start.
  const auto put_security = [](uint32_t offset, uint32_t value) -> Damage {
    return [=](XexFile& file) { file.PutBig<uint32_t>(file.security_info() + offset, value); };
  };
  using namespace image_builder;
  // A case with `loads` false must fail in Load; one with true must pass it and fail in
  // LoadContinue. The line number names the failing row in the output.
  const struct {
    int line;
    Compression compression;
    bool loads;  // and fails in the second step
    Damage damage;
  } cases[] = {
      {__LINE__, Compression::kNone, false, [](XexFile& f) { f.bytes[3] = '3'; }},
      {__LINE__, Compression::kNone, false, [](XexFile& f) { f.PutBig<uint32_t>(8, 0x7FFFFFFF); }},
      {__LINE__, Compression::kNone, false, [](XexFile& f) { f.PutBig<uint32_t>(16, 0xFFFFFFF0); }},
      {__LINE__, Compression::kNone, false, put(kImageBase, 0, 0)},
      {__LINE__, Compression::kNone, false, put(kImageBase, 0, 0x30000000)},
      {__LINE__, Compression::kNone, false, put(kImageBase, 0, 0xA0000000)},
      {__LINE__, Compression::kNone, false, put(kImageBase, 0, 0x92000800)},
      {__LINE__, Compression::kNone, false, put(kImageBase, 0, 0x9FFFF000)},
      {__LINE__, Compression::kNone, false, put_security(384, 0x10000000)},        // page runs
      {__LINE__, Compression::kNone, false, put_security(388, 0xFFFFFFF3)},        // their pages
      {__LINE__, Compression::kNone, false, put(kFileFormatInfo, 4, 0x00010000)},  // encrypted
      {__LINE__, Compression::kNone, false, put(kFileFormatInfo, 4, 0x00000003)},  // unknown form
      {__LINE__, Compression::kBasic, false, put(kFileFormatInfo, 8, 0x10000000)},
      {__LINE__, Compression::kBasic, false, put(kFileFormatInfo, 12, 0xFFFFFFFF)},
      {__LINE__, Compression::kLzx, false, put(kFileFormatInfo, 8, 0x4000)},  // window sizes
      {__LINE__, Compression::kLzx, false, put(kFileFormatInfo, 8, 0x18000)},
      {__LINE__, Compression::kLzx, false, put(kFileFormatInfo, 12, 23)},  // block sizes
      {__LINE__, Compression::kLzx, false, put(kFileFormatInfo, 12, 0x7FFFFFFF)},
      {__LINE__, Compression::kLzx, false, put(kFileFormatInfo, 16, 0)},  // a digest
      {__LINE__, Compression::kLzx, false,
       [](XexFile& f) {  // a chunk past its block
         // The first block opens with 24 bytes about the next block, a 4-byte size and a 20-byte
         // digest. The first chunk's length follows, and 0xFFFF is far more than a block of 0x100
         // can hold.
         f.PutBig<uint16_t>(f.header_size() + 24, 0xFFFF);
         // Without new digests the block would be refused for its hash, and the chunk's length
         // would never be tested.
         f.RenewDigests();
       }},
      {__LINE__, Compression::kLzx, false, [](XexFile& f) { f.bytes.pop_back(); }},
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 0, 0x7FFFFFFF)},
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 4, 0xFFFFFFF0)},
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 8, 33)},        // names
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 72, 0x20004)},  // name index
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 72, 0xFFFF)},   // imports
      // Import records outside the image: in the function table, at its last byte.
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 76, 0x82060000)},
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 76, 0x92060000)},
      {__LINE__, Compression::kNone, true, put(kImportLibraries, 76, 0x92005FFD)},
  };
  for (const auto& c : cases) {
    // A small block size spreads compressed data over small blocks; each case starts from a fresh,
    // intact file.
    XexFile file = BuildXex(SampleImage(), {.compression = c.compression, .block_size = 0x100});
    c.damage(file);
    XexModule module(&dispatcher_);
    EXPECT_EQ(module.Load("sample", "sample.xex", file.bytes), c.loads) << "line " << c.line;
    // Holds for both kinds of case: the second step also has to fail after a Load that was
    // refused.
    EXPECT_FALSE(module.LoadContinue()) << "line " << c.line;
    EXPECT_FALSE(module.LoadContinue()) << "line " << c.line << ": a second call tells the same";
  }
}

// Damages single bytes of the PE headers inside the image, while the XEX around them stays well
// formed.
TEST_F(XexModuleTest, RefusesImagesWithDamagedPeHeaders) {
  // The PE layout gives the offsets. The NT header offset is stored at 60 in little-endian order,
  // so a 1 in byte 62 turns 0x80 into 0x10080. The section count is at 0x86, so 0xFF in byte 0x87
  // makes it at least 0xFF00. Load notices only the damage in the first bytes.
  const struct {
    int line;
    bool loads;
    size_t offset;  // in the image
    uint8_t value;
  } cases[] = {
      {__LINE__, false, 0, 'X'},    {__LINE__, false, 2, 0},
      {__LINE__, true, 62, 1},                                     // NT headers past the image
      {__LINE__, true, 0x80, 'Q'},  {__LINE__, true, 0x84, 0x4C},  // another processor
      {__LINE__, true, 0x87, 0xFF},                                // sections past the image
      {__LINE__, true, 0x94, 0xE1}, {__LINE__, true, 0x97, 0},
      {__LINE__, true, 0x98, 0x0C}, {__LINE__, true, 0x98 + 68, 3},
  };
  for (const auto& c : cases) {
    const Image image = SampleImage();
    MemoryImage laid_out = LayOut(image);
    // Changed before the file is built, so that BuildXex packs the damaged byte like any other
    // content.
    laid_out.bytes[c.offset] = c.value;
    XexModule module(&dispatcher_);
    EXPECT_EQ(module.Load("sample", "sample.xex", BuildXex(image, laid_out).bytes), c.loads)
        << "line " << c.line;
    EXPECT_FALSE(module.LoadContinue()) << "line " << c.line;
  }
}

}  // namespace
}  // namespace orvane::runtime
