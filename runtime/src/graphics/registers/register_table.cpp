/*
 * Finds the name and value type of a register by its index. The first GetRegisterInfo call builds
 * the one table: listed registers first, then the constant banks, whose names are generated. Later
 * calls only read it, so the pointers they return stay valid.
 */
#include <fmt/core.h>
#include <orvane/graphics/registers/register_file.h>

#include <deque>
#include <string>

namespace orvane::graphics {
namespace {

class RegisterTable {
 public:
  RegisterTable() {
    struct Row {
      uint32_t index;
      RegisterInfo info;
    };
    static constexpr Row kListed[] = {
#define ORVANE_REGISTER(index, type, name) {index, {RegisterValueType::type, #name}},
#include <orvane/graphics/registers/register_list.inc>
#undef ORVANE_REGISTER
    };
    for (const Row& row : kListed) infos_[row.index] = row.info;

    using enum RegisterValueType;
    // Four registers make one constant: offset 2047 gives 511 and W.
    AddBank(reg::SHADER_CONSTANT_000_X, reg::SHADER_CONSTANT_511_W, Float,
            [](uint32_t i) { return fmt::format("{:03}_{}", i / 4, "XYZW"[i % 4]); });
    AddBank(reg::SHADER_CONSTANT_FETCH_00_0, reg::SHADER_CONSTANT_FETCH_31_5, Dword,
            [](uint32_t i) { return fmt::format("FETCH_{:02}_{}", i / 6, i % 6); });
    AddBank(reg::SHADER_CONSTANT_BOOL_000_031, reg::SHADER_CONSTANT_BOOL_224_255, Dword,
            [](uint32_t i) { return fmt::format("BOOL_{:03}_{:03}", 32 * i, 32 * i + 31); });
    AddBank(reg::SHADER_CONSTANT_LOOP_00, reg::SHADER_CONSTANT_LOOP_31, Dword,
            [](uint32_t i) { return fmt::format("LOOP_{:02}", i); });
  }

  const RegisterInfo* Find(uint32_t index) const {
    // The range check must come first. An entry without a name is a gap and gives null.
    return index < infos_.size() && infos_[index].name ? &infos_[index] : nullptr;
  }

 private:
  void AddBank(uint32_t first, uint32_t last, RegisterValueType type,
               std::string (*name_of)(uint32_t)) {
    // The last index belongs to the bank.
    for (uint32_t index = first; index <= last; ++index) {
      infos_[index] = {type,
                       names_.emplace_back("SHADER_CONSTANT_" + name_of(index - first)).c_str()};
    }
  }

  std::array<RegisterInfo, RegisterFile::kRegisterCount> infos_{};
  // Owns the generated names. A deque leaves its elements in place as it grows, so the c_str()
  // pointers in infos_ hold; a vector would move them.
  std::deque<std::string> names_;
};

}  // namespace

const RegisterInfo* RegisterFile::GetRegisterInfo(uint32_t index) {
  // Never destroyed: the GPU's thread may outlive main.
  static const RegisterTable* const table = new RegisterTable;
  return table->Find(index);
}

}  // namespace orvane::graphics
