// How RSA wraps digests and messages into blocks as long as the modulus (RFC 8017). The result codes stand in
// PubkeyError; hashes that are unknown have CryptoError's.
#pragma once

#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

// EMSA-PKCS1-v1_5. `digest_info` is what stands before the digest, see HashDigestInfoPrefix.
[[nodiscard]] int EncodePkcs1Signature(ByteView digest, ByteView digest_info, int length, ByteString& block);
// Also takes a digest_info without the NULL that belongs into it. Unless it is to be checked, anything may
// stand there.
[[nodiscard]] int CheckPkcs1Signature(ByteView block, ByteView digest, ByteView digest_info,
                                      bool check_digest_info, bool* valid);

// EMSA-PSS for a modulus of that many bits; the block has a byte less than it when its top byte has one bit.
[[nodiscard]] int EncodePss(ByteView digest, const char* hash_name, int salt_length, int modulus_bits,
                            ByteString& block);
// kRsaPssMismatch. The block is as long as the modulus.
[[nodiscard]] int CheckPss(ByteView block, ByteView digest, const char* hash_name, int salt_length,
                           int modulus_bits);

// RSAES-PKCS1-v1_5. Decoding takes the block without its leading zero, and signature blocks too.
[[nodiscard]] int EncodePkcs1Message(ByteView message, int length, ByteString& block);
[[nodiscard]] int DecodePkcs1Message(ByteView block, ByteString& message);

// See RsaAlgorithm::DecryptTlsSecret. The block is as long as the modulus.
void TakeTlsSecret(ByteView block, int version, TlsSecretBytes secret);

// RSAES-OAEP. Whatever is wrong with a block, the code is kRsaBadBlock.
[[nodiscard]] int EncodeOaep(ByteView message, const RsaEncryptionPadding& padding, int length,
                             ByteString& block);
[[nodiscard]] int DecodeOaep(ByteView block, const RsaEncryptionPadding& padding, ByteString& message);
// The shortest modulus, in bytes, that holds an empty message.
[[nodiscard]] int OaepOverhead(const RsaEncryptionPadding& padding, int* length);

}  // namespace tarn::pubkey
