/*
 * Spreads one run of bytes over several files: the offset divided by the part size gives the part,
 * the remainder the place in it. A new container is built under temporary names; EndCreate gives
 * the parts their final ones, and a Close without it deletes them. Opening adds parts until one is
 * short or missing. Reads, writes and flushes share the lock, which SetSize, EndCreate and Close
 * take alone. The first flush error is kept in lost_ and returned by the flushes after it.
 */
#include "vault/io/part_files.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include "platform/errors.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

using platform::SystemError;

}  // namespace

int VaultPartFileSet::PartName(uint32_t number, std::u16string* name) const {
  if (number > 0) return namer_(name_, number, name);
  *name = name_;
  return 0;
}

int VaultPartFileSet::Create(const std::u16string& name, bool overwrite) {
  if (int error = new_file_.Begin(name, overwrite)) return error;
  final_name_ = name;
  // Until EndCreate, AddPart builds its names from the temporary one.
  name_ = new_file_.temporary_name();
  parts_.push_back(std::make_unique<Part>());
  parts_[0]->name = name_;
  parts_[0]->file = new_file_.TakeFile();
  size_ = 0;
  return 0;
}

// The first part gets its name last: what has the container's name is then whole.
int VaultPartFileSet::EndCreate() {
  std::unique_lock lock(lock_);
  name_ = final_name_;
  std::vector<std::u16string> names(parts_.size());
  for (uint32_t number = 1; number < parts_.size(); ++number) {
    if (int error = PartName(number, &names[number])) return error;
    if (int error = new_file_.CheckPartName(names[number])) return error;  // while the old container is whole
  }
  if (int error = new_file_.DeleteReplacedParts()) return error;
  if (parts_.size() > 1)
    if (int error = new_file_.StepAside()) return error;
  for (uint32_t number = 1; number < parts_.size(); ++number) {
    if (int error = files_.Rename(parts_[number]->name, names[number], false)) return error;
    // Kept in step with the disk, since after a failure further on Close deletes the parts by
    // these names.
    parts_[number]->name = names[number];
  }
  if (int error = new_file_.Finish()) return error;
  parts_[0]->name = final_name_;
  final_name_.clear();
  return 0;
}

int VaultPartFileSet::OpenPart(uint32_t number, bool read_only) {
  auto part = std::make_unique<Part>();
  if (int error = PartName(number, &part->name)) return error;
  bool only_reads = read_only;
  if (int error = files_.Open(part->name, &only_reads, &part->file)) return error;
  // A read-only part in a writable container is refused now, before a write gets as far as that
  // part.
  if (only_reads != read_only) return VaultError::kAccessDenied;
  parts_.push_back(std::move(part));
  return 0;
}

int VaultPartFileSet::Open(const std::u16string& name, bool* read_only) {
  FileOwner first;
  if (int error = files_.Open(name, read_only, &first)) return error;
  return OpenRest(name, std::move(first), *read_only);
}

int VaultPartFileSet::OpenRest(const std::u16string& name, FileOwner first, bool read_only) {
  name_ = name;
  // In a container opened for writing, the first Flush also flushes the folder.
  names_are_safe_ = read_only;
  parts_.push_back(std::make_unique<Part>());
  parts_[0]->name = name;
  parts_[0]->file = std::move(first);
  int error = 0;
  size_ = 0;
  while (error == 0) {
    uint64_t size = 0;
    error = parts_.back()->file->GetSize(&size);
    if (error == 0 && size > part_size_) error = VaultError::kNotAVault;
    if (error != 0) break;
    size_ += size;
    // A short part is the last: with a part size of 1000, files of 1000, 1000 and 300 make 2300
    // bytes.
    if (size < part_size_) return 0;
    error = OpenPart(static_cast<uint32_t>(parts_.size()), read_only);
    // The last part was exactly full, and the container ends there.
    if (error == SystemError::kFileNotFound) return 0;
  }
  parts_.clear();
  return error;
}

int VaultPartFileSet::Close() {
  std::unique_lock lock(lock_);
  int error = 0;
  const bool gives_up = !final_name_.empty();
  while (!parts_.empty()) {
    int closed = parts_.back()->file != nullptr ? parts_.back()->file->Close() : 0;
    // The first error is reported, but the remaining parts are closed all the same.
    if (error == 0) error = closed;
    parts_.back()->file.reset();
    // The first part is left to GiveUp below, which knows its current name.
    if (gives_up && parts_.size() > 1) (void)files_.Delete(parts_.back()->name);
    parts_.pop_back();
  }
  new_file_.GiveUp();
  final_name_.clear();
  return error;
}

int VaultPartFileSet::Flush(Part& part) {
  // The mark is cleared before the flush, so that a write that ends meanwhile sets it again and
  // the next flush covers it. After an error nothing is flushed any more.
  if (lost_ != 0 || !part.written.exchange(false)) return lost_;
  if (int error = part.file->Flush()) lost_ = error;
  return lost_;
}

// Sizes are shared, so that flushes and reads go on side by side.
int VaultPartFileSet::Flush() {
  std::shared_lock lock(lock_);
  for (const auto& part : parts_)
    if (int error = Flush(*part)) return error;
  if (names_are_safe_.exchange(true)) return lost_;
  if (int error = files_.FlushFolderOf(name_)) lost_ = error;
  return lost_;
}

int VaultPartFileSet::GetSize(uint64_t* size) {
  std::shared_lock lock(lock_);
  *size = size_;
  return 0;
}

int VaultPartFileSet::Resize(Part& part, uint64_t size) {
  part.written = true;
  return part.file->SetSize(size);
}

int VaultPartFileSet::AddPart() {
  auto part = std::make_unique<Part>();
  if (int error = PartName(static_cast<uint32_t>(parts_.size()), &part->name)) return error;
  if (int error = files_.CreateNew(part->name, &part->file)) return error;
  parts_.push_back(std::move(part));
  return 0;
}

int VaultPartFileSet::DropLastPart() {
  const std::u16string name = parts_.back()->name;
  int error = parts_.back()->file->Close();
  parts_.pop_back();
  int deleted = files_.Delete(name);
  if (deleted == 0) deleted = files_.FlushFolderOf(name);
  return error != 0 ? error : deleted;
}

// At every moment all parts but the last are full on the disk, or an open after a power cut would stop at the
// first short one.
int VaultPartFileSet::SetSize(uint64_t size) {
  std::unique_lock lock(lock_);
  const size_t count = static_cast<size_t>((size + part_size_ - 1) / part_size_);
  // Size 0 gives a count of 0, but the first part stays.
  while (parts_.size() > count && parts_.size() > 1) {
    // Set before each step, so that after a failure it fits the parts that remain.
    size_ = (parts_.size() - 1) * uint64_t{part_size_};
    if (int error = DropLastPart()) return error;
  }
  // From 700 to 2300 bytes with parts of 1000: part 0 is filled to 1000 and flushed, part 1 is
  // added, filled and flushed, part 2 is added and gets its 300 after the loop.
  while (parts_.size() < count) {
    if (int error = Resize(*parts_.back(), part_size_)) return error;
    size_ = parts_.size() * uint64_t{part_size_};
    if (int error = Flush(*parts_.back())) return error;
    if (int error = AddPart()) return error;
  }
  if (int error = Resize(*parts_.back(), size - (parts_.size() - 1) * uint64_t{part_size_})) return error;
  size_ = size;
  return 0;
}

// With parts of 1000, offset 1900 and length 300 become 100 bytes at place 900 of part 1 and 200
// at place 0 of part 2. An error ends the loop with the earlier pieces already moved.
template <typename Bytes, typename Move>
int VaultPartFileSet::ForEachPart(uint64_t offset, Bytes* bytes, uint32_t length, const Move& move) {
  std::shared_lock lock(lock_);
  if (offset + length > parts_.size() * uint64_t{part_size_}) return VaultError::kInvalidParameter;
  while (length > 0) {
    const uint32_t place = static_cast<uint32_t>(offset % part_size_);
    const uint32_t here = std::min(length, part_size_ - place);
    if (int error = move(*parts_[offset / part_size_], place, bytes, here)) return error;
    offset += here;
    bytes += here;
    length -= here;
  }
  return 0;
}

int VaultPartFileSet::Read(uint64_t offset, void* buffer, uint32_t length) {
  return ForEachPart(offset, static_cast<uint8_t*>(buffer), length,
                     [](Part& part, uint32_t place, uint8_t* bytes, uint32_t count) {
                       return part.file->Read(place, bytes, count);
                     });
}

int VaultPartFileSet::Write(uint64_t offset, const void* data, uint32_t length) {
  return ForEachPart(offset, static_cast<const uint8_t*>(data), length,
                     [](Part& part, uint32_t place, const uint8_t* bytes, uint32_t count) {
                       int error = part.file->Write(place, bytes, count);
                       // Set after the write: if it were set before, a flush in between could
                       // clear it and miss the bytes. A failed write counts too, as it may have
                       // moved some.
                       part.written = true;
                       return error;
                     });
}

}  // namespace tarn::vault
