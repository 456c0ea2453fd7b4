# The shared library, the samples on its public header, and the benchmarks.

set(exports ${PROJECT_SOURCE_DIR}/src/ctlclass/frame/exports.map)
add_library(tarnconnect SHARED)
target_link_libraries(tarnconnect PRIVATE tarn_objects)
target_include_directories(tarnconnect INTERFACE include)
if(EXISTS ${exports})
  target_link_options(tarnconnect PRIVATE -Wl,--version-script=${exports} -Wl,--no-undefined)
  set_target_properties(tarnconnect PROPERTIES LINK_DEPENDS ${exports})
endif()

# The public header needs nothing before it, in C and in C++.
foreach(language c cpp)
  file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/header_alone.${language} CONTENT "#include <tarnconnect.h>\n")
  add_library(header_alone_${language} OBJECT ${CMAKE_BINARY_DIR}/header_alone.${language})
  target_include_directories(header_alone_${language} PRIVATE include)
  set_target_properties(header_alone_${language} PROPERTIES CXX_STANDARD 17)
endforeach()

file(GLOB samples CONFIGURE_DEPENDS samples/*.c samples/*.cpp)
foreach(source ${samples})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} ${source})
  target_link_libraries(${name} PRIVATE tarnconnect)
endforeach()

# Larger ones have a folder each.
file(GLOB folders CONFIGURE_DEPENDS samples/*/main.cpp)
foreach(main ${folders})
  get_filename_component(folder ${main} DIRECTORY)
  get_filename_component(name ${folder} NAME)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  add_executable(${name} ${sources})
  target_link_libraries(${name} PRIVATE tarnconnect)
endforeach()

# Benchmarks look inside, as the tests do.
add_library(tarn_inside STATIC $<TARGET_OBJECTS:tarn_objects>)
target_link_libraries(tarn_inside PUBLIC tarn_objects)
find_package(SQLite3 REQUIRED)
file(GLOB benchmarks CONFIGURE_DEPENDS benchmarks/*.cpp)
foreach(source ${benchmarks})
  get_filename_component(name ${source} NAME_WE)
  add_executable(bench_${name} ${source})
  target_link_libraries(bench_${name} PRIVATE tarn_inside gcrypt SQLite::SQLite3 json-c expat event)
endforeach()
target_sources(bench_volume PRIVATE samples/memory_drive/memory_files.cpp samples/memory_drive/tree.cpp)
target_include_directories(bench_volume PRIVATE samples)
target_include_directories(bench_nfs PRIVATE samples tests)  # its calls are made as the tests' are
target_link_libraries(bench_nfs PRIVATE nfs)
