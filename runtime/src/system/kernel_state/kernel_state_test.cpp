/*
 * Tests the kernel state through what guest code and the system library see of it: the records in
 * guest memory, fibers, app messages, notifications and the save stream. Tests that need only a
 * running kernel use the KernelTest fixture and read guest memory through its helpers. The
 * notification and save tests make a TestKernel of their own, since they depend on a fresh kernel
 * or on one taking the place of another. Only one kernel may exist at a time, so those tests end
 * the first before they create the second.
 */
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/xam/app_manager.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xnotify_listener.h>
#include <orvane/system/xsemaphore.h>
#include <orvane/system/xsymbolic_link.h>

#include <array>
#include <cstring>
#include <string>
#include <vector>

#include "testing/captured_log.h"
#include "testing/kernel_test.h"

namespace orvane::system {
namespace {

using testing::KernelTest;

class KernelStateTest : public KernelTest {
 protected:
  static const uint8_t* Globals() {
    return memory().TranslateVirtual(kernel_state()->guest_globals_address());
  }
  // Guest memory is big-endian, so the word is converted before it is compared.
  static uint32_t Word(uint32_t offset) { return LoadBigEndian<uint32_t>(Globals() + offset); }
};

TEST_F(KernelStateTest, GuestCodeFindsTheKernelsRecords) {
  // The ten object types lie one after another, 0x1C bytes each, with the tag in the last four
  // bytes. They end at 0xFC + 0x1C = 0x118, where the words checked next begin.
  const std::pair<uint32_t, const char*> tags[] = {
      {0x000, "Thrd"}, {0x01C, "Evnt"}, {0x038, "Muta"}, {0x054, "Sema"}, {0x070, "Timr"},
      {0x08C, "IoCp"}, {0x0A8, "IoDv"}, {0x0C4, "IoFl"}, {0x0E0, "ObDr"}, {0x0FC, "ObSl"}};
  for (const auto& [offset, tag] : tags) {
    EXPECT_EQ(std::memcmp(Globals() + offset + 0x18, tag, 4), 0) << tag;
  }

  const uint32_t address = kernel_state()->guest_globals_address();
  // The three process records follow each other at a distance of 0x60 bytes.
  constexpr uint32_t kIdle = 0x128, kTitle = 0x188, kSystem = 0x1E8;
  struct Case {
    int line;
    uint32_t offset;
    uint32_t expected;
  };
  // The offsets are written out because guest code reads these places directly, so a moved field
  // must fail here. An empty list is a head whose two words both hold its own address, as at 0x120
  // and 0x124. The last byte of the word at 0x2C of a process is its type: 0, 1 and 2 for the
  // three records.
  const Case cases[] = {
      {__LINE__, 0x118, 0x01000000},
      {__LINE__, 0x11C, 1},
      {__LINE__, 0x120, address + 0x120},
      {__LINE__, 0x124, address + 0x120},
      {__LINE__, kIdle + 0x0C, 127},
      {__LINE__, kTitle + 0x0C, 60},
      {__LINE__, kSystem + 0x0C, 60},
      {__LINE__, kTitle + 0x04, address + kTitle + 0x04},
      {__LINE__, kTitle + 0x08, address + kTitle + 0x04},
      {__LINE__, kTitle + 0x54, address + kTitle + 0x54},
      {__LINE__, kTitle + 0x1C, 16384},
      {__LINE__, kTitle + 0x18, 0x00000006},
      {__LINE__, kSystem + 0x18, 0x02050906},
      {__LINE__, kIdle + 0x2C, 0x00800000},
      {__LINE__, kTitle + 0x2C, 0x00800001},
      {__LINE__, kSystem + 0x2C, 0x00800002},
      {__LINE__, kTitle + 0x30, 0},
      {__LINE__, kSystem + 0x30, 0xFFFFFFFF},
      {__LINE__, kSystem + 0x34, 0},
      {__LINE__, 0x250, 0},
      {__LINE__, 0x254, 0x01000000},
      {__LINE__, 0x258, 1},
      {__LINE__, 0x25C, 0},
  };
  for (const Case& c : cases) EXPECT_EQ(Word(c.offset), c.expected) << "line " << c.line;
  EXPECT_EQ(kernel_state()->title_process_address(), address + kTitle);
  EXPECT_EQ(kernel_state()->system_process_address(), address + kSystem);
}

// The slot count is rounded up to a multiple of four, at 4 bytes a slot. Free slots are marked
// from the highest bit down: 10 becomes 12, which gives 48 bytes and 0xFFF00000, and 33 becomes
// 36, which gives 144 bytes and four bits in the second word. The bitmap ends at 256 slots, so 300
// slots fill it while the area still grows to 1200 bytes. The size has 16 bits and stops at
// 0xFFF0, the largest multiple of 16 that fits.
TEST_F(KernelStateTest, TlsLayoutsRoundSlotsUpToFours) {
  struct Case {
    int line;
    uint32_t slot_count;
    uint16_t area_size;
    std::array<uint32_t, 8> free;
  };
  constexpr uint32_t kAll = 0xFFFFFFFF;
  const Case cases[] = {
      {__LINE__, 0, 0, {}},
      {__LINE__, 10, 48, {0xFFF00000}},
      {__LINE__, 32, 128, {kAll}},
      {__LINE__, 33, 144, {kAll, 0xF0000000}},
      {__LINE__, 64, 256, {kAll, kAll}},
      {__LINE__, 300, 1200, {kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll}},
      {__LINE__, 0xFFFFFFFF, 0xFFF0, {kAll, kAll, kAll, kAll, kAll, kAll, kAll, kAll}},
  };
  for (const Case& c : cases) {
    X_KPROCESS process{};
    KernelState::SetProcessTlsLayout(&process, c.slot_count, 0x82001000);
    EXPECT_EQ(process.tls_slot_area_size, c.area_size) << "line " << c.line;
    EXPECT_EQ(process.tls_raw_data, 0x82001000u);
    for (size_t i = 0; i < c.free.size(); ++i) {
      EXPECT_EQ(process.free_tls_slots[i], c.free[i]) << "line " << c.line << ", word " << i;
    }
  }
}

TEST_F(KernelStateTest, TheProcessTypeOfTheTitleCanChange) {
  EXPECT_EQ(kernel_state()->process_type(), X_KPROCESS::kTitle);
  kernel_state()->SetProcessType(X_KPROCESS::kSystem);
  // Read as a raw byte of the title's record, to show that the change reaches guest memory and not
  // just the host's getter.
  EXPECT_EQ(Globals()[0x188 + 0x2F], X_KPROCESS::kSystem);
  kernel_state()->SetProcessType(X_KPROCESS::kTitle);
}

// A name belongs to the fiber's address. Naming the same address again returns the first name,
// while the same text may be used for another address.
TEST_F(KernelStateTest, AFiberKeepsItsFirstName) {
  EXPECT_STREQ(kernel_state()->SetFiberName(0x1000, "loader"), "Fiber 00001000 (loader)");
  EXPECT_STREQ(kernel_state()->SetFiberName(0x1000, "other"), "Fiber 00001000 (loader)");
  EXPECT_STREQ(kernel_state()->SetFiberName(0x2000, "other"), "Fiber 00002000 (other)");
}

TEST_F(KernelStateTest, FiberRecordsStayUntilTheyAreRemoved) {
  EXPECT_EQ(kernel_state()->GetFiberRecord(0x1000), nullptr);
  kernel_state()->SetFiberRecord(0x1000, {.guest_stack = 5, .is_stack_borrowed = true});
  const GuestFiberRecord* const record = kernel_state()->GetFiberRecord(0x1000);
  ASSERT_NE(record, nullptr);
  // Adding many records would move or rehash a simple container. Callers keep the pointer, so it
  // must stay the same until the record is removed.
  for (uint32_t i = 0; i < 1000; ++i) kernel_state()->SetFiberRecord(0x2000 + i, {});
  EXPECT_EQ(kernel_state()->GetFiberRecord(0x1000), record);
  EXPECT_EQ(record->guest_stack, 5u);
  kernel_state()->RemoveFiberRecord(0x1000);
  EXPECT_EQ(kernel_state()->GetFiberRecord(0x1000), nullptr);
}

TEST_F(KernelStateTest, ThereIsOnlyOne) {
  EXPECT_EQ(system::kernel_state(), kernel_state());
  // The second kernel is created in the death test's child process, so the fixture's kernel lives
  // on.
  EXPECT_DEATH(KernelState(&kernel_->dispatcher(), nullptr, ""),
               "FATAL ERROR: Double initialization of KernelState");
}

// Messages of the system library

class EchoApp final : public xam::App {
 public:
  EchoApp(KernelState* kernel_state, uint32_t app_id, X_RESULT result)
      : App(kernel_state, app_id), result_(result) {}
  X_RESULT DispatchMessageSync(uint32_t message, uint32_t buffer_ptr, uint32_t length) override {
    // The sum shows whether each argument arrived and which app answered: 1000 + 1 + 20 + 300 is
    // 1321, where the second app would have given 2321.
    return result_ + message + buffer_ptr + length;
  }

 private:
  const X_RESULT result_;
};

// A later app with the same id does not replace the first. An id without an app gives an error
// code, and the asynchronous call returns the same values as the synchronous one.
TEST_F(KernelStateTest, TheFirstAppWithAnIdGetsItsMessages) {
  xam::AppManager& apps = *kernel_state()->app_manager();
  apps.RegisterApp(std::make_unique<EchoApp>(kernel_state(), 0xFB, 1000));
  apps.RegisterApp(std::make_unique<EchoApp>(kernel_state(), 0xFB, 2000));
  EXPECT_EQ(apps.DispatchMessageSync(0xFB, 1, 20, 300), 1321u);
  EXPECT_EQ(apps.DispatchMessageAsync(0xFB, 1, 20, 300), 1321u);
  EXPECT_EQ(apps.DispatchMessageSync(0xFD, 1, 20, 300), 0x80070490u);
  EXPECT_EQ(apps.DispatchMessageAsync(0xFD, 1, 20, 300), 0x80070490u);
}

// Notifications

using Notifications = std::vector<std::pair<uint32_t, uint32_t>>;

// Empties the listener's queue, so a second call returns only what has arrived since.
Notifications TakeAll(XNotifyListener& listener) {
  Notifications taken;
  for (std::pair<uint32_t, uint32_t> next;
       listener.DequeueNotification(&next.first, &next.second);) {
    taken.push_back(next);
  }
  return taken;
}

TEST(KernelStateNotificationTest, TheFirstListenerToTheSystemHearsOfItsStart) {
  // The startup notifications are sent once in a kernel's life, so the test needs one that has had
  // no listeners.
  testing::TestKernel kernel;
  const auto listen = [&](uint64_t mask) {
    auto listener = make_object<XNotifyListener>(&kernel.state());
    listener->Initialize(mask, 10);
    return listener;
  };
  // The listeners are created from left to right. The one with mask 0x20 comes first, to show that
  // it neither gets the startup notifications nor keeps them from the next.
  const auto elsewhere = listen(0x20), first = listen(1), second = listen(1);
  EXPECT_EQ(TakeAll(*elsewhere), Notifications{});
  EXPECT_EQ(TakeAll(*first),
            (Notifications{{9, 1}, {9, 0}, {10, 1}, {10, 1}, {18, 0}, {18, 0}, {19, 0}, {19, 0}}));
  EXPECT_EQ(TakeAll(*second), Notifications{});

  // A broadcast is offered to every listener, and the listener's own mask decides what it keeps.
  // This id passes mask 0x20 and is dropped by mask 1.
  kernel.state().BroadcastNotification(0x0A000001, 1);
  EXPECT_EQ(TakeAll(*elsewhere), (Notifications{{0x0A000001, 1}}));
  EXPECT_EQ(TakeAll(*first), Notifications{});
}

TEST(KernelStateNotificationTest, AClosedListenerIsForgotten) {
  testing::TestKernel kernel;
  auto kept = make_object<XNotifyListener>(&kernel.state());
  kept->Initialize(1, 0);
  {
    const auto closed = make_object<XNotifyListener>(&kernel.state());
    closed->Initialize(1, 0);
    // Without its handle, the listener ends with the reference at the close of the block, and has
    // to take itself off the kernel's list.
    closed->ReleaseHandle();
  }
  testing::CapturedLog log(log::sys_category());
  kernel.state().BroadcastNotification(9, 0);
  // The logged number is the length of the kernel's list, which shows that the closed listener is
  // gone and not merely skipped.
  EXPECT_EQ(log.lines(), std::vector<std::string>{
                             "debug: BroadcastNotification(id=0x9, data=0) to 1 listeners"});
  kernel.state().UnregisterNotifyListener(kept.get());
  // The second call finds nothing to remove and must leave the list as it is.
  kernel.state().UnregisterNotifyListener(kept.get());
  kernel.state().BroadcastNotification(9, 0);
  EXPECT_TRUE(log.lines().back().ends_with("to 0 listeners"));
}

// The save stream

TEST(KernelStateSaveTest, AnEmptyKernelIsACountOfNothing) {
  testing::TestKernel kernel;
  std::array<uint8_t, 64> buffer{};
  stream::ByteStream stream(buffer.data(), buffer.size());
  EXPECT_TRUE(kernel.state().Save(&stream));
  // Five 32-bit words: the signature, one word from the empty handle table, and the counts of
  // reserved entries, threads and objects, which are all 0.
  ASSERT_EQ(stream.offset(), 20u);
  EXPECT_EQ(std::memcmp(buffer.data(), "LNRK\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 20), 0);

  // With its outer bytes swapped the signature no longer matches, so Restore fails before it reads
  // anything more.
  std::swap(buffer[0], buffer[3]);
  stream::ByteStream reversed(buffer.data(), buffer.size());
  EXPECT_FALSE(kernel.state().Restore(&reversed));
}

TEST(KernelStateSaveTest, ObjectsComeBackUnderTheirHandles) {
  // The buffer and the handles are declared outside the block, since they must outlast the first
  // kernel.
  std::vector<uint8_t> buffer(1 << 20);
  X_HANDLE event_handle, link_handle, semaphore_handle, listener_handle, duplicate;
  {
    testing::TestKernel kernel;
    KernelState* const state = &kernel.state();
    auto event = make_object<XEvent>(state);
    event->InitializeFromGuest(&kernel.state().guest_globals()->usbd_boot_enumeration_done);
    event_handle = event->handle();
    // The event is saved once but is known by two handles. Both must lead to the same object
    // afterwards.
    state->object_table()->DuplicateHandle(event_handle, &duplicate);
    // Cannot be saved, and so leaves no trace.
    const auto unsaved = make_object<XObject>(state, XObject::Type::kSession);
    const auto host_event = make_object<XEvent>(state);
    // Save passes over host objects, so this event must not appear in the restored kernel.
    host_event->set_host_object(true);
    auto link = make_object<XSymbolicLink>(state);
    link->Initialize("cache:", "\\Device\\Harddisk0\\Partition1\\a long way down");
    link_handle = link->handle();
    auto semaphore = make_object<XSemaphore>(state);
    // A count of 2 with a limit of 10 leaves room for exactly 8 more, which the restored semaphore
    // is tested with below.
    const X_KSEMAPHORE record = {.header = {.signal_state = 2}, .limit = 10};
    semaphore->InitializeFromGuest(&record);
    semaphore_handle = semaphore->handle();
    auto listener = make_object<XNotifyListener>(state);
    listener->Initialize(0x20, 0);
    listener->EnqueueNotification(0x0A000001, 7);
    listener_handle = listener->handle();
    stream::ByteStream stream(buffer.data(), buffer.size());
    ASSERT_TRUE(state->Save(&stream));
  }

  testing::TestKernel kernel;
  stream::ByteStream stream(buffer.data(), buffer.size());
  ASSERT_TRUE(kernel.state().Restore(&stream));
  util::ObjectTable& table = *kernel.state().object_table();
  // The event, the link, the semaphore and the listener. The duplicate handle adds no object, and
  // the session and the host event were not saved.
  EXPECT_EQ(table.GetAllObjects().size(), 4u);
  const auto event = table.LookupObject<XEvent>(event_handle);
  ASSERT_TRUE(event);
  EXPECT_EQ(table.LookupObject<XEvent>(duplicate), event);
  // Neither value can be 7, so a query that writes nothing would be noticed.
  uint32_t type = 7, is_set = 7;
  event->Query(&type, &is_set);
  EXPECT_EQ(type, 1u);
  EXPECT_EQ(is_set, 1u);
  const auto link = table.LookupObject<XSymbolicLink>(link_handle);
  ASSERT_TRUE(link);
  EXPECT_EQ(link->path(), "cache:");
  EXPECT_EQ(link->target(), "\\Device\\Harddisk0\\Partition1\\a long way down");
  int32_t count = 0;
  const auto semaphore = table.LookupObject<XSemaphore>(semaphore_handle);
  ASSERT_TRUE(semaphore);
  // Releasing 8 reports the old count of 2 and reaches the limit of 10, so one more must fail.
  // Both the count and the limit have therefore come back.
  EXPECT_TRUE(semaphore->ReleaseSemaphore(8, &count));
  EXPECT_EQ(count, 2);
  EXPECT_FALSE(semaphore->ReleaseSemaphore(1, nullptr));
  const auto listener = table.LookupObject<XNotifyListener>(listener_handle);
  ASSERT_TRUE(listener);
  // A wait of no length succeeds only if the listener is already signalled, so that state has to
  // be restored along with the queue.
  EXPECT_EQ(listener->Wait(0, 0, 0, nullptr), X_STATUS_SUCCESS) << "it has something to tell";
  EXPECT_EQ(TakeAll(*listener), (Notifications{{0x0A000001, 7}}));
}

// A save stream may be damaged anywhere. It must then fail, or at least leave a kernel that can be
// taken down.
TEST(KernelStateSaveTest, DamagedStreamsDoNoHarm) {
  std::vector<uint8_t> saved(1 << 17);
  size_t length = 0;
  {
    testing::TestKernel kernel;
    auto listener = make_object<XNotifyListener>(&kernel.state());
    listener->Initialize(1, 0);
    const auto link = make_object<XSymbolicLink>(&kernel.state());
    link->Initialize("a", "b");
    stream::ByteStream stream(saved.data(), saved.size());
    ASSERT_TRUE(kernel.state().Save(&stream));
    length = stream.offset();
  }
  // The signature and the word after it take 8 bytes, and 16384 counts of 4 bytes follow, so the
  // records start at 65544. The loop damages bytes 0 to 8 and then jumps there, which spares it a
  // new kernel for each of the other count bytes.
  constexpr size_t kRecords = 8 + 16384 * 4;  // after the handle counts
  for (size_t at = 0; at < length; at = at == 8 ? kRecords : at + 1) {
    std::vector<uint8_t> damaged(saved.begin(), saved.begin() + static_cast<ptrdiff_t>(length));
    damaged[at] ^= 0xFF;
    testing::TestKernel kernel;
    stream::ByteStream stream(damaged.data(), damaged.size());
    // The result is not checked, since damage to a name, for example, can still give a stream that
    // restores. What matters is that Restore returns and that the kernel can be destroyed at the
    // end of each turn.
    kernel.state().Restore(&stream);
  }
  testing::TestKernel kernel;
  // A stream that lacks just its last byte must be refused, even though all the records before the
  // end are whole.
  stream::ByteStream cut(saved.data(), length - 1);
  EXPECT_FALSE(kernel.state().Restore(&cut));
}

}  // namespace
}  // namespace orvane::system
