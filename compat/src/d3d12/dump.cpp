/*
 * Writes messages, shader listings and the contents of resources into a folder that the
 * environment names; without one, the functions that other code can call return at once. Messages
 * and shaders are written as they come, while resources are only noted and are written together
 * when the chosen present arrives. One instance holds the settings and the notes, and its lock
 * guards the notes, the count of presents and the message file.
 */
#include "dump.h"

#include <compat/device.h>
#include <compat/shader.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <vector>

#include "d3d12/resources/resource.h"

namespace compat::d3d12 {
namespace {

struct Dump {
  std::filesystem::path folder;  // Empty when nothing is wanted.
  // Counts from 1, as the count is raised before the comparison; text without a number gives 0,
  // which no count from 1 upwards meets.
  int frame = 1;

  std::mutex lock;
  // Not owned: a resource has to be forgotten before it goes, or the chosen present would read
  // freed memory.
  std::vector<Resource*> resources;
  int presented = 0;
};

Dump& dump() {
  static Dump& instance = *[] {
    auto* created = new Dump;
    const char* const folder = std::getenv("VEYRA_D3D12_DUMP");
    const char* const frame = std::getenv("VEYRA_D3D12_DUMP_FRAME");
    if (folder) created->folder = folder;
    if (frame) created->frame = std::atoi(frame);
    std::error_code error;
    if (!created->folder.empty()) std::filesystem::create_directories(created->folder, error);
    return created;
  }();
  return instance;
}

// The first level, as well as a screen can show it.
Image MakePicture(Resource& texture) {
  const Format* format = &texture.format();
  if (format->is_block()) format = FindFormat(format->unpacked);
  const Level& level = texture.readable_layout().level(0);
  Image image{level.width, level.height, {}};
  const uint8_t* texels = texture.ReadableTexels(0, 0);
  for (uint32_t y = 0; y < level.height; ++y) {
    for (uint32_t x = 0; x < level.width; ++x) {
      // Samples of a pixel are neighbours and the first one is shown: with 4 samples, pixel 3 is
      // read at index 12.
      const size_t index = size_t{x} * texture.sample_count();
      const uint8_t* texel = texels + size_t{level.row_size} * y + index * format->block_size;
      uint32_t color = 0xFF000000;
      if (format->decode) {
        Components components;
        format->decode(texel, components);
        for (int i = 0; i < 3; ++i) {
          const float value = format->is_integer() ? static_cast<float>(components[i] & 0xFF) / 255
                                                   : std::bit_cast<float>(components[i]);
          // A NaN fails the comparison and becomes 0 like the negative values, as converting it to
          // an integer would be undefined.
          const float limited = value > 0 ? std::min(value, 1.0f) : 0.0f;
          color |= static_cast<uint32_t>(limited * 255.0f + 0.5f) << (16 - 8 * i);
        }
      } else {
        // Three bytes at most leave the alpha at 0xFF.
        std::memcpy(&color, texel, std::min<size_t>(format->block_size, 3));
      }
      image.pixels.push_back(color);
    }
  }
  return image;
}

// Names have all kinds of characters.
std::string FileName(const Resource& resource, size_t number) {
  std::string name = std::to_string(number) + " " + resource.name();
  for (char& character : name) {
    if (std::strchr("/\\:*?\"<>|@,", character)) character = '_';
  }
  return name;
}

// Buffers are written only when they have a name; textures in any case.
void Write(Resource& resource, size_t number) {
  const std::string path = (dump().folder / FileName(resource, number)).string();
  if (!resource.is_buffer()) {
    SaveImage(MakePicture(resource), path + ".png");
  } else if (!resource.name().empty()) {
    std::ofstream file(path + ".bin", std::ios::binary);
    file.write(reinterpret_cast<const char*>(resource.data()),
               static_cast<std::streamsize>(resource.size()));
  }
}

}  // namespace

void DumpMessage(const std::string& line) {
  if (dump().folder.empty()) return;
  std::lock_guard guard(dump().lock);
  std::ofstream(dump().folder / "messages.txt", std::ios::app) << line;
}

void DumpShader(std::span<const uint8_t> container) {
  if (dump().folder.empty()) return;
  uint64_t checksum = 0;
  // The eight bytes after the first four name the file, so the same shader replaces its own
  // listing; the container has to have at least 12 bytes.
  std::memcpy(&checksum, container.data() + 4, sizeof checksum);
  char name[32];
  std::snprintf(name, sizeof name, "shader_%016llx.txt", static_cast<unsigned long long>(checksum));
  std::ofstream(dump().folder / name) << DisassembleShader(container);
}

void TrackForDump(Resource* resource) {
  if (dump().folder.empty()) return;
  std::lock_guard guard(dump().lock);
  dump().resources.push_back(resource);
}

void ForgetForDump(Resource* resource) {
  if (dump().folder.empty()) return;
  std::lock_guard guard(dump().lock);
  std::erase(dump().resources, resource);
}

void DumpAtPresent() {
  if (dump().folder.empty()) return;
  std::lock_guard guard(dump().lock);
  if (++dump().presented != dump().frame) return;
  // The lock is held until all are written, so a resource that another thread wants to forget
  // lasts that long.
  for (size_t i = 0; i < dump().resources.size(); ++i) Write(*dump().resources[i], i);
}

}  // namespace compat::d3d12
