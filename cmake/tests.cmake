# One program for each folder of tests, one ctest row for each file in it. A file whose name ends in
# _threads.cpp exercises threads: it runs under both sanitizers, all others under the first alone. One that ends
# in _long.cpp takes minutes or more: `ctest --test-dir build-sanitize -L long` runs it, ./test does not.

add_library(tarn_inside SHARED $<TARGET_OBJECTS:tarn_objects>)  # the programs link in no time
target_link_libraries(tarn_inside PUBLIC tarn_objects)
add_library(test_main OBJECT tests/main.cpp)
target_link_libraries(test_main PUBLIC nettle gcrypt cryptopp mcrypt nfs sqlite3)  # for comparison, as libcrypto

# The samples' files, for tests that mount a volume.
file(GLOB drive_sources CONFIGURE_DEPENDS samples/shared/*.cpp samples/remote_drive/*.cpp)
list(FILTER drive_sources EXCLUDE REGEX "/main\\.cpp$")
add_library(sample_files STATIC samples/memory_drive/memory_files.cpp samples/memory_drive/tree.cpp
  samples/memory_drive/content.cpp samples/folder_drive/served_folder.cpp samples/nfs_folder/served_tree.cpp
  samples/nfs_folder/disks.cpp samples/cache_demo/cache.cpp ${drive_sources})
target_include_directories(sample_files PUBLIC include samples)
target_link_libraries(sample_files PUBLIC tarn_inside)

file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}/tests tests/*.cpp)
list(REMOVE_ITEM test_sources main.cpp)
list(FILTER test_sources EXCLUDE REGEX "^tls/")  # programs of their own
if(TARN_SANITIZER STREQUAL "thread")
  list(FILTER test_sources INCLUDE REGEX "_threads\\.cpp$")
endif()

foreach(source ${test_sources})
  get_filename_component(folder ${source} DIRECTORY)
  get_filename_component(name ${source} NAME_WE)
  string(REPLACE "/" "_" program "test_${folder}")
  if(NOT TARGET ${program})
    add_executable(${program})
    target_include_directories(${program} PRIVATE tests)
    target_link_libraries(${program} PRIVATE test_main tarn_inside sample_files)
  endif()
  target_sources(${program} PRIVATE tests/${source})
  add_test(NAME ${folder}/${name} COMMAND ${program} "--source-file=*tests/${source}")
  set_tests_properties(${folder}/${name} PROPERTIES  # a busy machine needs minutes for some
    TIMEOUT 900 ENVIRONMENT "TARN_SOURCE_DIR=${PROJECT_SOURCE_DIR}")
  if(name MATCHES "_long$")
    set_tests_properties(${folder}/${name} PROPERTIES LABELS long TIMEOUT 7200)
  endif()
endforeach()

# Samples that are driven from outside.
if(NOT TARN_SANITIZER STREQUAL "thread")
  file(GLOB demo_sources samples/cache_demo/*.cpp)
  add_executable(cache_demo ${demo_sources})
  target_link_libraries(cache_demo PRIVATE sample_files)
  add_test(NAME cache/demo COMMAND ${PROJECT_SOURCE_DIR}/tests/cache/demo.sh $<TARGET_FILE:cache_demo>)
  add_executable(generated_tree samples/generated_tree.c)
  target_link_libraries(generated_tree PRIVATE tarn_inside)
  add_test(NAME ctlclass/tarn/generated_tree
    COMMAND ${PROJECT_SOURCE_DIR}/tests/ctlclass/tarn/generated_tree.sh $<TARGET_FILE:generated_tree>)
  add_executable(folder_drive samples/folder_drive/main.cpp samples/folder_drive/reach.cpp)
  target_link_libraries(folder_drive PRIVATE sample_files)
  add_test(NAME ctlclass/fuse/folder_drive
    COMMAND ${PROJECT_SOURCE_DIR}/tests/ctlclass/fuse/folder_drive.sh $<TARGET_FILE:folder_drive>)
  add_executable(remote_drive samples/remote_drive/main.cpp)
  target_link_libraries(remote_drive PRIVATE sample_files)
  foreach(name remote_drive changed_remote private_remote missing_remote small_disk)
    add_test(NAME cache/${name} COMMAND ${PROJECT_SOURCE_DIR}/tests/cache/${name}.sh $<TARGET_FILE:remote_drive>)
  endforeach()
  set_tests_properties(cache/demo cache/remote_drive cache/changed_remote cache/private_remote cache/missing_remote cache/small_disk
    ctlclass/tarn/generated_tree PROPERTIES TIMEOUT 900)
endif()
