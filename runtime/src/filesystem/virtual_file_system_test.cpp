/*
 * Runs the virtual file system on real temporary folders of the host. The fixture gives each test
 * a fresh tree with a read-only disc, a writable save folder and a null device, reached by mount
 * paths and links. The tests check what the guest gets back and, where files may change, what the
 * host has afterwards. Most use tables whose rows carry their line number, so that a failure names
 * its row. Files that open successfully are given back with Destroy().
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/devices/null_device.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>

#include <atomic>
#include <set>
#include <string>
#include <thread>

#include "testing/temp_folder.h"

namespace orvane::filesystem {
namespace {

using testing::ReadText;
using testing::TempFolder;
using testing::WriteText;
using namespace std::string_view_literals;

constexpr uint32_t kReadAndWrite = kAccessGenericRead | kAccessGenericWrite;

// Two devices of neighbouring folders, with files beside them that no guest may reach.
class VirtualFileSystemTest : public ::testing::Test {
 protected:
  void SetUp() override {
    create_directories(host_ / "disc/Data/Sub");
    create_directory(host_ / "save");
    WriteText(host_ / "outside", "outside");
    WriteText(host_ / "disc/default.xex", "xex");
    WriteText(host_ / "disc/Data/File.bin", "bin");
    WriteText(host_ / "save/old", "old");
    Mount("\\Device\\Harddisk0\\Partition1", "disc", true);
    // This mount path ends in a backslash and the one above does not, so both spellings are
    // covered, here and in the links below.
    Mount("\\Device\\Content\\1\\", "save", false);
    // Mounted right above the disc's own mount path, so paths on the disc match two devices and
    // the longer match has to win.
    auto partitions =
        std::make_unique<NullDevice>("\\Device\\Harddisk0", std::vector<std::string>{"Partition0"});
    ASSERT_TRUE(partitions->Initialize());
    ASSERT_TRUE(file_system_.RegisterDevice(std::move(partitions)));
    ASSERT_TRUE(file_system_.RegisterSymbolicLink("game:", "\\Device\\Harddisk0\\Partition1"));
    ASSERT_TRUE(file_system_.RegisterSymbolicLink("save:", "\\Device\\Content\\1\\"));
  }

  // A failed ASSERT in here leaves only this helper; SetUp goes on, with the test already marked
  // as failed.
  void Mount(std::string_view mount_path, std::string_view folder, bool is_read_only) {
    auto device = std::make_unique<HostPathDevice>(mount_path, host_ / folder, is_read_only);
    ASSERT_TRUE(device->Initialize());
    ASSERT_TRUE(file_system_.RegisterDevice(std::move(device)));
  }

  X_STATUS Open(std::string_view path, FileDisposition disposition, File** out_file,
                uint32_t access = kReadAndWrite) {
    FileAction action;
    return file_system_.OpenFile(nullptr, path, disposition, access, false, false, out_file,
                                 &action);
  }

  // Lists folders as well as files, relative to the temporary folder, so two snapshots can be
  // compared to find anything that was added, removed or renamed.
  std::set<std::string> HostFiles() const {
    std::set<std::string> files;
    for (const auto& item : std::filesystem::recursive_directory_iterator(host_.path())) {
      files.insert(item.path().lexically_relative(host_.path()).string());
    }
    return files;
  }

  // Declared first so that it is destroyed last, after the devices that use it.
  const TempFolder host_;
  VirtualFileSystem file_system_;
};

TEST_F(VirtualFileSystemTest, ResolvesGuestPaths) {
  ASSERT_TRUE(file_system_.RegisterSymbolicLink("data:", "game:\\Data"));
  // The ".." in the target stop at "game:\", so "up:" stands for the disc itself and not for
  // something above it.
  ASSERT_TRUE(file_system_.RegisterSymbolicLink("up:", "game:\\Data\\..\\..\\.."));
  // Each replacement yields another path that starts with "loop:", so only the limit on links ends
  // it, with an empty result.
  ASSERT_TRUE(file_system_.RegisterSymbolicLink("loop:", "loop:\\again"));
  ASSERT_TRUE(file_system_.RegisterSymbolicLink("\\Title", "\\Device\\Harddisk0\\Partition1"));
  const std::string disc = "\\Device\\Harddisk0\\Partition1";
  struct Case {
    int line;
    std::string_view path;
    std::string expected;  // absolute, or empty when there is nothing
  };
  // Expected paths show the spelling on the host, not the one asked for. "data:\file.bin" takes
  // two links: first "game:\Data\file.bin", then the path on the device. "Partition10" and
  // "Content\10" start with the text of a mount path but are other components. The zero byte needs
  // the sv suffix; as a plain C string the path would end before it and find default.xex.
  const Case cases[] = {
      {__LINE__, "game:\\default.xex", disc + "\\default.xex"},
      {__LINE__, "GAME:/DATA//file.BIN", disc + "\\Data\\File.bin"},
      {__LINE__, "game:default.xex", disc + "\\default.xex"},
      {__LINE__, "game:", disc},
      {__LINE__, "game:\\Data\\", disc + "\\Data"},
      {__LINE__, "game:\\Data\\.\\Sub\\..\\File.bin", disc + "\\Data\\File.bin"},
      {__LINE__, "\\device\\harddisk0\\partition1\\default.xex", disc + "\\default.xex"},
      {__LINE__, "\\Title\\default.xex", disc + "\\default.xex"},
      {__LINE__, "\\Device\\Harddisk0\\Partition0", "\\Device\\Harddisk0\\Partition0"},
      {__LINE__, "data:\\file.bin", disc + "\\Data\\File.bin"},
      {__LINE__, "save:\\old", "\\Device\\Content\\1\\old"},
      {__LINE__, "save:", "\\Device\\Content\\1\\"},
      {__LINE__, "\\Device\\Content\\1", "\\Device\\Content\\1\\"},
      // Never above a device
      {__LINE__, "game:\\..\\..\\default.xex", disc + "\\default.xex"},
      {__LINE__, "game:\\..\\outside", ""},
      {__LINE__, "save:\\..\\disc\\default.xex", ""},
      {__LINE__, "up:\\outside", ""},
      {__LINE__, "up:\\default.xex", disc + "\\default.xex"},
      // Nothing there
      {__LINE__, "", ""},
      {__LINE__, "\\", ""},
      {__LINE__, "default.xex", ""},
      {__LINE__, "loop:\\file", ""},
      {__LINE__, "games:\\default.xex", ""},
      {__LINE__, "\\Titles\\default.xex", ""},
      {__LINE__, "\\Device\\Harddisk0\\Partition10\\default.xex", ""},
      {__LINE__, "\\Device\\Content\\10\\old", ""},
      {__LINE__, "game:\\default.xex\\inside", ""},
      {__LINE__, "game:\\game:\\default.xex", ""},
      {__LINE__, "game:\\default.xex\0"sv, ""},
      {__LINE__, "game:\\\xFF\xFE", ""},
  };
  for (const Case& c : cases) {
    Entry* const entry = file_system_.ResolvePath(c.path);
    EXPECT_EQ(entry ? entry->absolute_path() : "", c.expected) << "line " << c.line;
  }
  // Absolute paths of the host, bare or behind a link, must not reach the host's files.
  for (const std::string& path : {(host_ / "outside").string(), "game:" + host_.path().string(),
                                  "game:\\" + (host_ / "outside").string()}) {
    EXPECT_FALSE(file_system_.ResolvePath(path)) << path;
  }
}

TEST_F(VirtualFileSystemTest, LinksComeAndGo) {
  std::string target = "unchanged";
  EXPECT_FALSE(file_system_.FindSymbolicLink("gone:", &target));
  // A failed search leaves the caller's string alone.
  EXPECT_EQ(target, "unchanged");
  EXPECT_TRUE(file_system_.FindSymbolicLink("SAVE:", &target));
  EXPECT_EQ(target, "\\Device\\Content\\1\\");
  // Registering the name again in another case replaces the link. If it added a second one, the
  // second removal below would succeed too.
  EXPECT_TRUE(file_system_.RegisterSymbolicLink("Save:", "\\Device\\Harddisk0"));
  EXPECT_TRUE(file_system_.FindSymbolicLink("save:", &target));
  EXPECT_EQ(target, "\\Device\\Harddisk0");
  EXPECT_TRUE(file_system_.UnregisterSymbolicLink("SAVE:"));
  EXPECT_FALSE(file_system_.UnregisterSymbolicLink("save:"));
  EXPECT_FALSE(file_system_.ResolvePath("save:"));
  // A link at the root would match every path that begins with a backslash.
  EXPECT_FALSE(file_system_.RegisterSymbolicLink("\\", "game:"));
}

TEST_F(VirtualFileSystemTest, CreatesFilesOnlyInsideTheDevice) {
  const std::string outside = (host_ / "new").string();
  // Covers drive letters, a stream name, names of dots and spaces, control characters, a zero
  // byte, bytes that are not UTF-8, a wildcard, a missing folder, a host path, the device itself,
  // an unknown link and the read-only disc. "game:\..\new" belongs to the last group, since it
  // becomes "game:\new".
  const std::string_view paths[] = {
      "save:\\C:\\new", "save:\\C:new", "save:\\new:stream",   "save:\\.. \\new",
      "save:\\.. ",     "save:\\...",   "save:\\ne\0w"sv,      "save:\\new\n",
      "save:\\n\xFFw",  "save:\\new?",  "save:\\missing\\new", outside,
      "save:",          "none:\\new",   "game:\\new",          "game:\\..\\new",
  };
  const std::set<std::string> before = HostFiles();
  File* file;
  for (const std::string_view path : paths) {
    // All three dispositions may create a file, so each path gets every chance to do so.
    for (const FileDisposition disposition :
         {FileDisposition::kCreate, FileDisposition::kOpenIf, FileDisposition::kSupersede}) {
      const X_STATUS status = Open(path, disposition, &file, kAccessGenericWrite);
      // The folder itself may be opened.
      if (path == "save:" && disposition == FileDisposition::kOpenIf) {
        ASSERT_EQ(status, X_STATUS_SUCCESS);
        file->Destroy();
        continue;
      }
      EXPECT_TRUE(XFailed(status)) << path;
      EXPECT_FALSE(file);
    }
    // Rename does not replace links, so the path is resolved first. One that is not text resolves
    // to an empty string, which Rename refuses as a name.
    EXPECT_TRUE(
        XFailed(file_system_.ResolvePath("save:\\old")->Rename(file_system_.ResolveLinks(path))))
        << path;
  }
  // Compared once after all attempts, so it also catches a call that reported failure but left
  // something behind, and a rename that took place after all.
  EXPECT_EQ(HostFiles(), before);

  // These lead back into the device.
  for (const char* path : {"save:\\..\\new1", "save:\\a\\..\\..\\..\\new2", "save:/new3"}) {
    // There is no folder "a", and none is needed: ".." is removed as text before anything is
    // looked up, so the second path is simply "save:\new2".
    ASSERT_EQ(Open(path, FileDisposition::kCreate, &file), X_STATUS_SUCCESS) << path;
    file->Destroy();
  }
  std::set<std::string> after = before;
  after.insert({"save/new1", "save/new2", "save/new3"});
  EXPECT_EQ(HostFiles(), after);
}

TEST_F(VirtualFileSystemTest, DispositionsDecideWhatHappens) {
  using D = FileDisposition;
  using A = FileAction;
  struct Case {
    int line;
    D disposition;
    bool exists;
    X_STATUS status;
    A action;
    const char* content;  // null when there is no file afterwards
  };
  // Each disposition appears twice, with the file there and without it. An existing file starts as
  // "old", so empty content afterwards shows that it was truncated.
  const Case cases[] = {
      {__LINE__, D::kSupersede, true, X_STATUS_SUCCESS, A::kSuperseded, ""},
      {__LINE__, D::kSupersede, false, X_STATUS_SUCCESS, A::kCreated, ""},
      {__LINE__, D::kOpen, true, X_STATUS_SUCCESS, A::kOpened, "old"},
      {__LINE__, D::kOpen, false, X_STATUS_NO_SUCH_FILE, A::kDoesNotExist, nullptr},
      {__LINE__, D::kCreate, true, X_STATUS_OBJECT_NAME_COLLISION, A::kExists, "old"},
      {__LINE__, D::kCreate, false, X_STATUS_SUCCESS, A::kCreated, ""},
      {__LINE__, D::kOpenIf, true, X_STATUS_SUCCESS, A::kOpened, "old"},
      {__LINE__, D::kOpenIf, false, X_STATUS_SUCCESS, A::kCreated, ""},
      {__LINE__, D::kOverwrite, true, X_STATUS_SUCCESS, A::kOverwritten, ""},
      {__LINE__, D::kOverwrite, false, X_STATUS_NO_SUCH_FILE, A::kDoesNotExist, nullptr},
      {__LINE__, D::kOverwriteIf, true, X_STATUS_SUCCESS, A::kOverwritten, ""},
      {__LINE__, D::kOverwriteIf, false, X_STATUS_SUCCESS, A::kCreated, ""},
  };
  for (const Case& c : cases) {
    // Removing the file first makes the rows independent of each other. It is no error if the file
    // is already missing.
    std::filesystem::remove(host_ / "save/old");
    if (c.exists) WriteText(host_ / "save/old", "old");
    File* file;
    FileAction action;
    EXPECT_EQ(file_system_.OpenFile(nullptr, "save:\\old", c.disposition, kReadAndWrite, false,
                                    true, &file, &action),
              c.status)
        << "line " << c.line;
    EXPECT_EQ(action, c.action) << "line " << c.line;
    EXPECT_EQ(file != nullptr, c.status == X_STATUS_SUCCESS) << "line " << c.line;
    if (file) file->Destroy();
    // Existence is checked separately, because the content check expects an empty string both for
    // an empty file and for a missing one.
    EXPECT_EQ(exists(host_ / "save/old"), c.content != nullptr) << "line " << c.line;
    EXPECT_EQ(ReadText(host_ / "save/old"), c.content ? c.content : "") << "line " << c.line;
  }
}

TEST_F(VirtualFileSystemTest, OpensFoldersAndFilesAsAskedFor) {
  Entry* const data = file_system_.ResolvePath("game:\\Data");
  struct Case {
    int line;
    Entry* root;
    const char* path;
    bool is_directory, is_non_directory;
    X_STATUS status;
  };
  // With a root entry, the path stays below it. An empty path opens the root entry itself,
  // "..\default.xex" is looked for inside Data, and "game:" is no longer at the start of the
  // joined path, so it is not taken as a link.
  const Case cases[] = {
      {__LINE__, nullptr, "game:\\Data", false, false, X_STATUS_SUCCESS},
      {__LINE__, nullptr, "game:\\Data", true, false, X_STATUS_SUCCESS},
      {__LINE__, nullptr, "game:\\Data", false, true, X_STATUS_FILE_IS_A_DIRECTORY},
      {__LINE__, nullptr, "game:\\default.xex", true, false, X_STATUS_NOT_A_DIRECTORY},
      {__LINE__, data, "file.bin", false, true, X_STATUS_SUCCESS},
      {__LINE__, data, "", true, false, X_STATUS_SUCCESS},
      {__LINE__, data, "..\\default.xex", false, false, X_STATUS_NO_SUCH_FILE},
      {__LINE__, data, "game:\\default.xex", false, false, X_STATUS_NO_SUCH_FILE},
  };
  for (const Case& c : cases) {
    File* file;
    FileAction action;
    EXPECT_EQ(file_system_.OpenFile(c.root, c.path, FileDisposition::kOpen, kAccessGenericRead,
                                    c.is_directory, c.is_non_directory, &file, &action),
              c.status)
        << "line " << c.line;
    // OpenFile sets the pointer to null before anything else, so this test is sound for the
    // failing rows too.
    if (file) file->Destroy();
  }

  File* file;
  FileAction action;
  // With is_directory set, kCreate makes a folder instead of a file, which the check on the host
  // confirms.
  ASSERT_EQ(file_system_.OpenFile(nullptr, "save:\\folder", FileDisposition::kCreate,
                                  kAccessGenericRead, true, false, &file, &action),
            X_STATUS_SUCCESS);
  file->Destroy();
  EXPECT_TRUE(is_directory(host_ / "save/folder"));
}

TEST_F(VirtualFileSystemTest, OneOfManyCreatesAFile) {
  // Each round uses a new name, so the four threads compete for a file that does not exist yet.
  // Repeating it gives the race more chances to show.
  for (int round = 0; round < 20; ++round) {
    std::atomic<int> created = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        File* file;
        if (Open("save:\\" + std::to_string(round), FileDisposition::kCreate, &file) ==
            X_STATUS_SUCCESS) {
          ++created;
          file->Destroy();
        }
      });
    }
    // The threads refer to the counter and the round by reference, so they must end before either
    // changes or goes away.
    for (std::thread& thread : threads) thread.join();
    // The losers must get a failure: kCreate may not open the file that another thread has just
    // made.
    ASSERT_EQ(created, 1);
  }
}

TEST_F(VirtualFileSystemTest, OpenFilesOutliveTheirDevice) {
  File* file;
  ASSERT_EQ(Open("save:\\old", FileDisposition::kOpen, &file), X_STATUS_SUCCESS);
  // No device has this mount path, so nothing is removed.
  EXPECT_FALSE(file_system_.UnregisterDevice("\\Device\\Content\\2\\"));
  // The mount path is compared whole apart from case, so the backslash at the end has to be given
  // as it was when mounting.
  EXPECT_TRUE(file_system_.UnregisterDevice("\\Device\\Content\\1\\"));
  // The link is still registered, but the path it leads to no longer belongs to any device.
  EXPECT_FALSE(file_system_.ResolvePath("save:\\old"));
  size_t count;
  // The open file holds a share of the device, so both writing and the walk up the entry's parents
  // below still work.
  EXPECT_EQ(file->WriteSync("new", 3, 0, &count), X_STATUS_SUCCESS);
  EXPECT_EQ(file->entry()->absolute_path(), "\\Device\\Content\\1\\old");
  file->Destroy();
  EXPECT_EQ(ReadText(host_ / "save/old"), "new");
}

}  // namespace
}  // namespace orvane::filesystem
