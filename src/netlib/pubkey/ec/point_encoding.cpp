/*
 * Converts a point on a prime curve between its two coordinates and one string of octets: a form
 * byte, then x, then y unless the form is compressed. Coordinates are big-endian, and the field's
 * size fixes their length in the octets.
 */
#include "netlib/pubkey/ec/point_encoding.h"

#include <algorithm>

#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/prime_curve.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

// The first byte; the two that tell the parity of y are followed by that for an odd one.
constexpr uint8_t kInfinity = 0, kCompressed = 2, kUncompressed = 4, kHybrid = 6;

int AssignBytes(ByteView bytes, ByteString& out) {
  return out.Assign(static_cast<int>(bytes.size()), bytes.data());
}

}  // namespace

bool EcDecodePoint(ByteView encoded, int curve_id, String& x, String& y) {
  const EcPrimeCurve* curve = EcPrimeCurve::Of(curve_id);
  if (curve == nullptr || encoded.empty()) return false;
  const uint8_t form = encoded[0] & ~1;
  const bool odd = (encoded[0] & 1) != 0;
  const ByteView numbers = encoded.subspan(1);
  const size_t length = static_cast<size_t>(EcCurveFieldSize(curve_id));
  if (encoded[0] == kInfinity) {
    x.Clear();
    y.Clear();
    return true;
  }
  if (form == kCompressed)
    return numbers.size() == length && curve->DecompressY(odd, numbers, y) && AssignBytes(numbers, x) == 0;
  // Uncompressed is compared as a whole byte, since form has lost its lowest bit: 5 would
  // otherwise pass as 4, while 6 and 7 are both hybrid.
  if (encoded[0] != kUncompressed && form != kHybrid) return false;
  return numbers.size() == 2 * length && AssignBytes(numbers.first(length), x) == 0 &&
         AssignBytes(numbers.last(length), y) == 0;
}

// x and y must not lie in out, which is cleared before they are read. They may be shorter than the
// field, but not longer or empty.
int EcPointEncode(ByteView x, ByteView y, int curve_id, EcPointForm form, ByteString& out) {
  const size_t length = static_cast<size_t>(EcCurveFieldSize(curve_id));
  if (EcPrimeCurve::Of(curve_id) == nullptr || x.empty() || y.empty() || x.size() > length ||
      y.size() > length)
    return PubkeyError::kEcInvalidKey;
  const bool both = form != EcPointForm::kCompressed;
  out.Clear();
  if (int error = out.SetLength(static_cast<int>(1 + (both ? 2 : 1) * length))) return error;
  const uint8_t odd = y.back() & 1;
  uint8_t* bytes = out.Bytes();
  bytes[0] = form == EcPointForm::kUncompressed ? kUncompressed : (both ? kHybrid : kCompressed) + odd;
  // Aligned to the right: on a 32-byte field an x of 31 bytes starts at bytes + 2, behind one byte
  // of padding.
  std::copy(x.begin(), x.end(), bytes + 1 + length - x.size());
  if (both) std::copy(y.begin(), y.end(), bytes + 1 + 2 * length - y.size());
  return 0;
}

}  // namespace tarn::pubkey
