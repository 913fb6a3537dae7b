// The current value of every register of the console GPU, in the host's byte order. The graphics
// system owns it. Guest threads and the GPU's own thread read and write it without a lock, one word
// at a time; only the command stream orders these accesses. Callers keep indices below the count.
#pragma once

#include <orvane/graphics/registers/fetch_constants.h>
#include <orvane/graphics/registers/register_records.h>

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <span>

namespace orvane::graphics {

enum class RegisterValueType : uint32_t { Dword = 0, Float = 1 };

struct RegisterInfo {
  RegisterValueType type;
  const char* name;
};

class RegisterFile {
 public:
  static constexpr uint32_t kRegisterCount = 0x5003;

  // Null for an index without a name.
  static const RegisterInfo* GetRegisterInfo(uint32_t index);

  void Clear() { values_.fill(0); }

  uint32_t operator[](uint32_t index) const {
    return std::atomic_ref(values_[index]).load(std::memory_order_relaxed);
  }
  // As a float, or as a record of register_records.h, most of which know their index.
  template <typename T>
  T Get(uint32_t index = T::kIndex) const {
    return std::bit_cast<T>((*this)[index]);
  }

  void Set(uint32_t index, uint32_t value) {
    std::atomic_ref(values_[index]).store(value, std::memory_order_relaxed);
  }
  void SetFloat(uint32_t index, float value) { Set(index, std::bit_cast<uint32_t>(value)); }
  template <typename Record>
  void Set(Record record) {
    Set(Record::kIndex, reg::ToWord(record));
  }

  xenos::VertexFetchConstant GetVertexFetch(uint32_t number) const {
    return GetFetch<xenos::VertexFetchConstant>(number);
  }
  xenos::TextureFetchConstant GetTextureFetch(uint32_t number) const {
    return GetFetch<xenos::TextureFetchConstant>(number);
  }

  // Shader constants in place, to be copied in bulk. From SHADER_CONSTANT_000_X on only: the
  // guest's register window ends before them, so they belong to the GPU's thread alone.
  std::span<const uint32_t> constants(uint32_t first_index, uint32_t count) const {
    return {values_.data() + first_index, count};
  }
  std::span<uint32_t> constants(uint32_t first_index, uint32_t count) {
    return {values_.data() + first_index, count};
  }

 private:
  template <typename Constant>
  Constant GetFetch(uint32_t number) const {
    typename Constant::Words words;
    const size_t first = reg::SHADER_CONSTANT_FETCH_00_0 + number * words.size();
    for (size_t i = 0; i < words.size(); ++i) words[i] = values_[first + i];
    return Constant::FromWords(words);
  }

  mutable std::array<uint32_t, kRegisterCount> values_{};  // atomic_ref takes nothing const
};

}  // namespace orvane::graphics
