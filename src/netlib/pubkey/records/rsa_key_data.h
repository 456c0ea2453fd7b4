// An RSA key as key files, certificates and engines hand it to each other. Numbers are unsigned, the most
// significant byte first; an absent one is empty.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct RsaKeyData {
  String e, n;               // the public key: exponent and modulus
  String p, q;               // the modulus's primes
  String dp, dq, q_inverse;  // d mod p - 1, d mod q - 1, 1 / q mod p
  String d;                  // the private exponent

  void Clear() { *this = RsaKeyData(); }

  bool HasPrivateKey() const { return !n.IsEmpty() && (!d.IsEmpty() || (!p.IsEmpty() && !q.IsEmpty())); }
  int ModulusBytes() const;  // without leading zeros, rounded up to a multiple of 8

  // Brings the numbers to the lengths that the platform's blobs want. kIndexOutOfBounds when one is too long.
  [[nodiscard]] int AllocateParts();
};

}  // namespace tarn::pubkey
