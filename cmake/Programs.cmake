# Tests/<folder>/*.cpp become one program, and so do Benchmarks/<folder>/*.cpp.

add_custom_target(benchmarks)

if(VEXO_TESTING)
    enable_testing()
    # The programs' common main: a home of their own in a temporary folder, and an event loop's application object.
    foreach(kind core widget)
        add_library(vexo_${kind}_tests STATIC ${CMAKE_SOURCE_DIR}/Tests/Support/main.cpp)
        target_link_libraries(vexo_${kind}_tests PUBLIC vexo_${kind}_flags -lgmock -lgtest) # by name: their targets would define what the precompiled header has
        target_precompile_headers(vexo_${kind}_tests REUSE_FROM vexo_${kind}_pch)
    endforeach()
endif()

# Sets `program` to the new target, or to nothing where the folder has no sources.
function(vexo_program folder kind)
    set(program "" PARENT_SCOPE)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp ${CMAKE_SOURCE_DIR}/${folder}/*.qrc)
    if(sources)
        string(REPLACE "/" "_" program ${folder})
        add_executable(${program} ${sources})
        target_precompile_headers(${program} REUSE_FROM vexo_${kind}_pch)
        set(program ${program} PARENT_SCOPE)
    endif()
endfunction()

function(vexo_tests folder kind)
    cmake_parse_arguments(arg "" "SHARDS" "USES;NEEDS" ${ARGN})
    if(NOT VEXO_TESTING)
        return()
    endif()
    vexo_program(Tests/${folder} ${kind})
    if(NOT program)
        return()
    endif()
    target_link_libraries(${program} PRIVATE ${arg_USES} vexo_${kind}_tests)
    if(arg_NEEDS)
        add_dependencies(${program} ${arg_NEEDS})
    endif()

    if(NOT arg_SHARDS)
        set(arg_SHARDS 1)
    endif()
    foreach(shard RANGE 1 ${arg_SHARDS})
        set(name ${folder})
        if(arg_SHARDS GREATER 1)
            string(APPEND name ":${shard}")
        endif()
        math(EXPR index "${shard} - 1")
        add_test(NAME ${name} COMMAND ${program})
        # The long ones start first.
        set_tests_properties(${name} PROPERTIES LABELS ${folder} TIMEOUT 900 COST ${arg_SHARDS}
                             ENVIRONMENT "GTEST_TOTAL_SHARDS=${arg_SHARDS};GTEST_SHARD_INDEX=${index}")
    endforeach()
endfunction()

function(vexo_benchmarks folder kind)
    cmake_parse_arguments(arg "" "" "USES" ${ARGN})
    vexo_program(Benchmarks/${folder} ${kind})
    if(program)
        # By its bare name: the library is installed only for those who run benchmarks.
        target_link_libraries(${program} PRIVATE ${arg_USES} vexo_${kind}_flags -lbenchmark)
        set_target_properties(${program} PROPERTIES EXCLUDE_FROM_ALL ON RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/benchmarks)
        add_dependencies(benchmarks ${program})
    endif()
endfunction()
