/*
 * Turns a KeyContainer into a private key blob and back, in the RSA or the elliptic curve format.
 * Writing goes by the container's kind, reading by the first letters of the blob. RSA keys pass
 * through a temporary key both ways, which gets its parts sized and, on reading, its missing
 * numbers computed.
 */
#include "netlib/pubkey/cng/container_blob.h"

#include <utility>

#include "netlib/pubkey/cng/ecc_key_blob.h"
#include "netlib/pubkey/cng/rsa_key_blob.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/keys.h"

namespace tarn::pubkey {

namespace {

int RsaToBlob(const RsaKeyData& key, ByteString& blob) {
  if (key.p.IsEmpty() || key.q.IsEmpty()) return PubkeyError::kNoPrivatePart;
  // A copy, since neither the resizing nor the cleared d may reach the caller's key.
  RsaKeyData sized = key;
  if (int error = sized.AllocateParts()) return error;
  sized.d.Clear();  // the platform computes it from the primes
  const CngKeyBlob made = RsaKeyToCngBlob(sized);
  return blob.Assign(static_cast<int>(made.bytes.size()), made.bytes.data());
}

int RsaFromBlob(ByteView blob, RsaKeyData& out) {
  RsaKeyData key;
  if (int error = RsaKeyFromCngBlob(blob, key)) return error;
  if (int error = key.AllocateParts()) return error;
  if (int error = RsaKeyComplete(key, crypto::CryptoPath::kPlatform)) return error;
  // out changes only here, so a blob that fails at an earlier step leaves the container's key as
  // it was.
  out = std::move(key);
  return 0;
}

bool StartsWith(ByteView blob, std::string_view magic) {
  return blob.size() > magic.size() &&
         std::string_view(reinterpret_cast<const char*>(blob.data()), magic.size()) == magic;
}

}  // namespace

int KeyToCngPrivateBlob(const KeyContainer& key, ByteString& blob) {
  if (!key.HasPrivateKey()) return PubkeyError::kNoPrivatePart;
  if (key.kind == KeyContainer::kRsa) return RsaToBlob(key.rsa, blob);
  if (key.kind == KeyContainer::kEllipticCurve) return EcKeyToCngBlob(key.ec, true, false, blob);
  return PubkeyError::kKeyKindRefused;
}

// kind is set only after the numbers were read. Unknown first letters also give 0, so success
// alone doesn't prove that the key was filled.
int KeyFromCngBlob(ByteView blob, KeyContainer& key) {
  if (StartsWith(blob, "RSA")) {
    if (int error = RsaFromBlob(blob, key.rsa)) return error;
    key.kind = KeyContainer::kRsa;
  } else if (StartsWith(blob, "EC")) {
    if (int error = EcKeyFromCngBlob(blob, key.ec)) return error;
    key.kind = KeyContainer::kEllipticCurve;
  }
  return 0;
}

}  // namespace tarn::pubkey
