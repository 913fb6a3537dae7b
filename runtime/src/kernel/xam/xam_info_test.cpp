// The small exports: information, the loader, notifications, tasks and voice.
#include <orvane/system/xthread.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include "kernel/xam/testing/xam_test.h"

namespace orvane::testing {
namespace {

using XamInfo = XamTest;

// Each row gives a time, the buffer's capacity in characters and the texts expected from the date
// and the clock export. The buffer starts as twelve '#', so both a missing write and a write past
// the capacity show up.
TEST_F(XamInfo, FormatsTimesByTheRulesOfTheirDate) {
  // Unix seconds become a count of 100 ns units since 1601: 11,644,473,600 seconds lie between the
  // two epochs, and a second has ten million units.
  constexpr auto kFileTime = [](uint64_t unix_time) {
    return (unix_time + 11'644'473'600) * 10'000'000;
  };
  // The capacity includes the terminator. Eleven characters just hold "07/03/2026", while five cut
  // it to "07/0" and "09:05" to "09:0". The winter row also crosses midnight: 02:07 UTC on January
  // 1 is 21:07 on December 31 five hours further west.
  const struct {
    int line;
    uint64_t time;
    uint32_t capacity;
    std::u16string date, clock;
  } kCases[] = {
      {__LINE__, kFileTime(1'783'083'900), 11, u"07/03/2026", u"09:05"},  // 13:05 UTC, in summer
      {__LINE__, kFileTime(1'767'233'220), 11, u"12/31/2025", u"21:07"},  // 02:07 UTC, in winter
      {__LINE__, kFileTime(1'783'083'900), 5, u"07/0", u"09:0"},
      {__LINE__, 0, 11, u"", u""},  // before the calendar begins, in this zone
      {__LINE__, UINT64_MAX, 11, u"", u""},
  };
  // A rule spelled out in full keeps the results independent of the machine's own zone: five hours
  // behind UTC, and four from the second Sunday in March to the first in November.
  setenv("TZ", "EST5EDT,M3.2.0,M11.1.0", 1);
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    const GuestBlock buffer(std::u16string(12, u'#'));
    // The first argument has to come back as the result.
    EXPECT_EQ(Call(__imp__XamFormatDateString, 77, c.time, buffer, c.capacity), 77u);
    EXPECT_EQ(buffer.WideText(), c.date);
    Call(__imp__XamFormatTimeString, 0, c.time, buffer, c.capacity);
    // The comparison covers the whole capacity, not just the text, so what follows a short text
    // such as "21:07" must match a block made from that text as well.
    EXPECT_EQ(buffer.Bytes(2 * c.capacity), GuestBlock(c.clock).Bytes(2 * c.capacity));
    // The '#' behind the capacity must have survived: one of them for a capacity of 11, seven for
    // a capacity of 5.
    EXPECT_EQ(buffer.At(2 * c.capacity).WideText().size(), 12 - c.capacity);
  }
  unsetenv("TZ");
}

TEST_F(XamInfo, BuildsLocators) {
  // The lone surrogate is no valid UTF-16, and it must reach the locator unchanged.
  const GuestBlock container(u"a\xD800"), resource(u"x"), out;
  // The module's handle is passed with a bit above the low 32, which must not appear in the text.
  Call(__imp__XamBuildResourceLocator, 0x1'82000000, container, resource, out, 99);
  EXPECT_EQ(out.WideText(), u"section://82000000,a\xD800#x");
  // Without a module the locator names a file on the media instead of a section, and a missing
  // resource leaves nothing after the '#'.
  Call(__imp__XamBuildResourceLocator, 0, container, 0, out, 99);
  EXPECT_EQ(out.WideText(), u"file://media:/a\xD800.xzp#");
  // Of the 17 characters one goes to the terminator, so the text is cut after 16, in the middle of
  // the file's name.
  Call(__imp__XamBuildGamercardResourceLocator, resource, out, 17);
  EXPECT_EQ(out.WideText(), u"file://media:/ga");
  // A null buffer is accepted as long as its capacity is zero. With a capacity of 9 it is an
  // invalid parameter, 87.
  EXPECT_EQ(Call(__imp__XamBuildXamResourceLocator, resource, 0, 0), 0u);
  EXPECT_EQ(Call(__imp__XamBuildXamResourceLocator, resource, 0, 9), 87u);
}

TEST_F(XamInfo, GivesThePlayersLanguage) {
  EXPECT_EQ(Call(__imp__XGetLanguage), 1u);
  ASSERT_TRUE(cvar::SetFlagByName("user_language", "3"));
  EXPECT_EQ(Call(__imp__XGetLanguage), 3u);
  // The setting outlives the test, so it is put back for those that follow.
  cvar::ResetFlag("user_language");
}

TEST_F(XamInfo, HandsOutGuestMemory) {
  // The second call must return the same address, so the schema is built once and shared by its
  // callers.
  const GuestPlace schema{static_cast<uint32_t>(Call(__imp__XamGetOnlineSchema))};
  EXPECT_EQ(Call(__imp__XamGetOnlineSchema), schema.address);
  // The first word points just behind the two leading words, and the second gives the size of what
  // is there: eleven words, 44 bytes.
  EXPECT_THAT(schema.Words(13),
              ElementsAre(schema + 8, 44, 0, 0, 0, 0x2C, 0x2C, 0x2C, 4, 0x2C, 0, 0x002C0000, 0x18));

  const GuestBlock out;
  EXPECT_EQ(Call(__imp__XamGetExecutionId, out), 0u);
  // The export stores a pointer, which Follow goes through to reach the title's id, twelve bytes
  // into the record.
  EXPECT_EQ(out.Follow(0).Word(12), RunningTitle::kTitleId);

  const uint32_t free_pages = FreePages();
  // 5000 bytes take two pages, and freeing them must return both.
  EXPECT_EQ(Call(__imp__XamAlloc, 0, 5000, out), 0u);
  EXPECT_EQ(FreePages(), free_pages - 2);
  Call(__imp__XamFree, out.Word());
  EXPECT_EQ(FreePages(), free_pages);
  // One size is more than can be had, and the other is the largest 32-bit value, which would wrap
  // around if it were rounded up. Both must give the out-of-memory HRESULT and a null pointer.
  for (const uint32_t size : {0x70000000u, 0xFFFFFFFFu}) {
    EXPECT_EQ(Call(__imp__XamAlloc, 0, size, out), 0x8007000Eu);
    EXPECT_EQ(out.Word(), 0u);
  }
  EXPECT_EQ(Call(__imp__XamAlloc, 0, 0, out), 0u);
}

TEST_F(XamInfo, KeepsLaunchData) {
  const GuestBlock data("0123456789"), out;
  EXPECT_EQ(Call(__imp__XamLoaderSetLaunchData, data, 10), 0u);
  // Neither refused call may disturb the ten bytes stored before, which the reads below still
  // find.
  EXPECT_EQ(Call(__imp__XamLoaderSetLaunchData, data, 0xFFFFFFFF), 87u);
  EXPECT_EQ(Call(__imp__XamLoaderSetLaunchData, 0, 1), 87u);
  EXPECT_EQ(Call(__imp__XamLoaderGetLaunchData, out, 4), 0u);
  EXPECT_EQ(out.Text(), "0123");
  EXPECT_EQ(Call(__imp__XamLoaderGetLaunchDataSize, out), 0u);
  EXPECT_EQ(out.Word(), 10u);
  // Storing nothing clears the data. From then on both getters answer 1168, not found, and the
  // size is still written, as zero.
  EXPECT_EQ(Call(__imp__XamLoaderSetLaunchData, 0, 0), 0u);
  EXPECT_EQ(Call(__imp__XamLoaderGetLaunchData, out, 4), 1168u);
  EXPECT_EQ(Call(__imp__XamLoaderGetLaunchDataSize, out), 1168u);
  EXPECT_EQ(out.Word(), 0u);
}

TEST_F(XamInfo, RecordsTheTitleToLaunch) {
  const std::string& running = title_.state().GetExecutableModule()->path();
  // std::size counts the literal's terminator, hence the + 1: eleven characters come off, and the
  // directory keeps its final backslash.
  const std::string beside = running.substr(0, running.size() - std::size("default.xex") + 1);
  const auto& info = kernel::xam::XamModule::Current()->launch_info();
  const CapturedLog log(log::core_category());
  // The names are an empty one, a bare one and a full path. The byte 0xFF must stay as it is in
  // the recorded path, while the log shows U+FFFD for it.
  for (const auto& [name, path] : {std::pair<const char*, std::string>{"", "game:\\default.xex"},
                                   {"f\xFF.xex", beside + "f\xFF.xex"},
                                   {"d:\\other.xex", "d:\\other.xex"}}) {
    Call(__imp__XamLoaderLaunchTitle, GuestBlock(name), 5);
    EXPECT_EQ(info.path, path);
  }
  // A null name replaces the flags but leaves the last path alone, and it adds no fourth line to
  // the log.
  Call(__imp__XamLoaderLaunchTitle, 0, 6);
  EXPECT_EQ(info.path, "d:\\other.xex");
  EXPECT_EQ(info.flags, 6u);
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("'game:\\default.xex'"), HasSubstr("f\uFFFD.xex'"),
                                       HasSubstr("'d:\\other.xex'")));
}

TEST_F(XamInfo, ListenersGetTheirNotificationsInOrder) {
  const uint64_t first = Call(__imp__XamNotifyCreateListener, 1, 99);
  const uint64_t second = Call(__imp__XamNotifyCreateListenerInternal, 1, 1, 0);
  const GuestBlock pair;
  // Asking for id 10 takes it from the middle of the queue. A second notification with that id is
  // still there in the list below, so one call removes one match.
  EXPECT_EQ(Call(__imp__XNotifyGetNext, first, 10, pair, pair.At(4)), 1u);
  EXPECT_THAT(pair.Words(2), ElementsAre(10, 1));
  // With no match, the id and the parameter are both cleared.
  EXPECT_EQ(Call(__imp__XNotifyGetNext, first, 77, pair, pair.At(4)), 0u);
  EXPECT_THAT(pair.Words(2), ElementsAre(0, 0));
  EXPECT_EQ(Call(__imp__XNotifyGetNext, first, 0, 0, pair), 0u);
  // The handle of an event, which is no listener, yields nothing.
  EXPECT_EQ(Call(__imp__XNotifyGetNext, Overlapped().event->handle(), 0, pair, 0), 0u);
  EXPECT_EQ(TakeNotifications(first), "9=1 9=0 10=1 18=0 18=0 19=0 19=0");

  Call(__imp__XamShowSigninUI);
  title_.state().BroadcastNotification(11 << 16, 0);  // of a version that is too new for any
  EXPECT_EQ(TakeNotifications(first), "10=1 9=0");
  // The second listener gets the new notifications but none of those that were waiting for the
  // first, and reading the first does not empty the second.
  EXPECT_EQ(TakeNotifications(second), "10=1 9=0");
}

TEST_F(XamInfo, TasksLeaveNothingBehind) {
  // A lambda without captures can still reach a static, but a static keeps its value when the test
  // is repeated, so it is cleared by hand.
  static std::atomic<uint64_t> sum;
  sum = 0;
  const uint32_t routine =
      title_.dispatcher().AllocateThunk([](PPCContext& ctx, uint8_t*) { sum += ctx.r3; }, 0);
  const GuestBlock token;
  // Both baselines are taken after the thunk and the token exist, so that these do not count as
  // left behind.
  const uint32_t free_pages = FreePages();
  const size_t objects = title_.state().object_table()->GetAllObjects().size();
  const auto await_at_most = [](uint32_t count) {
    while (system::XThread::CountGuestThreads() > count)
      std::this_thread::sleep_for(std::chrono::microseconds(100));
  };
  const uint64_t count = Rounds(200, 20'000);
  for (uint64_t message = 1; message <= count; ++message) {
    ASSERT_EQ(Call(__imp__XamTaskSchedule, routine, message, 0, token), 0u);
    // No more than 16 tasks may be alive before the next is scheduled, which bounds the memory
    // that they hold at once.
    await_at_most(16);
  }
  // The sum and the free pages mean something only when the last task has ended.
  await_at_most(0);
  EXPECT_EQ(token.Word(), 12345u);
  // Messages 1 to 200 add up to 20,100, so a task that was lost or ran twice would change the sum.
  EXPECT_EQ(sum, count * (count + 1) / 2);
  EXPECT_EQ(FreePages(), free_pages);

  // Large blocks go first, and then single bytes fill the gaps until neither size can be had.
  while (title_.memory().SystemAlloc(1 << 20, 32) || title_.memory().SystemAlloc(1, 32)) {
  }
  EXPECT_EQ(Call(__imp__XamTaskSchedule, routine, 0, 0, 0), X_STATUS_NO_MEMORY);
  EXPECT_EQ(Call(__imp__XamSessionCreateHandle, token), X_STATUS_NO_MEMORY);
  EXPECT_EQ(Call(__imp__XamContentCreateDeviceEnumerator, 0, 0, 1, 0, token), X_STATUS_NO_MEMORY);
  // An export that fails for want of memory must not leave a half-made object in the table.
  EXPECT_EQ(title_.state().object_table()->GetAllObjects().size(), objects);
}

TEST_F(XamInfo, VoiceIsOfflineAndSaysSoOnce) {
  // The word starts as 7, so the zero below must have been written by the failing call.
  const GuestBlock voice{7};
  EXPECT_EQ(Call(__imp__XamVoiceCreate, 0, 0, voice), 5u);
  EXPECT_EQ(voice.Word(), 0u);
  const CapturedLog log(log::krnl_category());
  // Every packet is accepted, but the log mentions the emulation at the first one alone.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Call(__imp__XamVoiceSubmitPacket, 1), 0u);
  EXPECT_THAT(log.lines(),
              ElementsAre("info: XamVoiceSubmitPacket: offline voice emulation active"));
}

}  // namespace
}  // namespace orvane::testing
