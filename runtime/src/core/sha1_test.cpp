/*
 * Checks the digests against published examples and checks that cutting a message into pieces does
 * not change its digest.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <orvane/core/sha1.h>

#include <string>

namespace {

std::string Hex(const sha1::SHA1::Digest& digest) {
  std::string text;
  for (uint8_t byte : digest) text += fmt::format("{:02x}", byte);
  return text;
}
// The span only views the text, so the string has to outlive it.
std::span<const uint8_t> Bytes(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

TEST(Sha1, GivesTheStandardsExamples) {
  const struct {
    int line;
    std::string message;
    const char* digest;
  } cases[] = {
      {__LINE__, "", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
      {__LINE__, "abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
      {__LINE__, "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
       "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
      {__LINE__, std::string(1000000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Hex(sha1::SHA1::Of(Bytes(c.message))), c.digest) << "line " << c.line;
  }
}

TEST(Sha1, DoesNotDependOnHowTheMessageIsCut) {
  std::string message;
  for (int i = 0; i < 200; ++i) message += static_cast<char>(i * 37);
  // These lengths cover each case of the padding, such as 55, where one byte of it is enough, and
  // 56, where it needs another block.
  for (size_t length = 50; length <= 200; ++length) {
    const auto bytes = Bytes(message).first(length);
    sha1::SHA1 pieces;
    // Since 7 does not divide 64, pieces run across the ends of blocks.
    for (size_t at = 0; at < length; at += 7) {
      pieces.ProcessBytes(bytes.subspan(at, std::min<size_t>(7, length - at)));
    }
    ASSERT_EQ(Hex(pieces.GetDigest()), Hex(sha1::SHA1::Of(bytes))) << length;
  }
}

}  // namespace
