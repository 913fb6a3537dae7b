/*
 * Hands ImGui's draw lists to the immediate drawer as batches, between one Begin and one End.
 * SubmitDrawData cuts a list into runs of commands that share a vertex offset and whose indices
 * adjoin. SubmitBatch then draws a run straight from ImGui's buffers, which works because the two
 * vertex layouts are checked to agree.
 */
#include "ui/imgui/imgui_draw_data.h"

#include <imgui.h>
#include <orvane/ui/immediate_drawer.h>

#include <algorithm>
#include <cstddef>
#include <span>

namespace orvane::ui {
namespace {

static_assert(sizeof(ImDrawVert) == sizeof(ImmediateVertex) &&
              offsetof(ImDrawVert, uv) == offsetof(ImmediateVertex, u) &&
              offsetof(ImDrawVert, col) == offsetof(ImmediateVertex, color));

// Commands of one vertex offset reach at most 65,536 vertices, which an upload page holds; a whole
// list may not fit.
void SubmitBatch(const ImDrawList& list, std::span<const ImDrawCmd> commands,
                 ImmediateDrawer& drawer) {
  const uint32_t first_index = commands.front().IdxOffset;
  const std::span<const uint16_t> indices(
      list.IdxBuffer.Data + first_index,
      commands.back().IdxOffset + commands.back().ElemCount - first_index);
  if (indices.empty()) return;
  // The largest index tells how many vertices the run needs: 0, 1, 2, 0, 2, 3 need 4. The maximum
  // of no indices is undefined, hence the return above.
  const std::span vertices(
      reinterpret_cast<const ImmediateVertex*>(list.VtxBuffer.Data + commands.front().VtxOffset),
      size_t{std::ranges::max(indices)} + 1);

  drawer.BeginDrawBatch({vertices, indices});
  for (const ImDrawCmd& command : commands) {
    const ImVec4& clip = command.ClipRect;
    // Offsets count from the start of the batch: if it begins at index 600, a command at 636 gets
    // 36.
    drawer.Draw({.count = command.ElemCount,
                 .index_offset = command.IdxOffset - first_index,
                 .texture = static_cast<ImmediateTexture*>(command.GetTexID()),
                 .scissor = Edges<float>{clip.x, clip.y, clip.z, clip.w}});
  }
  drawer.EndDrawBatch();
}

}  // namespace

void SubmitDrawData(const ImDrawData& data, ImmediateDrawer& drawer, UIDrawContext& context) {
  drawer.Begin(context, data.DisplaySize.x, data.DisplaySize.y);
  for (const ImDrawList* const list : data.CmdLists) {
    for (const ImDrawCmd* first = list->CmdBuffer.begin(); first != list->CmdBuffer.end();) {
      // ImGui moves commands about, as for the dimming behind a modal window.
      const ImDrawCmd* last = first;
      while (last + 1 != list->CmdBuffer.end() && last[1].VtxOffset == last->VtxOffset &&
             last[1].IdxOffset == last->IdxOffset + last->ElemCount) {
        ++last;
      }
      SubmitBatch(*list, {first, last + 1}, drawer);
      first = last + 1;
    }
  }
  drawer.End();
}

}  // namespace orvane::ui
