/*
 * Executes fetch instructions and stores what they give in temporary registers. A vertex fetch
 * works out a word address, loads the words its format needs through LoadVertexWord, unpacks them
 * to floats and passes them to StoreFetchResult, which applies the write mask and the component
 * selection. The address and the fetch constant stay in state_ for the mini fetches that follow,
 * so the order in which fetches run matters.
 */
#include <orvane/core/endian.h>
#include <orvane/graphics/shader_interpreter.h>
#include <orvane/graphics/trace_writer.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace orvane::graphics {

namespace {

using Float4 = ShaderInterpreter::Float4;
using Words = std::array<uint32_t, 4>;

constexpr uint32_t kPhysicalAddressMask = 0x1FFFFFFF;

// What does not fit becomes the nearest value that does; a NaN becomes 0.
int32_t FloorToInteger(float value) {
  // The limits are tested before the cast, which is undefined for values out of range. 2^31 is the
  // first that does not fit, while -2^31 still does. A NaN fails both tests and is caught last.
  const float floor = std::floor(value);
  if (floor >= 0x1p31f) return INT32_MAX;
  if (floor < -0x1p31f) return INT32_MIN;
  return std::isnan(floor) ? 0 : static_cast<int32_t>(floor);
}

// A component of a packed format: bits of one of the words.
struct Field {
  uint8_t word;
  uint8_t first_bit;
  uint8_t width;
};

float UnpackField(const Words& words, Field field, const VertexFetchRecord& fetch) {
  // A width of 0 is a component the format lacks. It must leave here, as the code below would
  // divide by a range of 0 or shift by 32.
  if (!field.width) return 0.0f;
  const uint32_t range = (1u << field.width) - 1;
  const uint32_t bits = words[field.word] >> field.first_bit & range;
  if (!fetch.is_signed) {
    const auto value = static_cast<float>(bits);
    return fetch.is_integer ? value : value / static_cast<float>(range);
  }
  const uint32_t unused_bits = 32 - field.width;
  // Moves the field to the top of the word and back, which extends its sign: ten set bits become
  // -1.
  const auto value = static_cast<float>(static_cast<int32_t>(bits << unused_bits) >> unused_bits);
  if (fetch.is_integer) return value;
  // Spreads the values evenly from -1 to 1 without an exact zero: eight bits take -128 to -1, 127
  // to 1 and 0 to 1/255.
  if (fetch.signed_rf_mode) return (value + 0.5f) * 2.0f / static_cast<float>(range);
  // The lowest value has no positive counterpart, so -128 / 127 has to be held at -1.
  return std::max(value / static_cast<float>(range >> 1), -1.0f);
}

Float4 UnpackFields(const Words& words, const std::array<Field, 4>& fields,
                    const VertexFetchRecord& fetch) {
  return {UnpackField(words, fields[0], fetch), UnpackField(words, fields[1], fetch),
          UnpackField(words, fields[2], fetch), UnpackField(words, fields[3], fetch)};
}

// Whole words can't go through UnpackField, where the range would need a shift by 32. A float
// can't hold 0xFFFFFFFF, which rounds to 2^32, so the largest unsigned fraction is exactly 1.
float UnpackInteger(uint32_t word, const VertexFetchRecord& fetch) {
  if (!fetch.is_signed) {
    const auto value = static_cast<float>(word);
    return fetch.is_integer ? value : value / 4294967296.0f;
  }
  const auto value = static_cast<float>(static_cast<int32_t>(word));
  if (fetch.is_integer) return value;
  return (fetch.signed_rf_mode ? value + 0.5f : value) / 2147483648.0f;
}

// The console has neither denormal halves nor infinite ones.
float UnpackHalf(uint32_t half) {
  const uint32_t sign = (half & 0x8000) << 16;
  const uint32_t exponent = half >> 10 & 0x1F;
  const uint32_t mantissa = half & 0x3FF;
  // 112 is the difference of the exponent biases, 127 and 15: 0x3C00 becomes 1. The top exponent
  // is an ordinary one here, so 0x7C00 is 65536.
  return std::bit_cast<float>(exponent ? sign | (exponent + 112) << 23 | mantissa << 13 : sign);
}

Float4 Unpack(const Words& words, const VertexFetchRecord& fetch) {
  switch (static_cast<VertexFormat>(fetch.format)) {
    case VertexFormat::k_8_8_8_8:
      return UnpackFields(words, {{{0, 0, 8}, {0, 8, 8}, {0, 16, 8}, {0, 24, 8}}}, fetch);
    case VertexFormat::k_2_10_10_10:
      return UnpackFields(words, {{{0, 0, 10}, {0, 10, 10}, {0, 20, 10}, {0, 30, 2}}}, fetch);
    case VertexFormat::k_10_11_11:
      return UnpackFields(words, {{{0, 0, 11}, {0, 11, 11}, {0, 22, 10}}}, fetch);
    case VertexFormat::k_11_11_10:
      return UnpackFields(words, {{{0, 0, 10}, {0, 10, 11}, {0, 21, 11}}}, fetch);
    case VertexFormat::k_16_16:
      return UnpackFields(words, {{{0, 0, 16}, {0, 16, 16}}}, fetch);
    case VertexFormat::k_16_16_16_16:
      return UnpackFields(words, {{{0, 0, 16}, {0, 16, 16}, {1, 0, 16}, {1, 16, 16}}}, fetch);
    // The shorter format can share this, since words that were not loaded are zero and unpack to
    // 0.
    case VertexFormat::k_16_16_FLOAT:
    case VertexFormat::k_16_16_16_16_FLOAT:
      return {UnpackHalf(words[0]), UnpackHalf(words[0] >> 16), UnpackHalf(words[1]),
              UnpackHalf(words[1] >> 16)};
    // Without a zero among the signed fractions, components that are not there must be left out.
    case VertexFormat::k_32:
      return {UnpackInteger(words[0], fetch)};
    case VertexFormat::k_32_32:
      return {UnpackInteger(words[0], fetch), UnpackInteger(words[1], fetch)};
    case VertexFormat::k_32_32_32_32:
      return {UnpackInteger(words[0], fetch), UnpackInteger(words[1], fetch),
              UnpackInteger(words[2], fetch), UnpackInteger(words[3], fetch)};
    case VertexFormat::k_32_FLOAT:
    case VertexFormat::k_32_32_FLOAT:
    case VertexFormat::k_32_32_32_32_FLOAT:
    case VertexFormat::k_32_32_32_FLOAT:
      return std::bit_cast<Float4>(words);
  }
  return {};
}

}  // namespace

void ShaderInterpreter::ExecuteVertexFetch(const MicrocodeSlot& words) {
  // A mini fetch goes where the last full one that ran has left the address.
  VertexFetchRecord fetch;
  ParseVertexFetchInstruction(words, {}, fetch);
  if (fetch.is_predicated && fetch.predicate_condition != state_.predicate) return;
  if (!fetch.is_mini_fetch) {
    const OperandRecord& index_source = fetch.operands[0];
    float index = temp_registers_[GetRegisterIndex(index_source.index, index_source.addressing)]
                                 [index_source.components[0]];
    // With the floor below, this rounds to the nearest index.
    if (fetch.is_index_rounded) index += 0.5f;
    state_.vertex_fetch_constant = fetch.operands[1].index;
    const uint32_t base =
        register_file_[reg::SHADER_CONSTANT_FETCH_00_0 + 2 * state_.vertex_fetch_constant] >> 2;
    // Unsigned, so a negative index wraps around; LoadVertexWord checks the final address against
    // the bounds of the buffer.
    state_.vertex_fetch_address =
        base + fetch.stride * static_cast<uint32_t>(FloorToInteger(index));
  }

  Float4 value{};
  const uint32_t needed_words =
      xenos::GetVertexFormatNeededWords(fetch.format, fetch.result.GetUsedResultComponents());
  // The instruction can name one constant more than there are.
  if (needed_words && state_.vertex_fetch_constant < kVertexFetchConstantCount) {
    const uint32_t address = state_.vertex_fetch_address + static_cast<uint32_t>(fetch.offset);
    Words loaded{};
    for (uint32_t i = 0; i < loaded.size(); ++i) {
      // Words that no used component needs are neither read nor traced.
      if (needed_words >> i & 1) {
        loaded[i] = LoadVertexWord(state_.vertex_fetch_constant, address + i);
      }
    }
    value = Unpack(loaded, fetch);
    if (fetch.exp_adjust) {
      // An adjustment of -2 scales by 0.25.
      const float scale = std::ldexp(1.0f, fetch.exp_adjust);
      for (float& component : value) component *= scale;
    }
  }
  // Reached even when nothing was loaded, so the destination is still written, with zeros and any
  // constant ones.
  StoreFetchResult(fetch.result, value);
}

uint32_t ShaderInterpreter::LoadVertexWord(uint32_t fetch_constant, uint32_t word_address) const {
  const uint32_t first = reg::SHADER_CONSTANT_FETCH_00_0 + 2 * fetch_constant;
  const uint32_t start = register_file_[first] >> 2;
  const uint32_t size = register_file_[first + 1] >> 2 & 0xFFFFFF;
  // One comparison covers both ends: an address below start wraps to a huge number. With start 100
  // and size 10, the words 100 to 109 pass.
  if (word_address - start >= size) return 0;

  const uint32_t address = word_address * 4 & kPhysicalAddressMask;
  uint32_t word;
  if (address + sizeof(word) > physical_memory_.size()) return 0;
  if (trace_writer_) trace_writer_->WriteMemoryRead(address, sizeof(word));
  // Copied because the bytes have no uint32_t object to point at; the fetch constant then says how
  // to swap them.
  std::memcpy(&word, physical_memory_.data() + address, sizeof(word));
  return xenos::SwapWord(word, static_cast<ByteSwapMode>(register_file_[first + 1] & 0b11));
}

void ShaderInterpreter::ExecuteTextureFetch(const MicrocodeSlot& words) {
  TextureFetchRecord fetch;
  ParseTextureFetchInstruction(words, fetch);
  if (fetch.is_predicated && fetch.predicate_condition != state_.predicate) return;
  if (fetch.result.target == ResultTarget::kRegister) StoreFetchResult(fetch.result, {});
}

void ShaderInterpreter::StoreFetchResult(const ResultRecord& result, const Float4& value) {
  Float4& destination = temp_registers_[GetRegisterIndex(result.index, result.addressing)];
  for (uint32_t i = 0; i < 4; ++i) {
    // Components outside the mask keep what the register held.
    if (!(result.write_mask >> i & 1)) continue;
    switch (result.components[i]) {
      case ComponentSelect::k0:
        destination[i] = 0.0f;
        break;
      case ComponentSelect::k1:
        destination[i] = 1.0f;
        break;
      default:
        // The selectors other than the two constants serve as indexes into value.
        destination[i] = value[static_cast<uint32_t>(result.components[i])];
        break;
    }
  }
}

}  // namespace orvane::graphics
