/*
 * Appends DXBC shader instructions and declarations as 32-bit words to the vector behind code_ and
 * keeps the counts behind statistics_ in step. Instructions pass through Instruction, which sizes,
 * writes and counts them, and most then go to CountClass for the counter of their kind.
 * Declarations have writers of their own and do not add to instruction_count. The Emit methods
 * leave the count by kind to their caller, except for EmitAtomicOp, which does it itself. Words
 * come out in the order of the calls, so the caller decides where declarations and instructions
 * stand.
 */
#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/words.h>

#include <algorithm>

namespace orvane::graphics::dxbc {

namespace {

constexpr uint32_t SaturateBit(Saturate saturate) {
  return saturate == Saturate::kYes ? ::dxbc::kSaturateBit : 0;
}

constexpr uint32_t WhenBit(When when) {
  return when == When::kNonZero ? ::dxbc::kTestNonZeroBit : 0;
}

// Moves a value to where the control bits of an opcode token begin. It is not masked, so a value
// that is too large would run into the length.
template <typename T>
constexpr uint32_t Field(T value) {
  return static_cast<uint32_t>(value) << ::dxbc::kControlShift;
}

// Adds that many words and returns the first.
uint32_t* Extend(std::vector<uint32_t>& code, size_t length) {
  // The start is kept as an index because resize may move the words. For the same reason the
  // returned pointer holds only until the code grows again.
  const size_t start = code.size();
  code.resize(start + length);
  return code.data() + start;
}

// The length counts 32-bit words and includes this token, so a token that stands alone has length
// 1. The control bits must already be in their place.
uint32_t OpcodeToken(Opcode opcode, uint32_t control, uint32_t length) {
  return static_cast<uint32_t>(opcode) | control | length << ::dxbc::kLengthShift;
}

}  // namespace

// Writes one instruction: the token, the texel offsets if there are any, the destinations and then
// the sources. The whole length is needed first, since it goes into the token and sizes the space.
// So length() of each operand has to agree with what its Write puts out for the same mask and
// force_vector.
void Assembler::Instruction(Opcode opcode, uint32_t control,
                            std::initializer_list<const Dest*> dests,
                            std::initializer_list<Read> sources, TexelOffset offset) {
  // Offsets that are all zero take no word, and the token then goes without its extended bit.
  const bool has_offset = offset.u || offset.v || offset.w;
  uint32_t length = has_offset ? 2 : 1;
  for (const Dest* dest : dests) length += dest->length();
  for (const Read& read : sources) length += read.src.length(read.mask, read.force_vector);

  uint32_t* out = Extend(*code_, length);
  *out++ = OpcodeToken(opcode, control, length) | (has_offset ? ::dxbc::kExtendedBit : 0);
  // Each offset gets four bits in two's complement. The mask turns -1 into 0xF and keeps its upper
  // bits out of the neighbouring fields.
  if (has_offset) {
    *out++ = ::dxbc::kSampleControlsExtension | (offset.u & 0xF) << ::dxbc::kSampleOffsetShift[0] |
             (offset.v & 0xF) << ::dxbc::kSampleOffsetShift[1] |
             (offset.w & 0xF) << ::dxbc::kSampleOffsetShift[2];
  }
  // Each Write returns the place after its last word, where the next operand begins.
  for (const Dest* dest : dests) out = dest->Write(out);
  for (const Read& read : sources) {
    out = read.src.Write(out, read.is_integer, read.mask, read.force_vector);
  }
  ++statistics_->instruction_count;
}

// Adds one to the counter for the kind of instruction that the opcode table names. Callers use it
// after writing, and those that choose a counter themselves must not call it too, or the
// instruction would count twice.
void Assembler::CountClass(Opcode opcode) {
  switch (GetOpcodeInfo(opcode).instruction_class) {
    // These two kinds have no counter of their own.
    case InstructionClass::kNone:
    case InstructionClass::kDeclaration:
      break;
    case InstructionClass::kFloat:
      ++statistics_->float_instruction_count;
      break;
    case InstructionClass::kInt:
      ++statistics_->int_instruction_count;
      break;
    case InstructionClass::kUInt:
      ++statistics_->uint_instruction_count;
      break;
    case InstructionClass::kMov:
      ++statistics_->mov_instruction_count;
      break;
    case InstructionClass::kMovC:
      ++statistics_->movc_instruction_count;
      break;
    case InstructionClass::kConversion:
      ++statistics_->conversion_instruction_count;
      break;
    case InstructionClass::kStaticFlow:
      ++statistics_->static_flow_control_count;
      break;
    case InstructionClass::kDynamicFlow:
      ++statistics_->dynamic_flow_control_count;
      break;
    case InstructionClass::kTextureNormal:
      ++statistics_->texture_normal_instructions;
      break;
    case InstructionClass::kTextureLoad:
      ++statistics_->texture_load_instructions;
      break;
    case InstructionClass::kTextureGradient:
      ++statistics_->texture_gradient_instructions;
      break;
    case InstructionClass::kTextureStore:
      ++statistics_->texture_store_instructions;
      break;
    case InstructionClass::kLod:
      ++statistics_->lod_instruction_count;
      break;
    case InstructionClass::kInterlocked:
      ++statistics_->interlocked_instructions;
      break;
    case InstructionClass::kCut:
      ++statistics_->cut_instruction_count;
      break;
    case InstructionClass::kEmit:
      ++statistics_->emit_instruction_count;
      break;
    // Some declarations do count, but in dcl_count and not as instructions.
    case InstructionClass::kCountedDeclaration:
      ++statistics_->dcl_count;
      break;
  }
}

// Instructions of any shape.

void Assembler::EmitAluOp1Src(Opcode opcode, uint32_t integer_sources, const Dest& dest,
                              const Src& src, Saturate saturate) {
  Instruction(opcode, SaturateBit(saturate), {&dest},
              {{src, dest.effective_mask(), (integer_sources & 1) != 0}});
}

// Bit n of integer_sources says whether source n is an integer: 0b10 makes src0 a float and src1
// an integer. This matters to Src::Write, which is told the type of each operand.
void Assembler::EmitAluOp2Src(Opcode opcode, uint32_t integer_sources, const Dest& dest,
                              const Src& src0, const Src& src1, Saturate saturate) {
  // The sources are read in the components that the destination takes, so all of them share one
  // mask.
  const uint32_t mask = dest.effective_mask();
  Instruction(opcode, SaturateBit(saturate), {&dest},
              {{src0, mask, (integer_sources & 1) != 0}, {src1, mask, (integer_sources & 2) != 0}});
}

void Assembler::EmitAluOp3Src(Opcode opcode, uint32_t integer_sources, const Dest& dest,
                              const Src& src0, const Src& src1, const Src& src2,
                              Saturate saturate) {
  const uint32_t mask = dest.effective_mask();
  Instruction(opcode, SaturateBit(saturate), {&dest},
              {{src0, mask, (integer_sources & 1) != 0},
               {src1, mask, (integer_sources & 2) != 0},
               {src2, mask, (integer_sources & 4) != 0}});
}

void Assembler::EmitAluOp4Src(Opcode opcode, uint32_t integer_sources, const Dest& dest,
                              const Src& src0, const Src& src1, const Src& src2, const Src& src3,
                              Saturate saturate) {
  const uint32_t mask = dest.effective_mask();
  Instruction(opcode, SaturateBit(saturate), {&dest},
              {{src0, mask, (integer_sources & 1) != 0},
               {src1, mask, (integer_sources & 2) != 0},
               {src2, mask, (integer_sources & 4) != 0},
               {src3, mask, (integer_sources & 8) != 0}});
}

// One source feeds two results here, and the saturate bit in the token stands for both.
void Assembler::EmitAluOp2Dst1Src(Opcode opcode, uint32_t integer_sources, const Dest& dest0,
                                  const Dest& dest1, const Src& src, Saturate saturate) {
  // The source has to supply what either result needs: masks 0b0001 and 0b0010 together give
  // 0b0011.
  const uint32_t mask = dest0.effective_mask() | dest1.effective_mask();
  Instruction(opcode, SaturateBit(saturate), {&dest0, &dest1},
              {{src, mask, (integer_sources & 1) != 0}});
}

void Assembler::EmitAluOp2Dst2Src(Opcode opcode, uint32_t integer_sources, const Dest& dest0,
                                  const Dest& dest1, const Src& src0, const Src& src1,
                                  Saturate saturate) {
  // Joined as for one source, and both sources are read with the same mask.
  const uint32_t mask = dest0.effective_mask() | dest1.effective_mask();
  Instruction(opcode, SaturateBit(saturate), {&dest0, &dest1},
              {{src0, mask, (integer_sources & 1) != 0}, {src1, mask, (integer_sources & 2) != 0}});
}

// Writes a branch or another instruction that tests a value. There is no destination to take a
// mask from, so the mask is 0, and the value is passed on as an integer because the test is on its
// bits.
void Assembler::EmitFlowOp(Opcode opcode, const Src& src, When when) {
  Instruction(opcode, WhenBit(when), {}, {{src, 0, true}});
}

void Assembler::EmitPlainOp(Opcode opcode) {
  Instruction(opcode, 0, {}, {});
}

// Counted instructions.

void Assembler::Alu(Opcode opcode, const Dest& dest, const Src& src, Saturate saturate) {
  // The opcode table says which sources are integers, so callers of Alu need not. The overloads
  // differ only in the number of sources.
  EmitAluOp1Src(opcode, GetOpcodeInfo(opcode).integer_sources, dest, src, saturate);
  CountClass(opcode);
}

void Assembler::Alu(Opcode opcode, const Dest& dest, const Src& a, const Src& b,
                    Saturate saturate) {
  EmitAluOp2Src(opcode, GetOpcodeInfo(opcode).integer_sources, dest, a, b, saturate);
  CountClass(opcode);
}

void Assembler::Alu(Opcode opcode, const Dest& dest, const Src& a, const Src& b, const Src& c,
                    Saturate saturate) {
  EmitAluOp3Src(opcode, GetOpcodeInfo(opcode).integer_sources, dest, a, b, c, saturate);
  CountClass(opcode);
}

// The caller gives the mask, because a dot product reads more components than it writes. With
// three components it reads 0b0111 even if the result goes to x alone.
void Assembler::DotProduct(Opcode opcode, uint32_t mask, const Dest& dest, const Src& a,
                           const Src& b, Saturate saturate) {
  Instruction(opcode, SaturateBit(saturate), {&dest}, {{a, mask}, {b, mask}});
  CountClass(opcode);
}

void Assembler::Flow(Opcode opcode, const Src& src, When when) {
  EmitFlowOp(opcode, src, when);
  CountClass(opcode);
}

void Assembler::PlainOp(Opcode opcode) {
  EmitPlainOp(opcode);
  CountClass(opcode);
}

// The stream is passed as a destination, though no value is written to it, because that is how the
// operand is encoded.
void Assembler::StreamOp(Opcode opcode, const Dest& stream) {
  Instruction(opcode, 0, {&stream}, {});
  CountClass(opcode);
}

// Counts the move itself and does not use CountClass, since the opcode alone does not tell which
// counter is right.
void Assembler::OpMov(const Dest& dest, const Src& src, Saturate saturate) {
  EmitAluOp1Src(Opcode::kMov, 0, dest, src, saturate);
  // A move from or to an indexable array counts as an array instruction and not as a plain move as
  // well.
  if (dest.type == OperandType::kIndexableTemp || src.type == OperandType::kIndexableTemp) {
    ++statistics_->array_instruction_count;
  } else {
    ++statistics_->mov_instruction_count;
  }
}

// Inserts the low width bits of inserted into base at offset. The operands are encoded in this
// order, and 0b1111 marks all four as integers.
void Assembler::OpBfi(const Dest& dest, const Src& width, const Src& offset, const Src& inserted,
                      const Src& base) {
  EmitAluOp4Src(Opcode::kBfi, 0b1111, dest, width, offset, inserted, base);
  CountClass(Opcode::kBfi);
}

// The sine is the first destination and the cosine the second. Swapping them would still encode,
// but give the wrong results.
void Assembler::OpSinCos(const Dest& sine, const Dest& cosine, const Src& src) {
  EmitAluOp2Dst1Src(Opcode::kSinCos, 0, sine, cosine, src);
  CountClass(Opcode::kSinCos);
}

// The quotient comes first in the encoding, and both sources are integers.
void Assembler::OpUDiv(const Dest& quotient, const Dest& remainder, const Src& a, const Src& b) {
  EmitAluOp2Dst2Src(Opcode::kUDiv, 0b11, quotient, remainder, a, b);
  CountClass(Opcode::kUDiv);
}

// The high half of the product comes before the low half, unlike what one might expect from the
// names in a call.
void Assembler::OpUMul(const Dest& high, const Dest& low, const Src& a, const Src& b) {
  EmitAluOp2Dst2Src(Opcode::kUMul, 0b11, high, low, a, b);
  CountClass(Opcode::kUMul);
}

// Textures and memory. Resources keep the swizzle that the caller gave them.

void Assembler::OpLd(const Dest& dest, const Src& address, uint32_t address_components,
                     const Src& resource, TexelOffset offset) {
  // The address is an integer and is always written as a vector, even if only one component is
  // used. Its mask comes from the address and not from dest, which may take fewer or more
  // components.
  Instruction(Opcode::kLd, 0, {&dest},
              {{address, LowComponents(address_components), true, true}, {resource, 0b1111}},
              offset);
  CountClass(Opcode::kLd);
}

// Works like OpLd with one more operand at the end, the sample index, which is a single integer
// component.
void Assembler::OpLdMS(const Dest& dest, const Src& address, uint32_t address_components,
                       const Src& resource, const Src& sample_index, TexelOffset offset) {
  Instruction(Opcode::kLdMs, 0, {&dest},
              {{address, LowComponents(address_components), true, true},
               {resource, 0b1111},
               {sample_index, 0b0001, true}},
              offset);
  CountClass(Opcode::kLdMs);
}

// Coordinates are floats here, in contrast to the integer address of OpLd. The level of detail
// comes last and is read from one component.
void Assembler::OpSampleL(const Dest& dest, const Src& coordinates, uint32_t coordinate_components,
                          const Src& resource, const Src& sampler, const Src& lod,
                          TexelOffset offset) {
  Instruction(Opcode::kSampleL, 0, {&dest},
              {{coordinates, LowComponents(coordinate_components), false, true},
               {resource, 0b1111},
               {sampler, 0b1111},
               {lod, 0b0001}},
              offset);
  CountClass(Opcode::kSampleL);
}

void Assembler::OpSampleD(const Dest& dest, const Src& coordinates, uint32_t coordinate_components,
                          const Src& resource, const Src& sampler, const Src& ddx, const Src& ddy,
                          uint32_t gradient_components, TexelOffset offset) {
  // Gradients may have fewer components than the coordinates: a 2D array takes three coordinates,
  // but its slice has no gradient, which leaves two.
  const uint32_t gradient_mask = LowComponents(gradient_components);
  Instruction(Opcode::kSampleD, 0, {&dest},
              {{coordinates, LowComponents(coordinate_components), false, true},
               {resource, 0b1111},
               {sampler, 0b1111},
               {ddx, gradient_mask, false, true},
               {ddy, gradient_mask, false, true}},
              offset);
  CountClass(Opcode::kSampleD);
}

// Takes no texel offset, so the instruction has no extension word.
void Assembler::OpLOD(const Dest& dest, const Src& coordinates, uint32_t coordinate_components,
                      const Src& resource, const Src& sampler) {
  Instruction(Opcode::kLod, 0, {&dest},
              {{coordinates, LowComponents(coordinate_components), false, true},
               {resource, 0b1111},
               {sampler, 0b1111}});
  CountClass(Opcode::kLod);
}

void Assembler::OpLdUAVTyped(const Dest& dest, const Src& address, uint32_t address_components,
                             const Src& uav) {
  // The view is read with the write mask of dest and not with 0b1111 as in OpLd, so only the
  // components that are stored are selected.
  Instruction(Opcode::kLdUavTyped, 0, {&dest},
              {{address, LowComponents(address_components), true, true},
               {uav, dest.write_mask, true, true}});
  CountClass(Opcode::kLdUavTyped);
}

// The view is the destination here, so its write mask decides which components of the value are
// read.
void Assembler::OpStoreUAVTyped(const Dest& uav, const Src& address, uint32_t address_components,
                                const Src& value) {
  Instruction(Opcode::kStoreUavTyped, 0, {&uav},
              {{address, LowComponents(address_components), true, true}, {value, uav.write_mask}});
  CountClass(Opcode::kStoreUavTyped);
}

void Assembler::OpLdRaw(const Dest& dest, const Src& byte_address, const Src& resource) {
  // What counts is how many components are written, not which ones: the mask 0b1010 has two bits
  // set, so two words are read and the resource gets the mask for two low components.
  const uint32_t words = static_cast<uint32_t>(std::popcount(dest.write_mask));
  Instruction(Opcode::kLdRaw, 0, {&dest},
              {{byte_address, 0b0001, true}, {resource, LowComponents(words), true, true}});
  CountClass(Opcode::kLdRaw);
}

// The byte address is one integer component. The value is passed as an integer, so its bits are
// stored as they are.
void Assembler::OpStoreRaw(const Dest& uav, const Src& byte_address, const Src& value) {
  Instruction(Opcode::kStoreRaw, 0, {&uav},
              {{byte_address, 0b0001, true}, {value, uav.write_mask, true}});
  CountClass(Opcode::kStoreRaw);
}

// The address is not forced into a vector as it is for typed loads and stores, and the operand
// value is a single integer component.
void Assembler::EmitAtomicOp(Opcode opcode, const Dest& uav, const Src& address,
                             uint32_t address_components, const Src& value) {
  Instruction(opcode, 0, {&uav},
              {{address, LowComponents(address_components), true}, {value, 0b0001, true}});
  // Added here without asking the opcode table, so a caller must not use CountClass as well.
  ++statistics_->interlocked_instructions;
}

// Declarations.

void Assembler::Declaration(Opcode opcode, uint32_t control, const Dest& dest) {
  // Does not go through Instruction, so instruction_count stays as it is. The length of the
  // operand must also hold for its declaration form, which the second argument of Write asks for.
  uint32_t* out = Extend(*code_, 1 + dest.length());
  *out++ = OpcodeToken(opcode, control, 1 + dest.length());
  dest.Write(out, true);
  CountClass(opcode);
}

// Like Declaration, with one more word for the system value. Write returns the place after the
// operand, which is just where that word goes, hence 2 + length.
void Assembler::DeclarationWithName(Opcode opcode, uint32_t control, const Dest& dest,
                                    SystemValue name) {
  uint32_t* out = Extend(*code_, 2 + dest.length());
  *out++ = OpcodeToken(opcode, control, 2 + dest.length());
  *dest.Write(out, true) = static_cast<uint32_t>(name);
  CountClass(opcode);
}

// Writes the token, the range of registers and then the given words in their order. It leaves the
// statistics alone, unlike Declaration.
void Assembler::ResourceDeclaration(Opcode opcode, uint32_t control, const Src& range,
                                    std::initializer_list<uint32_t> words) {
  const uint32_t length = 1 + range.length(0b1111) + static_cast<uint32_t>(words.size());
  uint32_t* out = Extend(*code_, length);
  *out++ = OpcodeToken(opcode, control, length);
  // Write returns the place after the range, so the words follow it directly. Its last argument
  // asks for the declaration form.
  std::ranges::copy(words, range.Write(out, false, 0b1111, false, true));
}

// For declarations whose whole value fits into the control bits, so that the token is all there
// is.
void Assembler::Control(Opcode opcode, uint32_t control) {
  code_->push_back(OpcodeToken(opcode, control, 1));
}

// Returns the index of the count, so that a caller can fill it in once the number is known. An
// index stays right when the vector moves its words, which a pointer would not.
size_t Assembler::Counted(Opcode opcode, uint32_t count) {
  code_->push_back(OpcodeToken(opcode, 0, 2));
  code_->push_back(count);
  return code_->size() - 1;
}

// The size is in vectors of four components and comes before the register space.
void Assembler::OpDclConstantBuffer(const Src& range, uint32_t size_in_vectors, uint32_t space,
                                    bool dynamically_indexed) {
  ResourceDeclaration(Opcode::kDclConstantBuffer,
                      dynamically_indexed ? ::dxbc::kConstantBufferDynamicIndexed : 0, range,
                      {size_in_vectors, space});
}

void Assembler::OpDclSampler(const Src& range, ::dxbc::SamplerMode mode, uint32_t space) {
  ResourceDeclaration(Opcode::kDclSampler, Field(mode), range, {space});
}

void Assembler::OpDclResource(ResourceDimension dimension, const Src& range,
                              uint32_t return_type_token, uint32_t space, uint32_t sample_count) {
  // The sample count begins five bits above the dimension, so the dimension has to stay below 32.
  ResourceDeclaration(Opcode::kDclResource,
                      Field(dimension) | sample_count << (::dxbc::kControlShift + 5), range,
                      {return_type_token, space});
}

void Assembler::OpDclResourceRaw(const Src& range, uint32_t space) {
  ResourceDeclaration(Opcode::kDclResourceRaw, 0, range, {space});
}

void Assembler::OpDclUnorderedAccessViewTyped(ResourceDimension dimension, uint32_t flags,
                                              const Src& range, uint32_t return_type_token,
                                              uint32_t space) {
  // The flags are joined as they are, so they must already be in place, while the dimension is
  // still shifted here.
  ResourceDeclaration(Opcode::kDclUavTyped, Field(dimension) | flags, range,
                      {return_type_token, space});
}

void Assembler::OpDclUnorderedAccessViewRaw(uint32_t flags, const Src& range, uint32_t space) {
  ResourceDeclaration(Opcode::kDclUavRaw, flags, range, {space});
}

// Custom data keeps its length in the word after the token, and the length bits of the token stay
// 0.
void Assembler::DclImmediateConstantBuffer(std::span<const uint32_t> words) {
  code_->push_back(static_cast<uint32_t>(Opcode::kCustomData) |
                   Field(::dxbc::CustomDataClass::kImmediateConstantBuffer));
  // The length includes the two words in front: 16 words of constants give 18.
  code_->push_back(static_cast<uint32_t>(words.size()) + 2);
  code_->insert(code_->end(), words.begin(), words.end());
}

void Assembler::OpDclInput(const Dest& input) {
  Declaration(Opcode::kDclInput, 0, input);
}

void Assembler::OpDclInputSGV(const Dest& input, SystemValue name) {
  DeclarationWithName(Opcode::kDclInputSgv, 0, input, name);
}

void Assembler::OpDclInputSIV(const Dest& input, SystemValue name) {
  DeclarationWithName(Opcode::kDclInputSiv, 0, input, name);
}

void Assembler::OpDclInputPS(InterpolationMode mode, const Dest& input) {
  Declaration(Opcode::kDclInputPs, Field(mode), input);
}

// Takes no interpolation mode and leaves the control bits 0, unlike OpDclInputPSSIV.
void Assembler::OpDclInputPSSGV(const Dest& input, SystemValue name) {
  DeclarationWithName(Opcode::kDclInputPsSgv, 0, input, name);
}

void Assembler::OpDclInputPSSIV(InterpolationMode mode, const Dest& input, SystemValue name) {
  DeclarationWithName(Opcode::kDclInputPsSiv, Field(mode), input, name);
}

void Assembler::OpDclOutput(const Dest& output) {
  Declaration(Opcode::kDclOutput, 0, output);
}

void Assembler::OpDclOutputSIV(const Dest& output, SystemValue name) {
  DeclarationWithName(Opcode::kDclOutputSiv, 0, output, name);
}

size_t Assembler::OpDclTemps(uint32_t count) {
  // Set from the count given now. A caller that later changes the word at the returned index has
  // to change this as well.
  statistics_->temp_register_count = count;
  return Counted(Opcode::kDclTemps, count);
}

void Assembler::OpDclIndexableTemp(uint32_t index, uint32_t count, uint32_t components) {
  code_->insert(code_->end(),
                {OpcodeToken(Opcode::kDclIndexableTemp, 0, 4), index, count, components});
  // Adds up the registers of all arrays, not the arrays: two of them with 4 and 8 registers give
  // 12.
  statistics_->temp_array_count += count;
}

void Assembler::OpDclThreadGroup(uint32_t x, uint32_t y, uint32_t z) {
  code_->insert(code_->end(), {OpcodeToken(Opcode::kDclThreadGroup, 0, 4), x, y, z});
}

void Assembler::OpDclGsInputPrimitive(::dxbc::GsInputPrimitive primitive) {
  // The same value goes into the statistics and into the token, so the two cannot disagree.
  statistics_->input_primitive = static_cast<uint32_t>(primitive);
  Control(Opcode::kDclGsInputPrimitive, Field(primitive));
}

void Assembler::OpDclStream(const Dest& stream) {
  Declaration(Opcode::kDclStream, 0, stream);
}

void Assembler::OpDclGsOutputTopology(::dxbc::PrimitiveTopology topology) {
  statistics_->gs_output_topology = static_cast<uint32_t>(topology);
  Control(Opcode::kDclGsOutputPrimitiveTopology, Field(topology));
}

// As with OpDclTemps, the returned index leads to the count in the code, and the statistic keeps
// the number given here.
size_t Assembler::OpDclMaxOutputVertexCount(uint32_t count) {
  statistics_->gs_max_output_vertex_count = count;
  return Counted(Opcode::kDclMaxOutputVertexCount, count);
}

void Assembler::OpDclInputControlPointCount(uint32_t count) {
  // Only the input count goes into the statistics. The output count below is written to the code
  // alone.
  statistics_->control_point_count = count;
  Control(Opcode::kDclInputControlPointCount, Field(count));
}

void Assembler::OpDclOutputControlPointCount(uint32_t count) {
  Control(Opcode::kDclOutputControlPointCount, Field(count));
}

void Assembler::OpDclTessDomain(::dxbc::TessDomain domain) {
  statistics_->tessellator_domain = static_cast<uint32_t>(domain);
  Control(Opcode::kDclTessDomain, Field(domain));
}

void Assembler::OpDclTessPartitioning(::dxbc::TessPartitioning partitioning) {
  statistics_->hs_partitioning = static_cast<uint32_t>(partitioning);
  Control(Opcode::kDclTessPartitioning, Field(partitioning));
}

void Assembler::OpDclTessOutputPrimitive(::dxbc::TessOutputPrimitive primitive) {
  statistics_->hs_output_primitive = static_cast<uint32_t>(primitive);
  Control(Opcode::kDclTessOutputPrimitive, Field(primitive));
}

// Stores text in the code as custom data, in the same form as the immediate constant buffer. An
// empty text adds nothing at all.
void Assembler::Comment(std::string_view text) {
  if (text.empty()) return;
  code_->push_back(static_cast<uint32_t>(Opcode::kCustomData) |
                   Field(::dxbc::CustomDataClass::kComment));
  // Has to match what AppendText adds, padding included, plus the two words in front. Otherwise a
  // reader would look for the next token in the wrong place.
  code_->push_back(PaddedTextWords(text) + 2);
  AppendText(*code_, text);
}

}  // namespace orvane::graphics::dxbc
