#pragma once

namespace compat {

// Whether the calling thread has a CoInitializeEx without its CoUninitialize.
bool HasEnteredCom();

}  // namespace compat
