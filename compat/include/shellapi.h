// The shell: taking command lines apart, and files dropped onto windows.
#pragma once

#include "windef.h"

// One block for all arguments, to be given back with LocalFree.
LPWSTR* CommandLineToArgvW(LPCWSTR command_line, int* count);

using HDROP = struct HDROP__*;
void DragAcceptFiles(HWND window, BOOL accept);
// The length of a file's name, which is copied as far as it fits. File 0xFFFFFFFF asks for the
// number of files.
UINT DragQueryFileW(HDROP drop, UINT file, LPWSTR name, UINT size);
void DragFinish(HDROP drop);

// Has the desktop "open" a file or folder, and does not wait for it. A result above 32 is success.
HINSTANCE ShellExecuteW(HWND owner, LPCWSTR verb, LPCWSTR file, LPCWSTR parameters,
                        LPCWSTR working_folder, int show_command);
