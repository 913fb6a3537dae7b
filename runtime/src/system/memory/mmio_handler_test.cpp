/*
 * Checks how 32-bit accesses to a device window in guest memory become calls of the device's
 * callbacks. The decoder is first run alone on machine code given as bytes. The fixture then maps
 * a window over a small record, and its tests reach that record by a faked access violation, by
 * direct calls of TryLoad and TryStore, and by accesses that must end the process.
 */
#include <orvane/platform/exception_handler.h>
#include <orvane/system/mmio_handler.h>
#include <windows.h>

#include <vector>

#include "testing/guest_memory_test.h"

namespace orvane::runtime {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(MovAccess, DecodesTheMovesOfCompilers) {
  constexpr bool kLoad = true, kStore = false, kSwapped = true, kPlain = false;
  // An expected length of 0 stands for an instruction that the decoder must refuse; the other
  // fields are then not compared.
  struct Case {
    int line;
    Bytes code;
    MovAccess expected;
  };
  const Case cases[] = {
      // mov (%rax), %ecx and back
      {__LINE__, {0x8B, 0x08}, {2, kLoad, kPlain, 1}},
      {__LINE__, {0x89, 0x08}, {2, kStore, kPlain, 1}},
      // mov 0x10(%r13), %r9d
      {__LINE__, {0x45, 0x8B, 0x4D, 0x10}, {4, kLoad, kPlain, 9}},
      // mov %edi, 0x12345678(%rbp)
      {__LINE__, {0x89, 0xBD, 0x78, 0x56, 0x34, 0x12}, {6, kStore, kPlain, 7}},
      // mov (%rsi,%rdi), %eax; with a displacement of one and of four bytes
      {__LINE__, {0x8B, 0x04, 0x3E}, {3, kLoad, kPlain, 0}},
      {__LINE__, {0x8B, 0x44, 0x3E, 0x7F}, {4, kLoad, kPlain, 0}},
      {__LINE__, {0x8B, 0x84, 0x3E, 0, 1, 0, 0}, {7, kLoad, kPlain, 0}},
      // mov 0(%rbp,%rdi), %eax: rbp and r13 as base want a displacement
      {__LINE__, {0x8B, 0x44, 0x3D, 0x00}, {4, kLoad, kPlain, 0}},
      {__LINE__, {0x41, 0x8B, 0x84, 0x3D, 0, 1, 0, 0}, {8, kLoad, kPlain, 0}},
      // mov 0x100(,%rdi,1), %eax: without one they mean none
      {__LINE__, {0x8B, 0x04, 0x3D, 0, 1, 0, 0}, {7, kLoad, kPlain, 0}},
      // movbe (%rsi,%rdi), %r8d and back
      {__LINE__, {0x44, 0x0F, 0x38, 0xF0, 0x04, 0x3E}, {6, kLoad, kSwapped, 8}},
      {__LINE__, {0x44, 0x0F, 0x38, 0xF1, 0x04, 0x3E}, {6, kStore, kSwapped, 8}},
      // movl $0x78563412, 4(%r8)
      {__LINE__,
       {0x41, 0xC7, 0x40, 0x04, 0x12, 0x34, 0x56, 0x78},
       {8, kStore, kPlain, 0, true, 0x78563412}},
      // Not 32 bits, not a plain move, or relative to the instruction
      {__LINE__, {0x66, 0x8B, 0x08}, {}},
      {__LINE__, {0x8A, 0x08}, {}},
      {__LINE__, {0x0F, 0xB7, 0x08}, {}},
      {__LINE__, {0x0F, 0x38, 0xF2, 0x08}, {}},
      {__LINE__, {0x8B, 0x0D, 0, 0, 0, 0}, {}},
  };
  for (const Case& c : cases) {
    Bytes code = c.code;
    code.resize(16, 0xCC);
    MovAccess access = {};
    EXPECT_EQ(DecodeMovAccess(code.data(), &access), c.expected.length != 0) << "line " << c.line;
    if (c.expected.length == 0) continue;
    EXPECT_EQ(access.length, c.expected.length) << "line " << c.line;
    EXPECT_EQ(access.is_load, c.expected.is_load) << "line " << c.line;
    EXPECT_EQ(access.byte_swap, c.expected.byte_swap) << "line " << c.line;
    EXPECT_EQ(access.value_register, c.expected.value_register) << "line " << c.line;
    EXPECT_EQ(access.is_constant, c.expected.is_constant) << "line " << c.line;
    EXPECT_EQ(access.constant, c.expected.constant) << "line " << c.line;
  }
}

class MMIOHandlerTest : public memory::GuestMemoryTest {
 protected:
  static constexpr uint32_t kWindow = 0x7FC80000;

  // GoogleTest calls the most derived function of this name, so this one has to set up guest
  // memory itself before it maps the window.
  static void SetUpTestSuite() {
    GuestMemoryTest::SetUpTestSuite();
    // The mask keeps the upper 16 bits of an address, so the window is 0x7FC80000 to 0x7FC8FFFF.
    ASSERT_TRUE(memory_->AddVirtualMappedRange(
        kWindow, 0xFFFF0000, 0xFFFF, &device_,
        [](void* thread, void* device, uint32_t address) {
          EXPECT_EQ(thread, nullptr);
          static_cast<Device*>(device)->address = address;
          return static_cast<Device*>(device)->value;
        },
        [](void*, void* device, uint32_t address, uint32_t value) {
          *static_cast<Device*>(device) = {address, value};
        }));
  }

  struct Device {
    uint32_t address;
    uint32_t value;
  };
  // Static because the range is mapped once for the suite and keeps this address as its context.
  static inline Device device_;
};

// Guest memory is big-endian and the device speaks in values, so a plain mov is swapped on the way
// and a movbe, which swaps already, is not. Storing ecx = 0x78563412 with mov gives the device
// 0x12345678, with movbe 0x78563412.
TEST_F(MMIOHandlerTest, DoesWhatTheInstructionWouldHaveDone) {
  struct Case {
    int line;
    Bytes code;
    bool is_load;
    DWORD64 before;  // in rcx
    uint32_t device;
    // A 32-bit load clears the upper half of rcx, as on the processor: all ones become
    // 0x0000000078563412. A store leaves the register as it was.
    DWORD64 after;
  };
  const Case cases[] = {
      {__LINE__, {0x89, 0x08}, false, 0xFFFFFFFF78563412, 0x12345678, 0xFFFFFFFF78563412},
      {__LINE__, {0x0F, 0x38, 0xF1, 0x08}, false, 0x78563412, 0x78563412, 0x78563412},
      {__LINE__, {0xC7, 0x00, 0x12, 0x34, 0x56, 0x78}, false, 1, 0x12345678, 1},
      {__LINE__, {0x8B, 0x08}, true, ~DWORD64{0}, 0x12345678, 0x78563412},
      {__LINE__, {0x0F, 0x38, 0xF0, 0x08}, true, ~DWORD64{0}, 0x12345678, 0x12345678},
  };
  for (const Case& c : cases) {
    EXCEPTION_RECORD record = {};
    record.ExceptionCode = EXCEPTION_ACCESS_VIOLATION;
    // Windows puts 1 here for a write and 0 for a read; the next element is the address that
    // faulted.
    record.ExceptionInformation[0] = !c.is_load;
    record.ExceptionInformation[1] =
        reinterpret_cast<ULONG_PTR>(memory_->TranslateVirtual(kWindow + 0x10));
    CONTEXT context = {};
    // Nothing executes these bytes: the handler reads them where Rip points and must move Rip
    // behind them, or the same access would fault again.
    context.Rip = reinterpret_cast<DWORD64>(c.code.data());
    context.Rcx = c.before;
    EXCEPTION_POINTERS pointers = {&record, &context};
    device_ = {0, c.is_load ? c.device : 0};
    EXPECT_EQ(ExceptionHandler::VectoredHandler(&pointers), EXCEPTION_CONTINUE_EXECUTION);
    EXPECT_EQ(device_.address, kWindow + 0x10) << "line " << c.line;
    EXPECT_EQ(device_.value, c.device) << "line " << c.line;
    EXPECT_EQ(context.Rcx, c.after) << "line " << c.line;
    EXPECT_EQ(context.Rip, reinterpret_cast<DWORD64>(c.code.data()) + c.code.size()) << c.line;
  }
}

TEST_F(MMIOHandlerTest, AnswersTranslatedCodeWithoutAFault) {
  MMIOHandler* const handler = MMIOHandler::global_handler();
  ASSERT_TRUE(handler);
  // 0xFFFC is the offset of the last aligned word in the window. Offsets 0x10000 and -4 lie just
  // outside, and the failed load must leave the 77 in value.
  EXPECT_TRUE(handler->TryStore(kWindow + 0xFFFC, 77));
  EXPECT_EQ(device_.address, kWindow + 0xFFFC);
  uint32_t value = 1;
  EXPECT_TRUE(handler->TryLoad(kWindow, &value));
  EXPECT_EQ(value, 77u);
  EXPECT_FALSE(handler->TryLoad(kWindow + 0x10000, &value));
  EXPECT_FALSE(handler->TryStore(kWindow - 4, 5));
  EXPECT_EQ(value, 77u);
  EXPECT_EQ(memory_->FindMmioRange(kWindow + 5)->context, &device_);
  EXPECT_EQ(MMIOHandler::Install(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
            nullptr);
}

TEST_F(MMIOHandlerTest, DeclinesWhatItDoesNotKnow) {
  auto* const window = memory_->TranslateVirtual<volatile uint16_t>(kWindow);
  // A 16-bit store carries a 0x66 prefix, which DecodeMovAccess refuses, so the fault stays
  // unhandled.
  EXPECT_DEATH(*window = 1, "") << "16 bits";
  // An offset beyond 4 GiB has no 32-bit guest address.
  EXPECT_DEATH(memory_->virtual_membase()[0x120000000] = 1, "");
}

}  // namespace
}  // namespace orvane::runtime
