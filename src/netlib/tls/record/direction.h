// The protection of the records that go in one direction.
//
//   TlsDirectionState write;
//   if (int error = write.SetKeys(suite, version, keys, TlsDirectionState::kProtect)) return error;
//   if (int error = write.Protect(TlsContentType::kApplicationData, data, wire)) return error;    // appends a record
//
// Without keys records are plain. One thread at a time.
#pragma once

#include "netlib/crypto/algorithm.h"
#include "netlib/tls/keys/cipher_suites.h"

namespace tarn::tls {

// Secrets are wiped when they go.
struct TlsSecret : String {
  TlsSecret() { MakeSecure(); }
  using String::operator=;
};

// What protects one direction. A suite uses either a MAC key and mostly an IV, or a fixed IV.
struct TlsRecordKeys {
  TlsSecret key;
  TlsSecret mac_key;
  TlsSecret iv;        // CBC's first one; that of TLS 1.1 and later stands in each record
  TlsSecret fixed_iv;  // the part of an AEAD's nonce that no record shows: 4 bytes, with TLS 1.3 all 12
};

// A suite with its keys.
class TlsCipherSpec {
 public:
  const TlsCipherSuite* Suite() const { return suite_; }

  [[nodiscard]] int SetKeys(const TlsCipherSuite& suite, const TlsRecordKeys& keys, bool decrypt);
  void ClearKeys();

 private:
  friend class TlsDirectionState;

  const TlsCipherSuite* suite_ = nullptr;
  std::unique_ptr<crypto::CryptoAlgorithm> cipher_, mac_;
  TlsSecret mac_key_, fixed_iv_;
};

// What a record was, once its protection is gone.
struct TlsOpenedRecord {
  int type = 0;  // TlsContentType; 0 for a TLS 1.3 record of zeros only
  ByteView content;
};

class TlsDirectionState {
 public:
  static constexpr size_t kHeaderLength = 5;
  static constexpr size_t kMaxContent = 16384;

  enum Use { kProtect, kOpen };
  // From the next record on, which is the first of its sequence.
  [[nodiscard]] int SetKeys(const TlsCipherSuite& suite, int version, const TlsRecordKeys& keys, Use use);
  void Clear();

  bool IsActive() const { return is_active_; }
  const TlsCipherSuite* Suite() const { return spec_.Suite(); }
  uint64_t Sequence() const { return sequence_; }  // of the next record

  // Appends a record to `wire`, with its header. The version counts for a plain one; at most kMaxContent bytes.
  [[nodiscard]] int Protect(int type, int version, ByteView content, ByteString& wire);

  // Takes a whole record with its header. What comes out lies in `room`, whose contents go. Everything that is wrong with
  // the protection is kBadRecordMac, and takes as long whatever it is; `why` gets its text.
  enum Result { kOpened = 0, kBadRecordMac, kTooLong, kFailed };
  [[nodiscard]] Result Open(ByteView record, ByteString& room, TlsOpenedRecord* opened, const char** why);

 private:
  bool is_active_ = false;
  int version_ = 0;
  uint64_t sequence_ = 0;
  TlsCipherSpec spec_;
};

}  // namespace tarn::tls
