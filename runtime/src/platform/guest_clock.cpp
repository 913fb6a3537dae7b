/*
 * Turns the host's tick counter into a guest tick count of a chosen frequency and speed, and
 * derives the guest's system time and uptime from it. One GuestClock holds the state for the whole
 * process. Setting the frequency or the scalar ends in ComputeRatio, and TickCount applies that
 * ratio to the host ticks passed since the last reading. With follows_host set, ticks are instead
 * converted straight from the host's count, and the system time is the host's own.
 */
#include <compat/thread_control.h>
#include <orvane/core/cvar.h>
#include <orvane/platform/clock.h>

#include <algorithm>
#include <mutex>
#include <numeric>

ORVANE_CVAR(bool, clock_no_scaling, false, "Clock",
            "Disable clock scaling (inverted: false = scaling enabled)");
ORVANE_CVAR(bool, clock_source_raw, false, "Clock", "Use raw clock source without scaling");

namespace orvane {
namespace {

constexpr uint64_t kSystemTimeFrequency = 10'000'000;
constexpr uint64_t kSystemTimePerMilli = 10'000;
constexpr uint32_t kForever = 0xFFFFFFFF;

struct GuestClock {
  uint64_t frequency = Clock::HostTickFrequency();
  // The guest's system time at tick count 0, in units of 100 ns.
  uint64_t system_time_base = Clock::QueryHostSystemTime();
  double scalar = 1.0;
  // clock_no_scaling as it was at start-up. The menu changes it while a game runs, and the two ways
  // to count lie as far apart as the host has been up.
  bool follows_host = false;

  // Guards the rest, which turns host ticks into guest ticks as they pass.
  std::mutex mutex;
  uint64_t numerator = 1;
  uint64_t denominator = 1;
  uint64_t last_host_tick = Clock::HostTickCount();
  uint64_t last_guest_tick = 0;

  // Keeps the speed as a fraction of whole numbers with one decimal: of the scalar above 1.0,
  // otherwise of its inverse. 1.25 counts as 12 / 10, and 0.3 as 10 / 33.
  void ComputeRatio() {
    uint64_t guest = frequency;
    uint64_t host = Clock::HostTickFrequency();
    if (scalar > 1.0) {
      guest *= static_cast<uint64_t>(scalar * 10.0);
      host *= 10;
    } else {
      guest *= 10;
      host *= static_cast<uint64_t>(10.0 / scalar);
    }
    // Small terms leave room for the products in TickCount. A 50 MHz guest on a 10 MHz host at
    // scalar 1.0 has 500'000'000 / 100'000'000 here and 5 / 1 after the division.
    const uint64_t divisor = std::gcd(guest, host);
    std::lock_guard guard(mutex);
    numerator = guest / divisor;
    denominator = host / divisor;
  }

  uint64_t TickCount() {
    const uint64_t now = Clock::HostTickCount();
    if (follows_host) return now * numerator / denominator;
    std::unique_lock lock(mutex, std::try_to_lock);
    if (!lock) {  // somebody else is counting at this moment
      // Waits for the holder and returns the count it left, without adding a reading of its own.
      lock.lock();
      return last_guest_tick;
    }
    // The host was read before the lock was taken, so another thread may have counted past that
    // reading; the unsigned difference would then wrap to a huge number.
    const uint64_t elapsed = now > last_host_tick ? now - last_host_tick : 0;
    last_host_tick += elapsed;  // never back to a reading that waited for the lock
    last_guest_tick += elapsed * numerator / denominator;
    return last_guest_tick;
  }

  // Since the tick count was 0, in units of 100 ns.
  uint64_t Elapsed() {
    // Dividing both by their common factor keeps the product small: at 50 MHz the ticks are
    // multiplied by 1 and divided by 5.
    const uint64_t divisor = std::gcd(frequency, kSystemTimeFrequency);
    return TickCount() * (kSystemTimeFrequency / divisor) / (frequency / divisor);
  }
};

// Built on the first call, whichever thread or static initializer makes it.
GuestClock& clock() {
  static GuestClock instance;
  return instance;
}
// Starts it before main.
[[maybe_unused]] const GuestClock& started_clock = clock();

}  // namespace

uint64_t Clock::GuestTickFrequency() {
  return clock().frequency;
}
uint64_t Clock::GuestTickCount() {
  return clock().TickCount();
}
uint64_t Clock::ReadGuestTimeBase() {
  // Read before the stop point, so time spent there is not part of the result.
  const uint64_t ticks = clock().TickCount();
  compat::StopPoint(__builtin_return_address(0));
  return ticks;
}

uint64_t Clock::GuestSystemTime() {
  if (clock().follows_host) return QueryHostSystemTime();
  return clock().system_time_base + clock().Elapsed();
}
uint64_t Clock::GuestUptimeMillis() {
  const uint64_t elapsed =
      clock().follows_host ? QueryHostSystemTime() - clock().system_time_base : clock().Elapsed();
  // Stays at the 32-bit maximum after about 49.7 days instead of starting again from 0.
  return std::min<uint64_t>(elapsed / kSystemTimePerMilli, 0xFFFFFFFF);
}

void Clock::SetGuestTickFrequency(uint64_t ticks_per_second) {
  clock().frequency = ticks_per_second;
  // The one place where the cvar reaches follows_host; both fields must be set before ComputeRatio
  // reads the frequency.
  clock().follows_host = cvars::clock_no_scaling();
  clock().ComputeRatio();
}
void Clock::SetGuestTimeScalar(double scalar) {
  if (cvars::clock_no_scaling()) return;
  clock().scalar = scalar;
  clock().ComputeRatio();
}
double Clock::GuestTimeScalar() {
  return clock().scalar;
}
void Clock::SetGuestSystemTimeBase(uint64_t time) {
  clock().system_time_base = time;
}
void Clock::SynchronizeGuestSystemTime() {
  const uint64_t elapsed = clock().follows_host ? 0 : clock().Elapsed();
  // Chosen so that base plus elapsed time equals the host's time now. A clock that follows the
  // host takes the present as its base, which restarts the uptime at 0.
  clock().system_time_base = QueryHostSystemTime() - elapsed;
}

uint32_t Clock::ScaleGuestMillis(uint32_t milliseconds) {
  if (cvars::clock_no_scaling() || milliseconds == 0 || milliseconds == kForever) {
    return milliseconds;
  }
  const auto scaled = static_cast<uint64_t>(milliseconds * clock().scalar);
  // A product too large for 32 bits becomes kForever: 0xF0000000 at scalar 2.0 waits without end
  // rather than for a wrapped, shorter time.
  return static_cast<uint32_t>(std::min<uint64_t>(scaled, kForever));
}

void Clock::ScaleGuestTimeval(int32_t* seconds, int32_t* microseconds) {
  if (cvars::clock_no_scaling()) return;
  // Negative times are the caller's to refuse.
  const auto scale = [](int32_t value) {
    return value < 0 ? int64_t{value} : static_cast<int64_t>(value * clock().scalar);
  };
  // Scaled in 64 bits, since 2'000'000'000 microseconds at scalar 4.0 are 8'000'000'000, which the
  // carry below turns into 8'000 seconds.
  int64_t scaled_seconds = scale(*seconds);
  int64_t scaled_microseconds = scale(*microseconds);
  if (scaled_microseconds > 0xFFFFFFFF) {
    scaled_seconds += scaled_microseconds / 1'000'000;
    scaled_microseconds %= 1'000'000;
  }
  *seconds = static_cast<int32_t>(scaled_seconds);
  *microseconds = static_cast<int32_t>(scaled_microseconds);
}

}  // namespace orvane
