// A key, a key store or a secret of the platform's, given back when its holder goes.
//
//   NcryptHandle key;
//   if (int error = key.ImportKey(u"RSAPUBLICBLOB", blob)) return error;
//
// All operations return 0, -1 when the platform lacks the function, or the platform's status.
#pragma once

#include <initializer_list>
#include <utility>

#include "netlib/base/text/string.h"
#include "platform/crypto/secrets.h"

namespace tarn::pubkey {

class NcryptHandle {
 public:
  NcryptHandle() = default;
  ~NcryptHandle() { Close(); }
  NcryptHandle(NcryptHandle&& other) noexcept : handle_(std::exchange(other.handle_, 0)) {}
  NcryptHandle& operator=(const NcryptHandle&) = delete;

  explicit operator bool() const { return handle_ != 0; }
  uint64_t Get() const { return handle_; }
  uint64_t* Receive();  // closes what is held
  void Close();

  // Keys in the software key store that live as long as this object. The first one's private part can be
  // exported.
  [[nodiscard]] int CreateKey(const char16_t* algorithm, int bits);  // 0 bits: the algorithm says it
  [[nodiscard]] int ImportKey(const char16_t* type, ByteView blob);

  [[nodiscard]] int AllowExport(uint32_t policy);
  [[nodiscard]] int ExportKey(const char16_t* type, ByteString& blob) const;

 private:
  uint64_t handle_ = 0;
};

}  // namespace tarn::pubkey
