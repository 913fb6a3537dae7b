/*
 * Checks the parts of XModule that do not depend on a file format, with a minimal module that only
 * has a path and a name. The tests cover name matching, the guest record and its handle, the
 * default resource lookup, and the exact layout that Save writes.
 */
#include <orvane/platform/byte_stream.h>
#include <orvane/system/xmodule.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string>

#include "testing/kernel_test.h"

namespace orvane::system {
namespace {

class SampleModule final : public XModule {
 public:
  SampleModule(KernelState* kernel_state, std::string path, std::string name)
      : XModule(kernel_state, ModuleType::kKernelModule),
        path_(std::move(path)),
        name_(std::move(name)) {}
  const std::string& path() const override { return path_; }
  const std::string& name() const override { return name_; }
  uint32_t GetProcAddressByOrdinal(uint16_t, uint32_t) override { return 0; }
  uint32_t GetProcAddressByName(std::string_view) override { return 0; }

 private:
  const std::string path_;
  const std::string name_;
};

class XModuleTest : public testing::KernelTest {
 protected:
  static object_ref<SampleModule> Make(const char* path, const char* name) {
    return make_object<SampleModule>(kernel_state(), path, name);
  }
};

TEST_F(XModuleTest, MatchesItsNameAndTheEndOfItsPath) {
  const auto module = Make("game:\\Bin\\Main.dll", "engine");
  struct Case {
    int line;
    const char* name;
    bool expected;
  };
  // The name differs from the file name, so "main" fails: the extension is not dropped from the
  // path. Part of a path, such as "bin\main.dll", is not enough either.
  const Case cases[] = {
      {__LINE__, "MAIN.DLL", true},
      {__LINE__, "Engine", true},
      {__LINE__, "GAME:\\bin\\main.dll", true},
      {__LINE__, "bin", false},
      {__LINE__, "main", false},
      {__LINE__, "bin\\main.dll", false},
      {__LINE__, "", false},
      {__LINE__, "main.dll\xFF", false},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(module->Matches(c.name), c.expected) << "line " << c.line;
  }
}

TEST_F(XModuleTest, TheGuestKnowsItByItsRecord) {
  const auto module = Make("game:\\a.dll", "a");
  auto* const record =
      memory().TranslateVirtual<X_LDR_DATA_TABLE_ENTRY>(module->guest_module_record());
  X_LDR_DATA_TABLE_ENTRY expected{};
  expected.handle = module->handle();
  // Compares the whole record, so all of it except the handle must be zero after construction.
  EXPECT_EQ(std::memcmp(record, &expected, sizeof expected), 0);
  EXPECT_EQ(XModule::FromGuestModuleRecord(kernel_state(), record), module);

  // The temporary reference ends with this statement, but the open handle keeps the session alive.
  // The lookup thus fails because of the object's type, not because the handle is closed.
  record->handle = make_object<XObject>(kernel_state(), XObject::Type::kSession)->handle();
  EXPECT_FALSE(XModule::FromGuestModuleRecord(kernel_state(), record));
  // Puts the right handle back, so that closing it is the only reason left for the next lookup to
  // fail.
  record->handle = module->handle();
  module->ReleaseHandle();
  EXPECT_FALSE(XModule::FromGuestModuleRecord(kernel_state(), record));
}

TEST_F(XModuleTest, HasNoResourcesOfItsOwn) {
  // Values other than zero show that the outputs are left untouched.
  uint32_t address = 7, size = 8;
  EXPECT_EQ(Make("a", "a")->FindResource("x", &address, &size), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(address, 7u);
  EXPECT_EQ(size, 8u);
}

TEST_F(XModuleTest, SavesItsPathAndRecordBeforeItsHandles) {
  const auto module = Make("a.dll", "a");
  std::array<uint8_t, 64> buffer{};
  stream::ByteStream stream(buffer.data(), buffer.size());
  ASSERT_TRUE(module->Save(&stream));
  // Magic, path length, the five characters of "a.dll", the record's address, then 16 bytes of
  // object state.
  EXPECT_EQ(stream.offset(), 4 + 4 + 5 + 4 + 16u);
  EXPECT_EQ(std::memcmp(buffer.data(), "\x44\x4F\x4D\x58\5\0\0\0a.dll", 13), 0);
  // The record's address follows the 4 + 4 + 5 = 13 bytes compared above.
  stream.set_offset(13);
  EXPECT_EQ(stream.Read<uint32_t>(), module->guest_module_record());

  // Spoils the magic. Restore must then stop after those 4 bytes, without reading a path or
  // loading anything.
  buffer[0] = 0x58;
  stream.set_offset(0);
  EXPECT_FALSE(XModule::Restore(kernel_state(), &stream));
  EXPECT_EQ(stream.offset(), 4u);
}

}  // namespace
}  // namespace orvane::system
