// Opening and creating packages, whose files the game then finds under a root name of its choice.
#include <orvane/filesystem/virtual_file_system.h>

#include "kernel/xam/content/content_support.h"

namespace orvane::kernel::xam {
namespace {

enum class CreateMode : u32 {
  kCreateNew = 1,
  kCreateAlways = 2,
  kOpenExisting = 3,
  kOpenAlways = 4,
  kTruncateExisting = 5,
};
constexpr u32 kCreateModeMask = 0xF;

enum class Disposition : u32 { kNothing, kCreated, kOpened };

struct Request {
  std::string root_name;
  XCONTENT_OWNED_DATA record;
  CreateMode mode;
};

struct Outcome {
  X_RESULT result;
  Disposition disposition = Disposition::kNothing;
  uint64_t caller = 0;
};

// A root name becomes a link, and must not take the place of one like "game:".
X_RESULT CheckRootName(const std::string& root_name) {
  if (string::ToValidUtf8(root_name) != root_name) return X_ERROR_INVALID_PARAMETER;
  std::string target;
  const bool is_link = kernel_state()->file_system()->FindSymbolicLink(root_name + ':', &target);
  return is_link && !Content().IsRootOpen(root_name) ? X_ERROR_ALREADY_EXISTS : X_ERROR_SUCCESS;
}

// A thumbnail, or a disk that was full, may have left a package without one. Without it the game's
// own name for the package is lost.
bool NeedsHeader(const Request& request, const Outcome& outcome) {
  return outcome.disposition == Disposition::kCreated ||
         (request.mode == CreateMode::kOpenAlways &&
          !Content().HasContentHeader(outcome.caller, request.record));
}

// The game can do without it, since it opens its saves by name.
void WriteHeader(uint64_t caller, XCONTENT_OWNED_DATA header) {
  if (const X_RESULT error = Content().WriteContentHeader(caller, header)) {
    log::Error(krnl_category(), "SaveOpen: cannot write the header of '{}' ({})",
               header.file_name_text(), error);
  }
}

// In one step, so that no other thread makes or deletes the package between the look and the deed.
Outcome OpenOrCreate(const Request& request) {
  using enum CreateMode;
  const auto& [root_name, record, mode] = request;
  if (mode < kCreateNew || mode > kTruncateExisting) return {X_ERROR_INVALID_PARAMETER};
  const auto lock = Content().LockPackages();
  if (const X_RESULT error = CheckRootName(root_name)) return {error};

  uint64_t caller = CallerFor(record);
  bool exists = Content().ContentExists(caller, record);
  if (exists && mode == kCreateNew) return {X_ERROR_ALREADY_EXISTS};
  if (!exists && (mode == kOpenExisting || mode == kTruncateExisting)) {
    return {X_ERROR_PATH_NOT_FOUND};
  }
  if (mode == kCreateAlways || mode == kTruncateExisting) {
    Content().CloseContent(root_name);
    if (exists && !Content().IsContentOpen(caller, record)) {
      Content().DeleteContent(caller, record);
      // A save of all players that may only be read stays. The player gets one of their own.
      if (Content().ContentExists(caller, record)) caller = ActiveXuid();
    }
    exists = Content().ContentExists(caller, record);  // what cannot be deleted is opened
  }
  if (exists) {
    return {Content().OpenContent(root_name, caller, record), Disposition::kOpened, caller};
  }
  return {Content().CreateContent(root_name, caller, record), Disposition::kCreated, caller};
}

X_RESULT brXamContentCreate(u32 user_index, mapped_string root_name,
                            const XCONTENT_OWNED_DATA& record, u32 flags,
                            mapped_u32 out_disposition, mapped_u32 out_second, u32 overlapped) {
  const Request request = {.root_name = std::string(RootNameOf(root_name)),
                           .record = record,
                           .mode = static_cast<CreateMode>(flags & kCreateModeMask)};
  log::Info(krnl_category(),
            "SaveOpen: XamContentCreate user={} root='{}' flags=0x{:08X} type=0x{:08X} "
            "title=0x{:08X} active_xuid=0x{:016X} data_xuid=0x{:016X} {}",
            user_index, string::ToValidUtf8(request.root_name), flags, record.content_type.get(),
            record.title_id.get(),
            record.content_type == system::xam::kSharedContent ? 0 : ActiveXuid(),
            record.xuid.get(), DescribeNames(record));

  const auto complete = [=](uint32_t& extended_error, uint32_t& length) {
    const Outcome outcome = OpenOrCreate(request);
    if (outcome.result == X_ERROR_SUCCESS && NeedsHeader(request, outcome)) {
      WriteHeader(outcome.caller, request.record);
    }
    extended_error = HResultOf(outcome.result);
    length = static_cast<u32>(outcome.disposition);
    if (out_disposition) *out_disposition = length;
    if (out_second) *out_second = 0;
    log::Info(krnl_category(),
              "SaveOpen complete: root='{}' file='{}' result=0x{:08X} disposition={} "
              "extended=0x{:08X}",
              string::ToValidUtf8(request.root_name),
              string::ToValidUtf8(request.record.file_name_text()), outcome.result, length,
              extended_error);
    return outcome.result;
  };
  if (overlapped == 0) {
    uint32_t extended_error, length;
    return complete(extended_error, length);
  }
  if (out_disposition) *out_disposition = static_cast<u32>(Disposition::kNothing);
  kernel_state()->CompleteOverlappedDeferredEx(complete, overlapped);
  return X_ERROR_IO_PENDING;
}

}  // namespace

u32 XamContentCreate_entry(u32 user_index, mapped_string root_name, MappedPtr<XCONTENT_DATA> record,
                           u32 flags, mapped_u32 out_disposition, mapped_u32 out_second,
                           u32 overlapped) {
  if (!record) return X_ERROR_INVALID_PARAMETER;
  return brXamContentCreate(user_index, root_name, Widen(*record), flags, out_disposition,
                            out_second, overlapped);
}
ORVANE_EXPORT(XamContentCreate);

u32 XamContentCreateEx_entry(u32 user_index, mapped_string root_name,
                             MappedPtr<XCONTENT_DATA> record, u32 flags, mapped_u32 out_disposition,
                             mapped_u32 out_second, u32 /*cache_size*/, u64 /*content_size*/,
                             u32 overlapped) {
  return XamContentCreate_entry(user_index, root_name, record, flags, out_disposition, out_second,
                                overlapped);
}
ORVANE_EXPORT(XamContentCreateEx);

u32 XamContentCreateInternal_entry(mapped_string root_name, MappedPtr<XCONTENT_OWNED_DATA> record,
                                   u32 flags, mapped_u32 out_disposition, mapped_u32 out_second,
                                   u32 /*cache_size*/, u64 /*content_size*/, u32 overlapped) {
  if (!record) return X_ERROR_INVALID_PARAMETER;
  return brXamContentCreate(kNoUser, root_name, *record, flags, out_disposition, out_second,
                            overlapped);
}
ORVANE_EXPORT(XamContentCreateInternal);

}  // namespace orvane::kernel::xam
