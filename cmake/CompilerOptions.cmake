# One target carries the options of all our own code; translated code adds its own on top.
set(VEYRA_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")

add_library(veyra_options INTERFACE)
target_compile_options(veyra_options INTERFACE
  -Wall -Wextra -Werror -Wno-missing-field-initializers
  # Guest memory is read and written as many types; results must not depend on the machine.
  -fno-strict-aliasing -ffp-contract=off -msse4.1)
target_compile_definitions(veyra_options INTERFACE $<$<CONFIG:RelWithDebInfo>:NDEBUG>)
target_link_options(veyra_options INTERFACE -fuse-ld=mold)

# Assertions stay cheap and on: they are our own, not <cassert>'s.
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g")

if(VEYRA_SANITIZE)
  # Instrumented code takes long to optimise, and draws false warnings.
  set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O1 -g1")
  set(VEYRA_TEST_OPTIONS -O0)
  add_compile_options(-fsanitize=${VEYRA_SANITIZE} -fno-omit-frame-pointer
    -fno-sanitize-recover=undefined -Wno-maybe-uninitialized)
  add_link_options(-fsanitize=${VEYRA_SANITIZE})
endif()

# What translated units are compiled with. A thread may be ended in the middle of them, so every
# instruction that can fault needs unwind tables.
set(VEYRA_TRANSLATED_OPTIONS
  -O2 -frounding-math -ffp-contract=off -fno-strict-aliasing -msse4.1
  -fnon-call-exceptions -fasynchronous-unwind-tables)

# A library of translated units. Their code becomes one section of the program, by which the runtime
# knows where it may stop guest threads. The compiler names no sections for whole units, so theirs is
# renamed. Without that place of its own for rarely used code, GCC gives it wrong unwind tables, so it
# stays with the rest. Programs link the whole archive, since nobody else names what some units define:
# static initialisers, and functions that take the place of the runtime's own.
function(veyra_translated_library name)
  add_library(${name} STATIC ${ARGN})
  target_compile_options(${name} PRIVATE ${VEYRA_TRANSLATED_OPTIONS}
    -fno-reorder-functions -fno-reorder-blocks-and-partition)
  add_custom_command(TARGET ${name} POST_BUILD
    COMMAND ${CMAKE_OBJCOPY} --rename-section .text=translated_code $<TARGET_FILE:${name}>
    VERBATIM)
endfunction()

# Translated units of a library that the game loads while it runs, as a library of the host. They
# define OrvaneModule_Register and call the runtime in the program that loads them, which needs the
# property ENABLE_EXPORTS.
function(veyra_translated_module name)
  veyra_translated_library(${name}_units ${ARGN})
  set_target_properties(${name}_units PROPERTIES POSITION_INDEPENDENT_CODE ON)
  add_library(${name} MODULE ${PROJECT_SOURCE_DIR}/runtime/src/system/dispatch/translated_module.cpp)
  set_target_properties(${name} PROPERTIES PREFIX "")
  target_link_libraries(${name} PRIVATE veyra_options $<LINK_LIBRARY:WHOLE_ARCHIVE,${name}_units>)
endfunction()
