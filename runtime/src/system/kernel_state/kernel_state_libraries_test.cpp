// A game that loads and unloads its own libraries.
#include <gmock/gmock.h>
#include <image_builder/xex_file.h>
#include <orvane/core/log.h>
#include <orvane/system/user_module.h>

#include "system/testing/translated_library_sample.h"
#include "testing/captured_log.h"
#include "testing/game_files_test.h"

namespace orvane::system {
namespace {

namespace sample = translated_library_sample;
using image_builder::Image;
using image_builder::SectionKind;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Builds a small guest library whose code comes from a translated host library, loads and unloads
// it on guest threads, and reads the counters that its entry point leaves in guest memory.
class GameLibraryTest : public testing::GameFilesTest {
 protected:
  // The accepts byte is the last of a big-endian word, so the word at kAccepts is 1 or 0. With 0
  // the entry point refuses the load. The code section has a size but no bytes, because what runs
  // is the translated code.
  static Image Library(uint8_t accepts = 1) {
    return {.base = sample::kImageBase,
            .module_flags = 8,
            .entry_point = sample::kEntryPoint,
            .sections = {{".rdata", sample::kAccepts, SectionKind::kReadOnly, {0, 0, 0, accepts}},
                         {".text", sample::kEntryPoint, SectionKind::kCode, {}, 0x1000},
                         {".data", sample::kDetachCount, SectionKind::kData, {}, 0x1000}},
            .exports = {{1, sample::kTwice, "Twice"}}};
  }

  // Registrations stay, so each test has a name of its own.
  static void Translate(const char* guest_path, const char* library = "translated_library_sample") {
    // The first argument is the same for all tests, which is why the expected messages say
    // 'library.dll' and not the name of the file.
    kernel_state()->RegisterRecompiledModule("library.dll", guest_path, library);
  }

  // On a guest thread, as games do.
  static object_ref<UserModule> Load(std::string_view path) {
    object_ref<UserModule> module;
    // The lambda writes to a local variable, so the thread must be done with it before Load
    // returns.
    testing::OnThread(kernel_state(), [&] { module = kernel_state()->LoadUserModule(path); });
    return module;
  }
  static void Unload(const object_ref<UserModule>& module) {
    testing::OnThread(kernel_state(), [&] { kernel_state()->UnloadUserModule(module); });
  }

  static uint32_t Word(uint32_t address) {
    // Guest memory is big-endian, so the word cannot be read directly.
    return LoadBigEndian<uint32_t>(memory().TranslateVirtual(address));
  }
  static bool IsTranslated() {
    // One function of the sample stands for all of them: they are registered and unregistered
    // together.
    return kernel_->dispatcher().LookupFunction(sample::kTwice) != nullptr;
  }
  // Counts in the object table, so it also finds a module whose handle was forgotten after a
  // failed load.
  static size_t CountModules() { return table().GetObjectsByType<XModule>().size(); }
};

TEST_F(GameLibraryTest, RunsItsTranslatedCode) {
  Translate("game:/bin/Run.dll");
  WriteFile("bin/run.dll", BuildXex(Library()).bytes);
  // Registration, file and request differ in case and slashes on purpose, and all three must lead
  // to the same library.
  auto module = Load("game:\\BIN\\RUN.DLL");
  ASSERT_TRUE(module);
  EXPECT_EQ(Word(sample::kAttachCount), 1u);
  EXPECT_EQ(kernel_state()->GetModule("run.dll"), module);

  // The start context is the argument of the function and its result becomes the exit code: twice
  // 21 is 42.
  auto thread = MakeThread({.start_address = sample::kTwice, .start_context = 21});
  EXPECT_TRUE(HasEnded(*thread));
  EXPECT_EQ(thread->guest_record()->exit_code, 42u);
  Close(thread);

  uint32_t counter = 0;
  const be_u32& rounds = *AllocateGuest<be_u32>(&counter);
  // The loop makes no calls, so the thread can only end if termination also reaches code that
  // never leaves its function. Waiting for the first round proves that the thread is inside it.
  thread = MakeThread({.start_address = sample::kSpinWithoutCalls, .start_context = counter});
  while (rounds == 0) thread::MaybeYield();
  thread->Terminate(3);
  EXPECT_TRUE(HasEnded(*thread, 0)) << "threads end in libraries too";
  Close(thread);

  Unload(module);
  EXPECT_EQ(Word(sample::kDetachCount), 1u);
  EXPECT_FALSE(kernel_state()->GetModule("run.dll"));
  EXPECT_FALSE(IsTranslated());
  // The image has a fixed base address, so the old module has to be gone entirely before the next
  // load can use the same place.
  module.reset();
  EXPECT_TRUE(module = Load("game:\\bin\\run.dll")) << "there is room again";
  EXPECT_TRUE(IsTranslated());
  Unload(module);
}

TEST_F(GameLibraryTest, StaysUntilItWasUnloadedAsOftenAsLoaded) {
  Translate("game:/twice.dll");
  WriteFile("twice.dll", BuildXex(Library()).bytes);
  // Taken before the first load, to compare with the count after the last unload.
  const size_t modules = CountModules();
  const auto module = Load("game:\\twice.dll");
  ASSERT_TRUE(module);
  // By the path that the kernel knows, not by the link.
  EXPECT_EQ(Load("\\Device\\Harddisk0\\Partition1\\twice.dll"), module);
  EXPECT_EQ(Word(sample::kAttachCount), 1u);
  // Two loads are open, so this one only lowers the count: the code stays registered and the entry
  // point is not told.
  Unload(module);
  EXPECT_TRUE(IsTranslated());
  EXPECT_EQ(Word(sample::kDetachCount), 0u);
  Unload(module);
  EXPECT_FALSE(IsTranslated());
  EXPECT_EQ(Word(sample::kDetachCount), 1u);
  // The test still holds a reference to the module, so this shows that the handle was released,
  // not that the object is gone.
  EXPECT_EQ(CountModules(), modules);

  testing::CapturedLog log(log::sys_category());
  // One unload too many. Without call_entry no guest code is run, which matters as the code is no
  // longer registered. What remains is the error for the missing list entry.
  kernel_state()->UnloadUserModule(module, false);
  EXPECT_THAT(log.lines(), ElementsAre("error: UnloadUserModule: module "
                                       "'\\Device\\Harddisk0\\Partition1\\twice.dll' not found in "
                                       "user_modules_"));
}

TEST_F(GameLibraryTest, IsLookedForBesideTheExecutable) {
  // The executable has a base address of its own, so that it and the library fit into memory
  // together.
  WriteFile("bin/default.xex",
            BuildXex(Image{.base = 0x94000000,
                           .sections = {{".text", 0x94001000, SectionKind::kCode, {0}}}})
                .bytes);
  WriteFile("bin/beside.dll", BuildXex(Library()).bytes);
  const auto executable = make_object<UserModule>(kernel_state());
  ASSERT_EQ(executable->LoadFromFile("game:\\bin\\default.xex"), X_STATUS_SUCCESS);
  kernel_state()->SetExecutableModule(executable);
  Translate("game:/bin/beside.dll");
  // A bare name is joined to the folder of the executable, which gives the full device path
  // checked below.
  const auto module = Load("beside.dll");
  ASSERT_TRUE(module);
  EXPECT_EQ(module->path(), "\\Device\\Harddisk0\\Partition1\\bin\\beside.dll");
  EXPECT_TRUE(IsTranslated());
  // Does not start with a slash, so it is joined to the same folder and resolves to the same file.
  // It is a second load and needs the second Unload below.
  EXPECT_EQ(Load("../bin/beside.dll"), module);
  Unload(module);
  Unload(module);
  // The executable is returned without being counted, so no Unload belongs to this load.
  EXPECT_EQ(Load("default.xex"), executable);
  // The kernel state outlives the test, so the executable must be taken out again before its
  // handle is released.
  kernel_state()->SetExecutableModule({});
  executable->ReleaseHandle();
}

TEST_F(GameLibraryTest, LeavesNothingBehindWhenItCannotBeLoaded) {
  Translate("game:/refuses.dll");
  Translate("game:/no_host_library.dll", "no_such_library");
  Translate("game:/no_code.dll");
  Image no_code = Library();
  // Index 1 is the ".text" section in Library(). Under another name the code is not found, though
  // the host library loads.
  no_code.sections[1].name = ".code";
  Image without_room = Library();
  without_room.base = 0x93000000;  // there are no function tables up there
  // With no entry point, the only thing left to fail is the function table.
  without_room.entry_point = 0;
  without_room.sections = {{".text", 0x93001000, SectionKind::kCode, {0}}};
  without_room.exports = {};
  Translate("game:/no_room.dll");
  const struct {
    int line;
    // Serves as the file name too. Each case stops the load at a different step, so each has its
    // own amount of work to undo.
    const char* name;
    std::vector<uint8_t> file;
    const char* message;  // the last one
  } kCases[] = {
      {__LINE__, "refuses.dll", BuildXex(Library(0)).bytes,
       "error: DllMain(DLL_PROCESS_ATTACH) returned FALSE for 'refuses'; rolling back load"},
      {__LINE__, "no_host_library.dll", BuildXex(Library()).bytes,
       "error: Failed to load shared library for module 'library.dll'"},
      {__LINE__, "no_code.dll", BuildXex(no_code).bytes,
       "error: Module 'library.dll' has no .text section"},
      {__LINE__, "no_room.dll", BuildXex(without_room).bytes,
       "error: InitializeFunctionTable failed for module 'library.dll'"},
      {__LINE__, "damaged.dll", {'X', 'E', 'X', '2'}, nullptr},
  };
  const size_t modules = CountModules();
  for (const auto& c : kCases) {
    WriteFile(c.name, c.file);
    // The second attempt must fail with the same message. A reservation or pending load left over
    // from the first would change it to one about a duplicate or another thread.
    for (int attempt = 0; attempt < 2; ++attempt) {
      testing::CapturedLog log(log::sys_category(), LogLevel::kError);
      EXPECT_FALSE(Load(std::string("game:\\") + c.name)) << "line " << c.line;
      // For the damaged file only the failure counts, not what is logged.
      if (c.message) {
        ASSERT_FALSE(log.lines().empty()) << "line " << c.line;
        // Earlier steps may log errors of their own, so only the last line is compared.
        EXPECT_EQ(log.lines().back(), c.message) << "line " << c.line;
      }
    }
    EXPECT_FALSE(IsTranslated()) << "line " << c.line;
    EXPECT_EQ(CountModules(), modules) << "line " << c.line;
  }
}

TEST_F(GameLibraryTest, NeedsNoTranslatedCode) {
  Image image = Library();
  // Nothing is registered for this library, so an entry point could not be run. The export is
  // still found, because it comes from the image and not from the code.
  image.entry_point = 0;
  WriteFile("data.dll", BuildXex(image).bytes);
  const auto module = Load("game:\\data.dll");
  ASSERT_TRUE(module);
  EXPECT_EQ(module->GetProcAddressByName("Twice"), sample::kTwice);
  EXPECT_FALSE(IsTranslated());
  Unload(module);
}

TEST_F(GameLibraryTest, CallsNoEntryPointOffGuestThreads) {
  Translate("game:/host.dll");
  WriteFile("host.dll", BuildXex(Library()).bytes);
  testing::CapturedLog log(log::sys_category(), LogLevel::kWarn);
  // Called directly and not through Load, so that it runs on the test's own host thread. The load
  // succeeds all the same, with a warning in place of each call.
  const auto module = kernel_state()->LoadUserModule("game:\\host.dll");
  ASSERT_TRUE(module);
  EXPECT_EQ(Word(sample::kAttachCount), 0u);
  kernel_state()->UnloadUserModule(module);
  EXPECT_THAT(log.lines(),
              ElementsAre("warning: DllMain(DLL_PROCESS_ATTACH) skipped for 'host': not on a guest "
                          "thread",
                          "warning: DllMain(DLL_PROCESS_DETACH) skipped for 'host': not on a guest "
                          "thread"));
}

TEST_F(GameLibraryTest, KeepsTheFirstRegistrationOfAPath) {
  // Normalizing resolves the "..", drops the device and lowers the case, which leaves "same.dll".
  kernel_state()->RegisterRecompiledModule("first", "game:/a/../Same.dll", "x");
  testing::CapturedLog log(log::sys_category());
  // The null library path is allowed and becomes an empty string. The registration fails only
  // because of the path.
  kernel_state()->RegisterRecompiledModule("second", "SAME.DLL", nullptr);
  EXPECT_THAT(log.lines(), ElementsAre("error: RegisterRecompiledModule: duplicate guest_path "
                                       "'same.dll' (existing pe='first', new pe='second')"));
  // Another device name makes no difference to the key, and the entry found is still the first
  // one.
  EXPECT_EQ(kernel_state()->FindRecompiledModule("d:\\same.dll")->pe_path, "first");
  EXPECT_FALSE(kernel_state()->FindRecompiledModule("other.dll"));
}

}  // namespace
}  // namespace orvane::system
