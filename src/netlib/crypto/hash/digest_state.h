// The digests of the library's own by number: a running digest, an HMAC or a PBKDF2 over any of them.
//
//   const DigestRow* row = FindDigest(LocalHash::kSha256);
//   std::unique_ptr<DigestState> state = row->make();
//   state->Update(data);
//   state->Finish(out);                                  // row->digest_size bytes; the next message may follow
#pragma once

#include <memory>
#include <span>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

// The numbers that SoftHasher and SoftHmac know their algorithms by.
struct LocalHash {
  enum : int {
    kSha1 = 0,
    kMd5 = 1,
    kSha256 = 2,
    kSha224 = 3,
    kSha512 = 4,
    kSha512_224 = 5,
    kSha512_256 = 6,
    kSha384 = 7,
    kRipemd160 = 8,
    kMd4 = 9,
    kMd2 = 10,
    kMd5Sha1 = 11,  // one digest behind the other, as TLS up to 1.1 signs them
    kSha3_224 = 12,
    kSha3_256 = 13,
    kSha3_384 = 14,
    kSha3_512 = 15,
    kShake128 = 16,
    kShake256 = 17,
  };
};

class DigestState {
 public:
  virtual ~DigestState() = default;
  virtual void Update(ByteView data) = 0;
  virtual void Finish(uint8_t* digest) = 0;
  virtual void Reset() = 0;
  virtual std::unique_ptr<DigestState> Clone() const = 0;
  // Ends the messages of SHA-3 as the Keccak submission did.
  virtual void SetKeccakPadding(bool is_on) = 0;
};

struct DigestRow {
  size_t digest_size;
  std::unique_ptr<DigestState> (*make)();
  std::unique_ptr<DigestState> (*make_hmac)(ByteView key);
  // At least one iteration.
  void (*pbkdf2)(ByteView password, ByteView salt, uint32_t iterations, std::span<uint8_t> out);
};

// Null for a number that no digest has.
const DigestRow* FindDigest(int index);

// In bytes; 0 for a number that no digest has.
int HashLocalDigestSize(int index);

}  // namespace tarn::crypto
