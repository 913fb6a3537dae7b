/*
 * Builds patches between two versions of an image, applies them to a loaded base and compares the
 * result with the new version loaded from its own file. A patch goes in between Load and
 * LoadContinue of the base, and the second step must then succeed on the new header and image.
 * Other tests damage one field of a patch or leave no room to grow, and expect a certain result
 * code.
 */
#include <image_builder/xex_patch.h>
#include <orvane/system/xex_module.h>

#include <functional>

#include "system/images/xex_patch.h"
#include "system/testing/image_fixture.h"

namespace orvane::runtime {
namespace {

using image_builder::BuildPatch;
using image_builder::BuildXex;
using image_builder::Bytes;
using image_builder::Compression;
using image_builder::Image;
using image_builder::PatchOptions;
using image_builder::XexFile;

// Supplies a changed sample image and the steps for applying a patch file.
class XexPatchTest : public ImageFixture {
 protected:
  // Changes section data and also the stack size, which is no part of the section data, so the
  // patch has more than one kind of difference to carry.
  static Image NewVersion() {
    Image image = SampleImage();
    image.sections[0].data = {'n', 'e', 'w', ' ', 't', 'e', 'x', 't', 's'};
    image.sections[1].data[3] = 6;
    image.stack_size = 0x80000;
    return image;
  }

  // The patch's module is gone when this returns, so `base` has to stand on its own afterwards.
  int Apply(XexModule& base, const Bytes& patch_file) {
    XexModule patch(&dispatcher_);
    EXPECT_TRUE(patch.Load("patch", "sample.xexp", patch_file));
    return patch.ApplyPatch(&base);
  }
};

// Covers images that stay, grow, shrink, shift within themselves and lose their content.
TEST_F(XexPatchTest, MakesTheNewVersion) {
  Image bigger = NewVersion();
  bigger.sections[2].size = 0x4800;  // moves the exports up by three pages
  Image smaller = NewVersion();
  smaller.exports.clear();
  smaller.sections[2].size = 0;
  Image moved = NewVersion();
  // Puts 0x40 bytes in front, so the old data of this section moves up by as much; the move from
  // 0x1000 to 0x1040 below fits that shift.
  moved.sections[1].data.insert(moved.sections[1].data.begin(), 0x40, 0x60);
  // A section full of 0xA5 becomes an empty one. With a move size of 0 nothing old is kept, so any
  // byte that is not cleared would show up in the comparison.
  Image full = SampleImage();
  full.sections[2].size = 0x10000;
  full.sections[2].data.assign(0x10000, 0xA5);
  Image emptied = full;
  emptied.sections[2].data.clear();
  const struct {
    int line;
    Image new_version;
    PatchOptions options;
    Image old_version = SampleImage();
  } cases[] = {
      {__LINE__, SampleImage(), {}},
      {__LINE__, NewVersion(), {}},
      {__LINE__, NewVersion(), {.window_size = 0x10000}},
      {__LINE__, bigger, {}},
      {__LINE__, smaller, {}},
      {__LINE__, moved, {.move_from = 0x1000, .move_size = 0x2000, .move_to = 0x1040}},
      {__LINE__, moved, {.move_from = 0x1040, .move_size = 0x1000, .move_to = 0x1000}},
      {__LINE__, emptied, {.move_size = 0}, full},
  };
  for (const auto& c : cases) {
    // The old file's compression must not matter, as the patch works on the unpacked image in
    // guest memory.
    for (auto compression : {Compression::kNone, Compression::kLzx}) {
      const XexFile old_file = BuildXex(c.old_version, {.compression = compression});
      const XexFile new_file = BuildXex(c.new_version);
      XexModule module(&dispatcher_);
      ASSERT_TRUE(module.Load("sample", "sample.xex", old_file.bytes));
      EXPECT_EQ(Apply(module, BuildPatch(old_file, new_file, c.options).bytes), 0)
          << "line " << c.line;
      EXPECT_EQ(module.image_size(), new_file.image.size()) << "line " << c.line;
      EXPECT_TRUE(
          std::ranges::equal(GuestBytes(kSmallPageBase, new_file.image.size()), new_file.image))
          << "line " << c.line;
      // The whole header must match, its length included.
      EXPECT_TRUE(std::ranges::equal(module.header(),
                                     std::span(new_file.bytes).first(new_file.header_size())))
          << "line " << c.line;
      EXPECT_TRUE(module.LoadContinue()) << "line " << c.line;
    }
  }
}

// Growth can fail in two ways: the memory behind the image is taken, or it belongs to another
// heap.
TEST_F(XexPatchTest, RefusesToGrowWhereThereIsNoRoom) {
  // Growing .text to 0x10000 bytes would end it at 0x90001000, beyond the heap that the base lies
  // in.
  Image at_heap_end{.base = 0x8FFF0000,
                    .sections = {{".text", 0x8FFF1000, image_builder::SectionKind::kCode, {1}}}};
  struct Case {
    int line;
    Image image;
    uint32_t new_size;  // of the last section
  };
  for (const Case& c : {Case{__LINE__, SampleImage(), kRoomForImage},  // the function table
                        Case{__LINE__, at_heap_end, 0x10000}}) {
    const XexFile old_file = BuildXex(c.image);
    Image bigger = c.image;
    bigger.sections.back().size = c.new_size;
    XexModule module(&dispatcher_);
    ASSERT_TRUE(module.Load("sample", "sample.xex", old_file.bytes)) << "line " << c.line;
    EXPECT_EQ(Apply(module, BuildPatch(old_file, BuildXex(bigger)).bytes), kXexPatchNoMemory)
        << "line " << c.line;
  }
}

// Overwrites one word of a good patch for each case and checks the exact code, which also pins
// down the order of the checks.
TEST_F(XexPatchTest, TellsWhatIsWrong) {
  const XexFile old_file = BuildXex(SampleImage());
  const XexFile patch = BuildPatch(old_file, BuildXex(NewVersion()));
  const uint32_t header_size = old_file.header_size();
  using image_builder::kDeltaPatchDescriptor;
  using image_builder::kFileFormatInfo;
  // Offsets 52, 56 and 60 are the source, size and target of the header's move. A source of 4
  // leaves four bytes fewer to take than the old header has, and a target of 1 one byte less room,
  // which is too little for the move in both cases.
  const struct {
    int line;
    uint32_t key;
    uint32_t offset;
    uint32_t value;
    int result;
  } cases[] = {
      {__LINE__, kDeltaPatchDescriptor, 12, 0, 0},  // the signature's digest only warns
      {__LINE__, kDeltaPatchDescriptor, 48, 0, 0},  // without a size the ranges give it
      {__LINE__, kDeltaPatchDescriptor, 52, header_size + 1, kXexPatchHeaderSourceOutside},
      {__LINE__, kDeltaPatchDescriptor, 52, 4, kXexPatchHeaderSourceTooLarge},
      {__LINE__, kDeltaPatchDescriptor, 56, 0xFFFFFFFF, kXexPatchHeaderSourceTooLarge},
      {__LINE__, kDeltaPatchDescriptor, 60, header_size + 1, kXexPatchHeaderTargetOutside},
      {__LINE__, kDeltaPatchDescriptor, 60, 1, kXexPatchHeaderTargetTooLarge},
      {__LINE__, kDeltaPatchDescriptor, 48, 0xFFFFFFFF, kXexPatchHeaderTargetOutside},
      {__LINE__, kDeltaPatchDescriptor, 64, 0xFFFFFFF0, kXexPatchDamaged},
      {__LINE__, kDeltaPatchDescriptor, 68, 0x7001, kXexPatchDamaged},
      {__LINE__, kDeltaPatchDescriptor, 68, 0, 0},  // nothing stays
      {__LINE__, kFileFormatInfo, 4, 0x00010003, kXexPatchEncrypted},
      {__LINE__, kFileFormatInfo, 12, 23, kXexPatchWrongDigest},
      {__LINE__, kFileFormatInfo, 12, 0x7FFFFFFF, kXexPatchWrongDigest},
      {__LINE__, kFileFormatInfo, 16, 0, kXexPatchWrongDigest},
  };
  for (const auto& c : cases) {
    XexFile damaged = patch;
    damaged.PutBig<uint32_t>(damaged.DatumOf(c.key) + c.offset, c.value);
    // A new base each time, because a failed patch may leave it half changed.
    XexModule module(&dispatcher_);
    ASSERT_TRUE(module.Load("sample", "sample.xex", old_file.bytes));
    EXPECT_EQ(Apply(module, damaged.bytes), c.result) << "line " << c.line;
  }
  XexModule module(&dispatcher_);
  ASSERT_TRUE(module.Load("sample", "sample.xex", old_file.bytes));
  // A module that is no patch is refused before `base` is touched, so passing the module itself
  // does no harm.
  EXPECT_EQ(module.ApplyPatch(&module), kXexPatchIsNone) << "not a patch";
}

}  // namespace
}  // namespace orvane::runtime
