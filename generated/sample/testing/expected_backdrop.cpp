// The picture that the game's threads must draw: one ray after the other, in plain C++. Only the
// order in which numbers are added is the game's, so that both round alike.
#include <algorithm>
#include <cmath>

#include "scene.h"
#include "testing/expected_picture.h"

namespace sample {
namespace {

const Scene scene;
// The distance of a ray that meets nothing. A sphere counts only when it is nearer than this.
constexpr float kVeryFar = 1e6f;

struct Vector {
  Vector(float x, float y, float z) : x(x), y(y), z(z) {}
  Vector(const Place& place) : Vector(place.x, place.y, place.z) {}           // NOLINT
  Vector(const Color& color) : Vector(color.red, color.green, color.blue) {}  // NOLINT
  float x, y, z;
};
Vector operator+(Vector a, Vector b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z};
}
Vector operator-(Vector a, Vector b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
Vector operator*(Vector a, Vector b) {
  return {a.x * b.x, a.y * b.y, a.z * b.z};
}
Vector operator*(Vector a, float b) {
  return a * Vector(b, b, b);
}
float Dot(Vector a, Vector b) {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}
// The reciprocal root comes first because the vector code multiplies by vrsqrtefp, and both must
// round alike. Zero gives 0 times infinity, which is NaN, as a negative number does.
float Root(float x) {
  return x * (1 / std::sqrt(x));
}
Vector Mix(Vector a, Vector b, float part_of_b) {
  return (b - a) * part_of_b + a;
}

struct Ray {
  Vector start, direction;
  Vector At(float distance) const { return direction * distance + start; }
};
struct Hit {
  float distance = kVeryFar;
  const Sphere* sphere = nullptr;
};

// The ray's direction must have length 1, or along is no distance. A sphere of radius 1 whose
// centre is 5 straight ahead has along 5 and miss_squared 0, so it is met at 5 - 1 = 4.
Hit MeetSpheres(const Ray& ray) {
  Hit nearest;
  for (const Sphere& sphere : scene.spheres) {
    const Vector to_center = Vector(sphere.center) - ray.start;
    const float along = Dot(to_center, ray.direction);
    const float miss_squared = Dot(to_center, to_center) - along * along;
    const float distance = along - Root(sphere.radius * sphere.radius - miss_squared);
    // A ray that misses has a NaN distance here, for which both comparisons fail. Spheres behind
    // the start have a negative one.
    if (distance > 0 && distance < nearest.distance) nearest = {distance, &sphere};
  }
  return nearest;
}

// Despite its name, haze is the clearness that Follow works out: 1 shows the tile alone, 0 the
// horizon alone.
Vector FloorAt(Vector place, float haze) {
  const bool is_lit = !MeetSpheres({place, scene.sun}).sphere;
  // Comparing the remainder with 0 also works left of the middle: x = -0.5 and z = 2.5 give -1 + 2
  // = 1, a dark tile, and a sum of -3 leaves -1, dark too.
  const auto number = static_cast<int>(std::floor(place.x) + std::floor(place.z));
  const Vector tile = number % 2 == 0 ? scene.light_tile : scene.dark_tile;
  return Mix(scene.horizon, tile * (is_lit ? 1.0f : scene.shade.get()), haze);
}

Vector SkyAt(Vector direction) {
  // Each pass doubles the exponent: 2 passes give the 4th power, 3 the 8th and 11 the 2048th.
  const auto square = [](float x, int times) {
    while (times-- > 0) x *= x;
    return x;
  };
  // Without the lower bound the even powers would put a second sun opposite the first. Without the
  // upper one a product of 1.0001 would grow to about 1.23 in 11 squarings.
  const float to_sun = std::clamp(Dot(direction, scene.sun), 0.0f, 1.0f);
  const float light =
      square(to_sun, 11) * scene.sun_brightness + square(to_sun, 3) * scene.sky_glow;
  const float lowness = square(1 - std::max(direction.y, 0.0f), 2);
  return Vector(scene.sunlight) * light + Mix(scene.zenith, scene.horizon, lowness);
}

// Floors add their light and let a dimmed share go on, spheres only tint the share, and the sky
// ends the ray. What is still to come after the fifth bounce is dropped.
Vector Follow(Ray ray) {
  Vector seen(0, 0, 0);
  Vector share(1, 1, 1);  // how much of what comes now is still seen
  for (int bounce = 0; bounce < 5; ++bounce) {
    const Hit hit = MeetSpheres(ray);
    // The floor is at height 0: from height 2 with a direction of -0.5 it is -(2 * -2) = 4 away. A
    // ray that rises from above the floor gets a negative number.
    const float to_floor = -(ray.start.y * (1 / ray.direction.y));
    Vector end = ray.At(hit.distance);
    Vector up(0, 1, 0);
    if (to_floor > 0 && to_floor < hit.distance) {
      end = ray.At(to_floor);
      const float clearness = 1 / (to_floor * to_floor * scene.haze + 1);
      seen = FloorAt(end, clearness) * share + seen;
      share = share * (clearness * scene.floor_gloss);
    } else if (hit.sphere) {
      up = (end - hit.sphere->center) * (1 / hit.sphere->radius);
      share = share * hit.sphere->tint;
    } else {
      return SkyAt(ray.direction) * share + seen;
    }
    const float rise = Dot(ray.direction, up);
    // The new start is lifted off the surface, since rounding could otherwise make the ray meet
    // the surface it has just left.
    ray = {up * scene.bounce_distance + end, ray.direction - up * (rise + rise)};
  }
  return seen;
}

// Only columns are scaled by pixel_width, because a pixel's height is the unit. The direction is
// brought to length 1, as MeetSpheres needs.
Vector SeenAt(float column, float row, float pixel_width) {
  const float pixel = 1 / scene.focal_length;
  const Vector way((column - scene.center_column) * pixel_width * pixel,
                   (scene.horizon_row - row) * pixel, 1);
  return Follow({scene.camera, way * (1 / std::sqrt(Dot(way, way)))});
}

uint32_t Shade(float light) {
  // The lower bound keeps zero away from Root, which would return NaN. A light of 0.25 has the
  // root 0.5, and 127.5 + 0.5 gives 128.
  return static_cast<uint32_t>(std::min(Root(std::max(light, 0x1p-20f)), 1.0f) * 255 + 0.5f);
}

}  // namespace

compat::Image DrawExpectedBackdrop(float pixel_width) {
  compat::Image picture{kPictureWidth, kPictureHeight, {}};
  for (uint32_t y = 0; y < kPictureHeight; ++y) {
    for (uint32_t x = 0; x < kPictureWidth; ++x) {
      const auto quarter = [&](float right, float down) {
        return SeenAt(x + right, y + down, pixel_width);
      };
      // The four rays go through the middles of the pixel's quarters. Float sums depend on their
      // grouping, so the two pairs must stay as they are.
      const Vector mean = ((quarter(0.25f, 0.25f) + quarter(0.75f, 0.25f)) +
                           (quarter(0.25f, 0.75f) + quarter(0.75f, 0.75f))) *
                          0.25f;
      picture.pixels.push_back(0xFF000000 | Shade(mean.x) << 16 | Shade(mean.y) << 8 |
                               Shade(mean.z));
    }
  }
  return picture;
}

}  // namespace sample
