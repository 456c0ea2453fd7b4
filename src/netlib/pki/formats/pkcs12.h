// PKCS #12 files (RFC 7292): certificates and keys under one password.
//
//   Pkcs12Pfx pfx;
//   if (int error = pfx.Parse(bytes, "password")) return error;      // kWrongPassword
//   Use(pfx.certificates[pfx.current].certificate, pfx.CurrentKey());
#pragma once

#include "netlib/pki/formats/pbe.h"
#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

struct Pkcs12Pfx {
  // A certificate and its key mostly have the same identifier.
  struct Certificate {
    X509Certificate certificate;
    String key_id;
    int key = -1;  // among the keys, once the file was read
  };
  struct Key {
    KeyContainer key;
    String key_id;
  };

  std::vector<Certificate> certificates;
  std::vector<Key> keys;
  int current = 0;  // among the certificates; the first one with a key once it was read
  String der, password;
  String error_text;  // which part was damaged

  // Into a new object. kWrongPassword also for contents that were changed: their MAC tells no difference.
  [[nodiscard]] int Parse(ByteView bytes, std::string_view its_password);

  // The current certificate's private key, else its public one. Without certificates the key in that place, or null.
  const KeyContainer* CurrentKey() const;
};

struct Pkcs12Ciphers {
  // A cipher of PBES2 or a scheme of PKCS #12, see pbe.h.
  std::string_view key = PbeOid::kAes256Cbc, certificate = PbeOid::kAes256Cbc;
};
// One certificate with its key, or alone with a container without one. kUnsupported for another cipher.
[[nodiscard]] int Pkcs12Build(const X509Certificate& certificate, const KeyContainer& key,
                              std::string_view password, const Pkcs12Ciphers& ciphers, ByteString& out);

}  // namespace tarn::pki
