// The game's own libraries, which it loads and unloads while it runs. Their guest code was
// translated ahead of time, each into a library of the host, which the application names before the
// game asks.
#include <orvane/core/log.h>
#include <orvane/filesystem/device.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/platform/path.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_module.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/shared_library.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xex_module.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <mutex>
#include <utility>

namespace orvane::system {
namespace {

// Why a library's entry point is called.
enum EntryReason : uint32_t { kProcessDetach = 0, kProcessAttach = 1 };

// False when the library refuses to be loaded.
bool CallEntryPoint(const UserModule& module, EntryReason reason) {
  // Anything that is not a library, or has entry point 0, has no code to ask, so it counts as
  // accepted.
  if (!module.is_library() || module.entry_point() == 0) return true;
  XThread* const thread = XThread::GetCurrentThread();
  if (!thread) {
    // Guest code needs the thread state of a guest thread to run on. A host thread has none, so
    // the call is left out and the load or unload still goes on.
    log::Warn(log::sys_category(), "DllMain({}) skipped for '{}': not on a guest thread",
              reason == kProcessAttach ? "DLL_PROCESS_ATTACH" : "DLL_PROCESS_DETACH",
              module.name());
    return true;
  }
  // These are the three arguments of DllMain: the module, the reason and a reserved value, here 0.
  const uint64_t arguments[] = {module.guest_module_record(), reason, 0};
  const uint64_t result = module.kernel_state()->function_dispatcher()->ExecuteWithArgs(
      thread->thread_state(), module.entry_point(), arguments);
  // The answer is a 32-bit BOOL in a 64-bit register, so the upper half is cut off. A result of
  // 0x100000000 therefore counts as a refusal.
  return static_cast<uint32_t>(result) != 0;
}

}  // namespace

// The first registration of a guest path wins, and a later one is logged and dropped. Null
// arguments become empty strings. With an empty lib_path, LoadTranslatedCode loads no host library
// for the module.
void KernelState::RegisterRecompiledModule(const char* pe_path, const char* guest_path,
                                           const char* lib_path) {
  const auto text = [](const char* characters) {
    return std::string(characters ? characters : "");
  };
  // The normalized guest path is the key for every later lookup, so spellings such as
  // "game:/a/../Same.dll" and "SAME.DLL" both end up as "same.dll".
  RecompiledModuleInfo added = {text(pe_path), string::NormalizeModulePath(text(guest_path)),
                                text(lib_path)};
  // Search and insertion share one region. Otherwise two threads could both miss the path and both
  // add it.
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto known =
      std::ranges::find(recompiled_modules_, added.guest_path, &RecompiledModuleInfo::guest_path);
  if (known != recompiled_modules_.end()) {
    log::Error(
        log::sys_category(),
        "RegisterRecompiledModule: duplicate guest_path '{}' (existing pe='{}', new pe='{}')",
        added.guest_path, known->pe_path, added.pe_path);
    return;
  }
  log::Info(log::sys_category(), "Registered recompiled module: pe='{}' guest='{}' lib='{}'",
            added.pe_path, added.guest_path, added.lib_path);
  recompiled_modules_.push_back(std::move(added));
}

// Returns a copy, which stays valid after the region is left, even if a later registration moves
// the elements of the vector.
std::optional<RecompiledModuleInfo> KernelState::FindRecompiledModule(
    std::string_view module_path) {
  std::string guest_path = string::NormalizeModulePath(module_path);
  // "game:\a.dll" is registered as "a.dll". Other paths may lead to the same file.
  std::string path_on_device = guest_path;
  // A loaded module gives its absolute path, such as "\Device\Harddisk0\Partition1\bin\run.dll".
  // Cutting off the mount path of the device leaves the part that "game:/bin/run.dll" was
  // registered under.
  if (filesystem::Entry* const entry =
          file_system_ ? file_system_->ResolvePath(module_path) : nullptr) {
    path_on_device = string::NormalizeModulePath(
        entry->absolute_path().substr(entry->device()->mount_path().size()));
  }
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (const std::string& path : {guest_path, path_on_device}) {
    const auto found =
        std::ranges::find(recompiled_modules_, path, &RecompiledModuleInfo::guest_path);
    if (found != recompiled_modules_.end()) return *found;
  }
  return std::nullopt;
}

// Null means failure. The first load of a path brings in the file, its translated code and its
// entry point. A repeated load only raises load_count, and each one needs an UnloadUserModule of
// its own.
object_ref<UserModule> KernelState::LoadUserModule(std::string_view asked_path, bool call_entry) {
  std::string path(asked_path);
  // A slash further inside does not count as a folder: "../bin/a.dll" is still joined to the
  // folder of the executable, while "/a.dll", "\a.dll" and "game:a.dll" are taken as they are.
  const bool has_folder = path.find_first_of("\\:") != std::string::npos || path.starts_with('/');
  if (!has_folder && executable_module_) {
    path = string::JoinPaths(string::FindBasePathFromPath(executable_module_->path(), '\\'), path,
                             '\\');
  }
  // Modules know themselves by the path without links.
  if (filesystem::Entry* const entry = file_system_ ? file_system_->ResolvePath(path) : nullptr) {
    path = entry->absolute_path();
  }
  {
    // The search for a loaded module and the entry in pending_loads_ must be one step, or two
    // threads could both start to load the same file.
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    // The executable is handed out without counting the load.
    if (executable_module_ && executable_module_->path() == path) return executable_module_;
    const auto known = std::ranges::find_if(
        user_modules_, [&](const auto& module) { return module->path() == path; });
    if (known != user_modules_.end()) {
      ++(*known)->use().load_count;
      return *known;
    }
    // The second thread does not wait for the first but gets null. Listed modules were found
    // above, so a library that asks for itself from its entry point does not end up here.
    if (!pending_loads_.insert(path).second) {
      log::Warn(log::sys_category(), "LoadUserModule: '{}' already being loaded by another thread",
                path);
      return {};
    }
  }
  // The thread may be ended in the library's own code.
  struct PendingLoad {
    // Runs on every return below as well, so a failed path can be tried again. It refers to the
    // local path, which is declared earlier and so outlives it.
    ~PendingLoad() { state->EndPendingLoad(path); }
    KernelState* state;
    const std::string& path;
  } const pending_load{this, path};

  auto module = make_object<UserModule>(this);
  if (XFailed(module->LoadFromFile(path))) {
    // Dropping the local reference is not enough on failure. The handle has to be given back too,
    // or the object table would keep the module.
    module->ReleaseHandle();
    return {};
  }
  module->AfterLoad();
  // Must come before the entry point is called, because the dispatcher can run the library's code
  // only once it is registered.
  if (!LoadTranslatedCode(*module)) {
    module->ReleaseHandle();
    return {};
  }
  {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    // Listed before the entry point runs, so that code called from there can find the module, and
    // so that RemoveUserModule can find it if the library refuses.
    user_modules_.push_back(module);
  }
  if (call_entry && !CallEntryPoint(*module, kProcessAttach)) {
    log::Error(log::sys_category(),
               "DllMain(DLL_PROCESS_ATTACH) returned FALSE for '{}'; rolling back load",
               module->name());
    // Undoes the registration and the listing together. The library gets no detach call, since it
    // never accepted the attach.
    RemoveUserModule(*module);
    return {};
  }
  return module;
}

void KernelState::EndPendingLoad(const std::string& path) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  pending_loads_.erase(path);
}

// True also when nothing was registered for the path: a library that only holds data needs no
// translated code.
bool KernelState::LoadTranslatedCode(UserModule& module) {
  const auto info = FindRecompiledModule(module.path());
  if (!info) return true;
  if (!info->lib_path.empty()) {
    auto library = std::make_unique<SharedLibrary>();
    {
      std::lock_guard region(runtime::GetGlobalCriticalMutex());
      // The new entry holds a null pointer and only reserves the path. It keeps a second load out
      // while the host library is loaded outside the region.
      if (!recompiled_libraries_.try_emplace(info->guest_path).second) {
        log::Error(log::sys_category(),
                   "Recompiled module '{}' already loaded; refusing duplicate load",
                   info->guest_path);
        return false;
      }
    }
    const bool is_registered = RegisterTranslatedCode(module, *info, *library);
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    if (!is_registered) {
      // Without this the reservation would stay, and the next attempt would be refused as a
      // duplicate.
      recompiled_libraries_.erase(info->guest_path);
      return false;
    }
    recompiled_libraries_[info->guest_path] = std::move(library);
  }
  // Set only on success. RemoveUserModule takes a name here as the sign that there is code to
  // unregister.
  module.use().translated_name = info->guest_path;
  return true;
}

// The dispatcher is touched only after the library, its function and the code section were found,
// so those failures leave nothing to undo in it.
bool KernelState::RegisterTranslatedCode(const UserModule& module, const RecompiledModuleInfo& info,
                                         SharedLibrary& library) {
  if (!library.Load(info.lib_path)) {
    log::Error(log::sys_category(), "Failed to load shared library for module '{}'", info.pe_path);
    return false;
  }
  const auto register_functions =
      reinterpret_cast<runtime::ModuleRegistration>(library.GetSymbol("OrvaneModule_Register"));
  if (!register_functions) {
    log::Error(log::sys_category(), "OrvaneModule_Register not found in '{}'", info.lib_path);
    return false;
  }
  const runtime::XexModule* const image = module.xex_module();
  // The section is looked up by this exact name. Its range tells the dispatcher which guest
  // addresses hold functions.
  const auto* const code = image ? image->FindPeSection(".text") : nullptr;
  if (!code) {
    log::Error(log::sys_category(), "Module '{}' has no .text section", info.pe_path);
    return false;
  }
  runtime::FunctionDispatcher& dispatcher = *module.kernel_state()->function_dispatcher();
  // The table for the range has to exist before functions are registered in it. This fails when
  // the image lies where no table can be made.
  if (!dispatcher.InitializeFunctionTable(code->address, code->size, image->base_address(),
                                          image->image_size(), /*is_entrypoint=*/false)) {
    log::Error(log::sys_category(), "InitializeFunctionTable failed for module '{}'", info.pe_path);
    return false;
  }
  // The guest path is the name that RemoveUserModule later passes to UnregisterModule.
  dispatcher.RegisterModule(info.guest_path, code->address, register_functions);
  return true;
}

// Of two loads, the first unload takes load_count from 2 to 1 and returns. The second finds 1 and
// removes the module.
void KernelState::UnloadUserModule(object_ref<UserModule> module, bool call_entry) {
  {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    if (module->use().load_count > 1) {
      --module->use().load_count;
      return;
    }
  }
  // The library is still listed and its code registered here, as the entry point needs both. Its
  // answer is ignored, since an unload cannot be refused.
  if (call_entry) CallEntryPoint(*module, kProcessDetach);
  RemoveUserModule(*module);
}

void KernelState::RemoveUserModule(UserModule& module) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // Taking the name away makes a second call skip this part, so the code is not unregistered
  // twice.
  const std::string translated_name = std::exchange(module.use().translated_name, {});
  if (!translated_name.empty()) {
    if (const auto thunks = function_dispatcher_->UnregisterModule(translated_name)) {
      const auto evict = [&](const auto& known) {
        // Any module may have cached a thunk from the range that was just given up, so all of them
        // have to forget it.
        known->EvictThunkCacheRange(thunks->first, thunks->second);
      };
      std::ranges::for_each(kernel_modules_, evict);
      std::ranges::for_each(user_modules_, evict);
      if (executable_module_) evict(executable_module_);
    }
    // The entry goes, so the path can be loaded again, but the host library itself is kept and not
    // destroyed here. Modules without a host library have no entry, and extract returns an empty
    // node.
    if (auto library = recompiled_libraries_.extract(translated_name)) {
      retired_libraries_.push_back(std::move(library.mapped()));
    }
  }
  const auto listed = std::ranges::find_if(
      user_modules_, [&](const auto& known) { return known->path() == module.path(); });
  if (listed == user_modules_.end()) {
    log::Error(log::sys_category(), "UnloadUserModule: module '{}' not found in user_modules_",
               module.path());
    return;
  }
  // The caller's reference is the last one at the earliest.
  user_modules_.erase(listed);
  module.ReleaseHandle();
}

}  // namespace orvane::system
