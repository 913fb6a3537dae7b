/*
 * Mounts temporary host folders as devices and checks what the guest sees, what reaches the host
 * and which status a refusal gives. Mount, List, Read and Write initialize a device, walk a search
 * and move whole texts through an entry. Several tests change the host behind a device's back or
 * run a second thread, because listings are made with the global region released and must cope
 * with changes in between.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/read_patch.h>
#include <orvane/filesystem/wildcard_engine.h>
#include <orvane/platform/filesystem.h>
#include <orvane/ppc/global_region.h>
#include <sys/resource.h>

#include <chrono>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "testing/temp_folder.h"

namespace orvane::filesystem {
namespace {

using ::testing::ElementsAre;
using testing::ReadText;
using testing::TempFolder;
using testing::WriteText;

constexpr const char* kMountPath = "\\Device\\Disc";

std::shared_ptr<HostPathDevice> Mount(const std::filesystem::path& folder, bool is_read_only,
                                      const std::filesystem::path& mods = {}) {
  auto device = std::make_shared<HostPathDevice>(kMountPath, folder, is_read_only, mods);
  EXPECT_TRUE(device->Initialize());
  return device;
}

std::vector<std::string> List(Entry* folder) {
  std::vector<std::string> names;
  // The index carries the place in the search from call to call, so it starts at 0 and lives
  // outside the loop.
  uint64_t index = 0;
  while (Entry* child = folder->IterateChildren(WildcardEngine(), &index)) {
    names.push_back(child->name());
  }
  return names;
}

// Empty when the file cannot be read.
std::string Read(Entry* entry) {
  File* file = nullptr;
  if (!entry || XFailed(entry->Open(kAccessGenericRead, &file))) return "";
  std::string text(entry->size(), ' ');
  size_t count;
  // The status needs no check: a failed read leaves a count of 0, which gives an empty text.
  file->ReadSync(text.data(), text.size(), 0, &count);
  file->Destroy();
  return text.substr(0, count);
}

// Writes from offset 0 without shortening the file first. A refused open is passed on and leaves
// no file to destroy.
X_STATUS Write(Entry* entry, std::string_view text) {
  File* file;
  X_STATUS status = entry->Open(kAccessGenericWrite, &file);
  if (XFailed(status)) return status;
  size_t count;
  status = file->WriteSync(text.data(), text.size(), 0, &count);
  file->Destroy();
  return status;
}

TEST(HostPathDevice, NeedsAFolder) {
  const TempFolder folder;
  WriteText(folder / "file", "");
  EXPECT_FALSE(HostPathDevice(kMountPath, folder / "missing", false).Initialize());
  EXPECT_FALSE(HostPathDevice(kMountPath, folder / "file", false).Initialize());
  // Even without a root, looking up a path has to give null and not crash.
  HostPathDevice device(kMountPath, folder / "missing", false);
  device.Initialize();
  EXPECT_FALSE(device.ResolvePath("file"));
}

TEST(HostPathDevice, ModsLieOverTheGame) {
  const TempFolder game, mods;
  create_directory(game / "Data");
  // The mods spell these names in another case, yet they have to meet the game's Data and a.txt.
  create_directories(mods / "data/New");
  // A folder here but a file in the game: the types differ, so the game's file stays visible.
  create_directory(mods / "Other");
  WriteText(game / "Data/a.txt", "game");
  WriteText(game / "Data/b.txt", "game");
  WriteText(game / "Other", "game");
  WriteText(mods / "data/A.TXT", "modded");
  WriteText(mods / "data/New/c.txt", "added");
  // The read-only round comes first, since the writable one creates Data/x, which a later listing
  // would show.
  for (const bool is_read_only : {true, false}) {
    const auto device = Mount(game.path(), is_read_only, mods.path());
    EXPECT_THAT(List(device->ResolvePath("")), ElementsAre("Data", "Other"));
    // The game's spelling wins for a.txt, and New, which only the mods have, comes last.
    EXPECT_THAT(List(device->ResolvePath("Data")), ElementsAre("a.txt", "b.txt", "New"));
    EXPECT_EQ(Read(device->ResolvePath("Data\\a.txt")), "modded");
    EXPECT_EQ(Read(device->ResolvePath("Data\\b.txt")), "game");
    EXPECT_EQ(Read(device->ResolvePath("data\\new\\C.txt")), "added");
    EXPECT_EQ(Read(device->ResolvePath("Other")), "game");

    EXPECT_EQ(Write(device->ResolvePath("Data\\a.txt"), "x"), X_STATUS_ACCESS_DENIED);
    EXPECT_EQ(device->ResolvePath("Data\\a.txt")->Rename("z"), X_STATUS_ACCESS_DENIED);
    // New exists in the mods alone, so nothing may be created there; Data is in both, and x goes
    // to the game folder.
    Entry* created;
    EXPECT_EQ(device->ResolvePath("Data\\New")->CreateChild("x", false, &created),
              X_STATUS_ACCESS_DENIED);
    EXPECT_EQ(device->ResolvePath("Data")->CreateChild("x", false, &created),
              is_read_only ? X_STATUS_ACCESS_DENIED : X_STATUS_SUCCESS);
  }
  EXPECT_EQ(ReadText(game / "Data/a.txt"), "game");
  EXPECT_TRUE(exists(game / "Data/x"));
}

TEST(HostPathDevice, ShowsWhatChangesInAWritableFolder) {
  const TempFolder folder;
  WriteText(folder / "b", "1");
  const auto first = Mount(folder.path(), false), second = Mount(folder.path(), false);
  EXPECT_THAT(List(first->ResolvePath("")), ElementsAre("b"));
  Entry* created;
  ASSERT_EQ(second->ResolvePath("")->CreateChild("a", false, &created), X_STATUS_SUCCESS);
  ASSERT_EQ(Write(created, std::string(5000, 'x')), X_STATUS_SUCCESS);

  // Nothing told first about the new file; the lookup, in another case, has to list the folder
  // again.
  Entry* const seen = first->ResolvePath("A");
  ASSERT_TRUE(seen);
  const EntryInfo info = seen->info();
  EXPECT_EQ(info.size, 5000);
  // 5000 bytes take two units of 4096, hence 8192.
  EXPECT_EQ(info.allocation_size, 8192);
  EXPECT_EQ(info.attributes, EntryInfo::kNormal);
  FileInfo host;
  ASSERT_TRUE(GetInfo(folder / "a", &host));
  EXPECT_EQ(info.write_timestamp, host.write_timestamp);

  std::filesystem::remove(folder / "a");
  EXPECT_FALSE(first->ResolvePath("a"));
  EXPECT_EQ(seen->absolute_path(), "\\Device\\Disc\\a");  // still there for whoever has it open
  EXPECT_EQ(Read(seen), "");
}

TEST(HostPathDevice, SearchesGoOnWhenFilesAppear) {
  const TempFolder folder;
  for (const char* name : {"b", "d"}) WriteText(folder / name, "");
  const auto device = Mount(folder.path(), false);
  Entry* const root = device->ResolvePath("");
  uint64_t index = 0;
  EXPECT_EQ(root->IterateChildren({}, &index)->name(), "b");
  WriteText(folder / "a", "");
  WriteText(folder / "c", "");
  // This lookup takes in both new files. They go behind the known ones, making b, d, a, c, so the
  // search goes on with d.
  EXPECT_TRUE(device->ResolvePath("a"));
  EXPECT_EQ(root->IterateChildren({}, &index)->name(), "d");
  EXPECT_EQ(root->IterateChildren({}, &index)->name(), "a");
}

TEST(HostPathDevice, TransfersNeedTheirRights) {
  const TempFolder folder;
  WriteText(folder / "file", "text");
  const auto writable = Mount(folder.path(), false), read_only = Mount(folder.path(), true);
  constexpr X_STATUS kDone = X_STATUS_SUCCESS, kDenied = X_STATUS_ACCESS_DENIED;
  struct Case {
    int line;
    HostPathDevice* device;
    uint32_t access;
    // Where open is denied, read and write are 0 and are not looked at.
    X_STATUS open, read, write;
  };
  const Case cases[] = {
      {__LINE__, writable.get(), kAccessGenericRead, kDone, kDone, kDenied},
      {__LINE__, writable.get(), kAccessReadData, kDone, kDone, kDenied},
      {__LINE__, writable.get(), kAccessGenericWrite, kDone, kDenied, kDone},
      {__LINE__, writable.get(), kAccessWriteData, kDone, kDenied, kDone},
      {__LINE__, writable.get(), kAccessGenericAll, kDone, kDone, kDone},
      {__LINE__, writable.get(), 0x00100080, kDone, kDenied, kDenied},  // to wait, to query
      {__LINE__, read_only.get(), kAccessGenericRead, kDone, kDone, kDenied},
      {__LINE__, read_only.get(), kAccessGenericWrite, kDenied, 0, 0},
      {__LINE__, read_only.get(), kAccessAppendData, kDenied, 0, 0},
      {__LINE__, read_only.get(), kAccessGenericAll, kDenied, 0, 0},
  };
  for (const Case& c : cases) {
    File* file;
    ASSERT_EQ(c.device->ResolvePath("file")->Open(c.access, &file), c.open) << "line " << c.line;
    // Open sets the pointer to null before it can refuse, so this skips the rows without a file.
    if (!file) continue;
    char buffer[8];
    size_t count;
    EXPECT_EQ(file->ReadSync(buffer, 8, 0, &count), c.read) << "line " << c.line;
    EXPECT_EQ(count, c.read == kDone ? 4 : 0) << "line " << c.line;
    // Writing the same four bytes and keeping the length at 4 leaves the file fit for the next
    // row.
    EXPECT_EQ(file->WriteSync("text", 4, 0, &count), c.write) << "line " << c.line;
    EXPECT_EQ(file->SetLength(4), c.write) << "line " << c.line;
    file->Destroy();
  }
  EXPECT_EQ(read_only->ResolvePath("file")->Truncate(), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(ReadText(folder / "file"), "text");
}

TEST(HostPathDevice, TellsTheEndOfAFile) {
  const TempFolder folder;
  WriteText(folder / "file", "text");
  const auto device = Mount(folder.path(), false);
  File* file;
  ASSERT_EQ(device->ResolvePath("file")->Open(kAccessGenericAll, &file), X_STATUS_SUCCESS);
  char buffer[8];
  size_t count;
  // Of four bytes, only one is left from offset 3; offset 4 is the end until SetLength makes the
  // file five bytes long.
  EXPECT_EQ(file->ReadSync(buffer, 8, 3, &count), X_STATUS_SUCCESS);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(file->ReadSync(buffer, 8, 4, &count), X_STATUS_END_OF_FILE);
  EXPECT_EQ(file->SetLength(5), X_STATUS_SUCCESS);
  EXPECT_EQ(file->ReadSync(buffer, 8, 4, &count), X_STATUS_SUCCESS);
  file->Destroy();
}

TEST(HostPathDevice, RenamesReportWhatHappened) {
  struct Case {
    int line;
    const char* from;
    const char* to;
    X_STATUS status;
    const char* path;  // afterwards
  };
  // A bare name stays in its folder, while a full path may lead to another one. The rows with a
  // failure expect the old path afterwards.
  const Case cases[] = {
      {__LINE__, "file", "new", X_STATUS_SUCCESS, "\\Device\\Disc\\new"},
      {__LINE__, "file", "FILE", X_STATUS_SUCCESS, "\\Device\\Disc\\FILE"},
      {__LINE__, "file", "\\device\\disc\\Folder\\new", X_STATUS_SUCCESS,
       "\\Device\\Disc\\folder\\new"},
      {__LINE__, "folder\\inner", "\\Device\\Disc\\new", X_STATUS_SUCCESS, "\\Device\\Disc\\new"},
      {__LINE__, "folder", "new", X_STATUS_SUCCESS, "\\Device\\Disc\\new"},
      {__LINE__, "file", "other", X_STATUS_OBJECT_NAME_COLLISION, "\\Device\\Disc\\file"},
      {__LINE__, "file", "\\Device\\Disc", X_STATUS_OBJECT_NAME_COLLISION, "\\Device\\Disc\\file"},
      {__LINE__, "file", "\\Device\\Disc\\none\\new", X_STATUS_OBJECT_PATH_NOT_FOUND,
       "\\Device\\Disc\\file"},
      {__LINE__, "file", "\\Device\\Disc2\\new", X_STATUS_NOT_SAME_DEVICE, "\\Device\\Disc\\file"},
      {__LINE__, "file", "a:b", X_STATUS_OBJECT_NAME_INVALID, "\\Device\\Disc\\file"},
      {__LINE__, "folder", "\\Device\\Disc\\folder\\new", X_STATUS_ACCESS_DENIED,
       "\\Device\\Disc\\folder"},
      {__LINE__, "", "new", X_STATUS_ACCESS_DENIED, "\\Device\\Disc"},
  };
  for (const Case& c : cases) {
    const TempFolder folder;
    create_directory(folder / "folder");
    WriteText(folder / "file", "file");
    WriteText(folder / "other", "other");
    WriteText(folder / "folder/inner", "inner");
    const auto device = Mount(folder.path(), false);
    Entry* const entry = device->ResolvePath(c.from);
    const std::string content = Read(entry);
    EXPECT_EQ(entry->Rename(c.to), c.status) << "line " << c.line;
    EXPECT_EQ(entry->absolute_path(), c.path) << "line " << c.line;
    EXPECT_EQ(Read(entry), content) << "line " << c.line;
    EXPECT_EQ(ReadText(folder / "other"), "other") << "line " << c.line;

    // A fresh look at the host finds it there, too.
    const std::string below = std::string(c.path).substr(std::string_view(kMountPath).size());
    // The device goes at the end of this line, so found may be tested but not followed.
    Entry* const found = Mount(folder.path(), false)->ResolvePath(below);
    ASSERT_TRUE(found) << "line " << c.line;
  }
}

TEST(HostPathDevice, MapsFiles) {
  const TempFolder folder;
  WriteText(folder / "file", "text");
  const auto device = Mount(folder.path(), true);
  Entry* const entry = device->ResolvePath("file");
  ASSERT_TRUE(entry->can_map());
  const auto mapping = entry->OpenMapped(memory::MappedMemory::Mode::kRead);
  ASSERT_TRUE(mapping);
  EXPECT_EQ(std::string_view(reinterpret_cast<char*>(mapping->data()), mapping->size()), "text");
  EXPECT_FALSE(entry->OpenMapped(memory::MappedMemory::Mode::kReadWrite));
  EXPECT_FALSE(device->ResolvePath("")->can_map());
}

TEST(HostPathDevice, CreatingNeverEmptiesAFileThatTheHostTakesForTheSame) {
  const TempFolder folder;
  WriteText(folder / "Ärger.sav", "progress");
  Entry* child;
  // A clash that only the host sees must come back as a collision, and the save has to keep its
  // text.
  EXPECT_EQ(Mount(folder.path(), false)->ResolvePath("")->CreateChild("ärger.sav", false, &child),
            X_STATUS_OBJECT_NAME_COLLISION);
  EXPECT_EQ(ReadText(folder / "Ärger.sav"), "progress");
}

TEST(HostPathDevice, SearchesFindEverythingThoughTheirHitsGo) {
  // A renamed hit no longer fits the rule; a removed one leaves the children at the next lookup,
  // which shifts those behind it. Neither may make the search skip a file.
  for (const bool renames : {true, false}) {
    const TempFolder folder;
    for (const char letter : std::string("abcdef"))
      WriteText(folder / (letter + std::string(".tmp")), "");
    const auto device = Mount(folder.path(), false);
    WildcardEngine rule;
    rule.SetRule("*.tmp");
    uint64_t index = 0;
    std::string hits;
    while (Entry* hit = device->ResolvePath("")->IterateChildren(rule, &index)) {
      const std::string name = hit->name();
      hits += name[0];
      if (renames) {
        EXPECT_EQ(hit->Rename(name + ".sav"), X_STATUS_SUCCESS);
      } else {
        remove(folder / name);
        // The lookup makes the device list the folder again and drop the entry in the middle of
        // the search.
        EXPECT_FALSE(device->ResolvePath(name));
      }
    }
    EXPECT_EQ(hits, "abcdef");
  }
}

TEST(HostPathDevice, ItsFolderMayBeSpeltInAnotherCase) {
  const TempFolder folder;
  create_directory(folder / "SAVE1");
  Entry* child;
  EXPECT_EQ(Mount(folder / "save1", false)->ResolvePath("")->CreateChild("slot", true, &child),
            X_STATUS_SUCCESS);
  EXPECT_TRUE(is_directory(folder / "SAVE1/slot"));
}

TEST(HostPathDevice, PatchesAModOfAnotherSpellingBehindALink) {
  const TempFolder game, real, links;
  WriteText(game / "data.bin", "game");
  WriteText(real / "DATA.BIN", "mods");
  create_directory_symlink(real.path(), links / "mods");
  // Replaces the m at offset 0 by an r. The entry itself is called data.bin, after the game, and
  // reaches the file through a link, yet both spellings must lead to the same patches.
  ASSERT_TRUE(RegisterReadPatchSet(links / "mods/DATA.BIN", "test", {{0, {'m'}, {'r'}}}));
  EXPECT_EQ(Read(Mount(game.path(), true, links / "mods")->ResolvePath("data.bin")), "rods");
}

TEST(HostPathDevice, AListingThatFailedIsTriedAgain) {
  const TempFolder folder;
  WriteText(folder / "file", "");
  const auto device = Mount(folder.path(), true);
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  // Only the soft limit drops to 0; the hard one stays, so that the old value can be set again.
  const rlimit no_descriptors = {0, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &no_descriptors);
  // No folder can be opened now, so the listing fails. A read-only device keeps its first listing,
  // and this attempt must not count as that one.
  const Entry* const without_descriptors = device->ResolvePath("file");
  // Restored before the checks, so that the rest of the run can open files whatever they find.
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_FALSE(without_descriptors);
  EXPECT_TRUE(device->ResolvePath("file"));
}

TEST(HostPathDevice, AMissLeavesTheRegionToOthersWhileItLists) {
  const TempFolder folder;
  for (int i = 0; i < 1000; ++i) WriteText(folder / std::to_string(i), "");
  const auto device = Mount(folder.path(), false);
  // True if some thread has the folder open while this one holds the region, which shows that the
  // listing goes on without it.
  const auto is_being_listed = [&] {
    const std::lock_guard region(runtime::GetGlobalCriticalMutex());
    // Takes the error for descriptors that close between the iteration and the comparison, which
    // would otherwise throw.
    std::error_code closed_meanwhile;
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
      if (equivalent(descriptor.path(), folder.path(), closed_meanwhile)) return true;
    }
    return false;
  };
  ASSERT_FALSE(is_being_listed());
  // On any way out of the test, its destructor asks for a stop and joins, before the device goes.
  const std::jthread misses([&](std::stop_token stop) {
    while (!stop.stop_requested()) device->ResolvePath("missing");
  });
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!is_being_listed()) {
    ASSERT_LT(std::chrono::steady_clock::now(), deadline);
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
}

TEST(HostPathDevice, ListingsThatAChangeOvertookUndoNothing) {
  const TempFolder folder;
  const auto device = Mount(folder.path(), false);
  // Lists the folder over and over, so that a listing can begin before a change below and end
  // after it.
  std::jthread misses([&](std::stop_token stop) {
    while (!stop.stop_requested()) device->ResolvePath("missing");
  });
  for (int i = 0; i < 100; ++i) {
    const std::string name = std::to_string(i);
    Entry* child;
    ASSERT_EQ(device->ResolvePath("")->CreateChild(name, false, &child), X_STATUS_SUCCESS);
    ASSERT_EQ(child->Rename(name + ".sav"), X_STATUS_SUCCESS);
    // The same entry must come back: an outdated listing would drop it and put a new one under the
    // old name.
    ASSERT_EQ(device->ResolvePath(name + ".sav"), child);
  }
}

}  // namespace
}  // namespace orvane::filesystem
