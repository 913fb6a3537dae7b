// See interpolation.h. Everything here is in the instruction set's own namespace or is a plain
// structure, so that no code for the newer processors can end up in programs of the older ones.
#pragma once

#include "d3d12/shader/vector/vector.h"
#include "interpolation.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

using namespace shader;  // NOLINT: vectors

// How the pixels of a quad differ from its first one.
constexpr Words kRight = kLaneNumbers & 1;
constexpr Words kDown = kLaneNumbers >> 1 & 1;

// How much the second and third vertex weigh at each pixel.
struct PixelWeights {
  Floats second;
  Floats third;
};

// Where on a pixel an input is taken, and whether it lies evenly on the screen or on the primitive.
enum InputPlace {
  kCenter,
  kCentroid,
  kSample,
  kDeepCenter,
  kDeepCentroid,
  kDeepSample,
  kInputPlaceCount,
  kNowhere
};

inline InputPlace PlaceOf(dxbc::InterpolationMode mode) {
  switch (mode) {
    case dxbc::InterpolationMode::kUndefined:
    case dxbc::InterpolationMode::kConstant:
      return kNowhere;
    case dxbc::InterpolationMode::kLinear:
      return kDeepCenter;
    case dxbc::InterpolationMode::kLinearSample:
      return kDeepSample;
    case dxbc::InterpolationMode::kLinearCentroid:
      return kDeepCentroid;
    case dxbc::InterpolationMode::kLinearNoPerspective:
      return kCenter;
    case dxbc::InterpolationMode::kLinearNoPerspectiveSample:
      return kSample;
    case dxbc::InterpolationMode::kLinearNoPerspectiveCentroid:
      return kCentroid;
  }
  return kNowhere;
}

// For the quads of one run, whose primitive has the same values in all lanes. Its first and last
// part may be shared with other runs.
template <bool kHasAllLanes>
class Interpolator {
 public:
  Interpolator(const InterpolationRequest& request, const QuadRun& run, int first_quad)
      : request_(request),
        primitive_(*run.primitive),
        planes_(run.weights),
        lanes_(FirstLanes(4 * run.end) & kAllLanes << (4 * first_quad)) {}

  void Run() {
    ForEachOwnPart([&](int part) {
      if (!kHasAllLanes) is_own_[part] = MaskOf(LanesOfPart(lanes_, part));
      FindWeights(part);
      SetSystemInputs(part);
    });
    for (size_t i = 0; i < request_.link_count; ++i) SetInput(request_.links[i]);
  }

 private:
  bool is_one_sample() const { return request_.sample < kSamplesPerPixel; }

  template <typename Function>
  void ForEachOwnPart(Function function) const {
    if (!kHasAllLanes) return ForEachPart(lanes_, function);
    for (int part = 0; part < kParts; ++part) function(part);
  }

  // The member at that offset of each lane's quad.
  template <size_t kOffset>
  Words OfQuads(int part) const {
    static_assert(sizeof(Quad) == 4 * sizeof(uint32_t));
    Words quads;
    __builtin_memcpy(&quads, request_.quads + part * kVectorWidth / 4, sizeof(quads));
    constexpr int kWord = kOffset / sizeof(uint32_t);
    return (Words)ShuffleQuads<kWord, kWord, kWord, kWord>((Floats)quads);
  }
  Words Columns(int part) const { return OfQuads<offsetof(Quad, x)>(part) + kRight; }
  Words Rows(int part) const { return OfQuads<offsetof(Quad, y)>(part) + kDown; }
  // A bit for each of a pixel's samples.
  Words CoveredSamples(int part) const {
    const Words bits = ShiftRight(OfQuads<offsetof(Quad, coverage)>(part), kLaneNumbers & 3);
    return (bits & 1) | (bits >> 3 & 2) | (bits >> 6 & 4) | (bits >> 9 & 8);
  }

  // From the values at the vertices.
  static Floats Interpolate(const PixelWeights& weights, const float (&values)[3]) {
    return values[0] +
           ((values[1] - values[0]) * weights.second + (values[2] - values[0]) * weights.third);
  }

  PixelWeights WeightsAt(Floats x, Floats y) const {
    const auto plane = [&](const float(&values)[3]) {
      return values[0] + (values[1] * x + values[2] * y);
    };
    return {plane(planes_.second), plane(planes_.third)};
  }

  // For values that lie evenly on the primitives themselves instead of the screen.
  PixelWeights InPerspective(const PixelWeights& screen) const {
    if (!primitive_.has_perspective) return screen;
    const Floats first = (1.0f - screen.second - screen.third) * primitive_.inverse_w[0];
    const Floats second = screen.second * primitive_.inverse_w[1];
    const Floats third = screen.third * primitive_.inverse_w[2];
    const Floats sum = first + (second + third);
    return {second / sum, third / sum};
  }

  // At the first sample to be drawn of each pixel that is covered only in part.
  PixelWeights CentroidWeights(int part, Floats x, Floats y) const {
    const uint32_t count = request_.sample_count;
    const Words covered = CoveredSamples(part);
    const Words is_partial = (Words)(covered != (1u << count) - 1);
    Floats offset_x{};
    Floats offset_y{};
    for (uint32_t sample = count; sample-- > 0;) {
      const Words is_there = is_partial & -((covered & request_.sample_mask) >> sample & 1);
      offset_x = Choose(is_there, Broadcast(kSampleX[count / 2][sample] / 16.0f), offset_x);
      offset_y = Choose(is_there, Broadcast(kSampleY[count / 2][sample] / 16.0f), offset_y);
    }
    return WeightsAt(x + offset_x, y + offset_y);
  }

  // Only for one sample.
  float SampleOffset(const int (&positions)[3][4]) const {
    return positions[request_.sample_count / 2][request_.sample] / 16.0f;
  }

  void FindWeights(int part) {
    const Floats x = IntToFloat(Columns(part) - static_cast<uint32_t>(planes_.origin_x));
    const Floats y = IntToFloat(Rows(part) - static_cast<uint32_t>(planes_.origin_y));
    const auto keep = [&](InputPlace place, InputPlace deep_place, const PixelWeights& weights) {
      weights_[place][part] = weights;
      if (request_.has_perspective) weights_[deep_place][part] = InPerspective(weights);
    };
    keep(kCenter, kDeepCenter, WeightsAt(x, y));
    if (request_.has_centroids) keep(kCentroid, kDeepCentroid, CentroidWeights(part, x, y));
    if (!is_one_sample()) return;
    keep(kSample, kDeepSample, WeightsAt(x + SampleOffset(kSampleX), y + SampleOffset(kSampleY)));
  }

  template <typename T>
  void Set(Lanes& target, int part, T values) const {
    if (kHasAllLanes) return Store(target, part, values);
    Store(target, part, Select(is_own_[part], (Words)values, Load<Words>(target, part)));
  }

  void SetSystemInputs(int part) const {
    const PixelSystemInputs& inputs = *request_.system;
    const bool is_at_sample = inputs.has_sample_position && is_one_sample();
    const PixelWeights& weights = weights_[is_at_sample ? kSample : kCenter][part];
    const float offset_x = 0.5f + (is_at_sample ? SampleOffset(kSampleX) : 0.0f);
    const float offset_y = 0.5f + (is_at_sample ? SampleOffset(kSampleY) : 0.0f);
    const auto set = [&](Place place, auto find) {
      if (place) Set(request_.lanes[place], part, find());
    };
    set(inputs.position[0], [&] { return IntToFloat(Columns(part)) + offset_x; });
    set(inputs.position[1], [&] { return IntToFloat(Rows(part)) + offset_y; });
    set(inputs.position[2], [&] { return Interpolate(weights, primitive_.z); });
    set(inputs.position[3], [&] { return 1.0f / Interpolate(weights, primitive_.inverse_w); });
    set(inputs.is_front_face, [&] { return Broadcast(primitive_.is_front ? ~0u : 0u); });
    set(inputs.sample_index, [&] { return Broadcast(request_.sample % kSamplesPerPixel); });
    set(inputs.coverage, [&] {
      return CoveredSamples(part) & request_.sample_mask &
             (is_one_sample() ? 1u << request_.sample : 15);
    });
  }

  void SetInput(const Link& link) const {
    Lanes& target = request_.lanes[link.place];
    InputPlace place = PlaceOf(link.interpolation);
    if (place == kNowhere) {
      // It may not be a float, so not a bit may change.
      const uint32_t value = *reinterpret_cast<const uint32_t*>(&primitive_.provoking[link.index]);
      return ForEachOwnPart([&](int part) { Set(target, part, Broadcast(value)); });
    }
    if (!request_.has_centroids && place == kCentroid) place = kCenter;
    if (!request_.has_centroids && place == kDeepCentroid) place = kDeepCenter;
    if (!is_one_sample() && place == kSample) place = kCenter;
    if (!is_one_sample() && place == kDeepSample) place = kDeepCenter;
    const float values[3] = {primitive_.vertices[0][link.index], primitive_.vertices[1][link.index],
                             primitive_.vertices[2][link.index]};
    ForEachPart(lanes_,
                [&](int part) { Set(target, part, Interpolate(weights_[place][part], values)); });
  }

  const InterpolationRequest& request_;
  const Primitive& primitive_;
  const Weights& planes_;
  const LaneMask lanes_;
  Words is_own_[kParts];
  PixelWeights weights_[kInputPlaceCount][kParts];
};

[[gnu::flatten]] inline void Interpolate(const InterpolationRequest& request) {
  if (request.runs[0].end == kQuadCount)
    return Interpolator<true>(request, request.runs[0], 0).Run();
  for (int i = 0; i < request.run_count; ++i) {
    Interpolator<false>(request, request.runs[i], i ? request.runs[i - 1].end : 0).Run();
  }
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
