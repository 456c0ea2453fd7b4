# A TLS client and a server to try other programs with. tests/tls/peers.sh does some of that.

foreach(name tls_client tls_server)
  add_executable(${name} tests/tls/${name}.cpp)
  target_link_libraries(${name} PRIVATE tarn_objects)
endforeach()
