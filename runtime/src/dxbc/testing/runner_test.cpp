/*
 * Builds one compute shader, checks its container and runs it on sixteen lanes, then compares the
 * results with the same sums worked out in plain C++. The shader covers a constant array, a loop
 * with a break, raw loads, a conditional halving and a typed store.
 */
#include "runner.h"

#include "checker.h"

#include <orvane/dxbc/shader_writer.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvane::graphics::dxbc {
namespace {

// A shader from the writer, through the checker, on the executor.
TEST(ShaderRunner, RunsWhatTheWriterWrites) {
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(16, 1, 1);
  ConstantBuffer constants = shader.Constants("constants", 1);
  const Array<uint32_t> addends = constants.AddArray<uint32_t>("addends", 1, 4);
  const RawBuffer source = shader.ReadOnlyBytes("source", 0);
  const TypedBuffer<uint32_t> target = shader.WritableBuffer<uint32_t>("target", 2, 2);
  const UInt thread = shader.ThreadId().x();
  Variable<uint32_t> sum = shader.Var(addends[thread & 3]);
  Variable<uint32_t> i = shader.Var(UInt(0));
  shader.Loop([&] {
    // Tested before the load, so lane n adds the words 0 to n, n included.
    shader.BreakIf(i > thread);
    // Raw loads take a byte address, hence four for each word.
    sum += source.Load(i << 2);
    i += 1;
  });
  shader.If(thread >= 8, [&] { sum = sum / 2; });
  target.Store(thread, Join(thread, sum));
  const std::vector<uint8_t> container = shader.Finish();
  ASSERT_THAT(CheckContainer(container), testing::IsEmpty());

  ShaderRunner runner(container);
  // An array element takes up a whole row of four words, so the addends are at words 0, 4, 8 and
  // 12.
  runner.constants[1] = {100, 0, 0, 0, 200, 0, 0, 0, 300, 0, 0, 0, 400, 0, 0, 0};
  for (uint32_t word = 0; word < 16; ++word) runner.resources[0].words.push_back(word * word);
  runner.views[2] = {std::vector<uint32_t>(32), 8};
  for (uint32_t lane = 0; lane < 16; ++lane) {
    runner.Input(OperandType::kInputThreadId, 0, 0, lane) = lane;
  }
  runner.Run();
  for (uint32_t lane = 0, squares = 0; lane < 16; ++lane) {
    squares += lane * lane;
    // Lane 9 has 200 from the constants and 285 from the squares; 485 is then halved to 242.
    const uint32_t sum_expected = (lane % 4 + 1) * 100 + squares;
    EXPECT_EQ(runner.views[2].words[lane * 2], lane);
    EXPECT_EQ(runner.views[2].words[lane * 2 + 1], lane >= 8 ? sum_expected / 2 : sum_expected);
  }
}

}  // namespace
}  // namespace orvane::graphics::dxbc
