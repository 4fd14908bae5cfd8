# zelvo_room(NAME [LINK targets...]): a static library of every source in the calling folder.
# Its headers are included as "folder/Header.h" from the top of the tree. A source named *_ssse3.cpp, *_sse4.cpp or
# *_avx2.cpp is compiled for that instruction set, so nothing in it may run before the processor was asked, and what it
# shares with other files must be inlined or lie in an unnamed namespace.
function(zelvo_room name)
  cmake_parse_arguments(ROOM "" "" "LINK" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  if(sources)
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)
    target_link_libraries(${name} PUBLIC ${ROOM_LINK})
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)
    target_link_libraries(${name} INTERFACE ${ROOM_LINK})
  endif()
  if(CMAKE_SYSTEM_PROCESSOR MATCHES "x86_64|AMD64")
    set(flags_ssse3 -mssse3)
    set(flags_sse4 -msse4.2)
    set(flags_avx2 -mavx2)
    foreach(set ssse3 sse4 avx2)
      file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*_${set}.cpp)
      set_source_files_properties(${sources} PROPERTIES COMPILE_OPTIONS "${flags_${set}}")
    endforeach()
  endif()
endfunction()

# zelvo_codec(NAME [LINK targets...]): the room of a video codec.
function(zelvo_codec name)
  cmake_parse_arguments(CODEC "" "" "LINK" ${ARGN})
  zelvo_room(${name} LINK common codec_support ${CODEC_LINK})
  # Prediction, filters and entropy decoding live on unrolled and vectorised loops; -O2 leaves much of that undone.
  target_compile_options(${name} PRIVATE $<$<CONFIG:Release,RelWithDebInfo>:-O3>)
endfunction()

# zelvo_run(NAME PROGRAM PARTS FILTER [tests...]): cases of a test program, in parts that may run at once, but after
# these tests.
function(zelvo_run name program parts filter)
  foreach(part RANGE 1 ${parts})
    set(test ${name})
    if(part GREATER 1)
      set(test ${name}_${part})
    endif()
    math(EXPR index "${part} - 1")
    add_test(NAME ${test} COMMAND ${program} "--gtest_filter=${filter}")
    # Only what hangs takes so long, also with sanitizers on a busy machine.
    set_tests_properties(${test} PROPERTIES TIMEOUT 3600
                         ENVIRONMENT "GTEST_TOTAL_SHARDS=${parts};GTEST_SHARD_INDEX=${index}" DEPENDS "${ARGN}")
    set_property(GLOBAL APPEND PROPERTY zelvo_tests ${test})
  endforeach()
endfunction()

# zelvo_test(NAME [LINK targets...] [EXCEPT sources...] [PARTS number] [TIMED cases...]): one test program of the
# sources in the calling folder, known to CTest. A slow one may run in several parts at once. Cases that measure time
# run after all others.
function(zelvo_test name)
  cmake_parse_arguments(TEST "" "PARTS" "LINK;TIMED;EXCEPT" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  foreach(file ${TEST_EXCEPT})
    list(REMOVE_ITEM sources ${CMAKE_CURRENT_SOURCE_DIR}/${file})
  endforeach()
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
  target_compile_definitions(${name} PRIVATE TEST_DATA_DIR="${CMAKE_SOURCE_DIR}/tests/data")
  target_link_libraries(${name} PRIVATE ${TEST_LINK} GTest::gtest_main)

  if(NOT TEST_PARTS)
    set(TEST_PARTS 1)
  endif()
  list(JOIN TEST_TIMED ":" timed)
  zelvo_run(${name} ${name} ${TEST_PARTS} "*-${timed}")
  if(timed)
    set_target_properties(${name} PROPERTIES TIMED "${timed}")
    set_property(GLOBAL APPEND PROPERTY zelvo_timed ${name})
  endif()
endfunction()

# The cases that measure time. They mostly wait, so they run beside each other, but after all that keeps the processors
# busy.
function(zelvo_timed_tests)
  get_property(others GLOBAL PROPERTY zelvo_tests)
  get_property(programs GLOBAL PROPERTY zelvo_timed)
  foreach(program ${programs})
    get_target_property(timed ${program} TIMED)
    zelvo_run(${program}_timed ${program} 8 "${timed}" ${others})
  endforeach()
endfunction()
