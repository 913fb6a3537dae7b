/*
 * Builds the bytecode of a geometry shader that turns one point, triangle or line with adjacency
 * into a strip of four vertices. The constructor derives counts, register layout and signatures
 * from the key; writing then emits the code in a fixed order: drop primitives with a NaN position,
 * drop culled ones, expand the rest, cut the strip. Each return for a dropped primitive comes
 * before the first emit, so no partial strip is left. The helpers share temporary registers by
 * agreement: r0 is scratch at first, then holds a sprite's radius until its last corner.
 */
#include "geometry_shader.h"

#include "system_cbuffer.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;
using ::dxbc::GsInputPrimitive;

constexpr uint32_t kEmittedVertexCount = 4;

// In the order of the strip: the direction from the centre, and the place in the sprite.
struct Corner {
  float x, y, u, v;
};
// The index of a corner is also its place: bit 0 chooses right over left, bit 1 bottom over top.
// RejectCulledCorners relies on that.
constexpr Corner kCorners[] = {{-1, 1, 0, 0}, {1, 1, 1, 0}, {-1, -1, 0, 1}, {1, -1, 1, 1}};

// A register that goes from the input to the output.
struct Attribute {
  uint32_t input;
  uint32_t output;
  uint32_t mask;
};

class Generator {
 public:
  // The user planes either all clip or all cull, so at most one of the two corner modes holds.
  // With 6 culling planes and a kill distance, clip_count_ is 0, cull_plane_count_ 6 and
  // cull_count_ 7. The initializers build on one another and run in the order in which the fields
  // are declared.
  explicit Generator(GeometryShaderKey key)
      : key_(key),
        is_point_(key.type == GeometryShaderType::kPointList),
        clip_count_(key.user_clip_plane_cull ? 0 : key.user_clip_plane_count),
        cull_plane_count_(key.user_clip_plane_count - clip_count_),
        cull_count_(cull_plane_count_ + key.has_vertex_kill_distance),
        clips_corners_(is_point_ && clip_count_ && key.point_corner_clip),
        culls_corners_(is_point_ && cull_plane_count_ && key.point_corner_clip &&
                       key.point_corner_cull) {
    if (is_point_) {
      AddSystemConstants(interface_, {SystemConstant::br_point_constant_diameter,
                                      SystemConstant::br_point_screen_diameter_to_ndc_radius});
    }
    const bool is_rectangle = key.type == GeometryShaderType::kRectangleList;
    interface_.primitives = {.input = is_point_      ? GsInputPrimitive::kPoint
                                      : is_rectangle ? GsInputPrimitive::kTriangle
                                                     : GsInputPrimitive::kLineAdjacency,
                             .max_vertex_count = kEmittedVertexCount};
    // Culling by corners needs r1 for the sides, r2 for a corner and r3 for its distances. A
    // rectangle or a clipped corner needs only r1 beside r0.
    interface_.temp_count = culls_corners_ ? 4 : clips_corners_ || is_rectangle ? 2 : 1;
    ListInputs();
    ListOutputs();
  }

  void Write(std::vector<uint32_t>& words) const {
    WriteShader(words, interface_, [this](Assembler& a) {
      RejectNans(a);
      RejectCulled(a);
      if (is_point_) {
        ExpandPoint(a);
      } else if (key_.type == GeometryShaderType::kRectangleList) {
        ExpandRectangle(a);
      } else {
        // The corners arrive in a circle, so the last two change places: the triangles of the
        // strip are then 0, 1, 3 and 1, 3, 2.
        for (const uint32_t vertex : {0u, 1u, 3u, 2u}) EmitCopy(a, vertex);
      }
      a.OpCutStream(Dest::Stream(0));
      a.OpRet();
    });
  }

 private:
  uint32_t vertex_count() const { return interface_.primitives.vertex_count(); }
  uint32_t position_input() const { return key_.interpolator_count; }
  uint32_t distance_input(uint32_t distance) const { return position_input() + 1 + distance / 4; }
  // Adding 3 rounds the number of distance registers up. With 2 interpolators and 7 distances, the
  // position is in register 2, the distances are in 3 and 4, and the size is in 2 + 1 + 10 / 4 =
  // 5.
  uint32_t point_size_input() const { return distance_input(clip_count_ + cull_count_ + 3); }
  uint32_t sprite_output() const { return key_.interpolator_count; }
  uint32_t position_output() const { return sprite_output() + key_.has_point_coordinates; }
  uint32_t distance_output(uint32_t distance) const { return position_output() + 1 + distance / 4; }
  Src Position(uint32_t vertex) const { return Src::V(vertex, position_input(), "xyzw"); }

  void ListInputs() {
    const auto add = [this](const ShaderInterface::Element& element) {
      interface_.inputs.push_back(element);
      interface_.inputs.back().read_mask = element.mask;
    };
    for (uint32_t i = 0; i < key_.interpolator_count; ++i) {
      add({.name = "TEXCOORD", .semantic_index = i, .register_index = i});
    }
    add({.name = "SV_Position",
         .system_value = SystemValue::kPosition,
         .register_index = position_input()});
    uint32_t clip_index = 0;
    uint32_t cull_index = 0;
    // One register can hold both kinds and then gets an element for each. With 6 clip distances
    // and a kill distance, the second register has clip in xy and cull in z; the semantic indices
    // count separately, so these are SV_ClipDistance 1 and SV_CullDistance 0.
    for (uint32_t i = 0; i < clip_count_ + cull_count_; i += 4) {
      const DistanceMasks masks = GetDistanceMasks(clip_count_, cull_count_, i / 4);
      if (masks.clip) {
        add({"SV_ClipDistance", clip_index++, SystemValue::kClipDistance, ComponentType::kFloat32,
             distance_input(i), masks.clip});
      }
      if (masks.cull) {
        add({"SV_CullDistance", cull_index++, SystemValue::kCullDistance, ComponentType::kFloat32,
             distance_input(i), masks.cull});
      }
    }
    if (key_.has_point_size) {
      add({.name = "BRPSIZE", .register_index = point_size_input(), .mask = 0b0001});
      // The others only list it to match the vertex shader.
      if (!is_point_) interface_.inputs.back().read_mask = 0;
    }
  }

  void ListOutputs() {
    const auto add = [this](const ShaderInterface::Element& element) {
      interface_.outputs.push_back(element);
    };
    for (uint32_t i = 0; i < key_.interpolator_count; ++i) {
      add({.name = "TEXCOORD", .semantic_index = i, .register_index = i});
      interpolators_.push_back({i, i, 0b1111});
    }
    if (key_.has_point_coordinates) {
      add({.name = "BRSPRITETEXCOORD", .register_index = sprite_output(), .mask = 0b0011});
    }
    add({.name = "SV_Position",
         .system_value = SystemValue::kPosition,
         .register_index = position_output()});
    for (uint32_t i = 0; i < clip_count_; i += 4) {
      // No cull distances are passed on, because the shader has already acted on them itself.
      const uint32_t mask = GetDistanceMasks(clip_count_, 0, i / 4).clip;
      add({"SV_ClipDistance", i / 4, SystemValue::kClipDistance, ComponentType::kFloat32,
           distance_output(i), mask});
      clip_distances_.push_back({distance_input(i), distance_output(i), mask});
    }
  }

  // Ends the shader by the four components of a temporary register, which it spoils.
  static void ReturnIfAny(Assembler& a, uint32_t temp) {
    a.OpOr(Dest::R(temp, "xy"), Src::R(temp), Src::R(temp, "zw"));
    a.OpOr(Scalar(temp, 0), Scalar(temp, 0), Scalar(temp, 1));
    a.OpRetC(When::kNonZero, Scalar(temp, 0));
  }
  static void ReturnIfAll(Assembler& a, uint32_t temp) {
    // A bitwise AND serves as a logical one because comparisons write either zero or all ones.
    a.OpAnd(Dest::R(temp, "xy"), Src::R(temp), Src::R(temp, "zw"));
    a.OpAnd(Scalar(temp, 0), Scalar(temp, 0), Scalar(temp, 1));
    a.OpRetC(When::kNonZero, Scalar(temp, 0));
  }

  // That is how the vertex shader kills a primitive for a single vertex.
  void RejectNans(Assembler& a) const {
    for (uint32_t vertex = 0; vertex < vertex_count(); ++vertex) {
      // Only a NaN differs from itself.
      a.OpNe(Dest::R(0), Position(vertex), Position(vertex));
      ReturnIfAny(a, 0);
    }
  }

  // The host would cull the halves of the strip one by one.
  void RejectCulled(Assembler& a) const {
    const Scalar all_behind(0, 0);
    const Scalar behind(0, 1);
    // Planes judged by corners are left to RejectCulledCorners. With 6 of them and a kill
    // distance, the loop starts at 6 and sees the kill distance alone.
    const uint32_t first = clip_count_ + (culls_corners_ ? cull_plane_count_ : 0);
    for (uint32_t i = first; i < clip_count_ + cull_count_; ++i) {
      for (uint32_t vertex = 0; vertex < vertex_count(); ++vertex) {
        const Src distance = Src::V(vertex, distance_input(i), Swizzle::Replicate(i % 4));
        // The first vertex sets the result itself, so it needs no initial value. A primitive goes
        // only when one and the same distance is negative at all its vertices; zero and NaN count
        // as not behind.
        a.OpLt(vertex ? behind : all_behind, distance, Src::L(0.0f));
        if (vertex) a.OpAnd(all_behind, all_behind, behind);
      }
      a.OpRetC(When::kNonZero, all_behind);
    }
  }

  // Writes the outputs in their order, each by `write` but the sprite coordinate, and emits them.
  template <typename WriteAttribute>
  void Emit(Assembler& a, WriteAttribute write) const {
    // Each vertex writes all its outputs again, since an emit leaves the output registers
    // undefined.
    for (const Attribute& attribute : interpolators_) write(attribute);
    if (key_.has_point_coordinates) a.OpMov(Dest::O(sprite_output(), "xy"), Src::L(0.0f));
    write(Attribute{position_input(), position_output(), 0b1111});
    for (const Attribute& attribute : clip_distances_) write(attribute);
    a.OpEmitStream(Dest::Stream(0));
  }

  static void Copy(Assembler& a, const Attribute& attribute, uint32_t vertex) {
    a.OpMov(Dest::O(attribute.output, attribute.mask), Src::V(vertex, attribute.input, "xyzw"));
  }

  void EmitCopy(Assembler& a, uint32_t vertex) const {
    Emit(a, [&](const Attribute& attribute) { Copy(a, attribute, vertex); });
  }

  // The right angle is at `first`; the missing corner lies opposite to it.
  void EmitRectangle(Assembler& a, uint32_t first) const {
    const uint32_t second = (first + 1) % 3;
    const uint32_t third = (first + 2) % 3;
    for (const uint32_t vertex : {first, second, third}) EmitCopy(a, vertex);
    Emit(a, [&](const Attribute& attribute) {
      const auto at = [&](uint32_t vertex) { return Src::V(vertex, attribute.input, "xyzw"); };
      // The fourth corner is second + third - first, for the position as for the other attributes:
      // (0, 0), (4, 0) and (0, 2) give (4, 2). r1 can be overwritten, as the branch on it has
      // already been taken.
      a.OpAdd(Dest::R(1, attribute.mask), at(second), -at(first));
      a.OpAdd(Dest::O(attribute.output, attribute.mask), Src::R(1), at(third));
    });
  }

  void ExpandRectangle(Assembler& a) const {
    // The squared length of the edge opposite to each vertex; the longest is the diagonal.
    const auto length = [](uint32_t vertex) { return Scalar(0, vertex); };
    // For (0, 0), (4, 0) and (0, 2), r0.xyz becomes 20, 4, 16, so the right angle is at vertex 0.
    // x and y are taken without a division by w.
    for (uint32_t i = 0; i < 3; ++i) {
      a.OpAdd(Dest::R(1, "xy"), Position((i + 2) % 3), -Position((i + 1) % 3));
      a.OpDP2(length(i), Src::R(1), Src::R(1));
    }
    const Scalar is_longest(1, 0);
    // Compares r0.y and r0.z with r0.x at once. The tests are strict, so vertex 0 loses a tie, and
    // further down vertex 2 wins one against vertex 1.
    a.OpLt(Dest::R(1, "xy"), Src::R(0, "yz"), length(0));
    a.OpAnd(is_longest, is_longest, is_longest.Next());
    a.OpIf(When::kNonZero, is_longest);
    EmitRectangle(a, 0);
    a.OpElse();
    a.OpLt(is_longest, length(2), length(1));
    a.OpIf(When::kNonZero, is_longest);
    EmitRectangle(a, 1);
    a.OpElse();
    EmitRectangle(a, 2);
    a.OpEndIf();
    a.OpEndIf();
  }

  // Leaves it in r0.xy, in clip space.
  void FindPointRadius(Assembler& a) const {
    Src diameter = ReadSystemConstant(SystemConstant::br_point_constant_diameter);
    if (key_.has_point_size) {
      const Src size = Src::V(0, point_size_input(), "x");
      // A negative or NaN size fails this test and leaves the constant diameter in force; any
      // other size counts for both axes.
      a.OpGe(Scalar(0, 0), size, Src::L(0.0f));
      a.OpMovC(Dest::R(0, "xy"), Scalar(0, 0), size, diameter);
      diameter = Src::R(0);
    }
    for (uint32_t axis = 0; axis < 2; ++axis) {
      // Returns unless the diameter is above zero, which also catches NaN. The flag goes to r0.z
      // because r0.xy may hold the diameter.
      a.OpLt(Scalar(0, 2), Src::L(0.0f), diameter.Select(axis));
      a.OpRetC(When::kZero, Scalar(0, 2));
    }
    a.OpMul(Dest::R(0, "xy"), diameter,
            ReadSystemConstant(SystemConstant::br_point_screen_diameter_to_ndc_radius));
    // The host divides by w later, so the radius is multiplied by it here. A diameter of 32 with a
    // factor of 1/64 gives 0.5, and 1 in clip space if w is 2.
    a.OpMul(Dest::R(0, "xy"), Src::R(0), Position(0).w());
  }

  // The planes belong to the guest's clip space. `axes` tells which coordinate each component is.
  void UndoNdcTransform(Assembler& a, const Dest& result, const Src& value, Swizzle axes) const {
    // Gives (value - offset * w) / scale, the inverse of value * scale + offset * w. With an
    // offset of 0.5, a scale of 2 and w = 2, 5 becomes 2. w is not affected by the transform, so
    // callers copy it.
    a.OpMad(result, -ReadSystemConstant(SystemConstant::br_ndc_offset)(axes), Position(0).w(),
            value);
    a.OpDiv(result, Src::R(result.index[0].immediate),
            ReadSystemConstant(SystemConstant::br_ndc_scale)(axes));
  }

  static Src Plane(uint32_t index) {
    return ReadSystemConstant(SystemConstant::br_user_clip_planes, index);
  }

  void RejectCulledCorners(Assembler& a) const {
    constexpr uint32_t kSides = 1;  // left, right, top, bottom
    constexpr uint32_t kCorner = 2;
    constexpr uint32_t kDistances = 3;
    // r1 becomes x - rx, x + rx, y + ry, y - ry, so that each corner is a choice of two
    // components: corner 1 takes 1 and 2, right and top. r0 has to survive, as EmitCorner still
    // needs the radius.
    a.OpMad(Dest::R(kSides), Src::R(0, "xxyy"), Src::L(-1.0f, 1.0f, 1.0f, -1.0f),
            Position(0)("xxyy"));
    UndoNdcTransform(a, Dest::R(kSides), Src::R(kSides), "xxyy");
    UndoNdcTransform(a, Dest::R(kCorner, "z"), Position(0), "z");
    a.OpMov(Dest::R(kCorner, "w"), Position(0));
    for (uint32_t plane = 0; plane < cull_plane_count_; ++plane) {
      for (uint32_t i = 0; i < std::size(kCorners); ++i) {
        a.OpMov(Dest::R(kCorner, "xy"), Src::R(kSides, Swizzle::Of(i % 2, 2 + i / 2, 0, 0)));
        a.OpDP4(Scalar(kDistances, i), Plane(plane), Src::R(kCorner));
      }
      a.OpLt(Dest::R(kDistances), Src::R(kDistances), Src::L(0.0f));
      // The planes are judged one by one, so a sprite whose corners lie behind different planes
      // stays.
      ReturnIfAll(a, kDistances);
    }
  }

  void EmitCorner(Assembler& a, const Corner& corner) const {
    for (const Attribute& attribute : interpolators_) Copy(a, attribute, 0);
    if (key_.has_point_coordinates) {
      a.OpMov(Dest::O(sprite_output(), "xy"), Src::L(corner.u, corner.v));
    }
    const Src direction = Src::L(corner.x, corner.y);
    a.OpMad(Dest::O(position_output(), "xy"), Src::R(0), direction, Position(0));
    a.OpMov(Dest::O(position_output(), "zw"), Position(0));
    if (clips_corners_) {
      // Computed a second time, because a geometry shader cannot read its output registers back.
      a.OpMad(Dest::R(1, "xy"), Src::R(0), direction, Position(0));
      a.OpMov(Dest::R(1, "zw"), Position(0));
      UndoNdcTransform(a, Dest::R(1, "xyz"), Src::R(1), "xyz");
      for (uint32_t i = 0; i < clip_count_; ++i) {
        a.OpDP4(Dest::O(distance_output(i), 1u << i % 4), Plane(i), Src::R(1));
      }
    } else {
      // All corners take the distances of the centre, so a plane keeps or removes the sprite as a
      // whole.
      for (const Attribute& attribute : clip_distances_) Copy(a, attribute, 0);
    }
    a.OpEmitStream(Dest::Stream(0));
  }

  void ExpandPoint(Assembler& a) const {
    // Has to come first: the later steps read the radius from r0.xy.
    FindPointRadius(a);
    if (culls_corners_) RejectCulledCorners(a);
    for (const Corner& corner : kCorners) EmitCorner(a, corner);
  }

  const GeometryShaderKey key_;
  const bool is_point_;
  // The distances lie in this order, the one of a killed vertex last.
  const uint32_t clip_count_;
  const uint32_t cull_plane_count_;
  const uint32_t cull_count_;
  const bool clips_corners_;
  const bool culls_corners_;

  ShaderInterface interface_ = {.type = ProgramType::kGeometry};
  std::vector<Attribute> interpolators_;
  std::vector<Attribute> clip_distances_;
};

}  // namespace

GeometryShaderKey MakeGeometryShaderKey(GeometryShaderType type, VertexShaderModification vertex,
                                        PixelShaderModification pixel) {
  // The zeroed start clears the unused bits too, so that equal settings give equal bits().
  GeometryShaderKey key{};
  key.type = type;
  key.interpolator_count = vertex.interpolator_count();
  key.user_clip_plane_count = vertex.user_clip_plane_count;
  key.user_clip_plane_cull = vertex.user_clip_plane_cull;
  key.has_vertex_kill_distance = vertex.output_vertex_kill_as_cull;
  key.has_point_size = vertex.output_point_size;
  key.has_point_coordinates = pixel.param_gen_point;
  key.point_corner_cull = vertex.for_geometry_shader & 0b01;
  // The result 2 becomes true in the conversion to bool; it is not cut down to its lowest bit.
  key.point_corner_clip = vertex.for_geometry_shader & 0b10;
  return key;
}

void GenerateGeometryShader(GeometryShaderKey key, std::vector<uint32_t>& words) {
  Generator(key).Write(words);
}

}  // namespace orvane::graphics::d3d12
