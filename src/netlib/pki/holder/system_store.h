// Certificates in the system's stores, "MY" and others, of the current user or the machine.
#pragma once

#include "netlib/pki/formats/cert_ref_list.h"
#include "netlib/pki/holder/crypt32_functions.h"

namespace tarn::pki {

struct SystemStoreQuery {
  int store_type;                 // StoreType::kUser or kMachine
  std::string_view name;          // "MY"
  std::string_view subject = {};  // a selector; "*" is the first one
  ByteView encoded = {};          // or the certificate itself, in DER
  bool needs_key = false;         // counts for "*" and for the encoded one
};

// The store alone. kNoSuchAttribute for another type, kUnsupported and a text for one that isn't there.
[[nodiscard]] int OpenSystemStore(int store_type, std::string_view name, PlatformStore& store,
                                  ByteString& error_text);

// The certificate that a query finds. kNotFound and a text; with nothing to look for no certificate and 0.
[[nodiscard]] int WinCertStoreOpen(const SystemStoreQuery& query, PlatformCertificate& certificate,
                                   ByteString& error_text);
[[nodiscard]] int FindInPlatformStore(const PlatformStore& store, const SystemStoreQuery& query,
                                      PlatformCertificate& certificate, ByteString& error_text);

struct CertStore {
  // Appends each certificate of the store that holds this one, as DER; nothing for one outside of any.
  [[nodiscard]] static int AppendAll(platform::CryptoHandle certificate, PackedStringList& encoded);
};

// Takes the certificate into the list, with its key when that may leave the platform, and the others of its store behind
// it: one may be the issuer.
[[nodiscard]] int WinCertStoreExportToList(const PlatformCertificate& certificate, CertRefList& list,
                                           ByteString& error_text);

}  // namespace tarn::pki
