// The GPU draws triangles; this follows a ray from the eye through each pixel instead. It leaves
// out the pixels near an edge, and those of the star and the fireflies.
#include "testing/expected_picture.h"

#include <cairo.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>

#include "gpu/shapes.h"
#include "gpu/stage.h"

namespace sample {
namespace {

using Vector = std::array<float, 3>;

// The old value of first is needed for both results, so the new one waits in turned. A quarter
// turn takes (0, 1) to (1, 0).
void Turn(float& first, float& second, int32_t steps) {
  const float angle = static_cast<float>(steps) * kRadiansPerStep;
  const float turned = first * std::cos(angle) + second * std::sin(angle);
  second = second * std::cos(angle) - first * std::sin(angle);
  first = turned;
}

// Undoes the turns of FindFireflies, so the order is reversed as well as the signs: first the
// pitch, then the yaw.
Vector ToDie(Vector v, int32_t yaw) {
  Turn(v[1], v[2], -kFirstPitch);
  Turn(v[0], v[2], -yaw);
  return v;
}

// Works on the three low bytes and leaves the top one 0, which Difference does not look at. A part
// of 0.75 between 0 and 200 gives 150.
uint32_t Mix(uint32_t from, uint32_t to, float part) {
  uint32_t mixed = 0;
  for (const int shift : {0, 8, 16}) {
    const float level = std::lerp(static_cast<float>(from >> shift & 255),
                                  static_cast<float>(to >> shift & 255), part);
    mixed |= static_cast<uint32_t>(std::lround(level)) << shift;
  }
  return mixed;
}

struct View {
  int32_t yaw;
  float pixel_width;  // for a height of 1
};

// What is seen at a place. Neighbours with the same patch have no edge between them.
struct Sight {
  // 0 is the backdrop; gauge, die and ring have numbers of their own. FindFault takes a change of
  // number between close places for an edge.
  int patch = 0;
  // Empty where the colour is not checked, as on the star.
  std::optional<uint32_t> color;
  // The largest difference in one channel that still passes.
  int tolerance = 0;
  // Stays infinite when no face is met, so that the ring then wins the comparison in LookAtDie.
  float distance = INFINITY;
};

// The place must be on the face, with u and v from -1 to 1. Faces across axis 1 are chequered; the
// others have a round middle without a colour to check.
Sight LookAtFace(const Vector& place, size_t axis) {
  const float u = place[(axis + 1) % 3], v = place[(axis + 2) % 3];
  if (axis != 1) {
    if (std::hypot(u, v) < 0.84f) return {.patch = 1};
    return {2 + static_cast<int>(axis), Mix(0, kEmblemGround, axis == 0 ? 0.75f : 1), 1};
  }
  const int row = static_cast<int>(2 * (1 - u)), column = static_cast<int>(2 * (1 + v));
  // Each square is a patch of its own, so the borders between squares count as edges. With u =
  // 0.25 and v = -0.75 the row is 1 and the column 0: patch 14, a dark square.
  return {10 + 4 * row + column, (row + column) % 2 ? kDarkSquare : kLightSquare, 2};
}

// Eye and ray are turned into the die's own directions, where its faces lie at -1 and 1 on the
// axes. The ray is not brought to length 1, so distances here compare only with each other.
Sight LookAtDie(float column, float row, const View& view) {
  const Vector eye = ToDie({0, 0, -kDieDistance}, view.yaw);
  const Vector way = ToDie({(column - kDieColumn) * view.pixel_width / kDieFocalLength,
                            (kDieRow - row) / kDieFocalLength, 1},
                           view.yaw);
  Sight nearest;
  const auto meet = [&](size_t axis, float plane) {
    const float distance = (plane - eye[axis]) / way[axis];
    return std::pair(distance, Vector{eye[0] + distance * way[0], eye[1] + distance * way[1],
                                      eye[2] + distance * way[2]});
  };
  for (size_t axis = 0; axis < 3; ++axis) {
    const auto [distance, place] = meet(axis, eye[axis] < 0 ? -1 : 1);
    // The plane goes on beyond the face, so a hit counts only when both other coordinates are
    // within 1.
    if (std::abs(place[(axis + 1) % 3]) > 1 || std::abs(place[(axis + 2) % 3]) > 1) continue;
    nearest = LookAtFace(place, axis);
    nearest.distance = distance;
  }
  const auto [distance, place] = meet(1, 0);
  // 0 at the inner edge of the ring and 1 at the outer one; with radii of 2 and 3, a place 2.25
  // from the middle would give 0.25.
  const float across =
      (std::hypot(place[0], place[2]) - kRingInnerRadius) / (kRingOuterRadius - kRingInnerRadius);
  if (distance > nearest.distance || across < 0 || across > 1) return nearest;
  return {30, Mix(kRingInner, kRingOuter, across), 5, distance};
}

// Asks for the gauge first, then the die with its ring, then the backdrop, so whatever lies in
// front must be asked for earlier.
Sight LookAt(float column, float row, const View& view) {
  const float cell = (column - kGaugeLeft) / kGaugeCellSize;
  if (row >= kGaugeTop && row < kGaugeTop + kGaugeCellSize && cell >= 0 && cell < kGaugeCellCount) {
    // One more cell is lit for every 1024 steps of yaw: 2500 >> 10 is 2, which lights cells 0, 1
    // and 2.
    const bool is_lit = static_cast<int>(cell) <= view.yaw >> 10;
    return {40 + is_lit, is_lit ? kGaugeOn : kGaugeOff};
  }
  // The die and its ring must fit into this circle; anything outside it would be compared with the
  // backdrop.
  if (std::hypot((column - kDieColumn) * view.pixel_width, row - kDieRow) < 200) {
    if (const Sight die = LookAtDie(column, row, view); die.patch != 0) return die;
  }
  // Drawing a backdrop means tracing four rays for each pixel, and FindFault asks for places again
  // and again. So each pixel width is drawn once and kept until the program ends.
  static std::map<float, compat::Image> backdrops;
  const auto [backdrop, is_new] = backdrops.try_emplace(view.pixel_width);
  if (is_new) backdrop->second = DrawExpectedBackdrop(view.pixel_width);
  // The search for edges looks up to 2 pixels outside the frame; column -1.5 becomes 0 here.
  const auto x = std::min(static_cast<uint32_t>(std::max(column, 0.0f)), kFrameWidth - 1);
  const auto y = std::min(static_cast<uint32_t>(std::max(row, 0.0f)), kFrameHeight - 1);
  // The backdrop is drawn kPictureWidth wide but read in rows of kFrameWidth, so the two must be
  // equal.
  return {0, backdrop->second.pixels[y * kFrameWidth + x]};
}

// Column, row and distance of each.
std::vector<Vector> FindFireflies(const View& view) {
  std::vector<Vector> places;
  for (const cmd::Vertex& firefly : Fireflies()) {
    auto [x, y, z, w] = firefly.position;
    Turn(x, z, view.yaw);
    Turn(y, z, kFirstPitch);
    // The eye is kDieDistance in front of the die's middle, so this makes z the depth from the
    // eye, by which the next lines divide.
    z += kDieDistance;
    places.push_back({kDieColumn + kDieFocalLength * x / z / view.pixel_width,
                      kDieRow - kDieFocalLength * y / z, z});
  }
  return places;
}

// Between a colour that was drawn and one that is shown.
int Difference(uint32_t drawn, uint32_t shown) {
  int most = 0;
  for (const int shift : {0, 8, 16}) {
    // Only the drawn colour goes through the ramp here; the shown one is taken as it is in the
    // picture.
    const int expected = Displayed(drawn) >> shift & 255;
    most = std::max(most, std::abs(expected - static_cast<int>(shown >> shift & 255)));
  }
  return most;
}

}  // namespace

uint32_t Displayed(uint32_t color) {
  static const auto levels = [] {
    std::array<uint32_t, 256> table;
    // Brings a level of 0 to 1023 down to 0 to 255 and rounds it: 512 gives 131071 / 1023, which
    // is 128.
    for (uint32_t i = 0; i < table.size(); ++i) table[i] = (Ramp(i) * 255u + 511) / 1023;
    return table;
  }();
  return levels[color >> 16 & 255] << 16 | levels[color >> 8 & 255] << 8 | levels[color & 255];
}

// Checks the size first, since everything after it reads pixels by position, then the fireflies,
// then each pixel. It stops at the first fault.
std::string FindFault(const compat::Image& picture, uint32_t frame, float pixel_width) {
  const View view = {static_cast<int32_t>(frame) * kYawPerFrame, pixel_width};
  // A picture narrower than the frame gives 0, and so does the empty one from LoadPicture; both
  // are refused by the next check.
  const uint32_t scale = picture.width / kFrameWidth;
  if (scale == 0 || picture.width != scale * kFrameWidth || picture.height != scale * kFrameHeight)
    return fmt::format("it has {} x {} pixels", picture.width, picture.height);
  const auto shown_at = [&](float column, float row) {
    const auto factor = static_cast<float>(scale);
    return picture.pixels[static_cast<uint32_t>(row * factor) * picture.width +
                          static_cast<uint32_t>(column * factor)];
  };

  const std::vector<Vector> fireflies = FindFireflies(view);
  for (const auto& [column, row, distance] : fireflies) {
    // A firefly is demanded only in front of the backdrop, where it must change some channel by at
    // least 20. Patch 0 has a colour in every case, so it can be read without a test.
    const Sight behind = LookAt(column, row, view);
    if (behind.patch == 0 && Difference(*behind.color, shown_at(column, row)) < 20)
      return fmt::format("there is no firefly at {:.0f}, {:.0f}", column, row);
  }
  // Half steps are the middles of pixels. At twice the size, column 0.5 reads pixel 1.
  for (float row = 0.5f; row < kFrameHeight; ++row) {
    for (float column = 0.5f; column < kFrameWidth; ++column) {
      const Sight sight = LookAt(column, row, view);
      const uint32_t shown = shown_at(column, row);
      if (!sight.color || Difference(*sight.color, shown) <= sight.tolerance) continue;
      const bool is_near_firefly = std::ranges::any_of(fireflies, [&](const Vector& place) {
        return std::hypot((column - place[0]) * pixel_width, row - place[1]) < kFireflySize / 2 + 1;
      });
      // Nine places up to 2 pixels away are asked for, but only once a pixel differs, which keeps
      // the costly search rare in a right picture.
      bool is_near_edge = false;
      for (const float right : {-2.0f, 0.0f, 2.0f}) {
        for (const float down : {-2.0f, 0.0f, 2.0f})
          is_near_edge |= LookAt(column + right, row + down, view).patch != sight.patch;
      }
      if (is_near_firefly || is_near_edge) continue;
      return fmt::format("{:06X} at {}, {} does not show {:06X}", shown & 0xFFFFFF, column, row,
                         *sight.color & 0xFFFFFF);
    }
  }
  return {};
}

// When cairo cannot read the file it returns an error surface rather than null. Its size is 0, so
// nothing is copied.
compat::Image LoadPicture(const std::string& path) {
  cairo_surface_t* const surface = cairo_image_surface_create_from_png(path.c_str());
  compat::Image picture{static_cast<uint32_t>(cairo_image_surface_get_width(surface)),
                        static_cast<uint32_t>(cairo_image_surface_get_height(surface)),
                        {}};
  const auto* const pixels = reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(surface));
  // Takes the rows as one run of 32-bit pixels without gaps. The copy must come before the surface
  // is destroyed, because the surface owns them.
  picture.pixels.assign(pixels, pixels + size_t{picture.width} * picture.height);
  cairo_surface_destroy(surface);
  return picture;
}

}  // namespace sample
