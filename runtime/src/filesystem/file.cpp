/*
 * Binds an open file to its entry and to a share of the device that holds it.
 */
#include <orvane/filesystem/device.h>
#include <orvane/filesystem/file.h>

namespace orvane::filesystem {

File::File(uint32_t desired_access, Entry* entry)
    : desired_access_(desired_access),
      entry_(entry),
      device_(entry->device()->weak_from_this().lock()) {}

File::~File() = default;

}  // namespace orvane::filesystem
