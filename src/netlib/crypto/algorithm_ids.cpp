/*
 * Turns algorithm names into numbers, and numbers into facts such as digest size, block size or
 * FIPS standing, by searching three constant tables. Hashes and ciphers are found directly in
 * their own table. An HMAC takes two steps: its row holds the id of a hash, and that hash's row
 * supplies the local index, the platform index and the FIPS flag, so these facts are kept in one
 * place. No lookup changes any state, and the only one that depends on more than its argument is
 * the FIPS answer for Triple DES, which reads a process setting.
 */
#include "netlib/crypto/algorithm_ids.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>

#include "netlib/base/process_settings.h"
#include "netlib/base/text/string.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/cipher/local_cipher.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/hash/digest_state.h"

namespace tarn::crypto {

namespace {

// Has to stay below each real index, because GetHashSize takes the larger of two lookups and then
// tests for 0 or more.
constexpr int kNotThere = -1;

// HashPlatformIndex and HmacPlatformIndex hand these numbers out, so they must agree with what
// CngHasher and CngHmac expect.
struct PlatformHash {
  enum : int { kSha1 = 0, kSha256 = 1, kSha384 = 2, kSha512 = 3 };
};

// With kNotThere in `platform`, only the library's own implementation is left. Unused places in
// `names` are null, which FindName skips.
struct HashRow {
  int id;
  int local;
  int platform;
  bool is_fips;
  const char* names[3];
};

// The Keccak rows share their local index with the SHA-3 hash of the same length, so a local index
// doesn't always lead back to one id. They have no names either: they can be reached by number
// only.
constexpr HashRow kHashes[] = {
    {AlgorithmId::kSha1, LocalHash::kSha1, PlatformHash::kSha1, true, {"SHA1", "SHA-1"}},
    {AlgorithmId::kMd5, LocalHash::kMd5, kNotThere, false, {"MD5"}},
    {AlgorithmId::kSha256, LocalHash::kSha256, PlatformHash::kSha256, true, {"SHA256", "SHA-256"}},
    {AlgorithmId::kSha224, LocalHash::kSha224, kNotThere, true, {"SHA224", "SHA-224"}},
    {AlgorithmId::kSha512, LocalHash::kSha512, PlatformHash::kSha512, true, {"SHA512", "SHA-512"}},
    {AlgorithmId::kSha512_224, LocalHash::kSha512_224, kNotThere, false, {"SHA512/224", "SHA-512/224"}},
    {AlgorithmId::kSha512_256, LocalHash::kSha512_256, kNotThere, false, {"SHA512/256", "SHA-512/256"}},
    {AlgorithmId::kSha384, LocalHash::kSha384, PlatformHash::kSha384, true, {"SHA384", "SHA-384"}},
    {AlgorithmId::kRipemd160, LocalHash::kRipemd160, kNotThere, false, {"RIPEMD160", "RIPEMD-160", "MD160"}},
    {AlgorithmId::kMd4, LocalHash::kMd4, kNotThere, false, {"MD4"}},
    {AlgorithmId::kMd2, LocalHash::kMd2, kNotThere, false, {"MD2"}},
    {AlgorithmId::kMd5Sha1, LocalHash::kMd5Sha1, kNotThere, false, {"MD5SHA1"}},
    {AlgorithmId::kSha3_224, LocalHash::kSha3_224, kNotThere, false, {"SHA3_224", "SHA-3-224", "SHA3-224"}},
    {AlgorithmId::kSha3_256, LocalHash::kSha3_256, kNotThere, false, {"SHA3_256", "SHA-3-256", "SHA3-256"}},
    {AlgorithmId::kSha3_384, LocalHash::kSha3_384, kNotThere, false, {"SHA3_384", "SHA-3-384", "SHA3-384"}},
    {AlgorithmId::kSha3_512, LocalHash::kSha3_512, kNotThere, false, {"SHA3_512", "SHA-3-512", "SHA3-512"}},
    {AlgorithmId::kShake128, LocalHash::kShake128, kNotThere, false, {"SHAKE128"}},
    {AlgorithmId::kShake256, LocalHash::kShake256, kNotThere, false, {"SHAKE256"}},
    {AlgorithmId::kKeccak224, LocalHash::kSha3_224, kNotThere, false, {}},
    {AlgorithmId::kKeccak256, LocalHash::kSha3_256, kNotThere, false, {}},
    {AlgorithmId::kKeccak384, LocalHash::kSha3_384, kNotThere, false, {}},
    {AlgorithmId::kKeccak512, LocalHash::kSha3_512, kNotThere, false, {}},
};

// `hash` must be the id of a row in kHashes, or the HMAC loses its indexes, its size and its FIPS
// flag at once.
struct HmacRow {
  int id;
  int hash;
  const char* part;  // of the names that mean it; the first row that fits decides
  const char* hash_name;
};

// The parts are written without hyphens, so "HMAC-SHA256" fits a row but "HMAC-SHA-256" fits none.
// "RIPEMD" leaves out the length and so fits with or without a hyphen before 160.
constexpr HmacRow kHmacs[] = {
    {AlgorithmId::kHmacSha1, AlgorithmId::kSha1, "SHA1", "SHA1"},
    {AlgorithmId::kHmacSha224, AlgorithmId::kSha224, "SHA224", nullptr},
    {AlgorithmId::kHmacSha256, AlgorithmId::kSha256, "SHA256", "SHA256"},
    {AlgorithmId::kHmacSha384, AlgorithmId::kSha384, "SHA384", "SHA384"},
    {AlgorithmId::kHmacSha512, AlgorithmId::kSha512, "SHA512", "SHA512"},
    {AlgorithmId::kHmacMd5, AlgorithmId::kMd5, "MD5", "MD5"},
    {AlgorithmId::kHmacRipemd160, AlgorithmId::kRipemd160, "RIPEMD", nullptr},
};

// Sizes here are in bits, while BlockCipher counts in bytes. Stream ciphers carry a size too, such
// as 64 for RC4 and 512 for ChaCha20.
struct CipherRow {
  int id;
  int local;
  int block_bits;
  const char* names[2];  // the first one is the cipher's own
};

constexpr CipherRow kCiphers[] = {
    {AlgorithmId::kAes, LocalCipher::kAes, 128, {"aes"}},
    {AlgorithmId::kDes, LocalCipher::kDes, 64, {"des"}},
    {AlgorithmId::kTripleDes, LocalCipher::kTripleDes, 64, {"3des", "tripledes"}},
    {AlgorithmId::kCast5, LocalCipher::kCast5, 64, {"cast5", "cast128"}},
    {AlgorithmId::kBlowfish, LocalCipher::kBlowfish, 64, {"blowfish"}},
    {AlgorithmId::kTwofish, LocalCipher::kTwofish, 128, {"twofish"}},
    {AlgorithmId::kIdea, LocalCipher::kIdea, 64, {"idea"}},
    {AlgorithmId::kRc4, LocalCipher::kRc4, 64, {"rc4", "arcfour"}},
    {AlgorithmId::kRc2, LocalCipher::kRc2, 64, {"rc2"}},
    {AlgorithmId::kTea, LocalCipher::kTea, 64, {"tea"}},
    {AlgorithmId::kXtea, LocalCipher::kXtea, 64, {"xtea", "blocktea"}},
    {AlgorithmId::kXxtea, LocalCipher::kXxtea, 64, {"xxtea", "correctedblocktea"}},
    {AlgorithmId::kRijndael, LocalCipher::kRijndael, 128, {"rijndael"}},
    {AlgorithmId::kChaCha20, LocalCipher::kChaCha20, 512, {"chacha20"}},
    {AlgorithmId::kSalsa20, LocalCipher::kSalsa20, 512, {"salsa20"}},
    {AlgorithmId::kAesGcm, LocalCipher::kAesGcm, 128, {"aes-gcm"}},
    {AlgorithmId::kAesOcb, LocalCipher::kAesOcb, 128, {"aes-ocb"}},
    {AlgorithmId::kChaCha20Poly1305, LocalCipher::kChaCha20Poly1305, 128, {"chacha20-poly1305"}},
};

// Null when no row has the number.
template <typename Row, size_t kCount>
const Row* FindId(const Row (&rows)[kCount], int id) {
  const Row* row = std::ranges::find(rows, id, &Row::id);
  return row != std::end(rows) ? row : nullptr;
}

// Works for hashes and ciphers alike, since both rows have a `names` array. The whole name has to
// match, unlike the search for a part that HMAC names get.
template <typename Row, size_t kCount>
const Row* FindName(const Row (&rows)[kCount], std::string_view name) {
  for (const Row& row : rows)
    for (const char* known : row.names)
      if (known != nullptr && EqualsIgnoreCase(known, name)) return &row;
  return nullptr;
}

std::string_view NameOrEmpty(const char* name) {
  return name != nullptr ? name : "";
}

const CipherRow* FindCipher(const char* name) {
  std::string_view trimmed = NameOrEmpty(name);
  // The cast matters where char is signed: a byte from 0x80 up would be negative there and count
  // as blank. Control characters such as tab and line feed do count.
  const auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  while (!trimmed.empty() && is_blank(trimmed.front())) trimmed.remove_prefix(1);
  while (!trimmed.empty() && is_blank(trimmed.back())) trimmed.remove_suffix(1);
  return FindName(kCiphers, trimmed);
}

// For kHmacSha224 the first search gives kSha224, and the second gives that row, with a local
// index, no platform index and the FIPS flag set. A plain hash id isn't in kHmacs and gives null.
const HashRow* HashOfHmac(int id) {
  const HmacRow* row = FindId(kHmacs, id);
  return row != nullptr ? FindId(kHashes, row->hash) : nullptr;
}

}  // namespace

int HashAlgorithmIdFromName(const char* name) {
  const HashRow* row = FindName(kHashes, NameOrEmpty(name));
  return row != nullptr ? row->id : AlgorithmId::kNone;
}

// Looks for parts of the name instead of comparing all of it, so text around HMAC and the hash
// does no harm.
int HmacAlgorithmIdFromName(const char* name) {
  if (name == nullptr || StrIStrA(name, "HMAC") == nullptr) return AlgorithmId::kNone;
  for (const HmacRow& row : kHmacs) {
    // The test above ensures at least four characters, so `name + 1` stays inside the string. A
    // name that starts with the hash, such as "SHA256HMAC", loses its S here and isn't found.
    const char* found = StrIStrA(name + 1, row.part);
    if (found == nullptr) continue;
    // The byte behind the match is at worst the terminating zero, so it can be read. For
    // "HMACSHA512/256" the SHA512 row fits, the next character is '/', and the result is kNone
    // rather than HMAC-SHA512.
    const bool is_cut = found[std::strlen(row.part)] == '/';  // SHA512/256 is another hash than SHA512
    return is_cut ? int{AlgorithmId::kNone} : row.id;
  }
  return AlgorithmId::kNone;
}

// Failure isn't kNone here as it is for hashes and HMACs, so callers can't use one test for all
// three.
int CipherAlgorithmIdFromName(const char* name) {
  const CipherRow* row = FindCipher(name);
  return row != nullptr ? row->id : CryptoError::kUnknownAlgorithm;
}

// An alias isn't kept: "tripledes" leads to kTripleDes, and that leads back to "3des".
const char* CipherAlgorithmName(int id) {
  const CipherRow* row = FindId(kCiphers, id);
  return row != nullptr ? row->names[0] : "";
}

const char* HmacAlgorithmHashName(int id) {
  const HmacRow* row = FindId(kHmacs, id);
  return row != nullptr ? row->hash_name : nullptr;
}

int GetHashSize(int id) {
  // No id is in both tables, so at least one lookup gives -1 and the larger value is the one that
  // counts. For kHmacSha256 the hash lookup gives -1 and the HMAC lookup the index of SHA-256,
  // whose digest size is the HMAC's size too.
  const int local = std::max(HashLocalIndex(id), HmacLocalIndex(id));
  return local >= 0 ? HashLocalDigestSize(local) : -1;
}

int CipherBlockSizeByName(const char* name) {
  const CipherRow* row = FindCipher(name);
  return row != nullptr ? row->block_bits : -1;
}

int CipherTagLengthByName(const char* name) {
  constexpr int kTagLength = 16;
  // An unknown name gives an error number that equals neither id below, and so ends as 0 without a
  // test of its own.
  const int id = CipherAlgorithmIdFromName(name);
  return id == AlgorithmId::kAesGcm || id == AlgorithmId::kChaCha20Poly1305 ? kTagLength : 0;
}

int HashLocalIndex(int id) {
  const HashRow* row = FindId(kHashes, id);
  return row != nullptr ? row->local : kNotThere;
}

int HmacLocalIndex(int id) {
  const HashRow* row = HashOfHmac(id);
  return row != nullptr ? row->local : kNotThere;
}

int CipherLocalIndex(int id) {
  const CipherRow* row = FindId(kCiphers, id);
  return row != nullptr ? row->local : kNotThere;
}

int HashPlatformIndex(int id) {
  const HashRow* row = FindId(kHashes, id);
  return row != nullptr ? row->platform : kNotThere;
}

int HmacPlatformIndex(int id) {
  const HashRow* row = HashOfHmac(id);
  return row != nullptr ? row->platform : kNotThere;
}

bool IsFipsHash(int id) {
  const HashRow* row = FindId(kHashes, id);
  return row != nullptr && row->is_fips;
}

bool IsFipsHmac(int id) {
  const HashRow* row = HashOfHmac(id);
  return row != nullptr && row->is_fips;
}

// Rijndael has its own id and doesn't pass, even when used with AES's block size. The Triple DES
// setting is read at each call, so the answer can change while the process runs.
bool IsFipsCipher(int id) {
  return id == AlgorithmId::kAes || id == AlgorithmId::kAesGcm ||
         (id == AlgorithmId::kTripleDes && ProcessSettings::allow_3des_in_fips);
}

}  // namespace tarn::crypto
