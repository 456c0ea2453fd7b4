# The shared library, and how it is installed.

set(exports ${PROJECT_SOURCE_DIR}/src/ctlclass/exports.map)
add_library(tarnconnect SHARED)
target_link_libraries(tarnconnect PRIVATE tarn_objects)
target_include_directories(tarnconnect INTERFACE include)
# A thread of its own may run to the end of the process: dlclose() leaves the code where it is.
target_link_options(tarnconnect PRIVATE -Wl,--version-script=${exports} -Wl,--no-undefined -Wl,-z,nodelete)
set_target_properties(tarnconnect PROPERTIES
  LINK_DEPENDS ${exports} VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})

include(GNUInstallDirs)
set(prefix ${CMAKE_INSTALL_PREFIX})
if(NOT IS_ABSOLUTE ${CMAKE_INSTALL_LIBDIR})  # `cmake --install` may be given another prefix
  file(RELATIVE_PATH to_prefix /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
  set(prefix \${pcfiledir}/${to_prefix})
endif()
cmake_path(APPEND libdir \${prefix} ${CMAKE_INSTALL_LIBDIR})  # an absolute folder stands alone
cmake_path(APPEND includedir \${prefix} ${CMAKE_INSTALL_INCLUDEDIR})
configure_file(cmake/tarnconnect.pc.in tarnconnect.pc @ONLY)
install(TARGETS tarnconnect)
install(FILES include/tarnconnect.h TYPE INCLUDE)
install(FILES ${PROJECT_BINARY_DIR}/tarnconnect.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
