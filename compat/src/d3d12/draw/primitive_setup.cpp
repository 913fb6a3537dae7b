/*
 * Turns clip-space vertex records into fixed-point primitives for the rasteriser. Project gives a
 * vertex a mask of the planes it is behind and, if no clipping is due, its place on the screen.
 * The methods that add primitives combine these masks to drop, accept or clip; corners that Clip
 * leaves are projected afterwards. Triangles are then culled by facing, biased in depth and wound
 * clockwise, and what still touches the draw's area is appended to the caller's list. Its entries
 * point to records, some of them in the arena, so the records must outlive the list.
 */
#include "primitive_setup.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "d3d12/resources/formats.h"

namespace compat::d3d12 {
namespace {

// Primitives that reach farther from the middle of the picture than this many pixels are clipped.
// What is left fits the rasteriser's numbers.
constexpr float kReach = 16000.0f;

// Dividing by less would overflow.
constexpr float kSmallestW = 1e-20f;

// Rounds to the nearest subpixel in the default rounding mode: 10.5 pixels become 2688. Values
// beyond 32 bits would not convert, so PlaceOnScreen clamps first.
int32_t ToFixed(float pixels) {
  return _mm_cvtss_si32(_mm_set_ss(pixels * kSubpixels));
}

}  // namespace

PrimitiveSetup::PrimitiveSetup(const DrawCall& draw, Arena& arena,
                               std::vector<Primitive>& primitives)
    : draw_(draw), pipeline_(*draw.pipeline), arena_(arena), primitives_(primitives) {
  const D3D12_VIEWPORT& viewport = draw.output->viewport;
  half_width_ = viewport.Width * 0.5f;
  half_height_ = viewport.Height * 0.5f;
  center_x_ = viewport.TopLeftX + half_width_;
  center_y_ = viewport.TopLeftY + half_height_;
  min_depth_ = viewport.MinDepth;
  depth_range_ = viewport.MaxDepth - viewport.MinDepth;
  // The reach is measured from the middle of the drawn area, not of the viewport, so a huge or
  // far-off viewport still gives small coordinates.
  middle_x_ = static_cast<float>(draw.area.left + draw.area.right) * 0.5f;
  middle_y_ = static_cast<float>(draw.area.top + draw.area.bottom) * 0.5f;
  // Sight planes and cull distances stay out of this mask, as they reject but do not cut. Two clip
  // distances add bits 11 and 12.
  clip_planes_ = 1u << kLeft | 1u << kRight | 1u << kTop | 1u << kBottom | 1u << kBehind;
  if (pipeline_.raster.DepthClipEnable) clip_planes_ |= 1u << kNear | 1u << kFar;
  clip_planes_ |= ((1u << pipeline_.raster_record.clip_count) - 1) << kFirstDistance;
}

// Zero or more in front of the plane. Nothing is divided by w, so the sign also holds for a w of
// zero or less, and Clip can interpolate. For kLeft it is w times the pixels by which the vertex
// lies right of middle_x_ - kReach.
inline float PrimitiveSetup::DistanceTo(uint32_t plane, const float* record) const {
  const float x = record[0];
  const float y = record[1];
  const float z = record[2];
  const float w = record[3];
  const auto from_middle_x = [&] { return x * half_width_ + (center_x_ - middle_x_) * w; };
  const auto from_middle_y = [&] { return (center_y_ - middle_y_) * w - y * half_height_; };
  switch (plane) {
    case kSightLeft:
      return w + x;
    case kSightRight:
      return w - x;
    case kSightTop:
      return w - y;
    case kSightBottom:
      return w + y;
    case kLeft:
      return kReach * w + from_middle_x();
    case kRight:
      return kReach * w - from_middle_x();
    case kTop:
      return kReach * w + from_middle_y();
    case kBottom:
      return kReach * w - from_middle_y();
    case kBehind:
      return w - kSmallestW;
    case kNear:
      return z;
    case kFar:
      return w - z;
    default:
      return record[4 + plane - kFirstDistance];
  }
}

ScreenVertex PrimitiveSetup::Project(const float* record) const {
  ScreenVertex vertex;
  vertex.record = record;
  // One sum finds a NaN in any of the four, and infinities of opposite signs. A lone infinite x
  // passes here but fails a plane below.
  const float sum = record[0] + record[1] + record[2] + record[3];
  if (std::isnan(sum) || std::isinf(record[3])) {
    vertex.outside = kInvalid;
    return vertex;
  }
  // Distances that are not numbers count as negative.
  const auto test = [&](uint32_t plane) {
    return static_cast<uint32_t>(!(DistanceTo(plane, record) >= 0.0f)) << plane;
  };
  vertex.outside = [&]<uint32_t... kPlanes>(std::integer_sequence<uint32_t, kPlanes...>) {
    return (test(kPlanes) | ...);
  }
  (std::make_integer_sequence<uint32_t, kFirstDistance>());
  // These bits must go as well, or AddTriangle and AddLine would reject primitives wholly outside
  // the depth range.
  if (!pipeline_.raster.DepthClipEnable) vertex.outside &= ~(1u << kNear | 1u << kFar);
  const RasterRecord& layout = pipeline_.raster_record;
  for (uint32_t i = 0; i < layout.clip_count + layout.cull_count; ++i) {
    vertex.outside |= test(kFirstDistance + i);
  }
  // Otherwise the screen fields stay 0 and must not be used; callers go back to the record and
  // clip it.
  if (!(vertex.outside & clip_planes_)) PlaceOnScreen(vertex);
  return vertex;
}

void PrimitiveSetup::PlaceOnScreen(ScreenVertex& vertex) const {
  // Clipping is only as exact as its numbers.
  constexpr float kLimit = kReach + 16.0f;
  // Keeps the divisor positive even if clipping rounded w to slightly less.
  const float w = std::max(vertex.record[3], kSmallestW);
  const float x = vertex.record[0] / w * half_width_ + center_x_;
  const float y = center_y_ - vertex.record[1] / w * half_height_;
  vertex.x = ToFixed(std::clamp(x, middle_x_ - kLimit, middle_x_ + kLimit));
  vertex.y = ToFixed(std::clamp(y, middle_y_ - kLimit, middle_y_ + kLimit));
  vertex.z = vertex.record[2] / w * depth_range_ + min_depth_;
  vertex.inverse_w = 1.0f / w;
}

// Cuts by one plane at a time, lowest bit first, and feeds the result to the next. `corners` is
// overwritten and needs room for kMostCorners: a convex polygon gains at most one corner per
// plane. Zero means that nothing is left or that the numbers failed; either way the primitive is
// dropped.
size_t PrimitiveSetup::Clip(const float** corners, size_t count, uint32_t planes) {
  const uint32_t stride = pipeline_.raster_record.stride();
  for (; planes && count; planes &= planes - 1) {
    const auto plane = static_cast<uint32_t>(std::countr_zero(planes));
    // A corner may add both itself and a created one, and the count is checked only after the
    // pass.
    const float* clipped[2 * kMostCorners];
    size_t clipped_count = 0;
    for (size_t i = 0; i < count; ++i) {
      const float* from = corners[i];
      const float* to = corners[(i + 1) % count];
      const float from_distance = DistanceTo(plane, from);
      const float to_distance = DistanceTo(plane, to);
      const bool is_from_inside = from_distance >= 0.0f;
      const bool is_to_inside = to_distance >= 0.0f;
      if (is_from_inside) clipped[clipped_count++] = from;
      // A line has one side only.
      if (is_from_inside == is_to_inside || (count == 2 && i == 1)) continue;
      // From the inside to the outside, so that neighbours get the same vertex.
      const float* inner = is_from_inside ? from : to;
      const float* outer = is_from_inside ? to : from;
      const float inner_distance = is_from_inside ? from_distance : to_distance;
      const float outer_distance = is_from_inside ? to_distance : from_distance;
      // With distances 3 inside and -1 outside, the crossing is 3 / 4 = 0.75 of the way out. The
      // whole record is mixed before the division by w, so its values stay right in perspective.
      const float way = inner_distance / (inner_distance - outer_distance);
      auto* created = arena_.Take<float>(stride);
      for (uint32_t j = 0; j < stride; ++j) created[j] = inner[j] + (outer[j] - inner[j]) * way;
      // The way to an infinite corner leads nowhere.
      if (!std::isfinite(created[0]) || !std::isfinite(created[1]) || !std::isfinite(created[3])) {
        return 0;
      }
      clipped[clipped_count++] = created;
    }
    // Rounding may leave a polygon that crosses a plane more than twice.
    if (clipped_count > kMostCorners) return 0;
    std::copy_n(clipped, clipped_count, corners);
    count = clipped_count;
  }
  return count;
}

void PrimitiveSetup::AddTriangle(const ScreenVertex& a, const ScreenVertex& b,
                                 const ScreenVertex& c) {
  const uint32_t any = a.outside | b.outside | c.outside;
  // A shared bit means that all corners are behind one plane. Different bits prove nothing, as the
  // triangle may still cross the view.
  if ((a.outside & b.outside & c.outside) || any & kInvalid) return;
  if (!(any & clip_planes_)) return SetUpTriangle(a, b, c, a.record);
  const float* corners[kMostCorners] = {a.record, b.record, c.record};
  const size_t count = Clip(corners, 3, any & clip_planes_);
  ScreenVertex vertices[kMostCorners];
  for (size_t i = 0; i < count; ++i) {
    vertices[i].record = corners[i];
    PlaceOnScreen(vertices[i]);
  }
  // A fan: four corners give triangles 0 1 2 and 0 2 3. Constant values still come from `a`, even
  // if it was cut off.
  for (size_t i = 2; i < count; ++i) {
    SetUpTriangle(vertices[0], vertices[i - 1], vertices[i], a.record);
  }
}

void PrimitiveSetup::AddLine(const ScreenVertex& a, const ScreenVertex& b) {
  const uint32_t any = a.outside | b.outside;
  if ((a.outside & b.outside) || any & kInvalid) return;
  if (!(any & clip_planes_)) return SetUpLine(a, b, a.record, true);
  const float* corners[kMostCorners] = {a.record, b.record};
  // Clip keeps the ends in order, which matters because the rasteriser treats the first and the
  // last end differently.
  if (Clip(corners, 2, any & clip_planes_) < 2) return;
  ScreenVertex ends[2] = {{.record = corners[0]}, {.record = corners[1]}};
  PlaceOnScreen(ends[0]);
  PlaceOnScreen(ends[1]);
  SetUpLine(ends[0], ends[1], a.record, true);
}

void PrimitiveSetup::AddPoint(const ScreenVertex& vertex) {
  // Points are not clipped: a single bit, even of a sight plane or cull distance, drops them.
  if (vertex.outside) return;
  Primitive primitive;
  primitive.kind = Primitive::Kind::kPoint;
  primitive.provoking = vertex.record;
  // A square of one pixel around the point covers the pixel whose center it contains.
  const int x = (vertex.x - 1) >> 8;
  // Taking 1 off gives a point midway between two centers to the left or upper pixel: 512 gives 1,
  // 513 gives 2.
  const int y = (vertex.y - 1) >> 8;
  primitive.bounds = {x, y, x + 1, y + 1};
  const ScreenVertex* const vertices[] = {&vertex, &vertex, &vertex};
  Add(primitive, vertices);
}

void PrimitiveSetup::SetUpLine(const ScreenVertex& a, const ScreenVertex& b, const float* provoking,
                               bool is_front, float depth_bias) {
  Primitive primitive;
  primitive.kind = Primitive::Kind::kLine;
  primitive.is_front = is_front;
  primitive.provoking = provoking;
  // Leaves a pixel of margin: 300 to 900 gives 0 up to 5, end excluded. The rasteriser tests each
  // pixel itself.
  primitive.bounds = {(std::min(a.x, b.x) >> 8) - 1, (std::min(a.y, b.y) >> 8) - 1,
                      (std::max(a.x, b.x) >> 8) + 2, (std::max(a.y, b.y) >> 8) + 2};
  const ScreenVertex* const vertices[] = {&a, &b, &b};
  Add(primitive, vertices, depth_bias);
}

float PrimitiveSetup::FindDepthBias(const ScreenVertex& a, const ScreenVertex& b,
                                    const ScreenVertex& c, int64_t area) const {
  const D3D12_RASTERIZER_DESC& raster = pipeline_.raster;
  if (!raster.DepthBias && raster.SlopeScaledDepthBias == 0.0f) return 0.0f;
  const Format* const format = draw_.output->depth_stencil.format;
  const float deepest = std::max({a.z, b.z, c.z});
  // For float depth this is the last binary place of the deepest vertex: 0.75 gives 2 to the power
  // of -1 - 23. The lower limit keeps zero out of ilogb.
  const float unit = format && format->numbers == Numbers::kFloat
                         ? std::ldexp(1.0f, std::ilogb(std::max(deepest, 1e-30f)) - 23)
                         : 0x1p-24f;
  // How much the depth changes per pixel to the right or down, over the other axis' ways.
  const auto slope = [&](int32_t to_b, int32_t to_c) {
    // The caller has ruled out an area of 0. A depth that rises by 0.1 over 10 pixels gives 0.01,
    // whatever the winding.
    const double change = double{b.z - a.z} * to_c - double{c.z - a.z} * to_b;
    return static_cast<float>(std::abs(change * kSubpixels / static_cast<double>(area)));
  };
  const float steepest = std::max(slope(b.y - a.y, c.y - a.y), slope(b.x - a.x, c.x - a.x));
  const float bias =
      static_cast<float>(raster.DepthBias) * unit + raster.SlopeScaledDepthBias * steepest;
  // A positive clamp is an upper limit, a negative one a lower limit, and 0 sets none.
  if (raster.DepthBiasClamp > 0) return std::min(bias, raster.DepthBiasClamp);
  if (raster.DepthBiasClamp < 0) return std::max(bias, raster.DepthBiasClamp);
  return bias;
}

void PrimitiveSetup::SetUpTriangle(const ScreenVertex& a, const ScreenVertex& b,
                                   const ScreenVertex& c, const float* provoking) {
  // Positive means clockwise, as y grows downwards: (0, 0), (256, 0), (0, 256) gives 65536. Large
  // triangles need the 64 bits.
  const int64_t area = int64_t{b.x - a.x} * (c.y - a.y) - int64_t{c.x - a.x} * (b.y - a.y);
  if (area == 0) return;
  const bool is_clockwise = area > 0;
  const bool is_front = is_clockwise != static_cast<bool>(pipeline_.raster.FrontCounterClockwise);
  if (pipeline_.raster.CullMode == (is_front ? D3D12_CULL_MODE_FRONT : D3D12_CULL_MODE_BACK)) {
    return;
  }
  const float depth_bias = FindDepthBias(a, b, c, area);
  if (pipeline_.raster.FillMode == D3D12_FILL_MODE_WIREFRAME) {
    // The sides keep the facing and bias of the triangle, which they could not find themselves.
    SetUpLine(a, b, provoking, is_front, depth_bias);
    SetUpLine(b, c, provoking, is_front, depth_bias);
    SetUpLine(c, a, provoking, is_front, depth_bias);
    return;
  }
  Primitive primitive;
  primitive.is_front = is_front;
  primitive.provoking = provoking;
  // How far samples are from a pixel's center.
  const int spread = pipeline_.raster_samples > 1 ? 6 * kSubpixels / 16 : 0;
  // The first pixel with a center, or reach of samples, at or past the low end. With one sample,
  // 300 to 900 gives 1 up to 4: centers 384 to 896. A triangle between centers gets empty bounds,
  // and Add drops it.
  const auto first = [&](int low) { return (low - kSubpixels / 2 - spread + 255) >> 8; };
  const auto end = [&](int high) { return ((high - kSubpixels / 2 + spread) >> 8) + 1; };
  primitive.bounds = {first(std::min({a.x, b.x, c.x})), first(std::min({a.y, b.y, c.y})),
                      end(std::max({a.x, b.x, c.x})), end(std::max({a.y, b.y, c.y}))};
  // The rasteriser's sides are positive inside only for clockwise triangles. The facing was
  // settled before this swap.
  const ScreenVertex* const vertices[] = {&a, is_clockwise ? &b : &c, is_clockwise ? &c : &b};
  Add(primitive, vertices, depth_bias);
}

void PrimitiveSetup::Add(Primitive& primitive, const ScreenVertex* const* vertices,
                         float depth_bias) {
  primitive.bounds = primitive.bounds.Intersection(draw_.area);
  if (primitive.bounds.is_empty()) return;
  for (int i = 0; i < 3; ++i) {
    primitive.x[i] = vertices[i]->x;
    primitive.y[i] = vertices[i]->y;
    primitive.z[i] = vertices[i]->z + depth_bias;
    primitive.inverse_w[i] = vertices[i]->inverse_w;
    primitive.vertices[i] = vertices[i]->record;
    // Equal values at all corners leave it false, since interpolation is then linear on the
    // screen.
    primitive.has_perspective |= vertices[i]->inverse_w != vertices[0]->inverse_w;
  }
  primitives_.push_back(primitive);
}

}  // namespace compat::d3d12
