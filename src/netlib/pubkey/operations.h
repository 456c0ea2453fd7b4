// Signing, verifying and encrypting with the key that a CryptoAlgorithm holds, or with a key of any kind.
//
//   CryptoAlgorithm rsa;
//   if (int error = rsa.SelectRsa(key)) return error;
//   if (int error = RsaSign(rsa, digest, "SHA256", {}, signature)) return error;
//
// With UseFIPSCompliantAPI some sizes and hashes are refused: kRefusedInFips, and the holder's last error
// says why. All other codes are those of the object behind the holder, which must be of the operation's kind.
#pragma once

#include "netlib/crypto/algorithm.h"
#include "netlib/pubkey/records/algorithm_identifier.h"
#include "netlib/pubkey/records/key_container.h"

namespace tarn::pubkey {

[[nodiscard]] int RsaSign(crypto::CryptoAlgorithm& rsa, ByteView digest, const char* hash_name,
                          const RsaSignaturePadding& padding, ByteString& signature);
[[nodiscard]] int RsaVerify(crypto::CryptoAlgorithm& rsa, ByteView digest, ByteView signature,
                            const char* hash_name, const RsaSignaturePadding& padding, bool* valid);
// With either padding. For PKCS #1 v1.5, see RsaAlgorithm::Decrypt: a peer must not learn whether its padding was right.
[[nodiscard]] int RsaEncryptOaep(crypto::CryptoAlgorithm& rsa, ByteView data,
                                 const RsaEncryptionPadding& padding, ByteString& out);
[[nodiscard]] int RsaDecryptOaep(crypto::CryptoAlgorithm& rsa, ByteView data,
                                 const RsaEncryptionPadding& padding, ByteString& out);

// r and s back to back, or the DER form of certificates and TLS. Verifying takes both.
enum class SignatureForm { kRaw = 0, kDer = 1 };

[[nodiscard]] int DsaSign(crypto::CryptoAlgorithm& dsa, ByteView digest, SignatureForm form,
                          ByteString& signature);
[[nodiscard]] int DsaVerify(crypto::CryptoAlgorithm& dsa, ByteView digest, ByteView signature, bool* valid);
int DsaKeyBits(crypto::CryptoAlgorithm& dsa);

[[nodiscard]] int EcdsaSign(crypto::CryptoAlgorithm& ecc, ByteView digest, SignatureForm form,
                            ByteString& signature);
[[nodiscard]] int EcdsaVerify(crypto::CryptoAlgorithm& ecc, ByteView digest, ByteView signature, bool* valid);

// Ed25519 and Ed448, which only the library's own code has: kEcUnsupported on the platform.
[[nodiscard]] int EdDsaSign(crypto::CryptoAlgorithm& ecc, ByteView message, bool prehashed, ByteView context,
                            ByteString& signature);
[[nodiscard]] int EdDsaVerify(crypto::CryptoAlgorithm& ecc, ByteView message, ByteView signature,
                              bool prehashed, ByteView context, bool* valid);

// Hashes the data and signs as certificates do, EdDSA the data itself. kNoSigningKey without a key.
[[nodiscard]] int SignDataWithKey(ByteView data, const char* hash_name, const KeyContainer& key,
                                  ByteString& signature);
// 0, Error::kRefused for a signature that doesn't fit, or why it couldn't be checked.
[[nodiscard]] int VerifyDataSignature(const KeyContainer& key, ByteView signature, ByteView data,
                                      const AlgorithmIdentifier& algorithm);

}  // namespace tarn::pubkey
