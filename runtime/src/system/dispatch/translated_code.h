// Where the program's translated code lies. The build puts all of it into one section; see
// veyra_translated_library.
#pragma once

namespace orvane::system {

// Lets threads be stopped in it. Once, before any guest thread runs. False when the program has no
// translated code.
bool RegisterTranslatedCode();

}  // namespace orvane::system
