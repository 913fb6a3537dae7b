#include "executor.h"

#include "d3d12/float_mode.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace compat::shader {
namespace {}  // namespace

Executor::Executor(InstructionSet instruction_set) {
  execution_.sets = instruction_set == InstructionSet::kAvx2 ? Avx2Handlers() : Sse41Handlers();
}

void Executor::Bind(std::shared_ptr<const Program> program, Resources& resources) {
  if (program->place_count > file_size_) {
    file_size_ = program->place_count;
    file_.reset(
        static_cast<Lanes*>(std::aligned_alloc(alignof(Lanes), file_size_ * sizeof(Lanes))));
  }
  const auto& ranges = program->declarations.resources;
  execution_.resources = &resources;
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
  const auto fill = [&](Place place, uint32_t value) {
    std::fill_n(lanes(place).words, kLaneCount, value);
  };
  if (program != program_) {
    // Inputs that nobody provides.
    std::memset(file_.get(), 0, program->first_output * sizeof(Lanes));
    for (const auto& immediate : program->immediates) fill(immediate.place, immediate.value);
    for (int i = 0; i < 3; ++i) {
      const auto find = [&](dxbc::OperandType type) { return program->FindInput(type, 0, i); };
      thread_places_.group[i] = find(dxbc::OperandType::kInputThreadGroupId);
      thread_places_.thread[i] = find(dxbc::OperandType::kInputThreadId);
      thread_places_.in_group[i] = find(dxbc::OperandType::kInputThreadIdInGroup);
    }
  }
  for (const Program::Constant& constant : program->constants) {
    const std::span<const uint32_t> words = constant.buffer == Program::kImmediateBuffer
                                                ? program->declarations.immediate_constants
                                                : execution_.constant_buffers[constant.buffer];
    fill(constant.place, constant.word < words.size() ? words[constant.word] : 0);
  }
  execution_.program = program.get();
  execution_.code = program->code.data();
  program_ = std::move(program);
  Execute(program_->uniform_code.data(), kAllLanes);
}

void Executor::Execute(const uint16_t* code, LaneMask occupied) {
  execution_.running = execution_.occupied = occupied;
  execution_.handlers = execution_.sets.all_lanes;
  auto* file = reinterpret_cast<std::byte*>(file_.get());
  const d3d12::FloatMode float_mode;
  while (code) {
    code = execution_.handlers->by_word[*code](code, file, &execution_, execution_.handlers);
  }
}

Executor::Result Executor::Run(LaneMask occupied, LaneMask writing) {
  Execution& execution = execution_;
  execution.writing = writing & occupied;
  execution.budget = budget_;
  execution.is_over_budget = false;
  execution.emitted_vertices = {};
  execution.strips = {};
  for (const Place place : program_->cleared) file_[place] = {};

  if (occupied) Execute(execution.code, occupied);
  return {writing & occupied & ~execution.writing, execution.is_over_budget};
}

int Executor::AddThreads(const std::array<uint32_t, 3>& group, const std::array<uint32_t, 3>& first,
                         int first_lane) {
  const auto& size = program_->declarations.thread_group_size;
  const int count = std::min(kLaneCount - first_lane, static_cast<int>(size[0] - first[0]));
  for (int i = 0; i < 3; ++i) {
    const auto fill = [&](Place place, uint32_t value) {
      if (!place) return;
      uint32_t* words = lanes(place).words + first_lane;
      for (int lane = 0; lane < count; ++lane) words[lane] = value + (i ? 0 : lane);
    };
    fill(thread_places_.in_group[i], first[i]);
    fill(thread_places_.thread[i], group[i] * size[i] + first[i]);
    if (const Place place = thread_places_.group[i]) {
      std::fill_n(lanes(place).words + first_lane, count, group[i]);
    }
  }
  return count;
}

Executor::Result Executor::RunThreadGroup(const std::array<uint32_t, 3>& group) {
  const auto& size = program_->declarations.thread_group_size;
  Result result;
  int lane = 0;
  const auto run = [&] {
    const LaneMask threads = (1u << lane) - 1;
    result.is_over_budget |= Run(threads, threads).is_over_budget;
    lane = 0;
  };
  std::array<uint32_t, 3> thread;
  for (thread[2] = 0; thread[2] < size[2]; ++thread[2]) {
    for (thread[1] = 0; thread[1] < size[1]; ++thread[1]) {
      for (thread[0] = 0; thread[0] < size[0];) {
        const int count = AddThreads(group, thread, lane);
        thread[0] += static_cast<uint32_t>(count);
        lane += count;
        if (lane == kLaneCount) run();
      }
    }
  }
  if (lane) run();
  return result;
}

}  // namespace compat::shader
