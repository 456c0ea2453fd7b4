// A DSA key as key files, certificates and engines hand it to each other. Numbers are unsigned, the most
// significant byte first; an absent one is empty.
#pragma once

#include <cstdint>

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct DsaKeyData {
  String p, q, g;        // the domain
  String y;              // the public value
  String j;              // (p - 1) / q, in some formats
  String x;              // the private value
  String seed;           // what the domain was made from, when that is known
  uint32_t counter = 0;  // of the same search

  void Clear() { *this = DsaKeyData(); }

  bool HasDomain() const { return !p.IsEmpty() && !q.IsEmpty() && !g.IsEmpty(); }
  bool HasPrivateKey() const { return HasDomain() && !x.IsEmpty(); }
  bool HasPublicKey() const { return HasDomain() && !y.IsEmpty(); }
  int KeyBits() const { return (p.Length() + 4) / 8 * 64; }

  // Computes y from x when only x is there.
  [[nodiscard]] int CompletePublicKey();
  // Brings the numbers to the lengths that the platform's blobs want. kIndexOutOfBounds when one is too long.
  [[nodiscard]] int AllocateParts();
};

}  // namespace tarn::pubkey
