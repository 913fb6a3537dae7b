// From vertices in clip space to primitives on the screen: culls, clips and projects.
#pragma once

#include <vector>

#include "arena.h"
#include "primitive.h"

namespace compat::d3d12 {

// A vertex with its place on the screen, where it has one.
struct ScreenVertex {
  const float* record = nullptr;
  uint32_t outside = 0;  // A bit for each plane that it is behind.
  int32_t x = 0;
  int32_t y = 0;
  float z = 0.0f;
  float inverse_w = 0.0f;
};

class PrimitiveSetup {
 public:
  // Vertices that clipping makes go to the arena.
  PrimitiveSetup(const DrawCall& draw, Arena& arena, std::vector<Primitive>& primitives);

  ScreenVertex Project(const float* record) const;

  // The provoking vertex comes first.
  void AddPoint(const ScreenVertex& vertex);
  void AddLine(const ScreenVertex& a, const ScreenVertex& b);
  void AddTriangle(const ScreenVertex& a, const ScreenVertex& b, const ScreenVertex& c);

 private:
  // The planes that vertices may be behind. The first ones only tell what is out of sight, as are
  // the planes of cull distances; at the others primitives are clipped.
  enum Plane : uint32_t {
    kSightLeft,
    kSightRight,
    kSightTop,
    kSightBottom,
    kLeft,
    kRight,
    kTop,
    kBottom,
    kBehind,
    kNear,
    kFar,
    kFirstDistance,  // Clip distances, then cull distances: eight together.
    kPlaneCount = kFirstDistance + 8,
  };
  static constexpr uint32_t kInvalid = 1u << 31;
  static constexpr size_t kMostCorners = 3 + kPlaneCount;

  float DistanceTo(uint32_t plane, const float* record) const;
  // Gives a vertex that is in front of everything its place on the screen.
  void PlaceOnScreen(ScreenVertex& vertex) const;
  // Returns the number of corners that are left.
  size_t Clip(const float** corners, size_t count, uint32_t planes);
  void SetUpTriangle(const ScreenVertex& a, const ScreenVertex& b, const ScreenVertex& c,
                     const float* provoking);
  void SetUpLine(const ScreenVertex& a, const ScreenVertex& b, const float* provoking,
                 bool is_front, float depth_bias = 0.0f);
  // `area` is twice that of the triangle, in subpixels.
  float FindDepthBias(const ScreenVertex& a, const ScreenVertex& b, const ScreenVertex& c,
                      int64_t area) const;
  void Add(Primitive& primitive, const ScreenVertex* const* vertices, float depth_bias = 0.0f);

  const DrawCall& draw_;
  const GraphicsPipeline& pipeline_;
  Arena& arena_;
  std::vector<Primitive>& primitives_;
  uint32_t clip_planes_ = 0;
  // Of the viewport.
  float half_width_;
  float half_height_;
  float center_x_;
  float center_y_;
  float min_depth_;
  float depth_range_;
  // Of what can be seen.
  float middle_x_;
  float middle_y_;
};

}  // namespace compat::d3d12
