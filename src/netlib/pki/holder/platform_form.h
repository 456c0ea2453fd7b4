// A selected certificate with its key as the platform's functions take them: its secure channel, its trust in chains.
// A certificate out of a system store keeps its place there; all others get a store in memory, with the certificates
// that came along, where the channel finds what to send.
#pragma once

#include "netlib/pki/formats/cert_ref_list.h"
#include "netlib/pki/holder/capi_key.h"
#include "netlib/pki/holder/crypt32_functions.h"

namespace tarn::pki {

class PlatformForm {
 public:
  // Does nothing when there is a form already. kNotFound without a certificate, kUnsupported, or the platform's error.
  [[nodiscard]] int Prepare(const CertRefList& list, ByteString& error_text);
  // The form of a certificate that was found in a store, which stays open: for its key, and for its issuers.
  void Keep(PlatformCertificate certificate);
  void CopyFrom(const PlatformForm& other);
  void Release();

  platform::CryptoHandle Certificate() const { return certificate_.Get(); }  // 0 without
  bool HasKey() const { return certificate_ && certificate_.HasKey(); }
  platform::CryptoHandle Store() const { return store_.Get(); }
  const CapiKey& Key() const { return key_; }

 private:
  int ImportPfx(const Pkcs12Pfx& pfx, const X509Certificate& own, ByteString& error_text);

  PlatformStore store_;
  PlatformCertificate certificate_;
  CapiKey key_;
};

}  // namespace tarn::pki
