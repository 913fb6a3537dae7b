// Writes shader code, model 5.1, instruction by instruction, and counts what it writes. Every
// shader of the system is written with it; the expressions of shader_writer.h make that shorter
// where the exact instructions do not matter.
//
//   assembler.OpMad(Dest::R(2, "xy"), Src::V(0), Src::L(2.0f), -Src::R(1, "zwww"));
#pragma once

#include <orvane/dxbc/opcode_info.h>
#include <orvane/dxbc/operand.h>

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

namespace orvane::graphics::dxbc {

// The counters that a container's STAT chunk holds, in its order.
struct Statistics {
  uint32_t instruction_count;
  uint32_t temp_register_count;
  uint32_t def_count;
  uint32_t dcl_count;  // Inputs and outputs only.
  uint32_t float_instruction_count;
  uint32_t int_instruction_count;
  uint32_t uint_instruction_count;
  uint32_t static_flow_control_count;
  uint32_t dynamic_flow_control_count;
  uint32_t macro_instruction_count;
  uint32_t temp_array_count;
  uint32_t array_instruction_count;
  uint32_t cut_instruction_count;
  uint32_t emit_instruction_count;
  uint32_t texture_normal_instructions;
  uint32_t texture_load_instructions;
  uint32_t texture_comparison_instructions;
  uint32_t texture_bias_instructions;
  uint32_t texture_gradient_instructions;
  uint32_t mov_instruction_count;
  uint32_t movc_instruction_count;
  uint32_t conversion_instruction_count;
  uint32_t bitwise_instruction_count;
  uint32_t input_primitive;
  uint32_t gs_output_topology;
  uint32_t gs_max_output_vertex_count;
  uint32_t reserved_26;
  uint32_t lod_instruction_count;
  uint32_t is_sample_frequency_shader;
  uint32_t gs_instance_count;
  uint32_t control_point_count;
  uint32_t hs_output_primitive;
  uint32_t hs_partitioning;
  uint32_t tessellator_domain;
  uint32_t barrier_instructions;
  uint32_t interlocked_instructions;
  uint32_t texture_store_instructions;

  bool operator==(const Statistics&) const = default;
  std::span<const uint32_t> words() const {
    return {&instruction_count, sizeof *this / sizeof(uint32_t)};
  }
};
static_assert(sizeof(Statistics) == 37 * sizeof(uint32_t));

enum class Saturate : bool { kNo, kYes };

// When a conditional instruction acts, by the bits of its operand.
enum class When : bool { kZero, kNonZero };

// Texel offsets of a load or a sample, -8 to 7 each.
struct TexelOffset {
  int32_t u = 0;
  int32_t v = 0;
  int32_t w = 0;
};

// The type token of a resource whose four components are alike.
constexpr uint32_t ReturnTypeToken(ReturnType type) {
  return static_cast<uint32_t>(type) * 0x1111;
}

class Assembler {
 public:
  // Both belong to the caller; several assemblers may count into one record.
  Assembler(std::vector<uint32_t>& code, Statistics& statistics)
      : code_(&code), statistics_(&statistics) {}

  std::vector<uint32_t>& code() const { return *code_; }
  Statistics& statistics() const { return *statistics_; }

  // Any instruction of the given shape. These count in instruction_count alone, the caller adds the
  // class. Bit i of `integer_sources`: immediate values of source i are integers.
  void EmitAluOp1Src(Opcode opcode, uint32_t integer_sources, const Dest& dest, const Src& src,
                     Saturate saturate = Saturate::kNo);
  void EmitAluOp2Src(Opcode opcode, uint32_t integer_sources, const Dest& dest, const Src& src0,
                     const Src& src1, Saturate saturate = Saturate::kNo);
  void EmitAluOp3Src(Opcode opcode, uint32_t integer_sources, const Dest& dest, const Src& src0,
                     const Src& src1, const Src& src2, Saturate saturate = Saturate::kNo);
  void EmitAluOp4Src(Opcode opcode, uint32_t integer_sources, const Dest& dest, const Src& src0,
                     const Src& src1, const Src& src2, const Src& src3,
                     Saturate saturate = Saturate::kNo);
  void EmitAluOp2Dst1Src(Opcode opcode, uint32_t integer_sources, const Dest& dest0,
                         const Dest& dest1, const Src& src, Saturate saturate = Saturate::kNo);
  void EmitAluOp2Dst2Src(Opcode opcode, uint32_t integer_sources, const Dest& dest0,
                         const Dest& dest1, const Src& src0, const Src& src1,
                         Saturate saturate = Saturate::kNo);
  void EmitFlowOp(Opcode opcode, const Src& src, When when = When::kZero);
  // An instruction of one token.
  void EmitPlainOp(Opcode opcode);
  // Adds to the counter of the opcode's class.
  void CountClass(Opcode opcode);

  // From here on everything is counted completely.

#define ORVANE_DXBC_ONE_SOURCE(Name)                                                   \
  void Op##Name(const Dest& dest, const Src& src, Saturate saturate = Saturate::kNo) { \
    Alu(Opcode::k##Name, dest, src, saturate);                                         \
  }
  ORVANE_DXBC_ONE_SOURCE(BfRev)
  ORVANE_DXBC_ONE_SOURCE(DerivRtxCoarse)
  ORVANE_DXBC_ONE_SOURCE(DerivRtxFine)
  ORVANE_DXBC_ONE_SOURCE(DerivRtyCoarse)
  ORVANE_DXBC_ONE_SOURCE(DerivRtyFine)
  ORVANE_DXBC_ONE_SOURCE(Exp)
  ORVANE_DXBC_ONE_SOURCE(F16ToF32)
  ORVANE_DXBC_ONE_SOURCE(F32ToF16)
  ORVANE_DXBC_ONE_SOURCE(FirstBitHi)
  ORVANE_DXBC_ONE_SOURCE(FirstBitLo)
  ORVANE_DXBC_ONE_SOURCE(Frc)
  ORVANE_DXBC_ONE_SOURCE(FToI)
  ORVANE_DXBC_ONE_SOURCE(FToU)
  ORVANE_DXBC_ONE_SOURCE(INeg)
  ORVANE_DXBC_ONE_SOURCE(IToF)
  ORVANE_DXBC_ONE_SOURCE(Log)
  ORVANE_DXBC_ONE_SOURCE(Not)
  ORVANE_DXBC_ONE_SOURCE(Rcp)
  ORVANE_DXBC_ONE_SOURCE(RoundNe)
  ORVANE_DXBC_ONE_SOURCE(RoundNi)
  ORVANE_DXBC_ONE_SOURCE(RoundPi)
  ORVANE_DXBC_ONE_SOURCE(RoundZ)
  ORVANE_DXBC_ONE_SOURCE(Rsq)
  ORVANE_DXBC_ONE_SOURCE(Sqrt)
  ORVANE_DXBC_ONE_SOURCE(UToF)
#undef ORVANE_DXBC_ONE_SOURCE

#define ORVANE_DXBC_TWO_SOURCES(Name)                                                              \
  void Op##Name(const Dest& dest, const Src& a, const Src& b, Saturate saturate = Saturate::kNo) { \
    Alu(Opcode::k##Name, dest, a, b, saturate);                                                    \
  }
  ORVANE_DXBC_TWO_SOURCES(Add)
  ORVANE_DXBC_TWO_SOURCES(And)
  ORVANE_DXBC_TWO_SOURCES(Div)
  ORVANE_DXBC_TWO_SOURCES(Eq)
  ORVANE_DXBC_TWO_SOURCES(Ge)
  ORVANE_DXBC_TWO_SOURCES(IAdd)
  ORVANE_DXBC_TWO_SOURCES(IEq)
  ORVANE_DXBC_TWO_SOURCES(IGe)
  ORVANE_DXBC_TWO_SOURCES(ILt)
  ORVANE_DXBC_TWO_SOURCES(IMax)
  ORVANE_DXBC_TWO_SOURCES(IMin)
  ORVANE_DXBC_TWO_SOURCES(INe)
  ORVANE_DXBC_TWO_SOURCES(IShl)
  ORVANE_DXBC_TWO_SOURCES(IShr)
  ORVANE_DXBC_TWO_SOURCES(Lt)
  ORVANE_DXBC_TWO_SOURCES(Max)
  ORVANE_DXBC_TWO_SOURCES(Min)
  ORVANE_DXBC_TWO_SOURCES(Mul)
  ORVANE_DXBC_TWO_SOURCES(Ne)
  ORVANE_DXBC_TWO_SOURCES(Or)
  ORVANE_DXBC_TWO_SOURCES(UGe)
  ORVANE_DXBC_TWO_SOURCES(ULt)
  ORVANE_DXBC_TWO_SOURCES(UMax)
  ORVANE_DXBC_TWO_SOURCES(UMin)
  ORVANE_DXBC_TWO_SOURCES(UShr)
  ORVANE_DXBC_TWO_SOURCES(Xor)
#undef ORVANE_DXBC_TWO_SOURCES

#define ORVANE_DXBC_THREE_SOURCES(Name)                                     \
  void Op##Name(const Dest& dest, const Src& a, const Src& b, const Src& c, \
                Saturate saturate = Saturate::kNo) {                        \
    Alu(Opcode::k##Name, dest, a, b, c, saturate);                          \
  }
  ORVANE_DXBC_THREE_SOURCES(IMad)
  ORVANE_DXBC_THREE_SOURCES(Mad)
  ORVANE_DXBC_THREE_SOURCES(MovC)  // Condition, value where it is not 0, value where it is.
  ORVANE_DXBC_THREE_SOURCES(UMad)
#undef ORVANE_DXBC_THREE_SOURCES

  void OpMov(const Dest& dest, const Src& src, Saturate saturate = Saturate::kNo);
  void OpIBfe(const Dest& dest, const Src& width, const Src& offset, const Src& src) {
    Alu(Opcode::kIBfe, dest, width, offset, src, Saturate::kNo);
  }
  void OpUBfe(const Dest& dest, const Src& width, const Src& offset, const Src& src) {
    Alu(Opcode::kUBfe, dest, width, offset, src, Saturate::kNo);
  }
  // The low bits of `inserted` over the bits of `base` at the offset.
  void OpBfi(const Dest& dest, const Src& width, const Src& offset, const Src& inserted,
             const Src& base);
  void OpDP2(const Dest& dest, const Src& a, const Src& b, Saturate saturate = Saturate::kNo) {
    DotProduct(Opcode::kDp2, 0b0011, dest, a, b, saturate);
  }
  void OpDP3(const Dest& dest, const Src& a, const Src& b, Saturate saturate = Saturate::kNo) {
    DotProduct(Opcode::kDp3, 0b0111, dest, a, b, saturate);
  }
  void OpDP4(const Dest& dest, const Src& a, const Src& b, Saturate saturate = Saturate::kNo) {
    DotProduct(Opcode::kDp4, 0b1111, dest, a, b, saturate);
  }
  void OpSinCos(const Dest& sine, const Dest& cosine, const Src& src);
  void OpUDiv(const Dest& quotient, const Dest& remainder, const Src& a, const Src& b);
  void OpUMul(const Dest& high, const Dest& low, const Src& a, const Src& b);

  // Flow.
  void OpIf(When when, const Src& src) {
    Flow(Opcode::kIf, src, when);
  }
  void OpElse() {
    PlainOp(Opcode::kElse);
  }
  void OpEndIf() {
    PlainOp(Opcode::kEndIf);
  }
  void OpLoop() {
    PlainOp(Opcode::kLoop);
  }
  void OpEndLoop() {
    PlainOp(Opcode::kEndLoop);
  }
  void OpContinue() {
    PlainOp(Opcode::kContinue);
  }
  void OpBreak() {
    PlainOp(Opcode::kBreak);
  }
  void OpSwitch(const Src& src) {
    Flow(Opcode::kSwitch, src, When::kZero);
  }
  void OpCase(const Src& value) {
    Flow(Opcode::kCase, value, When::kZero);
  }
  void OpDefault() {
    PlainOp(Opcode::kDefault);
  }
  void OpEndSwitch() {
    PlainOp(Opcode::kEndSwitch);
  }
  void OpRet() {
    PlainOp(Opcode::kRet);
  }
  void OpRetC(When when, const Src& src) {
    Flow(Opcode::kRetC, src, when);
  }
  void OpDiscard(When when, const Src& src) {
    Flow(Opcode::kDiscard, src, when);
  }
  void OpEmitStream(const Dest& stream) {
    StreamOp(Opcode::kEmitStream, stream);
  }
  void OpCutStream(const Dest& stream) {
    StreamOp(Opcode::kCutStream, stream);
  }

  // Textures and memory. Addresses are read for the given number of components, from x.
  void OpLd(const Dest& dest, const Src& address, uint32_t address_components, const Src& resource,
            TexelOffset offset = {});
  void OpLdMS(const Dest& dest, const Src& address, uint32_t address_components,
              const Src& resource, const Src& sample_index, TexelOffset offset = {});
  void OpSampleL(const Dest& dest, const Src& coordinates, uint32_t coordinate_components,
                 const Src& resource, const Src& sampler, const Src& lod, TexelOffset offset = {});
  void OpSampleD(const Dest& dest, const Src& coordinates, uint32_t coordinate_components,
                 const Src& resource, const Src& sampler, const Src& ddx, const Src& ddy,
                 uint32_t gradient_components, TexelOffset offset = {});
  void OpLOD(const Dest& dest, const Src& coordinates, uint32_t coordinate_components,
             const Src& resource, const Src& sampler);
  void OpLdUAVTyped(const Dest& dest, const Src& address, uint32_t address_components,
                    const Src& uav);
  void OpStoreUAVTyped(const Dest& uav, const Src& address, uint32_t address_components,
                       const Src& value);
  // Loads as many words as the destination has components, the first one from the byte address.
  void OpLdRaw(const Dest& dest, const Src& byte_address, const Src& resource);
  void OpStoreRaw(const Dest& uav, const Src& byte_address, const Src& value);
  // Read, combine and write in one step; the old value is not returned.
  void EmitAtomicOp(Opcode opcode, const Dest& uav, const Src& address, uint32_t address_components,
                    const Src& value);
  void OpAtomicAnd(const Dest& uav, const Src& byte_address, const Src& value) {
    EmitAtomicOp(Opcode::kAtomicAnd, uav, byte_address, 1, value);
  }
  void OpAtomicOr(const Dest& uav, const Src& byte_address, const Src& value) {
    EmitAtomicOp(Opcode::kAtomicOr, uav, byte_address, 1, value);
  }

  // Declarations of resources: the operand is a Src::Range.
  void OpDclConstantBuffer(const Src& range, uint32_t size_in_vectors, uint32_t space = 0,
                           bool dynamically_indexed = false);
  void OpDclSampler(const Src& range, ::dxbc::SamplerMode mode = ::dxbc::SamplerMode::kDefault,
                    uint32_t space = 0);
  void OpDclResource(ResourceDimension dimension, const Src& range, uint32_t return_type_token,
                     uint32_t space = 0, uint32_t sample_count = 0);
  void OpDclResourceRaw(const Src& range, uint32_t space = 0);
  void OpDclUnorderedAccessViewTyped(ResourceDimension dimension, uint32_t flags, const Src& range,
                                     uint32_t return_type_token, uint32_t space = 0);
  void OpDclUnorderedAccessViewRaw(uint32_t flags, const Src& range, uint32_t space = 0);
  void DclImmediateConstantBuffer(std::span<const uint32_t> words);

  // Declarations of inputs and outputs.
  void OpDclInput(const Dest& input);
  void OpDclInputSGV(const Dest& input, SystemValue name);
  void OpDclInputSIV(const Dest& input, SystemValue name);
  void OpDclInputPS(InterpolationMode mode, const Dest& input);
  void OpDclInputPSSGV(const Dest& input, SystemValue name);
  void OpDclInputPSSIV(InterpolationMode mode, const Dest& input, SystemValue name);
  void OpDclOutput(const Dest& output);
  void OpDclOutputSIV(const Dest& output, SystemValue name);

  // Other declarations. Those with a result return where the count is in the code, so that it can
  // be changed later.
  size_t OpDclTemps(uint32_t count);
  void OpDclIndexableTemp(uint32_t index, uint32_t count, uint32_t components);
  void OpDclGlobalFlags(uint32_t flags) {
    Control(Opcode::kDclGlobalFlags, flags);
  }
  void OpDclThreadGroup(uint32_t x, uint32_t y, uint32_t z);
  void OpDclGsInputPrimitive(::dxbc::GsInputPrimitive primitive);
  void OpDclStream(const Dest& stream);
  void OpDclGsOutputTopology(::dxbc::PrimitiveTopology topology);
  size_t OpDclMaxOutputVertexCount(uint32_t count);
  void OpDclInputControlPointCount(uint32_t count);
  void OpDclOutputControlPointCount(uint32_t count);
  void OpDclTessDomain(::dxbc::TessDomain domain);
  void OpDclTessPartitioning(::dxbc::TessPartitioning partitioning);
  void OpDclTessOutputPrimitive(::dxbc::TessOutputPrimitive primitive);
  // Parts of a hull shader, in this order: declarations, control points, then any number of phases
  // that write patch constants, each run as often as it says.
  void OpHsDecls() {
    Control(Opcode::kHsDecls, 0);
  }
  void OpHsControlPointPhase() {
    Control(Opcode::kHsControlPointPhase, 0);
  }
  void OpHsForkPhase() {
    Control(Opcode::kHsForkPhase, 0);
  }

  // Text for readers of the shader; takes part in nothing. An empty text writes nothing.
  void Comment(std::string_view text);

 private:
  struct Read {
    const Src& src;
    uint32_t mask;
    bool is_integer = false;
    bool force_vector = false;
  };

  // The one place that puts an instruction together.
  void Instruction(Opcode opcode, uint32_t control, std::initializer_list<const Dest*> dests,
                   std::initializer_list<Read> sources, TexelOffset offset = {});
  void Declaration(Opcode opcode, uint32_t control, const Dest& dest);
  void DeclarationWithName(Opcode opcode, uint32_t control, const Dest& dest, SystemValue name);
  void ResourceDeclaration(Opcode opcode, uint32_t control, const Src& range,
                           std::initializer_list<uint32_t> words);
  // One token whose control bits hold the argument, already in place.
  void Control(Opcode opcode, uint32_t control);
  size_t Counted(Opcode opcode, uint32_t count);

  void Alu(Opcode opcode, const Dest& dest, const Src& src, Saturate saturate);
  void Alu(Opcode opcode, const Dest& dest, const Src& a, const Src& b, Saturate saturate);
  void Alu(Opcode opcode, const Dest& dest, const Src& a, const Src& b, const Src& c,
           Saturate saturate);
  void DotProduct(Opcode opcode, uint32_t mask, const Dest& dest, const Src& a, const Src& b,
                  Saturate saturate);
  void Flow(Opcode opcode, const Src& src, When when);
  void PlainOp(Opcode opcode);
  void StreamOp(Opcode opcode, const Dest& stream);

  std::vector<uint32_t>* code_;
  Statistics* statistics_;
};

}  // namespace orvane::graphics::dxbc
