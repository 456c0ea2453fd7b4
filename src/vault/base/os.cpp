#include "vault/base/os.h"

#include "platform/clock/times.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/names.h"
#include "platform/files/paths.h"
#include "platform/files/scattered.h"
#include "platform/files/search.h"
#include "platform/system/memory.h"
#include "platform/system/random.h"
#include "vault/base/dates.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

using platform::SystemError;

class DiskFile : public VaultOsFile {
 public:
  explicit DiskFile(platform::File file) : file_(std::move(file)) {}

  int Read(uint64_t offset, void* buffer, size_t length) override {
    size_t read = 0;
    if (int error = platform::ReadFile(file_, offset, buffer, length, &read)) return error;
    return read == length ? 0 : int{SystemError::kEndOfFile};
  }
  int ReadPieces(uint64_t offset, std::span<const std::span<uint8_t>> buffers) override {
    return platform::ReadFileScatter(file_, offset, buffers);
  }
  void WillRead(uint64_t offset, uint64_t length) override { platform::FetchFile(file_, offset, length); }
  int Write(uint64_t offset, const void* data, size_t length) override {
    return platform::WriteFile(file_, offset, data, length);
  }
  int GetSize(uint64_t* size) override { return platform::GetFileSize(file_, size); }
  int SetSize(uint64_t size) override { return platform::SetEndOfFile(file_, size); }
  bool Lengthen(uint64_t size) override { return platform::LengthenFile(file_, size) == 0; }
  bool MakeHole(uint64_t offset, uint64_t length) override {
    return platform::PunchFile(file_, offset, length);
  }
  int Reserve(uint64_t offset, uint64_t length) override {
    return platform::ReserveFile(file_, offset, length);
  }
  int Flush() override { return platform::FlushFileBuffers(file_); }
  int Close() override { return platform::CloseHandle(&file_); }

 private:
  platform::File file_;
};

int OpenForAny(const std::u16string& name, bool* read_only, platform::File* file) {
  if (!*read_only) {
    int error = platform::CreateFile(name.c_str(), {.access = platform::FileAccess::kReadWrite}, file);
    if (error != SystemError::kAccessDenied && error != SystemError::kWriteProtected) return error;
  }
  *read_only = true;
  return platform::CreateFile(name.c_str(), {.access = platform::FileAccess::kRead}, file);
}

class Disk : public VaultOsFiles {
 public:
  explicit Disk(bool owner_only) : owner_only_(owner_only) {}

  int Open(const std::u16string& name, bool* read_only, FileOwner* owner) override {
    constexpr int kAttempts = 1000;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
      platform::File file;
      bool only_reads = *read_only;
      if (int error = OpenForAny(name, &only_reads, &file)) return error;
      if (int error = platform::LockFile(file)) return error;
      // A container that replaced this one while it was being locked is the one that was meant.
      if (!platform::HasName(file, name.c_str())) continue;
      *read_only = only_reads;
      *owner = std::make_unique<DiskFile>(std::move(file));
      return 0;
    }
    return SystemError::kSharingViolation;
  }
  int CreateNew(const std::u16string& name, FileOwner* owner) override {
    const platform::FileOptions options{.access = platform::FileAccess::kReadWrite,
                                        .disposition = platform::Disposition::kCreateNew,
                                        .owner_only = owner_only_};
    platform::File file;
    if (int error = platform::CreateFile(name.c_str(), options, &file)) return error;
    if (int error = platform::LockFile(file)) return error;
    *owner = std::make_unique<DiskFile>(std::move(file));
    return 0;
  }
  int Delete(const std::u16string& name) override { return platform::DeleteFile(name.c_str()); }
  int Rename(const std::u16string& from, const std::u16string& to, bool replace) override {
    const unsigned options = replace ? unsigned{platform::MoveOption::kReplaceExisting} : 0;
    int error = platform::MoveFile(from.c_str(), to.c_str(), options);
    return error == SystemError::kAlreadyExists ? int{SystemError::kFileExists} : error;
  }
  int FindFinalName(const std::u16string& name, std::u16string* final_name) override {
    return platform::GetFinalPathName(name.c_str(), final_name);
  }
  int CopyAccess(const std::u16string& from, const std::u16string& to) override {
    return platform::CopyFileAccess(from.c_str(), to.c_str());
  }
  int FlushFolderOf(const std::u16string& name) override { return platform::FlushFolderOf(name.c_str()); }

 private:
  const bool owner_only_;
};

bool IsSeparator(char16_t unit) {
  return unit == u'\\' || unit == u'/';
}

}  // namespace

VaultOsFiles& VaultOsDisk(bool owner_only) {
  static Disk disk(false), private_disk(true);
  return owner_only ? private_disk : disk;
}

bool VaultOsPathExists(const std::u16string& name) {
  unsigned attributes = 0;
  return platform::GetFileAttributes(name.c_str(), &attributes) == 0;
}

bool VaultOsPathIsDirectory(const std::u16string& name) {
  unsigned attributes = 0;
  return platform::GetFileAttributes(name.c_str(), &attributes) == 0 &&
         (attributes & platform::FileAttribute::kDirectory) != 0;
}

int VaultOsFileModifiedTime(const std::u16string& name, uint64_t* time) {
  platform::FileAttributeData data;
  if (int error = platform::GetFileAttributesEx(name.c_str(), &data)) return error;
  *time = data.times.last_write;
  return 0;
}

int VaultOsFolderOfPath(const std::u16string& name, std::u16string* folder) {
  std::u16string path;
  if (int error = platform::GetFullPathName(name.c_str(), &path)) return error;
  while (!path.empty() && !IsSeparator(path.back())) path.pop_back();
  *folder = std::move(path);
  return 0;
}

int VaultOsModuleFileName(std::u16string* name) {
  return platform::GetModuleFileName(name);
}

int VaultOsDiskFreeSpace(const std::u16string& folder, uint64_t* bytes) {
  return platform::GetDiskFreeSpace(folder.c_str(), bytes);
}

int VaultOsMemoryFreeSpace(uint64_t* bytes) {
  *bytes = platform::AvailableMemory();
  return 0;
}

int VaultCreateDirectory(const std::u16string& name) {
  int error = platform::CreateDirectory(name.c_str());
  return error == SystemError::kAlreadyExists && VaultOsPathIsDirectory(name) ? 0 : error;
}

int VaultCreateDirectoryPath(const std::u16string& path, const CreateFolder& create) {
  if (path.empty()) return VaultError::kInvalidParameter;
  size_t at = 0;
  if (path.size() >= 2 && path[1] == u':') at = 2;
  if (path.starts_with(u"\\\\")) at = std::min(path.find_first_of(u"\\/", 2), path.size());
  while (at < path.size()) {
    while (at < path.size() && IsSeparator(path[at])) ++at;
    if (at == path.size()) break;
    while (at < path.size() && !IsSeparator(path[at])) ++at;
    if (int error = create(path.substr(0, at))) return error;
  }
  return 0;
}

struct VaultOsFindState {
  platform::FindHandle search;
  platform::FindData entry;
  int error = 0;  // of the search for `entry`, which is the next to be shown
};

void CloseOsFind::operator()(VaultOsFindState* state) const {
  delete state;
}

int VaultOsFindFirst(const std::u16string& pattern, OsFindOwner* state) {
  state->reset();
  OsFindOwner found(new VaultOsFindState);
  int error = platform::FindFirstFile(pattern.c_str(), &found->search, &found->entry);
  if (error == SystemError::kFileNotFound) return 0;
  if (error != 0) return error;
  *state = std::move(found);
  return 0;
}

namespace {

// A folder's link could lead around in circles, and reading a pipe may never end.
bool IsListed(const VaultOsFindState& state) {
  const platform::FindData& entry = state.entry;
  if (entry.name == u"." || entry.name == u"..") return false;
  if ((entry.attributes & platform::FileAttribute::kDevice) != 0) return false;
  if ((entry.attributes & platform::FileAttribute::kSymbolicLink) == 0) return true;
  std::u16string path;
  return (entry.attributes & platform::FileAttribute::kDirectory) == 0 &&
         platform::WideFromHost(state.search.folder, &path) == 0 &&
         platform::GetFinalPathName((path + u'/' + entry.name).c_str(), &path) == 0;
}

}  // namespace

int VaultOsFindNext(VaultOsFindState& state, VaultOsEntry* entry) {
  auto advance = [&state] { state.error = platform::FindNextFile(state.search, &state.entry); };
  while (state.error == 0 && !IsListed(state)) advance();
  *entry = {};
  if (state.error == SystemError::kNoMoreFiles) return 0;
  if (int error = state.error) {
    advance();
    return error;
  }
  const platform::FindData& found = state.entry;
  constexpr uint32_t kReadable = 0555, kWritable = 0777, kFolder = 0x4000, kPlainFile = 0x8000;
  const bool is_folder = (found.attributes & platform::FileAttribute::kDirectory) != 0;
  const bool is_read_only = (found.attributes & platform::FileAttribute::kReadOnly) != 0;
  *entry = {.name = found.name,
            .attributes = VaultAttributesFromWindows(found.attributes),
            .mode = (is_read_only ? kReadable : kWritable) | (is_folder ? kFolder : kPlainFile),
            .modified = found.times.last_write,
            .size = found.size};
  advance();
  return 0;
}

uint64_t VaultNow() {
  return platform::GetSystemTimeAsFileTime();
}

int VaultRandom32(uint32_t* value) {
  return VaultRandomBytes(value, sizeof *value);
}

int VaultRandomBytes(void* out, size_t count) {
  return platform::RandomBytes(out, count) ? 0 : int{SystemError::kNotReady};
}

void VaultWipeMemory(void* bytes, size_t count) {
  if (count != 0) platform::WipeMemory(bytes, count);
}

}  // namespace tarn::vault
