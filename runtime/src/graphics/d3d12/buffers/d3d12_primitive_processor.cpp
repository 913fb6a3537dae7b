/*
 * Keeps the index buffers that the processor makes itself: one built-in buffer for the life of the
 * object and converted ones that last a frame. The built-in indices are written to an upload
 * buffer at setup, copied to the GPU's buffer by the first submission, and the upload buffer is
 * let go once that submission has completed. Converted indices go into pages of a pool, and
 * callers refer to them by handles that index frame_converted_addresses_. The owner has to report
 * submissions and frames as they begin, end and complete, as all reuse of memory hangs on that.
 */
#include <orvane/graphics/d3d12/d3d12_primitive_processor.h>

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// Sixteen of the largest conversions: a fan of 65,535 indices of 32 bits.
constexpr size_t kConvertedPageSize = 16 * 65533 * 3 * sizeof(uint32_t);
// In bytes: the alignment that conversion can share with its source, and the spare room needed to
// reach it.
constexpr uint32_t kVectorSize = 16;

}  // namespace

D3D12PrimitiveProcessor::D3D12PrimitiveProcessor(const RegisterFile& register_file,
                                                 memory::Memory& memory, TraceWriter& trace_writer,
                                                 SharedMemory& shared_memory,
                                                 D3D12CommandServices& command_processor)
    : PrimitiveProcessor(register_file, memory, trace_writer, shared_memory),
      command_processor_(command_processor) {}

D3D12PrimitiveProcessor::~D3D12PrimitiveProcessor() = default;

bool D3D12PrimitiveProcessor::Initialize() {
  // Geometry shaders make the quads, points and rectangles.
  if (!InitializeCommon({.full_32bit_vertex_indices = true,
                         .triangle_fans = false,
                         .line_loops = false,
                         .quad_lists = true,
                         .point_sprites = true,
                         .rectangle_lists = true})) {
    // Setup may have stopped halfway, so everything is dropped and Initialize can be tried again.
    Shutdown();
    return false;
  }
  // ClearCache, BeginFrame and RequestConvertedIndexBuffer use the pool without checking it, so
  // they need a successful Initialize first.
  converted_pool_ = std::make_unique<ui::d3d12::D3D12UploadBufferPool>(
      command_processor_.GetD3D12Provider(), kConvertedPageSize);
  return true;
}

// Releases the buffers at once without waiting, so the GPU must be done with them by then.
void D3D12PrimitiveProcessor::Shutdown() {
  frame_converted_addresses_.clear();
  converted_pool_.reset();
  builtin_upload_.Reset();
  builtin_gpu_address_ = 0;
  builtin_buffer_.Reset();
  PrimitiveProcessor::Shutdown();
}

void D3D12PrimitiveProcessor::ClearCache() {
  // The addresses of this frame point into the pool's pages, so they have to go before the pages
  // do.
  EndFrame();
  converted_pool_->ClearCache();
}

// If the copy was recorded in submission 5, the upload buffer stays until the completed number
// reaches 5, since the GPU may read it until then.
void D3D12PrimitiveProcessor::CompletedSubmissionUpdated() {
  if (builtin_upload_submission_ &&
      *builtin_upload_submission_ <= command_processor_.GetCompletedSubmission()) {
    builtin_upload_.Reset();
  }
}

void D3D12PrimitiveProcessor::BeginSubmission() {
  // Nothing to do if the upload buffer is gone or its copy is already recorded. The second check
  // keeps later submissions from copying again while the first is still running.
  if (!builtin_upload_ || builtin_upload_submission_) return;
  command_processor_.GetDeferredCommandList().CopyResource(builtin_buffer_.Get(),
                                                           builtin_upload_.Get());
  // The buffer was created as a copy destination and must change state before draws can read
  // indices from it.
  command_processor_.PushTransitionBarrier(builtin_buffer_.Get(), D3D12_RESOURCE_STATE_COPY_DEST,
                                           D3D12_RESOURCE_STATE_INDEX_BUFFER);
  builtin_upload_submission_ = command_processor_.GetCurrentSubmission();
}

void D3D12PrimitiveProcessor::BeginFrame() {
  converted_pool_->Reclaim(command_processor_.GetCompletedFrame());
}

void D3D12PrimitiveProcessor::EndFrame() {
  PrimitiveProcessor::EndFrame();
  // Handles start from 0 again, so those of the ended frame must not be used any more.
  frame_converted_addresses_.clear();
}

// Works on local resources and moves them to the members only when all steps have succeeded, so a
// failure leaves the members as they were.
bool D3D12PrimitiveProcessor::InitializeBuiltinIndexBuffer(size_t size_bytes,
                                                           std::function<void(void*)> fill) {
  const auto fail = [&](const char* action, const char* kind) {
    log::Error(log::gpu_category(),
               "D3D12 primitive processor: Failed to {} the built-in index buffer {} resource with "
               "{} bytes",
               action, kind, size_bytes);
    return false;
  };
  const ui::d3d12::D3D12Provider& provider = command_processor_.GetD3D12Provider();
  const D3D12_RESOURCE_DESC description = util::DescribeBuffer(size_bytes);
  auto buffer = util::CreateResource(provider, util::kDefaultHeapProperties, description,
                                     D3D12_RESOURCE_STATE_COPY_DEST);
  if (!buffer) return fail("create", "GPU");
  auto upload = util::CreateResource(provider, util::kUploadHeapProperties, description,
                                     D3D12_RESOURCE_STATE_GENERIC_READ);
  if (!upload) return fail("create", "upload");
  uint8_t* const contents = util::MapForWriting(upload.Get());
  if (!contents) return fail("map", "upload");
  fill(contents);
  upload->Unmap(0, nullptr);

  builtin_buffer_ = std::move(buffer);
  builtin_gpu_address_ = builtin_buffer_->GetGPUVirtualAddress();
  builtin_upload_ = std::move(upload);
  // No number means that the copy is still to be recorded, which the next BeginSubmission does.
  builtin_upload_submission_.reset();
  return true;
}

// Returns where the caller writes the indices, and a handle for the address at which the GPU reads
// them. On failure it returns null and leaves the handle alone.
void* D3D12PrimitiveProcessor::RequestConvertedIndexBuffer(xenos::IndexFormat index_format,
                                                           uint32_t index_count,
                                                           bool coalign_for_simd,
                                                           uint32_t coalignment_original_address,
                                                           size_t& handle_out) {
  const size_t index_size = xenos::GetIndexSize(index_format);
  // The shift below can reach 15 bytes, so 16 more are asked for: three 16-bit indices take 6 + 16
  // = 22.
  const size_t size = index_count * index_size + (coalign_for_simd ? kVectorSize : 0);
  const auto room =
      converted_pool_->Request(command_processor_.GetCurrentFrame(), size, index_size);
  if (!room) return nullptr;
  // Gives the result the same remainder by 16 as the source. With a source ending in 6 and room
  // ending in 0xC the shift is 10, and 0xC + 10 ends in 6 again. The subtraction may wrap, which
  // does no harm as 16 divides the range.
  const size_t shift =
      coalign_for_simd
          ? (coalignment_original_address - reinterpret_cast<uintptr_t>(room.data)) % kVectorSize
          : 0;
  handle_out = frame_converted_addresses_.size();
  // Moved by the same shift as the pointer, or the GPU would start reading before the first index.
  frame_converted_addresses_.push_back(room.gpu_address + shift);
  return room.data + shift;
}

}  // namespace orvane::graphics::d3d12
