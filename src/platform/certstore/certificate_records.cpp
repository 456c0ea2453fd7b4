#include "platform/certstore/certificate_records.h"

#include <fcntl.h>
#include <openssl/pem.h>
#include <openssl/sha.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

using Bio = std::unique_ptr<BIO, FreedBy<BIO_free>>;

std::string HexOf(ByteSpan bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (uint8_t byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 15]};
  return text;
}

// Lines before the certificate say where its key lies, when that is not here.
constexpr std::string_view kContainerLine = "Key container: ", kProviderLine = "Key store: ";

CertKeyProvider ReadKeyProvider(const std::string& path) {
  CertKeyProvider provider{};
  std::ifstream file(path);
  for (std::string line; std::getline(file, line) && !line.starts_with("-----");) {
    if (line.starts_with(kContainerLine))
      line.copy(provider.container, sizeof provider.container - 1, kContainerLine.size());
    if (line.starts_with(kProviderLine))
      line.copy(provider.provider, sizeof provider.provider - 1, kProviderLine.size());
  }
  return provider;
}

// Null for a file that holds no certificate.
CertificateRecordPtr ReadFile(const std::string& path) {
  const Bio bio(BIO_new_file(path.c_str(), "r"));
  if (bio == nullptr) return nullptr;
  const LibcryptoCertificate certificate(PEM_read_bio_X509(bio.get(), nullptr, nullptr, nullptr));
  if (certificate == nullptr) return nullptr;
  char no_password[] = "";       // else libcrypto asks on the terminal
  (void)BIO_seek(bio.get(), 0);  // the key may stand first
  std::shared_ptr<EVP_PKEY> key(
      PEM_read_bio_PrivateKey_ex(bio.get(), nullptr, nullptr, no_password, LibcryptoContext(), nullptr),
      EVP_PKEY_free);
  CertificateRecordPtr record = MakeRecord(DerOf(certificate.get()), key.get() != nullptr ? key : nullptr);
  if (record == nullptr) return nullptr;
  record->file = path;
  record->provider = ReadKeyProvider(path);
  return record;
}

// Whole or not at all, and for nobody else's eyes.
int WriteFile(const CertificateRecord& record, const std::string& path) {
  const Bio bio(BIO_new(BIO_s_mem()));
  char* text = nullptr;
  if (record.provider.container[0] != 0)
    BIO_printf(bio.get(), "%s%s\n%s%s\n", kContainerLine.data(), record.provider.container,
               kProviderLine.data(), record.provider.provider);
  if (PEM_write_bio_X509(bio.get(), record.x509.get()) != 1 ||
      (record.key != nullptr && PEM_write_bio_PKCS8PrivateKey(bio.get(), record.key.get(), nullptr, nullptr,
                                                              0, nullptr, nullptr) != 1))
    return SystemError::kBadFormat;
  const auto length = static_cast<size_t>(BIO_get_mem_data(bio.get(), &text));
  const std::string temporary = path + ".new";
  const int file = open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, S_IRUSR | S_IWUSR);
  if (file < 0) return ErrorFromErrno(errno);
  const bool is_written = write(file, text, length) == static_cast<ssize_t>(length) && fsync(file) == 0;
  const int error = is_written ? 0 : ErrorFromErrno(errno);
  close(file);
  if (error == 0 && rename(temporary.c_str(), path.c_str()) == 0) return 0;
  const int failure = error != 0 ? error : ErrorFromErrno(errno);
  unlink(temporary.c_str());
  return failure;
}

}  // namespace

LibcryptoCertificate CertificateFromDer(ByteSpan der) {
  X509* certificate = X509_new_ex(LibcryptoContext(), nullptr);
  const uint8_t* at = der.data();
  if (d2i_X509(&certificate, &at, static_cast<long>(der.size())) == nullptr) return nullptr;  // frees it
  return LibcryptoCertificate(certificate);
}

Bytes DerOf(X509* certificate) {
  uint8_t* der = nullptr;
  const int length = i2d_X509(certificate, &der);
  Bytes bytes(der, der + std::max(length, 0));
  OPENSSL_free(der);
  return bytes;
}

CertificateRecordPtr MakeRecord(ByteSpan der, std::shared_ptr<EVP_PKEY> key) {
  auto record = std::make_shared<CertificateRecord>();
  record->x509 = CertificateFromDer(der);
  if (record->x509 == nullptr) return nullptr;
  record->der.assign(der.begin(), der.end());
  record->key = std::move(key);
  return record;
}

std::shared_ptr<CertificateStore> CertificateStore::OpenFolder(std::string folder) {
  auto store = std::make_shared<CertificateStore>(folder);
  std::vector<std::string> files;
  std::error_code failure;
  for (const auto& entry : std::filesystem::directory_iterator(folder, failure))
    if (entry.path().extension() == ".pem") files.push_back(entry.path());
  std::ranges::sort(files);
  for (const std::string& file : files)
    if (CertificateRecordPtr record = ReadFile(file)) store->records_.push_back(std::move(record));
  return store;
}

std::vector<CertificateRecordPtr> CertificateStore::Records() const {
  std::lock_guard lock(mutex_);
  return records_;
}

int CertificateStore::Add(CertificateRecordPtr record) {
  if (!folder_.empty()) {
    uint8_t digest[SHA_DIGEST_LENGTH];
    SHA1(record->der.data(), record->der.size(), digest);
    std::error_code failure;
    std::filesystem::create_directories(folder_, failure);
    chmod(folder_.c_str(), S_IRWXU);
    record->file = folder_ + "/" + HexOf(digest) + ".pem";
    if (int error = WriteFile(*record, record->file)) return error;
  }
  std::lock_guard lock(mutex_);
  const auto same = std::ranges::find(records_, record->der, &CertificateRecord::der);
  if (same != records_.end())
    *same = std::move(record);
  else
    records_.push_back(std::move(record));
  return 0;
}

int CertificateStore::Remove(const CertificateRecordPtr& record) {
  if (!folder_.empty() && !record->file.empty() && unlink(record->file.c_str()) != 0)
    return ErrorFromErrno(errno);
  std::lock_guard lock(mutex_);
  return std::erase(records_, record) > 0 ? 0 : int{CertError::kNotFound};
}

CryptoHandle AddContext(CertificateRecordPtr record, std::shared_ptr<CertificateStore> store) {
  auto context = std::make_shared<CertificateContext>();
  context->record = std::move(record);
  context->store = std::move(store);
  return AddCryptoObject(std::move(context));
}

}  // namespace tarn::platform
