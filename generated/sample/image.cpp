// Writes the sample game's executable image to the file named on the command line.
#include <image_builder/xex_file.h>

#include <filesystem>
#include <fstream>

int main(int, char** arguments) {
  using namespace orvane::image_builder;
  constexpr uint32_t kCodeBase = 0x82180000;
  const XexFile file =
      BuildXex({.entry_point = kCodeBase,
                .sections = {{".text", kCodeBase, SectionKind::kCode, Bytes(0x1000)}}});
  const std::filesystem::path path = arguments[1];
  std::filesystem::create_directories(path.parent_path());
  std::ofstream stream(path, std::ios::binary);
  stream.write(reinterpret_cast<const char*>(file.bytes.data()),
               static_cast<std::streamsize>(file.bytes.size()));
  return stream.flush() ? 0 : 1;
}
