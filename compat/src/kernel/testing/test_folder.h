// A fixture with an empty folder of its own.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "testing/temp_folder.h"

namespace compat {

class FolderTest : public testing::Test {
 protected:
  // The path of a name in the folder, as the interfaces take it.
  std::u16string Path(const char* name) const { return (folder_ / name).u16string(); }

  void Write(const char* name, const std::string& content) const {
    orvane::testing::WriteText(folder_ / name, content);
  }
  std::string Read(const char* name) const { return orvane::testing::ReadText(folder_ / name); }

  const orvane::testing::TempFolder folder_;
};

}  // namespace compat
