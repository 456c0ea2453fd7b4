/*
 * Keeps one libcrypto store with the certificates of the trusted folder and reads it again when
 * the folder's path or time changes. TrustedCertificates checks both under a lock and has
 * ReadFolder collect the files, from which ReadFile adds each certificate once.
 */
#include "platform/certstore/trusted_certificates.h"

#include <openssl/pem.h>

#include <filesystem>
#include <mutex>
#include <set>

#include "platform/certstore/certificate_records.h"
#include "platform/certstore/crypt32.h"
#include "platform/files/machine.h"

namespace tarn::platform {

namespace {

using FileTime = std::filesystem::file_time_type;

void ReadFile(const std::string& path, std::set<std::string>& known, X509_STORE* store) {
  const std::unique_ptr<BIO, FreedBy<BIO_free>> bio(BIO_new_file(path.c_str(), "r"));
  if (bio == nullptr) return;
  for (;;) {
    // A file may hold several certificates. Reading ends at the first one that can't be read,
    // which is also how the end of the file shows.
    const LibcryptoCertificate read(PEM_read_bio_X509(bio.get(), nullptr, nullptr, nullptr));
    if (read == nullptr) break;
    const Bytes der = DerOf(read.get());
    if (!known.emplace(der.begin(), der.end()).second) continue;
    const LibcryptoCertificate ours = CertificateFromDer(der);  // with our own algorithms
    if (ours != nullptr) X509_STORE_add_cert(store, ours.get());
  }
}

std::shared_ptr<X509_STORE> ReadFolder(const std::string& folder) {
  std::shared_ptr<X509_STORE> store(X509_STORE_new(), X509_STORE_free);
  std::set<std::string> files;  // most certificates have several links
  std::set<std::string> known;
  std::error_code failure;
  for (const auto& entry : std::filesystem::directory_iterator(folder, failure)) {
    // Links are resolved first, so a file with three links is read once. A dangling link is
    // skipped.
    const auto file = std::filesystem::canonical(entry.path(), failure);
    if (!failure && std::filesystem::is_regular_file(file, failure)) files.insert(file);
  }
  for (const std::string& file : files) ReadFile(file, known, store.get());
  return store;
}

}  // namespace

std::shared_ptr<X509_STORE> TrustedCertificates(X509_STORE_CTX_get_issuer_fn find_issuer) {
  struct Kept {
    std::mutex mutex;  // guards what follows
    std::string folder;
    FileTime time;
    std::shared_ptr<X509_STORE> store;
  };
  static auto* kept = new Kept;  // threads may still ask while the process ends
  const std::string folder = Machine::Current().DriveFolder('C') + kTrustedCertificates;
  std::error_code failure;
  // Taken before the folder is read: a change during the reading gives a later time, and the next
  // call reads again.
  FileTime time = std::filesystem::last_write_time(folder, failure);
  if (failure) time = FileTime();
  std::lock_guard lock(kept->mutex);
  if (kept->store == nullptr || kept->folder != folder || kept->time != time) {
    kept->store = ReadFolder(folder);
    // Set only on a fresh store, so a later call with another function gets the kept store with
    // the earlier one.
    X509_STORE_set_get_issuer(kept->store.get(), find_issuer);
    kept->folder = folder;
    kept->time = time;
  }
  // Shared, so a search under way keeps its store when another thread replaces it.
  return kept->store;
}

}  // namespace tarn::platform
