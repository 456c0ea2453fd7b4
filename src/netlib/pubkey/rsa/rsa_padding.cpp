/*
 * Builds and checks the blocks that RSA raises to a power: PKCS #1 and PSS for signatures, PKCS #1
 * and OAEP for messages. Nothing here knows the key; callers pass the modulus's length in bytes,
 * or in bits for PSS, and hand over blocks of the length that each function expects. PSS and OAEP
 * share ApplyMask, which undoes itself when applied twice, so encoding and decoding differ mainly
 * in the order of the steps. TakeTlsSecret stands apart: it reports no result and works without
 * branches on the block's content.
 */
#include "netlib/pubkey/rsa/rsa_padding.h"

#include <algorithm>

#include "netlib/crypto/hash/hash_context.h"
#include "netlib/crypto/kdf/key_expansion.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

using crypto::RandomGenerator;

constexpr int kMinPkcs1Overhead = 11;  // 0, the block's type, 8 padding bytes, 0
constexpr uint8_t kPssTrailer = 0xBC;

// Digests, labels and masks all get their default here: a null or empty name means SHA-1.
const char* NameOrSha1(const char* hash_name) {
  return hash_name != nullptr && *hash_name != 0 ? hash_name : "SHA1";
}

// Hashes the parts in order as if they were joined, which spares a buffer for the whole.
int DigestOf(const char* hash_name, std::initializer_list<ByteView> parts, ByteString& digest) {
  crypto::HashContext hash;
  if (int error = hash.InitByName(NameOrSha1(hash_name))) return error;
  for (const ByteView part : parts)
    if (int error = hash.Update(part)) return error;
  if (int error = hash.Final()) return error;
  return digest.Assign(static_cast<int>(hash.GetDigest().size()), hash.GetDigest().data());
}

int DigestLength(const char* hash_name, int* length) {
  crypto::HashContext hash;
  if (int error = hash.InitByName(NameOrSha1(hash_name))) return error;
  *length = hash.DigestSize();
  return 0;
}

// XORs the bytes in place with an MGF1 mask grown from the seed. The same call with the same seed
// takes the mask off again.
int ApplyMask(ByteView seed, const char* hash_name, std::span<uint8_t> bytes) {
  String mask;
  if (int error = crypto::Mgf1Mask(seed, NameOrSha1(hash_name), static_cast<int>(bytes.size()), mask))
    return error;
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= mask.Bytes()[i];
  return 0;
}

// The DigestInfo as some signers write it: SEQUENCE { SEQUENCE { OID, NULL }, OCTET STRING } without the
// NULL.
int WithoutNull(ByteView digest_info, ByteString& shorter) {
  constexpr size_t kNullAndOctetHeader = 4;
  // SHA-256's 19 bytes end in 05 00 04 20: the NULL, then the header of the octet string. The
  // first 15 are kept and the last 2 appended, which leaves 17.
  const size_t head = digest_info.size() - kNullAndOctetHeader;
  if (int error = shorter.Assign(static_cast<int>(head), digest_info.data())) return error;
  // Both sequences enclose the NULL, so both lengths shrink by its 2 bytes: for SHA-256 from 0x31
  // to 0x2F and from 0x0D to 0x0B.
  shorter.Bytes()[1] -= 2;
  shorter.Bytes()[3] -= 2;
  return shorter.AppendBytes(digest_info.data() + head + 2, 2);
}

// The parts of an encoded message: zeros, a 1 and the salt, all masked, then the hash and the
// trailer byte.
struct PssLayout {
  int length;         // of the encoded message
  int masked_length;  // of what stands before the hash
  uint8_t top_mask;   // the bits of the first byte that may be set

  // The message has one bit less than the modulus, which keeps its number below it. 1024 bits and
  // a 32-byte digest give length 128, masked_length 128 - 32 - 1 = 95 and top_mask 0x7F. With 1025
  // bits the length is still 128, and top_mask is 0xFF.
  PssLayout(int modulus_bits, size_t digest_length)
      : length((modulus_bits - 1 + 7) / 8),
        masked_length(length - static_cast<int>(digest_length) - 1),
        top_mask(static_cast<uint8_t>(0xFF >> (8 * length - (modulus_bits - 1)))) {}

  // Before the salt, which may have any length; -1 when there is no room for it.
  int Zeros(int salt_length) const {
    // One byte goes to the 1 between zeros and salt. Of 95 bytes a salt of 32 leaves 62 zeros, one
    // of 94 leaves none, and one of 95 doesn't fit.
    return salt_length < masked_length ? masked_length - salt_length - 1 : -1;
  }
};

int PssHash(const char* hash_name, ByteView digest, ByteView salt, ByteString& hash) {
  constexpr uint8_t kZeros[8] = {};
  if (int error = DigestOf(hash_name, {kZeros, digest, salt}, hash)) return error;
  // PssLayout was computed from the digest's length, so a hash of another length would not fit its
  // place. A 20-byte digest with SHA-256 ends here.
  return hash.Length() == static_cast<int>(digest.size()) ? 0 : int{PubkeyError::kRsaDigestLength};
}

// The label's hash. Without a label, the hashes of 16 bytes take the beginning of SHA-1's.
int LabelHash(const RsaEncryptionPadding& padding, ByteString& hash) {
  constexpr int kMd5Length = 16;
  int length;
  if (int error = DigestLength(padding.hash_name, &length)) return error;
  const bool takes_sha1 = padding.label.empty() && length == kMd5Length;
  if (int error = DigestOf(takes_sha1 ? "SHA1" : padding.hash_name, {padding.label}, hash)) return error;
  // Cuts SHA-1's 20 bytes to 16 in the special case; otherwise the length is already right.
  return hash.SetLength(length);
}

}  // namespace

// Writes 00 01 FF ... FF 00, the prefix and the digest. For 256 bytes and SHA-256 the padding is
// 256 - (19 + 32) - 3 = 202 bytes.
int EncodePkcs1Signature(ByteView digest, ByteView digest_info, int length, ByteString& block) {
  if (digest_info.size() < 2) digest_info = {};  // only the digest's length
  const int padding = length - static_cast<int>(digest_info.size() + digest.size()) - 3;
  // At least 8 padding bytes have to remain.
  if (padding < kMinPkcs1Overhead - 3) return PubkeyError::kRsaModulusTooShort;
  // The length is given because the text starts with a zero, where a plain literal would end.
  if (int error = block.Assign(std::string_view("\0\1", 2))) return error;
  if (int error = block.AppendRepeated(padding, '\xFF')) return error;
  if (int error = block.AppendRepeated(1, 0)) return error;
  if (int error = block.AppendBytes(digest_info.data(), static_cast<int>(digest_info.size()))) return error;
  return block.AppendBytes(digest.data(), static_cast<int>(digest.size()));
}

int CheckPkcs1Signature(ByteView block, ByteView digest, ByteView digest_info, bool check_digest_info,
                        bool* valid) {
  String expected;
  const int length = static_cast<int>(block.size());
  // The block isn't parsed: the expected one is built and compared whole, which fixes the
  // padding's length and leaves no room for extra bytes.
  if (int error = EncodePkcs1Signature(digest, digest_info, length, expected)) return error;
  *valid = std::ranges::equal(block, ByteView(expected));
  if (*valid) return 0;
  if (!check_digest_info) {
    const size_t head = block.size() - digest.size() - digest_info.size() - 1;
    *valid = std::ranges::equal(block.first(head), ByteView(expected).first(head)) &&
             std::ranges::equal(block.last(digest.size()), digest);
  } else if (digest_info.size() >= 2) {
    String shorter;
    if (int error = WithoutNull(digest_info, shorter)) return error;
    // The block keeps its length, so the padding grows by the 2 bytes that the prefix has lost.
    if (int error = EncodePkcs1Signature(digest, shorter, length, expected)) return error;
    *valid = std::ranges::equal(block, ByteView(expected));
  }
  return 0;
}

// A negative salt_length stands for a salt as long as the digest. The salt is random, so signing
// the same digest twice gives different blocks unless the salt is empty.
int EncodePss(ByteView digest, const char* hash_name, int salt_length, int modulus_bits, ByteString& block) {
  const PssLayout layout(modulus_bits, digest.size());
  if (salt_length < 0) salt_length = static_cast<int>(digest.size());
  const int zeros = layout.Zeros(salt_length);
  if (zeros < 0) return PubkeyError::kRsaModulusTooShort;

  String salt, hash;
  if (int error = RandomGenerator::FillString(salt_length, salt)) return error;
  if (int error = PssHash(hash_name, digest, salt, hash)) return error;
  block.Clear();
  if (int error = block.AppendRepeated(zeros, 0)) return error;
  if (int error = block.AppendRepeated(1, 1)) return error;
  if (int error = block.Append(salt.View())) return error;
  // At this point the block holds just the masked part. The hash, which is the mask's seed, is
  // appended afterwards and stays readable for the check.
  if (int error = ApplyMask(hash, hash_name, {block.Bytes(), static_cast<size_t>(layout.masked_length)}))
    return error;
  // The mask may have set bits above the message's length, and with them the number could exceed
  // the modulus.
  block.Bytes()[0] &= layout.top_mask;
  if (int error = block.Append(hash.View())) return error;
  return block.AppendRepeated(1, static_cast<char>(kPssTrailer));
}

// Runs EncodePss backwards: the hash at the end gives the mask, the unmasked part gives the salt,
// and digest and salt have to give the same hash again. A layout without room for the salt counts
// as a mismatch.
int CheckPss(ByteView block, ByteView digest, const char* hash_name, int salt_length, int modulus_bits) {
  constexpr int kMismatch = PubkeyError::kRsaPssMismatch;
  const PssLayout layout(modulus_bits, digest.size());
  if (salt_length < 0) salt_length = static_cast<int>(digest.size());
  const int zeros = layout.Zeros(salt_length);
  if (zeros < 0) return kMismatch;
  // With 1025 bits the block has 129 bytes and the message 128. The extra byte in front has to be
  // zero and is dropped, so that the offsets below count from the message's start.
  if (block.size() > static_cast<size_t>(layout.length)) {
    if (block[0] != 0) return kMismatch;
    block = block.subspan(1);
  }
  // Neither the trailer nor the cleared top bits are masked, so they can be tested first.
  if (block.back() != kPssTrailer || (block[0] & ~layout.top_mask) != 0) return kMismatch;

  const auto masked_length = static_cast<size_t>(layout.masked_length);
  const ByteView hash = block.subspan(masked_length, digest.size());
  String masked, expected;
  if (int error = masked.Assign(layout.masked_length, block.data())) return error;
  if (int error = ApplyMask(hash, hash_name, {masked.Bytes(), masked_length})) return error;
  // The signer cleared these bits after masking, so unmasking leaves the mask's own bits in them.
  // Without this step the test for zeros would fail on good signatures.
  masked.Bytes()[0] &= layout.top_mask;
  const ByteView padding = ByteView(masked).first(static_cast<size_t>(zeros));
  // The 1 has to stand exactly where the expected salt length puts it; a signature with a salt of
  // another length is a mismatch.
  if (std::ranges::count(padding, 0) != zeros || masked.Bytes()[zeros] != 1) return kMismatch;

  const ByteView salt = ByteView(masked).subspan(static_cast<size_t>(zeros) + 1);
  if (int error = PssHash(hash_name, digest, salt, expected)) return error;
  return std::ranges::equal(hash, ByteView(expected)) ? 0 : kMismatch;
}

// Writes 00 02, random padding, 00 and the message. 256 bytes hold at most 245 bytes of message,
// with 8 of padding.
int EncodePkcs1Message(ByteView message, int length, ByteString& block) {
  const int message_length = static_cast<int>(message.size());
  if (message_length > length - kMinPkcs1Overhead) return PubkeyError::kRsaMessageTooLong;
  String padding;
  if (int error = padding.Assign(length - message_length - 3, nullptr)) return error;
  // No padding byte may be zero, since the decoder takes the first zero for the end of the
  // padding.
  if (int error =
          RandomGenerator::Process().GetNonZeroBytes(padding.Data(), static_cast<size_t>(padding.Length())))
    return error;
  if (int error = block.Assign(std::string_view("\0\2", 2))) return error;
  if (int error = block.Append(padding.View())) return error;
  if (int error = block.AppendRepeated(1, 0)) return error;
  return block.AppendBytes(message.data(), message_length);
}

int DecodePkcs1Message(ByteView block, ByteString& message) {
  constexpr auto kMinPadding = 8;
  if (!block.empty() && block[0] > 2) return PubkeyError::kRsaBlockType;
  if (block.size() < 2) return PubkeyError::kRsaShortPadding;
  // The search starts behind the block type at index 0. Padding of 8 bytes fills the indexes 1 to
  // 8, so the separator can't stand before index 9.
  const auto separator = std::find(block.begin() + 1, block.end(), 0);
  // Tested before the missing separator: a block of 8 bytes or fewer without a zero counts as
  // short padding.
  if (separator - block.begin() <= kMinPadding) return PubkeyError::kRsaShortPadding;
  if (separator == block.end()) return PubkeyError::kRsaNoSeparator;
  // A separator in the last place gives an empty message, not an error.
  return message.Assign(static_cast<int>(block.end() - separator) - 1, &*separator + 1);
}

// The seed and the label's hash, each as long as a digest, and two single bytes, the leading 0 and
// the 1 before the message: 42 bytes for SHA-1, 66 for SHA-256.
int OaepOverhead(const RsaEncryptionPadding& padding, int* length) {
  int digest_length;
  if (int error = DigestLength(padding.hash_name, &digest_length)) return error;
  *length = 2 * digest_length + 2;
  return 0;
}

// Replaces `secret` with the end of the block if padding, separator and version are all right, and
// otherwise leaves its values. Every byte is read and written in both cases, so neither a code nor
// a branch tells them apart.
void TakeTlsSecret(ByteView block, int version, TlsSecretBytes secret) {
  if (block.size() < secret.size() + 11) return;  // the modulus is no secret
  // The secret's length is known, so the separator has one possible place. In a block of 256 bytes
  // with a secret of 48 it is index 207, and the padding fills 2 to 206.
  const ByteView sent = block.last(secret.size());
  const ByteView padding = block.first(block.size() - secret.size() - 1).subspan(2);
  // Gains a bit for whatever is wrong.
  uint32_t wrong = static_cast<uint32_t>(block[0] | (block[1] ^ 2) | block[2 + padding.size()] |
                                         (sent[0] ^ (version >> 8)) | (sent[1] ^ (version & 0xFF)));
  // Only for a zero byte does the subtraction wrap round to 0xFFFFFFFF, whose top bit becomes the
  // 1.
  for (uint8_t byte : padding) wrong |= (uint32_t{byte} - 1) >> 31;  // a zero
  // The same wrap: 0 - 1 has its top bit set and gives 1, whereas a small positive number gives 0.
  const auto keep = static_cast<uint8_t>((wrong - 1) >> 31);         // 1 when nothing was wrong
  // 0xFF or 0. With 0xFF the XOR below turns secret[i] into sent[i]; with 0 it changes nothing.
  const volatile auto mask = static_cast<uint8_t>(0 - keep);
  for (size_t i = 0; i < secret.size(); ++i)
    secret[i] = static_cast<uint8_t>(secret[i] ^ (mask & (secret[i] ^ sent[i])));
}

// Writes a zero, the masked seed and the masked data, which is the label's hash, zeros, a 1 and
// the message. For 128 bytes, SHA-1 and a message of 16 the data has 20 + 70 + 1 + 16 = 107 bytes,
// and 1 + 20 + 107 = 128.
int EncodeOaep(ByteView message, const RsaEncryptionPadding& padding, int length, ByteString& block) {
  String label_hash, seed, data;
  int overhead;
  if (int error = OaepOverhead(padding, &overhead)) return error;
  const int message_length = static_cast<int>(message.size());
  if (message_length > length - overhead) return PubkeyError::kRsaMessageTooLong;
  if (int error = LabelHash(padding, label_hash)) return error;
  if (int error = RandomGenerator::FillString(label_hash.Length(), seed)) return error;

  if (int error = data.Append(label_hash.View())) return error;
  // May be no bytes at all: a message of the greatest length, 86 bytes in this example, follows
  // the hash and the 1 directly.
  if (int error = data.AppendRepeated(length - message_length - overhead, 0)) return error;
  if (int error = data.AppendRepeated(1, 1)) return error;
  if (int error = data.AppendBytes(message.data(), message_length)) return error;
  const std::span<uint8_t> data_bytes(data.Bytes(), static_cast<size_t>(data.Length()));
  // The order matters: the clear seed masks the data, then the masked data masks the seed. The
  // decoder can only undo it from the other end.
  if (int error = ApplyMask(seed, padding.mgf1_hash_name, data_bytes)) return error;
  if (int error = ApplyMask(data, padding.mgf1_hash_name, {seed.Bytes(), static_cast<size_t>(seed.Length())}))
    return error;
  if (int error = block.Assign(std::string_view("\0", 1))) return error;
  if (int error = block.Append(seed.View())) return error;
  return block.Append(data.View());
}

// The block must have at least OaepOverhead bytes, because it is cut up before anything in it is
// looked at.
int DecodeOaep(ByteView block, const RsaEncryptionPadding& padding, ByteString& message) {
  String label_hash, seed, data;
  if (int error = LabelHash(padding, label_hash)) return error;
  const auto hash_length = static_cast<size_t>(label_hash.Length());
  const ByteView masked_data = block.subspan(1 + hash_length);
  if (int error = seed.Assign(label_hash.Length(), block.data() + 1)) return error;
  if (int error = data.Assign(static_cast<int>(masked_data.size()), masked_data.data())) return error;
  // The seed comes first, since its mask depends on the data as sent; only the clear seed gives
  // the mask of the data.
  if (int error = ApplyMask(masked_data, padding.mgf1_hash_name, {seed.Bytes(), hash_length})) return error;
  if (int error = ApplyMask(seed, padding.mgf1_hash_name, {data.Bytes(), masked_data.size()})) return error;

  const ByteView rest = ByteView(data).subspan(hash_length);
  // The first byte that isn't zero has to be the 1. Any other value, or nothing but zeros, means
  // that there is no message.
  const auto separator = std::ranges::find_if(rest, [](uint8_t byte) { return byte != 0; });
  const bool has_label = crypto::BytesEqualConstantTime(data.Data(), label_hash.Data(), hash_length);
  const bool has_separator = separator != rest.end() && *separator == 1;
  if ((block[0] != 0) | !has_label | !has_separator) return PubkeyError::kRsaBadBlock;
  // Starts behind the 1; when that is the last byte the message is empty.
  return message.Assign(static_cast<int>(rest.end() - separator) - 1, &*separator + 1);
}

}  // namespace tarn::pubkey
