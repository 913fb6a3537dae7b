/*
 * Checks which functions reach the dispatcher, given a skip list, a list of exceptions and tables
 * with odd entries. The SkipList tests write a file, point the environment at it and see which
 * mappings keep their host function. The RegisterImageTest cases run a whole image through a real
 * dispatcher and remove its table afterwards.
 */
#include <orvane/system/registration.h>

#include <cstdlib>
#include <vector>

#include "testing/guest_code_test.h"
#include "testing/temp_folder.h"

namespace orvane::runtime {
namespace {

void Nothing(PPCContext&, uint8_t*) {}

class SkipList : public ::testing::Test {
 protected:
  // The file does not exist yet, so until a test writes it the list reads as empty.
  SkipList() { setenv("ORV_SKIP_REGISTRATION_TOML", path_.c_str(), 1); }
  ~SkipList() override {
    unsetenv("ORV_SKIP_REGISTRATION_TOML");
    unsetenv("ORV_ALLOW_REGISTRATION_ADDRESSES");
  }

  // Which of these stay registered.
  static std::vector<uint32_t> Kept() {
    // Built anew for every call, since applying the list clears entries for good.
    FuncMapping mappings[] = {
        {0x82180000, Nothing}, {0x82180078, Nothing}, {0x82180090, Nothing}, {0, nullptr}};
    ApplyRegistrationSkipList(mappings);
    std::vector<uint32_t> kept;
    for (const FuncMapping& mapping : mappings) {
      if (mapping.host_function) kept.push_back(static_cast<uint32_t>(mapping.guest_address));
    }
    return kept;
  }

  testing::TempFolder folder_;
  // Declared behind folder_, which must exist before the path can be formed.
  const std::string path_ = (folder_ / "skip.toml").string();
};

TEST_F(SkipList, NamesOneAddressPerLine) {
  const std::vector<uint32_t> kAll = {0x82180000, 0x82180078, 0x82180090};
  EXPECT_EQ(Kept(), kAll) << "without the file";
  // The near misses leave everything registered: seven digits, a capital X, a letter beyond f, and
  // no opening quote. The last case has two addresses in one line, of which the first alone
  // counts.
  const struct {
    int line;
    const char* text;
    std::vector<uint32_t> kept;
  } kCases[] = {
      {__LINE__, "", kAll},
      {__LINE__, "skip = [\n  \"0x82180078\",\n  \"0x82180090\"]", {0x82180000}},
      {__LINE__, "\"0x8218007\"", kAll},
      {__LINE__, "\"0X82180078\"", kAll},
      {__LINE__, "\"0x8218007g\"", kAll},
      {__LINE__, "0x82180078", kAll},
      {__LINE__, "\"0x82180078\", \"0x82180090\"\r\n", {0x82180000, 0x82180090}},
  };
  for (const auto& c : kCases) {
    testing::WriteText(path_, c.text);
    EXPECT_EQ(Kept(), c.kept) << "line " << c.line;
  }
}

TEST_F(SkipList, MakesExceptions) {
  testing::WriteText(path_, "\"0x82180000\"\n\"0x82180078\"\n\"0x82180090\"\n");
  // The file skips all three addresses, so whatever is kept was allowed. A leading zero does no
  // harm, as 082180078 still fits 32 bits. The word "no" ends the list after one address, while
  // 182180000 overflows and ends it before the first.
  const struct {
    int line;
    const char* allowed;
    std::vector<uint32_t> kept;
  } kCases[] = {
      {__LINE__, "", {}},
      {__LINE__, "0x82180000, 82180078;0X82180090", {0x82180000, 0x82180078, 0x82180090}},
      {__LINE__, " ;082180078", {0x82180078}},
      {__LINE__, "82180000 no 82180078", {0x82180000}},
      {__LINE__, "182180000 82180078", {}},
  };
  for (const auto& c : kCases) {
    setenv("ORV_ALLOW_REGISTRATION_ADDRESSES", c.allowed, 1);
    EXPECT_EQ(Kept(), c.kept) << "line " << c.line;
  }
}

TEST_F(SkipList, FiltersLibraries) {
  testing::WriteText(path_, "\"0x82180078\"");
  struct Registrar final : IModuleRegistrar {
    bool SetFunction(uint32_t address, PPCFunc*) override {
      addresses.push_back(address);
      // Refuses one address, to show that the filter hands on the registrar's answer.
      return address != 0x82180090;
    }
    std::vector<uint32_t> addresses;
  } registrar;
  RegistrationFilter filter(&registrar);
  EXPECT_TRUE(filter.SetFunction(0x82180000, Nothing));
  // Reported as registered, yet missing from the registrar's addresses below.
  EXPECT_TRUE(filter.SetFunction(0x82180078, Nothing));
  EXPECT_FALSE(filter.SetFunction(0x82180090, Nothing));
  EXPECT_EQ(registrar.addresses, (std::vector<uint32_t>{0x82180000, 0x82180090}));
}

class RegisterImageTest : public memory::GuestMemoryTest {
 protected:
  bool Register(FuncMapping* mappings) {
    const bool is_registered = RegisterImage(dispatcher_, {.code_base = 0x82180000,
                                                           .code_size = 0x1000,
                                                           .image_base = 0x82000000,
                                                           .image_size = 0x200000,
                                                           .func_mappings = mappings});
    // Runs whether or not registration succeeded, and expects a table in both cases: rejected
    // mappings do not take it down.
    EXPECT_TRUE(memory_->DestroyFunctionTable(0x82180000));
    return is_registered;
  }
  FunctionDispatcher dispatcher_{memory_.get(), nullptr};
};

TEST_F(RegisterImageTest, TakesAWholeTable) {
  FuncMapping mappings[] = {{0x82180000, Nothing},
                            {0x82180004, nullptr},
                            {0x82180000, [](PPCContext&, uint8_t*) {}},
                            {0, nullptr}};
  EXPECT_TRUE(Register(mappings));
  // The third entry repeats the address of the first and replaces it, without making the
  // registration fail.
  EXPECT_EQ(dispatcher_.LookupFunction(0x82180000), mappings[2].host_function);
  EXPECT_EQ(dispatcher_.LookupFunction(0x82180004), nullptr);
}
TEST_F(RegisterImageTest, TakesNone) {
  EXPECT_TRUE(Register(nullptr));
}
TEST_F(RegisterImageTest, RefusesAddressesOutsideTheCode) {
  // Code and thunks end at 0x82180000 + 0x1000 + 0x10000 = 0x82191000, so the second address is
  // the first one outside.
  FuncMapping mappings[] = {{0x82180000, Nothing}, {0x82191000, Nothing}, {0, nullptr}};
  EXPECT_FALSE(Register(mappings));
}

}  // namespace
}  // namespace orvane::runtime
