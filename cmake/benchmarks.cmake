# Benchmarks look inside, as the tests do. Nothing else needs them or their packages: they are built by
# `cmake --build build --target benchmarks`, where those are installed.

find_package(SQLite3 QUIET)
if(NOT SQLite3_FOUND)
  return()
endif()
add_library(tarn_inside STATIC EXCLUDE_FROM_ALL $<TARGET_OBJECTS:tarn_objects>)
target_link_libraries(tarn_inside PUBLIC tarn_objects)
add_custom_target(benchmarks)
file(GLOB benchmarks CONFIGURE_DEPENDS benchmarks/*.cpp)
foreach(source ${benchmarks})
  get_filename_component(name ${source} NAME_WE)
  add_executable(bench_${name} EXCLUDE_FROM_ALL ${source})
  target_link_libraries(bench_${name} PRIVATE tarn_inside gcrypt SQLite::SQLite3 json-c expat event)
  add_dependencies(benchmarks bench_${name})
endforeach()
target_sources(bench_volume PRIVATE samples/memory_drive/memory_files.cpp samples/memory_drive/tree.cpp
  samples/memory_drive/content.cpp)
target_include_directories(bench_volume PRIVATE samples)
target_sources(bench_cache PRIVATE samples/cache_demo/cache.cpp)
target_include_directories(bench_cache PRIVATE samples)
target_include_directories(bench_nfs PRIVATE samples tests)  # its calls are made as the tests' are
target_link_libraries(bench_nfs PRIVATE nfs)
target_link_libraries(bench_http PRIVATE curl)
target_include_directories(bench_kerberos PRIVATE tests)  # its KDC is the tests'
target_link_libraries(bench_kerberos PRIVATE gssapi_krb5)
