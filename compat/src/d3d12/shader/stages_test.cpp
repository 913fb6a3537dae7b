// What the kinds of shaders have of their own: quads of pixels, primitives, thread groups; and what
// they do to memory and textures.
#include "d3d12/shader/engine/executor.h"
#include "d3d12/shader/testing/test_resources.h"
#include "d3d12/shader/testing/test_shader.h"

#include <gtest/gtest.h>

#include <bit>

namespace compat::shader::testing {
namespace {

using dxbc::ResourceDimension;

constexpr OperandType kView = OperandType::kUnorderedAccessView;

// One shader with everything needed to run it. The shader goes through its container form and
// DecodeProgram, so the tests cover decoding together with execution.
struct Trial {
  explicit Trial(const TestShader& shader, InstructionSet set = BestInstructionSet())
      : executor(set) {
    std::string error;
    program = DecodeProgram(shader.Container(), error);
    EXPECT_TRUE(program) << error;
  }

  // For shaders without inputs. The other tests call Bind, then write their inputs, then call Run,
  // because inputs live in the registers of the bound program. Only lanes in `writing` may change
  // memory; the rest of `occupied` run as helpers.
  void Start(LaneMask occupied = kAllLanes, LaneMask writing = kAllLanes) {
    executor.Bind(program, resources);
    result = executor.Run(occupied, writing);
  }

  uint32_t* Output(int component, uint32_t register_index = 0) {
    return executor.lanes(program->FindOutput(OperandType::kOutput, register_index, component))
        .words;
  }
  Lanes& Input(int component, uint32_t register_index = 0, uint32_t vertex = 0) {
    return executor.lanes(
        program->FindInput(OperandType::kInput, register_index, component, vertex));
  }

  TestResources resources;
  Executor executor;
  std::shared_ptr<const Program> program;
  Executor::Result result;
};

TEST(Pixels, DerivativesComeFromTheQuad) {
  struct Case {
    int line;
    Opcode opcode;
    std::array<float, 4> expected;
  };
  // Pixels 0 and 1 are the upper row of a quad, 2 and 3 the lower one. Coarse takes one difference
  // for all: 4 - 1 = 3 across and 10 - 1 = 9 down. Fine takes one per row or column: 30 - 10 = 20
  // across in the lower row and 30 - 4 = 26 down on the right.
  const std::array<float, 4> values = {1, 4, 10, 30};
  const Case cases[] = {
      {__LINE__, Opcode::kDerivRtxCoarse, {3, 3, 3, 3}},
      {__LINE__, Opcode::kDerivRtxFine, {3, 3, 20, 20}},
      {__LINE__, Opcode::kDerivRtyCoarse, {9, 9, 9, 9}},
      {__LINE__, Opcode::kDerivRtyFine, {9, 26, 9, 26}},
  };
  for (const Case& row : cases) {
    TestShader shader(dxbc::ProgramType::kPixel);
    shader.Input(0).Output(0).Add(row.opcode, {Out(0, "x"), In(0, "y")}).Add(Opcode::kRet);
    for (const InstructionSet set : AvailableInstructionSets()) {
      Trial run(shader, set);
      run.executor.Bind(run.program, run.resources);
      for (int lane = 0; lane < kLaneCount; ++lane) {
        // Each quad has its own factor, so a difference taken across two quads would show: lane 6
        // gets 10 * 2 = 20. Input(1) is the y that the shader reads. Small integers keep the
        // comparison exact.
        run.Input(1).floats()[lane] = values[lane % 4] * (1 + lane / 4);
      }
      run.executor.Run(kAllLanes, kAllLanes);
      for (int lane = 0; lane < kLaneCount; ++lane) {
        EXPECT_EQ(row.expected[lane % 4] * (1 + lane / 4),
                  std::bit_cast<float>(run.Output(0)[lane]))
            << "line " << row.line << ", lane " << lane;
      }
    }
  }
}

// Pixel 3 returns and pixel 1 is discarded; both still serve their neighbours.
TEST(Pixels, LeavingPixelsKeepTheirRegistersForTheQuad) {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.Input(0).Output(0).Temps(2).Resource(kView, 0);
  // The conversion stands before the first exit, so pixel 3 leaves with 3.0 in r0.x. The
  // derivative comes after both exits and has to use the registers of pixels that no longer take
  // part.
  shader.Add(Opcode::kUToF, {Temp(0, "x"), In(0, "x")})
      .Add(Opcode::kIEq, {Temp(0, "y"), In(0, "x"), Value(3u)})
      .Add(Opcode::kRetC, {Temp(0, "y")})
      .Add(Opcode::kIEq, {Temp(0, "y"), In(0, "x"), Value(1u)})
      .Add(Opcode::kDiscard, {Temp(0, "y")})
      .Add(Opcode::kDerivRtxFine, {Out(0, "x"), Temp(0, "x")})
      .Add(Opcode::kIShl, {Temp(0, "z"), In(0, "x"), Value(2u)})
      .Add(Opcode::kStoreRaw, {View(kView, 0, "x"), Temp(0, "z"), Value(9u)})
      .Add(Opcode::kRet);
  Trial run(shader);
  run.resources.memory.assign(16, 0);
  run.executor.Bind(run.program, run.resources);
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) run.Input(0).words[lane] = lane;
  const auto result = run.executor.Run(0xF, 0xF);
  // Only pixel 1 is reported. Pixel 3 has returned, which is not a discard.
  EXPECT_EQ(0b0010u, result.discarded);
  const uint32_t one = std::bit_cast<uint32_t>(1.0f);
  // Pixel 2 gets 3 - 2 = 1 from the register of pixel 3. Pixel 1 is discarded but still runs as a
  // helper and computes its 1 - 0.
  EXPECT_EQ(one, run.Output(0)[0]);
  EXPECT_EQ(one, run.Output(0)[1]);
  EXPECT_EQ(one, run.Output(0)[2]);
  EXPECT_EQ(0u, run.Output(0)[3]);
  // Pixels 0 and 2 store. Pixel 1 was discarded and pixel 3 had returned, so their words stay 0.
  EXPECT_EQ((std::vector<uint32_t>{9, 0, 9, 0}),
            std::vector(run.resources.memory.begin(), run.resources.memory.begin() + 4));
}

// A constant left in a register counts like any other value there.
TEST(Pixels, LeavingPixelsKeepConstantsForTheQuad) {
  for (const bool in_branch : {false, true}) {
    TestShader shader(dxbc::ProgramType::kPixel);
    shader.Input(0).Output(0).Temps(2);
    // Pixel 3 leaves with the constant 100 while the others replace it with the square of their
    // number.
    shader.Add(Opcode::kMov, {Temp(0, "x"), Value(100.0f)})
        .Add(Opcode::kIEq, {Temp(1, "x"), In(0, "y"), Value(3u)});
    if (in_branch) {
      shader.Add(Opcode::kIf, {Temp(1, "x")}).Add(Opcode::kRet).Add(Opcode::kEndIf);
    } else {
      shader.Add(Opcode::kRetC, {Temp(1, "x")});
    }
    shader.Add(Opcode::kMov, {Temp(0, "x"), In(0, "x")})
        .Add(Opcode::kDerivRtxFine, {Out(0, "x"), Temp(0, "x")})
        .Add(Opcode::kRet);
    Trial run(shader);
    run.executor.Bind(run.program, run.resources);
    for (uint32_t lane = 0; lane < 4; ++lane) {
      run.Input(0).floats()[lane] = static_cast<float>(lane * lane);
      run.Input(1).words[lane] = lane;
    }
    run.executor.Run(0xF, 0xF);
    EXPECT_EQ(1.0f, std::bit_cast<float>(run.Output(0)[0])) << in_branch;
    // 100 from pixel 3 minus 4 from pixel 2. Had pixel 3 taken on its later value of 9, this would
    // be 5.
    EXPECT_EQ(96.0f, std::bit_cast<float>(run.Output(0)[2])) << in_branch;
  }
}

// Without outputs the registers of those who left are only kept for derivatives.
TEST(Pixels, LeavingPixelsServeShadersThatOnlyStore) {
  struct Case {
    int line;
    LaneMask before;  // Who leaves before the derivative, and who after it.
    LaneMask after;
  };
  // The masks cover one pixel of a quad, whole quads, exits only after the derivative, and
  // mixtures of these. 0x8421 in the higher lanes takes a different pixel from each of four quads
  // in a row.
  const Case cases[] = {
      {__LINE__, 0b1000, 0},
      {__LINE__, 0xF0F0, 0},
      {__LINE__, 0, 0x2468'1357},
      {__LINE__, 0xF000'0000'00F0, 0b0110},
      {__LINE__, 0x8421'0000'00F0, 0x1234'0000'0000'0000},
  };
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.Input(0).Temps(2).Resource(kView, 0);
  // r0.x is the square of the lane's number at the first exit, and 100 more for those who go on.
  // The slope is taken between the two exits, then stored at four times the lane's number.
  shader.Add(Opcode::kMul, {Temp(0, "x"), In(0, "x"), In(0, "x")})
      .Add(Opcode::kRetC, {In(0, "y")})
      .Add(Opcode::kAdd, {Temp(0, "x"), Temp(0, "x"), Value(100.0f)})
      .Add(Opcode::kDerivRtxFine, {Temp(0, "y"), Temp(0, "x")})
      .Add(Opcode::kRetC, {In(0, "z")})
      .Add(Opcode::kFToU, {Temp(0, "z"), In(0, "x")})
      .Add(Opcode::kIShl, {Temp(0, "z"), Temp(0, "z"), Value(2u)})
      .Add(Opcode::kStoreRaw, {View(kView, 0, "x"), Temp(0, "z"), Temp(0, "y")})
      .Add(Opcode::kRet);
  for (const Case& row : cases) {
    // What r0.x holds when the derivative is taken. With lane 3 gone before it, lane 2 gets 9 -
    // 104 = -95.
    const auto value = [&](uint32_t lane) {
      return static_cast<float>(lane * lane) + (row.before >> lane & 1 ? 0.0f : 100.0f);
    };
    for (const InstructionSet set : AvailableInstructionSets()) {
      Trial run(shader, set);
      // The integer 9 marks a word nobody stored to; no slope here has these bits as a float.
      run.resources.memory.assign(kLaneCount, 9);
      run.executor.Bind(run.program, run.resources);
      for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
        run.Input(0).floats()[lane] = static_cast<float>(lane);
        run.Input(1).words[lane] = row.before >> lane & 1;
        run.Input(2).words[lane] = row.after >> lane & 1;
      }
      run.executor.Run(kAllLanes, kAllLanes);
      for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
        const bool has_left = (row.before | row.after) >> lane & 1;
        // The right and the left pixel of the lane's row: 7 and 6 for lane 6 as well as lane 7.
        const float slope = value(lane | 1) - value(lane & ~1u);
        EXPECT_EQ(has_left ? 9u : std::bit_cast<uint32_t>(slope), run.resources.memory[lane])
            << "line " << row.line << ", lane " << lane;
      }
    }
  }
}

// Modifiers apply to what the neighbours left as well.
TEST(Pixels, LeavingPixelsServeModifiedReaders) {
  struct Case {
    int line;
    TestOperand source;
    float expected;  // Of pixel 2, whose neighbour returned with -9 where it has 4.
  };
  // Right minus left in the lower row, with the modifier applied to each side first: -9 - 4 = -13,
  // 9 + 4 = 13 and 9 - 4 = 5.
  const Case cases[] = {
      {__LINE__, Temp(0, "x"), -13},
      {__LINE__, -Temp(0, "x"), 13},
      {__LINE__, Absolute(Temp(0, "x")), 5},
  };
  for (const Case& row : cases) {
    TestShader shader(dxbc::ProgramType::kPixel);
    shader.Input(0).Output(0).Temps(2);
    shader.Add(Opcode::kMov, {Temp(0, "x"), Value(-9.0f)})
        .Add(Opcode::kIEq, {Temp(1, "x"), In(0, "x"), Value(3u)})
        .Add(Opcode::kRetC, {Temp(1, "x")})
        .Add(Opcode::kMov, {Temp(0, "x"), Value(4.0f)})
        .Add(Opcode::kDerivRtxFine, {Out(0, "x"), row.source})
        .Add(Opcode::kRet);
    for (const InstructionSet set : AvailableInstructionSets()) {
      Trial run(shader, set);
      run.executor.Bind(run.program, run.resources);
      for (uint32_t lane = 0; lane < 4; ++lane) run.Input(0).words[lane] = lane;
      run.executor.Run(0xF, 0xF);
      EXPECT_EQ(row.expected, std::bit_cast<float>(run.Output(0)[2])) << "line " << row.line;
      EXPECT_EQ(0.0f, std::bit_cast<float>(run.Output(0)[0])) << "line " << row.line;
    }
  }
}

TEST(Pixels, HelpersWriteNothing) {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.Input(0).Resource(kView, 0).Resource(kView, 1, ResourceDimension::kBuffer);
  shader.Add(Opcode::kAtomicOr, {View(kView, 0, ""), Value(0u), In(0, "x")})
      .Add(Opcode::kStoreUavTyped, {View(kView, 1), Value(1u), In(0, "x")})
      .Add(Opcode::kAtomicAnd, {View(kView, 0, ""), Value(8u), In(0, "y")})
      .Add(Opcode::kRet);
  Trial run(shader);
  run.resources.memory = {0, 0, 0xFFFF};
  run.executor.Bind(run.program, run.resources);
  // Sixteen lanes get inputs but only eight run, so a lane outside the occupied ones would show as
  // a bit above 0xFF in word 0 or a cleared one in word 2.
  for (int lane = 0; lane < 16; ++lane) {
    run.Input(0).words[lane] = 1u << lane;
    run.Input(1).words[lane] = ~(1u << lane);
  }
  // 0x5A lets lanes 1, 3, 4 and 6 write and leaves 0, 2, 5 and 7 as helpers. Lane 6 is the last to
  // store, hence 0x40, and 0xFFFF without the four bits is 0xFFA5.
  run.executor.Run(0xFF, 0x5A);
  EXPECT_EQ((std::vector<uint32_t>{0x5A, 0x40, 0xFFA5}), run.resources.memory);
}

TEST(Buffers, ReadZeroAndDropWritesOutside) {
  TestShader shader(dxbc::ProgramType::kVertex);
  shader.Input(0).Output(0).Output(1).Temps(1);
  shader.Resource(OperandType::kResource, 0).Resource(kView, 0);
  shader
      .Add(Opcode::kMov, {Temp(0, "x"), In(0, "x")})
      // Overwrites its own address.
      .Add(Opcode::kLdRaw, {Temp(0), Temp(0, "x"), View(OperandType::kResource, 0, "wxyz")})
      .Add(Opcode::kMov, {Out(0), Temp(0)})
      .Add(Opcode::kStoreRaw, {View(kView, 0, "xy"), In(0, "x"), Values(7, 8, 9, 10)})
      .Add(Opcode::kRet);
  Trial run(shader);
  run.resources.memory = {1, 2, 3, 4, 5, 6};
  run.executor.Bind(run.program, run.resources);
  // The memory has 24 bytes. 20 leaves one word inside, 24 is just past the end, and 0xFFFFFFF8
  // plus 8 for the third word would wrap round to 0.
  const uint32_t addresses[] = {0, 8, 20, 24, 0xFFFFFFF8};
  for (int lane = 0; lane < 5; ++lane) run.Input(0).words[lane] = addresses[lane];
  run.executor.Run(0x1F, 0x14);
  // The swizzle wxyz puts the fourth word first: address 8 holds 3, 4, 5, 6 and gives 6, 3, 4, 5.
  // Words outside count as 0 one by one, so address 20 still gives its 6.
  const uint32_t expected[5][4] = {
      {4, 1, 2, 3}, {6, 3, 4, 5}, {0, 6, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}};
  for (int lane = 0; lane < 5; ++lane) {
    for (int i = 0; i < 4; ++i) {
      EXPECT_EQ(expected[lane][i], run.Output(i)[lane]) << lane << " " << i;
    }
  }
  // Only lanes 2 and 4 may write. Lane 2 stores 7 in the last word; its second word and both of
  // lane 4 fall outside.
  EXPECT_EQ((std::vector<uint32_t>{1, 2, 3, 4, 5, 7}), run.resources.memory);
}

TEST(Buffers, TypedElementsTakeTheFormOfTheView) {
  TestShader shader(dxbc::ProgramType::kCompute);
  shader.DeclarePlain(Opcode::kDclThreadGroup, 0, {5, 1, 1})
      .Declare(Opcode::kDclInput, 0, MakeOperand(OperandType::kInputThreadId, {}, "xyz"))
      .Temps(1)
      .Resource(OperandType::kResource, 0, ResourceDimension::kBuffer)
      .Resource(kView, 1, ResourceDimension::kBuffer);
  const TestOperand thread = MakeOperand(OperandType::kInputThreadId, {}, "x");
  // Swaps the first two components of each element and writes it back in its place.
  shader.Add(Opcode::kLd, {Temp(0), thread, View(OperandType::kResource, 0, "yxzw")})
      .Add(Opcode::kStoreUavTyped, {View(kView, 1), thread, Temp(0)})
      .Add(Opcode::kRet);

  Trial words(shader);
  // With elements of 8 bytes three fit into the 28 bytes and the fourth is cut off. The 7 stays,
  // because an element that is only partly inside is not written.
  words.resources.memory = {1, 2, 3, 4, 5, 6, 7};
  words.resources.view.element_size = 8;
  words.executor.Bind(words.program, words.resources);
  words.executor.RunThreadGroup({0, 0, 0});
  EXPECT_EQ((std::vector<uint32_t>{2, 1, 4, 3, 6, 5, 7}), words.resources.memory);

  Trial bytes(shader);
  // The bytes 1, 2, 3, 4 in memory order, as two elements of two bytes.
  bytes.resources.memory = {0x04030201};
  bytes.resources.view.element_size = 2;
  // One byte per component. Clearing all elements first gives zeros to threads 2 to 4, whose
  // elements are outside the 4 bytes.
  bytes.resources.view.load = [](const BufferView& view, const Lanes& numbers, LaneMask lanes,
                                 ComponentMask, LaneValues& elements) {
    elements = {};
    ForEachLane(lanes, [&](int lane) {
      const uint32_t first = 2 * numbers.words[lane];
      for (uint32_t i = 0; i < 2 && first < view.size; ++i)
        elements[i].words[lane] = view.data[first + i];
    });
  };
  // Must write exactly the two bytes of the element, or it would overwrite its neighbour.
  bytes.resources.view.encode = [](const uint32_t components[4], uint8_t* element) {
    for (int i = 0; i < 2; ++i) element[i] = static_cast<uint8_t>(components[i]);
  };
  bytes.executor.Bind(bytes.program, bytes.resources);
  bytes.executor.RunThreadGroup({0, 0, 0});
  // Each pair is swapped to 2, 1, 4, 3, which reads as 0x03040102 in little-endian order.
  EXPECT_EQ(0x03040102u, bytes.resources.memory[0]);
}

TEST(Buffers, ElementsOfFourWordsStayWithinTheirLanesAndTheView) {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.Input(0).Temps(1).Resource(kView, 1, ResourceDimension::kBuffer);
  shader.Add(Opcode::kLdUavTyped, {Temp(0), In(0, "x"), View(kView, 1, "wzyx")})
      .Add(Opcode::kStoreUavTyped, {View(kView, 1), In(0, "x"), Temp(0)})
      .Add(Opcode::kRet);
  Trial run(shader);
  run.resources.memory = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14};
  run.resources.view.element_size = 16;
  run.executor.Bind(run.program, run.resources);
  // Lanes 35 to 38 get elements 0 to 3. Lower lanes wrap to huge numbers and higher ones are past
  // the end.
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) run.Input(0).words[lane] = lane - 35;
  // Lane 36 reads but may not write, so element 1 keeps its order while 0 and 2 are reversed. The
  // memory holds only half of element 3, whose 13 and 14 stay.
  run.executor.Run(kAllLanes, ~(LaneMask{1} << 36));
  EXPECT_EQ((std::vector<uint32_t>{4, 3, 2, 1, 5, 6, 7, 8, 12, 11, 10, 9, 13, 14}),
            run.resources.memory);
}

TEST(Buffers, WritableViewsAreReadToo) {
  TestShader shader(dxbc::ProgramType::kVertex);
  shader.Output(0).Resource(kView, 1, ResourceDimension::kBuffer);
  // The swizzle puts w into x and shifts the others, so the filled-in 1 comes first and the
  // element's 7 second.
  shader.Add(Opcode::kLdUavTyped, {Out(0), Value(2u), View(kView, 1, "wxyz")}).Add(Opcode::kRet);
  Trial run(shader);
  run.resources.memory = {5, 6, 7, 8};
  run.Start();
  EXPECT_EQ(1u, run.Output(0)[3]);  // What a single component lacks: 0, 0, 1.
  EXPECT_EQ(7u, run.Output(1)[3]);
  EXPECT_EQ(0u, run.Output(2)[3]);
}

TEST(Compute, CountsThreads) {
  TestShader shader(dxbc::ProgramType::kCompute);
  // Groups of 6 * 3 * 2 = 36 threads; four of them fill the 12 by 6 by 2 block of memory.
  shader.DeclarePlain(Opcode::kDclThreadGroup, 0, {6, 3, 2}).Temps(1).Resource(kView, 0);
  for (const auto type : {OperandType::kInputThreadId, OperandType::kInputThreadGroupId,
                          OperandType::kInputThreadIdInGroup}) {
    shader.Declare(Opcode::kDclInput, 0, MakeOperand(type, {}, "xyz"));
  }
  const auto thread = [](std::string_view component) {
    return MakeOperand(OperandType::kInputThreadId, {}, component);
  };
  // Address: 4 (x + 12 y + 72 z); value: place in the group.
  shader.Add(Opcode::kUMad, {Temp(0, "x"), thread("y"), Value(12u), thread("x")})
      .Add(Opcode::kUMad, {Temp(0, "x"), thread("z"), Value(72u), Temp(0, "x")})
      .Add(Opcode::kIShl, {Temp(0, "x"), Temp(0, "x"), Value(2u)})
      .Add(Opcode::kIAdd,
           {Temp(0, "yzw"), MakeOperand(OperandType::kInputThreadIdInGroup, {}, "xxyz"),
            MakeOperand(OperandType::kInputThreadGroupId, {}, "xxyz")})
      .Add(Opcode::kIMad, {Temp(0, "y"), Temp(0, "z"), Value(16u), Temp(0, "y")})
      .Add(Opcode::kIMad, {Temp(0, "y"), Temp(0, "w"), Value(256u), Temp(0, "y")})
      .Add(Opcode::kStoreRaw, {View(kView, 0, "x"), Temp(0, "x"), Temp(0, "y")})
      .Add(Opcode::kRet);
  Trial run(shader);
  // No thread writes 0xFFFF, as the largest value is 6 + 16 * 3 + 256 = 310, so a word that was
  // not reached would show.
  run.resources.memory.assign(12 * 6 * 2, 0xFFFF);
  run.executor.Bind(run.program, run.resources);
  for (uint32_t group = 0; group < 4; ++group) {
    run.executor.RunThreadGroup({group % 2, group / 2, 0});
  }
  for (uint32_t z = 0; z < 2; ++z) {
    for (uint32_t y = 0; y < 6; ++y) {
      for (uint32_t x = 0; x < 12; ++x) {
        // The place in the group plus the number of the group, per axis. Thread (7, 4, 1) is at
        // (1, 1, 1) in group (1, 1, 0): 2 + 16 * 2 + 256 = 290, in word 7 + 48 + 72 = 127.
        const uint32_t expected = x % 6 + x / 6 + 16 * (y % 3 + y / 3) + 256 * z;
        EXPECT_EQ(expected, run.resources.memory[x + 12 * y + 72 * z]);
      }
    }
  }
}

TEST(Geometry, EmitsVerticesInStrips) {
  TestShader shader(dxbc::ProgramType::kGeometry);
  const TestOperand stream = MakeOperand(OperandType::kStream, {{0}}, "");
  shader.Declare(Opcode::kDclInput, 0, MakeOperand(OperandType::kInput, {{3}, {0}}, "xyzw"))
      .DeclarePlain(Opcode::kDclGsInputPrimitive, 3)
      .Declare(Opcode::kDclStream, 0, stream)
      .DeclarePlain(Opcode::kDclGsOutputPrimitiveTopology, 5)
      .Output(0)
      .Output(1)
      .DeclarePlain(Opcode::kDclMaxOutputVertexCount, 0, {3});
  const auto vertex = [](uint32_t number, std::string_view components) {
    return MakeOperand(OperandType::kInput, {{number}, {0}}, components);
  };
  // Without the first vertex's y: nothing. Then the third vertex, a cut, and the second twice; a
  // fourth is one too many.
  TestInstruction leave{Opcode::kRetC, {vertex(0, "y")}};
  // Turns the test round: retc now leaves when the value is zero.
  leave.test_nonzero = false;
  shader.Add(leave)
      .Add(Opcode::kMov, {Out(1, "x"), vertex(2, "x")})
      .Add(Opcode::kEmitStream, {stream})
      .Add(Opcode::kCutStream, {stream})
      .Add(Opcode::kMov, {Out(1, "x"), vertex(1, "x")})
      .Add(Opcode::kEmitStream, {stream})
      .Add(Opcode::kEmitStream, {stream})
      .Add(Opcode::kEmitStream, {stream})
      .Add(Opcode::kRet);
  Trial run(shader);
  run.executor.Bind(run.program, run.resources);
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
    for (uint32_t i = 0; i < 3; ++i) run.Input(0, 0, i).words[lane] = lane * 10 + i;
    // The y of the first vertex is 0 in even lanes, which return at once and emit nothing.
    run.Input(1, 0, 0).words[lane] = lane % 2;
  }
  run.executor.Run(kAllLanes, kAllLanes);
  const Place output = run.program->FindOutput(OperandType::kOutput, 1, 0);
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
    // Odd lanes emit four times, but the declared maximum is 3 and the fourth is dropped.
    ASSERT_EQ(lane % 2 ? 3u : 0u, run.executor.emitted_vertices(lane));
    for (uint32_t i = 0; i < run.executor.emitted_vertices(lane); ++i) {
      // Each emitted vertex has its own copy of the outputs, so the first still holds the x of
      // vertex 2 after the register was overwritten: 32, 31, 31 for lane 3.
      const Lanes& value = run.executor.lanes(run.program->EmittedPlace(i, output));
      EXPECT_EQ(lane * 10 + (i ? 1 : 2), value.words[lane]);
      // The cut after the first vertex puts the other two into strip 1.
      EXPECT_EQ(i ? 1u : 0u, run.executor.lanes(run.program->StripPlace(i)).words[lane]);
    }
  }
}

// Three control points passed on in reverse order, and a constant made of them in two instances.
TEST(Tessellation, HullShadersRunInPhases) {
  const auto point = [](OperandType type, TestIndex vertex, std::string_view components) {
    return MakeOperand(type, {vertex, {0}}, components);
  };
  const TestOperand number = MakeOperand(OperandType::kOutputControlPointId, {}, "x");
  const TestOperand instance = MakeOperand(OperandType::kInputForkInstanceId, {}, "x");
  TestShader shader(dxbc::ProgramType::kHull);
  // The declarations before the first phase token belong to the whole shader, those after one to
  // its phase. Control point n passes on input vertex 2 - n; the fork phase adds its instance
  // number to the third control point.
  shader.DeclarePlain(Opcode::kHsDecls, 0)
      .DeclarePlain(Opcode::kDclInputControlPointCount, 3)
      .DeclarePlain(Opcode::kDclOutputControlPointCount, 3)
      .DeclarePlain(Opcode::kDclTessDomain, 2)
      .DeclarePlain(Opcode::kDclTessPartitioning, 1)
      .DeclarePlain(Opcode::kDclTessOutputPrimitive, 3)
      .DeclarePlain(Opcode::kHsControlPointPhase, 0)
      .Declare(Opcode::kDclInput, 0, point(OperandType::kInput, {3}, "x"))
      .Declare(Opcode::kDclInput, 0, number)
      .Output(0)
      .Temps(1)
      .Add(Opcode::kIAdd, {Temp(0, "x"), Value(2u), -number})
      .Add(Opcode::kMov, {Out(0), point(OperandType::kInput, {0, 0, 0}, "x")})
      .Add(Opcode::kRet)
      .DeclarePlain(Opcode::kHsForkPhase, 0)
      .DeclarePlain(Opcode::kDclHsForkPhaseInstanceCount, 0, {2})
      .Declare(Opcode::kDclInput, 0, point(OperandType::kInputControlPoint, {3}, "x"))
      .Declare(Opcode::kDclInput, 0, instance)
      .Output(1)
      .Add(Opcode::kIAdd, {Out(1, "x"), point(OperandType::kInputControlPoint, {2}, "x"), instance})
      .Add(Opcode::kRet);
  std::string error;
  const auto program = DecodeProgram(shader.Container(), error);
  ASSERT_TRUE(program) << error;
  EXPECT_EQ(3u, program->declarations.output_control_point_count);
  EXPECT_EQ(dxbc::TessDomain::kTriangle, program->declarations.domain);
  ASSERT_EQ(2u, program->phases.size());
  EXPECT_EQ(2u, program->phases[1]->declarations.instance_count);

  // Lanes are patches.
  TestResources resources;
  Executor executor;
  // One run per output control point, whose number is an input. It is the same in both lanes, as
  // each lane is another patch.
  for (uint32_t i = 0; i < 3; ++i) {
    const Program& points = *program->phases[0];
    executor.Bind(program->phases[0], resources);
    for (uint32_t lane = 0; lane < 2; ++lane) {
      for (uint32_t vertex = 0; vertex < 3; ++vertex) {
        executor.lanes(points.FindInput(OperandType::kInput, 0, 0, vertex)).words[lane] =
            lane * 10 + vertex;
      }
      executor.lanes(points.FindInput(OperandType::kOutputControlPointId, 0, 0)).words[lane] = i;
    }
    // Masks and not counts: 3 is lanes 0 and 1.
    executor.Run(3, 3);
    // Patch 1 has the inputs 10, 11 and 12, so the points come out as 12, 11 and 10.
    EXPECT_EQ(12 - i, executor.lanes(points.FindOutput(OperandType::kOutput, 0, 0)).words[1]);
  }
  const Program& constants = *program->phases[1];
  executor.Bind(program->phases[1], resources);
  // Set here and not taken from the first phase, so the two phases are tested apart. Instance 1
  // gives 40 + 1 = 41.
  executor.lanes(constants.FindInput(OperandType::kInputControlPoint, 0, 0, 2)).words[0] = 40;
  executor.lanes(constants.FindInput(OperandType::kInputForkInstanceId, 0, 0)).words[0] = 1;
  executor.Run(1, 1);
  EXPECT_EQ(41u, executor.lanes(constants.FindOutput(OperandType::kOutput, 1, 0)).words[0]);
}

// Answers with what it was asked for.
class EchoTexture : public Texture {
 public:
  void SampleLevel(const Sampler*, const TextureAccess& access) const override {
    Answer(access,
           {access.coordinates[0], access.coordinates[1], access.coordinates[2], access.level});
  }
  void SampleGradient(const Sampler*, const TextureAccess& access) const override {
    Answer(access, {access.x_gradients[0], access.x_gradients[1], access.y_gradients[0],
                    access.y_gradients[1]});
  }
  // Returns the gradients and not a level, so that a test can see which ones were asked for.
  void QueryLevel(const Sampler*, const TextureAccess& access) const override {
    SampleGradient(nullptr, access);
  }
  // The level of detail is the fourth coordinate; the third is left out to make room for the
  // sample.
  void Load(const TextureAccess& access) const override {
    Answer(access,
           {access.coordinates[0], access.coordinates[1], access.coordinates[3], access.sample});
  }
  // Gathers the lanes of all stores but keeps a single value, the y of lane 2.
  void Store(const TextureAccess& access) override {
    lanes |= access.lanes;
    stored = (*access.texels)[1].words[2];
  }

  LaneMask lanes = 0;
  uint32_t stored = 0;

 private:
  static void Answer(const TextureAccess& access, std::array<const Lanes*, 4> values) {
    for (int i = 0; i < 4; ++i) {
      for (int lane = 0; lane < kLaneCount; ++lane) {
        // Only the lanes asked for count.
        (*access.texels)[i].words[lane] =
            access.lanes >> lane & 1 ? values[i]->words[lane] : 0xDEADBEEF;
      }
    }
  }
};

TEST(Textures, AreAskedWithAllOperands) {
  // The view's register is 2 plus r0.x, and so another one in each lane. Its swizzle turns the
  // echoed values round, which is why the expected ones are in reverse: sample_l echoes 10, 11, 12
  // and level 2.
  const TestOperand texture = MakeOperand(OperandType::kResource, {{1}, {2, 0, 0}}, "wzyx");
  const TestOperand sampler = View(OperandType::kSampler, 3, "");
  struct Case {
    int line;
    Opcode opcode;
    std::vector<TestOperand> sources;
    std::array<uint32_t, 4> expected;  // Of lane 2; register 0 holds its number.
  };
  const TestOperand values = Values(10, 11, 12, 13);
  // sample_d gets its gradients from two operands: 10 and 11, then the lane's 2 twice. ld has no
  // sample index and passes 0.
  const Case cases[] = {
      {__LINE__, Opcode::kSampleL, {values, texture, sampler, Temp(0, "x")}, {2, 12, 11, 10}},
      {__LINE__, Opcode::kSampleD, {Temp(0), texture, sampler, values, Temp(0)}, {2, 2, 11, 10}},
      {__LINE__, Opcode::kLd, {values, texture}, {0, 13, 11, 10}},
      {__LINE__, Opcode::kLdMs, {values, texture, Value(5u)}, {5, 13, 11, 10}},
  };
  for (const Case& row : cases) {
    TestShader shader(dxbc::ProgramType::kPixel);
    shader.Input(0).Output(0).Temps(1).Resource(OperandType::kSampler, 3);
    shader.Declare(Opcode::kDclResource, 3,
                   MakeOperand(OperandType::kResource, {{1}, {0}, {0xFFFFFFFF}}, "xyzw"),
                   {0x5555, 1});
    shader.Add(Opcode::kMov, {Temp(0), In(0, "x")});
    std::vector<TestOperand> operands = {Out(0)};
    operands.insert(operands.end(), row.sources.begin(), row.sources.end());
    shader.Add(row.opcode, operands).Add(Opcode::kRet);
    Trial run(shader);
    EchoTexture echo;
    run.resources.texture = &echo;
    run.executor.Bind(run.program, run.resources);
    for (uint32_t lane = 0; lane < kLaneCount; ++lane) run.Input(0).words[lane] = lane;
    run.executor.Run(kAllLanes, kAllLanes);
    for (int i = 0; i < 4; ++i) {
      EXPECT_EQ(row.expected[i], run.Output(i)[2]) << "line " << row.line << ", " << i;
    }
    // The register differs from lane to lane.
    EXPECT_EQ(2u + kLaneCount - 1, run.resources.last_texture_register);
    // Without a texture the result is 0 and not what the run before left there.
    run.resources.texture = nullptr;
    run.executor.Run(kAllLanes, kAllLanes);
    EXPECT_EQ(0u, run.Output(1)[2]);
  }
}

TEST(Textures, LevelsAreThoseBetweenThePixelsOfTheQuad) {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.Input(0)
      .Output(0)
      .Resource(OperandType::kSampler, 3)
      .Resource(OperandType::kResource, 1, ResourceDimension::kTexture2D)
      .Add(Opcode::kLod, {Out(0), -In(0, "xyyy"), View(OperandType::kResource, 1),
                          View(OperandType::kSampler, 3, "")})
      .Add(Opcode::kRet);
  Trial run(shader);
  EchoTexture echo;
  run.resources.texture = &echo;
  run.executor.Bind(run.program, run.resources);
  const std::array<float, 4> values = {1, 4, 10, 30};
  for (int lane = 0; lane < kLaneCount; ++lane) {
    run.Input(0).floats()[lane] = values[lane % 4];
    run.Input(1).floats()[lane] = values[lane % 4] * 2;
  }
  run.executor.Run(kAllLanes, kAllLanes);
  // Lane 3 gets the coarse differences of the first row and column: 4 - 1 = 3 and 10 - 1 = 9, each
  // doubled for the y coordinate. They are negative because the shader negates the coordinates.
  const std::array<float, 4> expected = {-3, -6, -9, -18};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(expected[i], std::bit_cast<float>(run.Output(i)[3])) << i;
  }
}

TEST(Textures, TakeTexels) {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.Resource(kView, 0, ResourceDimension::kTexture2D)
      .Add(Opcode::kStoreUavTyped, {View(kView, 0), Value(0u), Values(5, 6, 7, 8)})
      .Add(Opcode::kRet);
  Trial run(shader);
  EchoTexture echo;
  run.resources.texture = &echo;
  // Eight pixels run and only the first four write, so the texture must be asked for those alone.
  run.Start(0xFF, 0x0F);
  EXPECT_EQ(0x0Fu, echo.lanes);
  EXPECT_EQ(6u, echo.stored);
}

}  // namespace
}  // namespace compat::shader::testing
