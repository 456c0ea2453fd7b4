/*
 * Writes a new file under a random name beside the wanted one and renames it at the end. Begin
 * opens the file to be replaced, lists the part files that belong to it or to a leftover aside
 * file, and creates the temporary one. The caller then writes and flushes it and calls Finish,
 * which deletes the listed parts and renames. A caller with parts of its own calls CheckPartName,
 * DeleteReplacedParts and StepAside, in this order, before it renames them. GiveUp deletes a file
 * that has not got its name yet.
 */
#include "vault/io/new_file.h"

#include <algorithm>
#include <utility>

#include "platform/errors.h"
#include "vault/base/header_page.h"

namespace tarn::vault {

namespace {

using platform::SystemError;

std::u16string RandomSuffix(uint32_t value) {
  std::u16string suffix = u".new-";
  // Eight digits, the highest first: 0x1a2b gives .new-00001a2b.
  for (int shift = 28; shift >= 0; shift -= 4) suffix += u"0123456789abcdef"[value >> shift & 15];
  return suffix;
}

// The header of the container that begins in this file; without a page size when there is none.
int ReadHeader(VaultOsFile& file, HeaderPage* header) {
  uint64_t size = 0;
  *header = HeaderPage(kSmallestPage);
  if (int error = file.GetSize(&size)) return error;
  // Too short for a header, which is no error: the page size stays 0, and FindParts tests that.
  if (size < header->size()) return 0;
  if (int error = file.Read(0, header->bytes(), header->size())) return error;
  if (VaultCheckHeader(*header, false) != 0) *header = HeaderPage(kSmallestPage);
  return 0;
}

// How many part files a container has, as far as its header knows.
uint64_t CountParts(const HeaderPage& header) {
  if (header.Get32(HeaderOffset::kOpenMarker) != 0) return UINT32_MAX;  // it crashed: as many as there are
  const uint32_t part_pages = header.Get32(HeaderOffset::kPartPages);
  // Rounds up, in 64 bits so that the sum can't wrap: 2500 pages at 1000 to a part make 3 parts.
  // FindParts has made sure that part_pages is not 0.
  return (uint64_t{header.Get32(HeaderOffset::kTotalPages)} + part_pages - 1) / part_pages;
}

}  // namespace

int NumberedPartName(const std::u16string& container, uint32_t part, std::u16string* name) {
  *name = container;
  for (char digit : std::to_string(part)) name->push_back(static_cast<char16_t>(digit));
  return 0;
}

int NewFile::FindParts(VaultOsFile& first, bool* is_split) {
  HeaderPage header;
  if (int error = ReadHeader(first, &header)) return error;
  const uint64_t part_size =
      uint64_t{header.Get32(HeaderOffset::kPartPages)} * header.Get32(HeaderOffset::kPageSize);
  *is_split = part_size != 0;
  const uint64_t count = *is_split ? CountParts(header) : 1;
  for (uint32_t number = 1; number < count; ++number) {
    std::u16string name;
    if (int error = namer_(name_, number, &name)) return error;
    bool read_only = true;
    FileOwner part;
    int error = files_.Open(name, &read_only, &part);
    if (error == SystemError::kFileNotFound) return 0;
    if (error != 0) return error;
    uint64_t size = 0;
    if (int failed = part->GetSize(&size)) return failed;
    if (int failed = ReadHeader(*part, &header)) return failed;
    if (size > part_size || header.Get32(HeaderOffset::kPageSize) != 0) return 0;  // somebody else's
    // The replaced container and the aside one can share part names, and a name listed twice would
    // be deleted twice.
    if (!IsReplacedPart(name)) replaced_parts_.push_back(name);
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
  if (replaced_ != nullptr)
    if (int failed = FindParts(*replaced_, &is_split_)) return failed;
  bool has_parts = false;
  // The parts of the aside file are named after name_ too, so FindParts finds them without knowing
  // the aside name.
  if (files_.Open(AsideName(), &read_only, &aside_) == 0)
    if (int failed = FindParts(*aside_, &has_parts)) return failed;
  if (!has_parts) aside_.reset();
  return CreateTemporary();
}

int NewFile::BeginBeside(const std::u16string& name) {
  GiveUp();
  if (int error = files_.FindFinalName(name, &name_)) return error;
  replaces_ = takes_access_ = true;
  return CreateTemporary();
}

int NewFile::CreateTemporary() {
  uint32_t value = 0;
  if (int error = VaultRandom32(&value)) return error;
  const std::u16string temporary = name_ + RandomSuffix(value);
  if (int error = files_.CreateNew(temporary, &file_)) return error;
  // Set only once the file exists, so that GiveUp can't delete a file that somebody else made.
  temporary_name_ = temporary;
  return 0;
}

bool NewFile::IsReplacedPart(const std::u16string& name) const {
  return std::find(replaced_parts_.begin(), replaced_parts_.end(), name) != replaced_parts_.end();
}

int NewFile::CheckPartName(const std::u16string& name) {
  if (IsReplacedPart(name)) return 0;
  bool read_only = true;
  FileOwner file;
  return files_.Open(name, &read_only, &file) == SystemError::kFileNotFound ? 0
                                                                            : int{SystemError::kFileExists};
}

// The first part loses its name first: a container whose other parts are gone would answer for ever that it is damaged.
int NewFile::DeleteReplacedParts() {
  if (is_split_) {
    const bool replaces_aside = std::exchange(aside_, nullptr) != nullptr;
    if (int error = files_.Rename(name_, AsideName(), replaces_aside)) return error;
    is_split_ = false;
    aside_ = std::move(replaced_);
    // The rename must be on the disk before any part is deleted.
    if (int error = files_.FlushFolderOf(name_)) return error;
  }
  if (aside_ == nullptr) return 0;
  // At the front it is deleted last, as the list is emptied from the back. Of parts 1, 2 and 3,
  // number 3 goes first, so that after a power cut FindParts, which stops at the first gap, still
  // reaches 1 and 2.
  replaced_parts_.insert(replaced_parts_.begin(), AsideName());
  for (; !replaced_parts_.empty(); replaced_parts_.pop_back()) {
    if (replaced_parts_.size() == 1) aside_.reset();  // what is open can't be deleted
    if (int error = files_.Delete(replaced_parts_.back())) return error;
    if (int error = files_.FlushFolderOf(replaced_parts_.back())) return error;
  }
  return 0;
}

int NewFile::StepAside() {
  if (int error = files_.Rename(temporary_name_, AsideName(), false)) return error;
  // Finish and GiveUp now act on the file under its aside name.
  temporary_name_ = AsideName();
  return files_.FlushFolderOf(name_);
}

int NewFile::Finish() {
  if (int error = DeleteReplacedParts()) return error;
  // The old file must still have the name when its access is copied, so this comes before the
  // rename.
  if (takes_access_)
    if (int error = files_.CopyAccess(name_, temporary_name_)) return error;
  if (int error = files_.Rename(temporary_name_, name_, replaces_)) return error;
  // From here on GiveUp has nothing to delete.
  temporary_name_.clear();
  replaced_.reset();
  return files_.FlushFolderOf(name_);
}

void NewFile::GiveUp() {
  replaced_.reset();
  aside_.reset();
  file_.reset();
  replaced_parts_.clear();
  is_split_ = takes_access_ = false;
  // What stays behind when this fails is in nobody's way.
  if (!temporary_name_.empty()) (void)files_.Delete(temporary_name_);
  temporary_name_.clear();
}

}  // namespace tarn::vault
