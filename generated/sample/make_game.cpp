// Writes the game's folder, with its executable and its data, and the options blob:
//   make_sample_game FOLDER BLOB
#include <image_builder/xex_file.h>

#include <algorithm>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <span>
#include <string_view>

#include "gpu/gpu_commands.h"
#include "image_data.h"
#include "match_data.h"
#include "options.h"
#include "scene.h"
#include "title_database.h"
#include "tune.h"

namespace {

using namespace orvane::image_builder;  // NOLINT: the program is about it

// Copies the value's memory as it stands, padding included. That suits structures whose fields
// already have the console's byte order; a pointer or a container inside T would write an address
// of this machine instead of its contents.
template <typename T>
Bytes BytesOf(const T& value) {
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
  return {bytes, bytes + sizeof value};
}

void AddImport(Image& image, std::string_view library, const Import& import) {
  // Keeps one entry for each library, although the table switches between them: RtlDebugPrint of
  // xam.xex stands among functions of xboxkrnl.exe. A linear search is enough for so few.
  auto found = std::ranges::find(image.imports, library, &ImportLibrary::name);
  if (found == image.imports.end()) {
    // Inserting at the end keeps the order of first use, and the returned iterator replaces the
    // old one, which the insertion invalidates.
    found = image.imports.insert(found, {.name = std::string(library)});
  }
  found->imports.push_back(import);
}

Image DescribeGame(uint32_t options_place) {
  auto read_only_data = sample::ReadOnlyData();
  read_only_data.options_place = options_place;
  constexpr uint32_t kTitleDatabase = 0x82008000;
  constexpr uint32_t kCodeSize = 0x10000;
  Image image = {.entry_point = sample::kStartAddress,
                 .sections = {{".rdata", sample::kReadOnlyData, SectionKind::kReadOnly,
                               BytesOf(read_only_data)},
                              {".data", sample::kData, SectionKind::kData, BytesOf(sample::Data())},
                              {".match", sample::kMatchData, SectionKind::kData,
                               BytesOf(sample::DescribeMatchData())},
                              // The code itself is part of the program, and nobody reads it here.
                              {".text", sample::kCode, SectionKind::kCode, {}, kCodeSize}},
                 .exports = {{sample::kAddOrdinal, sample::kAddAddress, "Add"}}};
// The # turns the bare xboxkrnl.exe of the table into a string, so the table needs no quotes.
#define SAMPLE_IMPORT(library, number, address, name) \
  AddImport(image, #library, {.ordinal = number, .thunk = address});
  SAMPLE_IMPORTS(SAMPLE_IMPORT)
#undef SAMPLE_IMPORT
  constexpr uint16_t kXexExecutableModuleHandle = 0x193;
  // Imports a variable, not a function, so it gives an address to fill instead of a thunk: 64
  // bytes into the read-only data, after the 16 stops, which is 0x82001040.
  AddImport(image, "xboxkrnl.exe",
            {.ordinal = kXexExecutableModuleHandle,
             .variable = sample::kReadOnlyData +
                         uint32_t{offsetof(sample::ReadOnlyData, executable_module_handle)}});
  AddTitleDatabase(image, kTitleDatabase, sample::DescribeTitle());
  return image;
}

void Write(const std::filesystem::path& path, std::span<const uint8_t> bytes) {
  std::ofstream file;
  // Set before the file is opened, so that a failure to open, write or close throws and reaches
  // the handler in main.
  file.exceptions(std::ios::failbit | std::ios::badbit);
  file.open(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()),
             static_cast<std::streamsize>(bytes.size()));
  // Closed explicitly because the destructor would swallow an error from the last flush.
  file.close();
}

}  // namespace

int main(int, char** arguments) {
  try {
    const std::filesystem::path folder = arguments[1];
    // Creates the outer folder as well, which the later files need.
    std::filesystem::create_directories(folder / "data/cpk/EU");
    // Comes before the image is described, since the image records the options' place in the
    // archive.
    const sample::OptionsFiles options = sample::WriteOptionsFiles();
    Write(folder / "data/cpk/EU/data.cpk", options.archive);
    Write(arguments[2], options.blob);
    Write(folder / "default.xex",
          BuildXex(DescribeGame(options.place), {.compression = Compression::kLzx}).bytes);
    Write(folder / "scene.bin", BytesOf(sample::Scene()));
    Write(folder / "gpu.bin", sample::WriteGpuCommands());
    Write(folder / "tune.xma", BytesOf(sample::WriteTune()));
  } catch (const std::exception& error) {
    // Files written before the failure stay in the folder; the exit code tells the caller that the
    // set is incomplete.
    std::cerr << "The sample game cannot be made: " << error.what() << '\n';
    return 1;
  }
}
