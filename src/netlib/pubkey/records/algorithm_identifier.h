// What a certificate, a request or a key file says about an algorithm (RFC 5280, 4.1.1.2), and the parameters
// of an RSASSA-PSS signature (RFC 4055). Copies are deep.
#pragma once

#include <memory>

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct PssParameters;

struct AlgorithmIdentifier {
  String algorithm;                           // the object identifier as dotted text
  String parameters;                          // their whole DER; empty when there are none
  std::unique_ptr<PssParameters> pss_params;  // only with RSASSA-PSS

  AlgorithmIdentifier();
  explicit AlgorithmIdentifier(const char* oid);
  AlgorithmIdentifier(const AlgorithmIdentifier& other);
  AlgorithmIdentifier(AlgorithmIdentifier&& other) noexcept;
  AlgorithmIdentifier& operator=(const AlgorithmIdentifier& other);
  AlgorithmIdentifier& operator=(AlgorithmIdentifier&& other) noexcept;
  ~AlgorithmIdentifier();
};

struct PssParameters {
  AlgorithmIdentifier hash_algorithm{"1.3.14.3.2.26"};  // SHA-1
  String mask_gen_algorithm{"1.2.840.113549.1.1.8"};    // MGF1
  AlgorithmIdentifier mask_gen_hash{"1.3.14.3.2.26"};
  int salt_length = 20;
  int trailer_field = 1;
};

}  // namespace tarn::pubkey
