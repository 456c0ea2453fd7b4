#define DOCTEST_CONFIG_IMPLEMENT_WITH_MAIN
#include <doctest/doctest.h>

#ifdef __SANITIZE_THREAD__
// OpenSSL 3.5 publishes what its threads share by atomics. It isn't built with the sanitizer, which therefore sees races.
extern "C" const char* __tsan_default_suppressions() {
  return "race:libcrypto.so";
}
#endif
