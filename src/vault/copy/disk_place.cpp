/*
 * Reads and writes the disk for a folder copy, behind the interfaces that a container side shares.
 * Disk hands out one object for each file it opens or creates, and that object owns the open file.
 * A target is begun through BeginTarget, then written, and lasts only after Finish. Files are
 * opened and created through the VaultOsFiles given to DiskPlace, which is kept by reference and
 * must outlive the place and its targets; listing, looking and making folders bypass it.
 */
#include "vault/base/os.h"
#include "vault/copy/copy_place.h"
#include "vault/errors.h"
#include "vault/io/new_file.h"

namespace tarn::vault {

namespace {

class DiskSource : public CopySource {
 public:
  explicit DiskSource(FileOwner file) : file_(std::move(file)) {}
  int GetSize(uint64_t* size) override { return file_->GetSize(size); }
  int Read(uint64_t offset, void* buffer, size_t length) override {
    return file_->Read(offset, buffer, length);
  }

 private:
  const FileOwner file_;
};

class NewDiskFile : public CopyTarget {
 public:
  explicit NewDiskFile(VaultOsFiles& files) : files_(files) {}
  // A file that is still open means that Finish did not succeed, so what was written is deleted.
  // It is closed first, since some systems don't delete an open file. This relies on CreateNew
  // leaving file_ empty when it fails; otherwise a file that existed before would be deleted here.
  ~NewDiskFile() override {
    if (file_ == nullptr) return;
    file_.reset();
    (void)files_.Delete(name_);
  }
  [[nodiscard]] int Begin(const std::u16string& name) {
    name_ = name;
    return files_.CreateNew(name, &file_);
  }
  int Write(uint64_t offset, const void* data, size_t length) override {
    return file_->Write(offset, data, length);
  }
  int Finish() override {
    // Closing can still report a failed write. The owner is let go only after that, so that the
    // destructor deletes the file on an error.
    if (int error = file_->Close()) return error;
    file_.reset();
    return 0;
  }

 private:
  VaultOsFiles& files_;
  std::u16string name_;
  FileOwner file_;
};

class ReplacingDiskFile : public CopyTarget {
 public:
  explicit ReplacingDiskFile(VaultOsFiles& files) : files_(files) {}

  // A file that somebody has locked, such as an open container, stays.
  [[nodiscard]] int Begin(const std::u16string& name) {
    // False asks for writing; it comes back as true if only reading was granted, and then the file
    // is not replaced.
    bool read_only = false;
    if (int error = files_.Open(name, &read_only, &replaced_)) return error;
    if (read_only) return VaultError::kAccessDenied;
    return file_.BeginBeside(name);
  }
  int Write(uint64_t offset, const void* data, size_t length) override {
    return file_.file().Write(offset, data, length);
  }
  int Finish() override {
    // The contents are flushed before the new file takes the old one's place; if that fails, the
    // old one stays.
    if (int error = file_.file().Flush()) return error;
    return file_.Finish();
  }

 private:
  VaultOsFiles& files_;
  FileOwner replaced_;
  // Is built from files_ and so has to be declared after it.
  NewFile file_{files_};
};

template <typename Target>
int BeginTarget(VaultOsFiles& files, const std::u16string& path, std::unique_ptr<CopyTarget>* target) {
  auto file = std::make_unique<Target>(files);
  if (int error = file->Begin(path)) return error;
  *target = std::move(file);
  return 0;
}

class Disk : public CopyPlace {
 public:
  explicit Disk(VaultOsFiles& files) : files_(files) {}

  int List(const std::u16string& folder, std::vector<VaultCopyItem>* items) override {
    OsFindOwner search;
    if (int error = VaultOsFindFirst(folder + u"\\*", &search)) return error;
    // No search at all and an entry without a name both end the list without an error.
    while (search != nullptr) {
      VaultOsEntry entry;
      if (int error = VaultOsFindNext(*search, &entry)) return error;
      if (entry.name.empty()) break;
      items->push_back({.name = std::move(entry.name),
                        .rights = {entry.attributes, entry.mode, entry.owner, entry.group},
                        .modified = entry.modified,
                        .size = entry.size});
    }
    return 0;
  }

  int Look(const std::u16string& path, CopyTargetState* state) override {
    *state = {.exists = VaultOsPathExists(path), .is_folder = VaultOsPathIsDirectory(path)};
    // The time is asked for only if the path exists, so that a missing target is a state and not
    // an error.
    return state->exists ? VaultOsFileModifiedTime(path, &state->modified) : 0;
  }

  int CreateFolder(const std::u16string& path, const EntryRights&) override {
    return path.empty() ? 0 : VaultCreateDirectoryPath(path);
  }

  int Open(const std::u16string& path, std::unique_ptr<CopySource>* source) override {
    bool read_only = true;
    FileOwner file;
    if (int error = files_.Open(path, &read_only, &file)) return error;
    *source = std::make_unique<DiskSource>(std::move(file));
    return 0;
  }

  int Create(const std::u16string& path, const EntryRights&, bool replace,
             std::unique_ptr<CopyTarget>* target) override {
    return replace ? BeginTarget<ReplacingDiskFile>(files_, path, target)
                   : BeginTarget<NewDiskFile>(files_, path, target);
  }

 private:
  VaultOsFiles& files_;
};

}  // namespace

std::unique_ptr<CopyPlace> DiskPlace(VaultOsFiles& files) {
  return std::make_unique<Disk>(files);
}

}  // namespace tarn::vault
