// A piece of the console's physical memory, from which a test takes room for whatever its commands
// name. The bytes are the caller's: guest memory, or a vector that becomes a file. Addresses are
// physical ones. For one thread; running out of room throws.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "graphics/testing/gpu_state.h"

namespace orvane::graphics::cmd {

struct IndexBuffer {
  uint32_t address = 0;
  uint32_t count = 0;
  xenos::IndexFormat format = xenos::IndexFormat::kInt16;
  xenos::Endian endian = xenos::Endian::kSwapBytesIn16;
};

// The texture's own pitch in texels, or the least that tiled and linear ones both allow.
uint32_t PitchOf(const Texture& texture);

class Arena {
 public:
  static constexpr uint32_t kPageSize = 4096;

  // The base is a multiple of the page size.
  Arena(uint32_t base, std::span<uint8_t> bytes) : base_(base), bytes_(bytes) {}

  uint32_t base() const { return base_; }
  std::span<const uint8_t> used_bytes() const { return bytes_.first(used_size_); }
  // Gives everything back.
  void Reset();

  // Zeroed.
  uint32_t Allocate(size_t size, uint32_t alignment = 32);
  // Gives it back with its address, and room for the first level. Mips are the test's own affair.
  Texture Allocate(Texture texture);

  std::span<uint8_t> Bytes(uint32_t address, size_t size) const;
  be_u32& Word(uint32_t address) const {
    return *reinterpret_cast<be_u32*>(Bytes(address, 4).data());
  }

  // Values go in and come out in the host's byte order, and lie so that the GPU reads the same.
  void Write(uint32_t address, std::span<const std::byte> values, xenos::Endian endian);
  uint32_t PutWords(std::span<const uint32_t> words);

  template <typename Vertex>
  VertexBuffer PutVertices(const std::vector<Vertex>& vertices,
                           xenos::Endian endian = xenos::Endian::kSwapBytesIn32) {
    static_assert(sizeof(Vertex) % 4 == 0);
    const auto bytes = std::as_bytes(std::span(vertices));
    const uint32_t address = Allocate(bytes.size());
    Write(address, bytes, endian);
    return {address, static_cast<uint32_t>(bytes.size()), endian};
  }
  IndexBuffer PutIndices16(const std::vector<uint16_t>& indices,
                           xenos::Endian endian = xenos::Endian::kSwapBytesIn16);
  IndexBuffer PutIndices32(const std::vector<uint32_t>& indices,
                           xenos::Endian endian = xenos::Endian::kSwapBytesIn32);

  // The first level of a texture: its texels or blocks, row by row and slice by slice without gaps.
  template <typename T>
  Texture PutTexture(const Texture& description, const std::vector<T>& texels) {
    const Texture texture = Allocate(description);
    WriteTexels(texture, std::as_bytes(std::span(texels)));
    return texture;
  }
  void WriteTexels(const Texture& texture, std::span<const std::byte> texels);
  template <typename T = uint32_t>
  std::vector<T> ReadTexels(const Texture& texture) const {
    const std::vector<uint8_t> bytes = ReadTexelBytes(texture);
    std::vector<T> texels(bytes.size() / sizeof(T));
    std::memcpy(texels.data(), bytes.data(), texels.size() * sizeof(T));
    return texels;
  }

  // The big-endian words that hold an address, by their distance from the base. The contents work
  // at another base when the difference between the two is added to each of these.
  const std::vector<uint32_t>& address_offsets() const { return address_offsets_; }
  void MarkAddress(uint32_t word_address) { address_offsets_.push_back(word_address - base_); }

 private:
  std::vector<uint8_t> ReadTexelBytes(const Texture& texture) const;

  uint32_t base_;
  std::span<uint8_t> bytes_;
  size_t used_size_ = 0;
  std::vector<uint32_t> address_offsets_;
};

}  // namespace orvane::graphics::cmd
