/*
 * Fits the hull and domain shaders of a pipeline to the vertex shader before them and leaves
 * tables of links. Connect rejects unsupported patches, finds the factors, loads each phase of the
 * hull shader as a stage of its own, and at last links the domain shader to the points and
 * constants. Constants form a flat record with four slots for a register, which the phases fill
 * and the domain shader reads. The hull and domain programs have to be in place before the call.
 */
#include "tessellation.h"

#include <algorithm>
#include <bit>

namespace compat::d3d12 {
namespace {

using dxbc::OperandType;
using shader::Program;
using shader::SignatureElement;

// Constants of a patch are in its record by register and component.
uint32_t IndexOfConstant(uint32_t register_index, int component) {
  // Component 1 of register 2 is at 2 * 4 + 1 = 9. Component 4 gives the first slot after the
  // register, which Connect uses as a count.
  return register_index * 4 + static_cast<uint32_t>(component);
}

// Each factor is an element of its own, told apart by semantic index. The lowest bit of its mask
// is its component: mask 8 in register 3 gives 3 * 4 + 3 = 15.
bool FindFactors(const Program& hull, const char* name, std::span<uint32_t> indices) {
  for (uint32_t i = 0; i < indices.size(); ++i) {
    const SignatureElement* element = FindElement(hull.patch_constants, name, i);
    if (!element) return false;
    indices[i] = IndexOfConstant(element->register_index, std::countr_zero(element->mask));
  }
  return true;
}

const SignatureElement* FindConstant(const Program& domain, uint32_t register_index,
                                     int component) {
  const auto found = std::ranges::find_if(domain.patch_constants, [&](const auto& element) {
    return element.register_index == register_index && element.mask >> component & 1;
  });
  return found == domain.patch_constants.end() ? nullptr : &*found;
}

}  // namespace

// Expects a fresh object: phases and links are appended and constant_count only grows, so a second
// call would add to the first. A failure leaves what was filled until then.
bool Tessellation::Connect(const Program& vertex_shader, const RootSignature& signature,
                           std::string& error) {
  const auto fail = [&](std::string reason) {
    error = std::move(reason);
    return false;
  };
  const shader::ShaderCode& declarations = hull.program->declarations;
  const bool is_triangle = declarations.domain == dxbc::TessDomain::kTriangle;
  if (!is_triangle && declarations.domain != dxbc::TessDomain::kQuad) return fail("lines");
  if (domain.program->declarations.domain != declarations.domain) {
    return fail("a domain shader for another kind of patch");
  }
  if (declarations.partitioning != dxbc::TessPartitioning::kInteger &&
      declarations.partitioning != dxbc::TessPartitioning::kFractionalEven) {
    return fail("an unsupported partitioning");
  }
  if (declarations.output_primitive != dxbc::TessOutputPrimitive::kTriangleClockwise &&
      declarations.output_primitive != dxbc::TessOutputPrimitive::kTriangleCounterClockwise) {
    return fail("patches that do not become triangles");
  }
  // Triangles have three edge factors and one inside, quads four and two. The unused entries stay
  // zero.
  if (!FindFactors(*hull.program, "SV_TessFactor",
                   std::span(edge_factors).first(is_triangle ? 3 : 4)) ||
      !FindFactors(*hull.program, "SV_InsideTessFactor",
                   std::span(inside_factors).first(is_triangle ? 1 : 2))) {
    return fail("a hull shader without all factors");
  }
  input_points = declarations.control_point_count;
  output_points = declarations.output_control_point_count;
  // Counts whole registers, even where masks are partial: with register 5 as the highest, the
  // count is 5 * 4 + 4 = 24.
  for (const SignatureElement& element : hull.program->patch_constants) {
    constant_count = std::max(constant_count, IndexOfConstant(element.register_index, 4));
  }

  // The program whose points the domain shader will read: the vertex shader, unless a control
  // point phase turns up below.
  const Program* point_producer = &vertex_shader;
  for (const auto& program : hull.program->phases) {
    Phase phase;
    if (!LoadStage(program, signature, phase.stage, error) ||
        !LinkVertices(vertex_shader, *program, vertex_record, phase.points, error)) {
      return false;
    }
    phase.patch_number = program->FindInput(OperandType::kInputPrimitiveId, 0, 0);
    if (program->declarations.phase == dxbc::Opcode::kHsControlPointPhase) {
      point_producer = program.get();
      has_new_points = true;
      phase.makes_points = true;
      // This phase runs once for each new point and learns the point's number from its run. The
      // other phases run as often as their instance count says.
      phase.run_count = output_points;
      phase.run_number = program->FindInput(OperandType::kOutputControlPointId, 0, 0);
    } else {
      phase.run_count = program->declarations.instance_count;
      phase.run_number = program->FindInput(OperandType::kInputForkInstanceId, 0, 0);
      for (const shader::RegisterDeclaration& output : program->declarations.outputs) {
        for (int i = 0; i < 4; ++i) {
          const uint32_t index = IndexOfConstant(output.register_index, i);
          // Components that the phase does not write are skipped, and so are registers past those
          // of the signature, which have no slot in the record.
          if (!(output.mask >> i & 1) || index >= constant_count) continue;
          phase.constants.push_back({program->FindOutput(output.type, output.register_index, i),
                                     static_cast<uint16_t>(index)});
        }
      }
    }
    phases.push_back(std::move(phase));
  }
  // Without a control point phase the patch keeps its points, and the check of the domain shader's
  // points below needs their number.
  if (!has_new_points) output_points = input_points;

  const Program& reader = *domain.program;
  if (!LinkVertices(*point_producer, reader, has_new_points ? point_record : vertex_record,
                    domain_points, error)) {
    return false;
  }
  if (domain_points.size() > output_points) return fail("more control points than there are");
  for (const shader::RegisterDeclaration& input : reader.declarations.inputs) {
    if (input.type != OperandType::kInputPatchConstant) continue;
    for (int i = 0; i < 4; ++i) {
      if (!(input.mask >> i & 1)) continue;
      // Both shaders may keep a constant in different registers, so it is matched by name and
      // semantic index, by way of the domain shader's own signature.
      const SignatureElement* wanted = FindConstant(reader, input.register_index, i);
      const SignatureElement* found =
          wanted ? FindElement(hull.program->patch_constants, wanted->name, wanted->semantic_index)
                 : nullptr;
      if (!found) return fail("a constant that the hull shader does not write");
      // Carries the component from one mask to the other: where the domain shader reads yz and the
      // hull shader writes xy, component 2 becomes 2 - 1 + 0 = 1.
      const int component = i - std::countr_zero(wanted->mask) + std::countr_zero(found->mask);
      domain_constants.push_back(
          {reader.FindInput(input.type, input.register_index, i),
           static_cast<uint16_t>(IndexOfConstant(found->register_index, component))});
    }
  }
  for (int i = 0; i < 3; ++i) {
    location[i] = reader.FindInput(OperandType::kInputDomainPoint, 0, i);
  }
  patch_number = reader.FindInput(OperandType::kInputPrimitiveId, 0, 0);
  return true;
}

}  // namespace compat::d3d12
