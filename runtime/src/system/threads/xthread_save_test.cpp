/*
 * Saves threads to a byte buffer and restores them from it. The restoring tests write through one
 * stream and read through another over the same bytes. In between they patch the fixed record,
 * which is found by counting back from the end of what was written. The thread is closed before
 * the restore, so that its handle can be taken again.
 */
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/xthread.h>

#include <cstring>

#include "testing/captured_log.h"
#include "testing/guest_thread_test.h"

namespace orvane::system {
namespace {

class XThreadSaveTest : public testing::GuestThreadTest {
 protected:
  static constexpr size_t kRecordSize = 2672;

  std::vector<uint8_t> bytes_ = std::vector<uint8_t>(4096);
  // Both streams point into bytes_, which must therefore be declared first and not be resized.
  stream::ByteStream written_{bytes_.data(), bytes_.size()};
  stream::ByteStream read_{bytes_.data(), bytes_.size()};
};

TEST_F(XThreadSaveTest, KeepsWhatTheThreadIsMadeOf) {
  auto thread = make_object<XThread>(kernel_state(), 0, 0, 0, 0, 0, /*guest_thread=*/true,
                                     /*main_thread=*/true);
  thread->set_name("Loader");
  const std::string name = thread->thread_name();
  const X_HANDLE handle = thread->handle();
  const uint32_t id = thread->thread_id();
  ASSERT_TRUE(thread->Save(&written_));
  Close(thread);
  const size_t record = written_.offset() - kRecordSize;
  // Ahead of the record lie the magic and the name, with 8 bytes in all besides the name's own.
  EXPECT_EQ(std::memcmp(&bytes_[record - name.size() - 8], "DRHT", 4), 0);
  EXPECT_EQ(std::memcmp(&bytes_[record], &id, 4), 0);
  EXPECT_EQ(bytes_[record + 4], 1);

  // The record of a thread that was created, with memory as the memory's own stream restores it.
  const auto used_pages = UsedPages();
  const uint32_t tls = memory().SystemAlloc(0x60, 32);
  const uint32_t pcr = memory().SystemAlloc(sizeof(X_KPCR), 32);
  uint32_t stack = 0;
  ASSERT_TRUE(memory()
                  .HeapForAddress(0x70000000)
                  ->AllocRange(0x70000000, 0x7F000000, 0x30000, 0x10000,
                               memory::MemoryAllocation::kReserveCommit,
                               memory::MemoryProtect::kReadWrite, false, &stack));
  // Eight words from offset 0x0C on. The TLS block of 0x60 bytes has its slots from 0x20, which
  // leaves 0x40 bytes or 16 slots. The stack's 0x30000 bytes have 0x10000 at either end outside
  // the usable part, so its base is at 0x20000 and its limit at 0x10000.
  const uint32_t addresses[] = {tls,   tls + 0x20, 0x60, pcr, stack + 0x20000, stack + 0x10000,
                                stack, 0x30000};
  std::memcpy(&bytes_[record + 0x0C], addresses, sizeof addresses);
  StoreBigEndian<uint32_t>(memory().TranslateVirtual(tls + 0x20 + 4 * 5), 55);

  auto restored = XThread::Restore(kernel_state(), &read_);
  ASSERT_TRUE(restored);
  EXPECT_EQ(read_.offset(), written_.offset());
  EXPECT_EQ(restored->handle(), handle);
  EXPECT_EQ(restored->thread_name(), name);
  EXPECT_EQ(restored->thread_id(), id);
  EXPECT_TRUE(restored->main_thread());
  EXPECT_TRUE(restored->is_guest_thread());
  EXPECT_EQ(restored->pcr_address(), pcr);
  EXPECT_EQ(restored->thread_state()->context()->r1, stack + 0x20000);
  EXPECT_EQ(restored->thread_state()->context()->r13, pcr);
  EXPECT_EQ(kernel_state()->GetThreadById(id), restored);
  uint32_t value = 0;
  EXPECT_TRUE(restored->GetTlsValue(5, &value));
  EXPECT_EQ(value, 55u);
  // Slot 16 is the first one past the 16 that fit.
  EXPECT_FALSE(restored->GetTlsValue(16, &value));
  EXPECT_EQ(restored->Terminate(0), X_STATUS_SUCCESS);
  table().RemoveHandle(handle);
  restored.reset();
  EXPECT_FALSE(kernel_state()->GetThreadById(id));
  // The count was taken before the three allocations, so the restored thread must have given them
  // all back.
  EXPECT_EQ(UsedPages(), used_pages);
}

TEST_F(XThreadSaveTest, RefusesDamagedRecords) {
  const struct {
    int line;
    size_t offset;  // in the fixed record
    uint32_t value;
    const char* message = nullptr;
  } kCases[] = {
      {__LINE__, 0x18, 0x7FFFFFFC},
      {__LINE__, 0x10, 0x12345678},
      {__LINE__, 0x24, 0xFFFFFF00},
      {__LINE__, 0, 0x44524854, "error: Could not restore XThread - invalid magic!"},
  };
  for (const auto& c : kCases) {
    written_.set_offset(0);
    read_.set_offset(0);
    auto thread = make_object<XThread>(kernel_state());
    ASSERT_TRUE(thread->Save(&written_));
    const X_HANDLE handle = thread->handle();
    Close(thread);
    const size_t record = written_.offset() - kRecordSize;
    // These threads have no name, so the magic is right at record - 8; the other rows overwrite an
    // address within the record.
    std::memcpy(&bytes_[c.message ? record - 8 : record + c.offset], &c.value, sizeof c.value);
    testing::CapturedLog log(log::sys_category(), LogLevel::kError);
    EXPECT_FALSE(XThread::Restore(kernel_state(), &read_)) << "line " << c.line;
    EXPECT_FALSE(table().LookupObject(handle)) << "line " << c.line;
    // Only the bad magic is reported; the refused addresses must log no error.
    EXPECT_EQ(log.lines(),
              c.message ? std::vector<std::string>{c.message} : std::vector<std::string>{})
        << "line " << c.line;
  }
}

TEST_F(XThreadSaveTest, SavesNeitherRunningThreadsNorWorkers) {
  auto thread =
      Start([](PPCContext&, uint8_t*) { XThread::GetCurrentThread()->Delay(0, false, INT64_MIN); });
  while (!thread->is_running()) thread::MaybeYield();
  EXPECT_FALSE(thread->Save(&written_));
  auto worker = make_object<XHostThread>(kernel_state(), 0, 0, [] { return 0; });
  EXPECT_FALSE(worker->Save(&written_));
  worker->ReleaseHandle();
  // A refused Save leaves the stream where it was.
  EXPECT_EQ(written_.offset(), 0u);
  thread->Terminate(0);
  Close(thread);
}

}  // namespace
}  // namespace orvane::system
