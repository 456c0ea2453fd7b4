// What keys on a curve over a prime field can do. Numbers are unsigned bytes, the most significant first; those that
// are too long or too large for the curve are refused, whoever they come from. Any thread may use a curve.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

class EcPrimeCurve {
 public:
  virtual ~EcPrimeCurve() = default;

  // The curve of a key's id; null for those of another kind. Lives as long as the process.
  static const EcPrimeCurve* Of(int curve_id);

  // Both coordinates are below the prime and satisfy the equation.
  virtual bool IsOnCurve(ByteView x, ByteView y) const = 0;
  // From 1 to the base point's order - 1.
  virtual bool IsPrivateValue(ByteView d) const = 0;
  // The y of that parity; false when no point has such an x.
  [[nodiscard]] virtual bool DecompressY(bool odd, ByteView x, String& y) const = 0;

  // kEcInvalidKey for a private value that is no multiple of the base point but infinity, or too long.
  [[nodiscard]] virtual int PublicFromPrivate(ByteView d, String& x, String& y) const = 0;
  [[nodiscard]] virtual int GenerateKey(String& d, String& x, String& y) const = 0;

  // r, then s, each as long as the base point's order. Only the digest's leftmost bits count.
  [[nodiscard]] virtual int Sign(ByteView digest, ByteView d, ByteString& signature) const = 0;
  virtual bool Verify(ByteView digest, ByteView r, ByteView s, ByteView x, ByteView y) const = 0;

  // The x of the point that both sides reach. kEcNoPublicKey for a peer's point that is not on the curve.
  [[nodiscard]] virtual int SharedSecret(ByteView d, ByteView x, ByteView y, ByteString& secret) const = 0;
};

}  // namespace tarn::pubkey
