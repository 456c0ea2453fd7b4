// PKCS #12 files of GnuTLS and NSS: their 600,000 iterations take a while under the sanitizers.
#include <doctest/doctest.h>

#include "netlib/pki/formats/pkcs12.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

TEST_CASE("PKCS #12 files of GnuTLS and NSS open") {
  WorkFolder folder;
  REQUIRE(folder.Runs(
      "openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /CN=host && "
      "certtool --to-p12 --load-certificate cert.pem --load-privkey key.pem --p12-name host --password "
      "secret --outder --outfile gnutls.p12 && certutil -N --empty-password -d sql:. && "
      "pk12util -i gnutls.p12 -W secret -K '' -d sql:. && pk12util -o nss.p12 -n host -W secret -K '' -d "
      "sql:."));
  for (const char* file : {"gnutls.p12", "nss.p12"}) {
    CAPTURE(file);
    Pkcs12Pfx pfx;
    REQUIRE(pfx.Parse(folder.Read(file), "secret") == 0);
    REQUIRE(pfx.CurrentKey() != nullptr);
    CHECK(pfx.CurrentKey()->HasPrivateKey());
  }
}
