/*
 * Holds a container's bytes in zeroed chunks of equal size, so growing adds chunks and leaves the
 * bytes already there in place. Load sizes the image from a file and fills it chunk by chunk; Save
 * writes it the same way to a file that takes its name at the end. Read and Write both go through
 * Visit, which cuts a range at chunk borders. The lock is held exclusively only while the size
 * changes.
 */
#include "vault/io/memory_image.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <shared_mutex>

#include "vault/errors.h"
#include "vault/io/new_file.h"

namespace tarn::vault {

int VaultMemoryImage::Create(uint32_t page_size, uint32_t chunk_size,
                             std::unique_ptr<VaultMemoryImage>* image) {
  if (page_size == 0 || chunk_size % page_size != 0) return VaultError::kInvalidParameter;
  image->reset(new VaultMemoryImage(chunk_size));
  return 0;
}

int VaultMemoryImage::Load(const std::u16string& name) {
  FileOwner file;
  bool read_only = true;
  if (int error = VaultOsDisk().Open(name, &read_only, &file)) return error;
  uint64_t size = 0;
  if (int error = file->GetSize(&size)) return error;
  if (int error = SetSize(size)) return error;
  for (uint64_t offset = 0; offset < size; offset += chunk_size_) {
    uint64_t length = std::min<uint64_t>(chunk_size_, size - offset);
    if (int error = file->Read(offset, chunks_[offset / chunk_size_].get(), length)) return error;
  }
  return 0;
}

int VaultMemoryImage::Save(const std::u16string& name) {
  // Keeps SetSize out until the file is done; a Write can still run beside it, as it takes the
  // lock shared too.
  std::shared_lock lock(lock_);
  NewFile file(VaultOsDisk());
  if (int error = file.Begin(name, true)) return error;
  if (int error = file.file().SetSize(size_)) return error;
  for (uint64_t offset = 0; offset < size_; offset += chunk_size_) {
    uint64_t length = std::min<uint64_t>(chunk_size_, size_ - offset);
    if (int error = file.file().Write(offset, chunks_[offset / chunk_size_].get(), length)) return error;
  }
  // The bytes must be on the disk before Finish gives the file its name.
  if (int error = file.file().Flush()) return error;
  return file.Finish();
}

int VaultMemoryImage::GetSize(uint64_t* size) {
  std::shared_lock lock(lock_);
  *size = size_;
  return 0;
}

int VaultMemoryImage::SetSize(uint64_t size) {
  std::unique_lock lock(lock_);
  const size_t count = static_cast<size_t>((size + chunk_size_ - 1) / chunk_size_);
  const size_t old_count = chunks_.size();
  while (chunks_.size() < count) {
    auto* chunk = static_cast<uint8_t*>(std::calloc(1, chunk_size_));
    if (chunk == nullptr) {
      // Drops only the chunks added by this call, so a failed growth leaves the image as it was.
      chunks_.resize(old_count);
      return VaultError::kOutOfMemory;
    }
    chunks_.emplace_back(chunk);
  }
  chunks_.resize(count);
  // What is cut off reads as zeros when the image grows again.
  if (size < size_ && size % chunk_size_ != 0)
    std::memset(chunks_.back().get() + size % chunk_size_, 0, chunk_size_ - size % chunk_size_);
  size_ = size;
  return 0;
}

int VaultMemoryImage::Visit(uint64_t offset, uint32_t length, const Visitor& visitor) {
  std::shared_lock lock(lock_);
  // Subtracting avoids the overflow that offset + length could have.
  if (offset > size_ || length > size_ - offset) return VaultError::kInvalidParameter;
  // With chunks of 0x1000 bytes, offset 0xF00 and length 0x300 give 0x100 bytes at the end of
  // chunk 0, then 0x200 at the start of chunk 1 with done at 0x100.
  for (uint32_t done = 0; done < length;) {
    const uint64_t at = offset + done;
    const uint32_t in_chunk = static_cast<uint32_t>(at % chunk_size_);
    const uint32_t piece = std::min(length - done, chunk_size_ - in_chunk);
    visitor(chunks_[at / chunk_size_].get() + in_chunk, done, piece);
    done += piece;
  }
  return 0;
}

int VaultMemoryImage::Read(uint64_t offset, void* buffer, uint32_t length) {
  return Visit(offset, length, [buffer](const uint8_t* bytes, uint32_t done, uint32_t piece) {
    std::memcpy(static_cast<uint8_t*>(buffer) + done, bytes, piece);
  });
}

int VaultMemoryImage::Write(uint64_t offset, const void* data, uint32_t length) {
  return Visit(offset, length, [data](uint8_t* bytes, uint32_t done, uint32_t piece) {
    std::memcpy(bytes, static_cast<const uint8_t*>(data) + done, piece);
  });
}

}  // namespace tarn::vault
