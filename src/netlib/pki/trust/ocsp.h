// Questions to an OCSP responder and its answers (RFC 6960).
//
//   OcspRequest request;
//   if (int error = request.Add(certificate, issuer)) return error;
//   if (int error = request.Build(der)) return error;
//   … der to the responder …
//   OcspResponse response;
//   if (int error = response.Parse(answer, request, issuer, now)) Show(response.error_text);
#pragma once

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

struct OcspRequest {
  std::vector<String> certificate_ids;  // one for each certificate that is asked about
  ExtensionList extensions;
  String requestor_name;  // as in general_names.h
  // Both for a request that is signed.
  const KeyContainer* signing_key = nullptr;
  const X509Certificate* signer = nullptr;

  [[nodiscard]] int Add(const X509Certificate& certificate, const X509Certificate& issuer,
                        const char* hash_name = "SHA1");
  // An answer then has to bring the same bytes.
  [[nodiscard]] int SetNonce(ByteView nonce);
  [[nodiscard]] int Build(ByteString& der) const;
};

struct OcspSingleResponse {
  enum Status { kGood = 0, kRevoked = 1, kUnknown = 2 };

  String certificate_id;
  Status status = kUnknown;
  String revocation_time;
  int32_t revocation_reason = 0;
  String this_update, next_update;  // the second may be empty
  ExtensionList extensions;
};

struct OcspResponse {
  String produced_at;
  std::vector<OcspSingleResponse> responses;  // in the order of the request
  ExtensionList extensions;
  std::string error_text;

  // Takes an answer that belongs to the request and that the issuer signed, or somebody whom it trusts with that.
  // kCheckFailed and an error text for all others; `time` is now in fourteen digits.
  [[nodiscard]] int Parse(ByteView der, const OcspRequest& request, const X509Certificate& issuer,
                          std::string_view time);

 private:
  int Fail(std::string text);
  int ReadBasic(ByteView der, const OcspRequest& request, const X509Certificate& issuer,
                std::string_view time);
  int ReadData(ByteView der, const OcspRequest& request);
  int ReadSingle(ByteView der, OcspSingleResponse& single);
};

}  // namespace tarn::pki
