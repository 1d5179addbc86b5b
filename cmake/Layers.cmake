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

set(VEXO_LAYERS Platform VexoKit VexoVMCore VexoVM)
set(VEXO_PLATFORM Foundation Security Network Virtualization Desktop XServerEnd UI)

include(${CMAKE_CURRENT_LIST_DIR}/Programs.cmake)

function(vexo_add_layers)
    foreach(layer ${ARGN})
        file(GLOB folders CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${layer}/CMakeLists.txt ${CMAKE_SOURCE_DIR}/${layer}/*/CMakeLists.txt)
        foreach(file ${folders})
            cmake_path(GET file PARENT_PATH folder)
            add_subdirectory(${folder})
        endforeach()
    endforeach()
    get_property(folders GLOBAL PROPERTY VEXO_FOLDERS)
    foreach(folder ${folders})
        vexo_refuse_circles(${folder} "")
    endforeach()
endfunction()

# Folders of one layer may use each other, but not in a circle: static libraries would link all the same.
function(vexo_refuse_circles folder way)
    list(FIND way ${folder} first)
    list(APPEND way ${folder})
    if(first GREATER_EQUAL 0)
        list(SUBLIST way ${first} -1 circle)
        list(JOIN circle " -> " circle)
        message(FATAL_ERROR "Folders use each other in a circle: ${circle}")
    endif()
    get_property(uses GLOBAL PROPERTY VEXO_USES_${folder})
    set_property(GLOBAL PROPERTY VEXO_USES_${folder} "") # once is enough
    foreach(use ${uses})
        vexo_refuse_circles(${use} "${way}")
    endforeach()
endfunction()

function(vexo_check_layer folder uses)
    string(REGEX MATCH "^[^/]+" layer ${folder})
    list(FIND VEXO_LAYERS ${layer} mine)
    foreach(use ${uses})
        string(REPLACE "::" ";" parts ${use})
        list(GET parts 0 other)
        list(FIND VEXO_LAYERS ${other} theirs)
        if(theirs LESS 0 OR theirs GREATER mine)
            message(FATAL_ERROR "${folder} may not use ${use}: layers use only those above them")
        endif()
        if(layer STREQUAL Platform AND other STREQUAL Platform)
            list(GET parts 1 name)
            list(FIND VEXO_PLATFORM ${name} from)
            string(REGEX REPLACE "^Platform/" "" own ${folder})
            list(FIND VEXO_PLATFORM ${own} to)
            if(from GREATER to)
                message(FATAL_ERROR "${folder} may not use ${use}: it stands below it")
            endif()
        endif()
    endforeach()
endfunction()

function(vexo_library)
    cmake_parse_arguments(arg "WIDGETS;MOC;STATIC" "TEST_SHARDS" "USES;LINKS;TEST_USES;TEST_NEEDS" ${ARGN})
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE folder)
    string(REPLACE "/" "_" target ${folder})
    string(REPLACE "/" "::" alias ${folder})
    vexo_check_layer(${folder} "${arg_USES}")
    set_property(GLOBAL APPEND PROPERTY VEXO_FOLDERS ${alias})
    set_property(GLOBAL PROPERTY VEXO_USES_${alias} ${arg_USES})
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
    target_link_libraries(${target} PUBLIC vexo_${kind}_flags ${arg_USES} ${arg_LINKS})
    target_precompile_headers(${target} REUSE_FROM vexo_${kind}_pch)

    vexo_tests(${folder} ${kind} SHARDS ${arg_TEST_SHARDS} USES ${target} ${arg_TEST_USES} NEEDS ${arg_TEST_NEEDS})
    vexo_benchmarks(${folder} ${kind} USES ${target} ${arg_TEST_USES})
    vexo_fuzzers(${folder} ${kind} ${target})
endfunction()
