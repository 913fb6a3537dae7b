find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
set(Python3_ROOT_DIR /usr)  # before one in somebody's home, which others may not run
find_package(Python3 REQUIRED COMPONENTS Interpreter)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(CLI11 REQUIRED)
find_package(Snappy REQUIRED)
find_package(SDL3 CONFIG REQUIRED)
pkg_check_modules(TOML REQUIRED IMPORTED_TARGET tomlplusplus)
pkg_check_modules(XXHASH REQUIRED IMPORTED_TARGET libxxhash)
pkg_check_modules(AV REQUIRED IMPORTED_TARGET libavcodec libavutil)
pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb xcb-randr xcb-shm xcb-xkb xkbcommon-x11)
pkg_check_modules(PANGOCAIRO REQUIRED IMPORTED_TARGET pangocairo)

# Only the static archive has the LZX decoder.
find_library(MSPACK_STATIC NAMES libmspack.a REQUIRED)
add_library(mspack INTERFACE)
target_link_libraries(mspack INTERFACE ${MSPACK_STATIC})

# Dear ImGui comes as source and is compiled into the project.
find_path(IMGUI_DIR imgui_draw.cpp PATHS /usr/local/src/imgui NO_DEFAULT_PATH REQUIRED)
add_library(imgui STATIC EXCLUDE_FROM_ALL
  ${IMGUI_DIR}/imgui.cpp ${IMGUI_DIR}/imgui_draw.cpp ${IMGUI_DIR}/imgui_tables.cpp
  ${IMGUI_DIR}/imgui_widgets.cpp)
target_include_directories(imgui SYSTEM PUBLIC ${IMGUI_DIR})

# Only tests and benchmarks need these. Without them the program still builds.
find_package(GTest QUIET)
find_package(benchmark QUIET)
pkg_check_modules(XFIXES QUIET IMPORTED_TARGET xcb-xfixes)
foreach(library
    GTest::gtest GTest::gtest_main GTest::gmock benchmark::benchmark_main PkgConfig::XFIXES)
  if(NOT TARGET ${library})
    add_library(${library} INTERFACE IMPORTED)
    # Or tools/build.sh would not look for them again once they are installed.
    file(REMOVE ${PROJECT_BINARY_DIR}/found_for_tests)
  endif()
endforeach()
