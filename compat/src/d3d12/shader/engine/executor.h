// Runs decoded shaders on the processor, for up to 64 vertices, pixels or threads at a time. An
// executor belongs to one thread; the programs are shared.
//
//   executor.Bind(program, resources);            // once per draw
//   executor.lanes(place).words[...] = ...;       // inputs, by Program::FindInput
//   executor.Run(lanes, covered);
//   ... executor.lanes(program->FindOutput(...))  // outputs
#pragma once

#include "d3d12/shader/instruction_set.h"
#include "execution.h"

#include <atomic>
#include <memory>

namespace compat::shader {

class Executor {
 public:
  struct Result {
    LaneMask discarded = 0;
    // An endless loop, most likely: every lane was stopped in its middle.
    bool is_over_budget = false;
  };

  // More than any shader of a sound frame needs.
  static constexpr int64_t kDefaultBudget = 1 << 22;

  explicit Executor(InstructionSet instruction_set = BestInstructionSet());

  // Looks up constants and buffers, which have to stay as they are until the next call.
  // Executors that work on one draw share `has_run_away`. The first to spend its budget sets it,
  // and leaves the others none.
  void Bind(std::shared_ptr<const Program> program, Resources& resources,
            std::atomic<bool>* has_run_away = nullptr);

  Lanes& lanes(Place place) { return file_.get()[place]; }
  const Lanes& lanes(Place place) const { return file_.get()[place]; }

  // Runs the program once for each of `occupied`. Lanes outside `writing` are there for their
  // neighbours' derivatives only: they change no memory.
  Result Run(LaneMask occupied, LaneMask writing);

  // Runs one thread group of a compute shader, whatever its size.
  Result RunThreadGroup(const std::array<uint32_t, 3>& group);
  // Runs single threads of a compute shader that only asks for their positions in the dispatch.
  Result RunThreads(const std::array<const Lanes*, 2>& positions, int count);

  // Of a geometry shader: the vertices it left in Program::EmittedPlace.
  uint32_t emitted_vertices(int lane) const { return execution_.emitted_vertices[lane]; }

  // Instructions that one invocation may take in its loops.
  void set_budget(int64_t instructions) { budget_ = instructions; }

 private:
  struct Free {
    void operator()(Lanes* lanes) const { std::free(lanes); }
  };

  // Where a compute shader finds out which thread it is; 0 for what it does not ask.
  struct ThreadPlaces {
    std::array<Place, 3> group{};
    std::array<Place, 3> thread{};
    std::array<Place, 3> in_group{};
  };

  // What is the same in all lanes, for at least these.
  void PrepareUniforms(LaneMask lanes);
  void Execute(const uint16_t* code, LaneMask occupied);
  void ListThreads();

  std::shared_ptr<const Program> program_;
  std::unique_ptr<Lanes[], Free> file_;
  uint32_t file_size_ = 0;
  // The lanes that have the program's immediates, and the constants with all that follows from
  // them.
  LaneMask immediate_lanes_ = 0;
  LaneMask constant_lanes_ = 0;
  ThreadPlaces thread_places_;
  std::vector<std::array<Lanes, 3>> threads_;  // Their positions in a group, run by run.
  int64_t budget_ = kDefaultBudget;
  std::atomic<bool>* has_run_away_ = nullptr;
  Execution execution_;
};

}  // namespace compat::shader
