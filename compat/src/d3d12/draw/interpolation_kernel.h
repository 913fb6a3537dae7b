// See interpolation.h. Everything here stands in the instruction set's own namespace or is a plain
// structure, so that no code for the newer processors can end up in programs of the older ones.
#pragma once

#include "d3d12/shader/engine/vector.h"
#include "interpolation.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

using namespace shader;  // NOLINT: vectors

constexpr int kParts = kLaneCount / kVectorWidth;
constexpr int kQuadsPerPart = kVectorWidth / 4;

inline Floats Choose(Words mask, Floats yes, Floats no) {
  return (Floats)Select(mask, (Words)yes, (Words)no);
}

// As many of the values as there is room for.
template <typename Vector, typename Value>
constexpr Vector Constant(const Value (&v)[8]) {
  if constexpr (kVectorWidth == 4) {
    return Vector{v[0], v[1], v[2], v[3]};
  } else {
    return Vector{v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7]};
  }
}
// How the pixels of a quad differ from its first one.
constexpr auto kRight = Constant<Floats, float>({0, 1, 0, 1, 0, 1, 0, 1});
constexpr auto kDown = Constant<Floats, float>({0, 0, 1, 1, 0, 0, 1, 1});
constexpr auto kFirstSample = Constant<Words, uint32_t>({0, 4, 8, 12, 0, 4, 8, 12});
constexpr auto kIsSecondQuad = Constant<Words, uint32_t>({0, 0, 0, 0, ~0u, ~0u, ~0u, ~0u});

// How much the second and third vertex weigh at each pixel.
struct PixelWeights {
  Floats second;
  Floats third;
};

// Where on a pixel an input is taken, and whether it lies evenly on the screen or on the primitive.
enum InputPlace { kCenter, kCentroid, kDeepCenter, kDeepCentroid, kInputPlaceCount, kNowhere };

inline InputPlace PlaceOf(dxbc::InterpolationMode mode) {
  switch (mode) {
    case dxbc::InterpolationMode::kUndefined:
    case dxbc::InterpolationMode::kConstant:
      return kNowhere;
    case dxbc::InterpolationMode::kLinear:
    case dxbc::InterpolationMode::kLinearSample:
      return kDeepCenter;
    case dxbc::InterpolationMode::kLinearCentroid:
      return kDeepCentroid;
    case dxbc::InterpolationMode::kLinearNoPerspective:
    case dxbc::InterpolationMode::kLinearNoPerspectiveSample:
      return kCenter;
    case dxbc::InterpolationMode::kLinearNoPerspectiveCentroid:
      return kCentroid;
  }
  return kNowhere;
}

// Nearly always all quads are of one primitive, whose values then are the same in all lanes.
template <bool kIsOnePrimitive>
class Interpolator {
 public:
  explicit Interpolator(const InterpolationRequest& request) : request_(request) {
    for (int i = 0; i < kQuadCount; ++i) {
      quads_[i] = &request.quads[i < request.quad_count ? i : request.quad_count - 1];
    }
  }

  void Run() {
    for (int part = 0; part < kParts; ++part) {
      FindWeights(part);
      SetSystemInputs(part);
    }
    for (size_t i = 0; i < request_.link_count; ++i) SetInput(request_.links[i]);
  }

 private:
  bool is_one_sample() const { return request_.sample < kSamplesPerPixel; }

  // The value that `get` finds for each quad.
  template <typename Get>
  auto OfQuads(int part, Get get) const {
    const auto first = Broadcast(get(*quads_[part * kQuadsPerPart]));
    if constexpr (kQuadsPerPart == 1) return first;
    const auto second = Broadcast(get(*quads_[part * kQuadsPerPart + kQuadsPerPart - 1]));
    return (decltype(first))Select(kIsSecondQuad, (Words)second, (Words)first);
  }
  // For what does not differ between quads of one primitive.
  template <typename Get>
  auto OfPrimitives(int part, Get get) const {
    if constexpr (kIsOnePrimitive) return Broadcast(get(*quads_[0]));
    return OfQuads(part, get);
  }

  // `get` finds the value at a vertex.
  template <typename Get>
  Floats Interpolate(int part, const PixelWeights& weights, Get get) const {
    const auto at = [&](int vertex) {
      return OfPrimitives(part,
                          [&](const PixelQuad& quad) { return get(*quad.primitive, vertex); });
    };
    const Floats first = at(0);
    return first + ((at(1) - first) * weights.second + (at(2) - first) * weights.third);
  }

  PixelWeights WeightsAt(int part, Floats x, Floats y) const {
    const auto plane = [&](const float(Weights::*values)[3]) {
      const auto value = [&](int i) {
        return OfPrimitives(part,
                            [&](const PixelQuad& quad) { return (quad.weights->*values)[i]; });
      };
      return value(0) + (value(1) * x + value(2) * y);
    };
    return {plane(&Weights::second), plane(&Weights::third)};
  }

  // For values that lie evenly on the primitives themselves instead of the screen.
  PixelWeights InPerspective(int part, const PixelWeights& screen) const {
    const Words is_deep = OfPrimitives(
        part, [](const PixelQuad& quad) { return quad.primitive->has_perspective ? ~0u : 0u; });
    if (!SignBits(is_deep)) return screen;
    const auto inverse_w = [&](int vertex) {
      return OfPrimitives(part,
                          [&](const PixelQuad& quad) { return quad.primitive->inverse_w[vertex]; });
    };
    const Floats first = (1.0f - screen.second - screen.third) * inverse_w(0);
    const Floats second = screen.second * inverse_w(1);
    const Floats third = screen.third * inverse_w(2);
    const Floats sum = first + (second + third);
    return {Choose(is_deep, second / sum, screen.second),
            Choose(is_deep, third / sum, screen.third)};
  }

  // At the first covered sample of each pixel that is covered only in part.
  PixelWeights CentroidWeights(int part, Floats x, Floats y) const {
    Floats offset_x{};
    Floats offset_y{};
    for (int lane = 0; lane < kVectorWidth; ++lane) {
      const PixelQuad& quad = *quads_[part * kQuadsPerPart + lane / 4];
      const uint32_t covered = quad.coverage >> (lane % 4 * 4) & 15;
      if (covered == 0 || covered == (1u << request_.sample_count) - 1) continue;
      offset_x[lane] = kSampleX[request_.sample_count / 2][__builtin_ctz(covered)] / 16.0f;
      offset_y[lane] = kSampleY[request_.sample_count / 2][__builtin_ctz(covered)] / 16.0f;
    }
    return WeightsAt(part, x + offset_x, y + offset_y);
  }

  float SampleOffset(const int (&positions)[3][4]) const {
    return is_one_sample() ? positions[request_.sample_count / 2][request_.sample] / 16.0f : 0.0f;
  }

  void Keep(InputPlace place, int part, const PixelWeights& weights) {
    weights_[place][part].second = weights.second;
    weights_[place][part].third = weights.third;
  }

  void FindWeights(int part) {
    const Floats x = OfQuads(part,
                             [](const PixelQuad& quad) {
                               return static_cast<float>(quad.x - quad.weights->origin_x);
                             }) +
                     kRight;
    const Floats y = OfQuads(part,
                             [](const PixelQuad& quad) {
                               return static_cast<float>(quad.y - quad.weights->origin_y);
                             }) +
                     kDown;
    const PixelWeights center =
        WeightsAt(part, x + SampleOffset(kSampleX), y + SampleOffset(kSampleY));
    Keep(kCenter, part, center);
    if (request_.has_perspective) Keep(kDeepCenter, part, InPerspective(part, center));
    if (!request_.has_centroids) return;
    const PixelWeights centroid = CentroidWeights(part, x, y);
    Keep(kCentroid, part, centroid);
    Keep(kDeepCentroid, part, InPerspective(part, centroid));
  }

  template <typename T>
  void Store(Place place, int part, T values) {
    reinterpret_cast<T*>(request_.lanes[place].words)[part] = values;
  }

  void SetSystemInputs(int part) {
    const PixelSystemInputs& inputs = *request_.system;
    const PixelWeights& weights = weights_[kCenter][part];
    if (inputs.position[0]) {
      const float offset = SampleOffset(kSampleX);
      Store(inputs.position[0], part, OfQuads(part, [&](const PixelQuad& quad) {
                                        return static_cast<float>(quad.x) + 0.5f + offset;
                                      }) + kRight);
    }
    if (inputs.position[1]) {
      const float offset = SampleOffset(kSampleY);
      Store(inputs.position[1], part, OfQuads(part, [&](const PixelQuad& quad) {
                                        return static_cast<float>(quad.y) + 0.5f + offset;
                                      }) + kDown);
    }
    if (inputs.position[2]) {
      Store(inputs.position[2], part,
            Interpolate(part, weights, [](const Primitive& primitive, int vertex) {
              return primitive.z[vertex];
            }));
    }
    if (inputs.position[3]) {
      Store(inputs.position[3], part,
            1.0f / Interpolate(part, weights, [](const Primitive& primitive, int vertex) {
              return primitive.inverse_w[vertex];
            }));
    }
    if (inputs.is_front_face) {
      Store(inputs.is_front_face, part, OfPrimitives(part, [](const PixelQuad& quad) {
              return quad.primitive->is_front ? ~0u : 0u;
            }));
    }
    if (inputs.sample_index) {
      Store(inputs.sample_index, part, Broadcast(request_.sample % kSamplesPerPixel));
    }
    if (inputs.coverage) {
      const uint32_t wanted = is_one_sample() ? 1u << request_.sample : 15;
      const Words covered =
          OfQuads(part, [](const PixelQuad& quad) { return uint32_t{quad.coverage}; });
      Store(inputs.coverage, part, ShiftRight(covered, kFirstSample) & wanted);
    }
  }

  void SetInput(const Link& link) {
    InputPlace place = PlaceOf(link.interpolation);
    if (place == kNowhere) {
      for (int part = 0; part < kParts; ++part) {
        Store(link.place, part, OfPrimitives(part, [&](const PixelQuad& quad) {
                // Perhaps it is no float, so that not a bit may change.
                return *reinterpret_cast<const uint32_t*>(&quad.primitive->provoking[link.index]);
              }));
      }
      return;
    }
    if (!request_.has_centroids && place == kCentroid) place = kCenter;
    if (!request_.has_centroids && place == kDeepCentroid) place = kDeepCenter;
    Floats values[kParts];
    for (int part = 0; part < kParts; ++part) {
      values[part] =
          Interpolate(part, weights_[place][part], [&](const Primitive& primitive, int vertex) {
            return primitive.vertices[vertex][link.index];
          });
    }
    for (int part = 0; part < kParts; ++part) Store(link.place, part, values[part]);
  }

  const InterpolationRequest& request_;
  const PixelQuad* quads_[kQuadCount];  // The last ones may be the same.
  PixelWeights weights_[kInputPlaceCount][kParts];
};

inline void Interpolate(const InterpolationRequest& request) {
  bool is_one_primitive = true;
  for (int i = 1; i < request.quad_count; ++i) {
    is_one_primitive &= request.quads[i].primitive == request.quads[0].primitive;
  }
  if (is_one_primitive) {
    Interpolator<true>(request).Run();
  } else {
    Interpolator<false>(request).Run();
  }
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
