#include "netlib/pubkey/cng/ecc_key_blob.h"

#include <utility>

#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "platform/crypto/key_blob.h"

namespace tarn::pubkey {

namespace {

constexpr size_t kHeaderLength = 8, kMagicLength = 4;
constexpr int kCurveIds[] = {EcCurveId::kSecp256r1, EcCurveId::kSecp384r1, EcCurveId::kSecp521r1};

int Pad(const String& number, int length, platform::KeyBlobWriter& blob) {
  String padded = number;
  if (padded.IsEmpty()) {
    if (int error = padded.SetLength(length)) return error;
  }
  if (int error = BigNumber::FitToLength(length, padded)) return error;
  blob.Add(ByteView(padded));
  return 0;
}

}  // namespace

int EcKeyToCngBlob(const EcKeyData& key, bool with_private_key, bool for_agreement, ByteString& out) {
  if (key.curve_id < EcCurveId::kSecp256r1 || key.curve_id > EcCurveId::kSecp521r1)
    return PubkeyError::kEcUnsupported;
  // The last character counts the curves, each with its public and then its private keys.
  const char digit = static_cast<char>('1' + 2 * key.curve_id + with_private_key);
  const uint8_t magic[kMagicLength] = {'E', 'C', for_agreement ? uint8_t{'K'} : uint8_t{'S'},
                                       static_cast<uint8_t>(digit)};
  const int length = EcCurveFieldSize(key.curve_id);
  platform::KeyBlobWriter blob;
  blob.Add(magic);
  blob.Add(static_cast<uint32_t>(length));
  if (int error = Pad(key.x, length, blob)) return error;
  if (int error = Pad(key.y, length, blob)) return error;
  if (with_private_key)
    if (int error = Pad(key.d, length, blob)) return error;
  return out.Assign(static_cast<int>(blob.Blob().size()), blob.Blob().data());
}

int EcKeyFromCngBlob(ByteView blob, EcKeyData& key) {
  if (blob.size() < kHeaderLength) return PubkeyError::kEcKeyBlob;
  const bool is_private = blob[kMagicLength - 1] % 2 == 0;
  const size_t numbers = is_private ? 3 : 2, length = (blob.size() - kHeaderLength) / numbers;
  for (int curve_id : kCurveIds) {
    if (static_cast<size_t>(EcCurveFieldSize(curve_id)) != length) continue;
    EcKeyData read;
    read.curve_id = curve_id;
    String* const parts[] = {&read.x, &read.y, &read.d};
    for (size_t i = 0; i < numbers; ++i)
      if (int error = parts[i]->Assign(static_cast<int>(length), blob.data() + kHeaderLength + i * length))
        return error;
    key = std::move(read);
    return 0;
  }
  return PubkeyError::kEcKeyBlob;
}

}  // namespace tarn::pubkey
