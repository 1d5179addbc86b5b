# A folder is a target. Its CMakeLists.txt holds one call:
#
#   vexo_library(USES Platform::Foundation VexoKit::Texts LINKS OpenSSL::Crypto)
#
# The target is named after the two folders above it (Platform/Foundation is Platform::Foundation), takes every
# source file below, and brings its tests (Tests/Platform/Foundation), benchmarks (Benchmarks/Platform/Foundation) and
# fuzzers (Fuzzers/Platform/Foundation) along. It may also say:
#
#   WIDGETS          links Qt Widgets; everything else does without a display
#   MOC              one of its classes has a Q_OBJECT
#   STATIC           has to be in the program itself, also where the others are shared libraries
#   TEST_USES ...    what only its tests and benchmarks link
#   TEST_NEEDS ...   programs that its tests start
#   TEST_SHARDS n    its tests take long: n processes share them out
#   TEST_SECONDS n   the longest of these processes takes that long: they begin before others

include(${CMAKE_CURRENT_LIST_DIR}/Programs.cmake)

function(vexo_add_layers)
    foreach(layer ${ARGN})
        file(GLOB folders CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${layer}/CMakeLists.txt ${CMAKE_SOURCE_DIR}/${layer}/*/CMakeLists.txt)
        foreach(file ${folders})
            cmake_path(GET file PARENT_PATH folder)
            add_subdirectory(${folder})
        endforeach()
    endforeach()
endfunction()

function(vexo_library)
    cmake_parse_arguments(arg "WIDGETS;MOC;STATIC" "TEST_SECONDS;TEST_SHARDS" "USES;LINKS;TEST_USES;TEST_NEEDS" ${ARGN})
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE folder)
    string(REPLACE "/" "_" target ${folder})
    string(REPLACE "/" "::" alias ${folder})
    set_property(GLOBAL APPEND PROPERTY VEXO_FOLDERS ${alias})
    set(kind core)
    if(arg_WIDGETS)
        set(kind widget)
    endif()

    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp *.h)
    if(NOT sources MATCHES "\\.cpp")
        list(APPEND sources ${CMAKE_BINARY_DIR}/${kind}.cpp)
    endif()
    file(GLOB_RECURSE resources CONFIGURE_DEPENDS *.qrc)
    qt6_add_resources(sources ${resources}) # CMake's own way fails where a folder's name has an apostrophe
    set(linking)
    if(arg_STATIC)
        set(linking STATIC)
    endif()
    add_library(${target} ${linking} ${sources})
    add_library(${alias} ALIAS ${target})
    set_target_properties(${target} PROPERTIES AUTOMOC ${arg_MOC})
    # Newer CMakes don't look into a new source otherwise, and an update that brings one fails.
    file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${target}_autogen/timestamp)
    target_link_libraries(${target} PUBLIC vexo_${kind}_flags ${arg_USES} ${arg_LINKS})
    target_precompile_headers(${target} REUSE_FROM vexo_${kind}_pch)

    vexo_tests(${folder} ${kind} SECONDS ${arg_TEST_SECONDS} SHARDS ${arg_TEST_SHARDS} USES ${target} ${arg_TEST_USES} NEEDS ${arg_TEST_NEEDS})
    vexo_benchmarks(${folder} ${kind} USES ${target} ${arg_TEST_USES})
    vexo_fuzzers(${folder} ${kind} ${target})
endfunction()
