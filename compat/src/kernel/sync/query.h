// How native calls hand out what they were asked for.
#pragma once

#include <winternl.h>

#include <cstring>

namespace compat {

template <typename T>
NTSTATUS Answer(const T& answer, LPVOID information, ULONG length, ULONG* returned_length) {
  if (length != sizeof answer) return STATUS_INFO_LENGTH_MISMATCH;
  std::memcpy(information, &answer, sizeof answer);
  if (returned_length) *returned_length = sizeof answer;
  return STATUS_SUCCESS;
}

}  // namespace compat
