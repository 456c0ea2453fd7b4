// The items of one certificate store, and the one that was selected.
#pragma once

#include "netlib/pki/formats/cert_ref.h"

namespace tarn::pki {

class CertRefList {
 public:
  std::vector<CertRef> entries;
  int current = -1;

  // How the store was loaded; see store_type.h.
  int store_type = 0;
  String store, file_name, password;

  void Clear() { *this = CertRefList(); }

  // The selected entry, or the first one while none is; null without entries.
  CertRef* Current();
  const CertRef* Current() const { return const_cast<CertRefList*>(this)->Current(); }
  const X509Certificate* CurrentCertificate() const;
  const KeyContainer* CurrentKey() const;
  bool HasPrivateKey() const;

  std::vector<const X509Certificate*> Certificates() const;  // of all entries

  // Selects by a text as subject_selector.h says, also inside an only entry that holds several certificates. kNotFound
  // when none fits.
  [[nodiscard]] int SelectBySubject(std::string_view selector);
  // Selects the certificate with that DER; false without it.
  [[nodiscard]] bool SelectByEncoded(ByteView der);

  // Entries with a certificate alone get its private key from those with a key alone, and stand first then. Whether
  // there was a pair.
  bool PairKeysWithCertificates();
};

}  // namespace tarn::pki
