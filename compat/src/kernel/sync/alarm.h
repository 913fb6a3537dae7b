// Something to do at a point in time. One thread serves all alarms of the process.
#pragma once

#include "waitable.h"

namespace compat {

class Alarm : private ListLink {
 public:
  Alarm(const Alarm&) = delete;
  Alarm& operator=(const Alarm&) = delete;

  // To be called, without the lock, before the first Set.
  static void StartClock();

  // Replaces an earlier time.
  void Set(Locked& lock, uint64_t due);
  void Clear(Locked&) {
    if (is_linked()) Unlink();
  }
  bool is_set(Locked&) const { return is_linked(); }

 protected:
  Alarm() = default;
  ~Alarm() = default;  // must not be set any more
  // May set the alarm again.
  virtual void OnDue(Locked& lock) = 0;

 private:
  friend class List<Alarm>;
  friend class AlarmClock;
  uint64_t due_ = 0;
};

}  // namespace compat
