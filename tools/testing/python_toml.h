// A second opinion on the files that we write: Python's TOML parser.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace veyra {

// Whether it reads the file, and the Python expression holds of the table `t`. The expression must
// be without apostrophes.
inline bool PythonFinds(const std::filesystem::path& path, const std::string& expression) {
  const std::string command =
      "python3 -c 'import sys, tomllib\nt = tomllib.load(open(sys.argv[1], \"rb\"))\nassert (" +
      expression + "), t' '" + path.string() + "'";
  return std::system(command.c_str()) == 0;
}

}  // namespace veyra
