/*
 * Checks the image writer against an independent decoder, libavcodec. Generated pictures of
 * several sizes are saved to a temporary folder, read back and compared in size and pixels. A
 * second test covers paths where opening or writing must fail.
 */
#include <compat/image.h>
#include <gtest/gtest.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <fstream>
#include <iterator>
#include <string>

#include "testing/temp_folder.h"

namespace compat {
namespace {

// The picture as another program sees it; empty when the file is damaged.
Image ReadPicture(const std::string& path) {
  std::ifstream stream(path, std::ios::binary);
  std::string file{std::istreambuf_iterator<char>(stream), {}};
  // The size is taken before padding is added: the decoder may read past the packet's end, but
  // must not count those bytes as data.
  const auto size = static_cast<int>(file.size());
  file.resize(file.size() + AV_INPUT_BUFFER_PADDING_SIZE);

  AVCodecContext* codec = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_PNG));
  // Makes the decoder verify checksums and fail on errors, where it might otherwise return a
  // repaired picture.
  codec->err_recognition = AV_EF_CRCCHECK | AV_EF_EXPLODE;
  AVPacket* packet = av_packet_alloc();
  // The packet only borrows the string's memory, so the string must live until decoding is done.
  packet->data = reinterpret_cast<uint8_t*>(file.data());
  packet->size = size;
  AVFrame* frame = av_frame_alloc();
  Image image;
  if (avcodec_open2(codec, nullptr, nullptr) == 0 && avcodec_send_packet(codec, packet) == 0 &&
      avcodec_receive_frame(codec, frame) == 0 && frame->format == AV_PIX_FMT_RGB24) {
    image.width = static_cast<uint32_t>(frame->width);
    image.height = static_cast<uint32_t>(frame->height);
    for (int y = 0; y < frame->height; ++y) {
      for (int x = 0; x < frame->width; ++x) {
        // Rows in a frame may be padded, so they are found by linesize and not by three times the
        // width.
        const uint8_t* const pixel = frame->data[0] + y * frame->linesize[0] + 3 * x;
        image.pixels.push_back(pixel[0] << 16 | pixel[1] << 8 | pixel[2]);
      }
    }
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&codec);
  return image;
}

TEST(SaveImage, WritesWhatOthersRead) {
  const orvane::testing::TempFolder folder;
  const std::string path = folder / "picture.png";
  const struct {
    int line;
    uint32_t width, height;
  } rows[] = {
      {__LINE__, 1, 1}, {__LINE__, 3, 2}, {__LINE__, 300, 200}};  // the last in three blocks
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    Image image{row.width, row.height, {}};
    // The multiplication wraps at 32 bits and spreads values over all four bytes, so swapped
    // channels or rows would show.
    for (uint32_t i = 0; i < row.width * row.height; ++i) image.pixels.push_back(i * 0x9E3779B1);
    ASSERT_TRUE(SaveImage(image, path));
    const Image seen = ReadPicture(path);
    EXPECT_EQ(seen.width, row.width);
    EXPECT_EQ(seen.height, row.height);
    // The file has no place for the top byte, so it is cleared before comparing.
    for (uint32_t& pixel : image.pixels) pixel &= 0xFFFFFF;
    EXPECT_EQ(seen.pixels, image.pixels);
  }
}

TEST(SaveImage, SaysWhenItCannotWrite) {
  EXPECT_FALSE(SaveImage({1, 1, {0}}, "/missing folder/picture.png"));
  // This device can be opened but refuses every write, so the error shows only when the data is
  // flushed.
  EXPECT_FALSE(SaveImage({1, 1, {0}}, "/dev/full"));
}

}  // namespace
}  // namespace compat
