// A 32-bit big-endian PowerPC ELF executable in guest memory. It has no imports, exports, sections
// or symbols here.
#pragma once

#include <orvane/system/image_memory.h>
#include <orvane/system/module.h>

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace orvane::runtime {

class ElfModule final : public Module {
 public:
  static constexpr uint32_t kMagic = 0x7F454C46;  // the first word of a file

  explicit ElfModule(FunctionDispatcher* function_dispatcher);

  bool Load(std::string_view name, std::string_view path, std::span<const uint8_t> file);
  // The image stays in guest memory as long as this object.
  void Unload() { is_loaded_ = false; }

  const std::string& name() const override { return name_; }
  const std::string& path() const { return path_; }
  bool is_executable() const override { return entry_point_ != 0; }
  bool is_loaded() const { return is_loaded_; }
  uint32_t base_address() const override { return base_address_; }
  uint32_t image_size() const override { return image_size_; }
  uint32_t entry_point() const override { return entry_point_; }

 private:
  struct Segment;
  bool PlaceSegments(std::span<const Segment> segments);

  std::string name_;
  std::string path_;
  bool is_loaded_ = false;
  uint32_t entry_point_ = 0;
  uint32_t base_address_ = 0;
  uint32_t image_size_ = 0;
  ImageMemory image_memory_;
};

}  // namespace orvane::runtime
