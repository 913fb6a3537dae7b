/*
 * Turns system error codes into English text from a fixed table. FormatMessageA finds the row,
 * then writes the text, a line break and a zero either into the caller's buffer or into a block it
 * allocates. Every failure returns 0 and leaves the reason in the last error.
 */
#include <errhandlingapi.h>
#include <winbase.h>
#include <winerror.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

struct {
  DWORD code;
  // Without the line break, which FormatMessageA adds.
  std::string_view text;
} constexpr kMessages[] = {
    {ERROR_SUCCESS, "The operation succeeded."},
    {ERROR_INVALID_FUNCTION, "This function does not exist."},
    {ERROR_FILE_NOT_FOUND, "The file was not found."},
    {ERROR_PATH_NOT_FOUND, "The folder was not found."},
    {ERROR_TOO_MANY_OPEN_FILES, "Too many files are open."},
    {ERROR_ACCESS_DENIED, "Access was denied."},
    {ERROR_INVALID_HANDLE, "The handle is not valid."},
    {ERROR_NOT_ENOUGH_MEMORY, "There is not enough memory."},
    {ERROR_OUTOFMEMORY, "There is not enough memory."},
    {ERROR_NO_MORE_FILES, "There are no more files."},
    {ERROR_GEN_FAILURE, "A device does not work."},
    {ERROR_SHARING_VIOLATION, "The file is in use."},
    {ERROR_HANDLE_EOF, "The end of the file was reached."},
    {ERROR_NOT_SUPPORTED, "The request is not supported."},
    {ERROR_FILE_EXISTS, "The file exists already."},
    {ERROR_INVALID_PARAMETER, "A parameter is wrong."},
    {ERROR_DISK_FULL, "The disk is full."},
    {ERROR_CALL_NOT_IMPLEMENTED, "This function is not supported on this system."},
    {ERROR_INSUFFICIENT_BUFFER, "The buffer is too small."},
    {ERROR_INVALID_NAME, "The name is not valid."},
    {ERROR_MOD_NOT_FOUND, "The module or one that it needs could not be loaded."},
    {ERROR_PROC_NOT_FOUND, "The module has no function of that name."},
    {ERROR_DIR_NOT_EMPTY, "The folder is not empty."},
    {ERROR_ALREADY_EXISTS, "It exists already."},
    {ERROR_ENVVAR_NOT_FOUND, "The environment variable is not set."},
    {ERROR_NOT_OWNER, "The caller does not own the object."},
    {ERROR_TOO_MANY_POSTS, "The semaphore would pass its maximum."},
    {ERROR_INVALID_ADDRESS, "The address is not valid."},
    {ERROR_IO_INCOMPLETE, "The transfer is not complete."},
    {ERROR_IO_PENDING, "The transfer goes on."},
    {ERROR_NOACCESS, "The memory cannot be accessed."},
    {ERROR_NO_UNICODE_TRANSLATION, "The text holds a character that cannot be converted."},
    {ERROR_NOT_ALL_ASSIGNED, "Not all privileges asked for were granted."},
};

}  // namespace

// Only the system's own texts; they carry no inserts. Each ends with a line break.
DWORD FormatMessageA(DWORD flags, LPCVOID, DWORD message, DWORD, LPSTR buffer, DWORD size, void*) {
  constexpr std::string_view kEnd = "\r\n";
  // Texts from a module or from the caller are not supported, so the flag for system texts is
  // required. The parameters for source, language and inserts are ignored.
  if (!(flags & FORMAT_MESSAGE_FROM_SYSTEM) || !buffer) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  const auto* found = std::ranges::find(kMessages, message, [](auto& row) { return row.code; });
  if (found == std::end(kMessages)) {
    SetLastError(ERROR_MR_MID_NOT_FOUND);
    return 0;
  }
  // Counts the line break but not the terminating zero. "The disk is full." has 17 characters, so
  // the length is 19 and the buffer must hold at least 20.
  const size_t length = found->text.size() + kEnd.size();
  if (flags & FORMAT_MESSAGE_ALLOCATE_BUFFER) {
    // Here the size is the least the caller wants allocated, not a limit. GlobalAlloc sets the
    // last error itself if it fails. The block belongs to the caller, who frees it with LocalFree.
    auto* const block = static_cast<char*>(GlobalAlloc(0, std::max<size_t>(length + 1, size)));
    if (!block) return 0;
    // Has to happen before the next line, which points the buffer at the new block so that both
    // cases share the copying below.
    std::memcpy(buffer, &block, sizeof block);  // the buffer is a place for a pointer
    buffer = block;
  } else if (size <= length) {
    SetLastError(ERROR_INSUFFICIENT_BUFFER);
    return 0;
  }
  char* const end = std::ranges::copy(kEnd, std::ranges::copy(found->text, buffer).out).out;
  *end = 0;
  return static_cast<DWORD>(length);
}
