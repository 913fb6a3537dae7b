/*
 * Calls the content exports as a game would and checks three things: the result codes, the
 * dispositions and the folders on the host's disk. The fixture's helpers put the arguments into
 * guest blocks, call one export and read back what it wrote, so that a test compares plain values.
 * One test runs random calls against a small model of the rules, and the others pin down single
 * cases such as odd names, shared folders, read-only folders, threads and overlapped calls. A root
 * stays mounted until it is closed, so tests close it before they rename or delete what lies under
 * it.
 */
#include <orvane/ppc/global_region.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <barrier>
#include <future>
#include <map>
#include <random>
#include <set>

#include "kernel/xam/testing/xam_test.h"
#include "testing/hardships.h"

// In place of the system's: a disk may take its time.
static std::atomic<int> folders_made_in_region = 0;
// Defined in the program itself, this takes the place of the C library's function for callers that
// link to it dynamically. It adds 1 for each folder made while the calling thread holds the global
// mutex, and 0 otherwise.
extern "C" int mkdir(const char* path, mode_t mode) noexcept {
  folders_made_in_region += orvane::runtime::GetGlobalCriticalMutex().IsHeldByCaller();
  // The bare system call, since a call of mkdir would end up here again. It returns -1 and sets
  // errno on failure, as callers of mkdir expect.
  return static_cast<int>(syscall(SYS_mkdir, path, mode));
}

namespace orvane::testing {
namespace {

// The display name has 128 units of two bytes from offset 8, so the file name starts at 8 + 256 =
// 264. It has 42 bytes there, and neither needs a terminator when it fills its field.
struct Record : GuestBlock {
  explicit Record(std::string_view file_name, uint32_t type = 1, std::u16string_view display = u"")
      : GuestBlock{1, type} {
    At(8).Put(display);
    At(264).Put(file_name);
    At(320).Put({0xFFFFFFFF});  // only the long form reaches here
  }
};

using Created = std::pair<uint64_t, uint32_t>;  // the result and the disposition

struct XamContent : XamTest {
  // The disposition starts as 9, a value no test expects, so a 0 in the returned pair shows that
  // the export wrote it, also when it failed.
  static Created Create(std::string_view root, GuestPlace record, uint32_t flags,
                        bool is_long = false) {
    const GuestBlock name(root), out{9};
    const uint64_t result = is_long
                                ? Call(__imp__XamContentCreateInternal, name, record, flags, out)
                                : Call(__imp__XamContentCreate, 0, name, record, flags, out);
    return {result, out.Word()};
  }
  static uint64_t CloseRoot(std::string_view root) {
    return Call(__imp__XamContentClose, GuestBlock(root));
  }
  // Asks for one item at a time until a call gives anything but 0. A multiset keeps duplicates, so
  // a save that is listed twice makes a comparison fail.
  std::multiset<std::string> List(uint32_t type) {
    const GuestBlock out, item;
    EXPECT_EQ(Call(__imp__XamContentCreateEnumerator, 0, 0, type, 0, 1, 0, out), 0u);
    std::multiset<std::string> names;
    while (Call(__imp__XamEnumerate, out.Word(), 0, item) == 0) names.insert(item.At(264).Text());
    Close(out.Word());
    return names;
  }
  // Every path below the folder that holds the content root, with the content of files.
  std::map<std::string, std::string> Files() {
    // Folders map to an empty text. Two such maps are equal only if nothing was added, removed or
    // rewritten between them.
    std::map<std::string, std::string> files;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(title_.user_data().parent_path())) {
      files[entry.path()] = entry.is_regular_file() ? ReadText(entry) : "";
    }
    return files;
  }
  // Only for saves of type 1 in the player's own folder; those shared by all players have their
  // headers elsewhere.
  std::filesystem::path HeaderOf(std::string_view name) {
    return title_.state().content_manager()->ResolvePackageHeaderPath(name, xuid(), 0xFFFFFFFF, 1);
  }
};

// The rules of the exports without a disk: which packages exist, and which package each root has
// open. Its methods return the error codes that the exports must give for the same calls.
struct Model {
  using Package = std::pair<uint32_t, std::string>;  // its type and name

  uint32_t Delete(const Package& package) {
    // A package that is open under any root cannot be deleted, and this comes before the question
    // whether it exists.
    for (const auto& [root, mounted] : roots) {
      if (mounted == package) return 5;
    }
    return packages.erase(package) ? 0 : 2;
  }
  Created Create(const std::string& root, const Package& package, uint32_t flags) {
    // The order of these checks decides which error wins. Flags 0 and 6 give 87 whatever exists,
    // and a failure up to here leaves the root as it was.
    if (flags < 1 || flags > 5) return {87, 0};
    if (flags == 1 && packages.contains(package)) return {183, 0};
    if ((flags == 3 || flags == 5) && !packages.contains(package)) return {3, 0};
    if (flags == 2 || flags == 5) {
      // The root is closed first, so a package open only there can be deleted and made anew with
      // disposition 1. If another root has it open too, Delete gives 5, the package stays, and the
      // call opens it with disposition 2.
      roots.erase(root);
      Delete(package);
    }
    const uint32_t disposition = packages.contains(package) ? 2 : 1;
    // emplace keeps what the root already has. The same package again is a success, while another
    // one gives 183 with the disposition it would have had, and is not created.
    if (roots.emplace(root, package).first->second != package) return {183, disposition};
    packages.insert(package);
    return {0, disposition};
  }

  std::set<Package> packages;
  std::map<std::string, Package> roots;
};

TEST_F(XamContent, RandomCallsEqualAModel) {
  // The seed is fixed, so a failing round comes again in the same build.
  std::mt19937 random(24);
  const auto pick = [&](uint32_t count) { return static_cast<uint32_t>(random() % count); };
  Model model;
  for (int round = 0; round < Rounds(2000, 10'000); ++round) {
    SCOPED_TRACE(round);
    // Three roots and six packages, two types with three names each, are few enough that calls
    // often meet one that is open or exists already.
    const std::string root = "root" + std::to_string(pick(3));
    const Model::Package package(1 + pick(2), "save" + std::to_string(pick(3)));
    const Record record(package.second, package.first);
    // Of eight actions, 0 to 3 create, 4 and 5 close, 6 deletes and 7 lists.
    if (const uint32_t action = pick(8); action < 4) {
      const uint32_t flags = pick(7);
      // The model never sees the bit of value 16 or the choice of the long form, so neither may
      // change the outcome.
      ASSERT_EQ(Create(root, record, flags | pick(2) << 4, pick(2)),
                model.Create(root, package, flags));
    } else if (action < 6) {
      ASSERT_EQ(CloseRoot(root), model.roots.erase(root) ? 0u : 2u);
    } else if (action == 6) {
      ASSERT_EQ(pick(2) ? Call(__imp__XamContentDelete, 0, record)
                        : Call(__imp__XamContentDeleteInternal, record),
                model.Delete(package));
    } else {
      std::multiset<std::string> names;
      for (const auto& [type, name] : model.packages) {
        if (type == package.first) names.insert(name);
      }
      ASSERT_EQ(List(package.first), names);
    }
  }
}

TEST_F(XamContent, HostileNamesChangeNothing) {
  ASSERT_EQ(Create("save", Record("kept"), 1), Created(0, 1));
  CloseRoot("save");
  // A save lies four folders below this one's parent: user data, player, title and type. The name
  // "../../../../x" would therefore lead exactly here, where a picture waits to be read or
  // overwritten.
  const std::filesystem::path outside = title_.user_data().parent_path() / "x";
  std::filesystem::create_directory(outside);
  WriteText(outside / "__thumbnail.png", "marker");
  const auto before = Files();

  for (const std::string& name : std::initializer_list<std::string>{
           "", ".", "..", "../../../../x", "..\\..\\x", "kept/..", outside, "a\xFF"}) {
    SCOPED_TRACE(name);
    // Cut to the 42 bytes of the field, since the absolute path may be longer. The display name is
    // half of a surrogate pair and thus no valid text.
    const Record record(name.substr(0, 42), 1, u"\xDC00");
    for (const bool is_long : {false, true}) {
      // Flags that may create are refused with 5, and those that need an existing save find none
      // and give 3.
      for (const uint32_t flags : {1, 2, 4})
        EXPECT_EQ(Create("save", record, flags, is_long).first, 5u);
      for (const uint32_t flags : {3, 5})
        EXPECT_EQ(Create("save", record, flags, is_long).first, 3u);
    }
    const GuestBlock buffer, size{99};
    EXPECT_EQ(Call(__imp__XamContentDelete, 0, record), 2u);
    EXPECT_EQ(Call(__imp__XamContentDeleteInternal, record), 2u);
    EXPECT_EQ(Call(__imp__XamContentGetThumbnail, 0, record, buffer, size), 2u);
    EXPECT_EQ(Call(__imp__XamContentSetThumbnail, 0, record, buffer, 9), 2u);
    EXPECT_EQ(Call(__imp__XamContentGetCreator, 0, record, buffer), 3u);
  }
  // A root that is mounted for something else is taken, in whatever case it is written. The third
  // is the first byte of a two-byte UTF-8 sequence without the second.
  for (const auto& [root, error] : {std::pair{"game", 183u}, {"GAME", 183u}, {"\xC3", 87u}}) {
    for (const uint32_t flags : {2, 3, 4, 5}) {
      EXPECT_EQ(Create(root, Record("kept"), flags), Created(error, 0)) << root;
    }
    EXPECT_EQ(CloseRoot(root), 2u);
  }
  // Flags 2 and 5 close their root before they open it again, which must not happen to the game's
  // own.
  EXPECT_NE(title_.file_system().ResolvePath("game:\\default.xex"), nullptr);
  EXPECT_EQ(Files(), before);

  // The header of a save that somebody has passed on
  std::string header = ReadText(HeaderOf("kept"));
  // The display name now starts with a lone surrogate, and the 13 characters of the path replace
  // the name at 264. The list must still give the name "kept".
  WriteText(HeaderOf("kept"), header.replace(8, 2, "\xD8\x01").replace(264, 13, "../../../../x"));
  EXPECT_THAT(List(1), ElementsAre("kept"));
  // At 100 bytes the header ends within the display name, before the file name begins.
  WriteText(HeaderOf("kept"), header.substr(0, 100));
  EXPECT_THAT(List(1), ElementsAre("kept"));
}

TEST_F(XamContent, ASaveWhoseHeaderCannotBeWrittenIsOpenAllTheSame) {
  // A folder that is not empty stands where the header should go, so no file can be opened or
  // renamed to that path.
  std::filesystem::create_directories(HeaderOf("first") / "in the way");
  const CapturedLog log(log::krnl_category(), LogLevel::kError);
  EXPECT_EQ(Create("save", Record("first"), 1), Created(0, 1));
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("header of 'first'")));
  // The root still has the first save open. The second is refused with the disposition of a new
  // one, and leaves no header behind.
  EXPECT_EQ(Create("save", Record("second"), 1), Created(183, 1));
  EXPECT_FALSE(std::filesystem::exists(HeaderOf("second")));
}

TEST_F(XamContent, ASaveThatLacksAHeaderGetsItWhenItMayBeCreated) {
  const Record record("save");
  const GuestBlock picture("picture");
  // Setting a picture is enough to make the save exist, but writes no header. Flag 3 then opens it
  // and leaves it so, while flag 4, which may create, adds the header.
  EXPECT_EQ(Call(__imp__XamContentSetThumbnail, 0, record, picture, 7), 0u);
  EXPECT_EQ(Create("save", record, 3), Created(0, 2));
  CloseRoot("save");
  EXPECT_THAT(List(1), ElementsAre("save"));
  EXPECT_FALSE(std::filesystem::exists(HeaderOf("save")));
  EXPECT_EQ(Create("save", record, 4), Created(0, 2));
  EXPECT_TRUE(std::filesystem::exists(HeaderOf("save")));
}

TEST_F(XamContent, OverlappedCallsCompleteLater) {
  // Both names fill their fields to the last unit. The item that comes back has all 42 bytes of
  // the file name but 127 units of the display name, as the last one goes to the terminator.
  const Record record(std::string(42, 'n'), 1, std::u16string(128, u'd'));
  const GuestBlock root("save"), out{9, 9}, items;
  const Overlapped block;
  EXPECT_EQ(Call(__imp__XamContentCreateEx, 0, root, record, 1, out, out.At(4), 0, 0, block), 997u);
  // The block holds the result, the extended error and a length, which here is the disposition. An
  // error code is extended to 0x80070000 plus itself: 183 is 0xB7, hence 0x800700B7 below.
  EXPECT_THAT(block.Await(), ElementsAre(0, 0, 1));
  EXPECT_THAT(out.Words(2), ElementsAre(1, 0));
  Call(__imp__XamContentCreate, 0, root, record, 1, 0, 0, block);
  EXPECT_THAT(block.Await(), ElementsAre(183, 0x800700B7, 0));

  Call(__imp__XamContentCreateEnumerator, 0, 1, 1, 0, 2, out, out.At(4));
  // Room for the two items asked for, at 308 bytes each.
  EXPECT_EQ(out.Word(), 616u);
  Call(__imp__XamEnumerate, out.Word(4), 0, items, 0, 0, block);
  EXPECT_THAT(block.Await(), ElementsAre(0, 0, 1));
  EXPECT_EQ(items.At(8).WideText(), std::u16string(127, u'd'));
  EXPECT_EQ(items.At(264).Text(), std::string(42, 'n'));
  EXPECT_EQ(Call(__imp__XamEnumerate, out.Word(4), 0, items, 0, 0, block), 997u);
  // Closed before the block is awaited: the pending call still completes, with 18 for no more
  // items, and only a later call finds the handle invalid.
  Close(out.Word(4));
  EXPECT_THAT(block.Await(), ElementsAre(18, 0x80070012, 0));
  EXPECT_EQ(Call(__imp__XamEnumerate, out.Word(4), 0, items), 6u);
}

TEST_F(XamContent, OfThreadsThatOpenAlwaysOneCreatesAndTheOthersOpen) {
  constexpr int kThreads = 4;
  for (int round = 0; round < Rounds(30, 1000); ++round) {
    // A new name for each round, as only a save that does not exist yet can be created.
    const Record record("save" + std::to_string(round));
    std::barrier start(kThreads);
    std::vector<std::future<Created>> calls;
    for (int i = 0; i < kThreads; ++i) {
      // Each thread has a root of its own, so that closing it does not close another's.
      calls.push_back(std::async(std::launch::async, [&, root = std::to_string(i)] {
        start.arrive_and_wait();
        const Created created = Create(root, record, 4);
        CloseRoot(root);
        return created;
      }));
    }
    // Sorted, so the one creator comes first whichever thread it was.
    std::multiset<Created> results;
    for (auto& call : calls) results.insert(call.get());
    ASSERT_THAT(results, ElementsAre(Created(0, 1), Created(0, 2), Created(0, 2), Created(0, 2)));
  }
}

TEST_F(XamContent, NewSavesJoinThoseThatWereCopiedInAnotherCase) {
  Create("old", Record("old"), 1);
  CloseRoot("old");
  // Linux file systems usually tell case apart, so these folders are found only by a search that
  // ignores it.
  const std::filesystem::path owner = title_.user_data() / "b13ebabebabebabe";
  rename(title_.user_data() / "B13EBABEBABEBABE", owner);
  rename(owner / "4F560001/Headers", owner / "4F560001/headers");
  EXPECT_THAT(List(1), ElementsAre("old"));
  EXPECT_EQ(Create("new", Record("new"), 1), Created(0, 1));
  EXPECT_THAT(List(1), ElementsAre("new", "old"));
}

TEST_F(XamContent, SavesThatWereCopiedToAllPlayersAreAnyones) {
  const Record record("save");
  const GuestBlock word;
  const std::filesystem::path own = title_.user_data() / "B13EBABEBABEBABE";
  const std::filesystem::path everyones = title_.user_data() / "0000000000000000";
  EXPECT_EQ(Create("save", record, 1), Created(0, 1));
  CloseRoot("save");
  // The player now has no folder, and the save lies only in the one for all.
  rename(own, everyones);
  EXPECT_THAT(List(1), ElementsAre("save"));
  for (const uint32_t flags : {3, 4}) {
    EXPECT_EQ(Create("save", record, flags), Created(0, 2));
    EXPECT_NE(title_.file_system().ResolvePath("save:\\"), nullptr);
    CloseRoot("save");
  }
  EXPECT_EQ(Create("save", record, 1), Created(183, 0));
  EXPECT_EQ(Call(__imp__XamContentGetCreator, 0, record, word), 0u);
  // Neither opening the shared save nor the refused creation made a folder for the player.
  EXPECT_FALSE(exists(own));

  // With a copy in both places the player's own goes first, and the shared one shows through
  // afterwards.
  copy(everyones, own, std::filesystem::copy_options::recursive);
  EXPECT_EQ(Call(__imp__XamContentDelete, 0, record), 0u);  // the player's own
  EXPECT_THAT(List(1), ElementsAre("save"));
  // A new one takes the other's place, also when the player's own folder takes none.
  remove_all(own);
  // A link that leads nowhere: the name is taken, yet no folder can be made below it.
  create_symlink("/nowhere", own);
  EXPECT_EQ(Create("save", record, 2), Created(0, 1));
  CloseRoot("save");
  EXPECT_TRUE(exists(everyones / "4F560001/Headers/00000001/save.header"));
  EXPECT_EQ(Call(__imp__XamContentDelete, 0, record), 0u);
  EXPECT_THAT(List(1), ElementsAre());
}

TEST_F(XamContent, WhatAllPlayersMayOnlyReadGivesWayToASaveOfThePlayersOwn) {
  const Record save("save"), map("map", 2);
  for (const Record& record : {std::cref(save), std::cref(map)}) {
    EXPECT_EQ(Create("save", record, 1), Created(0, 1));
    CloseRoot("save");
  }
  const std::filesystem::path everyones = title_.user_data() / "0000000000000000/4F560001";
  const std::filesystem::path own = title_.user_data() / "B13EBABEBABEBABE/4F560001/00000001";
  // Possible only because the map, of a type that is shared from the start, has already made the
  // target's parent folder.
  rename(own, everyones / "00000001");
  WriteText(everyones / "00000001/save/score", "1234");
  // Changes folders only, since adding and removing entries depends on the folder's permissions
  // and not on the file's.
  const auto set_permissions = [](const std::filesystem::path& folder, unsigned mode) {
    permissions(folder, std::filesystem::perms(mode));
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      if (entry.is_directory()) permissions(entry.path(), std::filesystem::perms(mode));
    }
  };
  // First everything is opened to the other user and then the shared part closed. The other order
  // would undo the lock.
  set_permissions(title_.user_data().parent_path(), 0777);
  set_permissions(everyones, 0555);
  {
    // Permission bits do not hold back root, so these checks need a user whom they bind.
    const OrdinaryUser user;
    EXPECT_EQ(Create("save", save, 1), Created(183, 0));
    EXPECT_EQ(Create("save", save, 3), Created(0, 2));
    EXPECT_EQ(Create("another", save, 2), Created(0, 2));  // as any that is open
    CloseRoot("another");
    CloseRoot("save");
    EXPECT_EQ(Call(__imp__XamContentDelete, 0, save), 5u);
    for (const uint32_t make_anew : {2, 5}) {
      SCOPED_TRACE(make_anew);
      // The shared save cannot be removed, so an empty one of the player's own covers it:
      // disposition 1, and one entry in the list. Deleting that one uncovers the shared save for
      // the next flag.
      EXPECT_EQ(Create("save", save, make_anew), Created(0, 1));
      CloseRoot("save");
      EXPECT_TRUE(is_empty(own / "save"));
      EXPECT_THAT(List(1), ElementsAre("save"));
      EXPECT_EQ(Call(__imp__XamContentDelete, 0, save), 0u);
      EXPECT_THAT(List(1), ElementsAre("save"));
    }
    EXPECT_EQ(Create("save", map, 2), Created(0, 2));  // of which nobody has their own
  }
  EXPECT_EQ(ReadText(everyones / "00000001/save/score"), "1234");
  // Without write permission on the folders their entries could not be removed.
  set_permissions(everyones, 0777);
}

TEST_F(XamContent, WhatAllPlayersShareNamesNobodyInItsHeader) {
  const Record record("map", 2);
  // These eight bytes lie beyond the 308 of the short form, hence the long call below.
  record.At(312).Put({0xFFFFFFFF, 0xFFFFFFFF});  // the caller
  EXPECT_EQ(Create("map", record, 1, /*is_long=*/true), Created(0, 1));
  const std::string header =
      ReadText(title_.user_data() / "0000000000000000/4F560001/Headers/00000002/map.header");
  EXPECT_EQ(header.substr(312, 8), std::string(8, '\0'));
}

TEST_F(XamContent, NobodyWaitsForTheDiskOfANewSave) {
  // The count runs through the whole process, so only its growth during this call matters.
  const int before = folders_made_in_region;
  EXPECT_EQ(Create("save", Record("save"), 1), Created(0, 1));
  EXPECT_EQ(folders_made_in_region, before);
}

TEST_F(XamContent, ThumbnailsAndCreators) {
  const Record record("save");
  // The size is one less than the seven bytes of the picture. The first attempt fails with 122,
  // leaves the buffer alone and stores 7, with which the second succeeds.
  const GuestBlock picture("picture"), buffer, size{6};
  Create("save", record, 1);
  EXPECT_EQ(Call(__imp__XamContentSetThumbnail, 0, record, picture, 7), 0u);
  EXPECT_EQ(Call(__imp__XamContentSetThumbnail, 0, record, picture, 0xFFFFFFFF), 87u);
  EXPECT_EQ(Call(__imp__XamContentGetThumbnail, 0, record, buffer, size), 122u);
  EXPECT_EQ(buffer.Text(), "");
  EXPECT_EQ(Call(__imp__XamContentGetThumbnail, 0, record, buffer, size), 0u);  // now with 7
  EXPECT_EQ(buffer.Text(), "picture");
  EXPECT_EQ(Call(__imp__XamContentGetCreator, 0, record, size, buffer), 0u);
  EXPECT_EQ(size.Word(), 1u);
  EXPECT_EQ(buffer.Long(), xuid());
}

TEST_F(XamContent, ThereAreTwoDevices) {
  const GuestBlock out, items;
  EXPECT_EQ(Call(__imp__XamContentCreateDeviceEnumerator, 0, 0, 4, out, out.At(4)), 0u);
  EXPECT_EQ(Call(__imp__XamGetPrivateEnumStructureFromHandle, out.Word(4), out.At(8)), 0u);
  EXPECT_THAT(out.Follow(8).Words(6), ElementsAre(0xFE, 0x2000A, 0x20009, 0xFE, 4, 0));
  // The call for the private structure took the handle a second time, so it outlives this close.
  Close(out.Word(4));  // once of twice
  EXPECT_EQ(Call(__imp__XamEnumerate, out.Word(4), 0, items, 0, out.At(8)), 0u);
  // Four items were asked for, which makes 320 bytes at 80 each, but only two devices come. The
  // second starts at 80, and its name at 104.
  EXPECT_THAT(out.Words(3), ElementsAre(320, out.Word(4), 2));
  EXPECT_THAT(items.Words(6), ElementsAre(1, 1, 5, 0, 0, 0xC0000000));
  EXPECT_EQ(items.At(104).WideText(), u"Dummy ODD");

  // The name has nine characters and needs a tenth unit for its terminator.
  EXPECT_EQ(Call(__imp__XamContentGetDeviceName, 1, out, 9), 122u);
  EXPECT_EQ(Call(__imp__XamContentGetDeviceName, 1, out, 10), 0u);
  EXPECT_EQ(out.WideText(), u"Dummy HDD");
  EXPECT_EQ(Call(__imp__XamContentCreateEnumerator, 0, 3, 1, 0, 1, out, items), 0x80070057u);
  const Overlapped block;
  EXPECT_EQ(Call(__imp__XamContentGetDeviceState, 3, block), 997u);
  EXPECT_THAT(block.Await(), ElementsAre(1627, 1167, 0));
}

}  // namespace
}  // namespace orvane::testing
