/*
 * Builds instruction words field by field, hands them to the microcode parsers and compares the
 * filled records with values worked out by hand, from control flow through fetches to arithmetic.
 * Word does the packing, and a parser's record is the place where its results are read. Several
 * tests parse into one record more than once, so they also check that fields of the previous
 * instruction are overwritten. Many inputs set bits that the decoded form has to ignore, and a
 * zero or false expected there is a rule of the decoding.
 */
#include <orvane/graphics/registers/microcode.h>

#include <gtest/gtest.h>

namespace orvane::graphics {
namespace {

using Components = std::array<uint32_t, 4>;

// Fields of one word, as {first bit, value}.
constexpr uint32_t Word(std::initializer_list<std::pair<uint32_t, uint32_t>> fields) {
  // Values are or-ed in unmasked, so one wider than its field spills into the fields above. A
  // negative value has to be given in the width of its field, as 0x3D for -3 in six bits.
  uint32_t word = 0;
  for (const auto& [first_bit, value] : fields) word |= value << first_bit;
  return word;
}

// Three words hold two 48-bit instructions. The first is word 0 with the low half of word 1. The
// second starts with the high half of word 1, 0xCCBB, goes on with 0xEEDD from word 2 and has
// 0x1F00 left for b. The opcode is the top four bits of b, 0xA in the first.
TEST(Microcode, ControlFlowPairs) {
  const MicrocodeSlot slot = {0x44332211, 0xCCBBA655, 0x1F00EEDD};
  EXPECT_EQ(GetCfInstruction(slot, 0).a, 0x44332211u);
  EXPECT_EQ(GetCfInstruction(slot, 0).b, 0xA655u);
  EXPECT_EQ(GetCfInstruction(slot, 0).opcode(), CfOpcode::kReturn);
  EXPECT_EQ(GetCfInstruction(slot, 1).a, 0xEEDDCCBBu);
  EXPECT_EQ(GetCfInstruction(slot, 1).b, 0x1F00u);
}

// The same bits are decoded under eight opcodes. Bool constant and condition are filled in
// throughout, yet an unconditional exec reports 0 and false, and a predicated one keeps the
// condition alone.
TEST(Microcode, Exec) {
  const uint32_t a = Word({{0, 5}, {12, 3}, {15, 1}, {16, 0b100110}});
  const struct {
    int line;
    CfOpcode opcode;
    const char* name;
    ExecKind kind;
    uint32_t bool_constant;
    // 0x83 placed at bit 2 sets bit 9. kExec and kPredExec read that as a clean predicate,
    // kCondExec spends it on the index and is not clean, and kCondExecClean has the same index but
    // is clean by its opcode.
    bool condition, is_end, is_clean;
  } kCases[] = {
      {__LINE__, CfOpcode::kExec, "exec", ExecKind::kUnconditional, 0, false, false, true},
      {__LINE__, CfOpcode::kExecEnd, "exece", ExecKind::kUnconditional, 0, false, true, true},
      {__LINE__, CfOpcode::kCondExec, "cexec", ExecKind::kConditional, 0x83, true, false, false},
      {__LINE__, CfOpcode::kCondExecEnd, "cexece", ExecKind::kConditional, 0x83, true, true, false},
      {__LINE__, CfOpcode::kPredExec, "exec", ExecKind::kPredicated, 0, true, false, true},
      {__LINE__, CfOpcode::kPredExecEnd, "exece", ExecKind::kPredicated, 0, true, true, true},
      {__LINE__, CfOpcode::kCondExecClean, "cexec", ExecKind::kConditional, 0x83, true, false,
       true},
      {__LINE__, CfOpcode::kCondExecCleanEnd, "cexece", ExecKind::kConditional, 0x83, true, true,
       true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // Bit 9 is the last one of the bool constant's index, or says that the predicate is clean.
    const CfInstruction instruction = {
        a, Word({{2, 0x83}, {10, 1}, {12, static_cast<uint32_t>(test.opcode)}})};
    ASSERT_TRUE(instruction.is_exec());
    ExecRecord record;
    ParseAnyExecInstruction(instruction, 7, record);
    EXPECT_EQ(record.dword_index, 7u);
    EXPECT_EQ(record.instruction_address, 5u);
    EXPECT_EQ(record.instruction_count, 3u);
    EXPECT_EQ(record.sequence, 0b100110u);
    EXPECT_TRUE(record.is_yield);
    EXPECT_STREQ(record.opcode_name, test.name);
    EXPECT_EQ(record.kind, test.kind);
    EXPECT_EQ(record.bool_constant_index, test.bool_constant);
    EXPECT_EQ(record.condition, test.condition);
    EXPECT_EQ(record.is_end, test.is_end);
    EXPECT_EQ(record.is_predicate_clean, test.is_clean);
  }
}

// Bit 13 of the first word makes a jump unconditional and outranks bit 14, which makes it
// predicated. With neither, the bool constant decides.
TEST(Microcode, Branches) {
  JumpRecord jump;
  ParseJumpInstruction({Word({{0, 9}, {13, 1}, {14, 1}}), Word({{2, 5}, {10, 1}})}, 1, jump);
  EXPECT_EQ(jump.kind, ExecKind::kUnconditional);
  EXPECT_EQ(jump.target_address, 9u);
  EXPECT_EQ(jump.bool_constant_index, 0u);
  EXPECT_FALSE(jump.condition);
  ParseJumpInstruction({Word({{0, 9}, {14, 1}}), Word({{2, 5}, {10, 1}})}, 1, jump);
  EXPECT_EQ(jump.kind, ExecKind::kPredicated);
  EXPECT_TRUE(jump.condition);
  ParseJumpInstruction({9, Word({{2, 5}, {10, 1}})}, 1, jump);
  EXPECT_EQ(jump.kind, ExecKind::kConditional);
  EXPECT_EQ(jump.bool_constant_index, 5u);

  LoopEndRecord end;
  // 17 sets the lowest and highest of the five bits below the break flag at 21; an index read one
  // bit too wide would be 17 + 32 = 49.
  ParseLoopEndInstruction({Word({{0, 3}, {16, 17}, {21, 1}}), Word({{10, 1}})}, 4, end);
  EXPECT_EQ(end.loop_body_address, 3u);
  EXPECT_EQ(end.loop_constant_index, 17u);
  EXPECT_TRUE(end.is_predicated_break && end.predicate_condition);
}

TEST(Microcode, VertexFetch) {
  const MicrocodeSlot full = {
      Word({{5, 3}, {12, 4}, {20, 31}, {25, 1}, {30, 2}}),
      Word({{0, 0b111'101'110'001}, {12, 1}, {15, 1}, {16, 38}, {24, 0x3D}}),
      Word({{0, 12}, {8, 0x7FFFFD}})};
  VertexFetchRecord record;
  EXPECT_TRUE(ParseVertexFetchInstruction(full, {}, record));
  EXPECT_EQ(record.operands[0].index, 3u);
  EXPECT_EQ(record.operands[0].components[0], 2u);
  // The constant's index is split over two fields: 31 * 3 + 1.
  EXPECT_EQ(record.operands[1].index, 94u);
  EXPECT_EQ(record.stride, 12u);
  EXPECT_EQ(record.offset, -3);
  EXPECT_EQ(record.exp_adjust, -3);
  EXPECT_EQ(record.format, 38u);
  EXPECT_TRUE(record.is_signed && record.is_index_rounded);
  // Three bits pick each component, lowest first: 001 is y, 110 is 0, 101 is 1, and 111 keeps the
  // old value, which clears bit 3 of the mask.
  EXPECT_EQ(record.result.write_mask, 0b0111u);
  EXPECT_EQ(record.result.components, (std::array{ComponentSelect::kY, ComponentSelect::k0,
                                                  ComponentSelect::k1, ComponentSelect::k0}));

  // A mini fetch keeps the last full one's address, and its own destination, format and offset.
  const MicrocodeSlot mini = {Word({{5, 60}, {12, 7}, {20, 1}}), Word({{16, 6}, {30, 1}}),
                              Word({{0, 99}, {8, 5}})};
  // Source 60, constant 1 and stride 99 in the mini fetch's own words must not reach the record.
  EXPECT_FALSE(ParseVertexFetchInstruction(mini, full, record));
  EXPECT_EQ(record.operands[0].index, 3u);
  EXPECT_EQ(record.operands[1].index, 94u);
  EXPECT_EQ(record.stride, 12u);
  EXPECT_TRUE(record.is_index_rounded);
  EXPECT_EQ(record.result.index, 7u);
  EXPECT_EQ(record.format, 6u);
  EXPECT_EQ(record.offset, 5);

  // An empty full fetch gives an address of zeros. The record still held 3 and 12, so this shows
  // that they are rewritten, not left alone.
  EXPECT_FALSE(ParseVertexFetchInstruction(mini, {}, record));
  EXPECT_EQ(record.operands[0].index, 0u);
  EXPECT_EQ(record.stride, 0u);
  EXPECT_FALSE(record.is_index_rounded);
}

TEST(Microcode, TextureFetch) {
  TextureFetchRecord record;
  // The LOD bias counts sixteenths in seven bits: 0x7C - 0x80 = -4, or -0.25. Offsets count halves
  // in five bits: 0x1F - 0x20 = -1 for X, or -0.5, and 3 for Y, or 1.5.
  ParseTextureFetchInstruction(
      {Word({{0, 1}, {5, 2}, {12, 3}, {20, 7}, {26, 0b10'01}}), Word({{12, 1}, {18, 7}, {28, 1}}),
       Word({{2, 0x7C}, {14, 1}, {16, 0x1F}, {21, 3}})},
      record);
  EXPECT_STREQ(record.opcode_name, "tfetch2D");
  EXPECT_EQ(record.operands[0].component_count, 2u);
  EXPECT_EQ(record.operands[0].components[0], 1u);
  EXPECT_EQ(record.operands[0].components[1], 2u);
  EXPECT_EQ(record.operands[1].index, 7u);
  EXPECT_EQ(record.lod_bias, -0.25f);
  EXPECT_EQ(record.offset_x, -0.5f);
  EXPECT_EQ(record.offset_y, 1.5f);
  EXPECT_FALSE(record.fetch_valid_only);
  EXPECT_EQ(record.mag_filter, TextureFilter::kLinear);
  EXPECT_EQ(record.min_filter, TextureFilter::kPoint);

  // An opcode without a meaning leaves the record as it was.
  TextureFetchRecord unknown;
  ParseTextureFetchInstruction({7, 0, 0}, unknown);
  EXPECT_EQ(unknown.opcode_name, nullptr);
  EXPECT_EQ(unknown.operand_count, 0u);
  EXPECT_EQ(unknown.result.target, ResultTarget::kNone);
  EXPECT_EQ(unknown.GetUsedResultComponents(), 0u);

  record.opcode = FetchOpcode::kGetWeights;
  // The write mask asks for all four components, so what is missing below was dropped for the
  // opcode: z in both cases, and w once the mip filter is the base map.
  record.result = {ResultTarget::kRegister, 0, AddressingMode::kStatic, false, 0b1111};
  record.mip_filter = TextureFilter::kUseFetchConst;
  EXPECT_EQ(record.GetUsedResultComponents(), 0b1011u);
  record.mip_filter = TextureFilter::kBaseMap;
  EXPECT_EQ(record.GetUsedResultComponents(), 0b0011u);
}

TEST(Microcode, AluOperands) {
  // Swizzles count from the position itself.
  const MicrocodeSlot registers = {0, Word({{16, 0b11'11'11'11}, {26, 1}, {0, 0b01'00'00'10}}),
                                   Word({{16, 0x45}, {0, 0x83}, {29, 0b111}})};
  OperandRecord operand;
  // Component i is (field + i) & 3, so a field of 3 in every place gives 3, 0, 1, 2. In 0x45 the
  // register is 5, and 0x40 makes it relative.
  ParseAluOperand(registers, 1, 4, operand);
  EXPECT_EQ(operand.index, 5u);
  EXPECT_EQ(operand.addressing, AddressingMode::kLoopIndex);
  EXPECT_TRUE(operand.is_negated);
  EXPECT_EQ(operand.components, (Components{3, 0, 1, 2}));
  // Two components come from the fourth slot, (1 + 3) & 3 = 0, and then the first, (2 + 0) & 3 =
  // 2.
  ParseAluOperand(registers, 3, 2, operand);
  EXPECT_EQ(operand.index, 3u);
  EXPECT_TRUE(operand.is_absolute_value);
  EXPECT_EQ(operand.components[0], 0u);  // The fourth slot.
  EXPECT_EQ(operand.components[1], 2u);  // The first one.

  // Which constants are relative: the first one by bit 31, the second by bit 30.
  const struct {
    int line;
    uint32_t register_flags;  // Sources 3, 2, 1.
    uint32_t relative_flags;  // Bits 30, 31.
    // The order counts constants, not sources. With 0b100 source 1 is a register, so bit 31
    // applies to source 2. Among three constants the third shares bit 30 with the second.
    std::array<bool, 3> is_relative;
  } kCases[] = {
      {__LINE__, 0b000, 0b10, {true, false, false}}, {__LINE__, 0b000, 0b01, {false, true, true}},
      {__LINE__, 0b100, 0b10, {false, true, false}}, {__LINE__, 0b110, 0b10, {false, false, true}},
      {__LINE__, 0b100, 0b01, {false, false, true}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const MicrocodeSlot words = {0, Word({{29, 1}, {30, test.relative_flags}}),
                                 Word({{29, test.register_flags}})};
    for (uint32_t source = 1; source <= 3; ++source) {
      ParseAluOperand(words, source, 4, operand);
      EXPECT_EQ(operand.addressing, test.is_relative[source - 1] ? AddressingMode::kAddressRegister
                                                                 : AddressingMode::kStatic)
          << source;
    }
  }
}

// The vector mask is 0b0011 and the scalar mask 0b0110. x is in the first alone and takes the
// vector result, y is in both and becomes constant 1, z is left to the scalar half, and w is in
// neither and becomes constant 0. The vector half writes the constants, hence 0b1011 against
// 0b0100.
TEST(Microcode, Exports) {
  const uint32_t masks = Word({{14, 1}, {15, 1}, {16, 0b0011}, {20, 0b0110}});
  AluRecord record;
  ParseAluInstruction({masks | 62, 0, 0}, ShaderType::kVertex, record);
  const ResultRecord& vector = record.vector_and_constant_result;
  EXPECT_EQ(vector.target, ResultTarget::kPosition);
  EXPECT_EQ(record.scalar_result.target, ResultTarget::kPosition);
  EXPECT_EQ(vector.write_mask, 0b1011u);
  EXPECT_EQ(vector.components[0], ComponentSelect::kX);
  EXPECT_EQ(vector.components[1], ComponentSelect::k1);
  EXPECT_EQ(vector.components[3], ComponentSelect::k0);
  EXPECT_EQ(record.scalar_result.write_mask, 0b0100u);

  ParseAluInstruction({masks | 62, 0, 0}, ShaderType::kPixel, record);
  EXPECT_EQ(vector.target, ResultTarget::kNone);
  ParseAluInstruction({masks | 35, 0, 0}, ShaderType::kPixel, record);
  EXPECT_EQ(vector.target, ResultTarget::kExportData);
  // Export data starts right after the export address, which is 32: 35 - 33 = 2.
  EXPECT_EQ(vector.index, 2u);
}

TEST(Microcode, AluOpcodes) {
  AluRecord record;
  // mulsc: the register's number is scattered over the instruction.
  ParseAluInstruction({Word({{26, 43}}), Word({{0, 0b01'1011'10}}), Word({{0, 200}, {29, 1}})},
                      ShaderType::kVertex, record);
  EXPECT_STREQ(record.scalar_opcode_name, "mulsc");
  ASSERT_EQ(record.scalar_operand_count, 2u);
  EXPECT_EQ(record.scalar_operands[0].source, OperandSource::kFloatConstant);
  EXPECT_EQ(record.scalar_operands[0].index, 200u);
  EXPECT_EQ(record.scalar_operands[0].components[0], 0u);
  EXPECT_EQ(record.scalar_operands[1].source, OperandSource::kRegister);
  // The swizzle field gives the upper bits, 1011. The two ones below them are bit 29 of the third
  // word and the low bit of opcode 43, which makes register 47.
  EXPECT_EQ(record.scalar_operands[1].index, 0b1011'1'1u);
  EXPECT_EQ(record.scalar_operands[1].components[0], 2u);

  // An instruction that does nothing: max r0, r0, r0 into no component, and retain_prev.
  const MicrocodeSlot nop = {Word({{26, 50}}), 0, Word({{24, 2}, {29, 0b111}})};
  ParseAluInstruction(nop, ShaderType::kVertex, record);
  EXPECT_TRUE(record.IsVectorOpNop() && record.IsScalarOpNop() && record.IsNop());
  // With r1 as source 1 this is no longer the exact idle form, though it still writes nothing.
  // That is where IsVectorOpNop and IsNop differ.
  ParseAluInstruction({nop[0], nop[1], nop[2] | 1 << 16}, ShaderType::kVertex, record);
  EXPECT_FALSE(record.IsVectorOpNop());
  EXPECT_TRUE(record.IsNop());
  // maxa changes the address register even when it writes nothing.
  ParseAluInstruction({nop[0], nop[1], Word({{24, 29}, {29, 0b111}})}, ShaderType::kVertex, record);
  EXPECT_FALSE(record.IsNop());
}

TEST(Microcode, MemExportStreamConstant) {
  // mad eA, r1, r2, c9
  const MicrocodeSlot words = {Word({{0, 32}, {15, 1}, {16, 0b1111}, {26, 50}}), 0,
                               Word({{0, 9}, {8, 2}, {16, 1}, {24, 11}, {30, 0b11}})};
  // The stream constant is the third source of a mad into eA. Bits 30 and 31 make the first two
  // sources registers; bit 29 stays clear, so 9 names a constant.
  AluRecord record;
  ParseAluInstruction(words, ShaderType::kVertex, record);
  EXPECT_EQ(record.GetMemExportStreamConstant(), 9u);
  // A swizzled constant describes no stream.
  ParseAluInstruction({words[0], 1, words[2]}, ShaderType::kVertex, record);
  EXPECT_EQ(record.GetMemExportStreamConstant(), kNoMemExportStreamConstant);
  ParseAluInstruction({words[0] | 1 << 24, 0, words[2]}, ShaderType::kVertex, record);
  EXPECT_EQ(record.GetMemExportStreamConstant(), kNoMemExportStreamConstant);
}

}  // namespace
}  // namespace orvane::graphics
