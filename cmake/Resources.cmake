# Links a file into a program as one of its resources, which FindResourceW then finds:
#
#   veyra_resource(veyra TYPE RT_RCDATA NAME 102 FILE splash.png)
#   veyra_resource(veyra TYPE RT_GROUP_ICON NAME "MAINICON" FILE veyra.ico)
#
# NAME is a number or a text.
function(veyra_resource target)
  cmake_parse_arguments(R "" "TYPE;NAME;FILE" "" ${ARGN})
  cmake_path(ABSOLUTE_PATH R_FILE)
  if(R_NAME MATCHES "^[0-9]+$")
    set(name "MAKEINTRESOURCEW(${R_NAME})")
  else()
    set(name "u\"${R_NAME}\"")
  endif()
  string(MAKE_C_IDENTIFIER "resource_${R_TYPE}_${R_NAME}" symbol)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${target}_${symbol}.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
#include <winresource.h>

#include "@PROJECT_SOURCE_DIR@/compat/src/kernel/process/resources.h"

__asm__(
    ".pushsection .rodata\n"
    ".balign 16\n"
    "@symbol@:\n"
    ".incbin \"@R_FILE@\"\n"
    "@symbol@_end:\n"
    ".popsection\n");
extern "C" const char @symbol@[], @symbol@_end[];

static const compat::Resource resource(@R_TYPE@, @name@, @symbol@,
                                       static_cast<size_t>(@symbol@_end - @symbol@));
]])
  set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS ${R_FILE})
  target_sources(${target} PRIVATE ${source})
endfunction()
