/*
 * Draws coloured bands with the immediate drawer into a window of 8 by 2 pixels and compares the
 * top row of the presented image, as a string of letters, with the expected one. The fixture joins
 * a drawer to a presenter; Paint runs the drawer inside a paint of that presenter, DrawBand
 * records a quad there, and Row reads the result back.
 */
#include "ui/d3d12/d3d12_immediate_drawer.h"

#include <array>

#include "testing/long_tests.h"
#include "ui/d3d12/testing/presentation_test.h"

namespace orvane::ui::d3d12 {
namespace {

using namespace orvane::testing;
using enum ImmediateTextureFilter;

// As vertices and textures have them.
constexpr uint32_t kRed = 0xFF0000FF, kGreen = 0xFF00FF00, kBlue = 0xFFFF0000, kWhite = 0xFFFFFFFF;

class D3D12ImmediateDrawerTest : public PresentationTest {
 protected:
  D3D12ImmediateDrawerTest() {
    Resize(window_.hwnd(), 8, 2);
    drawer_->Initialize();
    drawer_->SetPresenter(presenter_.get());
  }

  // A width of 0 gives one unit to a pixel, as the scissor cases show. The painter lives on the
  // stack and holds draw by reference, so it is taken off the presenter before this returns.
  void Paint(const std::function<void()>& draw, float width = 0, float height = 0) {
    FunctionDrawer painter([&](UIDrawContext& context) {
      drawer_->Begin(context, width, height);
      draw();
      drawer_->End();
    });
    presenter_->AddUIDrawerFromUIThread(&painter, 0);
    presenter_->PaintFromUIThread();
    presenter_->RemoveUIDrawerFromUIThread(&painter);
  }
  // From the top to the bottom, over two widths of the texture. After a vertex and an index that
  // are not meant.
  void DrawBand(float left, float right, uint32_t color, ImmediateDraw draw = {}) {
    const ImmediateVertex vertices[] = {{},
                                        {left, 0, 0, 0, color},
                                        {right, 0, 2, 0, color},
                                        {left, 2, 0, 1, color},
                                        {right, 2, 2, 1, color}};
    constexpr uint16_t kIndices[] = {9, 0, 1, 2, 2, 1, 3};
    draw.count = 6;
    // With base_vertex 1, index 0 means vertices[1], past the empty one; with index_offset 1,
    // reading starts after the 9, which has no vertex. The six that remain make the triangles 0 1
    // 2 and 2 1 3.
    draw.index_offset = draw.base_vertex = 1;
    drawer_->BeginDrawBatch({vertices, kIndices});
    drawer_->Draw(draw);
    drawer_->EndDrawBatch();
  }
  std::unique_ptr<ImmediateTexture> Texture(std::vector<uint32_t> row,
                                            ImmediateTextureFilter filter = kNearest,
                                            bool repeat = false) {
    // The row is freed once this call is over, so the drawer has to take the texels before it
    // returns.
    return drawer_->CreateTexture(row.size(), 1, filter, repeat,
                                  reinterpret_cast<const uint8_t*>(row.data()));
  }
  // A letter for each pixel of the top row: red, green, blue, white, '.' black, '?' another.
  std::string Row() {
    // Red is the high byte of these keys, while kRed has it in the lowest. Alpha is masked off
    // below and does not affect the letter.
    const std::map<uint32_t, char> letters = {
        {0xFF0000, 'r'}, {0x00FF00, 'g'}, {0x0000FF, 'b'}, {0xFFFFFF, 'w'}, {0, '.'}};
    std::string row;
    const compat::Image image = compat::LastPresentedImage(window_.hwnd());
    for (const uint32_t pixel : std::span(image.pixels).first(image.width)) {
      row += letters.contains(pixel & 0xFFFFFF) ? letters.at(pixel & 0xFFFFFF) : '?';
    }
    return row;
  }

  // As a member of the derived fixture it is destroyed before the provider and the presenter that
  // it was given.
  std::unique_ptr<D3D12ImmediateDrawer> drawer_ =
      std::make_unique<D3D12ImmediateDrawer>(*provider_);
};

TEST_F(D3D12ImmediateDrawerTest, SamplesAsTheTextureSays) {
  const struct {
    ImmediateTextureFilter filter;
    bool repeat;
    const char* row;
  } cases[] = {{kNearest, false, "rrbbbbbb"},
               {kNearest, true, "rrbbrrbb"},
               {kLinear, false, "r??bbbbb"},
               {kLinear, true, "????????"}};
  // Pixel centres have u at 0.125, 0.375, 0.625 and so on, texel centres at 0.25 and 0.75. Under
  // linear clamp, pixel 0 lies before the first texel centre and stays red, pixels 1 and 2 mix,
  // and the rest are blue. With repeat, pixel 0 mixes too, with the blue from across the edge.
  for (const auto& c : cases) {
    const auto texture = Texture({kRed, kBlue}, c.filter, c.repeat);
    Paint([&] { DrawBand(0, 8, kWhite, {.texture = texture.get()}); });
    EXPECT_EQ(Row(), c.row);
  }
}

TEST_F(D3D12ImmediateDrawerTest, ScissorsInTheCoordinateSpace) {
  const struct {
    float space_width, left, right;
    const char* row;
  } cases[] = {{0, 0.5f, 2.5f, "gg......"}, {0, 0.75f, 2.75f, ".gg....."}, {4, 1, 3, "..gggg.."},
               {0, -9, 99, "gggggggg"},     {0, 5, 3, "........"},         {0, 9, 12, "........"}};
  // Edges go to the nearest pixel: 0.75 and 2.75 become 1 and 3, while 0.5 and 2.5 become 0 and 2.
  // A space 4 wide doubles 1 and 3 to 2 and 6. Reversed edges, or ones beyond the target, leave
  // nothing.
  for (const auto& c : cases) {
    Paint(
        [&] {
          DrawBand(0, 8, kGreen, {.scissor = Edges<float>{c.left, 0, c.right, 2}});
        },
        c.space_width, 2);
    EXPECT_EQ(Row(), c.row) << "from " << c.left << " to " << c.right;
  }
}

TEST_F(D3D12ImmediateDrawerTest, BlendsOverThePictureAndDrawsLines) {
  source_.Publish(*presenter_, {8, 2, std::vector(16, TexelOf(0x0000FF))});
  Paint([&] {
    // Alpha 0x33 is a fifth: red becomes 0x33 and the blue beneath keeps four fifths, 0xCC.
    DrawBand(0, 1, 0x330000FF);
    const ImmediateVertex line[] = {{}, {3.25f, 0.5f, 0, 0, kGreen}, {6.25f, 0.5f, 0, 0, kGreen}};
    drawer_->BeginDrawBatch({line});
    drawer_->Draw({.primitive_type = ImmediatePrimitiveType::kLines, .count = 2, .base_vertex = 1});
    // Type 2 has no pipeline among the two. The red band after it shows that the paint goes on.
    drawer_->Draw({.primitive_type = ImmediatePrimitiveType{2}, .count = 3});
    drawer_->EndDrawBatch();
    DrawBand(7, 8, kRed);
  });
  EXPECT_EQ(Row(), "?bbgggbr");
  EXPECT_EQ(compat::LastPresentedImage(window_.hwnd()).pixels[0], 0xFF3300CC);
}

TEST_F(D3D12ImmediateDrawerTest, WhatFailsIsDrawnWhiteOrNotAtAll) {
  compat::FailDeviceCreation(2);
  const auto failed = Texture({kRed});
  const auto orphan = Texture({kRed});
  // The new drawer is made before the old one is destroyed, and both textures outlive the drawer
  // they were asked from. Their red must show in neither band.
  drawer_ = std::make_unique<D3D12ImmediateDrawer>(*provider_);
  drawer_->Initialize();
  drawer_->SetPresenter(presenter_.get());
  Paint([&] {
    DrawBand(0, 1, kWhite, {.texture = failed.get()});
    DrawBand(1, 2, kGreen, {.texture = orphan.get()});
    const std::vector<ImmediateVertex> too_many(200000, {8, 2, 0, 0, kRed});
    drawer_->BeginDrawBatch({too_many});
    drawer_->Draw({.count = 3});
    drawer_->EndDrawBatch();
  });
  EXPECT_EQ(Row(), "wg......");
}

TEST_F(D3D12ImmediateDrawerTest, MoreViewsThanAHeapHolds) {
  const std::array textures = {Texture({kRed}), Texture({kBlue})};
  Paint([&] {
    // The texture changes with every band, so no binding can be reused. Each column ends on an odd
    // i, such as 511 or 2049, hence on blue.
    for (int i = 0; i < 2050; ++i) {
      DrawBand(i / 512, i / 512 + 1, kWhite, {.texture = textures[i % 2].get()});
    }
  });
  EXPECT_EQ(Row(), "bbbbb...");
}

// The device is up to three paints behind; the address sanitizer sees what is freed too early.
TEST_F(D3D12ImmediateDrawerTest, KeepsWhatPaintsStillReadAndNoMore) {
  const std::vector<ImmediateVertex> ballast(500);
  std::unique_ptr<ImmediateTexture> older = Texture({kBlue});
  for (int frame = 1; frame <= Rounds(2500, 10000); ++frame) {
    const bool is_odd = frame % 2;
    Paint([&] {
      DrawBand(0, 4, kWhite, {.texture = older.get()});
      // The temporary texture dies at the end of this statement and the older one at the next
      // assignment, both while the list that reads them is still being recorded.
      DrawBand(4, 8, kWhite, {.texture = Texture({is_odd ? kRed : kGreen}).get()});
      older = Texture({kBlue});
      drawer_->BeginDrawBatch({ballast});
      drawer_->EndDrawBatch();
    });
    // As 97 is odd, the checks alternate between odd and even frames, and so between red and
    // green.
    if (frame % 97 == 0) {
      ASSERT_EQ(Row(), is_odd ? "bbbbrrrr" : "bbbbgggg");
    }
    if (frame == 1000) {  // another presenter counts from 1
      drawer_->SetPresenter(nullptr);
      MakePresenter();
      drawer_->SetPresenter(presenter_.get());
    }
    // A drawer that freed nothing would still pass the picture checks; these limits catch it.
    ASSERT_LE(drawer_->page_count(), 4u);
    ASSERT_LE(drawer_->retired_resource_count(), 4u * 6);
  }
}

}  // namespace
}  // namespace orvane::ui::d3d12
