// Addresses by name and as text, in the host's terms.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace compat {

// Waits for the host's answer, which may take long. A WSA error code.
int LookUp(const std::string& name, std::vector<uint32_t>* addresses);

// As the dotted forms of one to four numbers; 0xFFFFFFFF for other texts.
uint32_t ParseLooseAddress(const char* text);
bool ParseAddress(const char* text, void* address);
// Null when the text has not enough room.
const char* FormatAddress(const void* address, char* text, size_t size);

}  // namespace compat
