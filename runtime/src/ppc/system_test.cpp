/*
 * Tests device accesses, the interrupt state and the reservation instructions. The device
 * functions that the library calls are defined here with a single register behind them, so a test
 * can see which value arrives. The interrupt tests go through one global mutex, which a thread
 * holds while its interrupts are disabled. The reservation tests check first on one thread when a
 * conditional store succeeds, then on several that no increment is lost.
 */
#include <gtest/gtest.h>
#include <orvane/ppc/system.h>

#include <thread>
#include <vector>

// One device register, at 0x7FC80010, in the place of all devices.
namespace orvane::runtime {
namespace {
constexpr uint32_t kDeviceRegister = 0x7FC80010;
uint32_t g_device_value = 0;
}  // namespace

// Leaves the output alone when it returns false.
bool TryLoadDevice(uint32_t address, uint32_t* out_value) {
  if (address != kDeviceRegister) return false;
  *out_value = g_device_value;
  return true;
}
bool TryStoreDevice(uint32_t address, uint32_t value) {
  if (address != kDeviceRegister) return false;
  g_device_value = value;
  return true;
}
}  // namespace orvane::runtime

namespace orvane::ppc {
namespace {

TEST(DeviceAccesses, PassGuestValues) {
  StoreDevice(0x12345678, runtime::kDeviceRegister);
  EXPECT_EQ(runtime::g_device_value, 0x12345678u);
  EXPECT_EQ(LoadDevice(runtime::kDeviceRegister), 0x12345678u);
  StoreDevice(5, 0x7FFFFFFC);
  // The store above was dropped, and a load that no device answers yields zero.
  EXPECT_EQ(LoadDevice(0x7FFFFFFC), 0u) << "where no device is";

  EXPECT_TRUE(IsDeviceAddress(0x7F000000));
  EXPECT_FALSE(IsDeviceAddress(0x7EFFFFFF));
  EXPECT_FALSE(IsDeviceAddress(0x82000000));
}

TEST(MachineState, SaysWhetherInterruptsAreDisabled) {
  PPCContext ctx{};
  ctx.r13 = 0x70008020;
  EXPECT_EQ(mfmsr(), 0x8000u);
  DisableInterrupts(ctx);
  EXPECT_EQ(ctx.msr, 0x8020u);
  DisableInterrupts(ctx);
  // Restoring 0 ends only the inner section: the mutex stays held until 0x8000 is restored.
  RestoreInterrupts(ctx, 0);  // as read within the outer section
  EXPECT_EQ(ctx.msr, 0u);
  EXPECT_EQ(mfmsr(), 0u);
  EXPECT_TRUE(runtime::GetGlobalCriticalMutex().IsHeldByCaller());
  RestoreInterrupts(ctx, 0x8000);
  EXPECT_FALSE(runtime::GetGlobalCriticalMutex().IsHeldByCaller());
  EXPECT_EQ(mfmsr(), 0x8000u);
}

class Reservations : public testing::Test {
 protected:
  // Aligned for the doubleword forms; guest address 0 is the first byte.
  alignas(8) uint8_t bytes_[8] = {0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08};
  uint8_t* const base_ = bytes_;
  PPCContext ctx_{};
};

TEST_F(Reservations, HoldWhileMemoryDoes) {
  ctx_.xer.so = 1;
  EXPECT_EQ(lwarx(ctx_, base_, 4), 0x05060708u);
  EXPECT_EQ(ctx_.reserved, 0x08070605u) << "as it lies in memory";
  // Only the low word is stored, and bytes 0 to 3 keep their values.
  stwcx(ctx_, base_, 0xFFFFFFFF'11223344, 4);
  EXPECT_EQ(ctx_.cr0.eq, 1);
  EXPECT_EQ(ctx_.cr0.so, 1);
  EXPECT_EQ(Load<uint64_t>(base_, 0), 0x01020304'11223344u);

  // Sets bits that the failing store below has to clear.
  ctx_.cr0 = {1, 1, 1, 0};
  EXPECT_EQ(ldarx(ctx_, base_, 0), 0x01020304'11223344u);
  bytes_[0] = 9;
  stdcx(ctx_, base_, 5, 0);
  EXPECT_EQ(ctx_.cr0.lt + ctx_.cr0.gt + ctx_.cr0.eq, 0);
  EXPECT_EQ(Load<uint64_t>(base_, 0), 0x09020304'11223344u);
  bytes_[0] = 1;  // the same value again goes unnoticed
  // The failed attempt left the reserved value in place, so this one succeeds without a new ldarx.
  stdcx(ctx_, base_, 5, 0);
  EXPECT_EQ(ctx_.cr0.eq, 1);
  EXPECT_EQ(Load<uint64_t>(base_, 0), 5u);
}

TEST_F(Reservations, CountExactlyFromSeveralThreads) {
  constexpr int kThreads = 4, kIncrements = 20000;
  Store<uint32_t>(base_, 0, 0);
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([this] {
      // Each thread needs its own context, because the reservation is kept in it.
      PPCContext ctx{};
      for (int n = 0; n < kIncrements; ++n) {
        const uint64_t saved = mfmsr();
        DisableInterrupts(ctx);
        do {
          ctx.r3 = lwarx(ctx, base_, 0) + 1;
          stwcx(ctx, base_, ctx.r3, 0);
        } while (!ctx.cr0.eq);
        // Gives the mutex up after every increment, so the threads take turns.
        RestoreInterrupts(ctx, saved);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Load<uint32_t>(base_, 0), uint32_t{kThreads * kIncrements});
  EXPECT_EQ(mfmsr(), 0x8000u);
}

}  // namespace
}  // namespace orvane::ppc
