// HMAC (RFC 2104) over any of the library's own digests, one message after the other under one key.
//
//   HmacContext hmac;
//   if (int error = hmac.Init(LocalHash::kSha256, key)) return error;
//   if (int error = hmac.Update(data)) return error;
//   if (int error = hmac.Final()) return error;
//   Use(hmac.GetMac());                                  // until the next Final
#pragma once

#include "netlib/base/text/string.h"
#include "netlib/crypto/hash/digest_state.h"

namespace tarn::crypto {

class HmacContext {
 public:
  [[nodiscard]] int Init(int hash_index, ByteView key);  // kUnknownAlgorithm

  [[nodiscard]] int Update(ByteView data);
  [[nodiscard]] int Final();  // and begins the next message
  void Reset();

  ByteView GetMac() const { return mac_; }
  int MacSize() const { return mac_size_; }

  // Ends the message with the data and, when asked to, its length in bits as eight bytes; the MAC is appended.
  [[nodiscard]] int FinalWithBitLength(ByteView data, bool append_length, ByteString& out);

 private:
  int mac_size_ = 0;
  std::unique_ptr<DigestState> state_;
  BasicString<64> mac_;
};

}  // namespace tarn::crypto
