/*
 * Tests read patches from registration to the bytes that a guest gets. One test reads a patched
 * file through a mounted device and checks the data, the untouched host file and the log. The
 * other gives the registration a table of sets to refuse or accept. The registry lasts as long as
 * the process, so sets registered by one test are still there for the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/read_patch.h>
#include <orvane/filesystem/virtual_file_system.h>

#include <string>

#include "testing/captured_log.h"
#include "testing/temp_folder.h"

namespace orvane::filesystem {
namespace {

using testing::CapturedLog;
using testing::TempFolder;
using testing::WriteText;

std::vector<uint8_t> Bytes(std::string_view text) {
  return {text.begin(), text.end()};
}

TEST(ReadPatch, ReadsSeeThePatchedFile) {
  const TempFolder folder;
  const std::string original = "The quick brown fox jumps over the lazy dog";
  const std::string patched = "The QUICK brown fox jumps over the LAZY dog";
  WriteText(folder / "Data.cpk", original);
  const CapturedLog log(log::fs_category(), LogLevel::kInfo);
  // The ranges come out of order on purpose, since registration has to sort them. The one at 16
  // expects "cat" where the file has "fox", so it must be skipped without stopping the other two.
  ASSERT_TRUE(RegisterReadPatchSet(folder / "Data.cpk", "Loud",
                                   {{35, Bytes("lazy"), Bytes("LAZY")},
                                    {16, Bytes("cat"), Bytes("CAT")},  // there is a fox
                                    {4, Bytes("quick"), Bytes("QUICK")}}));

  VirtualFileSystem file_system;
  auto device = std::make_unique<HostPathDevice>("\\Device", folder.path(), true);
  ASSERT_TRUE(device->Initialize());
  file_system.RegisterDevice(std::move(device));
  Entry* const entry = file_system.ResolvePath("\\Device\\data.cpk");
  ASSERT_TRUE(entry);
  File* file;
  ASSERT_EQ(entry->Open(kAccessGenericRead, &file), X_STATUS_SUCCESS);
  // Tries all 946 pairs of start and length in the 43 bytes, so that reads begin, end and lie
  // wholly inside a patched range.
  for (size_t start = 0; start < original.size(); ++start) {
    for (size_t length = 1; start + length <= original.size(); ++length) {
      std::string read(length, ' ');
      size_t count;
      ASSERT_EQ(file->ReadSync(read.data(), length, start, &count), X_STATUS_SUCCESS);
      ASSERT_EQ(read, patched.substr(start, length));
    }
  }
  file->Destroy();
  EXPECT_EQ(testing::ReadText(folder / "Data.cpk"), original);

  const std::vector<std::string> lines = log.lines();
  // Hundreds of reads touch the ranges, yet each kind of message appears once. The applied line
  // comes first because the read of 5 bytes from 0 reaches "quick" long before any read reaches
  // offset 16.
  ASSERT_EQ(lines.size(), 3);
  EXPECT_THAT(lines[0], ::testing::StartsWith("info: Registered runtime read patch for '"));
  EXPECT_EQ(lines[1], "info: Applied runtime read patch 'Loud'");
  EXPECT_EQ(lines[2],
            "warning: Runtime read patch 'Loud' did not match its expected source bytes; skipping "
            "it");

  // A mapping could not be patched.
  EXPECT_FALSE(entry->can_map());
  EXPECT_FALSE(entry->OpenMapped(memory::MappedMemory::Mode::kRead));
}

TEST(ReadPatch, RefusesRangesThatMakeNoSense) {
  const std::vector<uint8_t> one = {1}, two = {1, 2};
  struct Case {
    int line;
    std::filesystem::path path;
    const char* label;
    std::vector<ReadPatchRange> ranges;
    const char* message;  // null when the set is accepted
  };
  const char* const missing =
      "error: Read patch registration requires a path, label, and at least one range";
  const char* const invalid = "error: Read patch 'P' has invalid or overlapping ranges";
  // The bad ranges are empty, of unequal lengths, past the largest offset or overlapping. In the
  // last row the ranges cover 0 to 2 and 2 to 4 once sorted; they touch without overlapping, so
  // the set is accepted.
  const Case cases[] = {
      {__LINE__, "", "P", {{0, one, one}}, missing},
      {__LINE__, "file", "", {{0, one, one}}, missing},
      {__LINE__, "file", "P", {}, missing},
      {__LINE__, "file", "P", {{0, {}, {}}}, invalid},
      {__LINE__, "file", "P", {{0, one, two}}, invalid},
      {__LINE__, "file", "P", {{UINT64_MAX - 1, two, two}}, invalid},
      {__LINE__, "file", "P", {{1, two, two}, {0, two, two}}, invalid},
      {__LINE__, "file", "P", {{5, one, one}, {5, one, one}}, invalid},
      {__LINE__, "file", "P", {{2, two, two}, {0, two, two}}, nullptr},
  };
  for (const Case& c : cases) {
    // At the error level the info line of an accepted set is not captured, so success means no
    // lines at all.
    const CapturedLog log(log::fs_category(), LogLevel::kError);
    EXPECT_EQ(RegisterReadPatchSet(c.path, c.label, c.ranges), !c.message) << "line " << c.line;
    const size_t line_count = c.message ? 1 : 0;
    // This has to be an ASSERT, because the next check reads the first line.
    ASSERT_EQ(log.lines().size(), line_count) << "line " << c.line;
    EXPECT_EQ(c.message ? log.lines()[0] : "", c.message ? c.message : "") << "line " << c.line;
  }
}

}  // namespace
}  // namespace orvane::filesystem
