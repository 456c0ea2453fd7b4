#include "vault/io/new_file.h"

#include <algorithm>

#include "platform/errors.h"
#include "vault/base/header_page.h"

namespace tarn::vault {

namespace {

using platform::SystemError;

std::u16string RandomSuffix(uint32_t value) {
  std::u16string suffix = u".new-";
  for (int shift = 28; shift >= 0; shift -= 4) suffix += u"0123456789abcdef"[value >> shift & 15];
  return suffix;
}

// How many part files the container in this file has, going by its header; 1 for anything else.
int CountParts(VaultOsFile& file, uint64_t* part_size, uint32_t* count) {
  *count = 1;
  *part_size = 0;
  uint64_t size = 0;
  if (int error = file.GetSize(&size)) return error;
  HeaderPage header(kSmallestPage);
  if (size < header.size()) return 0;
  if (int error = file.Read(0, header.bytes(), header.size())) return error;
  if (VaultCheckHeader(header, false) != 0) return 0;
  *part_size = uint64_t{header.Get32(HeaderOffset::kPartPages)} * header.Get32(HeaderOffset::kPageSize);
  if (*part_size == 0) return 0;
  if (header.Get32(HeaderOffset::kOpenMarker) != 0) {
    *count = UINT32_MAX;  // it crashed: as many as there are
    return 0;
  }
  const uint64_t bytes =
      uint64_t{header.Get32(HeaderOffset::kTotalPages)} * header.Get32(HeaderOffset::kPageSize);
  *count = static_cast<uint32_t>((bytes + *part_size - 1) / *part_size);
  return 0;
}

}  // namespace

int NumberedPartName(const std::u16string& container, uint32_t part, std::u16string* name) {
  *name = container;
  for (char digit : std::to_string(part)) name->push_back(static_cast<char16_t>(digit));
  return 0;
}

int NewFile::FindReplacedParts() {
  replaced_parts_.clear();
  uint64_t part_size = 0;
  uint32_t count = 0;
  if (int error = CountParts(*replaced_, &part_size, &count)) return error;
  replaces_parts_ = part_size != 0;
  for (uint32_t number = 1; number < count; ++number) {
    std::u16string name;
    if (int error = namer_(name_, number, &name)) return error;
    bool read_only = true;
    FileOwner part;
    int error = files_.Open(name, &read_only, &part);
    if (error == SystemError::kFileNotFound) return 0;
    if (error != 0) return error;
    replaced_parts_.push_back(name);
    uint64_t size = 0;
    if (int failed = part->GetSize(&size)) return failed;
    if (size < part_size) return 0;
  }
  return 0;
}

int NewFile::Begin(const std::u16string& name, bool replace) {
  GiveUp();
  bool read_only = false;
  int error = files_.Open(name, &read_only, &replaced_);
  const bool is_in_use = error == SystemError::kLockViolation || error == SystemError::kSharingViolation;
  if (!replace && (error == 0 || is_in_use)) {
    replaced_.reset();
    return SystemError::kFileExists;
  }
  if (error == 0 && read_only) error = SystemError::kAccessDenied;
  if (error != 0 && error != SystemError::kFileNotFound) return error;
  name_ = name;
  replaces_ = replace;
  takes_access_ = replaces_parts_ = false;
  is_aside_ = replaced_ == nullptr && files_.Open(AsideName(), &read_only, &replaced_) == 0;
  if (replaced_ != nullptr)
    if (int failed = FindReplacedParts()) return failed;
  return CreateTemporary();
}

int NewFile::BeginBeside(const std::u16string& name) {
  GiveUp();
  if (int error = files_.FindFinalName(name, &name_)) return error;
  replaces_ = takes_access_ = true;
  replaces_parts_ = false;
  return CreateTemporary();
}

int NewFile::CreateTemporary() {
  uint32_t value = 0;
  if (int error = VaultRandom32(&value)) return error;
  const std::u16string temporary = name_ + RandomSuffix(value);
  if (int error = files_.CreateNew(temporary, &file_)) return error;
  temporary_name_ = temporary;
  return 0;
}

int NewFile::CheckPartName(const std::u16string& name) {
  if (std::find(replaced_parts_.begin(), replaced_parts_.end(), name) != replaced_parts_.end()) return 0;
  bool read_only = true;
  FileOwner file;
  return files_.Open(name, &read_only, &file) == SystemError::kFileNotFound ? 0
                                                                            : int{SystemError::kFileExists};
}

// The first part loses its name first: a container whose other parts are gone would answer for ever that it is damaged.
// It stays until they are, since it tells the next one that takes the name which files are left of them.
int NewFile::DeleteReplacedParts() {
  if (!replaces_parts_) return 0;
  if (!is_aside_) {
    if (int error = files_.Rename(name_, AsideName(), true)) return error;
    is_aside_ = true;
    if (int error = files_.FlushFolderOf(name_)) return error;
  }
  replaced_parts_.insert(replaced_parts_.begin(), AsideName());
  for (; !replaced_parts_.empty(); replaced_parts_.pop_back()) {
    if (replaced_parts_.size() == 1) replaced_.reset();  // what is open can't be deleted
    if (int error = files_.Delete(replaced_parts_.back())) return error;
    if (int error = files_.FlushFolderOf(replaced_parts_.back())) return error;
  }
  replaces_parts_ = false;
  return 0;
}

int NewFile::Finish() {
  if (int error = DeleteReplacedParts()) return error;
  if (takes_access_)
    if (int error = files_.CopyAccess(name_, temporary_name_)) return error;
  if (int error = files_.Rename(temporary_name_, name_, replaces_)) return error;
  temporary_name_.clear();
  replaced_.reset();
  return files_.FlushFolderOf(name_);
}

void NewFile::GiveUp() {
  replaced_.reset();
  file_.reset();
  // What stays behind when this fails is in nobody's way.
  if (!temporary_name_.empty()) (void)files_.Delete(temporary_name_);
  temporary_name_.clear();
}

}  // namespace tarn::vault
