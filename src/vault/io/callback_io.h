// A container in a byte store of the application, reached through eight callbacks.
#pragma once

#include <cstdint>

#include "vault/io/vault_io.h"

namespace tarn::vault {

// Every callback gets the context first and returns 0 or its own error, which the engine passes on. The file
// handle is what create or open stored; -1 means that nothing is open.
struct VaultUserIoCallbacks {
  void* context = nullptr;
  int (*create)(void* context, const char16_t* name, int64_t* file, bool overwrite) = nullptr;
  int (*open)(void* context, const char16_t* name, int64_t* file, uint8_t* read_only) = nullptr;
  int (*close)(void* context, int64_t* file) = nullptr;
  int (*flush)(void* context, int64_t file) = nullptr;
  int (*get_size)(void* context, int64_t file, uint64_t* size) = nullptr;
  int (*set_size)(void* context, int64_t file, uint64_t size) = nullptr;
  int (*read)(void* context, int64_t file, uint64_t offset, void* buffer, uint32_t count) = nullptr;
  int (*write)(void* context, int64_t file, uint64_t offset, const void* buffer, uint32_t count) = nullptr;
};

class CallbackIo : public VaultIo {
 public:
  explicit CallbackIo(const VaultUserIoCallbacks& callbacks) : callbacks_(callbacks) {}

  int Create(const std::u16string& name, bool overwrite) override;
  int Open(const std::u16string& name, bool* read_only) override;
  int Close() override;
  int Flush() override;
  int GetSize(uint64_t* size) override;
  int SetSize(uint64_t size) override;
  int Read(uint64_t offset, void* buffer, uint32_t length) override;
  int Write(uint64_t offset, const void* data, uint32_t length) override;
  bool WholePagesOnly() const override { return true; }
  int64_t file() const { return file_; }

 private:
  static constexpr int64_t kNoFile = -1;

  const VaultUserIoCallbacks callbacks_;
  int64_t file_ = kNoFile;
};

}  // namespace tarn::vault
