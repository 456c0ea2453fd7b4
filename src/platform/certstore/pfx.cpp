/*
 * Turns PKCS #12 files into memory stores and stores into such files. Both ways pair at most one
 * key with its certificate and carry the rest as plain certificates. Import builds new records
 * from DER, so nothing of libcrypto's parsed result but the key stays in use.
 */
#include <openssl/pkcs12.h>
#include <openssl/provider.h>

#include "platform/certstore/certificate_records.h"
#include "platform/errors.h"

namespace tarn::platform {

namespace {

using Pfx = std::unique_ptr<PKCS12, FreedBy<PKCS12_free>>;

int Refuse(int error) {
  SetLastError(error);
  return 0;
}

}  // namespace

CryptoHandle PFXImportCertStore(const uint8_t* bytes, uint32_t length, const char* password, uint32_t) {
  // Made beforehand so that the file is read with the algorithms of our library context.
  // d2i_PKCS12 fills this structure and returns it, so pfx is its one owner.
  PKCS12* made = PKCS12_init_ex(NID_pkcs7_data, LibcryptoContext(), nullptr);
  const uint8_t* at = bytes;
  const Pfx pfx(d2i_PKCS12(&made, &at, static_cast<long>(length)));
  if (pfx == nullptr) return static_cast<CryptoHandle>(Refuse(CertError::kBadEncoding));
  EVP_PKEY* key = nullptr;
  X509* certificate = nullptr;
  STACK_OF(X509)* others = nullptr;
  if (PKCS12_parse(pfx.get(), password, &key, &certificate, &others) != 1)
    return static_cast<CryptoHandle>(Refuse(CertError::kBadPassword));
  const std::shared_ptr<EVP_PKEY> owned_key(key, EVP_PKEY_free);
  const LibcryptoCertificate own(certificate);
  auto store = std::make_shared<CertificateStore>();
  // PKCS12_parse gives the certificate that matches the key. When there is none, the key is
  // dropped and only the others are kept.
  if (own != nullptr) (void)store->Add(MakeRecord(DerOf(own.get()), key != nullptr ? owned_key : nullptr));
  // Without others the stack is null and counts as -1, so the loop isn't entered; freeing null
  // does nothing.
  for (int i = 0; i < sk_X509_num(others); ++i) (void)store->Add(MakeRecord(DerOf(sk_X509_value(others, i))));
  sk_X509_pop_free(others, X509_free);
  return AddCryptoObject(std::move(store));
}

int PFXExportCertStore(CryptoHandle store_handle, uint8_t* bytes, uint32_t* length, const char* password,
                       uint32_t flags) {
  const auto store = CryptoObjectOf<CertificateStore>(store_handle);
  if (store == nullptr) return Refuse(SystemError::kInvalidHandle);
  CertificateRecordPtr own;
  const std::unique_ptr<STACK_OF(X509), decltype([](STACK_OF(X509) * stack) { sk_X509_free(stack); })> others(
      sk_X509_new_null());
  const std::vector<CertificateRecordPtr> records = store->Records();
  for (const CertificateRecordPtr& record : records) {
    // The first record with a key becomes the main one. Later ones with keys go in as certificates
    // only. The stack borrows its pointers from records, which lives until the end.
    if (own == nullptr && record->key != nullptr)
      own = record;
    else
      sk_X509_push(others.get(), record->x509.get());
  }
  if (own == nullptr && (flags & PfxExport::kReportMissingKeys)) return Refuse(CertError::kNoKey);
  const bool has_key = own != nullptr && (flags & PfxExport::kPrivateKeys);
  // AES on both parts; the weaker old schemes would need a provider that not every machine has.
  const Pfx pfx(PKCS12_create_ex(password, nullptr, has_key ? own->key.get() : nullptr,
                                 own != nullptr ? own->x509.get() : nullptr, others.get(), 0, 0, 0, 0, 0,
                                 LibcryptoContext(), nullptr));
  uint8_t* der = nullptr;
  const int size = pfx != nullptr ? i2d_PKCS12(pfx.get(), &der) : -1;
  if (size <= 0) return Refuse(CertError::kBadEncoding);
  // Copied so that libcrypto's buffer can be freed here, ahead of the returns below.
  const Bytes made(der, der + size);
  OPENSSL_free(der);
  const uint32_t room = *length;
  // A second call makes another file, whose numbers may take more room.
  *length = bytes == nullptr ? static_cast<uint32_t>(size) + 64 : static_cast<uint32_t>(size);
  if (bytes == nullptr) return 1;
  // If asking for the length told 2564 for a file of 2500 bytes, a second one of 2503 still fits,
  // and length then becomes 2503. When the room is too small, length holds the size needed.
  if (room < made.size()) return Refuse(SystemError::kMoreData);
  std::copy(made.begin(), made.end(), bytes);
  return 1;
}

}  // namespace tarn::platform
