// A console executable or library in guest memory. Loading takes two steps, so that a patch can
// change header and image in between: Load places the image, LoadContinue binds its imports and
// gives its pages their protection. Files are outside input: a damaged one fails cleanly, and no
// file writes outside its own image.
#pragma once

#include <orvane/system/image_memory.h>
#include <orvane/system/module.h>
#include <orvane/system/xex_format.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::runtime {

class XexModule final : public Module {
 public:
  struct PeSection {
    std::string name;
    uint32_t raw_address;
    uint32_t raw_size;
    uint32_t address;  // in guest memory
    uint32_t size;     // there
    uint32_t characteristics;
  };
  struct ImportEntry {
    uint32_t ordinal;
    uint32_t variable_address = 0;  // of the import record; 0 when there is none
    uint32_t thunk_address = 0;
  };
  struct ImportLibrary {
    std::string name;  // "xboxkrnl"
    uint32_t id;
    uint32_t version;
    uint32_t minimum_version;
    std::vector<ImportEntry> entries;  // by ordinal
  };

  explicit XexModule(FunctionDispatcher* function_dispatcher);

  bool Load(std::string_view name, std::string_view path, std::span<const uint8_t> file);
  // On the module of a patch: turns the base, loaded but not continued, into the new version.
  // Returns 0 when it did; after a failure the base is of no use.
  int ApplyPatch(XexModule* base);
  // Works once: later calls give the first result. Fails for a patch, which has no image.
  bool LoadContinue();
  bool Unload();

  const std::string& name() const override { return name_; }
  const std::string& path() const { return path_; }
  bool is_executable() const override { return module_flags() & kXexTitleModule; }
  bool is_library() const { return module_flags() & kXexLibraryModule; }
  bool is_patch() const { return is_patch_; }
  bool is_loaded() const { return is_loaded_; }
  bool ContainsAddress(uint32_t address) const override {
    return low_code_address_ <= address && address < high_code_address_;
  }
  uint32_t base_address() const override { return base_address_; }
  uint32_t image_size() const override { return static_cast<uint32_t>(claimed_image_size()); }
  uint32_t entry_point() const override;
  uint32_t export_table_address() const override { return security_info_.export_table_address; }
  uint32_t exception_directory_rva() const override { return exception_directory_rva_; }
  uint32_t exception_directory_size() const override { return exception_directory_size_; }
  uint32_t exception_directory_address() const override {
    return base_address_ + exception_directory_rva_;
  }

  // The header area of the file, patched when a patch was applied.
  std::span<const uint8_t> header() const { return header_; }
  bool GetOptionalHeader(uint32_t key, XexOptionalHeader* out) const;
  // In any header area.
  static bool GetOptionalHeader(const ByteReader& header, uint32_t key, XexOptionalHeader* out);
  const XexSecurityInfo& security_info() const { return security_info_; }
  std::span<const uint32_t> alternate_title_ids() const { return alternate_title_ids_; }
  std::span<const ImportLibrary> import_libraries() const { return import_libraries_; }
  const PeSection* FindPeSection(std::string_view name) const;

  // Guest addresses of exports; 0 when there is none.
  uint32_t GetProcAddress(uint16_t ordinal) const;
  uint32_t GetProcAddressByName(std::string_view name) const;

 private:
  uint32_t module_flags() const;
  uint32_t page_size() const;
  // In 64 bits: a file may claim more pages than there are addresses.
  uint64_t claimed_image_size() const { return security_info_.page_count() * page_size(); }
  // The image as it lies in guest memory.
  std::span<uint8_t> image() const { return image_memory_.Bytes(base_address_, placed_size_); }

  bool ReadSecurityInfo();
  int ReadImage(const ByteReader& file);
  int ReadImageUncompressed(const ByteReader& data, const XexFileFormat& format);
  int ReadImageBasicCompressed(const ByteReader& data, const XexFileFormat& format);
  int ReadImageCompressed(const ByteReader& data, const XexFileFormat& format);
  bool PlaceImage(uint64_t size);

  bool GrowImage(uint32_t old_size);
  void ShrinkImage(uint32_t old_size);

  bool Continue();
  int ReadPEHeaders();
  void ReadAlternateTitleIds();
  void ComputeCodeRange();
  void ProtectPages();
  bool SetupImports();
  bool SetupLibraryImports(const XexImportLibrary& record);
  void BindVariable(const std::string& library_name, uint16_t ordinal, uint8_t* word);
  void PopulateSectionsAndSymbols();

  std::string name_;
  std::string path_;
  std::vector<uint8_t> header_;
  std::vector<uint8_t> patch_data_;  // what follows the header of a patch
  std::vector<ImportLibrary> import_libraries_;
  std::vector<PeSection> pe_sections_;
  std::vector<uint32_t> alternate_title_ids_;
  bool is_loaded_ = false;
  bool is_patch_ = false;          // as the file says; a patched header may say anything
  std::optional<bool> continued_;  // the result of the second step
  uint32_t base_address_ = 0;
  uint32_t low_code_address_ = 0;
  uint32_t high_code_address_ = 0;
  uint32_t exception_directory_rva_ = 0;
  uint32_t exception_directory_size_ = 0;
  XexSecurityInfo security_info_;
  ImageMemory image_memory_;
  uint32_t placed_size_ = 0;
};

}  // namespace orvane::runtime
