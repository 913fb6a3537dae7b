/*
 * Emits the end of a shader: it leaves the loop that runs the guest's blocks, exports the elements
 * still held for memory, writes the host's outputs and returns. System temporaries are a stack, so
 * they are popped in stages, and the counts must match what was pushed for the same shader. For
 * vertex and domain shaders, the guest's position is converted to the host's on the way.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <bit>
#include <limits>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

void DxbcShaderTranslator::CompleteShaderCode() {
  dxbc::Assembler& a = code_assembler_;
  if (!is_depth_only_pixel_shader_) {
    CloseExecConditionals();
    if (UseSwitchForControlFlow()) {
      a.OpBreak();
      a.OpEndSwitch();
    } else {
      a.OpEndIf();
    }
    // Reached after the last block and, in the switch form, with kProgramEnd, which no case names.
    a.OpBreak();
    a.OpEndLoop();
    PopSystemTemp(6);
  }

  if (usage().export_data_written) {
    EmitMemoryExport(usage().export_data_written_before_end);
    // Two, and one for each element written: 0b00101 takes 4.
    PopSystemTemp(2 + static_cast<uint32_t>(std::popcount(usage().export_data_written)));
  }
  if (is_pixel_shader()) {
    EmitPixelShaderOutputs();
  } else {
    CompleteVertexOrDomainShader();
  }
  a.OpRet();

  if (is_pixel_shader()) {
    PopSystemTemp(static_cast<uint32_t>(std::popcount(usage().color_targets_written)) +
                  (edram_rov_used_        ? 2
                   : usage().writes_depth ? 1
                                          : 0));
  } else {
    PopSystemTemp(2);
  }
}

void DxbcShaderTranslator::CompleteVertexOrDomainShader() {
  dxbc::Assembler& a = code_assembler_;
  const VertexShaderModification modification = vertex_modification();
  const uint32_t position = temps_.system_temp_position;
  const Scalar w(position, 3);
  const Scalar test(PushSystemTemp(), 0);

  // The guest may export the position in several forms; the host wants it before the division.
  BeginIfFlag(kWNotReciprocal, test, When::kZero);
  // Comes first, because the products below need w itself: an exported 0.25 becomes 4, and an x of
  // 0.5 then becomes 2.
  a.OpDiv(w, Src::L(1.0f), w);
  a.OpEndIf();
  BeginIfFlag(kXYDividedByW, test);
  a.OpMul(Dest::R(position, "xy"), Src::R(position), w);
  a.OpEndIf();
  BeginIfFlag(kZDividedByW, test);
  a.OpMul(Dest::R(position, "z"), Src::R(position), w);
  a.OpEndIf();

  const auto distance = [&](uint32_t index) {
    // Four to a register: index 5 is y of the second.
    return Dest::O(registers_.out_reg_vs_clip_cull_distances + index / 4, 1u << index % 4);
  };
  const auto clip_plane_count = static_cast<uint32_t>(modification.user_clip_plane_count);
  for (uint32_t i = 0; i < clip_plane_count; ++i) {
    // Uses the position before the scale and offset below change it.
    a.OpDP4(distance(i), Src::R(position),
            LoadSystemConstant(SystemConstant::br_user_clip_planes, i));
  }

  a.OpMul(Dest::R(position, "xyz"), Src::R(position),
          LoadSystemConstant(SystemConstant::br_ndc_scale));
  // The host divides by w later, so the offset is multiplied by it.
  a.OpMad(Dest::R(position, "xyz"), LoadSystemConstant(SystemConstant::br_ndc_offset), w,
          Src::R(position));

  const Scalar kill(temps_.system_temp_point_size_edge_flag_kill_vertex, 2);
  if (usage().point_outputs_written & 0b0100) {
    // Neither zero kills the vertex.
    a.OpAnd(test, kill, Src::L(0x7FFFFFFF));
    if (modification.output_vertex_kill_as_cull) {
      a.OpMovC(distance(clip_plane_count), test, Src::L(-1.0f), Src::L(0.0f));
    } else {
      a.OpMovC(w, test, Src::L(std::numeric_limits<float>::quiet_NaN()), w);
    }
  } else if (modification.output_vertex_kill_as_cull) {
    // The output exists even if the shader kills no vertex, so it needs a value; 0 culls nothing.
    a.OpMov(distance(clip_plane_count), Src::L(0.0f));
  }

  a.OpMov(Dest::O(registers_.out_reg_vs_position), Src::R(position));
  if (registers_.out_reg_vs_point_size != kUnassigned) {
    a.OpMov(Dest::O(registers_.out_reg_vs_point_size, "x"),
            Src::R(temps_.system_temp_point_size_edge_flag_kill_vertex));
  }
  PopSystemTemp();
}

}  // namespace orvane::graphics
