// The threads that a device works with. The one that asks works along, so with a count of 1 there
// are no others.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>
#include <vector>

namespace compat::d3d12 {

class Workers {
 public:
  // 0 for one per processor.
  explicit Workers(int count);
  ~Workers();
  Workers(const Workers&) = delete;

  int count() const { return static_cast<int>(threads_.size()) + 1; }

  // Calls task(worker, number) once for each number below `task_count`, and returns when all are
  // done. Low numbers begin first. `worker`, below count(), tells the threads apart. One caller at
  // a time.
  template <typename Task>
  void Run(uint32_t task_count, Task task) {
    RunTasks(
        task_count,
        [](void* context, int worker, uint32_t number) {
          (*static_cast<Task*>(context))(worker, number);
        },
        &task);
  }

 private:
  using Function = void (*)(void* context, int worker, uint32_t number);

  // What is to be taken next, and the end, in one word: a thread that comes late finds nothing left
  // and touches nothing else.
  struct Cursor {
    uint32_t next;
    uint32_t end;
  };
  static uint64_t Pack(Cursor cursor) { return uint64_t{cursor.end} << 32 | cursor.next; }

  void RunTasks(uint32_t task_count, Function function, void* context);
  void Work(int worker);
  void WorkAlong(int worker);

  std::vector<std::thread> threads_;

  // The job at hand. Whoever has taken one of its tasks may read it.
  Function function_ = nullptr;
  void* context_ = nullptr;
  alignas(64) std::atomic<uint64_t> cursor_{0};
  alignas(64) std::atomic<uint32_t> unfinished_{0};
  alignas(64) std::atomic<uint32_t> job_number_{0};  // The highest bit tells to end.
};

}  // namespace compat::d3d12
