/*
 * Checks loading, look-up and freeing through the public Windows functions. Built-in modules are
 * tested with one registered here in the usual way, before main. Files are tested with a sample
 * library that must lie in the same folder as the test program. The last test covers a path that
 * does not fit its buffer.
 */
#include "modules.h"

#include <crt.h>
#include <errhandlingapi.h>
#include <gtest/gtest.h>
#include <libloaderapi.h>
#include <winerror.h>

#include <filesystem>

#include "kernel/text.h"

namespace compat {
namespace {

int Twice(int value) {
  return 2 * value;
}
int Hidden() {
  return 7;
}
// The second export has no name, so it can only be reached by its ordinal, 100.
const BuiltInModule sample("sample1_4.dll", {{"Twice", &Twice}, {nullptr, &Hidden, 100}});

TEST(Modules, FindsSystemModulesByNameOnly) {
  const HMODULE module = LoadLibraryW(u"Sample1_4.DLL");
  ASSERT_TRUE(module);
  EXPECT_EQ(GetModuleHandleW(u"sample1_4.dll"), module);
  EXPECT_EQ(reinterpret_cast<int (*)(int)>(GetProcAddress(module, "Twice"))(21), 42);
  EXPECT_EQ(reinterpret_cast<int (*)()>(GetProcAddress(module, reinterpret_cast<LPCSTR>(100)))(),
            7);
  // The case of a module's name does not matter, but that of an export does.
  EXPECT_FALSE(GetProcAddress(module, "twice"));
  EXPECT_EQ(GetLastError(), ERROR_PROC_NOT_FOUND);
  EXPECT_FALSE(GetProcAddress(module, reinterpret_cast<LPCSTR>(101)));
  EXPECT_TRUE(FreeLibrary(module));
  EXPECT_TRUE(GetProcAddress(module, "Twice")) << "system modules stay";

  EXPECT_TRUE(LoadLibraryW(u"winmm"));
  EXPECT_TRUE(GetProcAddress(GetModuleHandleW(u"kernel32.dll"), "SetThreadDescription"));
  EXPECT_FALSE(LoadLibraryW(u"libc.so.6")) << "no file is looked for by a bare name";
  EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
}

TEST(Modules, LoadsFilesByPath) {
  WCHAR* program = nullptr;
  ASSERT_EQ(_get_wpgmptr(&program), 0);
  const std::filesystem::path folder = std::filesystem::path(program).parent_path();
  // The file on disk ends in .so; loading it under .dll tests the translation as well.
  const std::string path = (folder / "compat_sample_library.dll").string();

  const HMODULE module = LoadLibraryA(path.c_str());
  ASSERT_TRUE(module) << path;
  EXPECT_EQ(LoadLibraryA(path.c_str()), module);
  EXPECT_EQ(reinterpret_cast<int (*)()>(GetProcAddress(module, "SampleAnswer"))(), 42);
  EXPECT_TRUE(FreeLibrary(module));
  EXPECT_TRUE(GetProcAddress(module, "SampleAnswer")) << "loaded twice, freed once";
  EXPECT_TRUE(FreeLibrary(module));
  // The two loads are used up by the two calls above, so the handle is unknown now.
  EXPECT_FALSE(FreeLibrary(module));

  // The failed call above may have left the very code that is expected below.
  SetLastError(0);
  EXPECT_FALSE(LoadLibraryA((folder / "no_such_library.dll").c_str()));
  EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
}

TEST(Modules, CutsTheProgramPathToTheBuffer) {
  WCHAR path[1024];
  const DWORD length = GetModuleFileNameW(nullptr, path, 1024);
  // Makes sure that the path is too long for the 5 units used below.
  ASSERT_GT(length, 5u);
  EXPECT_TRUE(std::filesystem::exists(ToUtf8({path, length})));
  EXPECT_EQ(GetModuleFileNameW(GetModuleHandleW(nullptr), path, 5), 5u);
  EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
  // The cut path still ends with a zero, in the last of the 5 units.
  EXPECT_EQ(path[4], 0);
}

}  // namespace
}  // namespace compat
