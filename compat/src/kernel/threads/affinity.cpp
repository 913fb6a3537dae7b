/*
 * Reads and sets the processors that threads may run on, translating between the compact masks of
 * the Windows calls and the system's processor sets. The first use of Processors finds the usable
 * processors and keeps their numbers; the process mask is a value kept here and applied thread by
 * thread. The calls that set a mask first check it with IsSubset. FlushProcessWriteBuffers uses
 * the same masks when membarrier is not to be had.
 */
#include "affinity.h"

#include <errhandlingapi.h>
#include <linux/membarrier.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <winbase.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "thread.h"

namespace compat {
namespace {

constexpr size_t kMaskBits = 64;

// Bit i of a mask stands for the i-th processor that the system lets this process use, whatever its
// number there, so masks have no holes.
class Processors {
 public:
  static Processors& Get() {
    static Processors instance;
    return instance;
  }

  // Sets one low bit for each processor: with 6 of them, the shift by 58 leaves 0x3F. Needs 1 to
  // 64 numbers.
  DWORD_PTR system_mask() const { return ~DWORD_PTR{0} >> (kMaskBits - numbers_.size()); }
  DWORD_PTR process_mask() const { return process_mask_; }

  // A thread of 0 means the calling one. A result of 0 means failure or that no listed processor
  // is in the set.
  DWORD_PTR MaskOf(pid_t thread) const {
    cpu_set_t set;
    return sched_getaffinity(thread, sizeof set, &set) == 0 ? MaskOf(set) : 0;
  }
  bool SetMaskOf(pid_t thread, DWORD_PTR mask) const {
    cpu_set_t set;
    CPU_ZERO(&set);
    for (size_t i = 0; i < numbers_.size(); ++i) {
      if (mask >> i & 1) CPU_SET(numbers_[i], &set);
    }
    return sched_setaffinity(thread, sizeof set, &set) == 0;
  }

  void SetProcessMask(DWORD_PTR mask) {
    // Stored before the walk, so a thread that calls RunOnAllProcessors meanwhile takes the new
    // mask.
    process_mask_ = mask;
    std::error_code error;
    // Linux keeps affinity for each thread, so every listed one is set, which replaces masks given
    // to single threads earlier. If the folder can't be opened, the loop has no entries.
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/task", error)) {
      SetMaskOf(std::atoi(entry.path().filename().c_str()), mask);
    }
  }

 private:
  Processors() {
    // Asking for all gives all there are; the process may have been started on fewer.
    cpu_set_t inherited, all;
    // Kept to be put back below, since the probing widens the calling thread's own set.
    sched_getaffinity(0, sizeof inherited, &inherited);
    std::fill_n(reinterpret_cast<unsigned char*>(&all), sizeof all, 0xFF);
    sched_setaffinity(0, sizeof all, &all);
    sched_getaffinity(0, sizeof all, &all);
    sched_setaffinity(0, sizeof inherited, &inherited);
    for (int number = 0; number < CPU_SETSIZE && numbers_.size() < kMaskBits; ++number) {
      if (CPU_ISSET(number, &all)) numbers_.push_back(number);
    }
    // A process id used as a thread id means the main thread, whichever thread gets here first.
    process_mask_ = MaskOf(getpid());
  }

  DWORD_PTR MaskOf(const cpu_set_t& set) const {
    DWORD_PTR mask = 0;
    for (size_t i = 0; i < numbers_.size(); ++i) {
      if (CPU_ISSET(numbers_[i], &set)) mask |= DWORD_PTR{1} << i;
    }
    return mask;
  }

  // In rising order, with the index as the bit: for {0, 2, 4}, mask 5 means processors 0 and 4.
  std::vector<int> numbers_;
  std::atomic<DWORD_PTR> process_mask_;
};

bool IsSubset(DWORD_PTR mask, DWORD_PTR of) {
  if (mask != 0 && (mask & ~of) == 0) return true;
  SetLastError(ERROR_INVALID_PARAMETER);
  return false;
}

}  // namespace

void RunOnAllProcessors() {
  const Processors& processors = Processors::Get();
  processors.SetMaskOf(0, processors.process_mask());
}

}  // namespace compat

using namespace compat;

DWORD_PTR SetThreadAffinityMask(HANDLE thread, DWORD_PTR mask) {
  const auto target = FindThread(thread);
  const Processors& processors = Processors::Get();
  if (!target || !IsSubset(mask, processors.process_mask())) return 0;
  const auto id = static_cast<pid_t>(target->id());
  // Read before the change, as the old mask is what the caller gets back.
  const DWORD_PTR previous = processors.MaskOf(id);
  return processors.SetMaskOf(id, mask) ? previous : 0;
}

BOOL GetProcessAffinityMask(HANDLE, DWORD_PTR* process_mask, DWORD_PTR* system_mask) {
  *process_mask = Processors::Get().process_mask();
  *system_mask = Processors::Get().system_mask();
  return TRUE;
}

BOOL SetProcessAffinityMask(HANDLE, DWORD_PTR mask) {
  if (!IsSubset(mask, Processors::Get().system_mask())) return FALSE;
  Processors::Get().SetProcessMask(mask);
  return TRUE;
}

void FlushProcessWriteBuffers() {
  // The private expedited barrier needs the process registered first; the static does this once.
  static const bool is_registered =
      syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) == 0;
  if (is_registered && syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0) == 0) return;
  // A processor that changes threads has passed a barrier, too.
  const Processors& processors = Processors::Get();
  const DWORD_PTR own = processors.MaskOf(0);
  // Visits one processor at a time, lowest bit first: 6 gives 2, then 4.
  for (DWORD_PTR left = processors.system_mask(); left != 0; left &= left - 1) {
    processors.SetMaskOf(0, left & -left);
  }
  processors.SetMaskOf(0, own);
}
