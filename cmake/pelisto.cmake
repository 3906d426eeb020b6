# How a room of src/ becomes a library or a program.
#
#   pelisto_library(NAME [USES room...] [PACKAGES target...])   the library pelisto-NAME
#   pelisto_program(NAME [USES room...] [PACKAGES target...])   the program NAME, from main.cpp and the rest
#
# Both take every .cpp of the folder. USES names the rooms whose headers this one may include, PACKAGES what
# comes from outside. By their names some files go elsewhere:
#
#   *_test.cpp                   tests: one program with GoogleTest, each case known to CTest as ROOM/Suite.Case
#   testing.cpp, *_testing.cpp   helpers for tests of this room and of all that use it: pelisto-NAME-testing
#   *_fuzz.cpp                   programs that look for harmful input, for ./dev fuzz
#   main_full.cpp                the program of the full edition, under the same name in the folder full/ beside bin/

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)

find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
# It looks there for how to print what it doesn't know.
target_include_directories(GTest::gtest INTERFACE ${PROJECT_SOURCE_DIR}/tests/googletest)

# Off: deprecated declarations, since the standard library's own stable_sort uses one; missing designated
# initialisers, since leaving fields at their defaults is what such lists are for.
add_library(pelisto-options INTERFACE)
target_compile_options(pelisto-options INTERFACE
  -Wall -Wextra -Werror -Wshadow -Wconversion -Wno-sign-conversion -Wnon-virtual-dtor -Woverloaded-virtual
  -Wimplicit-fallthrough -Wunused -Wextra-semi -Wno-deprecated-declarations
  -Wno-missing-designated-field-initializers)
target_include_directories(pelisto-options INTERFACE ${PROJECT_SOURCE_DIR}/src)
target_link_options(pelisto-options INTERFACE -fuse-ld=lld -Wl,--as-needed)

function(pelisto_room_sources)
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(GLOB testing CONFIGURE_DEPENDS testing.cpp *_testing.cpp)
  file(GLOB fuzz CONFIGURE_DEPENDS *_fuzz.cpp)
  list(REMOVE_ITEM sources ${tests} ${testing} ${fuzz} ${CMAKE_CURRENT_SOURCE_DIR}/main.cpp
       ${CMAKE_CURRENT_SOURCE_DIR}/main_full.cpp)
  set(sources ${sources} PARENT_SCOPE)
  set(tests ${tests} PARENT_SCOPE)
  set(testing ${testing} PARENT_SCOPE)
  set(fuzz ${fuzz} PARENT_SCOPE)
endfunction()

function(pelisto_room target)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;PACKAGES")
  pelisto_room_sources()
  list(TRANSFORM arg_USES PREPEND pelisto- OUTPUT_VARIABLE uses)

  if(sources)
    add_library(${target} STATIC ${sources})
    set(reach PUBLIC)
  else()
    add_library(${target} INTERFACE)
    set(reach INTERFACE)
  endif()
  target_link_libraries(${target} ${reach} pelisto-options ${uses} ${arg_PACKAGES})

  # What the house rules compare with the #include lines.
  get_filename_component(room ${CMAKE_CURRENT_SOURCE_DIR} NAME)
  string(JOIN " " allowed ${room} ${arg_USES})
  set_property(GLOBAL APPEND PROPERTY pelisto_rooms "${allowed}")

  add_library(${target}-testing INTERFACE)
  list(TRANSFORM uses APPEND -testing OUTPUT_VARIABLE uses_testing)
  target_link_libraries(${target}-testing INTERFACE ${target} ${uses_testing})
  if(testing)
    add_library(${target}-testing-objects STATIC ${testing})
    target_link_libraries(${target}-testing-objects PUBLIC ${target} ${uses_testing} GTest::gmock)
    target_link_libraries(${target}-testing INTERFACE ${target}-testing-objects)
  endif()

  foreach(file ${fuzz})
    get_filename_component(name ${file} NAME_WE)
    add_executable(${name} EXCLUDE_FROM_ALL ${file})
    target_link_libraries(${name} PRIVATE ${target}-testing)
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
  endforeach()

  if(tests)
    pelisto_tests(${target}-test ${room} SOURCES ${tests} LIBRARIES ${target}-testing)
  endif()
endfunction()

# A program of tests; its cases stand in CTest as PREFIX/Suite.Case. The name of a room is for the tests in its own
# folder alone: ./dev test ROOM builds nothing else.
function(pelisto_tests target prefix)
  cmake_parse_arguments(PARSE_ARGV 2 arg "" "" "SOURCES;LIBRARIES")
  add_executable(${target} ${arg_SOURCES})
  target_link_libraries(${target} PRIVATE pelisto-options ${arg_LIBRARIES} GTest::gmock GTest::gtest_main)
  # What a result doesn't hold says so, where a test asks for its error and it has a value.
  target_compile_definitions(${target} PRIVATE _GLIBCXX_ASSERTIONS)
  set_target_properties(${target} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/tests)
  include(GoogleTest)
  gtest_discover_tests(${target} TEST_PREFIX "${prefix}/" DISCOVERY_MODE PRE_TEST)
endfunction()

function(pelisto_library name)
  pelisto_room(pelisto-${name} ${ARGN})
endfunction()

function(pelisto_program name)
  pelisto_room(${name}-parts ${ARGN})
  add_executable(${name} main.cpp)
  target_link_libraries(${name} PRIVATE ${name}-parts)

  if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/main_full.cpp)
    add_executable(${name}-full main_full.cpp)
    target_link_libraries(${name}-full PRIVATE ${name}-parts)
    set_target_properties(${name}-full PROPERTIES OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${pelisto_full})
  else()
    pelisto_in_both_editions(${name})
  endif()
endfunction()

# Programs look for each other beside themselves, so both editions have all of them.
set(pelisto_full ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/../full)
function(pelisto_in_both_editions program)
  add_custom_command(TARGET ${program} POST_BUILD VERBATIM
    COMMAND ${CMAKE_COMMAND} -E make_directory ${pelisto_full}
    COMMAND ${CMAKE_COMMAND} -E create_symlink ../bin/${program} ${pelisto_full}/${program})
endfunction()
