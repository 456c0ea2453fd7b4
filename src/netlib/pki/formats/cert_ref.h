// One item that was loaded, whatever its shape: it answers which certificate and which key it means.
#pragma once

#include <variant>

#include "netlib/pki/formats/pkcs12.h"
#include "netlib/pki/formats/pkcs7.h"

namespace tarn::pki {

struct Pkcs7Document {
  int current = 0;  // among the certificates
  String der;
  Pkcs7SignedData data;
};

// A key on a security token: the attributes say how to reach it.
struct CertificateWithKey {
  X509Certificate certificate;
  KeyContainer key;
  PackedStringList attribute_names, attribute_values;

  // kNoSuchAttribute without one of exactly that name.
  [[nodiscard]] int GetAttribute(std::string_view name, ByteString& value) const;
};

struct KeyWithChain {
  KeyContainer key;
  std::vector<X509Certificate> chain;  // the key's own certificate first
};

struct KeyWithCertificate {
  KeyContainer key;
  X509Certificate certificate;
};

using CertRefSource = std::variant<std::monostate, X509Certificate, Pkcs12Pfx, KeyContainer, Pkcs7Document,
                                   CertificateWithKey, KeyWithChain, KeyWithCertificate>;

class CertRef {
 public:
  CertRef() = default;
  CertRef(CertRefSource source) : source_(std::move(source)) {}  // NOLINT: a source is a reference to it

  // Null when the item has none. A certificate without a private key answers with its public key.
  const X509Certificate* GetCertificate() const;
  const KeyContainer* GetKey() const;
  bool HasPrivateKey() const;

  template <typename Source>
  const Source* Get() const {
    return std::get_if<Source>(&source_);
  }

  // All certificates in the item, in their order.
  std::vector<const X509Certificate*> Certificates() const;
  // Makes one of them the one that is meant; only items that hold several can.
  void SetCurrent(int index);

 private:
  CertRefSource source_;
};

}  // namespace tarn::pki
