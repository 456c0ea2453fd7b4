// The certificates behind the handles of crypt32.h, for the files in this folder.
#pragma once

#include <openssl/x509.h>

#include <map>
#include <mutex>
#include <string>

#include "platform/certstore/crypt32.h"
#include "platform/crypto/evp_pairs.h"

namespace tarn::platform {

using Bytes = std::vector<uint8_t>;
using LibcryptoCertificate = std::unique_ptr<X509, FreedBy<X509_free>>;
LibcryptoCertificate CertificateFromDer(ByteSpan der);
Bytes DerOf(X509* certificate);

// Never changed once others can see it, but for its properties.
struct CertificateRecord {
  LibcryptoCertificate x509;
  Bytes der;
  std::shared_ptr<EVP_PKEY> key;  // none when the certificate is alone
  std::string file;               // in a system store

  std::mutex mutex;  // guards provider
  CertKeyProvider provider{};
};
using CertificateRecordPtr = std::shared_ptr<CertificateRecord>;
CertificateRecordPtr MakeRecord(ByteSpan der,
                                std::shared_ptr<EVP_PKEY> key = nullptr);  // null for what is none

class CertificateStore : public CryptoObject {
 public:
  explicit CertificateStore(std::string folder = "") : folder_(std::move(folder)) {}

  std::vector<CertificateRecordPtr> Records() const;
  // Takes the place of a record of the same certificate. An error number when the folder can't be written.
  int Add(CertificateRecordPtr record);
  int Remove(const CertificateRecordPtr& record);

  static std::shared_ptr<CertificateStore> OpenFolder(std::string folder);

 private:
  const std::string folder_;  // empty: in memory
  mutable std::mutex mutex_;  // guards records_
  std::vector<CertificateRecordPtr> records_;
};

struct CertificateContext : CryptoObject {
  CertificateRecordPtr record;
  std::shared_ptr<CertificateStore> store;  // null outside of any
};
CryptoHandle AddContext(CertificateRecordPtr record, std::shared_ptr<CertificateStore> store);

}  // namespace tarn::platform
