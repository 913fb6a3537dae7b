// Draws textured, coloured triangles and lines over the game's picture. The application owns it; it
// and its textures are for the UI thread. Within a drawer's Draw:
//
//   drawer.Begin(context, width, height);
//   drawer.BeginDrawBatch({vertices, indices});  // any number of batches
//   drawer.Draw({.count = 6, .texture = texture});  // of any number of draws
//   drawer.EndDrawBatch();
//   drawer.End();
#pragma once

#include <orvane/ui/ui_drawer.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace orvane::ui {

enum class ImmediateTextureFilter { kNearest, kLinear };

// May be destroyed at any time, and may outlive its drawer.
class ImmediateTexture {
 public:
  virtual ~ImmediateTexture() = default;

  const uint32_t width;
  const uint32_t height;

 protected:
  ImmediateTexture(uint32_t texture_width, uint32_t texture_height)
      : width(texture_width), height(texture_height) {}
};

struct ImmediateVertex {
  float x;  // in the coordinate space, from its upper left corner
  float y;
  float u;
  float v;
  uint32_t color;  // the bytes R, G, B, A
};

struct ImmediateDrawBatch {
  std::span<const ImmediateVertex> vertices;
  std::span<const uint16_t> indices;  // may be empty
};

enum class ImmediatePrimitiveType : uint32_t { kLines, kTriangles };

template <typename T>
struct Edges {
  T left;
  T top;
  T right;
  T bottom;
  bool operator==(const Edges&) const = default;
};

struct ImmediateDraw {
  ImmediatePrimitiveType primitive_type = ImmediatePrimitiveType::kTriangles;
  uint32_t count = 0;  // of indices; of vertices where the batch has none
  uint32_t index_offset = 0;
  int32_t base_vertex = 0;
  ImmediateTexture* texture = nullptr;  // none is white
  std::optional<Edges<float>> scissor;  // in the coordinate space
};

class ImmediateDrawer {
 public:
  virtual ~ImmediateDrawer() = default;

  // Null detaches it, which must happen before the presenter is destroyed.
  void SetPresenter(Presenter* presenter);

  // From tightly packed pixels of the bytes R, G, B, A. Never null: a texture that could not be
  // made draws as none.
  virtual std::unique_ptr<ImmediateTexture> CreateTexture(uint32_t width, uint32_t height,
                                                          ImmediateTextureFilter filter,
                                                          bool repeat, const uint8_t* data) = 0;

  // The coordinate space covers the render target. Without a size, its units are pixels.
  virtual void Begin(UIDrawContext& context, float coordinate_space_width,
                     float coordinate_space_height);
  virtual void BeginDrawBatch(const ImmediateDrawBatch& batch) = 0;
  virtual void Draw(const ImmediateDraw& draw) = 0;
  virtual void EndDrawBatch() = 0;
  virtual void End();

 protected:
  virtual void OnLeavePresenter() {}
  virtual void OnEnterPresenter() {}

  Presenter* presenter() const { return presenter_; }
  // These are for the time between Begin and End.
  UIDrawContext& context() const { return *context_; }
  float coordinate_space_width() const { return coordinate_space_width_; }
  float coordinate_space_height() const { return coordinate_space_height_; }
  // The pixels whose centres the draw's scissor holds; nothing if there are none.
  std::optional<Edges<int32_t>> ScissorToRenderTarget(const ImmediateDraw& draw) const;

 private:
  Presenter* presenter_ = nullptr;
  UIDrawContext* context_ = nullptr;
  float coordinate_space_width_ = 0;
  float coordinate_space_height_ = 0;
};

}  // namespace orvane::ui
