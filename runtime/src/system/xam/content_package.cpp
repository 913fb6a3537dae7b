/*
 * Mounts a host folder as a device of the guest and points a root name at it. Mount registers the
 * device and then the link, noting where the name led before; the destructor removes the link,
 * restores the earlier target and drops the device. Files still open on the device have to be let
 * go with ReleaseOpenFiles before that.
 */
#include "content_package.h"

#include <fmt/core.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/entry.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/content_manager.h>
#include <orvane/system/xfile.h>

#include <atomic>
#include <mutex>
#include <utility>

#include "filesystem/guest_path.h"

namespace orvane::system::xam {
namespace {

// Counted up before use, so the first device is 1, and each package gets a path of its own even if
// it reuses a root name.
std::atomic<uint32_t> next_device_number{0};

}  // namespace

ContentPackage::ContentPackage(KernelState* kernel_state, std::string_view root_name,
                               const XCONTENT_OWNED_DATA& record, std::filesystem::path folder)
    : kernel_state_(kernel_state),
      root_name_(root_name),
      device_path_(fmt::format("\\Device\\Content\\{0}\\", ++next_device_number)),
      host_path_(std::move(folder)),
      content_data_(record) {}

// A failed mount destroys the package, so the destructor also has to cope with one that is only
// partly set up.
std::unique_ptr<ContentPackage> ContentPackage::Mount(KernelState* kernel_state,
                                                      std::string_view root_name,
                                                      const XCONTENT_OWNED_DATA& record,
                                                      const std::filesystem::path& folder) {
  std::unique_ptr<ContentPackage> package(
      new ContentPackage(kernel_state, root_name, record, folder));
  filesystem::VirtualFileSystem& file_system = *kernel_state->file_system();
  auto device = std::make_unique<filesystem::HostPathDevice>(
      package->device_path_, folder, false, /*mods_path=*/"",
      /*confined_to=*/kernel_state->content_manager()->root_path());
  if (!device->Initialize()) return nullptr;
  const std::lock_guard region(runtime::GetGlobalCriticalMutex());  // the root name moves at once
  if (!file_system.RegisterDevice(std::move(device))) return nullptr;
  // Has to come before the new link is registered, or it would find that one instead of the target
  // being covered.
  file_system.FindSymbolicLink(package->link(), &package->covered_target_);
  package->is_linked_ = file_system.RegisterSymbolicLink(package->link(), package->device_path_);
  return package->is_linked_ ? std::move(package) : nullptr;
}

ContentPackage::~ContentPackage() {
  filesystem::VirtualFileSystem& file_system = *kernel_state_->file_system();
  {
    // Held across both steps, so nobody who takes this mutex finds the name between its two
    // targets.
    const std::lock_guard region(runtime::GetGlobalCriticalMutex());
    if (is_linked_) file_system.UnregisterSymbolicLink(link());
    if (!covered_target_.empty()) file_system.RegisterSymbolicLink(link(), covered_target_);
  }
  file_system.UnregisterDevice(device_path_);
}

void ContentPackage::ReleaseOpenFiles() const {
  for (const object_ref<XFile>& object : kernel_state_->object_table()->GetObjectsByType<XFile>()) {
    const filesystem::File* const file = object->file();
    // The device path ends in a backslash, so device 1 is not a prefix of device 10.
    if (file && filesystem::PathBelow(file->entry()->absolute_path(), device_path_)) {
      object->ReleaseHandle();
    }
  }
}

}  // namespace orvane::system::xam
