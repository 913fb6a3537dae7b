/*
 * Loads guest executables from the virtual file system and answers questions about them. An ELF
 * file is finished in one step, while a XEX file is first parsed, which yields X_STATUS_PENDING,
 * then optionally patched, and completed by LoadContinue. That last step copies the header into
 * guest memory and fills the guest's loader record. Later look-ups go through xex_module(), which
 * is null for other formats, or read the guest copy of the header.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/platform/path.h>
#include <orvane/system/elf_module.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xex_module.h>

#include <algorithm>
#include <vector>

ORVANE_CVAR(bool, xex_apply_patches, false, "Kernel",
            "Search for and apply XEX patches (path + 'p') on module load");

namespace orvane::system {
namespace {

// 1 MiB, used for ELF files; a XEX file can state its own size in an optional header.
constexpr uint32_t kElfStackSize = 0x100000;

}  // namespace

// Unload leaves the guest copy of the header in place, so it is released here.
UserModule::~UserModule() {
  Unload();
  if (guest_xex_header_ != 0) memory()->SystemFree(guest_xex_header_);
}

// Also null after a XEX file failed to parse: the format is set before the parse, but image_ only
// after it succeeds.
runtime::XexModule* UserModule::xex_module() const {
  return module_format_ == ModuleFormat::kXex ? static_cast<runtime::XexModule*>(image_.get())
                                              : nullptr;
}

// Loading

X_STATUS UserModule::LoadFromFile(std::string_view path) {
  // Pending means a parsed XEX image that still needs LoadContinue, so xex_module() is not null
  // below. Any other status is final, including success for an ELF file.
  if (const X_STATUS status = ReadFile(path); status != X_STATUS_PENDING) return status;
  if (xex_module()->is_patch()) {
    log::Error(log::sys_category(), "{} is a patch, not a module", path_);
    return X_STATUS_UNSUCCESSFUL;
  }
  // The patch for game.xex is looked for as game.xexp. It has to be applied before LoadContinue,
  // which takes the header, entry point and sizes from the image.
  if (cvars::xex_apply_patches() && !ApplyPatchFile(path_ + "p")) return X_STATUS_UNSUCCESSFUL;
  return LoadContinue();
}

X_STATUS UserModule::ReadFile(std::string_view path) {
  filesystem::VirtualFileSystem* const file_system = kernel_state()->file_system();
  filesystem::Entry* const entry = file_system ? file_system->ResolvePath(path) : nullptr;
  if (!entry) {
    log::Error(log::sys_category(), "File not found: {}", path);
    return X_STATUS_NO_SUCH_FILE;
  }
  // Both names are set before the entry is read, because LoadFromMemory hands them to the image.
  path_ = entry->absolute_path();
  name_ = string::FindNameWithoutExtension(path_, '\\');
  return ReadEntry(*entry);
}

X_STATUS UserModule::ReadEntry(filesystem::Entry& entry) {
  if (entry.can_map()) {
    const auto mapping = entry.OpenMapped(memory::MappedMemory::Mode::kRead);
    if (!mapping) return X_STATUS_UNSUCCESSFUL;
    return LoadFromMemory({mapping->data(), mapping->size()});
  }
  std::vector<uint8_t> buffer(entry.size());
  filesystem::File* file = nullptr;
  X_STATUS status = entry.Open(filesystem::kAccessGenericRead, &file);
  if (XFailed(status)) return status;
  size_t length = 0;
  status = file->ReadSync(buffer.data(), buffer.size(), 0, &length);
  file->Destroy();
  // The read may return fewer bytes than the entry's size, so the unused tail of the buffer is cut
  // off.
  return XFailed(status) ? status : LoadFromMemory(std::span(buffer).first(length));
}

// True when there is none.
bool UserModule::ApplyPatchFile(std::string_view path) {
  filesystem::Entry* const entry = kernel_state()->file_system()->ResolvePath(path);
  if (!entry) return true;
  log::Debug(log::sys_category(), "Loading XEX patch from {}", entry->absolute_path());
  const auto patch = make_object<UserModule>(kernel_state());
  // ReadFile stops after the parse, whereas LoadFromFile would reject the file for being a patch.
  const X_STATUS status = patch->ReadFile(entry->absolute_path());
  bool is_applied = false;
  // A patch has to be a XEX file. An ELF file under that name returns success rather than pending
  // and is refused here as well.
  if (status != X_STATUS_PENDING) {
    log::Error(log::sys_category(), "Failed to load XEX patch, code: {}", status);
  } else if (const int error = patch->xex_module()->ApplyPatch(xex_module())) {
    log::Error(log::sys_category(), "Failed to apply XEX patch, code: {}", error);
  } else {
    is_applied = true;
  }
  // Reached on success and on failure alike, so the temporary module's handle is given up either
  // way.
  patch->ReleaseHandle();
  return is_applied;
}

// Picks the format by the first four bytes, read as big-endian. X_STATUS_PENDING tells the caller
// that a XEX image was parsed but is not complete, while X_STATUS_SUCCESS means an ELF image is
// ready. A file too short to hold the magic reads as 0 and ends as an unknown one.
X_STATUS UserModule::LoadFromMemory(std::span<const uint8_t> file) {
  runtime::FunctionDispatcher* const dispatcher = kernel_state()->function_dispatcher();
  const uint32_t magic = ByteReader(file).Big<uint32_t>(0).value_or(0);
  if (magic == runtime::kXex1Magic || magic == runtime::kXex2Magic) {
    module_format_ = ModuleFormat::kXex;
    auto image = std::make_unique<runtime::XexModule>(dispatcher);
    if (!image->Load(name_, path_, file)) return X_STATUS_UNSUCCESSFUL;
    image_ = std::move(image);
    image_module_ = image_.get();
    return X_STATUS_PENDING;
  }
  if (magic == runtime::ElfModule::kMagic) {
    module_format_ = ModuleFormat::kElf;
    auto image = std::make_unique<runtime::ElfModule>(dispatcher);
    if (!image->Load(name_, path_, file)) return X_STATUS_UNSUCCESSFUL;
    entry_point_ = image->entry_point();
    default_stack_size_ = kElfStackSize;
    image_ = std::move(image);
    image_module_ = image_.get();
    // ELF has no second stage, so the load is announced here; for XEX, LoadContinue does it.
    NotifyLoaded();
    return X_STATUS_SUCCESS;
  }
  log::Error(log::sys_category(), "Unknown module magic: {:08X}", magic);
  return X_STATUS_NOT_IMPLEMENTED;
}

X_STATUS UserModule::LoadContinue() {
  runtime::XexModule* const image = xex_module();
  if (!image) return X_STATUS_UNSUCCESSFUL;
  // A nonzero guest header marks a completed load, so a repeated call succeeds without allocating
  // or notifying again.
  if (guest_xex_header_ != 0) return X_STATUS_SUCCESS;
  if (!image->LoadContinue()) return X_STATUS_UNSUCCESSFUL;

  const auto header = image->header();
  const uint32_t header_address = memory()->SystemAlloc(static_cast<uint32_t>(header.size()), 32);
  if (header_address == 0 || guest_module_record() == 0) {
    memory()->SystemFree(header_address);
    return X_STATUS_NO_MEMORY;
  }
  std::ranges::copy(header, memory()->TranslateVirtual(header_address));
  // Set only once both addresses are known to be valid and the copy is made, so the member stays 0
  // if the allocation fails.
  guest_xex_header_ = header_address;

  entry_point_ = image->entry_point();
  runtime::XexOptionalHeader stack_size;
  // Without this header default_stack_size_ keeps the value it had.
  if (image->GetOptionalHeader(runtime::kXexDefaultStackSize, &stack_size)) {
    default_stack_size_ = stack_size.value;
  }
  is_library_ = image->is_library();

  // The guest's record is filled in before NotifyLoaded, so whoever is notified finds it complete.
  auto& record = *memory()->TranslateVirtual<X_LDR_DATA_TABLE_ENTRY>(guest_module_record());
  record.unknown_18 = 0;
  record.image_base = image->base_address();
  record.image_size = image->security_info().image_size;
  record.entry_point = entry_point_;
  record.xex_header = guest_xex_header_;
  NotifyLoaded();
  return X_STATUS_SUCCESS;
}

// A XEX image that is missing or already unloaded counts as success and sends no second
// notification, which lets the destructor call this after an explicit unload. ELF modules are not
// unloaded here and get X_STATUS_UNSUCCESSFUL.
X_STATUS UserModule::Unload() {
  if (module_format_ != ModuleFormat::kXex) return X_STATUS_UNSUCCESSFUL;
  runtime::XexModule* const image = xex_module();
  if (!image || !image->is_loaded()) return X_STATUS_SUCCESS;
  image->Unload();
  NotifyUnloaded();
  return X_STATUS_SUCCESS;
}

// Look-ups. Only XEX files have headers, exports and resources.

uint32_t UserModule::title_id() const {
  const runtime::XexModule* const image = xex_module();
  return image ? runtime::DecodeXexTitleId(ByteReader(image->header())) : 0;
}

std::optional<runtime::XexTlsInfo> UserModule::tls_info() const {
  const runtime::XexModule* const image = xex_module();
  return image ? runtime::DecodeXexTlsInfo(ByteReader(image->header())) : std::nullopt;
}

uint32_t UserModule::GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) {
  const runtime::XexModule* const image = xex_module();
  const uint32_t address = image ? image->GetProcAddress(ordinal) : 0;
  // Without a caller address no thunk is made, and the export's own address is returned.
  if (address == 0 || caller_address == 0) return address;
  runtime::FunctionDispatcher& dispatcher = *kernel_state()->function_dispatcher();
  PPCFunc* const function = dispatcher.LookupFunction(address);
  if (!function) return address;  // a variable, perhaps
  // The function is already known, so the callback merely hands it to the cache, which supplies a
  // thunk for this ordinal and caller.
  return thunk_cache_.Get(dispatcher, ordinal, caller_address, [&] { return function; }).address;
}

uint32_t UserModule::GetProcAddressByName(std::string_view name) {
  const runtime::XexModule* const image = xex_module();
  return image ? image->GetProcAddressByName(name) : 0;
}

X_STATUS UserModule::FindResource(std::string_view name, uint32_t* out_address,
                                  uint32_t* out_size) {
  const runtime::XexModule* const image = xex_module();
  if (!image) return X_STATUS_NOT_FOUND;
  // Cuts a zero-padded name at its first NUL, so "ABC\0\0" becomes "ABC". Without a NUL, find
  // gives npos and substr keeps the whole name.
  const std::string_view wanted = name.substr(0, name.find('\0'));
  for (const auto& resource : runtime::DecodeXexResources(ByteReader(image->header()))) {
    if (resource.name != wanted) continue;
    *out_address = resource.address;
    *out_size = resource.size;
    return X_STATUS_SUCCESS;
  }
  return X_STATUS_NOT_FOUND;
}

// Asks the host-side image, so it does not depend on the guest copy that GetOptionalHeaderValue
// reads.
X_STATUS UserModule::GetOptionalHeader(uint32_t key, runtime::XexOptionalHeader* out_header) const {
  if (module_format_ == ModuleFormat::kElf) return X_STATUS_UNSUCCESSFUL;
  const runtime::XexModule* const image = xex_module();
  return image && image->GetOptionalHeader(key, out_header) ? X_STATUS_SUCCESS : X_STATUS_NOT_FOUND;
}

X_STATUS UserModule::GetOptionalHeaderValue(uint32_t key, uint32_t* out_value) const {
  if (module_format_ == ModuleFormat::kElf) return X_STATUS_UNSUCCESSFUL;
  return GetOptionalHeaderValue(*memory(), guest_xex_header_, key, out_value);
}

// Works on a header in guest memory and needs no module object. *out_value is zeroed first, so it
// reads 0 whenever the key is not found.
X_STATUS UserModule::GetOptionalHeaderValue(memory::Memory& memory, uint32_t header_address,
                                            uint32_t key, uint32_t* out_value) {
  *out_value = 0;
  if (!memory.IsReadable(header_address, runtime::XexHeader::kSize)) return X_STATUS_NOT_FOUND;
  const uint8_t* const bytes = memory.TranslateVirtual(header_address);
  const auto header = runtime::DecodeXexHeader(ByteReader(bytes, runtime::XexHeader::kSize));
  // The fixed part had to be readable first, because it holds the full size that is checked here
  // before the optional headers are searched.
  if (!header || !memory.IsReadable(header_address, header->header_size)) return X_STATUS_NOT_FOUND;
  // An entry either holds its value or points to data inside the header. For the latter the result
  // is a guest address: a header at 0x1000 with a datum offset of 0x40 gives 0x1040.
  const auto found = runtime::FindXexOptionalHeader(ByteReader(bytes, header->header_size), key);
  if (!found) return X_STATUS_NOT_FOUND;
  *out_value = found->is_value() ? found->value : header_address + found->datum_offset;
  return X_STATUS_SUCCESS;
}

object_ref<UserModule> UserModule::Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                           std::string_view path) {
  auto module = RestoreBase<UserModule>(kernel_state, stream);
  if (!module) return {};
  // Must come before the load, because LoadContinue fails with X_STATUS_NO_MEMORY when there is no
  // guest record to fill.
  module->AllocateGuestModuleRecord();
  const X_STATUS status = module->LoadFromFile(path);
  // On failure the restored object is taken out of the table until it has no handle left, and it
  // is never registered as a user module.
  if (XFailed(status)) {
    log::Debug(log::sys_category(), "UserModule::Restore LoadFromFile({}) FAILED - code {:08X}",
               path, status);
    while (module->handle() != 0) module->RemoveFromTable();
    return {};
  }
  kernel_state->RegisterUserModule(module);
  return module;
}

}  // namespace orvane::system
