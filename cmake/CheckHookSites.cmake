# Warns how many sites of the header SITES there are whose function and hook the archive UNITS never
# calls.
#   cmake -DNM=nm -DUNITS=libveyra_game.a -DSITES=hook_sites.h -P CheckHookSites.cmake
execute_process(COMMAND ${NM} --undefined-only --demangle ${UNITS} OUTPUT_VARIABLE calls)
file(STRINGS ${SITES} lines REGEX "Hook: |PPCContext&")
set(missing 0)
foreach(line IN LISTS lines)
  if(line MATCHES "Hook: ([A-Za-z]+)")
    set(hook ${CMAKE_MATCH_1})
  elseif(line MATCHES " ([A-Za-z]+)\\(PPCContext")
    if(NOT calls MATCHES "veyra::(site::${CMAKE_MATCH_1}|${hook})\\(")
      math(EXPR missing "${missing} + 1")
    endif()
  endif()
endforeach()
if(missing)
  message("warning: the game lacks ${missing} of the hooks in docs/your_game.md")
endif()
