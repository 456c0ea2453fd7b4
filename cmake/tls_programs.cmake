# A TLS client and a server to try other programs with. tests/tls/peers.py does that.

foreach(name tls_client tls_server)
  add_executable(${name} tests/tls/${name}.cpp)
  target_link_libraries(${name} PRIVATE tarn_objects)
endforeach()
if(TARN_SANITIZER STREQUAL "address")
  add_test(NAME tls/peers COMMAND ${PROJECT_SOURCE_DIR}/tests/tls/peers.py $<TARGET_FILE_DIR:tls_client>)
  set_tests_properties(tls/peers PROPERTIES TIMEOUT 300)
endif()
