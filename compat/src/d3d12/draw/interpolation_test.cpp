/*
 * Checks that interpolation gives the same bits with every instruction set at hand. Each of 1000
 * rounds makes random primitives, quads, runs and settings from a fixed seed, takes the SSE4.1
 * result as the reference and compares the lanes of each available set with it, word by word.
 * Constants are checked against a known bit pattern as well.
 */
#include "pixel_functions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

namespace compat::d3d12 {
namespace {

using dxbc::InterpolationMode;
using shader::Lanes;
using shader::Place;

constexpr int kModeCount = 8;
// Place 0 stands for none, 1 to 8 take the links and 9 to 15 the system inputs, 16 in all.
constexpr Place kPlaceCount = 1 + kModeCount + 7;

TEST(Interpolation, IsTheSameWithEveryInstructionSet) {
  std::mt19937 random(1);
  const auto number = [&](float low, float high) {
    return std::uniform_real_distribution<float>(low, high)(random);
  };

  std::vector<Link> links;
  for (uint16_t i = 0; i < kModeCount; ++i) {
    // Mode i reads value i of a record and writes place i + 1, so a failing place tells the mode.
    links.push_back({static_cast<Place>(i + 1), i, static_cast<InterpolationMode>(i)});
  }
  constexpr Place kFirst = kModeCount + 1;
  PixelSystemInputs system = {
      {kFirst, kFirst + 1, kFirst + 2, kFirst + 3}, kFirst + 4, kFirst + 5, kFirst + 6};

  for (int round = 0; round < 1000; ++round) {
    SCOPED_TRACE(round);
    float records[kQuadCount][3][kModeCount];
    Primitive primitives[kQuadCount];
    Weights weights[kQuadCount];
    for (int i = 0; i < kQuadCount; ++i) {
      Primitive& primitive = primitives[i];
      primitive.is_front = random() % 2;
      primitive.has_perspective = random() % 2;
      for (int vertex = 0; vertex < 3; ++vertex) {
        primitive.x[vertex] = static_cast<int32_t>(random() % (64 * kSubpixels));
        primitive.y[vertex] = static_cast<int32_t>(random() % (64 * kSubpixels));
        primitive.z[vertex] = number(0, 1);
        primitive.inverse_w[vertex] = number(0.1f, 1);
        for (float& value : records[i][vertex]) value = number(-9, 9);
        primitive.vertices[vertex] = records[i][vertex];
      }
      // Whatever bits a constant has, they stay.
      constexpr uint32_t kTiny = 1;
      // As a float this is the smallest denormal, which arithmetic that flushes denormals would
      // turn into zero. Vertex 1 provokes, so the constant link has to return it untouched.
      std::memcpy(&records[i][1][1], &kTiny, sizeof(kTiny));
      primitive.provoking = records[i][1];
      weights[i] = FindWeights(primitive, 0, 0);
    }

    Quad quads[kQuadCount];
    for (Quad& quad : quads) {
      quad = {static_cast<int>(random() % 32 * 2), static_cast<int>(random() % 32 * 2),
              static_cast<uint16_t>(random())};
    }
    const int quad_count = 1 + static_cast<int>(random() % kQuadCount);
    std::vector<QuadRun> runs;
    for (int end = 0; end < quad_count;) {
      // Ends are exclusive and rise by at least one, so there are never more runs than quads or
      // primitives. In round 0 each run has one quad; later rounds allow longer ones.
      end = std::min(quad_count, end + 1 + static_cast<int>(random() % (1 + round % kQuadCount)));
      runs.push_back({&primitives[runs.size()], weights[runs.size()], end});
    }
    InterpolationRequest request = {};
    request.quads = quads;
    request.runs = runs.data();
    request.run_count = static_cast<int>(runs.size());
    // The highest value, kSamplesPerPixel, asks for whole pixels instead of one sample.
    request.sample = random() % (kSamplesPerPixel + 1);
    request.sample_count = round % 3 ? 4 : 2;
    request.sample_mask = random();
    request.system = &system;
    request.links = links.data();
    request.link_count = links.size();
    request.has_perspective = true;
    request.has_centroids = true;
    // The request holds only the address of `system`, so this still reaches it.
    system.has_sample_position = round % 2;

    Lanes expected[kPlaceCount]{};
    Lanes found[kPlaceCount]{};
    request.lanes = expected;
    Sse41PixelFunctions().interpolate(request);
    request.lanes = found;
    for (const shader::InstructionSet set : shader::AvailableInstructionSets()) {
      // Results of the set before must not pass for those of this one.
      std::ranges::fill(found, Lanes{});
      PixelFunctionsOf(set).interpolate(request);
      for (Place place = 1; place < kPlaceCount; ++place) {
        EXPECT_TRUE(std::equal(expected[place].words, expected[place].words + 4 * quad_count,
                               found[place].words))
            << "place " << place << " set " << static_cast<int>(set);
      }
    }
    for (int lane = 0; lane < 4 * quad_count; ++lane) {
      EXPECT_EQ(found[1 + static_cast<int>(InterpolationMode::kConstant)].words[lane], 1u);
    }
  }
}

}  // namespace
}  // namespace compat::d3d12
