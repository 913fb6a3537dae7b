/*
 * Emits the beginning of a translated shader, up to the point where the guest's first block is
 * open. Registers are assigned first, because the code that loads inputs names them, then
 * temporaries are reserved, and then the guest's registers are filled: from the vertex index or
 * the place in a patch, or from interpolators and the pixel's position. Pixel shaders that do the
 * output merging themselves also prepare coverage and depth here. The temporaries form a stack, so
 * each push must have its pop in reverse order, here or in the epilogue.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <bit>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::OperandType;
using dxbc::Saturate;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

void DxbcShaderTranslator::StartTranslation() {
  AssignInputAndOutputRegisters();
  // The epilogue gives the temporaries back group by group, the last one first.
  PushOutputTemps();
  if (usage().export_data_written) PushMemoryExportTemps();
  // A depth-only pixel shader runs no guest program, so it needs neither these temporaries nor the
  // loop below.
  if (!is_depth_only_pixel_shader_) {
    temps_.system_temp_result = PushSystemTemp();
    for (uint32_t* temp :
         {&temps_.system_temp_ps_pc_p0_a0, &temps_.system_temp_aL, &temps_.system_temp_loop_count,
          &temps_.system_temp_grad_h_lod, &temps_.system_temp_grad_v_vfetch_address}) {
      *temp = PushSystemTemp(0b1111);
    }
  }

  if (is_pixel_shader()) {
    StartPixelShader();
  } else {
    StartVertexOrDomainShader();
  }
  if (is_depth_only_pixel_shader_) return;

  // The guest jumps where it likes, so its program is a loop around blocks, one after each label.
  // The first block is open from here on.
  code_assembler_.OpLoop();
  // Both forms enter the first block when the program counter is 0, so it must hold 0 before the
  // loop starts. The block and the loop are left open for the code that follows.
  if (UseSwitchForControlFlow()) {
    code_assembler_.OpSwitch(program_counter());
    code_assembler_.OpCase(Src::L(0));
  } else {
    code_assembler_.OpIf(When::kZero, program_counter());
  }
}

void DxbcShaderTranslator::AssignInputAndOutputRegisters() {
  // Both modifications begin with the mask of interpolators.
  const uint32_t interpolator_count = vertex_modification().interpolator_count();
  // Interpolators take the registers from 0 up, without gaps, and the rest follows. A pixel shader
  // with two interpolators and point coordinates has these in 0 and 1, the point coordinates in 2,
  // the position in 3, and the front face and sample index in 4.
  uint32_t next = interpolator_count;
  if (is_pixel_shader()) {
    if (interpolator_count) registers_.in_reg_ps_interpolators = 0;
    if (pixel_modification().param_gen_point) registers_.in_reg_ps_point_coordinates = next++;
    registers_.in_reg_ps_position = next++;
    registers_.in_reg_ps_front_face_sample_index = next;
  } else {
    const VertexShaderModification modification = vertex_modification();
    if (interpolator_count) registers_.out_reg_vs_interpolators = 0;
    registers_.out_reg_vs_position = next++;
    // Clip and cull distances share registers, four to each: five of them take (5 + 3) / 4 = 2,
    // and the point size comes after those.
    const uint32_t distance_count =
        modification.clip_distance_count() + modification.cull_distance_count();
    if (distance_count) {
      registers_.out_reg_vs_clip_cull_distances = next;
      next += (distance_count + 3) / 4;
    }
    if (modification.output_point_size) registers_.out_reg_vs_point_size = next;
  }
}

void DxbcShaderTranslator::PushOutputTemps() {
  if (!is_pixel_shader()) {
    temps_.system_temp_position = PushSystemTemp(0b1111);
    temps_.system_temp_point_size_edge_flag_kill_vertex = PushSystemTemp(0b0100);
    // No size of a point is negative: this one tells that the guest has written none.
    code_assembler_.OpMov(Scalar(temps_.system_temp_point_size_edge_flag_kill_vertex, 0),
                          Src::L(-1.0f));
    return;
  }
  if (edram_rov_used_) temps_.system_temp_rov_params = PushSystemTemp();
  if (usage().writes_depth) {
    // The guest may branch around its depth write, so the component needs a value before the
    // program starts.
    temps_.system_temp_depth_stencil = PushSystemTemp(0b0001);
  } else if (edram_rov_used_) {
    // The early test leaves values only for the samples that it covers. A late one begins with
    // writing what it needs.
    temps_.system_temp_depth_stencil = PushSystemTemp(is_psi_depth_test_late() ? 0 : 0b1111);
  }
  // Colors start at zero for the same reason. Entries for targets that the shader does not write
  // are not assigned here, so code that reads them must check the mask first.
  for (uint32_t i = 0; i < temps_.system_temps_color.size(); ++i) {
    if (usage().color_targets_written >> i & 1)
      temps_.system_temps_color[i] = PushSystemTemp(0b1111);
  }
}

void DxbcShaderTranslator::PushMemoryExportTemps() {
  temps_.system_temp_memexport_enabled_and_eM_written = PushSystemTemp(0b0010);
  static_assert(kSharedMemoryIsUav == 1 << 0);
  // A signed extraction of one bit gives all ones or zero, not 1 or 0. RestrictMemoryExport
  // depends on that when it combines the value with results of comparisons by AND. The offset 0 is
  // what the assertion above guards.
  code_assembler_.OpIBfe(Scalar(temps_.system_temp_memexport_enabled_and_eM_written, 0), Src::L(1),
                         Src::L(0), LoadSystemConstant(SystemConstant::br_flags));
  temps_.system_temp_memexport_address = PushSystemTemp(0b1111);
  for (uint32_t i = 0; i < temps_.system_temps_memexport_data.size(); ++i) {
    if (usage().export_data_written >> i & 1) {
      temps_.system_temps_memexport_data[i] = PushSystemTemp(0b1111);
    }
  }
}

void DxbcShaderTranslator::StartVertexOrDomainShader() {
  dxbc::Assembler& a = code_assembler_;
  // The guest may read a register that it has not written, and may leave an interpolator unwritten
  // on some path, so both start at zero. This must come before the inputs are loaded, or it would
  // wipe them out.
  for (uint32_t i = 0; i < register_count(); ++i) a.OpMov(GuestRegister(i), Src::L(0.0f));
  const uint32_t interpolator_count = vertex_modification().interpolator_count();
  for (uint32_t i = 0; i < interpolator_count; ++i) {
    a.OpMov(Dest::O(registers_.out_reg_vs_interpolators + i), Src::L(0.0f));
  }

  const auto load_domain_location = [&](const Dest& dest, dxbc::Swizzle swizzle,
                                        uint32_t components) {
    registers_.in_domain_location_used |= components;
    a.OpMov(dest, Src::Of(OperandType::kInputDomainPoint, swizzle));
  };
  const auto load_control_point = [&](const Dest& dest, uint32_t control_point) {
    registers_.in_control_point_index_used = true;
    a.OpMov(dest, Src::ControlPoint(control_point, 0, "x"));
  };
  // A guest program may have fewer than two registers; inputs for those it lacks are not loaded.
  const bool has_r0 = register_count() >= 1;
  const bool has_r1 = register_count() >= 2;
  switch (vertex_modification().host_type()) {
    case HostVertexShaderType::kVertex:
      StartVertexShader_LoadVertexIndex();
      break;
    case HostVertexShaderType::kTriangleDomainCPIndexed:
      // The swizzle reverses the barycentric coordinates: r0.x gets the third and r0.z the first.
      // The values of the three control points go to r1.
      if (has_r0) load_domain_location(GuestRegister(0, "xyz"), "zyx", 0b0111);
      if (has_r1) {
        load_control_point(GuestRegister(1, "x"), 0);
        load_control_point(GuestRegister(1, "y"), 1);
        load_control_point(GuestRegister(1, "z"), 2);
      }
      break;
    case HostVertexShaderType::kTriangleDomainPatchIndexed:
      // The same coordinates as above, but a single value for the whole patch, taken from control
      // point 0.
      if (has_r0) load_domain_location(GuestRegister(0, "xyz"), "zyx", 0b0111);
      if (has_r1) {
        load_control_point(GuestRegister(1, "x"), 0);
        a.OpMov(GuestRegister(1, "y"), Src::L(0.0f));
      }
      break;
    case HostVertexShaderType::kQuadDomainCPIndexed:
      if (has_r0) {
        // With two coordinates in r0.xy, the first of the four control points fits in r0.z and the
        // other three go to r1.
        load_domain_location(GuestRegister(0, "xy"), "xy", 0b0011);
        load_control_point(GuestRegister(0, "z"), 0);
      }
      if (has_r1) {
        load_control_point(GuestRegister(1, "x"), 1);
        load_control_point(GuestRegister(1, "y"), 2);
        load_control_point(GuestRegister(1, "z"), 3);
      }
      break;
    case HostVertexShaderType::kQuadDomainPatchIndexed:
      if (has_r0) {
        // The mask skips x, so the second and third letters of the swizzle count: r0.y gets the
        // first coordinate and r0.z the second. That leaves r0.x for the value of the patch.
        load_domain_location(GuestRegister(0, "yz"), "xxy", 0b0011);
        load_control_point(GuestRegister(0, "x"), 0);
      }
      if (has_r1) a.OpMov(GuestRegister(1, "x"), Src::L(0.0f));
      break;
    default:
      EmitTranslationError("Unsupported host vertex shader type in StartVertexOrDomainShader");
      break;
  }
}

void DxbcShaderTranslator::StartVertexShader_LoadVertexIndex() {
  if (!register_count()) return;
  dxbc::Assembler& a = code_assembler_;
  const bool is_array = usage().register_dynamic_addressing;
  // Without dynamic addressing, temporary 0 is the guest's register 0, and the index is made right
  // in its x. A register in an indexable array cannot be used that way, so the work goes through a
  // temporary and is moved at the end.
  const uint32_t temp = is_array ? PushSystemTemp() : 0;
  const Scalar index(temp, 0);

  // Lines that close a loop end at the vertex that it began with.
  a.OpINe(index, Src::V(0, "x"), LoadSystemConstant(SystemConstant::br_line_loop_closing_index));
  // The comparison gave all ones or zero, so an index equal to the closing one becomes 0 and
  // others stay. With a closing index of 10, 9 stays 9 and 10 becomes 0. This looks at the value
  // before its bytes are swapped.
  a.OpAnd(index, Src::V(0, "x"), index);
  // The host read the index buffer as it lies in guest memory.
  SwapBytes(LoadSystemConstant(SystemConstant::br_vertex_index_endian), {&temp, 1}, 0b0001,
            PushSystemTemp());
  // Returns the scratch register that was pushed as an argument of SwapBytes, and must come before
  // the index temporary is popped.
  PopSystemTemp();
  RemapAndConvertVertexIndex(temp, 0b0001, index);
  if (is_array) {
    a.OpMov(GuestRegister(0, "x"), index);
    PopSystemTemp();
  }
}

// Adds the offset, wraps to 24 bits, clamps, and converts to float, for the components in the
// mask. The order matters: index 5 with offset -10 wraps to 0xFFFFFB and is then brought down to
// the maximum, not up to the minimum. Integers of 24 bits are exact as floats, so the conversion
// loses nothing of them.
void DxbcShaderTranslator::RemapAndConvertVertexIndex(uint32_t temp, uint32_t component_mask,
                                                      const Src& source) {
  dxbc::Assembler& a = code_assembler_;
  const Dest index = Dest::R(temp, component_mask);
  const Src limits = LoadSystemConstant(SystemConstant::br_vertex_index_min_max);
  a.OpIAdd(index, source, LoadSystemConstant(SystemConstant::br_vertex_index_offset));
  a.OpAnd(index, Src::R(temp), Src::L(0x00FFFFFF));
  a.OpUMax(index, Src::R(temp), limits.x());
  a.OpUMin(index, Src::R(temp), limits.y());
  a.OpUToF(index, Src::R(temp));
}

void DxbcShaderTranslator::StartPixelShader() {
  if (edram_rov_used_) {
    EmitPsiEdramAddressAndCoverage();
    // What the shader does may depend on the test's result only when nothing outlives a failure.
    if (is_psi_depth_test_late()) {
      // A depth from the guest's program replaces the rasterized one, whose slopes are then of no
      // use.
      if (!usage().writes_depth) {
        // Here all pixels of a quad still take part.
        registers_.in_position_used |= 0b0100;
        const Src depth = Src::V(registers_.in_reg_ps_position, "z");
        // PushOutputTemps gave this temporary no initial values for a late test; the slopes of
        // depth along x and y are what it gets instead.
        code_assembler_.OpDerivRtxCoarse(Scalar(temps_.system_temp_depth_stencil, 0), depth);
        code_assembler_.OpDerivRtyCoarse(Scalar(temps_.system_temp_depth_stencil, 1), depth);
      }
    } else {
      EmitPsiDepthStencilTest();
    }
  }
  if (is_depth_only_pixel_shader_) return;
  LoadInterpolators();
  // Narrows the value that PushMemoryExportTemps has set, so it must come after that.
  if (usage().export_data_written) RestrictMemoryExport();
}

// Inputs are packed while guest registers are not: with the mask 0b1001, r0 takes the first input,
// r3 the second, and r1 and r2 become zero.
void DxbcShaderTranslator::LoadInterpolators() {
  const PixelShaderModification modification = pixel_modification();
  const uint32_t mask = modification.interpolator_mask;
  for (uint32_t i = 0; i < register_count(); ++i) {
    // LoadPixelParameters writes all four components of this register, so a value loaded here
    // would be lost.
    if (modification.param_gen_enable && i == modification.param_gen_interpolator) continue;
    Src value = Src::L(0.0f);
    // Checks the count before the shift, as the guest can have more registers than there are
    // interpolators.
    if (i < kInterpolatorCount && mask >> i & 1) {
      value = Src::V(registers_.in_reg_ps_interpolators + GetInterpolatorRegister(mask, i));
    }
    code_assembler_.OpMov(GuestRegister(i), value);
  }
  if (modification.param_gen_enable && modification.param_gen_interpolator < register_count()) {
    LoadPixelParameters(static_cast<uint32_t>(modification.param_gen_interpolator));
  }
}

// Where the pixel is. The signs and the other components tell what it belongs to.
void DxbcShaderTranslator::LoadPixelParameters(uint32_t guest_register) {
  dxbc::Assembler& a = code_assembler_;
  const bool is_array = usage().register_dynamic_addressing;
  const uint32_t temp = is_array ? PushSystemTemp() : guest_register;
  const Scalar x(temp, 0), y(temp, 1), z(temp, 2), w(temp, 3);

  registers_.in_position_used |= 0b0011;
  // Rounds down before dividing by the scale. At a scale of 2, the host pixel with its center at
  // 61.5 becomes 61 and then 30.5, not 30.75.
  a.OpRoundNi(Dest::R(temp, "xy"), Src::V(registers_.in_reg_ps_position));
  if (const uint32_t scaled = scaled_axes()) {
    a.OpMul(Dest::R(temp, scaled), Src::R(temp),
            Src::L(1.0f / static_cast<float>(draw_resolution_scale_x_),
                   1.0f / static_cast<float>(draw_resolution_scale_y_), 1.0f, 1.0f));
  }

  if (pixel_modification().param_gen_point) {
    // The sign of x and y carries meaning of its own, so both are made positive before a sign is
    // put on them.
    a.OpMov(x, x.Abs());
    // A negative y marks a point. Negating works for zero too, because -0 keeps the sign bit.
    a.OpMov(y, -y.Abs());
    // Written to z and w, so the last two letters of the swizzle count: z gets x and w gets y.
    a.OpMov(Dest::R(temp, "zw"), Src::V(registers_.in_reg_ps_point_coordinates, "xxxy"),
            Saturate::kYes);
  } else {
    a.OpMov(Dest::R(temp, "xy"), Src::R(temp).Abs());
    // Borrows z as scratch, which is fine as z gets its own value further down.
    BeginIfFlag(kPrimitivePolygonal, z);
    registers_.in_front_face_used = true;
    // Back faces get a negative x. Primitives that are not polygons skip this and keep it
    // positive.
    a.OpMovC(x, Src::V(registers_.in_reg_ps_front_face_sample_index, "x"), x, -x);
    a.OpEndIf();
    static_assert(kPrimitiveLine == 1 << 5);
    a.OpUBfe(z, Src::L(1), Src::L(5), LoadSystemConstant(SystemConstant::br_flags));
    // Moves the flag to the sign bit, so z is -0 for a line and +0 otherwise: the two compare
    // equal, and just the sign tells them apart.
    a.OpIShl(z, z, Src::L(31));
    a.OpMov(w, Src::L(0.0f));
  }

  if (is_array) {
    a.OpMov(GuestRegister(guest_register), Src::R(temp));
    PopSystemTemp();
  }
}

// Each guest pixel exports once, however many host pixels or samples run the shader for it.
void DxbcShaderTranslator::RestrictMemoryExport() {
  dxbc::Assembler& a = code_assembler_;
  const Scalar is_enabled(temps_.system_temp_memexport_enabled_and_eM_written, 0);
  if (const uint32_t scaled = scaled_axes()) {
    registers_.in_position_used |= scaled;
    const uint32_t temp = PushSystemTemp();
    const Dest place = Dest::R(temp, scaled);
    a.OpFToU(place, Src::V(registers_.in_reg_ps_position));
    // The quotient is thrown away; the remainder is the place of the host pixel within its guest
    // pixel.
    a.OpUDiv(Dest::Null(), place, Src::R(temp),
             Src::L(draw_resolution_scale_x_, draw_resolution_scale_y_));
    // Picks the middle host pixel: at a scale of 3 the remainder must be 1, and at 2 it must be 1
    // as well.
    a.OpIEq(place, Src::R(temp),
            Src::L(draw_resolution_scale_x_ / 2, draw_resolution_scale_y_ / 2));
    for (uint32_t i = 0; i < 2; ++i) {
      // Looks at scaled axes alone, as the other components of the temporary have not been
      // written.
      if (scaled >> i & 1) a.OpAnd(is_enabled, is_enabled, Scalar(temp, i));
    }
    PopSystemTemp();
  }
  if (is_sample_index_used()) {
    const Scalar sample(PushSystemTemp(), 0);
    // Finds the lowest covered sample, and the shader run for that sample keeps the export. With a
    // coverage of 0b1100 this is sample 2, and the run for sample 3 exports nothing.
    a.OpFirstBitLo(sample, Src::Of(OperandType::kInputCoverageMask, "x"));
    a.OpIEq(sample, sample, Src::V(registers_.in_reg_ps_front_face_sample_index, "y"));
    a.OpAnd(is_enabled, is_enabled, sample);
    PopSystemTemp();
  }
}

}  // namespace orvane::graphics
