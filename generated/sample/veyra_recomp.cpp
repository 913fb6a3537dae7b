// By this table the runtime finds the game's functions.
#include "veyra_recomp.h"

#include <orvane/system/registration.h>

// Expands the two lists into address and function pairs, the game's own before its imports, and
// closes them with an empty entry.
FuncMapping func_mappings[] = {
#define SAMPLE_MAPPING(address, name) {address, &sample::name},
    SAMPLE_FUNCTIONS(SAMPLE_MAPPING)
#undef SAMPLE_MAPPING
#define SAMPLE_MAPPING(library, ordinal, address, name) {address, &__imp__##name},
        SAMPLE_IMPORTS(SAMPLE_MAPPING)
#undef SAMPLE_MAPPING
            {}};

// The value only gives the call a place to run during static initialization; standing below the
// table, it finds the entries already filled in.
static const bool is_filtered = [] {
  orvane::runtime::ApplyRegistrationSkipList(func_mappings);
  return true;
}();
