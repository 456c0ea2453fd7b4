/*
 * Collects certificates from a list of names separated by semicolons, and keeps what each name
 * gave in a cache for the whole process. An entry is used while the size and time of its file stay
 * the same. The lock is held for looking up and for storing but not for reading, so two threads
 * may read one file at once, and the later result stays.
 */
#include "netlib/pki/trust/ca_files.h"

#include <map>
#include <mutex>

#include "netlib/base/files/files_by_name.h"
#include "netlib/pki/formats/import.h"

namespace tarn::pki {

namespace {

using Certificates = std::shared_ptr<const std::vector<PathCertificatePtr>>;

struct FileState {
  int64_t size, time;  // both 0 for a text
  bool operator==(const FileState&) const = default;
};
// The list is shared and const, so a caller can go on using it after the entry is replaced or the
// cache emptied.
struct Kept {
  FileState state;
  Certificates certificates;
};
constexpr size_t kMostKept = 64;

struct Cache {
  std::mutex mutex;  // guards kept
  std::map<std::string, Kept, std::less<>> kept;
};
// Never destroyed: threads may still ask while the process ends.
Cache& TheCache() {
  static auto* cache = new Cache;
  return *cache;
}

FileState StateOf(const std::string& name) {
  return {GetFileSizeByName(name.c_str(), 0), GetFileModifiedTimeLocal(name.c_str(), 0)};
}

// Cuts the first name off the list. "a;;b" gives "a", an empty name and "b"; without a semicolon
// left, the rest is the name and the list becomes empty.
std::string TakeName(std::string_view* files) {
  const size_t end = std::min(files->find(';'), files->size());
  const std::string name(files->substr(0, end));
  files->remove_prefix(std::min(end + 1, files->size()));
  return name;
}

int Read(const std::string& name, Certificates& certificates, ByteString& error_text) {
  CertRefList list;
  CertKeyReport report;
  if (int error = CertKeyImport({.data = BytesOf(name), .may_be_file = true}, list, report)) {
    if (int failure = report.error_text.CopyTo(error_text)) return failure;
    return error;
  }
  auto read = std::make_shared<std::vector<PathCertificatePtr>>();
  for (const X509Certificate* certificate : list.Certificates())
    read->push_back(PathCertificate::Of(*certificate));
  certificates = std::move(read);
  return 0;
}

int Get(const std::string& name, Certificates& certificates, ByteString& error_text) {
  // Taken before reading: if the file changes meanwhile, the entry has the old state and the next
  // call reads again.
  const FileState state = StateOf(name);
  Cache& cache = TheCache();
  {
    std::lock_guard lock(cache.mutex);
    const auto found = cache.kept.find(name);
    if (found != cache.kept.end() && found->second.state == state) {
      certificates = found->second.certificates;
      return 0;
    }
  }
  if (int error = Read(name, certificates, error_text)) return error;
  std::lock_guard lock(cache.mutex);
  // A full cache is emptied as a whole; names still in use are simply read again.
  if (cache.kept.size() >= kMostKept) cache.kept.clear();
  cache.kept[name] = {state, certificates};
  return 0;
}

}  // namespace

int LoadCaFiles(std::string_view files, UnreadableFiles unreadable,
                std::vector<PathCertificatePtr>& certificates, ByteString& error_text) {
  while (!files.empty()) {
    const std::string name = TakeName(&files);
    if (name.empty()) continue;
    Certificates read;
    const int error = Get(name, read, error_text);
    // Otherwise the name is skipped, though error_text may still hold its message when the result
    // is 0.
    if (error != 0 && unreadable == UnreadableFiles::kFail) return error;
    if (error == 0) certificates.insert(certificates.end(), read->begin(), read->end());
  }
  return 0;
}

// Sizes 120 and 80 with times 5 and 7 give "120,5;80,7;". Names aren't included, so only texts for
// the same list can be compared.
std::string CaFilesState(std::string_view files) {
  std::string text;
  while (!files.empty()) {
    const FileState state = StateOf(TakeName(&files));
    text += std::to_string(state.size) + "," + std::to_string(state.time) + ";";
  }
  return text;
}

}  // namespace tarn::pki
