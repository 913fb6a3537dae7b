// The music player and the two small apps.
#include "kernel/xam/apps/testing/apps_test.h"

#include <orvane/system/xenumerator.h>
#include <orvane/system/xnotify_listener.h>

#include <thread>

namespace orvane::kernel::xam::apps {
namespace {

TEST_F(AppsTest, GiveTheirFixedAnswers) {
  const struct {
    // The buffer starts out as 7, so a first_word of 7 means that the app has not written to it.
    // App 0xFD is not registered, hence kNotFound.
    uint32_t app, message, result, first_word;
  } kCases[] = {
      {0xFC, 0x00058004, 0, 1},          {0xFC, 0x00058006, 0, 1},
      {0xFC, 0x00058007, 0x80151802, 7}, {0xFC, 0x00058020, kFailure, 7},
      {0xFC, 0x00058046, 0, 7},          {0xFE, 0x00022005, 0, 7},
      {0xFB, 0x000B0071, 0, 0},          {0xFA, 0x0007003D, kFailure, 7},
      {0xFA, 0x000B0071, kFailure, 7},   {0xFB, 0x000B0017, kFailure, 7},
      {0xFD, 0x00058004, kNotFound, 7},
  };
  for (const auto& c : kCases) {
    const uint32_t buffer = Put({7});
    EXPECT_EQ(title_.state().app_manager()->DispatchMessageSync(c.app, c.message, buffer, 4),
              c.result);
    EXPECT_EQ(WordAt(buffer), c.first_word) << std::hex << c.message;
  }
}

TEST_F(AppsTest, SurviveAddressesWhereTheGuestHasNoMemory) {
  // Twenty words with the same bad address, so that whichever of them a message takes for a
  // pointer leads to no memory.
  const Words wild(20, 0x50000000);
  for (uint32_t number = 0; number < 0x80; ++number) {
    for (const auto& [app, group] :
         {std::pair(0xFAu, 0x70000u), {0xFB, 0xB0000}, {0xFE, 0x20000}}) {
      const X_RESULT result = SendTo(app, group + number, wild);
      EXPECT_TRUE(result == 0 || result == kFailure || result == kInvalidArgument ||
                  result == kNotFound || result == 0xC0000023);
      // The same message without a block, though with a length of 64. The result does not matter,
      // just that the call returns.
      title_.state().app_manager()->DispatchMessageSync(app, group + number, 0, 64);
    }
  }
}

TEST_F(AppsTest, WalkAnEnumerator) {
  const auto items = system::make_object<system::XStaticEnumerator<be_u32>>(&title_.state(), 3);
  for (uint32_t item : {5, 6, 7}) *items->AppendItem() = item;
  const uint32_t out = Put({9, 9, 9, 9}), has_items = Put();
  const auto enumerate = [&](X_HANDLE handle) {
    // The handle is passed through guest memory: the block holds the address of a pair whose
    // second word is the handle.
    return SendTo(0xFE, 0x0002000E, {0, 0, Put({0, handle}), out, 16, 0, has_items, 0});
  };
  EXPECT_EQ(enumerate(0xF8001230), kInvalidArgument);
  // A bad handle must leave the output as it was.
  EXPECT_EQ(WordAt(out), 9u);
  EXPECT_EQ(enumerate(items->handle()), 0u);
  // Three items fill 12 of the 16 bytes, and the last word is cleared from 9 to 0.
  EXPECT_EQ(Get(out, 4), (Words{5, 6, 7, 0}));
  // A flag and not a count: it is 1 although three items came.
  EXPECT_EQ(WordAt(has_items), 1u);
  // The items came in one go, so the second call reports the end and clears the buffer.
  EXPECT_EQ(enumerate(items->handle()), 0x80070012u);
  EXPECT_EQ(WordAt(out), 0u);
}

TEST_F(AppsTest, PlayAPlaylistInThought) {
  enum : uint32_t { kPlay = 2, kContinue, kStop, kPause, kNext, kPrevious, kInfo = 0xE };
  enum : uint32_t { kCreateList = 0xD, kDeleteList = 0x13, kSetController = 0x1A };
  const auto xmp = [&](uint32_t number, const Words& block = {}) {
    return SendTo(0xFA, 0x00070000 + number, block);
  };
  const auto listener = system::make_object<system::XNotifyListener>(&title_.state());
  listener->Initialize(1 << 5, 10);
  // Of each the last digit of its id, then its data.
  const auto heard = [&] {
    Words all;
    for (uint32_t id, data; listener->DequeueNotification(&id, &data);) {
      // A notification whose id ends in 2 and whose data is 1 becomes 21.
      all.push_back(id % 16 * 10 + data);
    }
    return all;
  };
  // Drops what was queued at the start, so that the first step hears just its own notifications.
  heard();

  const uint32_t long_title = Put(Words(30, 0x00610062)), artist = Put({0x00780000});
  // Three songs of nine words each. Only the third, from word 18, gets a title, an artist and a
  // length, so the details read later can come from no other song.
  Words songs(27);
  songs[18 + 1] = long_title, songs[18 + 3] = artist, songs[18 + 7] = 180;
  const uint32_t list = Put(), empty = Put(), handles = Put(), out = Put(), info = Put();
  EXPECT_EQ(xmp(kCreateList, {0, list, 0, Put(songs), 3, 0, 0, handles, out}), 0u);
  EXPECT_EQ(WordAt(out), list);
  EXPECT_EQ(Get(handles, 3), (Words{2, 3, 4}));
  xmp(kCreateList, {0, empty, 0, 0, 3, 0, 0, 0, out});
  EXPECT_EQ(WordAt(empty), 3u);

  // The steps build on one another, so their order matters. The player starts idle, plays an empty
  // list, then the real one, where going back from the first song leads round to the last.
  // Deleting the list that plays stops it, which gives 10. After kSetController, playing still
  // succeeds but is no longer announced.
  const struct {
    int line;
    uint32_t message;
    Words block;
    X_RESULT result;
    Words notifications;
  } kSteps[] = {
      {__LINE__, kPause, {}, 0, {10}},
      {__LINE__, kNext, {}, kNotFound, {}},
      {__LINE__, kPlay, {0, empty}, 0, {11, 21}},
      {__LINE__, kPrevious, {}, kNotFound, {}},
      {__LINE__, kInfo, {0, 0, info}, kFailure, {}},
      {__LINE__, kPlay, {0, list}, 0, {11, 21}},
      {__LINE__, kPause, {}, 0, {12}},
      {__LINE__, kContinue, {}, 0, {11}},
      {__LINE__, kPrevious, {}, 0, {11}},
      {__LINE__, kInfo, {0, 0, info}, 0, {}},
      {__LINE__, kDeleteList, {0, list}, 0, {10}},
      {__LINE__, kPlay, {0, list}, kNotFound, {}},
      {__LINE__, kSetController, {0, 0, 0}, 0, {31}},
      {__LINE__, kPlay, {0, empty}, 0, {}},
  };
  for (const auto& step : kSteps) {
    EXPECT_EQ(xmp(step.message, step.block), step.result) << "line " << step.line;
    EXPECT_EQ(heard(), step.notifications) << "line " << step.line;
  }
  // The handle of the third song, which kPrevious reached from the first.
  EXPECT_EQ(WordAt(info), 4u);
  // The title of 60 characters has been cut: its last two letters stand at 612, and zeros follow.
  EXPECT_EQ(Get(info + 612, 2), (Words{0x00610062, 0}));
  EXPECT_EQ(WordAt(info + 656), 0x00780000u);
  EXPECT_EQ(WordAt(info + 780), 180u);
}

// Races kPlay against kDelete. A list must not start playing once it is deleted, and deleting it
// while it plays must stop it.
TEST_F(AppsTest, PlayNoPlaylistThatAnotherThreadHasDeleted) {
  enum : uint32_t { kPlay = 0x70002, kNext = 0x70006, kCreate = 0x7000D, kDelete = 0x70013 };
  const uint32_t list = Put(), songs = Put();
  for (int round = 0; round < 100; ++round) {
    SendTo(0xFA, kCreate, {0, list, 0, songs, 2, 0, 0, 0, 0});
    {
      // Joined at the end of the inner block, so the deletion is complete before the check. The
      // loop below ends when playing fails because the list is gone.
      const std::jthread deleter([&] { SendTo(0xFA, kDelete, {0, list}); });
      while (SendTo(0xFA, kPlay, {0, list}) == 0) std::this_thread::yield();
    }
    // The list has two songs, so kNext would succeed if it were still playing.
    ASSERT_EQ(SendTo(0xFA, kNext), kNotFound);
  }
}

}  // namespace
}  // namespace orvane::kernel::xam::apps
