// What a shader has to do with the world around it. The container around its code, with signatures,
// resource definitions and declarations, follows from this one description. Plain values.
//
//   ShaderInterface interface = {.type = ProgramType::kPixel, .temp_count = 1};
//   const Src source = interface.AddResource({"source", 0, ResourceDimension::kTexture2D});
//   interface.outputs.push_back({.name = "SV_Target"});
//   WriteShader(words, interface, [&](Assembler& a) { ... });
#pragma once

#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/container.h>

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

namespace orvane::graphics::dxbc {

struct ShaderInterface {
  // An input, an output or a constant of a patch.
  struct Element {
    std::string name = {};  // None for what no signature lists.
    uint32_t semantic_index = 0;
    SystemValue system_value = SystemValue::kUndefined;
    ComponentType component_type = ComponentType::kFloat32;
    uint32_t register_index = 0;
    uint32_t mask = 0b1111;
    uint32_t read_mask = 0;  // Inputs that are not read are not declared.
    InterpolationMode interpolation = InterpolationMode::kUndefined;
    OperandType special = OperandType::kNull;  // What it is when it lies in no register.
  };

  struct Constant {
    std::string name;
    uint32_t start = 0;  // In bytes, as the size.
    uint32_t size = 0;
    uint32_t type = 0;  // Index among the types.
    bool is_used = true;
  };
  struct Buffer {
    std::string name;
    uint32_t id = 0;
    uint32_t register_index = 0;
    uint32_t size = 0;
    std::vector<Constant> constants = {};
    bool is_dynamically_indexed = false;
  };

  // A sampler needs a name and its numbers only.
  struct View {
    std::string name;
    uint32_t register_index = 0;
    ResourceDimension dimension = ResourceDimension::kUnknown;
    ReturnType return_type = ReturnType::kFloat;
    uint32_t components = 4;
    uint32_t id = 0;
    uint32_t count = 1;  // 0: no upper bound.
    uint32_t space = 0;
    uint32_t uav_flags = 0;
  };

  // Geometry shaders.
  struct Primitives {
    uint32_t vertex_count() const;

    ::dxbc::GsInputPrimitive input = ::dxbc::GsInputPrimitive::kPoint;
    ::dxbc::PrimitiveTopology output = ::dxbc::PrimitiveTopology::kTriangleStrip;
    uint32_t max_vertex_count = 0;
  };
  // Hull shaders; of a domain shader, the first two.
  struct Patches {
    uint32_t input_point_count = 1;
    ::dxbc::TessDomain domain = ::dxbc::TessDomain::kTriangle;
    uint32_t output_point_count = 1;
    ::dxbc::TessPartitioning partitioning = ::dxbc::TessPartitioning::kInteger;
    ::dxbc::TessOutputPrimitive output = ::dxbc::TessOutputPrimitive::kTriangleClockwise;
  };

  uint32_t FindOrAddType(const TypeDescription& type);
  // These give the view the next id, and return the operand for the code.
  Src AddResource(View view);
  Dest AddUav(View view);

  ProgramType type{};
  uint32_t compiled_for = kCompiledForStrictFloats | kCompiledForAllResourcesBound;
  uint32_t global_flags = ::dxbc::kGlobalFlagAllResourcesBound;
  bool always_lists_features = false;  // Even when there are none.

  std::vector<Element> inputs = {};
  std::vector<Element> outputs = {};
  std::vector<Element> patch_constants = {};

  // Buffers are declared in this order, and named in that of their registers. Views are named in
  // this order. Everything else goes by the ids.
  std::vector<TypeDescription> types = {};
  std::vector<Buffer> buffers = {};
  std::vector<View> samplers = {};
  std::vector<View> resources = {};
  std::vector<View> uavs = {};
  std::vector<uint32_t> immediate_constants = {};  // Four words each.

  uint32_t temp_count = 0;
  uint32_t indexable_temp_count = 0;  // In one array.
  std::array<uint32_t, 3> thread_group = {1, 1, 1};
  Primitives primitives = {};
  Patches patches = {};
};

// A number, or several in a vector; with elements, an array of them.
TypeDescription DescribeType(VariableType type, uint32_t columns, uint32_t elements = 0);

// The constants of a patch that the hardware reads: a factor for each edge, then those of the
// inside.
std::vector<ShaderInterface::Element> TessellationFactors(::dxbc::TessDomain domain);

// Replaces the words by the container. The statistics have counted the code. That of a hull shader
// declares the inputs and outputs of its phases itself.
void WriteShader(std::vector<uint32_t>& words, const ShaderInterface& interface,
                 std::span<const uint32_t> code, Statistics statistics);
void WriteShader(std::vector<uint32_t>& words, const ShaderInterface& interface,
                 const std::function<void(Assembler&)>& write_code);

}  // namespace orvane::graphics::dxbc
