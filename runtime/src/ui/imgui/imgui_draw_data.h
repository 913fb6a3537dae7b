// Turns the lists that ImGui makes of a frame into draws of the immediate drawer.
#pragma once

struct ImDrawData;

namespace orvane::ui {

class ImmediateDrawer;
class UIDrawContext;

// The identifiers of textures are pointers to ImmediateTexture.
void SubmitDrawData(const ImDrawData& data, ImmediateDrawer& drawer, UIDrawContext& context);

}  // namespace orvane::ui
