// Names and their addresses.

#include <doctest/doctest.h>

#include "platform/sockets/sockets.h"

using namespace tarn::platform;

TEST_CASE("a look-up ends when nobody waits for it any more") {
  bool goes_on = true;
  // The lambda refers to `goes_on`, so changing that variable later takes effect on this limit.
  const LookUpLimit limit([&] { return goes_on; });
  IPv4Address address = kAnyIPv4;
  CHECK(LookUpIPv4("localhost", &address) == 0);
  CHECK(IPv4Text(address).starts_with("127."));
  goes_on = false;
  CHECK(LookUpIPv4("localhost", &address) == SocketError::kTryAgain);
  // A numeric address needs no look-up, so the limit does not stop it.
  CHECK(LookUpIPv4("127.0.0.2", &address) == 0);
}
