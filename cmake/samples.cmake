# The samples, and that the public header is enough for them.

# The public header needs nothing before it, in C and in C++.
foreach(language c cpp)
  file(GENERATE OUTPUT ${PROJECT_BINARY_DIR}/header_alone.${language} CONTENT "#include <tarnconnect.h>\n")
  add_library(header_alone_${language} OBJECT ${PROJECT_BINARY_DIR}/header_alone.${language})
  target_include_directories(header_alone_${language} PRIVATE include)
  set_target_properties(header_alone_${language} PROPERTIES CXX_STANDARD 17)
endforeach()

# The program in its first comment stays true.
add_custom_command(OUTPUT first_volume.c DEPENDS include/tarnconnect.h VERBATIM
  COMMAND sed -n -e "/^ \\*\\//q" -e "s/^ \\*    //p" ${PROJECT_SOURCE_DIR}/include/tarnconnect.h > first_volume.c)
add_executable(first_volume ${PROJECT_BINARY_DIR}/first_volume.c)
target_link_libraries(first_volume PRIVATE tarnconnect)
target_compile_options(first_volume PRIVATE -Wno-unused-parameter)

file(GLOB samples CONFIGURE_DEPENDS samples/*.c samples/*.cpp)
foreach(source ${samples})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} ${source})
  target_link_libraries(${name} PRIVATE tarnconnect)
endforeach()

# Larger ones have a folder each, and one for what several of them use.
file(GLOB shared_sources CONFIGURE_DEPENDS samples/shared/*.cpp)
add_library(sample_parts STATIC ${shared_sources})
file(GLOB folders CONFIGURE_DEPENDS samples/*/main.cpp)
foreach(main ${folders})
  get_filename_component(folder ${main} DIRECTORY)
  get_filename_component(name ${folder} NAME)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  add_executable(${name} ${sources})
  target_link_libraries(${name} PRIVATE tarnconnect sample_parts)
endforeach()
target_sources(remote_drive PRIVATE samples/folder_drive/served_folder.cpp samples/cache_demo/cache.cpp)
