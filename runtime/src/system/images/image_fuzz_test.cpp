// Damaged files load or fail, and touch nothing else.
#include <image_builder/elf_file.h>
#include <image_builder/xex_patch.h>
#include <orvane/system/elf_module.h>
#include <orvane/system/xex_module.h>

#include <random>

#include "system/testing/image_fixture.h"
#include "testing/long_tests.h"

namespace orvane::runtime {
namespace {

using image_builder::BuildXex;
using image_builder::Bytes;
using image_builder::Compression;
using image_builder::XexFile;

// Feeds damaged files to the loaders. Whether a file loads is mostly not checked; what counts is
// that nothing crashes and that IsUntouched holds afterwards. The modules are locals that are gone
// before that question is asked, so whatever they took must have been given back by then.
class ImageFuzzTest : public ImageFixture {
 protected:
  // Everything that happens to a library and to a game.
  void LoadAndUse(const Bytes& file) {
    XexModule module(&dispatcher_);
    if (!module.Load("sample", "sample.xex", file) || !module.LoadContinue()) return;
    module.GetProcAddress(3);
    module.GetProcAddressByName("Return");
    const ByteReader header(module.header());
    DecodeXexResources(header);
    DecodeXexTlsInfo(header);
    DecodeXexTitleId(header);
    for (const Section& section : module.sections()) {
      if (section.size != 0) {
        EXPECT_GE(section.address, module.base_address());
      }
    }
  }
  // The base is undamaged and has to load, while the patch may be refused at any step.
  // LoadContinue runs only on a module whose patch was applied without error.
  void Patch(const Bytes& base, const Bytes& patch_file) {
    XexModule module(&dispatcher_);
    XexModule patch(&dispatcher_);
    ASSERT_TRUE(module.Load("sample", "sample.xex", base));
    if (!patch.Load("patch", "sample.xexp", patch_file)) return;
    if (patch.ApplyPatch(&module) == 0) module.LoadContinue();
  }

  // RandomDamage picks from these by index and builds its patch against the first, so their order
  // matters.
  static std::vector<XexFile> SampleFiles() {
    std::vector<XexFile> files;
    for (auto compression : {Compression::kNone, Compression::kBasic, Compression::kLzx}) {
      files.push_back(BuildXex(SampleImage(), {.compression = compression, .block_size = 0x100}));
    }
    return files;
  }
};

TEST_F(ImageFuzzTest, EveryHeaderByteMayBeWrong) {
  for (const XexFile& file : SampleFiles()) {
    for (uint32_t offset = 0; offset < file.header_size(); ++offset) {
      // XOR with a value other than zero always changes the byte: 0x01 flips its lowest bit, 0xFF
      // all of them.
      for (uint8_t change : {0x01, 0xFF}) {
        Bytes damaged = file.bytes;
        damaged[offset] ^= change;
        LoadAndUse(damaged);
        ASSERT_TRUE(IsUntouched()) << "byte " << offset << " changed by " << int{change};
      }
    }
  }
}

TEST_F(ImageFuzzTest, TheFileMayEndAnywhere) {
  for (const XexFile& file : SampleFiles()) {
    // Far past the header one byte more or less of a long file tells nothing new.
    const size_t dense_end = file.header_size() + 0x400;
    // 61 shares no factor with the block size of 0x100, so the longer steps end at changing places
    // within a block. The whole file is not among the lengths.
    for (size_t length = 0; length < file.bytes.size(); length += length < dense_end ? 1 : 61) {
      // A copy of its own, so that a sanitizer sees reads past the end.
      LoadAndUse(Bytes(file.bytes.begin(), file.bytes.begin() + static_cast<ptrdiff_t>(length)));
      ASSERT_TRUE(IsUntouched()) << length << " bytes";
    }
  }
}

TEST_F(ImageFuzzTest, RandomDamage) {
  const std::vector<XexFile> files = SampleFiles();
  image_builder::Image new_version = SampleImage();
  new_version.sections[2].size = 0x4800;
  new_version.sections[1].data[3] = 6;
  const XexFile patch = BuildPatch(files[0], BuildXex(new_version));
  const Bytes elf = image_builder::BuildElf(
      0x92000000, {{.address = 0x92000000, .data = Bytes(64, 1), .memory_size = 0x1000},
                   {.address = 0x92002000, .data = Bytes(64, 2), .memory_size = 0x1000}});

  const int runs = orvane::testing::Rounds(2000, 1000000);
  for (int run = 0; run < runs; ++run) {
    // Seeded with the run's number, which also chooses the kind of file, so a failing run can be
    // repeated alone from the number in its message.
    std::mt19937_64 random(static_cast<uint64_t>(run));
    const auto damage = [&](Bytes& bytes, size_t area) {
      // One to four changes. Two in three put a random value in the byte, the others flip one bit;
      // a random value may equal the old one.
      for (uint64_t changes = 1 + random() % 4; changes > 0; --changes) {
        uint8_t& byte = bytes[random() % area];
        byte = static_cast<uint8_t>(random() % 3 ? random() : byte ^ (1u << random() % 8));
      }
    };
    // 0 to 2 are the sample files, 3 is the patch and 4 the ELF file: run 7 damages the LZX file,
    // run 8 the patch.
    const int kind = run % 5;
    XexFile damaged = kind < 3 ? files[static_cast<size_t>(kind)] : patch;
    if (kind == 4) {
      Bytes bytes = elf;
      damage(bytes, bytes.size());
      ElfModule module(&dispatcher_);
      module.Load("homebrew", "homebrew.elf", bytes);
    } else {
      // What digests guard is damaged with right digests, or it would never be looked at.
      const bool in_data = random() % 2;
      // The area is counted from the start of the file, so damage to the data can hit the header
      // as well, and RenewDigests may then throw.
      damage(damaged.bytes, in_data ? damaged.bytes.size() : damaged.header_size());
      if (in_data) {
        try {
          damaged.RenewDigests();
        } catch (const std::out_of_range&) {
          // The header is damaged too much to find them.
        }
      }
      kind == 3 ? Patch(files[0].bytes, damaged.bytes) : LoadAndUse(damaged.bytes);
    }
    ASSERT_TRUE(IsUntouched()) << "run " << run;
  }
}

}  // namespace
}  // namespace orvane::runtime
