// Rows that set many variables at once. What this build does not have or refuses is passed over.
#pragma once

#include <string_view>
#include <vector>

namespace veyra {

struct Setting {
  std::string_view name;
  std::string_view value;
  std::string_view fallback = {};  // for when the value is refused
};

struct Preset {
  std::vector<Setting> settings;
  const char* status;
  bool is_warning;
};

// By a value of the scaler's or the performance's row. Null for "custom".
const Preset* FindPreset(std::string_view value);
const Preset& InterfaceDefaults();

}  // namespace veyra
