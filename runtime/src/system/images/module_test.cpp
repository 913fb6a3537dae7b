/*
 * Tests the lookups of Module on records that overlap or are empty, where the order in which they
 * were added decides the answer.
 */
#include <gtest/gtest.h>
#include <orvane/system/module.h>

namespace orvane::runtime {
namespace {

class SampleModule : public Module {
 public:
  // The lookups need neither a dispatcher nor memory, so null will do.
  SampleModule() : Module(nullptr) {}
  const std::string& name() const override { return name_; }
  bool is_executable() const override { return false; }
  using Module::AddSection;
  using Module::AddSymbol;

 private:
  std::string name_ = "sample";
};

TEST(Module, FindsTheFirstMatch) {
  SampleModule module;
  EXPECT_TRUE(module.sections().empty());
  EXPECT_FALSE(module.FindSectionByAddress(0));

  module.AddSection({".text", 0x1000, 0x100, nullptr, true, false});
  // Shares 0x1080 to 0x10FF with the section before it, but is not executable, so the answers show
  // which of the two was found.
  module.AddSection({".text", 0x1080, 0x100, nullptr, false, true});
  // Taken after both sections are added, since adding may move them.
  const Section* const first = module.sections().data();
  EXPECT_EQ(module.FindSectionByName(".text"), first);
  EXPECT_FALSE(module.FindSectionByName(".TEXT"));
  EXPECT_EQ(module.FindSectionByAddress(0x10FF), first);
  EXPECT_EQ(module.FindSectionByAddress(0x1100), first + 1) << "one past the end is outside";
  EXPECT_TRUE(module.IsExecutableAddress(0x1080)) << "the first section that holds it decides";
  EXPECT_FALSE(module.IsExecutableAddress(0x1100));
  EXPECT_FALSE(module.IsExecutableAddress(0x0FFF));

  // It starts at the same address as the next symbol, so a search by start finds it first, while a
  // search by containing address passes over it.
  module.AddSymbol({"empty", 0x1000, 0, Symbol::kImportThunk});
  module.AddSymbol({"thunk", 0x1000, 16, Symbol::kImportThunk});
  EXPECT_EQ(module.FindSymbolByStartAddress(0x1000)->name, "empty");
  EXPECT_EQ(module.FindSymbolByAddress(0x1000)->name, "thunk") << "nothing lies in an empty one";
  EXPECT_EQ(module.FindSymbolByName("thunk"), module.FindSymbolByAddress(0x100F));
  EXPECT_FALSE(module.FindSymbolByAddress(0x1010));
}

}  // namespace
}  // namespace orvane::runtime
