/*
 * Turns an ECDSA signature in DER into r and s, first as views into the caller's bytes, then as
 * one raw string of two equally long halves. Each successful step moves the front of the view
 * forward, so the SEQUENCE header, r and s have to be taken in that order.
 */
#include "netlib/pubkey/ec/ecdsa_signature.h"

#include "netlib/pubkey/dsa/signature_form.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

constexpr uint8_t kSequence = 0x30;

// Takes the SEQUENCE's tag and length off the front; false when it reaches beyond the data.
bool TakeSequenceHeader(ByteView& data) {
  // Six bytes are the least: two for this header and two for the tag and length of each INTEGER.
  if (data.size() < 6 || data[0] != kSequence) return false;
  size_t length = data[1];
  data = data.subspan(2);
  if (length >= 0x80) {
    const size_t length_bytes = length - 0x80;
    // 0x81 0x46 means one length byte and a length of 70; 0x80, the indefinite form, has no length
    // bytes and is refused.
    if (length_bytes < 1 || length_bytes > 4 || length_bytes > data.size()) return false;
    length = 0;
    for (uint8_t byte : data.first(length_bytes)) length = length << 8 | byte;
    data = data.subspan(length_bytes);
  }
  return length <= data.size();
}

}  // namespace

bool DerDecodeEcdsaSignature(ByteView signature, ByteView* r, ByteView* s) {
  return TakeSequenceHeader(signature) && TakeDerInteger(signature, r) && TakeDerInteger(signature, s);
}

int EcdsaDerToRawSignature(ByteView signature, int curve_id, ByteString& out) {
  out.Clear();
  ByteView parts[2];
  // What passes as raw already isn't converted: out stays empty with a result of 0, as for bad
  // DER.
  if (IsRawSignature(signature, EcCurveOrderSize(curve_id)) ||
      !DerDecodeEcdsaSignature(signature, &parts[0], &parts[1]))
    return 0;
  String raw;
  for (ByteView part : parts) {
    String number;
    if (int error = number.Assign(static_cast<int>(part.size()), part.data())) return error;
    if (int error = BytesPadLeftZeros(number, 1)) return error;  // an empty INTEGER is a zero
    if (int error = BigNumber::FitToLength(EcCurveFieldSize(curve_id), number)) return error;
    if (int error = raw.Append(number.View())) return error;
  }
  return raw.CopyTo(out);
}

}  // namespace tarn::pubkey
