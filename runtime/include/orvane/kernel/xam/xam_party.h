#pragma once

namespace orvane::kernel::xam {

// Does nothing. Its call keeps the party exports, which register themselves, in a program that
// links them from an archive.
void XamModuleInitNoOp();

}  // namespace orvane::kernel::xam
