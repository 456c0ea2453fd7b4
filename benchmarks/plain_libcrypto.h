// Comparing with libcrypto is fair when it uses the processor's common instructions only, as the library does. It
// reads that from the environment before main: the program starts itself again.
#pragma once

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

inline void UsePlainLibcrypto(char** arguments) {
  if (std::getenv("OPENSSL_ia32cap") != nullptr) return;
  setenv("OPENSSL_ia32cap", "0", 1);
  execv("/proc/self/exe", arguments);
  std::perror("execv");
  std::exit(1);
}
