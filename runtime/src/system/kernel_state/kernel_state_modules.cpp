// The modules that the kernel knows, and how the title starts.
#include <orvane/core/log.h>
#include <orvane/filesystem/entry.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_module.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xex_format.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <cstring>

#include "platform/name_case.h"

namespace orvane::system {
namespace {

// Export ordinals of kernel variables, which SetExecutableModule looks up and fills in.
constexpr uint16_t kXexExecutableModuleHandle = 0x193;
constexpr uint16_t kExLoadedImageName = 0x1AF;

// Returns a reference of its own, or null when nothing matches. It takes no lock, so a caller that
// passes user_modules_ must hold the region.
template <typename Modules>
auto FindMatching(const Modules& modules, std::string_view name) -> typename Modules::value_type {
  const auto found =
      std::ranges::find_if(modules, [&](const auto& module) { return module->Matches(name); });
  return found == modules.end() ? nullptr : *found;
}

}  // namespace

// 0 while no executable is set.
uint32_t KernelState::title_id() const {
  return executable_module_ ? executable_module_->title_id() : 0;
}

kernel::util::XdbfReader KernelState::title_xdbf() const {
  return module_xdbf(executable_module_);
}

// The resource is named after the title id as eight hexadecimal digits, so the id 0x1A gives
// "0000001A". Without a module, a resource or readable memory the reader is empty.
kernel::util::XdbfReader KernelState::module_xdbf(const object_ref<UserModule>& module) const {
  uint32_t address = 0;
  uint32_t size = 0;
  // The order matters: the module is tested before it is used, and FindResource fills in the
  // address and size that IsReadable then checks.
  if (!module ||
      XFailed(module->FindResource(fmt::format("{:08X}", module->title_id()), &address, &size)) ||
      !memory_->IsReadable(address, size)) {
    return {};
  }
  return {memory_->TranslateVirtual(address), size};
}

void KernelState::OnModuleLoaded(XModule*) {}
void KernelState::OnModuleUnloaded(XModule*) {}

// Has to be done before guest threads start, because GetKernelModule reads the list without the
// region.
void KernelState::AddKernelModule(object_ref<KernelModule> module) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  kernel_modules_.push_back(std::move(module));
}

object_ref<KernelModule> KernelState::GetKernelModule(std::string_view name) {
  return FindMatching(kernel_modules_, name);  // complete before any guest thread runs
}

bool KernelState::IsKernelModule(std::string_view name) {
  return !name.empty() && GetKernelModule(name);
}

// False when a module with the same path is listed, and the list then stays as it was. Unlike
// LoadUserModule, this only lists the module: it loads no translated code and calls no entry
// point.
bool KernelState::RegisterUserModule(object_ref<UserModule> module) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  if (std::ranges::any_of(user_modules_,
                          [&](const auto& known) { return known->path() == module->path(); })) {
    return false;
  }
  user_modules_.push_back(std::move(module));
  return true;
}

// Looks for the path, not the pointer, and ignores a module that is not listed. The handle and any
// translated code are left alone, which RemoveUserModule would also clear.
void KernelState::UnregisterUserModule(UserModule* module) {
  // Locals are destroyed in reverse order, so this must be declared before the lock for the region
  // to be left first.
  object_ref<UserModule> removed;  // which may go only after the region
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto found = std::ranges::find_if(
      user_modules_, [&](const auto& known) { return known->path() == module->path(); });
  if (found == user_modules_.end()) return;
  removed = *found;
  user_modules_.erase(found);
}

// An empty name means the executable. Otherwise kernel modules come first, then the executable,
// then the loaded libraries. With user_only just the kernel modules are skipped.
object_ref<XModule> KernelState::GetModule(std::string_view name, bool user_only) {
  if (name.empty()) return GetExecutableModule();
  // Answered before any list is searched, so this name finds nothing whatever is loaded.
  if (IsSameName(name, "kernel32.dll")) return {};
  if (!user_only) {
    if (auto module = GetKernelModule(name)) return module;
  }
  // Links may lead to the module.
  filesystem::Entry* const entry = file_system_ ? file_system_->ResolvePath(name) : nullptr;
  // A name that leads to no file is compared as it is, which lets a bare "run.dll" find a library
  // loaded from another folder.
  const std::string path = entry ? entry->absolute_path() : std::string(name);
  if (executable_module_ && executable_module_->Matches(path)) return executable_module_;
  // Needed for user_modules_, which other threads change as they load and unload. The result is a
  // reference of its own, so it stays valid after the region is left.
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  return FindMatching(user_modules_, path);
}

object_ref<UserModule> KernelState::GetExecutableModule() {
  return executable_module_;
}

// Makes the module the title and copies its settings into the guest's process record and kernel
// variables. Setting the same module again does nothing, and null only clears the current one
// without resetting what was written.
void KernelState::SetExecutableModule(object_ref<UserModule> module) {
  if (module == executable_module_) return;
  executable_module_ = std::move(module);
  if (!executable_module_) return;

  X_KPROCESS& process = guest_globals()->title_process;
  constexpr uint8_t kPriorities[] = {10, 13, 17};
  std::ranges::copy(kPriorities, process.priorities);
  uint32_t stack_size = 0;
  // If the header is missing or 0, the stack size in the process record stays as it was.
  if (XSucceeded(
          executable_module_->GetOptionalHeaderValue(runtime::kXexDefaultStackSize, &stack_size)) &&
      stack_size != 0) {
    constexpr uint64_t kSmallestStack = 0x4000;
    // Rounds up to whole pages of 0x1000, so 0x4001 becomes 0x5000, while 0x1000 is raised to the
    // smallest stack of 0x4000. The sum needs 64 bits: 0xFFFFFFFF gives 0x100000000, which is then
    // clamped to 0xFFFFF000, where 32 bits would wrap round to 0.
    const uint64_t whole_pages = (uint64_t{stack_size} + 0xFFF) & ~uint64_t{0xFFF};
    process.default_stack_size =
        static_cast<uint32_t>(std::clamp<uint64_t>(whole_pages, kSmallestStack, 0xFFFFF000));
  }
  // A module without thread-local storage leaves these fields untouched.
  if (const auto tls = executable_module_->tls_info()) {
    process.tls_data_size = tls->data_size;
    process.tls_raw_data_size = tls->raw_data_size;
    SetProcessTlsLayout(&process, tls->slot_count, tls->raw_data_address);
  }

  // Variables of the console's kernel that games read.
  const auto variable = [&](uint16_t ordinal) -> uint8_t* {
    // Null when there is no resolver, no such export or no address for it. The callers below then
    // skip the variable.
    const runtime::ExportResolver* const resolver = function_dispatcher_->export_resolver();
    const runtime::Export* const row =
        resolver ? resolver->GetExportByOrdinal("xboxkrnl.exe", ordinal) : nullptr;
    return row && row->variable_address != 0
               ? memory_->TranslateVirtual(static_cast<uint32_t>(row->variable_address))
               : nullptr;
  };
  if (uint8_t* const handle = variable(kXexExecutableModuleHandle)) {
    // The variable holds the guest address of the module record, stored big-endian as the guest
    // reads it.
    StoreBigEndian<uint32_t>(handle, executable_module_->guest_module_record());
  }
  if (uint8_t* const name = variable(kExLoadedImageName)) {
    // At most 255 characters and the final zero are written, 256 bytes together. A path of 300
    // characters is cut, with the zero at index 255.
    const std::string_view path = std::string_view(executable_module_->path()).substr(0, 255);
    std::memcpy(name, path.data(), path.size());
    name[path.size()] = 0;
  }
  StartDispatchWorker();
}

// Returns the main thread suspended, so a caller can still prepare things before guest code runs.
// A module that is not an executable gives null and changes nothing. If only the thread fails, the
// module remains the executable.
object_ref<XThread> KernelState::PrepareModuleLaunch(object_ref<UserModule> module) {
  if (!module->image_module() || !module->image_module()->is_executable()) return {};
  // Comes before the thread is created, so that the process record already holds the title's stack
  // and thread-local settings.
  SetExecutableModule(module);
  log::Info(log::sys_category(), "KernelState: Preparing module launch...");
  auto thread = make_object<XThread>(this, module->default_stack_size(), 0, module->entry_point(),
                                     0, XThread::CreationParams::kCreateSuspended,
                                     /*guest_thread=*/true, /*main_thread=*/true);
  thread->set_name("Main XThread");
  const X_STATUS status = thread->Create();
  if (XFailed(status)) {
    log::Error(log::sys_category(), "Could not create launch thread: {:08X}", status);
    return {};
  }
  return thread;
}

// Does the same and lets the thread run at once. Null means that nothing was started.
object_ref<XThread> KernelState::LaunchModule(object_ref<UserModule> module) {
  auto thread = PrepareModuleLaunch(std::move(module));
  if (thread) thread->Resume();
  return thread;
}

}  // namespace orvane::system
