#pragma once

namespace compat {

// WinSock's number for the host's.
int WinSockError(int host_error);

}  // namespace compat
