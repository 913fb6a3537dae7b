/*
 * Checks what a thread leaves in guest memory and on the host from creation to its end: records,
 * stack, name, slots, exit code, its place in the process's list and the pages it uses. Records of
 * an ended thread are read before its handle is closed. Guest words are read big-endian at fixed
 * offsets from the thread's object or its PCR. The tests share one process record, so a thread
 * that stays counted shifts the counts later tests start from.
 */
#include <gmock/gmock.h>
#include <orvane/core/log.h>
#include <orvane/ppc/fp_environment.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/xthread.h>

#include <sys/resource.h>
#include <unistd.h>

#include <bit>
#include <fstream>
#include <vector>

#include "testing/captured_log.h"
#include "testing/guest_thread_test.h"
#include "testing/long_tests.h"
#include "tls_block.h"

namespace orvane::system {
namespace {

// While one lives, the process can take only this many bytes more.
class AddressSpaceLimit {
 public:
  explicit AddressSpaceLimit(size_t room) {
    getrlimit(RLIMIT_AS, &usual_);
    size_t used_pages = 0;
    std::ifstream("/proc/self/statm") >> used_pages;
    // The first number in statm is the whole address space in pages. The hard limit stays as it
    // is, because an unprivileged process could not raise it again afterwards.
    const rlimit tight = {used_pages * sysconf(_SC_PAGESIZE) + room, usual_.rlim_max};
    setrlimit(RLIMIT_AS, &tight);
  }
  ~AddressSpaceLimit() { setrlimit(RLIMIT_AS, &usual_); }

 private:
  rlimit usual_;
};

class XThreadTest : public testing::GuestThreadTest {
 protected:
  static uint32_t Word(uint32_t address) {
    return LoadBigEndian<uint32_t>(memory().TranslateVirtual(address));
  }
  static uint32_t ThreadCount() { return Word(kernel_state()->title_process_address() + 0x14); }
  static uint32_t CountListedThreads() {
    // The list is circular and its head lies in the process record: an empty one points to itself
    // and counts 0.
    const uint32_t head = kernel_state()->title_process_address() + 0x04;
    uint32_t count = 0;
    for (uint32_t entry = Word(head); entry != head; entry = Word(entry)) {
      // The next entry's second word must lead back here; for the last entry the next one is the
      // head.
      EXPECT_EQ(Word(Word(entry) + 4), entry);
      ++count;
    }
    return count;
  }
};

TEST_F(XThreadTest, HasItsRecords) {
  auto thread = MakeThread({.stack_size = 0x1000,
                            .start_address = Guest([](PPCContext&, uint8_t*) {}),
                            .start_context = 7,
                            .creation_flags = CreationParams::kCreateSuspended | 0x08000000});
  const uint32_t g = thread->guest_object();
  const uint32_t p = thread->pcr_address();
  const uint32_t stack_base = Word(p + 0x70);
  const uint32_t stack_limit = Word(p + 0x74);
  const uint32_t tls = Word(p);
  const uint32_t process = kernel_state()->title_process_address();
  const uint32_t start = thread->creation_params().start_address;
  // Words are read big-endian, so where smaller fields share one, the first byte in memory is the
  // top one. Two neighbouring words that both hold the address of the first, such as g + 0x10 and
  // g + 0x14, are an empty list.
  const struct {
    int line;
    uint32_t address;
    uint32_t value;
  } kCases[] = {
      {__LINE__, g + 0x000, 0x06000000},
      {__LINE__, g + 0x004, 0},
      {__LINE__, g + 0x008, 0x4F525600},
      {__LINE__, g + 0x00C, thread->handle()},
      {__LINE__, g + 0x010, g + 0x10},
      {__LINE__, g + 0x014, g + 0x10},
      {__LINE__, g + 0x040, g + 0x20},
      {__LINE__, g + 0x044, g + 0x20},
      {__LINE__, g + 0x048, g},
      {__LINE__, g + 0x04C, g + 0x18},
      {__LINE__, g + 0x054, 0x01000201},
      {__LINE__, g + 0x05C, stack_base},
      {__LINE__, g + 0x060, stack_limit},
      {__LINE__, g + 0x064, stack_base - 0xF0},
      {__LINE__, g + 0x068, tls},
      {__LINE__, g + 0x070, 0x00000101},
      {__LINE__, g + 0x074, g + 0x74},
      {__LINE__, g + 0x078, g + 0x74},
      {__LINE__, g + 0x07C, g + 0x7C},
      {__LINE__, g + 0x080, g + 0x7C},
      {__LINE__, g + 0x084, process},
      {__LINE__, g + 0x088, 0x00000001},
      {__LINE__, g + 0x08C, 0},
      {__LINE__, g + 0x09C, 0xFDFFD7FF},
      {__LINE__, g + 0x0B0, 0},
      {__LINE__, g + 0x0BC, 0x01000003},
      {__LINE__, g + 0x0C0, p + 0x100},
      {__LINE__, g + 0x0C4, p + 0x100},
      {__LINE__, g + 0x0D0, stack_base},
      {__LINE__, g + 0x110, process + 0x04},
      {__LINE__, g + 0x144, g + 0x144},
      {__LINE__, g + 0x148, g + 0x144},
      {__LINE__, g + 0x14C, thread->thread_id()},
      {__LINE__, g + 0x150, start},
      {__LINE__, g + 0x154, g + 0x154},
      {__LINE__, g + 0x158, g + 0x154},
      {__LINE__, g + 0x160, 0},
      {__LINE__, g + 0x16C, 0x08000001},
      {__LINE__, g + 0x17C, 1},
      {__LINE__, p + 0x018, 0},
      {__LINE__, p + 0x030, 0},
      {__LINE__, p + 0x034, p},
      {__LINE__, p + 0x100, g},
      {__LINE__, p + 0x10C, 0x03000000},
      {__LINE__, p + 0x150, 0},
      {__LINE__, p + 0x2A8, p + 0x100},
  };
  for (const auto& c : kCases) EXPECT_EQ(Word(c.address), c.value) << "line " << c.line;
  EXPECT_NE(Word(g + 0x130), 0u);
  PPCContext* const context = thread->thread_state()->context();
  // Holds a host pointer in the host's own byte order, so Word would not do.
  EXPECT_EQ(*memory().TranslateVirtual<uint64_t>(p + 0x38), reinterpret_cast<uint64_t>(context));
  EXPECT_EQ(context->r1, stack_base);
  EXPECT_EQ(context->r13, p);
  EXPECT_EQ(kernel_state()->GetThreadById(thread->thread_id()), thread);

  thread->Resume();
  EXPECT_TRUE(HasEnded(*thread));
  Close(thread);
}

TEST_F(XThreadTest, IsNotCountedWhenTheHostHasNoThreadForIt) {
  // They differ by threads that earlier tests never let run.
  const uint32_t count_before = ThreadCount(), listed_before = CountListedThreads();
  const testing::CapturedLog log(log::sys_category(), LogLevel::kError);
  std::vector<object_ref<XThread>> threads = {MakeSuspended()};  // the first starts helpers too
  X_STATUS status = X_STATUS_SUCCESS;
  {
    const AddressSpaceLimit limit(8 << 20);  // half a stack; some may be left of earlier threads
    // Threads are created until the host has no room for another; 100 is only there to end the
    // loop if the limit does not bite.
    while (status == X_STATUS_SUCCESS && threads.size() < 100) {
      threads.push_back(
          system::make_object<XThread>(kernel_state(), 0, 0, Guest([](PPCContext&, uint8_t*) {}), 0,
                                       CreationParams::kCreateSuspended, /*guest_thread=*/true));
      status = threads.back()->Create();
    }
  }
  EXPECT_EQ(status, X_STATUS_NO_MEMORY);
  EXPECT_THAT(log.lines(), ::testing::ElementsAre("error: CreateThread failed"));
  // The last thread is the one that failed: with four in the vector, three count.
  EXPECT_EQ(ThreadCount(), count_before + threads.size() - 1);
  EXPECT_EQ(CountListedThreads(), listed_before + threads.size() - 1);
  Close(threads.back());
  threads.pop_back();
  for (auto& thread : threads) {
    thread->Resume();
    EXPECT_TRUE(HasEnded(*thread));
    Close(thread);
  }
  EXPECT_EQ(ThreadCount(), count_before);
}

// Sizes are rounded up to pages of 0x10000 bytes, with at least one: 0x1000 gives 0x10000 and
// 0x10001 gives 0x20000. A page without access lies on either side.
TEST_F(XThreadTest, HasAStackBetweenTwoPagesOfItsOwn) {
  constexpr uint32_t kPage = 0x10000;
  const struct {
    int line;
    uint32_t asked;
    uint32_t usable;
  } kCases[] = {{__LINE__, 0, kPage},
                {__LINE__, 0x1000, kPage},
                {__LINE__, kPage, kPage},
                {__LINE__, kPage + 1, 2 * kPage}};
  for (const auto& c : kCases) {
    auto thread = MakeThread({.stack_size = c.asked,
                              .start_address = Guest([](PPCContext&, uint8_t*) {}),
                              .creation_flags = CreationParams::kCreateSuspended});
    const uint32_t stack_base = thread->guest_record()->stack_base;
    const uint32_t stack_limit = thread->guest_record()->stack_limit;
    EXPECT_EQ(stack_base - stack_limit, c.usable) << "line " << c.line;
    EXPECT_GE(stack_limit - kPage, 0x70000000u) << "line " << c.line;
    EXPECT_LE(stack_base + kPage, 0x7F000000u) << "line " << c.line;
    EXPECT_EQ(Word(stack_limit), 0xBEBEBEBE) << "line " << c.line;
    const auto protection = [&](uint32_t address) {
      memory::MemoryProtect protect{};
      EXPECT_TRUE(memory().HeapForAddress(address)->QueryProtect(address, &protect));
      return protect;
    };
    // stack_limit is the lowest usable byte and stack_base the first one past the top, so each
    // edge is tried on both sides.
    EXPECT_EQ(protection(stack_limit - 1), memory::MemoryProtect::kNone) << "line " << c.line;
    EXPECT_EQ(protection(stack_limit), memory::MemoryProtect::kReadWrite) << "line " << c.line;
    EXPECT_EQ(protection(stack_base - 1), memory::MemoryProtect::kReadWrite) << "line " << c.line;
    EXPECT_EQ(protection(stack_base), memory::MemoryProtect::kNone) << "line " << c.line;
    thread->Terminate(0);
    Close(thread);
  }
}

TEST_F(XThreadTest, RefusesImpossibleStacks) {
  const auto before = UsedPages();
  // 0x0F000000 is all of 0x70000000 to 0x7F000000 and leaves no room for the two guard pages. In
  // 32 bits, 0xFFFF0000 plus 0x20000 for them wraps to 0x10000, and 0xFFFFFFFF rounded up to a
  // page wraps to 0; neither may pass for a small stack.
  for (const uint32_t size : {0x0F000000u, 0xFFFF0000u, 0xFFFFFFFFu}) {
    auto thread = make_object<XThread>(kernel_state(), size, 0, 0, 0, 0, true);
    EXPECT_EQ(thread->Create(), X_STATUS_NO_MEMORY) << size;
    Close(thread);
  }
  EXPECT_EQ(UsedPages(), before);
}

TEST_F(XThreadTest, RunsItsFunctionAndKeepsTheExitCode) {
  // Static, because a lambda must be without captures to become a PPCFunc pointer. They are read
  // only after HasEnded has seen the thread through.
  static PPCContext seen;
  static XThread* current;
  static uint32_t mxcsr;
  constexpr PPCFunc* kFunction = [](PPCContext& context, uint8_t*) {
    seen = context;
    current = XThread::GetCurrentThread();
    mxcsr = ppc::ReadMxcsr();
    XThread::SetLastError(1234);
    // The exit code is the low half of r3, here 5; the upper half must not get in.
    context.r3 = 0xAAAAAAAA'00000005;
  };
  constexpr uint32_t kStartup = 1;
  const struct {
    int line;
    uint32_t startup;
    uint32_t exit_code;
  } kCases[] = {{__LINE__, 0, 5}, {__LINE__, kStartup, 0}};
  // Without a startup function the start address runs and gets the context in r3. With one, the
  // startup function runs instead, with the start address in r3 and the context in r4, and the
  // exit code is 0 although the function leaves 5 in r3.
  for (const auto& c : kCases) {
    const uint32_t function = Guest(kFunction);
    auto thread = MakeThread({.xapi_thread_startup = c.startup ? function : 0,
                              .start_address = c.startup ? 0x82011234 : function,
                              .start_context = 0xFFFFFFF0});
    ASSERT_TRUE(HasEnded(*thread)) << "line " << c.line;
    // r3 is 64 bits wide: 0xFFFFFFF0 must arrive with its upper half zero, not sign-extended.
    EXPECT_EQ(seen.r3, c.startup ? 0x82011234 : 0xFFFFFFF0) << "line " << c.line;
    EXPECT_EQ(seen.r4, c.startup ? 0xFFFFFFF0 : 0) << "line " << c.line;
    EXPECT_EQ(seen.r1, thread->guest_record()->stack_base) << "line " << c.line;
    EXPECT_EQ(seen.r13, thread->pcr_address()) << "line " << c.line;
    EXPECT_EQ(seen.lr, 0u) << "line " << c.line;
    // With all masks set, floating-point exceptions in guest code do not trap on the host.
    EXPECT_EQ(mxcsr & ppc::kMxcsrExceptionMasks, ppc::kMxcsrExceptionMasks) << "line " << c.line;
    EXPECT_EQ(seen.mxcsr_image, mxcsr) << "line " << c.line;
    EXPECT_EQ(current, thread.get()) << "line " << c.line;
    EXPECT_EQ(thread->last_error(), 1234u) << "line " << c.line;
    EXPECT_EQ(Word(thread->guest_object() + 0x004), 1u) << "line " << c.line;
    EXPECT_EQ(Word(thread->guest_object() + 0x140), c.exit_code) << "line " << c.line;
    EXPECT_FALSE(thread->is_running()) << "line " << c.line;
    Close(thread);
  }
}

TEST_F(XThreadTest, WithoutAFunctionItOnlyEnds) {
  testing::CapturedLog log(log::sys_category(), LogLevel::kError);
  auto thread = MakeThread({.start_address = 0x82010004});
  EXPECT_TRUE(HasEnded(*thread));
  // Stays 0, unlike the 1 that is found after a function has returned or Terminate has ended the
  // thread.
  EXPECT_EQ(Word(thread->guest_object() + 0x004), 0u);
  EXPECT_EQ(log.lines(), std::vector<std::string>{
                             "error: XThread::Execute - No function registered at 82010004"});
  Close(thread);
  EXPECT_EQ(CountListedThreads(), 0u);
}

// Whoever ends a thread finds it gone afterwards, with its handle still good.
TEST_F(XThreadTest, CanBeEndedByOthers) {
  constexpr PPCFunc* kWaitForEver = [](PPCContext&, uint8_t*) {
    XThread::GetCurrentThread()->Delay(0, false, INT64_MIN);
  };
  const uint32_t count = ThreadCount();
  for (const uint32_t flags : {0u, CreationParams::kCreateSuspended}) {
    auto thread = Start(kWaitForEver, 0, flags);
    // A thread ended from outside stays in the process's count, so the second round starts one
    // higher.
    EXPECT_EQ(ThreadCount(), count + (flags ? 2 : 1));
    EXPECT_EQ(thread->Terminate(-3), X_STATUS_SUCCESS);
    EXPECT_TRUE(HasEnded(*thread, 0));
    EXPECT_EQ(Word(thread->guest_object() + 0x004), 1u);
    EXPECT_EQ(Word(thread->guest_object() + 0x140), 0xFFFFFFFD);
    EXPECT_EQ(thread->Terminate(4), X_STATUS_SUCCESS);
    EXPECT_EQ(Word(thread->guest_object() + 0x140), 0xFFFFFFFD) << "it had ended already";
    Close(thread);
  }
  EXPECT_EQ(CountListedThreads(), 0u);
}

TEST_F(XThreadTest, IsInItsProcessesList) {
  const uint32_t count = ThreadCount();
  object_ref<XThread> threads[3];
  for (auto& thread : threads) thread = MakeSuspended();
  EXPECT_EQ(ThreadCount(), count + 3);
  EXPECT_EQ(CountListedThreads(), 3u);
  // The middle one goes first, so its two neighbours have to be linked to each other; after that
  // one at the end of the list goes.
  for (const int i : {1, 0}) {
    threads[i]->Resume();
    EXPECT_TRUE(HasEnded(*threads[i]));
  }
  Close(threads[0]);
  Close(threads[1]);  // which left the list before its neighbour did
  threads[2]->Resume();
  EXPECT_TRUE(HasEnded(*threads[2]));
  Close(threads[2]);
  EXPECT_EQ(ThreadCount(), count);
  EXPECT_EQ(CountListedThreads(), 0u);
}

TEST_F(XThreadTest, HasANameWithItsHandle) {
  auto unnamed = MakeSuspended();
  // Without a name of its own it gets one from the host's thread id, in at least four hex digits;
  // the handle follows in either case, in eight.
  EXPECT_EQ(unnamed->thread_name(),
            fmt::format("XThread{:04X} ({:08X})", unnamed->host_thread()->GetSystemId(),
                        unnamed->handle()));
  unnamed->set_name("Renderer");
  EXPECT_EQ(unnamed->thread_name(), fmt::format("Renderer ({:08X})", unnamed->handle()));
  EXPECT_EQ(unnamed->host_thread()->name(), unnamed->thread_name());
  unnamed->Terminate(0);
  Close(unnamed);
}

TEST_F(XThreadTest, HasSlotsForValues) {
  auto thread = MakeSuspended();
  uint32_t value = 77;
  // 1023 is the last of 1024 slots, and its word lies 4092 bytes into the block that the PCR's
  // first word points to. A slot that was not set reads 0.
  EXPECT_TRUE(thread->GetTlsValue(1023, &value));
  EXPECT_EQ(value, 0u);
  EXPECT_TRUE(thread->SetTlsValue(1023, 0x12345678));
  EXPECT_EQ(Word(Word(thread->pcr_address()) + 4 * 1023), 0x12345678u);
  EXPECT_TRUE(thread->GetTlsValue(1023, &value));
  EXPECT_EQ(value, 0x12345678u);
  EXPECT_FALSE(thread->GetTlsValue(1024, &value));
  EXPECT_FALSE(thread->SetTlsValue(1024, 1));
  EXPECT_EQ(value, 0x12345678u);
  thread->Terminate(0);
  Close(thread);
}

TEST(TlsBlock, HoldsTheImagesDataAndWholeFoursOfSlots) {
  constexpr uint32_t kImage = 0x82000000;
  constexpr uint32_t kImageSize = 0x10000;
  // Slots are rounded up to fours and take 4 bytes each, plus the data: 64 * 4 + 0x20 = 0x120, and
  // 10 become 12, so 48. The third number is the data's full size and the fourth the part stored
  // in the image. Only that part must lie in the image: 0xFFF0 + 0x10 ends exactly at 0x10000 and
  // passes, while 0x11 goes one byte too far.
  const struct {
    int line;
    runtime::XexTlsInfo info;
    uint32_t total_size;  // 0: refused
  } kCases[] = {
      {__LINE__, {64, kImage, 0x20, 0x10}, 0x120},
      {__LINE__, {10, 0, 0, 0}, 48},
      {__LINE__, {0x3FFFFFFF, 0, 0, 0}, 0},
      {__LINE__, {0xFFFFFFFF, 0, 0, 0}, 0},
      {__LINE__, {4, kImage, 0xFFFFFFFF, 0}, 0},
      {__LINE__, {4, kImage, 0x10, 0x11}, 0},
      {__LINE__, {4, kImage - 1, 0x10, 0x10}, 0},
      {__LINE__, {4, kImage + 0xFFF0, 0x20, 0x10}, 0x30},
      {__LINE__, {4, kImage + 0xFFF0, 0x20, 0x11}, 0},
      {__LINE__, {4, 0xFFFFFFFF, 0x20, 0x11}, 0},
  };
  // Some refused rows overflow 32 bits: 0x3FFFFFFF slots round up to 0x40000000 and need 2^32
  // bytes, 0xFFFFFFFF wraps when rounded up, and the address 0xFFFFFFFF plus 0x11 wraps to 0x10.
  for (const auto& c : kCases) {
    const auto block = LayOutTlsBlock(c.info, kImage, kImageSize);
    EXPECT_EQ(block ? block->total_size : 0, c.total_size) << "line " << c.line;
    EXPECT_EQ(block ? block->data_size : c.info.data_size, c.info.data_size) << "line " << c.line;
  }
}

TEST_F(XThreadTest, GivesAllItsMemoryBack) {
  const int rounds = testing::Rounds(300, 20'000);
  std::pair<uint32_t, uint32_t> before;
  for (int round = 0; round < rounds; ++round) {
    // The first round may leave things behind that are made once and kept, so measuring starts
    // after it.
    if (round == 1) before = UsedPages();
    auto thread = Start([](PPCContext& context, uint8_t*) {
      // Queued by the thread just before it ends: whatever becomes of it, its memory must not stay
      // taken, nor that of the one queued below after the end.
      XThread::GetCurrentThread()->EnqueueApc(0x82010004, 0, 0, 0);
      context.r3 = 1;
    });
    ASSERT_TRUE(HasEnded(*thread));
    thread->EnqueueApc(0x82010004, 0, 0, 0);  // too late
    Close(thread);
  }
  EXPECT_EQ(UsedPages(), before);
  EXPECT_EQ(XThread::CountGuestThreads(), 0u);
}

// Games forget to close the handles of threads that are through.
TEST_F(XThreadTest, NeedsNoStackAnyMoreWhenItHasEnded) {
  const auto stacks_before = UsedPages().second;
  auto thread = Start([](PPCContext&, uint8_t*) {});
  EXPECT_TRUE(HasEnded(*thread));
  // The handle is still open when the pages are counted again, so the stack must go with the
  // thread's end and not with its last handle.
  EXPECT_EQ(UsedPages().second, stacks_before);
  Close(thread);
}

TEST_F(XThreadTest, RunsWorkersOfTheRuntime) {
  static uint32_t mxcsr_image;
  auto worker = make_object<XHostThread>(kernel_state(), 0x20000, 0, [] {
    mxcsr_image = XThread::GetCurrentThread()->thread_state()->context()->mxcsr_image;
    return 3;
  });
  worker->set_name("Audio Worker");
  ASSERT_EQ(worker->Create(), X_STATUS_SUCCESS);
  EXPECT_TRUE(HasEnded(*worker));
  EXPECT_EQ(mxcsr_image & ppc::kMxcsrExceptionMasks, ppc::kMxcsrExceptionMasks);
  EXPECT_EQ(worker->thread_name(), fmt::format("Audio Worker ({:08X})", worker->handle()));
  EXPECT_TRUE(worker->is_host_object());
  EXPECT_EQ(Word(worker->guest_object() + 0x004), 1u);
  EXPECT_EQ(Word(worker->guest_object() + 0x140), 3u);
  // SetActiveCpu writes a worker's processor only to its PCR, so the guest record keeps 0 and
  // active_cpu must read the other.
  EXPECT_EQ(worker->guest_record()->current_cpu, 0);
  EXPECT_EQ(worker->active_cpu(),
            worker->memory()->TranslateVirtual<X_KPCR>(worker->pcr_address())->current_cpu);
  worker->ReleaseHandle();
}

}  // namespace
}  // namespace orvane::system
