#include "vault/io/callback_io.h"

#include "vault/errors.h"

namespace tarn::vault {

int CallbackIo::Create(const std::u16string& name, bool overwrite) {
  file_ = kNoFile;
  if (callbacks_.create == nullptr) return VaultError::kCallbackFailed;
  if (int error = callbacks_.create(callbacks_.context, name.c_str(), &file_, overwrite)) return error;
  return file_ == kNoFile ? VaultError::kCallbackFailed : 0;
}

int CallbackIo::Open(const std::u16string& name, bool* read_only) {
  file_ = kNoFile;
  if (callbacks_.open == nullptr) return VaultError::kCallbackFailed;
  uint8_t flag = *read_only ? 1 : 0;
  if (int error = callbacks_.open(callbacks_.context, name.c_str(), &file_, &flag)) return error;
  *read_only = flag != 0;
  return file_ == kNoFile ? VaultError::kCallbackFailed : 0;
}

int CallbackIo::Close() {
  if (file_ == kNoFile) return 0;
  int error = callbacks_.close != nullptr ? callbacks_.close(callbacks_.context, &file_) : 0;
  file_ = kNoFile;  // a second close must not reach what another open may have got since
  return error;
}

int CallbackIo::Flush() {
  return callbacks_.flush != nullptr ? callbacks_.flush(callbacks_.context, file_)
                                     : VaultError::kCallbackFailed;
}

int CallbackIo::GetSize(uint64_t* size) {
  if (callbacks_.get_size == nullptr) return VaultError::kCallbackFailed;
  return callbacks_.get_size(callbacks_.context, file_, size);
}

int CallbackIo::SetSize(uint64_t size) {
  if (callbacks_.set_size == nullptr) return VaultError::kCallbackFailed;
  return callbacks_.set_size(callbacks_.context, file_, size);
}

int CallbackIo::Read(uint64_t offset, void* buffer, uint32_t length) {
  if (callbacks_.read == nullptr) return VaultError::kCallbackFailed;
  return callbacks_.read(callbacks_.context, file_, offset, buffer, length);
}

int CallbackIo::Write(uint64_t offset, const void* data, uint32_t length) {
  if (callbacks_.write == nullptr) return VaultError::kCallbackFailed;
  return callbacks_.write(callbacks_.context, file_, offset, data, length);
}

}  // namespace tarn::vault
