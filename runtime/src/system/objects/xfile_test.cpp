/*
 * Runs guest file calls against real files in a temporary host folder, which the fixture mounts as
 * a device under save:. The tests compare what arrives in guest memory, the position, the status
 * and the queued notices with files on the host or with tables of cases. Open yields a file on an
 * existing path, Allocate yields guest memory, and Text looks at that memory. The fixture doesn't
 * rebuild the kernel, so the device and the memory watch are taken off again.
 */
#include <gmock/gmock.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/file.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/xfile.h>

#include <cstdio>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "testing/kernel_test.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::system {
namespace {

using filesystem::FileDisposition;
using memory::MemoryAllocation;
using memory::MemoryProtect;
using testing::ReadText;
using testing::WriteText;

constexpr uint32_t kPage = 0x1000;

class XFileTest : public testing::KernelTest {
 protected:
  void SetUp() override {
    auto device =
        std::make_unique<filesystem::HostPathDevice>("\\Device\\Save", host_.path(), false);
    ASSERT_TRUE(device->Initialize());
    file_system().RegisterDevice(std::move(device));
    file_system().RegisterSymbolicLink("save:", "\\Device\\Save");
  }
  // The folder goes away with the test while the kernel stays, so the device has to go too.
  void TearDown() override { file_system().UnregisterDevice("\\Device\\Save"); }

  static filesystem::VirtualFileSystem& file_system() { return kernel_->file_system(); }

  static object_ref<XFile> Open(std::string_view path,
                                uint32_t access = filesystem::kAccessGenericAll) {
    filesystem::File* file;
    filesystem::FileAction action;
    EXPECT_EQ(file_system().OpenFile(nullptr, path, FileDisposition::kOpen, access, false, false,
                                     &file, &action),
              X_STATUS_SUCCESS);
    // The XFile takes the file over and destroys it in its destructor.
    return make_object<XFile>(kernel_state(), file, false);
  }

  // Pages of memory of that heap.
  static uint32_t Allocate(bool is_physical, uint32_t page_count,
                           MemoryProtect protect = MemoryProtect::kReadWrite) {
    uint32_t address = 0;
    EXPECT_TRUE(memory()
                    .HeapForType(is_physical, kPage)
                    ->Alloc(page_count * kPage, kPage, MemoryAllocation::kReserveCommit, protect,
                            false, &address));
    return address;
  }
  // A view, not a copy: a later transfer into the same memory changes what it shows.
  static std::string_view Text(uint32_t address, size_t length) {
    return {memory().TranslateVirtual<char>(address), length};
  }

  const testing::TempFolder host_;
};

// Plays the same random transfers on a guest file and on a plain one, and compares bytes, counts,
// status and position as it goes. The seed is fixed, so a failure comes back in the same round.
TEST_F(XFileTest, TransfersEqualThoseOfAPlainFile) {
  constexpr uint32_t kLargest = 3 * kPage;
  std::mt19937 random(1);
  std::string content(20'000, ' ');
  for (char& c : content) c = static_cast<char>(random());
  WriteText(host_ / "guest", content);
  WriteText(host_ / "plain", content);
  FILE* const plain = filesystem::OpenFile(host_ / "plain", "r+b");
  ASSERT_TRUE(plain);
  const auto file = Open("save:\\guest");
  // One buffer in virtual and one in physical memory, since XFile finds their host pointers in
  // different ways.
  const uint32_t buffers[] = {Allocate(false, 3), Allocate(true, 3)};

  for (int round = 0; round < testing::Rounds(3'000, 300'000); ++round) {
    // Up to 15 bytes off the page start. The longest transfer is 12,271 bytes, and 15 + 12,271
    // still fits into the three pages, which are 12,288 bytes.
    const uint32_t buffer = buffers[random() % 2] + random() % 16;
    const uint32_t length = random() % (random() % 4 ? 100 : kLargest - 16);
    // Taken before the seek: a read that yields nothing leaves the guest position where it was,
    // even when an offset was given.
    const int64_t before = filesystem::Tell(plain);
    uint64_t offset = XFile::kAtPosition;
    if (random() % 2) {
      // Offsets go up to 24,999, past the 20,000 bytes the file starts with, so reads at the end
      // and writes beyond it occur.
      offset = random() % 4 ? random() % 25'000 : 0;
      ASSERT_TRUE(filesystem::Seek(plain, static_cast<int64_t>(offset), SEEK_SET));
    } else {
      filesystem::Seek(plain, 0, SEEK_CUR);  // between reading and writing
    }

    std::string data(length, ' ');
    uint32_t count;
    if (random() % 3 == 0) {
      for (char& c : data) c = static_cast<char>(random());
      std::memcpy(memory().TranslateVirtual(buffer), data.data(), length);
      ASSERT_EQ(file->Write(buffer, length, offset, &count, 0), X_STATUS_SUCCESS);
      ASSERT_EQ(count, std::fwrite(data.data(), 1, length, plain));
    } else {
      const size_t expected = std::fread(data.data(), 1, length, plain);
      // A read of no bytes is a success anywhere, so an empty result alone doesn't mean the end.
      const bool is_at_end = length != 0 && expected == 0;
      ASSERT_EQ(file->Read(buffer, length, offset, &count, 0),
                is_at_end ? X_STATUS_END_OF_FILE : X_STATUS_SUCCESS);
      ASSERT_EQ(count, expected);
      ASSERT_EQ(Text(buffer, count), data.substr(0, count));
      // Where nothing was read, the file stays where it was.
      if (expected == 0) filesystem::Seek(plain, before, SEEK_SET);
    }
    ASSERT_EQ(file->position(), filesystem::Tell(plain)) << "round " << round;
  }
  // Closing flushes what stdio still holds, which the comparison needs.
  std::fclose(plain);
  EXPECT_EQ(ReadText(host_ / "guest"), ReadText(host_ / "plain"));
}

TEST_F(XFileTest, PositionsFollowEveryTransfer) {
  WriteText(host_ / "file", std::string(200, 'x'));
  const auto file = Open("save:\\file");
  const uint32_t buffer = Allocate(false, 1);
  // The position is set to before, then the transfer runs at offset and must leave it at after.
  // With before at 100 and kAtPosition, 10 bytes end at 110; with offset 0 they end at 10.
  struct Case {
    int line;
    bool writes;
    uint64_t before, offset;
    uint32_t length;
    uint64_t after;
  };
  const Case cases[] = {
      {__LINE__, false, 0, 50, 10, 60},
      {__LINE__, false, 100, XFile::kAtPosition, 10, 110},
      {__LINE__, false, 100, XFile::kAtPosition - 1, 10, 110},
      {__LINE__, false, 100, 0, 10, 10},
      {__LINE__, false, 100, 0, 0, 100},
      {__LINE__, false, 7, 200, 10, 7},  // at the end
      {__LINE__, true, 0, 50, 10, 60},
      {__LINE__, true, 100, 0, 10, 10},
      {__LINE__, true, 100, XFile::kAtPosition, 10, 110},
  };
  for (const Case& c : cases) {
    file->set_position(c.before);
    uint32_t count;
    if (c.writes) {
      file->Write(buffer, c.length, c.offset, &count, 0);
    } else {
      file->Read(buffer, c.length, c.offset, &count, 0);
    }
    EXPECT_EQ(file->position(), c.after) << "line " << c.line;
  }
}

TEST_F(XFileTest, RefusesMemoryThatTheGuestMayNotUse) {
  const std::string content(2 * kPage, 'x');
  WriteText(host_ / "file", content);
  const auto file = Open("save:\\file");
  // Two pages, the second one read-only. A read from the file into both must be refused, while a
  // write from both is fine.
  const auto half_protected = [](bool is_physical) {
    const uint32_t address = Allocate(is_physical, 2);
    EXPECT_TRUE(
        memory().HeapForAddress(address)->Protect(address + kPage, kPage, MemoryProtect::kRead));
    return address;
  };
  const uint32_t half_virtual = half_protected(false), half_physical = half_protected(true);
  const uint32_t fresh = Allocate(false, 2);
  constexpr X_STATUS kDone = X_STATUS_SUCCESS, kRefused = X_STATUS_ACCESS_VIOLATION;
  struct Case {
    int line;
    uint32_t buffer, length;
    X_STATUS read, write;
  };
  // Order matters. The half-protected pages must still be zero when the refused reads are checked,
  // and the fourth case then fills the first virtual page with x.
  const Case cases[] = {
      {__LINE__, fresh, 2 * kPage, kDone, kDone},
      {__LINE__, half_virtual, 2 * kPage, kRefused, kDone},
      {__LINE__, half_physical, 2 * kPage, kRefused, kDone},
      {__LINE__, half_virtual, kPage, kDone, kDone},
      {__LINE__, half_physical + kPage, 16, kRefused, kDone},
      {__LINE__, 0xFFFFFFF0, 0x10, kRefused, kRefused},
      {__LINE__, 0xFFFFFFF0, 0x20, kRefused, kRefused},
      {__LINE__, 0x7EFFFFF0, 0x20, kRefused, kRefused},
      {__LINE__, 0x7F000000, 0x20, kRefused, kRefused},
      {__LINE__, 0x9FFFFFF0, 0x20, kRefused, kRefused},  // into physical memory
      {__LINE__, 0xBFFFFFF0, 0x20, kRefused, kRefused},  // from one window to the next
      {__LINE__, 0x60000000, 0x20, kRefused, kRefused},  // nobody's
  };
  for (const Case& c : cases) {
    file->set_position(5);
    uint32_t count = 1;
    EXPECT_EQ(file->Read(c.buffer, c.length, 0, &count, 0), c.read) << "line " << c.line;
    EXPECT_EQ(count, c.read == kDone ? c.length : 0) << "line " << c.line;
    EXPECT_EQ(file->position(), c.read == kDone ? c.length : 5) << "line " << c.line;
    if (c.read == kRefused && c.write == kDone) {
      // Fresh memory is zero and the file is full of x, so a zero shows that nothing was copied
      // before the refusal, not even into a writable first page.
      EXPECT_EQ(memory().TranslateVirtual(c.buffer)[0], 0) << "line " << c.line;
      continue;  // writing it would change what the next case reads
    }
    EXPECT_EQ(file->Write(c.buffer, c.length, 0, &count, 0), c.write) << "line " << c.line;
    // The memory holds the x's just read, so writing them back leaves the file the same.
    EXPECT_EQ(ReadText(host_ / "file"), content) << "line " << c.line;
  }
  // Left to the end, since these pages hold zeros that overwrite the file.
  EXPECT_EQ(file->Write(half_virtual, 2 * kPage, 0, nullptr, 0), kDone);
  EXPECT_EQ(file->Write(half_physical, 2 * kPage, 0, nullptr, 0), kDone);
}

TEST_F(XFileTest, TellsWhoWatchesPhysicalMemory) {
  WriteText(host_ / "file", "text");
  const auto file = Open("save:\\file");
  const uint32_t buffer = Allocate(true, 1);
  const memory::PhysicalAddress address = memory().PhysicalAddressOf(buffer);
  int calls = 0;
  void* const watch = memory().AddPhysicalWatchCallback(
      [](void* calls, uint32_t start, uint32_t length, bool) {
        ++*static_cast<int*>(calls);
        return std::pair(start, length);
      },
      &calls);
  memory().WatchPhysicalRange(address, kPage, true, false);
  ASSERT_EQ(file->Read(buffer, 4, 0, nullptr, 0), X_STATUS_SUCCESS);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(Text(buffer, 4), "text");

  // A file takes data from watched memory as it lies there.
  memory().WatchPhysicalRange(address, kPage, true, true);
  EXPECT_EQ(file->Write(buffer, 4, 4, nullptr, 0), X_STATUS_SUCCESS);
  EXPECT_EQ(ReadText(host_ / "file"), "texttext");
  // The callback points to a local variable, so it must not stay registered after the test.
  memory().RemovePhysicalWatchCallback(watch);
}

TEST_F(XFileTest, ScattersWhatItReadsOverPages) {
  std::string content(10'000, ' ');
  // The letter changes every 1,000 bytes, from A to J, so bytes from the wrong place show up.
  for (size_t i = 0; i < content.size(); ++i) content[i] = static_cast<char>('A' + i / 1000);
  WriteText(host_ / "file", content);
  const auto file = Open("save:\\file");
  const auto port = make_object<XIOCompletion>(kernel_state());
  file->RegisterIOCompletionPort(1, port);
  const uint32_t pages = Allocate(false, 4), list = Allocate(false, 1);
  auto* const segments = memory().TranslateVirtual<be_u32>(list);
  // The pages are out of order, so a read that ran straight on from the first one would be found
  // out.
  const uint32_t order[] = {pages + 2 * kPage, pages, pages + 3 * kPage, pages + kPage};
  for (int i = 0; i < 4; ++i) segments[i] = order[i];

  struct Case {
    int line;
    uint64_t offset;
    uint32_t length;
    X_STATUS status;
    uint64_t start;  // where it reads from when the position is 500
    uint32_t count;
  };
  // The fifth case starts 4,096 bytes before the end: one segment is filled, the next meets the
  // end, and the whole still succeeds. The sixth ends inside its second segment, 4,096 + 2,904 =
  // 7,000. The end becomes an error when the first segment already gets nothing, as in the last
  // case.
  const Case cases[] = {
      {__LINE__, 0, 10'000, X_STATUS_SUCCESS, 0, 10'000},
      {__LINE__, 0, 0, X_STATUS_SUCCESS, 0, 0},
      {__LINE__, XFile::kAtPosition, 9'000, X_STATUS_SUCCESS, 500, 9'000},
      {__LINE__, 1'000, 5'000, X_STATUS_SUCCESS, 1'000, 5'000},
      {__LINE__, 10'000 - kPage, 2 * kPage, X_STATUS_SUCCESS, 10'000 - kPage, kPage},
      {__LINE__, 3'000, 4 * kPage, X_STATUS_SUCCESS, 3'000, 7'000},
      {__LINE__, 10'000, 1, X_STATUS_END_OF_FILE, 0, 0},
  };
  for (const Case& c : cases) {
    file->set_position(500);
    uint32_t count = 1;
    EXPECT_EQ(file->ReadScatter(list, c.length, c.offset, &count, 77), c.status)
        << "line " << c.line;
    ASSERT_EQ(count, c.count) << "line " << c.line;
    std::string read;
    // Puts the segments together in list order. Beyond count lie leftovers of earlier cases, which
    // are not compared.
    for (const uint32_t segment : order) read += Text(segment, kPage);
    EXPECT_EQ(read.substr(0, count), content.substr(c.start, count)) << "line " << c.line;
    EXPECT_EQ(file->position(), count ? c.start + count : 500) << "line " << c.line;

    XIOCompletion::IONotification done;
    // One notice for the whole call, however many segments it had; the second wait must find the
    // queue empty.
    ASSERT_TRUE(port->WaitForNotification(0, &done));
    EXPECT_EQ(done.apc_context, 77);
    EXPECT_EQ(done.status, c.status) << "line " << c.line;
    EXPECT_EQ(done.information, c.count) << "line " << c.line;
    EXPECT_FALSE(port->WaitForNotification(0, &done)) << "line " << c.line;
  }
  EXPECT_EQ(file->ReadScatter(0x7F000000, 1, 0, nullptr, 0), X_STATUS_ACCESS_VIOLATION);
  // The list itself is readable now, but its second entry isn't usable, and a read of two pages
  // reaches that entry.
  segments[1] = 0x7F000000;
  EXPECT_EQ(file->ReadScatter(list, 2 * kPage, 0, nullptr, 0), X_STATUS_ACCESS_VIOLATION);
}

TEST_F(XFileTest, AnnouncesTransfersInTheOrderOfThePorts) {
  WriteText(host_ / "file", "text");
  const auto file = Open("save:\\file", filesystem::kAccessGenericRead);
  const auto port = make_object<XIOCompletion>(kernel_state());
  // Registered out of numerical order to tell the order of registration from the order of keys.
  // Removing 1 leaves 3 and 2, and 9 was never there.
  for (const uint32_t key : {3, 1, 2}) file->RegisterIOCompletionPort(key, port);
  file->RemoveIOCompletionPort(1);
  file->RemoveIOCompletionPort(9);
  // Takes the notices of exactly one transfer, so it must follow each announced one. The wait on
  // the file succeeds once and then times out, because the completion event resets itself.
  const auto expect = [&](X_STATUS status, uint32_t count) {
    for (const uint32_t key : {3, 2}) {
      XIOCompletion::IONotification done = {};
      EXPECT_TRUE(port->WaitForNotification(0, &done));
      EXPECT_EQ(done.key, key);
      EXPECT_EQ(done.apc_context, 5);
      EXPECT_EQ(done.status, status);
      EXPECT_EQ(done.information, count);
    }
    XIOCompletion::IONotification none;
    EXPECT_FALSE(port->WaitForNotification(0, &none));
    const int64_t now = 0;
    EXPECT_EQ(file->Wait(0, 0, 0, &now), X_STATUS_SUCCESS);
    EXPECT_EQ(file->Wait(0, 0, 0, &now), X_STATUS_TIMEOUT);
  };
  const uint32_t buffer = Allocate(false, 1);
  file->Read(buffer, 8, 0, nullptr, 5);
  expect(X_STATUS_SUCCESS, 4);
  file->Read(buffer, 0, 0, nullptr, 5);
  expect(X_STATUS_SUCCESS, 0);
  file->Read(0x7F000000, 8, 0, nullptr, 5);
  expect(X_STATUS_ACCESS_VIOLATION, 0);
  file->Write(buffer, 8, 0, nullptr, 5);
  expect(X_STATUS_ACCESS_DENIED, 0);

  // The last argument turns the notices off.
  file->Read(buffer, 8, 0, nullptr, 5, false);
  XIOCompletion::IONotification none;
  EXPECT_FALSE(port->WaitForNotification(0, &none));
}

TEST_F(XFileTest, ListsFoldersEntryByEntry) {
  create_directory(host_ / "folder");
  WriteText(host_ / "folder/a.sav", "12345");
  WriteText(host_ / "folder/b.txt", "");
  WriteText(host_ / "folder/c.sav", "");
  const auto folder = Open("save:\\folder", filesystem::kAccessGenericRead);
  // QueryDirectory puts the name right behind the record, which is where name lies.
  struct Found {
    X_FILE_DIRECTORY_INFORMATION info;
    char name[32];
  } found;
  struct Case {
    int line;
    const char* pattern;
    bool restart;
    uint32_t length;
    X_STATUS status;
    const char* name;
    uint32_t file_index;
  };
  constexpr uint32_t kWhole = sizeof found, kInfo = sizeof found.info;
  // The cases run in order on one open folder and build on one another. Repeating *.SAV starts
  // over at a.sav, while an empty pattern goes on to c.sav, whose index is 3 because b.txt is
  // counted though it doesn't match. A name of five letters fails with 4 bytes of room, and the
  // next call goes on with b.txt.
  const Case cases[] = {
      {__LINE__, "", false, kWhole, X_STATUS_SUCCESS, "a.sav", 1},
      {__LINE__, "*.SAV", false, kWhole, X_STATUS_SUCCESS, "a.sav", 1},
      {__LINE__, "*.SAV", false, kWhole, X_STATUS_SUCCESS, "a.sav", 1},
      {__LINE__, "", false, kWhole, X_STATUS_SUCCESS, "c.sav", 3},
      {__LINE__, "", false, kWhole, X_STATUS_NO_MORE_FILES, "", 0},
      {__LINE__, "", true, kWhole, X_STATUS_SUCCESS, "a.sav", 1},
      {__LINE__, "*.exe", false, kWhole, X_STATUS_NO_SUCH_FILE, "", 0},
      {__LINE__, "*", false, kInfo + 4, X_STATUS_NO_SUCH_FILE, "", 0},
      {__LINE__, "", false, kInfo + 5, X_STATUS_SUCCESS, "b.txt", 2},
  };
  for (const Case& c : cases) {
    // The name is written without a terminator, so the zeros set here end it.
    found = {};
    EXPECT_EQ(folder->QueryDirectory(&found.info, c.length, c.pattern, c.restart), c.status)
        << "line " << c.line;
    EXPECT_STREQ(found.name, c.name) << "line " << c.line;
    EXPECT_EQ(found.info.file_name_length, std::strlen(c.name)) << "line " << c.line;
    EXPECT_EQ(found.info.file_index, c.file_index) << "line " << c.line;
    EXPECT_EQ(found.info.next_entry_offset, 0) << "line " << c.line;
  }

  filesystem::FileInfo host;
  ASSERT_TRUE(filesystem::GetInfo(host_ / "folder/a.sav", &host));
  ASSERT_EQ(folder->QueryDirectory(&found.info, kWhole, "a*", false), X_STATUS_SUCCESS);
  EXPECT_EQ(found.info.end_of_file, 5);
  EXPECT_EQ(found.info.attributes, 0x80);
  EXPECT_EQ(found.info.creation_time, host.create_timestamp);
  EXPECT_EQ(found.info.last_write_time, host.write_timestamp);
  EXPECT_EQ(found.info.change_time, host.write_timestamp);
  // The root holds just the folder, so its first entry is a directory: 0x10, where the file had
  // 0x80.
  ASSERT_EQ(Open("save:", filesystem::kAccessGenericRead)
                ->QueryDirectory(&found.info, kWhole, "*", false),
            X_STATUS_SUCCESS);
  EXPECT_EQ(found.info.attributes, 0x10);
}

TEST_F(XFileTest, RenamesReportWhatHappened) {
  WriteText(host_ / "new", "new save");
  WriteText(host_ / "old", "old save");
  const auto file = Open("save:\\new");
  // A refused rename must leave both files alone, and the same open file can then take a free
  // name.
  EXPECT_EQ(file->Rename("save:\\old"), X_STATUS_OBJECT_NAME_COLLISION);
  EXPECT_EQ(ReadText(host_ / "old"), "old save");
  EXPECT_EQ(file->Rename("save:\\newer"), X_STATUS_SUCCESS);
  EXPECT_EQ(ReadText(host_ / "newer"), "new save");
  EXPECT_FALSE(exists(host_ / "new"));
  EXPECT_EQ(file->Rename("\xFF"), X_STATUS_OBJECT_NAME_INVALID);
}

TEST_F(XFileTest, ComesBackFromASaveStream) {
  WriteText(host_ / "file", "0123456789");
  // The order matters: the second round deletes the file on the host.
  for (const bool is_file_there : {true, false}) {
    auto file = Open("save:\\file", filesystem::kAccessGenericRead);
    file->set_position(4);
    const X_HANDLE handle = file->handle();
    std::vector<uint8_t> data(256);
    stream::ByteStream out(data.data(), data.size());
    ASSERT_TRUE(file->Save(&out));
    // The old object has to let go of its handle first, since Restore brings the object back under
    // the same one.
    ASSERT_EQ(table().ReleaseHandle(handle), X_STATUS_SUCCESS);
    file.reset();
    if (!is_file_there) std::filesystem::remove(host_ / "file");

    stream::ByteStream in(data.data(), out.offset());
    const auto restored = XFile::Restore(kernel_state(), &in);
    ASSERT_TRUE(restored);
    // The whole record is read even if the file is gone, or the next object in a stream would
    // start in the wrong place.
    EXPECT_EQ(in.offset(), out.offset());
    EXPECT_EQ(table().LookupObject<XFile>(handle), restored);
    const uint32_t buffer = Allocate(false, 1);
    X_FILE_DIRECTORY_INFORMATION info;
    if (is_file_there) {
      EXPECT_EQ(restored->Read(buffer, 3, XFile::kAtPosition, nullptr, 0), X_STATUS_SUCCESS);
      EXPECT_EQ(Text(buffer, 3), "456");
      // The access rights come back too: the file was opened for reading.
      EXPECT_EQ(restored->Write(buffer, 3, 0, nullptr, 0), X_STATUS_ACCESS_DENIED);
    } else {
      EXPECT_EQ(restored->Read(buffer, 3, 0, nullptr, 0), X_STATUS_INVALID_HANDLE);
      EXPECT_EQ(restored->ReadScatter(buffer, 3, 0, nullptr, 0), X_STATUS_INVALID_HANDLE);
      EXPECT_EQ(restored->Write(buffer, 3, 0, nullptr, 0), X_STATUS_INVALID_HANDLE);
      EXPECT_EQ(restored->SetLength(3), X_STATUS_INVALID_HANDLE);
      EXPECT_EQ(restored->Rename("x"), X_STATUS_INVALID_HANDLE);
      EXPECT_EQ(restored->QueryDirectory(&info, sizeof info, "*", true), X_STATUS_INVALID_HANDLE);
      EXPECT_TRUE(restored->Save(&out));
    }
    table().ReleaseHandle(handle);
  }
}

TEST_F(XFileTest, TakesABlockThroughAnyWindow) {
  WriteText(host_ / "file", "");
  uint32_t block;
  ASSERT_TRUE(memory()
                  .HeapForAddress(0xA0000000)
                  ->Alloc(kPage, kPage, MemoryAllocation::kReserveCommit, MemoryProtect::kReadWrite,
                          true, &block));
  std::memcpy(memory().TranslateVirtual(block), "text", 4);
  // The same physical memory seen 0x20000000 higher. The block was allocated through another heap,
  // yet access must be granted through this one as well.
  const uint32_t other_view = block + 0x20000000;
  EXPECT_TRUE(memory().IsReadable(other_view, 4));
  const auto file = Open("save:\\file");
  EXPECT_EQ(file->Write(other_view, 4, 0, nullptr, 0), X_STATUS_SUCCESS);
  // Puts the file's text behind the first four bytes, so both transfers can be checked through the
  // original address.
  EXPECT_EQ(file->Read(other_view + 4, 4, 0, nullptr, 0), X_STATUS_SUCCESS);
  EXPECT_EQ(Text(block, 8), "texttext");
  file->ReleaseHandle();
  memory().HeapForAddress(block)->Release(block);
  // Freeing the block through one window ends access through the other.
  EXPECT_FALSE(memory().IsReadable(other_view, 4));
}

}  // namespace
}  // namespace orvane::system
