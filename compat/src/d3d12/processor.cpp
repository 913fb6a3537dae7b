/*
 * Carries out the commands of a list with worker threads: setters record state, and Draw and
 * Dispatch turn it into work. Draws gather in the renderer, with pointers to kept copies of the
 * state, until Finish completes them. Dispatches run at once, after the waiting draws, either as a
 * pass by rows or as thread groups split into tasks. A strict processor also checks tables and the
 * states of resources. Methods give no error back; mistakes are reported, and the call is dropped
 * or cut to what fits.
 */
#include "processor.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "d3d12/passes/pass.h"
#include "d3d12/resources/addresses.h"
#include "report.h"
#include "settings.h"

namespace compat::d3d12 {
namespace {

constexpr Area kEverything = {0, 0, 32768, 32768};

// The pixels whose centers lie in the viewport.
Area AreaOf(const D3D12_VIEWPORT& viewport) {
  // Pixel centers lie at halves: an edge at 10.5 gives 10, whose center is just on it, and one at
  // 10.6 gives 11. The same rule for the far edges makes them exclusive. Clamping comes before the
  // cast, which is undefined for floats beyond the range of int.
  const auto first = [](float edge) {
    return static_cast<int>(std::ceil(std::clamp(edge - 0.5f, -32768.0f, 32768.0f)));
  };
  return {first(viewport.TopLeftX), first(viewport.TopLeftY),
          first(viewport.TopLeftX + viewport.Width), first(viewport.TopLeftY + viewport.Height)};
}

Area AreaOf(const TargetView& target) {
  // A target without a texture sets no limit to the area of a draw.
  if (!target.texture) return kEverything;
  const Level& level = target.texture->layout().level(target.level);
  return {0, 0, static_cast<int>(level.width), static_cast<int>(level.height)};
}

}  // namespace

Processor::Processor(Workers& workers, TurnLock* lock)
    : workers_(workers), lock_(lock), is_strict_(!lock), renderer_(workers, lock) {
  // The number of a worker is its index here, so no two threads share an executor.
  for (int i = 0; i < workers_.count(); ++i) {
    compute_stages_.push_back(std::make_unique<ComputeStage>());
  }
}

// Change also drops the kept copies, so the first draw of the list copies the new state. EndList
// has finished the draws of the list before.
void Processor::BeginList(PipelineState* pipeline) {
  pipeline_ = pipeline;
  heaps_.clear();
  graphics_arguments_.Change() = {};
  compute_arguments_ = {};
  topology_ = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  input_.Change() = {};
  output_.Change() = {};
  counter_ = nullptr;
}

void Processor::EndList() {
  if (is_strict_ && counter_) Report("a query is open at the end of its list");
  Finish();
}

void Processor::SetHeaps(std::span<DescriptorHeap* const> heaps) {
  heaps_.assign(heaps.begin(), heaps.end());
}

// Setting the same signature again keeps the arguments, while another one clears them. The
// comparison is by pointer, so an equal signature in another object clears them too.
void Processor::SetSignature(Bind bind, const RootSignature* signature) {
  RootArguments& arguments = Arguments(bind);
  if (arguments.signature == signature) return;
  arguments = {};
  arguments.signature = signature;
  arguments.checks_states = is_strict_;
}

// Reads the state through value() because Arguments() would drop the kept copy, though nothing
// changes here.
const RootParameter* Processor::FindParameter(Bind bind, uint32_t parameter) const {
  const RootSignature* signature = bind == Bind::kGraphics ? graphics_arguments_.value().signature
                                                           : compute_arguments_.signature;
  if (signature && parameter < signature->parameters().size()) {
    return &signature->parameters()[parameter];
  }
  Report("root parameter %u, which the root signature does not have", parameter);
  return nullptr;
}

void Processor::SetTable(Bind bind, uint32_t parameter, uint64_t handle) {
  const RootParameter* found = FindParameter(bind, parameter);
  if (!found) return;
  for (const DescriptorHeap* heap : heaps_) {
    const std::span<const Descriptor> descriptors = heap->From(handle);
    if (descriptors.empty()) continue;
    // The count reaches to the end of the heap, not of the table. FindDescriptor tests its indices
    // against it.
    Arguments(bind).arguments[parameter] = {descriptors.data(), descriptors.size()};
    return;
  }
  Report("a descriptor table outside of the heaps that are set");
  // An empty argument makes the lookups of this table give null, rather than descriptors of the
  // table set before.
  Arguments(bind).arguments[parameter] = {};
}

void Processor::SetConstants(Bind bind, uint32_t parameter, uint32_t first,
                             std::span<const uint32_t> values) {
  const RootParameter* found = FindParameter(bind, parameter);
  if (!found) return;
  // Subtracting avoids a sum that could wrap, and the first test keeps the difference from going
  // below zero. Of 8 constants, a start at 6 leaves room for 2 values.
  if (first > found->constant_count || values.size() > found->constant_count - first) {
    Report("root constants %u to %zu of %u", first, first + values.size(), found->constant_count);
    return;
  }
  // The constants of all parameters share one array. If those of this parameter begin at 4, its
  // constant 2 is at 6.
  std::ranges::copy(values, Arguments(bind).constants.begin() + found->first_constant + first);
}

void Processor::SetAddress(Bind bind, uint32_t parameter, uint64_t address) {
  if (!FindParameter(bind, parameter)) return;
  const std::span<uint8_t> memory = MemoryAt(address);
  // Address zero may be set without a report. Wherever no memory is found, the argument becomes
  // empty.
  if (memory.empty() && address) Report("a root address outside of all buffers");
  Arguments(bind).arguments[parameter] = {memory.data(), memory.size()};
}

void Processor::SetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view) {
  const std::span<uint8_t> memory = MemoryAt(view.BufferLocation);
  if (view.SizeInBytes > memory.size()) Report("an index buffer outside of its buffer");
  InputState& input = input_.Change();
  // A view that is too long is reported but still used, cut to the memory that is there.
  input.indices = memory.first(std::min<size_t>(view.SizeInBytes, memory.size()));
  // Every format but R32_UINT counts as 16-bit indices.
  input.index_size = view.Format == DXGI_FORMAT_R32_UINT ? 4 : 2;
}

void Processor::SetVertexBuffer(uint32_t slot, const D3D12_VERTEX_BUFFER_VIEW& view) {
  if (slot >= kVertexBufferCount) {
    Report("vertex buffer slot %u", slot);
    return;
  }
  const std::span<uint8_t> memory = MemoryAt(view.BufferLocation);
  if (view.SizeInBytes > memory.size()) Report("a vertex buffer outside of its buffer");
  input_.Change().vertex_buffers[slot] = {
      memory.first(std::min<size_t>(view.SizeInBytes, memory.size())), view.StrideInBytes};
}

void Processor::SetScissor(const D3D12_RECT& rect) {
  output_.Change().scissor = {rect.left, rect.top, rect.right, rect.bottom};
}

// Entries past the new count keep their old views, so readers have to stop at target_count, as
// Draw does.
void Processor::SetTargets(std::span<const TargetView> targets, const TargetView& depth_stencil) {
  OutputState& output = output_.Change();
  output.target_count = static_cast<uint32_t>(targets.size());
  std::ranges::copy(targets, output.targets.begin());
  output.depth_stencil = depth_stencil;
}

bool Processor::IsReady(const char* action, const RootSignature* signature) const {
  if (!pipeline_) {
    Report("%s without a pipeline", action);
  } else if (!signature || !signature->IsLike(pipeline_->signature())) {
    Report("%s with another root signature than the pipeline's", action);
  } else {
    return true;
  }
  return false;
}

// Looks the tables up again because the heaps may have been replaced since SetTable. The address
// of the first descriptor serves as its handle, so both have to stay the same thing. With no heaps
// set, each table is reported.
void Processor::CheckTables(const ShaderStage& stage, const RootArguments& arguments) const {
  for (const RegisterSource& source : stage.sources) {
    if (source.kind != RegisterSource::Kind::kTable) continue;
    const auto handle = reinterpret_cast<uint64_t>(arguments.arguments[source.parameter].data);
    const auto holds = [&](const DescriptorHeap* heap) { return !heap->From(handle).empty(); };
    if (std::ranges::none_of(heaps_, holds)) {
      Report("the table of root parameter %u is outside of the heaps that are set",
             source.parameter);
    }
  }
}

void Processor::CheckDraw(const GraphicsPipeline& pipeline, bool is_indexed) const {
  const RootArguments& arguments = graphics_arguments_.value();
  // A stage that the pipeline lacks has no sources, so there is nothing to check for it.
  for (const ShaderStage* stage : {&pipeline.vertex, &pipeline.geometry, &pipeline.pixel}) {
    CheckTables(*stage, arguments);
  }
  if (pipeline.tessellation) CheckTables(pipeline.tessellation->domain, arguments);

  const InputState& input = input_.value();
  if (is_indexed) CheckBufferUse(input.indices.data(), kIndices);
  for (const VertexElement& element : pipeline.vertex_elements) {
    CheckBufferUse(input.vertex_buffers[element.slot].data.data(), kVertices);
  }

  const OutputState& output = output_.value();
  // Only targets that the pipeline has and the list has set are in use; Draw takes the same number
  // of them.
  for (uint32_t i = 0; i < std::min(pipeline.target_count, output.target_count); ++i) {
    CheckUse(output.targets[i].texture, kColorTarget);
  }
  if (pipeline.depth_stencil.DepthEnable || pipeline.depth_stencil.StencilEnable) {
    CheckUse(output.depth_stencil.texture, kDepthTarget);
  }
}

void Processor::Draw(const DrawRange& range) {
  if (!IsReady("a draw", graphics_arguments_.value().signature)) return;
  const GraphicsPipeline* pipeline = pipeline_->graphics();
  if (!pipeline) {
    Report("a draw with a compute pipeline");
    return;
  }
  if (is_strict_) CheckDraw(*pipeline, range.is_indexed);
  const OutputState& output = output_.value();
  DrawCall draw;
  // The area is what scissor, viewport and targets have in common: a viewport 1920 wide on a
  // target 1280 wide ends at 1280.
  draw.area = kEverything.Intersection(output.scissor).Intersection(AreaOf(output.viewport));
  for (uint32_t i = 0; i < std::min(pipeline->target_count, output.target_count); ++i) {
    draw.area = draw.area.Intersection(AreaOf(output.targets[i]));
  }
  const bool has_depth =
      pipeline->depth_stencil.DepthEnable || pipeline->depth_stencil.StencilEnable;
  if (has_depth) draw.area = draw.area.Intersection(AreaOf(output.depth_stencil));
  // Without a pixel shader, depth, stencil or an open query, pixels have no effect and the area
  // becomes empty. Such a draw goes on only if its vertex shader writes memory, which does not
  // depend on pixels.
  const bool is_seen = pipeline->pixel || has_depth || counter_;
  if (draw.area.is_empty() || !is_seen) draw.area = {};
  if (draw.area.is_empty() && !pipeline->vertex_writes_memory) return;

  // Has to come before the calls of Keep, since Finish forgets the kept copies.
  if (renderer_.is_full()) Finish();
  draw.pipeline = pipeline;
  draw.arguments = graphics_arguments_.Keep(renderer_);
  draw.input = input_.Keep(renderer_);
  draw.output = output_.Keep(renderer_);
  draw.topology = topology_;
  draw.is_indexed = range.is_indexed;
  draw.vertex_count = range.vertex_count;
  draw.instance_count = range.instance_count;
  draw.first_vertex = range.first_vertex;
  draw.base_vertex = range.base_vertex;
  draw.first_instance = range.first_instance;
  draw.sample_counter = counter_;
  // A draw that a pass can take over runs here by rows, after the earlier draws so that the order
  // holds. Others join the renderer's.
  if (const auto pass = MakePass(draw, compute_stages_[0]->resources)) {
    CountPass();
    Finish();
    workers_.Run(pass->row_count(), [&](int worker, uint32_t row) {
      pass->RunRow(row, compute_stages_[worker]->executor);
    });
  } else {
    renderer_.Add(draw);
  }
}

// Kept copies last until the renderer finishes, so the next draw has to make new ones. Without
// draws they stay good and are not forgotten. The turn is looked at in either case, so commands
// that draw nothing let others in as well.
void Processor::Finish() {
  if (renderer_.has_draws()) {
    renderer_.Finish();
    graphics_arguments_.Forget();
    input_.Forget();
    output_.Forget();
  }
  if (lock_ && lock_->IsTurnOver()) lock_->LetOthersIn();
}

void Processor::PassBarriers(std::span<const D3D12_RESOURCE_BARRIER> barriers) {
  if (is_strict_) {
    // Shaders judge their views as they run, by the states of their own time.
    Finish();
    for (const D3D12_RESOURCE_BARRIER& barrier : barriers) {
      if (barrier.Type == D3D12_RESOURCE_BARRIER_TYPE_TRANSITION)
        PassTransition(barrier.Transition);
    }
    return;
  }
  // Copies and the like wait for draws anyway. What is left are draws that write what others use.
  constexpr auto kWrites = D3D12_RESOURCE_STATE_RENDER_TARGET |
                           D3D12_RESOURCE_STATE_UNORDERED_ACCESS | D3D12_RESOURCE_STATE_DEPTH_WRITE;
  // One barrier is enough to finish all draws: one of another type, or a transition from or to a
  // state that writes. RENDER_TARGET to PIXEL_SHADER_RESOURCE finishes them, PIXEL_SHADER_RESOURCE
  // to COPY_SOURCE does not.
  for (const D3D12_RESOURCE_BARRIER& barrier : barriers) {
    // The barrier is a union, so this part may be read only once the type is known to be a
    // transition.
    const D3D12_RESOURCE_TRANSITION_BARRIER& transition = barrier.Transition;
    if (barrier.Type != D3D12_RESOURCE_BARRIER_TYPE_TRANSITION ||
        ((transition.StateBefore | transition.StateAfter) & kWrites)) {
      return Finish();
    }
  }
}

void Processor::Dispatch(uint32_t x, uint32_t y, uint32_t z) {
  if (!IsReady("a dispatch", compute_arguments_.signature)) return;
  const ShaderStage* stage = pipeline_->compute();
  if (!stage) {
    Report("a dispatch with a graphics pipeline");
    return;
  }
  constexpr uint32_t kMostGroups = 65535;
  // The limit holds for each side, and it keeps the product of the three below 2^48.
  if (std::max({x, y, z}) > kMostGroups) {
    Report("a dispatch of %u x %u x %u groups", x, y, z);
    return;
  }
  if (is_strict_) CheckTables(*stage, compute_arguments_);
  // Waiting draws may write what the shader reads, or read what it writes.
  Finish();
  // Bytes rather than bool, since the elements of a vector<bool> share bytes and threads could not
  // set them independently.
  std::vector<uint8_t> is_bound(static_cast<size_t>(workers_.count()));
  // Binds the shader when a worker gets its first task of this dispatch, so workers without a task
  // don't pay for it.
  const auto bind = [&](int worker) -> shader::Executor& {
    auto& [executor, resources] = *compute_stages_[worker];
    if (!std::exchange(is_bound[worker], true)) {
      resources.Set(compute_arguments_, *stage);
      executor.Bind(stage->program, resources);
    }
    return executor;
  };
  // MakePass may decline, and then the thread groups run as usual. The resources of worker 0 serve
  // for the decision; bind sets them again to the same arguments.
  if (const PassKind* const kind = pipeline_->pass()) {
    ShaderResources& resources = compute_stages_[0]->resources;
    resources.Set(compute_arguments_, *stage);
    if (const auto pass = MakePass(*kind, PassInput(resources, *stage, {x, y, z}))) {
      CountPass();
      return workers_.Run(pass->row_count(),
                          [&](int worker, uint32_t row) { pass->RunRow(row, bind(worker)); });
    }
  }
  const uint64_t group_count = uint64_t{x} * y * z;
  // Binding the shader costs as much as some groups.
  const uint64_t tasks_wanted = static_cast<uint64_t>(workers_.count()) * 8;
  // With 8 workers, 64 tasks are wanted: 1000 groups make tasks of 15, which are 67 with a shorter
  // last one. Small dispatches get tasks of 4. A side of zero gives no tasks, so the division by x
  // below is not reached.
  const uint64_t task_size = std::max<uint64_t>(group_count / tasks_wanted, 4);
  const uint64_t task_count = (group_count + task_size - 1) / task_size;
  workers_.Run(static_cast<uint32_t>(task_count), [&](int worker, uint32_t number) {
    shader::Executor& executor = bind(worker);
    const uint64_t end = std::min(group_count, (number + 1) * task_size);
    for (uint64_t i = number * task_size; i < end; ++i) {
      // Groups are numbered along x, then y, then z. In 4 x 3 x 2 groups, number 17 is in row 4
      // and becomes (1, 1, 1).
      const auto row = static_cast<uint32_t>(i / x);
      executor.RunThreadGroup({static_cast<uint32_t>(i % x), row % y, row / y});
    }
  });
}

// There is one counter for all queries, so beginning another replaces the open one. Draws take its
// pointer with them until EndQuery. A bad index leaves the open query as it was.
void Processor::BeginQuery(QueryHeap& heap, uint32_t index) {
  if (index >= heap.counters().size()) {
    Report("query %u of %zu", index, heap.counters().size());
    return;
  }
  counter_ = &heap.counters()[index];
  // Draws may still count for an earlier use.
  Finish();
  counter_->store(0, std::memory_order_relaxed);
}

}  // namespace compat::d3d12
