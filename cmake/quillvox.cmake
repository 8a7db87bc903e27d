# How this project builds: the compiler's settings, and the three calls that the folders use.

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release)
endif()

set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG -fstack-protector-strong -D_FORTIFY_SOURCE=2")
add_link_options(-Wl,-z,now)

set(QUILLVOX_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")
option(QUILLVOX_DEVELOPER_LOG "Print all log records on the console, not only those for support" OFF)

# Members that a designated initialiser leaves out keep their defaults, which is what those are for.
add_compile_options(-Wall -Wextra -Wshadow $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor> -Wno-missing-field-initializers -Werror)
# The compiler cache then hits from any folder, and messages name files as the project does.
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}/=)
if(QUILLVOX_SANITIZE)
  add_compile_options(-fsanitize=${QUILLVOX_SANITIZE} -fno-omit-frame-pointer -g1)
  add_link_options(-fsanitize=${QUILLVOX_SANITIZE})
  # GCC 12 warns about its own standard library when the sanitizers are on.
  add_compile_options(-Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-array-bounds)
  if(QUILLVOX_SANITIZE MATCHES thread)
    add_compile_options(-Wno-tsan)
  endif()
  if(QUILLVOX_SANITIZE MATCHES undefined)
    # By itself, undefined behaviour is only reported, and the test passes.
    add_compile_options(-fno-sanitize-recover=undefined)
    # WebKit's library brings its own shared_ptr counters, without the type information that this check reads.
    add_compile_options(-fno-sanitize=vptr)
  endif()
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
                                  ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)

# quillvox_package(<name>...): makes the pkg-config modules available as PkgConfig::<name>.
function(quillvox_package)
  foreach(name IN LISTS ARGN)
    if(NOT TARGET PkgConfig::${name})
      pkg_check_modules(${name} REQUIRED IMPORTED_TARGET GLOBAL ${name})
    endif()
  endforeach()
endfunction()

function(_quillvox_link target)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;PACKAGES;LINK")
  list(TRANSFORM arg_USES PREPEND qv-)
  quillvox_package(${arg_PACKAGES})
  list(TRANSFORM arg_PACKAGES PREPEND PkgConfig::)
  target_link_libraries(${target} PUBLIC ${arg_USES} Threads::Threads PRIVATE ${arg_PACKAGES} ${arg_LINK})
endfunction()

# quillvox_library(<folder> [USES <our folders>] [PACKAGES <pkg-config modules>] [LINK <libraries>] [EXCEPT <files>])
# The library of a folder of src, made of all its .cpp files. USES says whom it may call: only folders that
# src/CMakeLists.txt names before it.
function(quillvox_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;PACKAGES;LINK;EXCEPT")
  file(GLOB sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cpp)
  if(arg_EXCEPT)
    list(REMOVE_ITEM sources ${arg_EXCEPT})
  endif()
  foreach(used IN LISTS arg_USES)
    if(NOT TARGET qv-${used})
      message(FATAL_ERROR "${name} can't use ${used}, which isn't below it: see src/CMakeLists.txt")
    endif()
  endforeach()
  add_library(qv-${name} STATIC ${sources})
  target_include_directories(qv-${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
  _quillvox_link(qv-${name} USES ${arg_USES} PACKAGES ${arg_PACKAGES} LINK ${arg_LINK})
endfunction()

# quillvox_program(<name> SOURCES <files> [USES ...] [PACKAGES ...] [LINK ...])
# A program, put into the build folder's bin.
function(quillvox_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES;PACKAGES;LINK")
  add_executable(${name} ${arg_SOURCES})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/src)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
  _quillvox_link(${name} USES ${arg_USES} PACKAGES ${arg_PACKAGES} LINK ${arg_LINK})
endfunction()

# quillvox_scenario(<name> COMMAND <command...> [DESKTOP] [SOUND | PIPEWIRE | WAYLAND] [SERIAL] [LONG]
#                    [TIMEOUT <seconds>])
# A test that is any command whose exit status counts. DESKTOP gives it a display with a window manager, a session
# bus and accessibility; SOUND a sound server with a virtual microphone as well, PIPEWIRE the same of PipeWire, WAYLAND
# the same as SOUND in a Wayland session. SERIAL: it measures time, so nothing runs beside it. LONG: endurance, run by
# "./test --long" only.
function(quillvox_scenario name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "DESKTOP;SOUND;PIPEWIRE;WAYLAND;SERIAL;LONG" "TIMEOUT" "COMMAND")
  set(command ${arg_COMMAND})
  if(arg_PIPEWIRE)
    set(command ${CMAKE_SOURCE_DIR}/tests/support/desktop.py --pipewire -- ${command})
  elseif(arg_WAYLAND)
    set(command ${CMAKE_SOURCE_DIR}/tests/support/desktop.py --sound --wayland -- ${command})
  elseif(arg_SOUND)
    set(command ${CMAKE_SOURCE_DIR}/tests/support/desktop.py --sound -- ${command})
  elseif(arg_DESKTOP)
    set(command ${CMAKE_SOURCE_DIR}/tests/support/desktop.py -- ${command})
  endif()
  if(NOT arg_TIMEOUT)
    set(arg_TIMEOUT 300)
  endif()
  if(QUILLVOX_SANITIZE)  # as much longer as QUILLVOX_SLOWNESS says
    math(EXPR arg_TIMEOUT "4 * ${arg_TIMEOUT}")
  endif()
  add_test(NAME ${name} COMMAND ${command})
  set_tests_properties(${name} PROPERTIES TIMEOUT ${arg_TIMEOUT})
  if(arg_SERIAL)
    set_tests_properties(${name} PROPERTIES RUN_SERIAL TRUE)
  endif()
  if(arg_LONG)
    set_tests_properties(${name} PROPERTIES LABELS long)
  endif()
endfunction()

# A scenario with PulseAudio and, where that is installed, once more with PipeWire.
find_program(PIPEWIRE pipewire-pulse)
function(quillvox_sound_scenario name)
  quillvox_scenario(${name} SOUND ${ARGN})
  if(PIPEWIRE)
    quillvox_scenario(${name}-pipewire PIPEWIRE ${ARGN})
  endif()
endfunction()

# quillvox_test(<folder> [USES ...] [PACKAGES ...] [LINK ...] [DESKTOP] [SOUND] [SERIAL] [TIMEOUT <seconds>])
# The program test-<folder> from all *_test.cpp files. Each case is a test of its own, but with DESKTOP or SOUND the
# whole program is one, so that it shares one display.
function(quillvox_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "DESKTOP;SOUND;SERIAL" "TIMEOUT" "USES;PACKAGES;LINK")
  file(GLOB sources CONFIGURE_DEPENDS *_test.cpp)
  add_executable(test-${name} ${sources})
  target_include_directories(test-${name} PRIVATE ${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR}/tests)
  # First of all libraries: Debian's libwebrtc_audio_processing has a function main, too.
  quillvox_package(gmock_main)
  target_link_libraries(test-${name} PRIVATE PkgConfig::gmock_main)
  _quillvox_link(test-${name} USES ${arg_USES} PACKAGES ${arg_PACKAGES} LINK ${arg_LINK})
  # The program's own files lie in folders beside it.
  foreach(folder speech language)
    file(CREATE_LINK ${CMAKE_BINARY_DIR}/bin/${folder} ${CMAKE_CURRENT_BINARY_DIR}/${folder} SYMBOLIC)
  endforeach()
  if(NOT arg_TIMEOUT)
    set(arg_TIMEOUT 120)
  endif()
  if(arg_DESKTOP OR arg_SOUND)
    set(flags)
    foreach(flag DESKTOP SOUND SERIAL)
      if(arg_${flag})
        list(APPEND flags ${flag})
      endif()
    endforeach()
    quillvox_scenario(${name} COMMAND $<TARGET_FILE:test-${name}> ${flags} TIMEOUT ${arg_TIMEOUT})
  else()
    include(GoogleTest)
    set(properties TIMEOUT ${arg_TIMEOUT})
    if(arg_SERIAL)
      list(APPEND properties RUN_SERIAL TRUE)
    endif()
    gtest_discover_tests(test-${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES ${properties})
  endif()
endfunction()
