# An area is one part of the system with its sources, tests and benchmarks.
#
#   veyra_area(orvane_log
#     SOURCES             # compiled once, linked into everything that uses the area
#       log.cpp
#     TESTS               # make the program orvane_log_test
#       log_test.cpp
#     BENCHES             # make the program orvane_log_bench
#       log_bench.cpp
#     AREAS               # other areas it builds on
#       compat_kernel
#     LIBRARIES           # of third parties
#       spdlog::spdlog
#     TEST_AREAS          # areas that only its tests and benchmarks need
#       image_builder
#   )
#
# Areas are object libraries, since exports, configuration variables and log categories register
# themselves before main, and an archive would drop them.
# A big area may be put together in several steps and folders: veyra_area_sources(name SOURCES ...)
# takes SOURCES, TESTS and BENCHES.
#
# Tests and benchmarks of every layer may include what is in tools/testing.

# Their tests take longest, so they begin first.
set(VEYRA_LONG_AREAS compat_shader_executor orvane_app orvane_d3d12_commands
  orvane_d3d12_render_targets orvane_d3d12_textures)

function(veyra_area name)
  cmake_parse_arguments(A "" "" "SOURCES;TESTS;BENCHES;AREAS;LIBRARIES;TEST_AREAS" ${ARGN})
  add_library(${name}_objects OBJECT)
  target_link_libraries(${name}_objects PRIVATE veyra_options ${A_LIBRARIES})
  target_include_directories(${name}_objects PRIVATE ${VEYRA_INCLUDES})
  add_library(${name} INTERFACE)
  target_sources(${name} INTERFACE $<TARGET_OBJECTS:${name}_objects>)
  target_include_directories(${name} INTERFACE ${VEYRA_INCLUDES})
  target_link_libraries(${name} INTERFACE ${A_AREAS} ${A_LIBRARIES} Threads::Threads)
  set_property(TARGET ${name} PROPERTY VEYRA_TEST_AREAS ${A_TEST_AREAS})
  veyra_area_sources(${name} SOURCES ${A_SOURCES} TESTS ${A_TESTS} BENCHES ${A_BENCHES})
endfunction()

function(veyra_area_sources name)
  cmake_parse_arguments(A "" "" "SOURCES;TESTS;BENCHES" ${ARGN})
  list(TRANSFORM A_SOURCES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  list(TRANSFORM A_TESTS PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  list(TRANSFORM A_BENCHES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  target_sources(${name}_objects PRIVATE ${A_SOURCES})
  get_property(test_areas TARGET ${name} PROPERTY VEYRA_TEST_AREAS)
  if(A_TESTS)
    if(NOT TARGET ${name}_test)
      add_executable(${name}_test)
      target_compile_options(${name}_test PRIVATE ${VEYRA_TEST_OPTIONS})
      target_include_directories(${name}_test PRIVATE ${PROJECT_SOURCE_DIR}/tools)
      target_link_libraries(${name}_test PRIVATE
        veyra_options ${name} ${test_areas} GTest::gmock GTest::gtest_main)
      add_test(NAME ${name} COMMAND ${name}_test --gtest_brief=1)
      set_tests_properties(${name} PROPERTIES TIMEOUT 1500)  # only a hang takes so long
      if(name IN_LIST VEYRA_LONG_AREAS)
        set_tests_properties(${name} PROPERTIES COST 1)
      endif()
    endif()
    target_sources(${name}_test PRIVATE ${A_TESTS})
  endif()
  if(A_BENCHES)
    if(NOT TARGET ${name}_bench)
      add_executable(${name}_bench)
      if(VEYRA_SANITIZE)  # its figures would mean nothing
        set_target_properties(${name}_bench PROPERTIES EXCLUDE_FROM_ALL ON)
      endif()
      target_include_directories(${name}_bench PRIVATE ${PROJECT_SOURCE_DIR}/tools)
      target_link_libraries(${name}_bench PRIVATE
        veyra_options ${name} ${test_areas} benchmark::benchmark_main)
    endif()
    target_sources(${name}_bench PRIVATE ${A_BENCHES})
  endif()
endfunction()
