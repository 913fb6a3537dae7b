/*
 * Puts the Win32 calls that open, read, write, seek, cut, measure and flush files on top of POSIX
 * descriptors. CreateFileW turns access and disposition into open flags and puts the resulting
 * File behind a handle; the other calls look that File up again and stop if there is none.
 * ReadFile and WriteFile share Transfer, which names an offset to the host and moves the
 * descriptor's position only when the caller gave none. Transfers without an offset,
 * SetFilePointerEx and SetEndOfFile thus all work on the one position that the host keeps.
 */
#include "file.h"

#include <errhandlingapi.h>
#include <fcntl.h>
#include <fileapi.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "attributes.h"
#include "host_path.h"
#include "kernel/memory/address_space.h"
#include "kernel/result.h"

namespace compat {

File::~File() {
  close(descriptor_);
}

std::optional<uint64_t> File::Size() const {
  struct stat status;
  if (fstat(descriptor_, &status) != 0) return std::nullopt;
  return static_cast<uint64_t>(status.st_size);
}

namespace {

// Takes errno as the failed host call left it, so no other host call may come in between.
DWORD ErrorUnless(bool done) {
  return done ? ERROR_SUCCESS : FileError(errno, "");
}

struct OpenRequest {
  bool read, write, append;
  int host_flags;
};

// Nothing for a disposition that does not exist or does not go with the access.
std::optional<OpenRequest> DecodeOpen(DWORD access, DWORD disposition) {
  OpenRequest request = {};
  request.read = access & (GENERIC_READ | GENERIC_ALL | FILE_READ_DATA);
  request.write = access & (GENERIC_WRITE | GENERIC_ALL | FILE_WRITE_DATA);
  // Appending counts only without write access: O_APPEND sends writes to the end, while a handle
  // with GENERIC_WRITE must be able to write anywhere.
  request.append = !request.write && access & FILE_APPEND_DATA;
  int flags = O_CLOEXEC | O_NOCTTY | (request.append ? O_APPEND : 0);
  switch (disposition) {
    case CREATE_NEW:
      flags |= O_CREAT | O_EXCL;
      break;
    case CREATE_ALWAYS:
      flags |= O_CREAT | O_TRUNC;
      break;
    case OPEN_EXISTING:
      break;
    case OPEN_ALWAYS:
      flags |= O_CREAT;
      break;
    case TRUNCATE_EXISTING:
      if (!request.write) return std::nullopt;
      flags |= O_TRUNC;
      break;
    default:
      return std::nullopt;
  }
  // Emptying a file writes to it, whatever the handle is for.
  const bool writes = request.write || request.append || flags & O_TRUNC;
  // Access 0 with CREATE_ALWAYS becomes O_WRONLY, because O_TRUNC counts as writing; access 0 with
  // OPEN_EXISTING becomes O_RDONLY. The handle's own rights come from the request, so such a
  // descriptor can do more than its File admits.
  request.host_flags = flags | (!writes ? O_RDONLY : request.read ? O_RDWR : O_WRONLY);
  return request;
}

// The descriptor, or -1 with errno. Folders open for reading only, whatever was asked.
int OpenOnHost(const std::string& path, int host_flags, mode_t mode, bool folders) {
  const int descriptor = open(path.c_str(), host_flags, mode);
  // EISDIR comes when a folder is asked for with write access. A plain read-only open of a folder
  // succeeds and is left for Open to judge.
  if (descriptor >= 0 || errno != EISDIR) return descriptor;
  if (folders) return open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  errno = EISDIR;
  return -1;
}

DWORD Open(const std::string& path, const OpenRequest& request, DWORD flags,
           std::shared_ptr<File>* out) {
  const bool creates = request.host_flags & O_CREAT;
  const bool folders = flags & FILE_FLAG_BACKUP_SEMANTICS && !creates;
  // Matters only when this call makes the file. The descriptor that made it may write even with
  // 0444.
  const mode_t mode = flags & FILE_ATTRIBUTE_READONLY ? 0444 : 0666;
  const int descriptor = OpenOnHost(path, request.host_flags, mode, folders);
  if (descriptor < 0) {
    // FileError turns EEXIST into the error that suits CreateDirectoryW, ERROR_ALREADY_EXISTS;
    // CREATE_NEW has to report another.
    return errno == EEXIST ? ERROR_FILE_EXISTS : FileError(errno, path);
  }
  *out = std::make_shared<File>(descriptor, request.read, request.write || request.append);
  struct stat status;
  // The host opens a folder for reading without being told that it may, so the refusal has to come
  // afterwards. By then the File owns the descriptor and closes it when the caller drops it.
  const bool is_folder = fstat(descriptor, &status) == 0 && S_ISDIR(status.st_mode);
  return is_folder && !folders ? ERROR_ACCESS_DENIED : ERROR_SUCCESS;
}

// Moves all of the bytes, or fails. The host moves fewer at the end of a file, and where it meets
// memory that it may not touch; asking again tells which it was.
template <typename Call>
DWORD TransferAll(Call call, DWORD length, uint64_t offset, DWORD* transferred) {
  // Asking for 16 bytes of a 10-byte file moves 10, then 0, and ends as a success with 10 in
  // *transferred.
  while (*transferred < length) {
    const ssize_t moved = call(*transferred, static_cast<off_t>(offset + *transferred));
    if (moved == 0) break;
    if (moved < 0) {
      if (errno == EINTR) continue;
      return FileError(errno, "");
    }
    *transferred += static_cast<DWORD>(moved);
  }
  return ERROR_SUCCESS;
}

enum class Direction { kRead, kWrite };

BOOL Transfer(Direction direction, HANDLE handle, void* buffer, DWORD length, DWORD* transferred,
              const OVERLAPPED* overlapped) {
  DWORD unused;
  if (!transferred && !overlapped) return Report(ERROR_INVALID_PARAMETER);
  if (!transferred) transferred = &unused;
  *transferred = 0;
  const auto file = FindObject<File>(handle);
  if (!file) return FALSE;
  const bool reads = direction == Direction::kRead;
  if (!(reads ? file->can_read() : file->can_write())) return Report(ERROR_ACCESS_DENIED);
  // Checks the whole buffer before anything moves, even if the file is shorter. Reading a file
  // writes to memory, hence the last argument: read-only pages will do for WriteFile but not for
  // ReadFile.
  if (!AddressSpace::Get().IsAccessible(buffer, length, reads)) return Report(ERROR_NOACCESS);

  const int descriptor = file->descriptor();
  uint64_t offset;
  if (overlapped) {
    offset = uint64_t{overlapped->OffsetHigh} << 32 | overlapped->Offset;
    if (!reads && offset == ~uint64_t{0}) offset = file->Size().value_or(0);  // means the end
    // Keeps offset plus length within the signed off_t. The subtraction cannot wrap, since length
    // has 32 bits. A read at the all-ones offset ends here too.
    if (offset > uint64_t{INT64_MAX} - length) return Report(ERROR_INVALID_PARAMETER);
  } else {
    const off_t position = lseek(descriptor, 0, SEEK_CUR);
    if (position < 0) return Report(FileError(errno, ""));
    offset = static_cast<uint64_t>(position);
  }

  auto* const bytes = static_cast<char*>(buffer);
  const DWORD error = TransferAll(
      [&](DWORD done, off_t position) {
        return reads ? pread(descriptor, bytes + done, length - done, position)
                     : pwrite(descriptor, bytes + done, length - done, position);
      },
      length, offset, transferred);
  // After a failure the position stays where it was, though *transferred may already count some
  // bytes.
  if (error != ERROR_SUCCESS) return Report(error);
  if (!overlapped) {
    // pread and pwrite leave the position alone, so it is put behind the moved bytes here.
    lseek(descriptor, static_cast<off_t>(offset + *transferred), SEEK_SET);
  } else if (reads && *transferred == 0 && length != 0) {
    return Report(ERROR_HANDLE_EOF);  // without an offset, reading nothing is how the end is told
  }
  return TRUE;
}

}  // namespace
}  // namespace compat

HANDLE CreateFileW(LPCWSTR path, DWORD access, DWORD, SECURITY_ATTRIBUTES*, DWORD disposition,
                   DWORD flags, HANDLE) {
  using namespace compat;
  const auto request = DecodeOpen(access, disposition);
  if (!path || !request) {
    Report(ERROR_INVALID_PARAMETER);
    return INVALID_HANDLE_VALUE;
  }
  const std::string host_path = HostPath(path);
  const bool may_replace = disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS;
  // Has to be asked before Open, which may make the file itself. The answer changes only the last
  // error of a success.
  const bool existed = may_replace && AttributesOf(host_path).has_value();
  std::shared_ptr<File> file;
  if (!Report(Open(host_path, *request, flags, &file))) return INVALID_HANDLE_VALUE;
  SetLastError(existed ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
  return OpenHandle(std::move(file));
}

BOOL ReadFile(HANDLE file, LPVOID buffer, DWORD length, DWORD* transferred,
              OVERLAPPED* overlapped) {
  using namespace compat;
  return Transfer(Direction::kRead, file, buffer, length, transferred, overlapped);
}

BOOL WriteFile(HANDLE file, LPCVOID buffer, DWORD length, DWORD* transferred,
               OVERLAPPED* overlapped) {
  using namespace compat;
  // The cast does no harm, because for kWrite the buffer goes to pwrite, which just reads it.
  return Transfer(Direction::kWrite, file, const_cast<void*>(buffer), length, transferred,
                  overlapped);
}

BOOL SetFilePointerEx(HANDLE handle, LARGE_INTEGER distance, LARGE_INTEGER* new_position,
                      DWORD move_method) {
  using namespace compat;
  static_assert(FILE_BEGIN == SEEK_SET && FILE_CURRENT == SEEK_CUR && FILE_END == SEEK_END);
  const auto file = FindObject<File>(handle);
  if (!file) return FALSE;
  // The assertion lets the value go to lseek unchanged. Greater ones must stop here, as Linux
  // gives some of them meanings of their own, such as SEEK_DATA.
  if (move_method > FILE_END) return Report(ERROR_INVALID_PARAMETER);
  const off_t position =
      lseek(file->descriptor(), distance.QuadPart, static_cast<int>(move_method));
  if (position < 0) return Report(ERROR_NEGATIVE_SEEK);
  if (new_position) new_position->QuadPart = position;
  return TRUE;
}

BOOL SetEndOfFile(HANDLE handle) {
  using namespace compat;
  const auto file = FindObject<File>(handle);
  if (!file) return FALSE;
  if (!file->can_write()) return Report(ERROR_ACCESS_DENIED);
  const off_t position = lseek(file->descriptor(), 0, SEEK_CUR);
  // A position behind the end makes the file grow, filled with zeros. If lseek fails, ftruncate is
  // not reached and errno is still that of lseek.
  return Report(ErrorUnless(position >= 0 && ftruncate(file->descriptor(), position) == 0));
}

BOOL GetFileSizeEx(HANDLE handle, LARGE_INTEGER* size) {
  using namespace compat;
  const auto file = FindObject<File>(handle);
  if (!file) return FALSE;
  const std::optional<uint64_t> found = file->Size();
  if (found) size->QuadPart = static_cast<LONGLONG>(*found);
  return Report(ErrorUnless(found.has_value()));
}

BOOL FlushFileBuffers(HANDLE handle) {
  using namespace compat;
  const auto file = FindObject<File>(handle);
  if (!file) return FALSE;
  if (!file->can_write()) return Report(ERROR_ACCESS_DENIED);
  return Report(ErrorUnless(fsync(file->descriptor()) == 0));
}
