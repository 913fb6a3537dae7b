// When trace files are opened and closed, and what they begin with.
#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/user_module.h>

#include <vector>

namespace orvane::graphics {

// Only leaves a request. TraceSwap opens the file at the next swap and closes it at the one after
// that.
void CommandProcessor::RequestFrameTrace(const std::filesystem::path& folder) {
  const std::lock_guard lock(trace_request_mutex_);
  if (trace_state_ == TraceState::kSingleFrame) {
    log::Error(log::gpu_category(), "Frame trace already pending; ignoring.");
  } else if (trace_state_ == TraceState::kStreaming) {
    log::Error(log::gpu_category(), "Streaming trace; cannot also trace frame.");
  } else {
    // The folder is set before the state, because TraceRunStart and TraceSwap look at the state
    // without this lock and would open a file in the old folder.
    trace_folder_ = folder;
    trace_state_ = TraceState::kSingleFrame;
  }
}

void CommandProcessor::BeginTracing(const std::filesystem::path& folder) {
  const std::lock_guard lock(trace_request_mutex_);
  if (trace_state_ == TraceState::kSingleFrame) {
    log::Error(log::gpu_category(), "Frame trace pending; ignoring streaming request.");
  } else if (trace_state_ == TraceState::kStreaming) {
    log::Error(log::gpu_category(), "Streaming already active; ignoring request.");
  } else {
    trace_folder_ = folder;
    trace_state_ = TraceState::kStreaming;
  }
}

// Without an open file this does nothing, so a request that has not been acted on stays. The state
// goes off last, which refuses new requests until the file is closed.
void CommandProcessor::EndTracing() {
  if (!trace_writer_.is_open()) return;
  trace_writer_.Close();
  trace_state_ = TraceState::kOff;
}

void CommandProcessor::FlushTrace() {
  trace_writer_.Flush();
}

void CommandProcessor::TraceRunStart() {
  if (!trace_writer_.is_open() && trace_state_ == TraceState::kStreaming) OpenTrace("stream");
}

// For a single frame the first swap opens the file and the second is written to it before it
// closes. A stream goes on, flushed at each swap.
void CommandProcessor::TraceSwap() {
  const bool is_for_one_frame = trace_state_ == TraceState::kSingleFrame;
  if (trace_writer_.is_open()) {
    trace_writer_.WriteEvent(TraceWriter::Event::kSwap);
    trace_writer_.Flush();
    if (is_for_one_frame) EndTracing();
  } else if (is_for_one_frame) {
    // With the counter at 12 and no title the file is 00000000_11.xtr.
    OpenTrace(std::to_string(swap_counter() - 1));
  }
}

uint32_t CommandProcessor::title_id() const {
  const auto module = kernel_state_.GetExecutableModule();
  return module ? module->title_id() : 0;
}

// The folder stays as it is while a trace is requested.
void CommandProcessor::OpenTrace(std::string_view file_suffix) {
  const uint32_t title = title_id();
  if (trace_writer_.Open(trace_folder_ / fmt::format("{:08X}_{}.xtr", title, file_suffix), title)) {
    InitializeTrace();
  } else {
    trace_state_ = TraceState::kOff;  // Or every run would try it again.
  }
}

void CommandProcessor::InitializeTrace() {
  // Word by word: guest threads write some of them.
  std::vector<uint32_t> values(RegisterFile::kRegisterCount);
  for (uint32_t i = 0; i < values.size(); ++i) values[i] = register_file_[i];
  // A trace starts in the middle of things, so the state left by earlier packets goes in first.
  trace_writer_.WriteRegisters(0, values.data(), RegisterFile::kRegisterCount,
                               /*execute_callbacks=*/false);
  trace_writer_.WriteGammaRamp(gamma_ramps_.table.data(), gamma_ramps_.pwl.data(),
                               gamma_ramps_.component);
}

}  // namespace orvane::graphics
