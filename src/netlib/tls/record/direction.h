// The protection of the records that go in one direction.
//
//   TlsDirectionState write;
//   if (int error = write.SetKeys(*suite, version, keys, TlsDirectionState::kProtect)) return error;
//   if (int error = write.Protect(TlsContentType::kApplicationData, data, wire)) return error;    // appends a record
//
// One thread at a time.
#pragma once

#include <memory>

#include "netlib/tls/base/cipher_suites.h"
#include "netlib/tls/base/protocol.h"
#include "netlib/tls/base/secret.h"
#include "netlib/tls/record/record_mac.h"

namespace tarn::tls {

// The limits of a record, and how it begins: type, version, length.
struct TlsRecordForm {
  static constexpr size_t kHeader = 5;
  static constexpr size_t kMaxContent = 16384;
  static constexpr size_t kMaxProtected = kMaxContent + 2048;
  static constexpr size_t kMaxProtectedTls13 = kMaxContent + 256;
};
// Appends a record without protection.
[[nodiscard]] int TlsWritePlainRecord(int type, int version, ByteView content, ByteString& wire);

// What protects one direction. A suite uses either a MAC key and mostly an IV, or a fixed IV.
struct TlsRecordKeys {
  TlsSecret key;
  TlsSecret mac_key;
  TlsSecret iv;        // CBC's first one; that of TLS 1.1 and later stands in each record
  TlsSecret fixed_iv;  // the part of an AEAD's nonce that no record shows: 4 bytes, with TLS 1.3 all 12
};

// A suite with the keyed algorithms for one direction.
struct TlsCipherSpec {
  const TlsCipherSuite* suite = nullptr;
  crypto::CryptoAlgorithm cipher;
  RecordMac mac;
  TlsSecret fixed_iv;
};

// A record without its protection, or why it has to be refused: an alert with the code and the text to report.
struct TlsOpenedRecord {
  int type = TlsContentType::kInvalid;
  ByteView content = {};

  int alert = TlsAlert::kNone;
  int code = 0;
  const char* text = "";
};

class TlsDirectionState {
 public:
  enum Use { kProtect, kOpen };
  // For the next record, which is the first one of its sequence.
  [[nodiscard]] int SetKeys(const TlsCipherSuite& suite, int version, const TlsRecordKeys& keys, Use use);

  uint64_t CountRecords() const { return sequence_; }  // since SetKeys
  bool IsActive() const { return spec_ != nullptr; }   // the functions below need keys

  // Appends a whole record with at most kMaxContent bytes of content.
  [[nodiscard]] int Protect(int type, ByteView content, ByteString& wire);

  // Takes a whole record with its header. The content lies in `room`, whose own goes. Whatever is wrong with a padding or a
  // MAC, the answer takes as long.
  TlsOpenedRecord Open(ByteView record, ByteString& room);

 private:
  size_t ExplicitIvLength() const;
  int ProtectAead(int type, ByteView content, ByteString& wire);
  int ProtectWithMac(int type, ByteView content, ByteString& wire);
  TlsOpenedRecord OpenAead(ByteView record, ByteString& room);
  TlsOpenedRecord OpenWithMac(ByteView record, ByteString& room);

  int version_ = 0;
  uint64_t sequence_ = 0;
  std::unique_ptr<TlsCipherSpec> spec_;
};

}  // namespace tarn::tls
