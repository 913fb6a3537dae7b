// The title's executable, and what the kernel tells about it.
#include <image_builder/xex_file.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/kernel_module.h>
#include <orvane/system/user_module.h>

#include <cstring>
#include <string>

#include "testing/game_files_test.h"

namespace orvane::system {
namespace {

using image_builder::Image;
using image_builder::SectionKind;

// Each test builds a small image in memory, writes it out as a XEX file, loads it through the
// guest's file system and makes it the kernel's executable. The checks then read what the kernel
// derived from the image's header.
class ExecutableModuleTest : public testing::GameFilesTest {
 protected:
  // One code section with the entry point at its start is all that loading needs. The image is
  // returned by value, so a test can change the header fields of its own copy.
  static Image Program() {
    return {
        .entry_point = testing::SmallGame::kCodeBase,
        .sections = {
            {".text", testing::SmallGame::kCodeBase, SectionKind::kCode, {0x4E, 0x80, 0, 0x20}}}};
  }
  // A failed load is recorded as a test failure, but the module is still returned. The handle is
  // released here, so the module lives only as long as something holds a reference: the caller's
  // object_ref, or the kernel once it is the executable.
  object_ref<UserModule> Load(const Image& image, const std::string& path = "default.xex") {
    WriteFile(path, BuildXex(image).bytes);
    auto module = make_object<UserModule>(kernel_state());
    EXPECT_EQ(module->LoadFromFile("game:\\" + path), X_STATUS_SUCCESS);
    module->ReleaseHandle();
    return module;
  }
  // Drops the executable before the base class tears down, so a test may end with its module still
  // set.
  void TearDown() override {
    kernel_state()->SetExecutableModule({});
    GameFilesTest::TearDown();
  }
  static X_KPROCESS& process() { return kernel_state()->guest_globals()->title_process; }
};

// The header's size is rounded up to whole 4 KB pages and is at least 0x4000: 0x2000 gives 0x4000,
// and 0x4001 gives 0x5000. 0xFFFFFFFF cannot be rounded up in 32 bits without wrapping to 0, so
// the last whole page, 0xFFFFF000, is expected.
TEST_F(ExecutableModuleTest, SetsTheSizeOfNewThreadsStacks) {
  const struct {
    int line;
    uint32_t in_header;
    uint32_t expected;
  } kCases[] = {
      {__LINE__, 0x2000, 0x4000},   {__LINE__, 0x4000, 0x4000},         {__LINE__, 0x4001, 0x5000},
      {__LINE__, 0x40000, 0x40000}, {__LINE__, 0xFFFFFFFF, 0xFFFFF000},
  };
  for (const auto& c : kCases) {
    Image image = Program();
    image.stack_size = c.in_header;
    kernel_state()->SetExecutableModule(Load(image));
    EXPECT_EQ(process().default_stack_size, c.expected) << "line " << c.line;
    kernel_state()->SetExecutableModule({});
  }
}

// Each slot takes 4 bytes, so 64 slots need 256. The free slots are a bitmap of 32 per word: 64
// fill the first two words and leave the third at 0.
TEST_F(ExecutableModuleTest, LaysOutWhatEachThreadHasForItself) {
  Image image = Program();
  image.tls = {.slot_count = 64,
               .raw_data_address = testing::SmallGame::kImageBase + 0x800,
               .data_size = 0x30,
               .raw_data_size = 0x20};
  kernel_state()->SetExecutableModule(Load(image));
  EXPECT_EQ(process().tls_slot_area_size, 256u);
  EXPECT_EQ(process().tls_raw_data, testing::SmallGame::kImageBase + 0x800);
  EXPECT_EQ(process().tls_data_size, 0x30u);
  EXPECT_EQ(process().tls_raw_data_size, 0x20u);
  EXPECT_EQ(process().free_tls_slots[0], 0xFFFFFFFFu);
  EXPECT_EQ(process().free_tls_slots[1], 0xFFFFFFFFu);
  EXPECT_EQ(process().free_tls_slots[2], 0u);
  const uint8_t priorities[] = {10, 13, 17};
  EXPECT_EQ(std::memcmp(process().priorities, priorities, 3), 0);
}

TEST_F(ExecutableModuleTest, FillsTheKernelsVariables) {
  // AllocateGuest returns the host's view of the memory and puts the guest address in its
  // argument. The resolver is given the guest addresses, and the test reads the results through
  // the host's view.
  uint32_t handle = 0, name = 0;
  const be_u32& handle_variable = *AllocateGuest<be_u32>(&handle);
  const char* const name_variable = *AllocateGuest<char[256]>(&name);
  runtime::Export rows[] = {{0x193, runtime::ExportType::kVariable, "XexExecutableModuleHandle"},
                            {0x1AF, runtime::ExportType::kVariable, "ExLoadedImageName"}};
  // The resolver gets a pointer to this table, so the table is static. The rows in it are locals
  // of the test.
  static runtime::ExportIndex index(runtime::kExportIndexSize);
  for (runtime::Export& row : rows) index[row.ordinal] = &row;
  kernel_->export_resolver().RegisterTable("xboxkrnl.exe", &index);
  kernel_->export_resolver().SetVariableMapping("xboxkrnl.exe", 0x193, handle);
  kernel_->export_resolver().SetVariableMapping("xboxkrnl.exe", 0x1AF, name);

  // The folder, the slash and the file name come to 150 + 1 + 149 = 300 characters. Whatever
  // stands before them takes the path past 300, well over the 256 bytes of the name variable.
  const std::string folder(150, 'f');
  const auto module = Load(Program(), folder + "/" + std::string(145, 'x') + ".xex");
  ASSERT_GT(module->path().size(), 300u);
  kernel_state()->SetExecutableModule(module);
  EXPECT_EQ(handle_variable, module->guest_module_record());
  // A path that is too long is cut to 255 characters, and the last byte is still a terminating
  // zero.
  EXPECT_EQ(std::string(name_variable, 256), module->path().substr(0, 255) + '\0');
  // The rows end with this function, so the static table must not go on pointing to them.
  for (runtime::Export& row : rows) index[row.ordinal] = nullptr;
}

// The image holds the same database section in each case, and only the resource entry that points
// to it changes. A size of 0xFFFFFFFF, or 64 bytes from 0xFFFFFFF0, runs past the end of the
// 32-bit address space, so checking the start address alone would not be enough.
TEST_F(ExecutableModuleTest, HasADatabaseWhereItsResourceSays) {
  constexpr uint32_t kDatabase = testing::SmallGame::kImageBase + 0x800;
  const struct {
    int line;
    uint32_t address;
    uint32_t size;
    bool is_valid;
  } kCases[] = {
      {__LINE__, kDatabase, 64, true},
      {__LINE__, kDatabase, 0xFFFFFFFF, false},
      {__LINE__, 0x50000000, 64, false},  // where the guest has no memory
      {__LINE__, 0xFFFFFFF0, 64, false},
  };
  for (const auto& c : kCases) {
    Image image = Program();
    image.sections.insert(image.sections.begin(),
                          {".rdata", kDatabase, SectionKind::kReadOnly, {'X', 'D', 'B', 'F'}, 64});
    image.resources = {{"4F560001", c.address, c.size}};
    kernel_state()->SetExecutableModule(Load(image));
    EXPECT_EQ(kernel_state()->title_xdbf().is_valid(), c.is_valid) << "line " << c.line;
    kernel_state()->SetExecutableModule({});
  }
}

// An empty name means the executable. Other names match without regard to case, with or without a
// folder, and a name that matches nothing gives null.
TEST_F(ExecutableModuleTest, IsFoundByItsNameOrByNone) {
  const auto module = Load(Program());
  kernel_state()->SetExecutableModule(module);
  // A kernel module beside the executable shows what user_only does: "sample.xex" is found without
  // it and hidden with it.
  kernel_state()->AddKernelModule(make_object<KernelModule>(kernel_state(), "br:\\sample.xex"));
  const struct {
    int line;
    const char* name;
    bool user_only;
    const char* expected;
  } kCases[] = {
      {__LINE__, "", false, "default"},
      {__LINE__, "", true, "default"},
      {__LINE__, "DEFAULT.XEX", false, "default"},
      {__LINE__, "game:\\default.xex", true, "default"},
      {__LINE__, "sample.xex", false, "sample"},
      {__LINE__, "sample.xex", true, ""},
      {__LINE__, "KERNEL32.dll", false, ""},
      {__LINE__, "other.dll", false, ""},
  };
  for (const auto& c : kCases) {
    const auto found = kernel_state()->GetModule(c.name, c.user_only);
    EXPECT_EQ(found ? found->name() : "", c.expected) << "line " << c.line;
  }
}

// The library loads like any other module, but launching it gives no thread and leaves the kernel
// without an executable.
TEST_F(ExecutableModuleTest, MustBeATitle) {
  Image library = Program();
  library.module_flags = 8;
  EXPECT_FALSE(kernel_state()->PrepareModuleLaunch(Load(library)));
  EXPECT_FALSE(kernel_state()->GetExecutableModule());

  auto thread = kernel_state()->PrepareModuleLaunch(Load(Program()));
  ASSERT_TRUE(thread);
  EXPECT_TRUE(thread->thread_name().starts_with("Main XThread ("));
  // The main thread is handed over suspended once, so none of the title's code has run when the
  // test ends it.
  EXPECT_EQ(thread->suspend_count(), 1);
  thread->Terminate(0);
  Close(thread);
}

}  // namespace
}  // namespace orvane::system
