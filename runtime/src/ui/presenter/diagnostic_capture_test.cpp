/*
 * Drives DiagnosticCapture with made-up times and a fake presenter, then checks the log and the
 * file. The file is read back by FFmpeg's decoder, so a header or byte order that only the writer
 * understands would show. The fixture names the path before each test and resets the variables
 * after it.
 */
#include "ui/presenter/diagnostic_capture.h"

#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include <random>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "testing/captured_log.h"
#include "testing/temp_folder.h"
#include "ui/testing/fake_presenter.h"

namespace orvane::ui {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::StartsWith;

// By FFmpeg, as R, G, B, A.
CapturedImage DecodeBmp(const std::string& file) {
  const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_BMP);
  AVCodecContext* context = avcodec_alloc_context3(codec);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  // Also allocates the padding that FFmpeg's decoders may read beyond the data.
  av_new_packet(packet, static_cast<int>(file.size()));
  file.copy(reinterpret_cast<char*>(packet->data), file.size());
  CapturedImage image;
  // Any failure leaves the image empty, so it is the caller's comparison that fails.
  if (avcodec_open2(context, codec, nullptr) == 0 && avcodec_send_packet(context, packet) == 0 &&
      avcodec_receive_frame(context, frame) == 0 && frame->format == AV_PIX_FMT_BGRA) {
    image = {uint32_t(frame->width), uint32_t(frame->height)};
    for (int y = 0; y < frame->height; ++y) {
      for (int x = 0; x < frame->width; ++x) {
        const uint8_t* const pixel = frame->data[0] + y * frame->linesize[0] + x * 4;
        image.data.insert(image.data.end(), {pixel[2], pixel[1], pixel[0], pixel[3]});
      }
    }
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&context);
  return image;
}

class DiagnosticCaptureTest : public ::testing::Test {
 protected:
  DiagnosticCaptureTest() {
    cvar::SetFlagByName("d3d12_debug_capture_guest_output_path", path_.string());
  }
  ~DiagnosticCaptureTest() override { cvar::ResetAllFlags(); }

  void PaintAt(std::chrono::milliseconds time) {
    capture_.CaptureGuestOutputForDiagnostics(presenter_, DiagnosticCapture::TimePoint(time));
  }

  testing::TempFolder folder_;
  // Made from folder_, which therefore has to be declared first.
  const std::filesystem::path path_ = folder_ / "new/folders/frame.bmp";
  testing::CapturedLog log_{log::core_category(), LogLevel::kInfo};
  testing::FakePresenter presenter_;
  DiagnosticCapture capture_;
};

TEST_F(DiagnosticCaptureTest, WritesOneFrameAfterTheDelayThatOthersCanRead) {
  CapturedImage& image = presenter_.captured = {37, 11, 37 * 4};
  std::mt19937 random(1);
  for (size_t i = 0; i < image.stride * image.height; ++i) {
    // Alpha is 255 because the writer stores nothing else; other values would not come back.
    image.data.push_back(i % 4 == 3 ? 255 : static_cast<uint8_t>(random()));
  }
  cvar::SetFlagByName("d3d12_debug_capture_guest_output_delay_seconds", "2");
  // The first paint starts the delay: 5000 + 2000 = 7000 ms, so 6999 is too early, 7000 writes and
  // 9000 finds the turn taken.
  PaintAt(5000ms);
  PaintAt(6999ms);
  EXPECT_FALSE(exists(path_));
  PaintAt(7000ms);
  PaintAt(9000ms);
  EXPECT_THAT(log_.lines(), ElementsAre(StartsWith("info: D3D12Presenter: Wrote 37x11")));

  const CapturedImage decoded = DecodeBmp(testing::ReadText(path_));
  EXPECT_EQ(decoded.width, image.width);
  EXPECT_EQ(decoded.data, image.data);
}

TEST_F(DiagnosticCaptureTest, IsTriedOnlyOnce) {
  PaintAt(0ms);
  // A frame is there now, but the failure at 0 ms has used up the only attempt.
  presenter_.captured = {1, 1, 4, {1, 2, 3, 4}};
  PaintAt(1ms);
  EXPECT_FALSE(exists(path_));
  EXPECT_THAT(log_.lines(), ElementsAre(StartsWith("error: D3D12Presenter: Failed to write")));
  // Linux opens this device but refuses the data, an error that may come only with the final
  // flush.
  EXPECT_FALSE(WriteBmpFile(presenter_.captured, "/dev/full"));
}

}  // namespace
}  // namespace orvane::ui
