/*
 * Writes and reads the platform's elliptic curve key blobs: an 8 byte header, then x, y and for
 * private keys d, each as long as the curve's field. Writing pads the numbers to that length, and
 * reading finds the curve by it.
 */
#include "netlib/pubkey/cng/ecc_key_blob.h"

#include <utility>

#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

constexpr size_t kHeaderLength = 8, kMagicLength = 4;
constexpr int kCurveIds[] = {EcCurveId::kSecp256r1, EcCurveId::kSecp384r1, EcCurveId::kSecp521r1};

// Appends a number with zeros before it; a missing one is all zeros.
int AppendPadded(const String& number, int length, String& blob) {
  // The padding is done on a copy, so the key's own number keeps its length.
  String padded;
  if (int error = padded.Assign(number.View())) return error;
  if (int error = BytesPadLeftZeros(padded, 1)) return error;
  if (int error = BigNumber::FitToLength(length, padded)) return error;
  return blob.Append(padded.View());
}

}  // namespace

int EcKeyToCngBlob(const EcKeyData& key, bool with_private_key, bool for_agreement, ByteString& out) {
  if (key.curve_id < EcCurveId::kSecp256r1 || key.curve_id > EcCurveId::kSecp521r1)
    return PubkeyError::kEcUnsupported;
  // The last character counts the curves, each with its public and then its private keys.
  const char digit = static_cast<char>('1' + 2 * key.curve_id + with_private_key);
  const int length = EcCurveFieldSize(key.curve_id);
  // P-256 has id 0 and gets '1' for a public and '2' for a private key; P-521 has id 2 and gets
  // '5' and '6'. The length is a 32 bit little-endian number: the field sizes fit its first byte,
  // and the initializer leaves the other three zero.
  const char header[kHeaderLength] = {'E', 'C', for_agreement ? 'K' : 'S', digit, static_cast<char>(length)};
  String blob;
  if (int error = blob.AppendBytes(header, sizeof header)) return error;
  if (int error = AppendPadded(key.x, length, blob)) return error;
  if (int error = AppendPadded(key.y, length, blob)) return error;
  if (with_private_key)
    if (int error = AppendPadded(key.d, length, blob)) return error;
  return blob.CopyTo(out);
}

int EcKeyFromCngBlob(ByteView blob, EcKeyData& key) {
  if (blob.size() < kHeaderLength) return PubkeyError::kEcKeyBlob;
  // Public keys end the magic with an odd character, private ones with an even one: '1' is 49, '2'
  // is 50.
  const bool is_private = blob[kMagicLength - 1] % 2 == 0;
  // For P-256 a public blob of 72 bytes gives (72 - 8) / 2 = 32, a private one of 104 gives (104 -
  // 8) / 3 = 32.
  const size_t numbers = is_private ? 3 : 2, length = (blob.size() - kHeaderLength) / numbers;
  for (int curve_id : kCurveIds) {
    if (static_cast<size_t>(EcCurveFieldSize(curve_id)) != length) continue;
    EcKeyData read;
    read.curve_id = curve_id;
    String* const parts[] = {&read.x, &read.y, &read.d};
    for (size_t i = 0; i < numbers; ++i)
      if (int error = parts[i]->Assign(static_cast<int>(length), blob.data() + kHeaderLength + i * length))
        return error;
    // key is replaced only once all its numbers were read.
    key = std::move(read);
    return 0;
  }
  return PubkeyError::kEcKeyBlob;
}

}  // namespace tarn::pubkey
