// Plain loads and stores that end in a device, from every register.
#include <array>
#include <cstring>
#include <random>

#include "testing/guest_memory_test.h"

// The sample, compiled at -O0 to -O3.
uint32_t UseDevice0(uint8_t* base, uint32_t address, uint32_t seed);
uint32_t UseDevice1(uint8_t* base, uint32_t address, uint32_t seed);
uint32_t UseDevice2(uint8_t* base, uint32_t address, uint32_t seed);
uint32_t UseDevice3(uint8_t* base, uint32_t address, uint32_t seed);

// One instruction between loading all registers and storing them. The stack pointer keeps out of
// it: compilers reach nothing but the stack with it.
extern "C" {
// Matches byte for byte what the describe macro emits: 8 bytes of address, 4 of displacement and 4
// single bytes, 16 in all. A change to one needs the same change in the other.
struct DeviceAccessCase {
  // Points at the single instruction under test, which is followed by a jump back.
  const void* code;
  int32_t displacement;
  // Register numbers as the .set lines define them, which are also the indices into
  // device_access_registers.
  uint8_t base, index, value;
  uint8_t is_store;
};
// Both names are labels in the assembly below. The table lies between them, and its length is
// known only from their distance.
extern const DeviceAccessCase device_access_cases[];
extern const DeviceAccessCase device_access_cases_end[];
void RunDeviceAccess(const void* code);
// Read before the tested instruction and written after it. Entry 4 would be the stack pointer and
// is neither loaded nor stored.
uint64_t device_access_registers[16];
}
// The same value as number_none in the assembly.
constexpr uint8_t kNoIndex = 16;

// RunDeviceAccess saves the registers its caller expects back, loads all fifteen from the array,
// jumps to one instruction and stores all fifteen again. The target goes through memory because no
// register is left to hold it, and the array is addressed relative to rip for the same reason. The
// stack pointer stays as it was, so the pops match the pushes. The nested loops emit four
// instructions for each pair of base and value: two loads and two stores, with and without an
// index. Each is followed by a jump to device_access_done and adds one entry to the table.
asm(R"(
  .set number_eax, 0;   .set number_ecx, 1;   .set number_edx, 2;   .set number_ebx, 3
  .set number_ebp, 5;   .set number_esi, 6;   .set number_edi, 7;   .set number_r8d, 8
  .set number_r9d, 9;   .set number_r10d, 10; .set number_r11d, 11; .set number_r12d, 12
  .set number_r13d, 13; .set number_r14d, 14; .set number_r15d, 15
  .set number_rax, 0;   .set number_rcx, 1;   .set number_rdx, 2;   .set number_rbx, 3
  .set number_rbp, 5;   .set number_rsi, 6;   .set number_rdi, 7;   .set number_r8, 8
  .set number_r9, 9;    .set number_r10, 10;  .set number_r11, 11;  .set number_r12, 12
  .set number_r13, 13;  .set number_r14, 14;  .set number_r15, 15;  .set number_none, 16

  .macro for_all_registers what
    .irp name, rax, rcx, rdx, rbx, rbp, rsi, rdi, r8, r9, r10, r11, r12, r13, r14, r15
      \what \name
    .endr
  .endm
  .macro load_register name
    mov device_access_registers + 8 * number_\name(%rip), %\name
  .endm
  .macro store_register name
    mov %\name, device_access_registers + 8 * number_\name(%rip)
  .endm

  .local device_access_target, device_access_stack
  .comm device_access_target, 8
  .comm device_access_stack, 8
  .text
  .globl RunDeviceAccess
RunDeviceAccess:
  push %rbx
  push %rbp
  push %r12
  push %r13
  push %r14
  push %r15
  mov %rdi, device_access_target(%rip)
  for_all_registers load_register
  jmp *device_access_target(%rip)
device_access_done:
  for_all_registers store_register
  pop %r15
  pop %r14
  pop %r13
  pop %r12
  pop %rbp
  pop %rbx
  ret

  .macro describe displacement, base, index, value, is_store
    jmp device_access_done
    .pushsection .data.rel.ro, "aw"
    .quad 771b
    .long \displacement
    .byte number_\base, number_\index, number_\value, \is_store
    .popsection
  .endm

  .pushsection .data.rel.ro, "aw"
  .balign 16
  .globl device_access_cases
device_access_cases:
  .popsection
  .irp base, rax, rcx, rdx, rbx, rbp, rsi, rdi, r8, r9, r10, r11, r12, r13, r14, r15
    .irp value, eax, ecx, edx, ebx, ebp, esi, edi, r8d, r9d, r10d, r11d, r12d, r13d, r14d, r15d
      771: mov (%\base), %\value
      describe 0, \base, none, \value, 0
      771: mov %\value, 0x7C(%\base)
      describe 0x7C, \base, none, \value, 1
      771: mov -0x12344(%\base,%r13), %\value
      describe -0x12344, \base, r13, \value, 0
      771: mov %\value, (%\base,%rdx)
      describe 0, \base, rdx, \value, 1
    .endr
  .endr
  .pushsection .data.rel.ro, "aw"
  .globl device_access_cases_end
device_access_cases_end:
  .popsection
)");

namespace orvane::runtime {
namespace {

// Registers that keep what was written to them.
class DeviceAccessTest : public memory::GuestMemoryTest {
 protected:
  // The mapped range covers 0x10000 bytes from here, which is exactly the 0x4000 registers of 4
  // bytes below.
  static constexpr uint32_t kWindow = 0x7FEA0000;

  // Runs once for all tests. The base class goes first, as memory_ has to exist before a range can
  // be added.
  static void SetUpTestSuite() {
    GuestMemoryTest::SetUpTestSuite();
    ASSERT_TRUE(memory_->AddVirtualMappedRange(
        kWindow, 0xFFFF0000, 0xFFFF, nullptr,
        [](void*, void*, uint32_t address) { return registers_[(address - kWindow) / 4]; },
        [](void*, void*, uint32_t address, uint32_t value) {
          registers_[(address - kWindow) / 4] = value;
        }));
  }

  // Static, because the two callbacks capture nothing and are set up before there is a test
  // object.
  static inline std::array<uint32_t, 0x4000> registers_;
};

TEST_F(DeviceAccessTest, WorksFromEveryRegister) {
  // The fixed seed gives the same values in every run, so a failure can be repeated.
  std::mt19937_64 random(1);
  // At byte offset 0x1234 * 4 = 0x48D0, well inside the window.
  constexpr uint32_t kRegister = 0x1234;
  const auto device =
      reinterpret_cast<uint64_t>(memory_->TranslateVirtual(kWindow + kRegister * 4));
  int count = 0;
  for (const DeviceAccessCase* c = device_access_cases; c != device_access_cases_end; ++c) {
    SCOPED_TRACE(::testing::Message() << "base " << +c->base << ", index " << +c->index
                                      << ", value " << +c->value << ", store " << +c->is_store);
    std::array<uint64_t, 16> before;
    for (uint64_t& value : before) value = random();
    // What base and index have to add up to. For the displacement -0x12344 that is the device's
    // address plus 0x12344.
    const uint64_t sum = device - static_cast<int64_t>(c->displacement);
    if (c->index == kNoIndex) {
      before[c->base] = sum;
    } else if (c->index == c->base) {
      // The register counts twice, so it gets half. Nothing is lost, as the device's address and
      // all displacements are multiples of 4.
      before[c->base] = sum / 2;
    } else {
      // The index keeps its random value and the base makes up the difference. Unsigned arithmetic
      // wraps, and so does the processor's address, so a large index does no harm.
      before[c->base] = sum - before[c->index];
    }
    const auto on_device = static_cast<uint32_t>(random());
    registers_[kRegister] = on_device;
    std::ranges::copy(before, device_access_registers);
    RunDeviceAccess(c->code);

    std::array<uint64_t, 16> expected = before;
    // The guest is big-endian, so a plain load sees the bytes swapped. Loading a 32-bit register
    // also clears its upper half, which the widening to 64 bits reproduces. If value and base are
    // the same register, the loaded value replaces the address.
    if (!c->is_store) expected[c->value] = ByteSwap(on_device);
    // Takes the stack pointer's entry out of the comparison.
    expected[4] = device_access_registers[4];
    ASSERT_TRUE(std::ranges::equal(expected, device_access_registers));
    // A store must bring the lower half of the value register, swapped, and a load must leave the
    // device as it was.
    ASSERT_EQ(registers_[kRegister],
              c->is_store ? ByteSwap(static_cast<uint32_t>(before[c->value])) : on_device);
    ++count;
  }
  // 15 bases, 15 values and 4 forms make 900. Without this, an empty table would pass.
  EXPECT_EQ(count, 15 * 15 * 4);
}

TEST_F(DeviceAccessTest, WorksAtEveryLevelOfOptimisation) {
  const uint32_t plain = memory_->SystemAlloc(0x1000, 0);
  for (const auto use : {UseDevice0, UseDevice1, UseDevice2, UseDevice3}) {
    for (uint32_t seed = 0; seed < 10; ++seed) {
      // Memory is what the device has to look like.
      const uint32_t expected = UseDevice2(memory_->virtual_membase(), plain, seed);
      // The same code on the device must return what it returned on memory, whichever level it was
      // compiled at.
      ASSERT_EQ(use(memory_->virtual_membase(), kWindow, seed), expected);
      // Compares the first 128 bytes. The device keeps its values in the host's order and memory
      // in the guest's, hence the big-endian load.
      for (uint32_t i = 0; i < 32; ++i) {
        ASSERT_EQ(registers_[i], LoadBigEndian<uint32_t>(memory_->TranslateVirtual(plain + i * 4)));
      }
    }
  }
  memory_->SystemFree(plain);
}

}  // namespace
}  // namespace orvane::runtime
