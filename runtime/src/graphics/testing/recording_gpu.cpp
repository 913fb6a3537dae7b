/*
 * Stands in for a rendering backend: shader loads, draws and copies are noted as values in calls_
 * in the order they arrive, and nothing is drawn. A test takes the list with TakeCalls and
 * compares it, and the stream operator makes the entries readable in failure messages.
 */
#include "graphics/testing/recording_gpu.h"

#include <utility>

namespace orvane::graphics::cmd {

std::ostream& operator<<(std::ostream& out, const BackendCall& call) {
  if (const auto* const shader = std::get_if<ShaderCall>(&call)) {
    return out << "shader of type " << static_cast<uint32_t>(shader->type) << " at "
               << shader->address << " with " << shader->microcode.size() << " words";
  }
  if (const auto* const draw = std::get_if<DrawingCall>(&call)) {
    return out << "draw of type " << static_cast<uint32_t>(draw->primitive) << " with "
               << draw->count << (draw->indices ? " indices" : " vertices");
  }
  if (const auto* const swap = std::get_if<SwapCall>(&call)) {
    return out << "swap of " << swap->width << " x " << swap->height << " at " << swap->address;
  }
  // Reached only when no other alternative matched; std::get throws if a new one is added without
  // a branch above.
  return out << "plain call " << static_cast<int>(std::get<PlainCall>(call));
}

std::vector<BackendCall> RecordingCommandProcessor::TakeCalls() {
  // Leaves an empty list, so the next take returns only later calls.
  return std::exchange(calls_, {});
}

Shader* RecordingCommandProcessor::LoadShader(ShaderType type, uint32_t address,
                                              const uint32_t* microcode, uint32_t word_count) {
  // Microcode is big-endian in memory; copying through be_u32 yields host-order words, comparable
  // with those given to a Stream.
  const auto* const words = reinterpret_cast<const be_u32*>(microcode);
  calls_.emplace_back(ShaderCall{type, address, Words(words, words + word_count)});
  return nullptr;
}

bool RecordingCommandProcessor::IssueDraw(xenos::PrimitiveType primitive, uint32_t count,
                                          const DrawIndexBuffer* indices,
                                          bool is_major_mode_explicit) {
  const DrawingCall call = {primitive, count, indices ? std::optional(*indices) : std::nullopt,
                            is_major_mode_explicit};
  // The mode register decides what a draw means, so it has to be set before the draw arrives. In
  // copy mode the draw is listed as kCopy alone, though on_draw still receives its details.
  if (register_file().Get<reg::ModeControl>().edram_mode == xenos::EdramMode::kCopy) {
    IssueCopy();
  } else {
    calls_.emplace_back(call);
  }
  // Runs after recording, so a draw that on_draw rejects is still in the list. Without a callback
  // the draw succeeds.
  return !on_draw || on_draw(call);
}

bool RecordingCommandProcessor::IssueCopy() {
  calls_.emplace_back(PlainCall::kCopy);
  return true;
}

}  // namespace orvane::graphics::cmd
