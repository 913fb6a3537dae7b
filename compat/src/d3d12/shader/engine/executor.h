// Runs decoded shaders on the processor, for sixteen vertices, pixels or threads at a time. An
// executor belongs to one thread; the programs are shared.
//
//   executor.Bind(program, resources);            // once per draw
//   executor.lanes(place).words[...] = ...;       // inputs, by Program::FindInput
//   executor.Run(lanes, covered);
//   ... executor.lanes(program->FindOutput(...))  // outputs
#pragma once

#include "d3d12/shader/instruction_set.h"
#include "execution.h"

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

  // Reads the constants and looks up the buffers, so after a change of either bind again.
  void Bind(std::shared_ptr<const Program> program, Resources& resources);

  Lanes& lanes(Place place) { return file_.get()[place]; }
  const Lanes& lanes(Place place) const { return file_.get()[place]; }

  // Runs the program once for each of `occupied`. Lanes outside `writing` are there for their
  // neighbours' derivatives only: they change no memory.
  Result Run(LaneMask occupied, LaneMask writing);

  // Runs one thread group of a compute shader, whatever its size.
  Result RunThreadGroup(const std::array<uint32_t, 3>& group);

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

  void Execute(const uint16_t* code, LaneMask occupied);
  // The lanes from the first one on get the threads of a row; returns how many there was room for.
  int AddThreads(const std::array<uint32_t, 3>& group, const std::array<uint32_t, 3>& first,
                 int first_lane);

  std::shared_ptr<const Program> program_;
  std::unique_ptr<Lanes[], Free> file_;
  uint32_t file_size_ = 0;
  ThreadPlaces thread_places_;
  int64_t budget_ = kDefaultBudget;
  Execution execution_;
};

}  // namespace compat::shader
