# Warns of each site of the header SITES whose function and hook the archive UNITS never calls.
#   cmake -DNM=nm -DUNITS=libveyra_game.a -DSITES=hook_sites.h -P CheckHookSites.cmake
execute_process(COMMAND ${NM} --undefined-only --demangle ${UNITS} OUTPUT_VARIABLE calls)
file(STRINGS ${SITES} lines REGEX "Hook: |PPCContext&")
foreach(line IN LISTS lines)
  if(line MATCHES "Hook: ([A-Za-z]+)")
    set(hook ${CMAKE_MATCH_1})
  elseif(line MATCHES " ([A-Za-z]+)\\(PPCContext")
    set(site ${CMAKE_MATCH_1})
    if(NOT calls MATCHES "veyra::(site::${site}|${hook})\\(")
      message("warning: the game never calls veyra::site::${site}; see docs/your_game.md")
    endif()
  endif()
endforeach()
