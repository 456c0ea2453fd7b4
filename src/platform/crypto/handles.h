// The objects behind the handles that the platform's crypto functions give out. A handle is a number that is
// never given out twice, so one that was closed, or that belongs to another kind of object, finds nothing.
// Any thread may call; an object itself serves one thread at a time unless its class says more.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "platform/crypto/key_bytes.h"
#include "platform/crypto/status.h"

namespace tarn::platform {

using CryptoHandle = uint64_t;  // 0 is none

class CryptoObject {
 public:
  virtual ~CryptoObject() = default;

  // A CryptoStatus: kNotSupported when this kind of object lacks the property.
  virtual int GetProperty(std::u16string_view, KeyBytes&) const { return CryptoStatus::kNotSupported; }
  virtual int SetProperty(std::u16string_view, std::span<const uint8_t>) {
    return CryptoStatus::kNotSupported;
  }
};

CryptoHandle AddCryptoObject(std::shared_ptr<CryptoObject> object);
std::shared_ptr<CryptoObject> FindCryptoObject(CryptoHandle handle);
void RemoveCryptoObject(CryptoHandle handle);

// Null when the handle is not of this kind.
template <typename Kind>
std::shared_ptr<Kind> CryptoObjectOf(CryptoHandle handle) {
  return std::dynamic_pointer_cast<Kind>(FindCryptoObject(handle));
}

// False when the handle is not of this kind. A call that still uses the object ends first.
template <typename Kind>
bool CloseCryptoObject(CryptoHandle handle) {
  if (CryptoObjectOf<Kind>(handle) == nullptr) return false;
  RemoveCryptoObject(handle);
  return true;
}

}  // namespace tarn::platform
