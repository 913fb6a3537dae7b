/*
 * Prepares a file of lanes for a shader program and calls one handler after another on it until
 * one returns null. Bind has to come first: it sizes the file, looks up the buffers and marks the
 * constants as missing. Run then loads constants for lanes that lack them, clears what the program
 * wants cleared and executes the main code. RunThreadGroup and RunThreads write thread positions
 * into the inputs and go through Run. All of them work on the same file and execution state, so
 * inputs have to be written after Bind and outputs read before the next run.
 */
#include "executor.h"

#include "d3d12/float_mode.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace compat::shader {
namespace {

// The widest vector.
constexpr int kLanesTogether = 16;

uint32_t ThreadCount(const Program& program) {
  const auto& [x, y, z] = program.declarations.thread_group_size;
  return x * y * z;
}

}  // namespace

Executor::Executor(InstructionSet instruction_set) {
  execution_.engine = FormFor(instruction_set, Sse41Engine, Avx2Engine, Avx512Engine)();
}

void Executor::Bind(std::shared_ptr<const Program> program, Resources& resources,
                    std::atomic<bool>* has_run_away) {
  has_run_away_ = has_run_away;
  // The file only grows, and loses its contents then. The program already bound always fits, so
  // this happens only for another one, whose inputs are zeroed and immediates marked as missing
  // below.
  if (program->place_count > file_size_) {
    file_size_ = program->place_count;
    file_.reset(
        static_cast<Lanes*>(std::aligned_alloc(alignof(Lanes), file_size_ * sizeof(Lanes))));
  }
  const auto& ranges = program->declarations.resources;
  execution_.resources = &resources;
  // Kept in the program's order, since its constants name their buffer by the index in this list.
  execution_.constant_buffers.clear();
  for (const Program::Binding& binding : program->constant_buffers) {
    execution_.constant_buffers.push_back(
        resources.FindConstantBuffer(ranges[binding.range], binding.register_index));
  }
  execution_.buffers.clear();
  for (const Program::Binding& binding : program->buffers) {
    execution_.buffers.push_back(
        resources.FindBuffer(ranges[binding.range], binding.register_index));
  }
  // Even for the same program the buffers may be others now. Immediates belong to the program and
  // stay valid until it changes.
  constant_lanes_ = 0;
  if (program == program_) return;
  program_ = std::move(program);
  execution_.program = program_.get();
  execution_.code = program_->code.data();
  immediate_lanes_ = 0;
  // Inputs that nobody provides.
  lanes(0) = {};
  std::memset(&lanes(program_->first_input), 0,
              (program_->first_output - program_->first_input) * sizeof(Lanes));
  // Uses program_, so it has to follow the assignment.
  if (program_->declarations.type == dxbc::ProgramType::kCompute) ListThreads();
}

// Prepares 16 lanes or all of them: a single wanted lane from number 16 on asks for all.
void Executor::PrepareUniforms(LaneMask wanted) {
  // Small draws never need more than the first few.
  const LaneMask prepared = wanted >> kLanesTogether ? kAllLanes : FirstLanes(kLanesTogether);
  const auto fill = execution_.engine.fill;
  if (prepared & ~immediate_lanes_) {
    for (const auto& [place, value] : program_->immediates) fill(lanes(place), value, prepared);
    immediate_lanes_ = prepared;
  }
  for (const Program::Constant& constant : program_->constants) {
    const std::span<const uint32_t> words = constant.buffer == Program::kImmediateBuffer
                                                ? program_->declarations.immediate_constants
                                                : execution_.constant_buffers[constant.buffer];
    // Words past the end of the buffer read as 0.
    fill(lanes(constant.place), constant.word < words.size() ? words[constant.word] : 0, prepared);
  }
  // Works on the immediates and constants, so it runs after they are filled in.
  Execute(program_->uniform_code.data(), prepared);
  constant_lanes_ = prepared;
}

void Executor::Execute(const uint16_t* code, LaneMask occupied) {
  execution_.running = execution_.occupied = occupied;
  execution_.handlers = execution_.engine.all_lanes;
  auto* file = reinterpret_cast<std::byte*>(file_.get());
  const d3d12::FloatMode float_mode;
  while (code) {
    // The table is read anew for each call, so a handler that replaces it in the execution affects
    // the next.
    code = execution_.handlers->by_word[*code](code, file, &execution_, execution_.handlers);
  }
}

Executor::Result Executor::Run(LaneMask occupied, LaneMask writing) {
  // Calls Execute itself, so it comes before the budget and the writing lanes are set for the main
  // code.
  if (occupied & ~constant_lanes_) PrepareUniforms(occupied);
  Execution& execution = execution_;
  execution.writing = writing & occupied;
  execution.budget = has_run_away_ && *has_run_away_ ? 0 : budget_;
  execution.is_over_budget = false;
  if (program_->declarations.type == dxbc::ProgramType::kGeometry) {
    execution.emitted_vertices = {};
    execution.strips = {};
  }
  for (const Place place : program_->cleared) execution.engine.fill(lanes(place), 0, occupied);

  if (occupied) Execute(execution.code, occupied);
  if (execution.is_over_budget && has_run_away_) *has_run_away_ = true;
  // Lanes that were writing at the start and are not any more. If 0b0111 began and 0b0101 is left,
  // lane 1 was discarded.
  return {writing & occupied & ~execution.writing, execution.is_over_budget};
}

void Executor::ListThreads() {
  for (int i = 0; i < 3; ++i) {
    const auto find = [&](dxbc::OperandType type) { return program_->FindInput(type, 0, i); };
    thread_places_.group[i] = find(dxbc::OperandType::kInputThreadGroupId);
    thread_places_.thread[i] = find(dxbc::OperandType::kInputThreadId);
    thread_places_.in_group[i] = find(dxbc::OperandType::kInputThreadIdInGroup);
  }
  const auto& size = program_->declarations.thread_group_size;
  const uint32_t count = ThreadCount(*program_);
  // Rounded up: 100 threads take two runs of 64 lanes.
  threads_.resize((count + kLaneCount - 1) / kLaneCount);
  for (uint32_t i = 0; i < count; ++i) {
    auto& [x, y, z] = threads_[i / kLaneCount];
    // x counts fastest. In a group of 8 by 8, thread 13 is at x = 5, y = 1.
    x.words[i % kLaneCount] = i % size[0];
    y.words[i % kLaneCount] = i / size[0] % size[1];
    z.words[i % kLaneCount] = i / size[0] / size[1];
  }
}

Executor::Result Executor::RunThreadGroup(const std::array<uint32_t, 3>& group) {
  const auto& size = program_->declarations.thread_group_size;
  Result result;
  auto left = static_cast<int>(ThreadCount(*program_));
  for (const std::array<Lanes, 3>& positions : threads_) {
    // The last run may be partly filled: of 100 threads, 64 run first and then 36.
    const LaneMask threads = FirstLanes(std::min(left, kLaneCount));
    left -= kLaneCount;
    for (int i = 0; i < 3; ++i) {
      // Place 0 means that the shader does not ask. A thread's number is its position plus the
      // group's start: position 5 in group 2 of size 8 is 21.
      const auto set = [&](Place place, uint32_t first) {
        if (place) execution_.engine.add(lanes(place), positions[i], first);
      };
      set(thread_places_.in_group[i], 0);
      set(thread_places_.thread[i], group[i] * size[i]);
      if (const Place place = thread_places_.group[i]) {
        execution_.engine.fill(lanes(place), group[i], threads);
      }
    }
    // Each run has a budget of its own, unless has_run_away_ is set; then those that follow get
    // none.
    result.is_over_budget |= Run(threads, threads).is_over_budget;
  }
  return result;
}

// There is one run only, so `count` may not exceed the number of lanes. Positions count from the
// start of the dispatch already, hence the 0.
Executor::Result Executor::RunThreads(const std::array<const Lanes*, 2>& positions, int count) {
  const LaneMask threads = FirstLanes(count);
  for (size_t i = 0; i < positions.size(); ++i) {
    if (const Place place = thread_places_.thread[i])
      execution_.engine.add(lanes(place), *positions[i], 0);
  }
  return Run(threads, threads);
}

}  // namespace compat::shader
