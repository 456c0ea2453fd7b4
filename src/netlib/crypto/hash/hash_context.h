// One running message under any of the library's own digests.
//
//   HashContext hash;                                    // SHA-1 until another is chosen
//   if (int error = hash.InitByName("SHA-256")) return error;
//   if (int error = hash.Update(data)) return error;
//   if (int error = hash.Final()) return error;
//   Use(hash.GetDigest());                               // until the next Final; Reset begins another message
#pragma once

#include "netlib/base/text/string.h"
#include "netlib/crypto/hash/digest_state.h"

namespace tarn::crypto {

class HashContext {
 public:
  HashContext() { Init(LocalHash::kSha1); }
  HashContext(const HashContext& other) { *this = other; }  // goes on by itself in the middle of the message
  HashContext& operator=(const HashContext& other);

  // With a number outside LocalHash nothing is chosen, and Update and Final return kUnknownAlgorithm.
  void Init(int index);
  // "sha256" and "SHA-256"; kUnknownAlgorithm, and what was chosen stays.
  [[nodiscard]] int InitByName(const char* name);

  [[nodiscard]] int Update(ByteView data);
  [[nodiscard]] int Final();
  void Reset();

  ByteView GetDigest() const { return digest_; }
  int DigestSize() const { return HashLocalDigestSize(index_); }  // of the chosen algorithm
  int Index() const { return index_; }

  // For SHA-3: the padding of the Keccak submission, until the next Init.
  void SetKeccakPadding(bool is_on);

 private:
  int index_;
  std::unique_ptr<DigestState> state_;
  bool is_finished_ = false;  // a second Final leaves the digest as it is
  BasicString<64> digest_;
};

}  // namespace tarn::crypto
