/*
 * Builds small XEX and ELF files, loads them as user modules and compares what the guest would see
 * with what was built. Each test writes its files into the folder that the guest reaches as
 * "game:" and loads them by guest path, mostly through the fixture's loader, which gives up the
 * handle at once and keeps only a reference. The checks then go to guest memory, the module's
 * loader record, its header values, exports and resources, the log, or a save stream. The program
 * and the library sit at different addresses, so each has fixed guest addresses to compare
 * against.
 */
#include <gmock/gmock.h>
#include <image_builder/elf_file.h>
#include <image_builder/xex_file.h>
#include <image_builder/xex_patch.h>
#include <orvane/core/cvar_declare.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/read_patch.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/ppc/guest_memory.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xex_module.h>

#include <array>

#include "testing/captured_log.h"
#include "testing/game_files_test.h"

ORVANE_CVAR_DECLARE(bool, xex_apply_patches);

namespace orvane::system {
namespace {

using image_builder::BuildXex;
using image_builder::Compression;
using image_builder::Image;
using image_builder::SectionKind;
using image_builder::XexFile;
using ::testing::ElementsAre;

constexpr uint32_t kEntry = testing::SmallGame::kCodeBase;
constexpr uint32_t kAnswer = testing::SmallGame::kImageBase + 0x800;

class UserModuleTest : public testing::GameFilesTest {
 protected:
  // Its entry point returns the word at kAnswer.
  static Image Program(uint8_t answer = 5) {
    // The answer is the last byte of a big-endian word, so the default of 5 is read by the guest
    // as 0x00000005.
    return {.entry_point = kEntry,
            .sections = {{".rdata", kAnswer, SectionKind::kReadOnly, {0, 0, 0, answer}},
                         {".text", kEntry, SectionKind::kCode, {0x4E, 0x80, 0, 0x20}, 0x1000}}};
  }
  // A library elsewhere, where there is room for its exports.
  static Image Library() {
    // Ordinal 1 points at kEntry, outside the library's own image, so a test can put a host
    // function behind it. Ordinal 2 points at plain data. The resource names cover both a short
    // one and one of eight characters.
    return {.base = 0x93000000,
            .module_flags = 8,
            .entry_point = 0x93001000,
            .stack_size = 0,
            .sections = {{".rdata", 0x93000800, SectionKind::kReadOnly, {'h', 'i'}},
                         {".text", 0x93001000, SectionKind::kCode, {}, 0x1000}},
            .exports = {{1, kEntry, "Run"}, {2, 0x93000800, "greeting"}},
            .resources = {{"short", 0x93000800, 2}, {"4F560001", 0x93000804, 7}}};
  }

  // Loads a module that is expected to end with the given status. The module comes back even when
  // loading fails, so callers that expect a failure must not look at its contents.
  object_ref<UserModule> Load(std::string_view path, X_STATUS expected = X_STATUS_SUCCESS) {
    auto module = make_object<UserModule>(kernel_state());
    EXPECT_EQ(module->LoadFromFile(path), expected);
    // Drops the reference that the object table holds for the handle. From here on the returned
    // reference decides how long the module lives, and object table lookups no longer find it.
    module->ReleaseHandle();
    return module;
  }
  // Copies the bytes in guest order, without swapping: the word 5 comes back as {0, 0, 0, 5}.
  static std::vector<uint8_t> GuestBytes(uint32_t address, size_t size) {
    const uint8_t* const bytes = memory().TranslateVirtual(address);
    return {bytes, bytes + size};
  }
};

TEST_F(UserModuleTest, RunsTheSameProgramFromEveryStorageForm) {
  // Stands in for the guest code at the entry point. It reads the answer through guest memory, so
  // the exit code is 5 only if the loader has put .rdata in its place.
  ASSERT_TRUE(kernel_->dispatcher().SetFunction(
      kEntry, [](PPCContext& ctx, uint8_t* base) { ctx.r3 = ppc::Load<uint32_t>(base, kAnswer); }));
  for (auto compression : {Compression::kNone, Compression::kBasic, Compression::kLzx}) {
    SCOPED_TRACE(static_cast<int>(compression));
    const XexFile file = BuildXex(Program(), {.compression = compression});
    WriteFile("default.xex", file.bytes);
    const auto module = Load("game:\\default.xex");
    // Compares the whole unpacked image, not just the answer, so a fault anywhere in the
    // decompression shows up.
    EXPECT_EQ(GuestBytes(testing::SmallGame::kImageBase, file.image.size()), file.image);

    auto thread = kernel_state()->LaunchModule(module);
    ASSERT_TRUE(thread);
    EXPECT_TRUE(HasEnded(*thread));
    EXPECT_EQ(thread->guest_record()->exit_code, 5u);
    EXPECT_TRUE(thread->main_thread());
    Close(thread);
    // Clears the executable module before the next pass writes and loads the same path again.
    kernel_state()->SetExecutableModule({});
  }
}

// These cannot be mapped.
TEST_F(UserModuleTest, ReadsFilesAsTheGuestSeesThem) {
  const XexFile file = BuildXex(Program(5));
  WriteFile("patched.xex", file.bytes);
  // The image follows the header in the file. kAnswer lies 0x800 into the image, and 3 more bytes
  // lead to the last byte of its word, the one that holds 5.
  const uint32_t answer = file.header_size() + 0x803;
  ASSERT_TRUE(
      filesystem::RegisterReadPatchSet(folder_ / "patched.xex", "answer", {{answer, {5}, {7}}}));
  const auto module = Load("game:\\patched.xex");
  EXPECT_EQ(GuestBytes(kAnswer, 4), (std::vector<uint8_t>{0, 0, 0, 7}));
}

// Covers the path, the names, the loader record and the copy of the header that a loaded library
// shows to the guest. Only the last extension is cut from the name, so "engine.v2.dll" becomes
// "engine.v2".
TEST_F(UserModuleTest, TellsTheGuestWhereItIs) {
  const XexFile file = BuildXex(Library());
  WriteFile("bin/engine.v2.dll", file.bytes);
  const auto module = Load("game:\\bin\\engine.v2.dll");
  EXPECT_EQ(module->path(), "\\Device\\Harddisk0\\Partition1\\bin\\engine.v2.dll");
  EXPECT_EQ(module->name(), "engine.v2");
  EXPECT_TRUE(module->is_library());
  EXPECT_EQ(module->title_id(), 0x4F560001u);

  // A reference into guest memory, not a copy, so the last check of this test sees whatever a
  // second LoadContinue would have written.
  const auto& record =
      *memory().TranslateVirtual<X_LDR_DATA_TABLE_ENTRY>(module->guest_module_record());
  EXPECT_EQ(record.image_base, 0x93000000u);
  EXPECT_EQ(record.image_size, file.image.size());
  EXPECT_EQ(record.entry_point, 0x93001000u);
  const uint32_t header = record.xex_header;
  // The guest gets the header byte for byte as it stands in the file, which lets the cases below
  // turn file offsets into guest addresses by adding `header`.
  EXPECT_EQ(GuestBytes(header, file.header_size()),
            std::vector(file.bytes.begin(), file.bytes.begin() + file.header_size()));

  // The keys differ in what they yield: the entry point is the value itself, the TLS info is the
  // guest address of its data, and the image base is the address of the value inside its directory
  // entry, 4 bytes in, after the key.
  const struct {
    int line;
    uint32_t key;
    X_STATUS status;
    uint32_t value;
  } kCases[] = {
      {__LINE__, image_builder::kEntryPoint, X_STATUS_SUCCESS, 0x93001000},
      {__LINE__, image_builder::kTlsInfo, X_STATUS_SUCCESS,
       header + file.DatumOf(image_builder::kTlsInfo)},
      {__LINE__, image_builder::kImageBase, X_STATUS_SUCCESS,
       header + file.EntryOf(image_builder::kImageBase) + 4},
      {__LINE__, 0x00012300, X_STATUS_NOT_FOUND, 0},
  };
  for (const auto& c : kCases) {
    // Starts at 7 so that the unknown key, which expects 0, proves that the output is written on
    // failure too.
    uint32_t value = 7;
    EXPECT_EQ(module->GetOptionalHeaderValue(c.key, &value), c.status) << "line " << c.line;
    EXPECT_EQ(value, c.value) << "line " << c.line;
  }
  uint32_t value = 7;
  // Addresses that hold no header: null, two that lie far from the module, the second just 4 bytes
  // below the end of the address space, and the module's own record, which is readable but is no
  // XEX header.
  for (const uint32_t no_header : {0u, 0x7F000000u, 0xFFFFFFFCu, module->guest_module_record()}) {
    EXPECT_EQ(UserModule::GetOptionalHeaderValue(memory(), no_header, 0x00010100, &value),
              X_STATUS_NOT_FOUND);
  }
  EXPECT_EQ(module->LoadContinue(), X_STATUS_SUCCESS);
  EXPECT_EQ(record.xex_header, header) << "only once";
}

TEST_F(UserModuleTest, FindsResources) {
  XexFile file = BuildXex(Library());
  // Writes and loads the file anew on each call, so a change made to `file` between calls takes
  // effect.
  const auto find = [&](std::string_view name) {
    WriteFile("a.dll", file.bytes);
    uint32_t address = 0, size = 0;
    const X_STATUS status = Load("game:\\a.dll")->FindResource(name, &address, &size);
    return std::array{status, address, size};
  };
  EXPECT_THAT(find("short"), ElementsAre(X_STATUS_SUCCESS, 0x93000800, 2));
  EXPECT_THAT(find("4F560001"), ElementsAre(X_STATUS_SUCCESS, 0x93000804, 7));
  // A name that is only the beginning of a resource's name does not match.
  EXPECT_THAT(find("shor"), ElementsAre(X_STATUS_NOT_FOUND, 0, 0));
  // Overwrites the first word of the resource info. With 19 there, even the name that was found
  // above is no longer found.
  file.PutBig<uint32_t>(file.DatumOf(image_builder::kResourceInfo), 19);
  EXPECT_THAT(find("short"), ElementsAre(X_STATUS_NOT_FOUND, 0, 0));
}

// Follows ordinal 1 through callers at different addresses. A caller address of 0 gets the
// export's own address, while callers in the game's code get a thunk.
TEST_F(UserModuleTest, GivesEachCallingModuleOneThunkForAnExport) {
  WriteFile("a.dll", BuildXex(Library()).bytes);
  const auto module = Load("game:\\a.dll");
  PPCFunc* const function = [](PPCContext&, uint8_t*) {};
  // Only ordinal 1 has a function behind its address. Ordinal 2 has none, and so its lookup below
  // returns the data address itself, even for a caller that would otherwise get a thunk.
  ASSERT_TRUE(kernel_->dispatcher().SetFunction(kEntry, function));
  EXPECT_EQ(module->GetProcAddressByOrdinal(1, 0), kEntry);
  const uint32_t thunk = module->GetProcAddressByOrdinal(1, kEntry + 4);
  // The thunk lies past the end of the game's own code, so it cannot hide one of the game's
  // functions.
  EXPECT_GE(thunk, testing::SmallGame::kCodeBase + testing::SmallGame::kCodeSize);
  EXPECT_EQ(kernel_->dispatcher().LookupFunction(thunk), function);
  // Another call site, 4 bytes further on, gets the same thunk and not a second one.
  EXPECT_EQ(module->GetProcAddressByOrdinal(1, kEntry + 8), thunk);
  EXPECT_EQ(module->GetProcAddressByOrdinal(2, kEntry), 0x93000800u) << "no function";
  EXPECT_EQ(module->GetProcAddressByOrdinal(3, kEntry), 0u);
  EXPECT_EQ(module->GetProcAddressByName("greeting"), 0x93000800u);
}

TEST_F(UserModuleTest, AppliesThePatchBesideTheFile) {
  const XexFile old_file = BuildXex(Program(5));
  const XexFile new_file = BuildXex(Program(6));
  WriteFile("default.xex", old_file.bytes);
  // Counts handles, not modules: GetObjectsByType lists an object once for every handle it has.
  const auto handle_count = [] {
    return kernel_state()->object_table()->GetObjectsByType<XModule>().size();
  };
  const size_t handles_before = handle_count();
  // The order matters. An empty patch writes nothing, so the case without a patch must come first,
  // before default.xexp exists. Later cases overwrite that file. An answer of 0 means that loading
  // fails and guest memory is not looked at.
  const struct {
    int line;
    bool is_enabled;
    std::vector<uint8_t> patch;
    X_STATUS status;
    uint8_t answer;
  } kCases[] = {
      {__LINE__, true, {}, X_STATUS_SUCCESS, 5},
      {__LINE__, true, BuildPatch(old_file, new_file).bytes, X_STATUS_SUCCESS, 6},
      {__LINE__, false, BuildPatch(old_file, new_file).bytes, X_STATUS_SUCCESS, 5},
      {__LINE__, true, {'X', 'E', 'X', '2'}, X_STATUS_UNSUCCESSFUL, 0},
      {__LINE__, true, BuildXex(Library()).bytes, X_STATUS_UNSUCCESSFUL, 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    if (!c.patch.empty()) WriteFile("default.xexp", c.patch);
    cvars::xex_apply_patches() = c.is_enabled;
    const auto module = Load("game:\\default.xex", c.status);
    // The setting is shared by the whole process, so it is switched off again right after the
    // load.
    cvars::xex_apply_patches() = false;
    if (c.answer != 0) {
      EXPECT_EQ(GuestBytes(kAnswer, 4), (std::vector<uint8_t>{0, 0, 0, c.answer}));
      EXPECT_EQ(module->entry_point(), kEntry);
    }
    // Load has already released the module's own handle. The count must therefore be back where it
    // was, after a refused patch too, or loading the patch has left a handle open.
    EXPECT_EQ(handle_count(), handles_before);
  }
}

// An ELF file has no XEX header, so header lookups report X_STATUS_UNSUCCESSFUL here and not
// X_STATUS_NOT_FOUND, as an XEX module does for a missing key. Exports and resources are simply
// not found.
TEST_F(UserModuleTest, LoadsElfFiles) {
  WriteFile("homebrew.elf",
            image_builder::BuildElf(0x83000010, {{.address = 0x83000000, .data = {1, 2, 3}}}));
  const auto module = Load("game:\\homebrew.elf");
  EXPECT_EQ(module->entry_point(), 0x83000010u);
  EXPECT_EQ(module->default_stack_size(), 0x100000u);
  EXPECT_EQ(GuestBytes(0x83000000, 3), (std::vector<uint8_t>{1, 2, 3}));
  runtime::XexOptionalHeader header;
  uint32_t value = 0;
  EXPECT_EQ(module->GetOptionalHeader(0x00010100, &header), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(module->GetOptionalHeaderValue(0x00010100, &value), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(module->FindResource("a", &value, &value), X_STATUS_NOT_FOUND);
  EXPECT_EQ(module->GetProcAddressByOrdinal(1, 0), 0u);
  EXPECT_EQ(module->Unload(), X_STATUS_UNSUCCESSFUL);
}

TEST_F(UserModuleTest, SaysWhyAFileIsNoModule) {
  WriteFile("plain.exe", {'M', 'Z', 0x90, 0, 3});
  WriteFile("tiny", {'M'});
  WriteFile("alone.xexp", BuildPatch(BuildXex(Program(5)), BuildXex(Program(6))).bytes);
  // The magic is printed as a big-endian word of the first four bytes, so 'M', 'Z', 0x90, 0 gives
  // 4D5A9000. A file with fewer than four bytes counts as magic 0.
  const struct {
    int line;
    const char* path;
    X_STATUS status;
    const char* message;
  } kCases[] = {
      {__LINE__, "game:\\none.xex", X_STATUS_NO_SUCH_FILE,
       "error: File not found: game:\\none.xex"},
      {__LINE__, "game:\\plain.exe", X_STATUS_NOT_IMPLEMENTED,
       "error: Unknown module magic: 4D5A9000"},
      {__LINE__, "game:\\tiny", X_STATUS_NOT_IMPLEMENTED, "error: Unknown module magic: 00000000"},
      {__LINE__, "game:\\alone.xexp", X_STATUS_UNSUCCESSFUL,
       "error: \\Device\\Harddisk0\\Partition1\\alone.xexp is a patch, not a module"},
  };
  for (const auto& c : kCases) {
    // Each case gets a log of its own, and ElementsAre asks for exactly one line in it.
    testing::CapturedLog log(log::sys_category());
    Load(c.path, c.status);
    EXPECT_THAT(log.lines(), ElementsAre(c.message)) << "line " << c.line;
  }
}

TEST_F(UserModuleTest, ComesBackFromASaveStream) {
  WriteFile("a.dll", BuildXex(Library()).bytes);
  std::array<uint8_t, 256> buffer{};
  stream::ByteStream stream(buffer.data(), buffer.size());
  X_HANDLE handle = 0;
  {
    // Does not go through Load, because the handle must still be open when the module is saved.
    // Once the block ends, handle and reference are both gone, and Restore has to build a new
    // module.
    const auto module = make_object<UserModule>(kernel_state());
    ASSERT_EQ(module->LoadFromFile("game:\\a.dll"), X_STATUS_SUCCESS);
    handle = module->handle();
    EXPECT_TRUE(module->Save(&stream));
    module->ReleaseHandle();
  }
  stream.set_offset(0);
  const auto module = XModule::Restore(kernel_state(), &stream);
  ASSERT_TRUE(module);
  EXPECT_EQ(module->handle(), handle);
  EXPECT_EQ(kernel_state()->GetModule("a.dll"), module);
  EXPECT_EQ(XModule::FromGuestModuleRecord(
                kernel_state(),
                memory().TranslateVirtual<X_LDR_DATA_TABLE_ENTRY>(module->guest_module_record())),
            module);
  // Copies the reference and releases the copy into a raw pointer, which the new object_ref takes
  // over, so the count stays right. The cast holds because XModule::Restore gets its modules from
  // UserModule::Restore.
  kernel_state()->UnloadUserModule(
      object_ref<UserModule>(static_cast<UserModule*>(object_ref<XModule>(module).release())));
  EXPECT_FALSE(kernel_state()->GetModule("a.dll"));

  // Restoring loads the file again from the saved path. Without the file it must fail and leave no
  // object at the saved handle.
  std::filesystem::remove(folder_ / "a.dll");
  stream.set_offset(0);
  EXPECT_FALSE(XModule::Restore(kernel_state(), &stream));
  EXPECT_FALSE(table().LookupObject(handle));
}

}  // namespace
}  // namespace orvane::system
