#include "vault/storage/vault_stream.h"

#include <algorithm>

#include "netlib/base/component/storage_error_texts.h"
#include "platform/errors.h"
#include "vault/errors.h"

namespace tarn::vault {

std::recursive_mutex& VaultGlobalLock() {
  static std::recursive_mutex lock;
  return lock;
}

VaultStream::VaultStream(std::shared_ptr<OpenStreams> streams, StreamOwner handle, bool reads, bool writes)
    : streams_(std::move(streams)), handle_(std::move(handle)), reads_(reads), writes_(writes) {
  std::lock_guard lock(streams_->lock);
  streams_->list.push_back(this);
}

VaultStream::~VaultStream() {
  VaultStream::Close();
  std::lock_guard closing(VaultGlobalLock());  // its storage may be at it just now
  std::lock_guard lock(streams_->lock);
  std::erase(streams_->list, this);
}

bool VaultStream::CheckOpen() {
  if (handle_ == nullptr) SetLastError(platform::SystemError::kInvalidHandle);
  return handle_ != nullptr;
}

int VaultStream::SetLastError(int code) {
  error_ = code;
  error_text_.clear();
  if (code != 0) (void)WithoutThrowing([&] { return error_text_ = VaultErrorText(code), 0; });
  return code;
}

int VaultStream::Read(void* buffer, int32_t count, int32_t* read) {
  *read = 0;
  if (!CheckOpen()) return error_;
  size_t done = 0;
  const size_t length = static_cast<size_t>(std::max(count, 0));
  const int error = Do([&] { return VaultStreamRead(*handle_, buffer, length, &done); });
  return EndRead(error, done, read);
}

int VaultStream::ReadAt(int64_t offset, void* buffer, int32_t count, int32_t* read) {
  *read = 0;
  if (!CheckOpen()) return error_;
  if (offset < 0) return SetLastError(VaultError::kInvalidParameter);
  size_t done = 0;
  const size_t length = static_cast<size_t>(std::max(count, 0));
  const uint64_t position = static_cast<uint64_t>(offset);
  const int error = Do([&] { return VaultStreamReadAt(*handle_, position, buffer, length, &done); });
  return EndRead(error, done, read);
}

int VaultStream::EndRead(int error, size_t done, int32_t* read) {
  if (error == VaultError::kSeekBeyondEnd) return SetLastError(0);
  *read = static_cast<int32_t>(done);
  return error;
}

int VaultStream::Write(const void* buffer, int32_t count, int32_t* written) {
  *written = 0;
  if (!CheckOpen()) return error_;
  size_t done = 0;
  const size_t length = static_cast<size_t>(std::max(count, 0));
  const int error = Do([&] { return VaultStreamWrite(*handle_, buffer, length, &done); });
  *written = static_cast<int32_t>(done);
  return error;
}

int VaultStream::Seek(int64_t offset, int origin, int64_t* position) {
  *position = 0;
  if (!CheckOpen()) return error_;
  uint64_t reached = 0;
  const int error =
      Do([&] { return VaultStreamSeek(*handle_, offset, static_cast<SeekFrom>(origin), &reached); });
  if (error == 0) *position = static_cast<int64_t>(reached);
  return error;
}

int VaultStream::Flush() {
  if (!writes_) return 0;
  return CheckOpen() ? Do([this] { return VaultStreamFlush(*handle_); }) : error_;
}

void VaultStream::Close() {
  StreamOwner closing;
  {
    std::lock_guard lock(VaultGlobalLock());
    if (!CheckOpen()) return;
    closing = std::move(handle_);
  }
  Do([&] { return VaultStreamClose(std::move(closing)); });
}

bool VaultStream::Can(StreamAbility ability) const {
  if (handle_ == nullptr) return false;
  if (ability == StreamAbility::kRead) return reads_;
  return ability == StreamAbility::kWrite ? writes_ : ability == StreamAbility::kSeek;
}

int VaultStream::SetLength(int64_t length) {
  if (!CheckOpen()) return error_;
  if (length < 0) return SetLastError(VaultError::kInvalidParameter);
  return Do([&] { return VaultStreamSetSize(*handle_, static_cast<uint64_t>(length)); });
}

int64_t VaultStream::GetPosition() {
  uint64_t position = 0;
  if (!CheckOpen() || Do([&] { return VaultStreamGetPosition(*handle_, &position); }) != 0) return -1;
  return static_cast<int64_t>(position);
}

int64_t VaultStream::GetLength() {
  uint64_t size = 0;
  if (!CheckOpen() || Do([&] { return VaultStreamGetSize(*handle_, &size); }) != 0) return -1;
  return static_cast<int64_t>(size);
}

int VaultStream::Save(std::span<const SavedTag> tags, std::span<const SavedStream> streams,
                      const TreeWork& more) {
  return CheckOpen() ? Do([&] { return VaultStreamSave(*handle_, tags, streams, more); }) : error_;
}

}  // namespace tarn::vault
