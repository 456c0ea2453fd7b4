#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

TEST_CASE("two engines agree on TLS 1.3 and 1.2, and data arrives both ways") {
  for (uint32_t version : {TlsProtocolMask::kTls13, TlsProtocolMask::kTls12}) {
    CAPTURE(version);
    Pair pair;
    pair.SetVersion(version);
    pair.Connect();
    CAPTURE(pair.client.error_text);
    CAPTURE(pair.server.error_text);
    CHECK(pair.Talk());
  }
}
