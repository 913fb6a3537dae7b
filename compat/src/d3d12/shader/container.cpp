/*
 * Takes the binary container of a shader apart into signatures and code words. ReadContainer
 * checks the fixed header, then the checksum, then the bounds of each chunk, and hands signature
 * chunks to ReadSignature. Offsets and lengths come from the input, so they are compared with the
 * size at hand before Word reads through them. ContainerChecksum feeds 64-byte blocks to Compress
 * but pads the end in its own way, so a stock MD5 gives other values.
 */
#include "container.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

namespace compat::shader {
namespace {

constexpr size_t kHeaderSize = 32;
constexpr size_t kChunkHeaderSize = 8;

// Checks no bounds: the caller makes sure that four bytes are left at `offset`. Copying allows
// offsets that are not multiples of 4.
uint32_t Word(std::span<const uint8_t> bytes, size_t offset) {
  uint32_t value;
  std::memcpy(&value, bytes.data() + offset, sizeof(value));
  return value;
}

using Block = std::array<uint32_t, 16>;

// The compression function of MD5.
void Compress(std::array<uint32_t, 4>& state, const Block& block) {
  // Entry i is the whole part of |sin(i + 1)| * 2^32, in radians: sin(1) = 0.84147 gives
  // 0xD76AA478. The table is filled once, on the first call.
  static const std::array<uint32_t, 64> kSines = [] {
    std::array<uint32_t, 64> sines;
    for (int i = 0; i < 64; ++i) {
      sines[i] = static_cast<uint32_t>(std::floor(std::fabs(std::sin(i + 1.0)) * 4294967296.0));
    }
    return sines;
  }();
  static constexpr int kRotations[4][4] = {
      {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  auto [a, b, c, d] = state;
  for (int i = 0; i < 64; ++i) {
    uint32_t mixed;
    int word;
    // The running i serves all four rounds, since multiples of 16 drop out of the index: i = 16
    // picks word 81 % 16 = 1, and i = 32 picks 101 % 16 = 5.
    switch (i / 16) {
      case 0:
        mixed = (b & c) | (~b & d);
        word = i;
        break;
      case 1:
        mixed = (d & b) | (~d & c);
        word = 5 * i + 1;
        break;
      case 2:
        mixed = b ^ c ^ d;
        word = 3 * i + 5;
        break;
      default:
        mixed = c ^ (b | ~d);
        word = 7 * i;
    }
    const uint32_t sum = a + mixed + kSines[i] + block[word % 16];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, kRotations[i / 16][i % 4]);
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

// Appends to `elements`, so entries read before a failure stay there. Name offsets count from the
// start of the chunk's data, as `first` does.
bool ReadSignature(std::span<const uint8_t> data, bool with_streams,
                   std::vector<SignatureElement>& elements, std::string& error) {
  const size_t element_size = with_streams ? 28 : 24;
  if (data.size() < 8) {
    error = "a signature without its header";
    return false;
  }
  const uint32_t count = Word(data, 0);
  const uint32_t first = Word(data, 4);
  // Dividing the room, not multiplying the count, keeps a huge count from overflowing. With 56
  // bytes and first = 8, 48 / 24 allows two short elements.
  if (first > data.size() || count > (data.size() - first) / element_size) {
    error = "a signature longer than its chunk";
    return false;
  }
  for (uint32_t i = 0; i < count; ++i) {
    size_t offset = first + i * element_size;
    SignatureElement element;
    // The stream leads the longer form. Stepping over it lets both forms share the offsets below.
    if (with_streams) {
      element.stream = static_cast<uint8_t>(Word(data, offset));
      offset += 4;
    }
    const uint32_t name = Word(data, offset);
    // An offset past the end is clamped to an empty rest, which has no terminator and so fails
    // below.
    const auto rest = data.subspan(std::min<size_t>(name, data.size()));
    const auto end = std::find(rest.begin(), rest.end(), 0);
    if (end == rest.end()) {
      error = "a semantic name outside its chunk";
      return false;
    }
    element.name.assign(rest.begin(), end);
    element.semantic_index = Word(data, offset + 4);
    element.system_value = static_cast<dxbc::SystemValue>(Word(data, offset + 8));
    element.component_type = static_cast<dxbc::ComponentType>(Word(data, offset + 12));
    element.register_index = Word(data, offset + 16);
    element.mask = data[offset + 20] & 0xF;
    elements.push_back(std::move(element));
  }
  return true;
}

}  // namespace

// Returns the first match or null. The pointer leads into `signature` and lasts no longer than its
// elements.
const SignatureElement* FindElement(std::span<const SignatureElement> signature,
                                    std::string_view name, uint32_t semantic_index) {
  for (const SignatureElement& element : signature) {
    // Comparing lengths first keeps a name from matching a longer one that starts with it.
    if (element.semantic_index == semantic_index && element.name.size() == name.size() &&
        strncasecmp(element.name.data(), name.data(), name.size()) == 0) {
      return &element;
    }
  }
  return nullptr;
}

Checksum ContainerChecksum(std::span<const uint8_t> bytes) {
  Checksum state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  auto rest = bytes.subspan(dxbc::kChecksumStart);
  const uint32_t bit_count = static_cast<uint32_t>(rest.size()) * 8;
  Block block;
  for (; rest.size() >= sizeof(block); rest = rest.subspan(sizeof(block))) {
    std::memcpy(block.data(), rest.data(), sizeof(block));
    Compress(state, block);
  }
  // The length comes before the last bytes when the block has room for it, else in one of its own.
  const size_t last_word = 15;
  // Bit count, tail, end marker and closing word share one block: 4 + 55 + 1 + 4 = 64 bytes, so a
  // tail of 56 no longer fits.
  const bool fits = rest.size() < 56;
  block = {};
  auto* out = reinterpret_cast<uint8_t*>(block.data()) + (fits ? 4 : 0);
  std::copy(rest.begin(), rest.end(), out);
  out[rest.size()] = 0x80;
  if (!fits) {
    Compress(state, block);
    block = {};
  }
  block[0] = bit_count;
  block[last_word] = bit_count >> 2 | 1;
  Compress(state, block);
  return state;
}

// Pass an empty `container`: signatures are appended to it, and a failure can leave it partly
// filled.
bool ReadContainer(std::span<const uint8_t> bytes, Container& container, std::string& error) {
  if (bytes.size() < kHeaderSize || Word(bytes, 0) != dxbc::kContainerFourCc) {
    error = "not a shader container";
    return false;
  }
  const uint32_t size = Word(bytes, 24);
  if (size < kHeaderSize || size > bytes.size()) {
    error = "a container cut short";
    return false;
  }
  bytes = bytes.first(size);
  const auto checksum = ContainerChecksum(bytes);
  if (std::memcmp(bytes.data() + 4, checksum.data(), sizeof(checksum)) != 0) {
    error = "a wrong checksum";
    return false;
  }
  const uint32_t chunk_count = Word(bytes, 28);
  if (chunk_count > (size - kHeaderSize) / 4) {
    error = "more chunks than the container has room for";
    return false;
  }
  for (uint32_t i = 0; i < chunk_count; ++i) {
    const uint32_t offset = Word(bytes, kHeaderSize + i * 4);
    // The order matters: size is at least 32, so the first subtraction cannot wrap, and passing
    // the first test makes the length readable. In a container of 100 bytes, a chunk at 60 can
    // hold 32.
    if (offset > size - kChunkHeaderSize ||
        Word(bytes, offset + 4) > size - kChunkHeaderSize - offset) {
      error = "a chunk outside the container";
      return false;
    }
    const auto data = bytes.subspan(offset + kChunkHeaderSize, Word(bytes, offset + 4));
    bool good = true;
    switch (Word(bytes, offset)) {
      case dxbc::FourCc('I', 'S', 'G', 'N'):
        good = ReadSignature(data, false, container.inputs, error);
        break;
      case dxbc::FourCc('O', 'S', 'G', 'N'):
        good = ReadSignature(data, false, container.outputs, error);
        break;
      case dxbc::FourCc('O', 'S', 'G', '5'):
        good = ReadSignature(data, true, container.outputs, error);
        break;
      case dxbc::FourCc('P', 'C', 'S', 'G'):
        good = ReadSignature(data, false, container.patch_constants, error);
        break;
      case dxbc::FourCc('S', 'H', 'E', 'X'):
        // Bytes after the last whole word are dropped. A second code chunk replaces the first.
        container.code.resize(data.size() / 4);
        for (size_t j = 0; j < container.code.size(); ++j) container.code[j] = Word(data, j * 4);
        break;
      default:
        break;  // Descriptions for people and tools.
    }
    if (!good) return false;
  }
  if (container.code.empty()) {
    error = "a container without code";
    return false;
  }
  return true;
}

}  // namespace compat::shader
