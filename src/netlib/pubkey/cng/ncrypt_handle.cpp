/*
 * Owns one NCrypt object at a time and wraps the calls that create, import and export keys.
 * Receive gives the platform a place for a new handle, Close frees it, and zero means that nothing
 * is held. CreateKey and ImportKey open the key store just for their own duration.
 */
#include "netlib/pubkey/cng/ncrypt_handle.h"

#include <utility>

#include "netlib/crypto/cng/entry_points.h"

namespace tarn::pubkey {

using crypto::Cng;
using platform::NCryptExportPolicy;
using platform::NCryptFlag;

uint64_t* NcryptHandle::Receive() {
  Close();
  return &handle_;
}

void NcryptHandle::Close() {
  // The member is zeroed as the handle is passed on, so closing twice is harmless.
  if (handle_ != 0) Cng().ncrypt.FreeObject(std::exchange(handle_, 0));
}

int NcryptHandle::CreateKey(const char16_t* algorithm, int bits) {
  NcryptHandle store, key;
  if (int error = Cng().ncrypt.OpenStorageProvider(store.Receive(), platform::kSoftwareKeyStore))
    return error;
  if (int error = Cng().ncrypt.CreatePersistedKey(store.Get(), key.Receive(), algorithm, nullptr))
    return error;
  // Policy and length must be set before FinalizeKey, which completes the key.
  if (int error = key.AllowExport(NCryptExportPolicy::kAllowPlaintextExport)) return error;
  if (bits > 0)
    if (int error = Cng().ncrypt.SetProperty(key.Get(), u"Length", &bits, sizeof bits, 0)) return error;
  if (int error = Cng().ncrypt.FinalizeKey(key.Get())) return error;
  // The previous key moves into the local and is freed with it; a failure above leaves it held.
  std::swap(handle_, key.handle_);
  return 0;
}

int NcryptHandle::ImportKey(const char16_t* type, ByteView blob) {
  NcryptHandle store;
  if (int error = Cng().ncrypt.OpenStorageProvider(store.Receive(), platform::kSoftwareKeyStore))
    return error;
  // Receive closes the held key before the import starts, so unlike in CreateKey a refused blob
  // costs the old key.
  return Cng().ncrypt.ImportKey(store.Get(), type, nullptr, Receive(), blob.data(),
                                static_cast<uint32_t>(blob.size()), 0);
}

int NcryptHandle::AllowExport(uint32_t policy) {
  return Cng().ncrypt.SetProperty(handle_, u"Export Policy", &policy, sizeof policy, NCryptFlag::kPersist);
}

int NcryptHandle::ExportKey(const char16_t* type, ByteString& blob) const {
  uint32_t length = 0;
  if (int error = Cng().ncrypt.ExportKey(handle_, type, nullptr, 0, &length)) return error;
  if (int error = blob.SetLength(static_cast<int>(length))) return error;
  return Cng().ncrypt.ExportKey(handle_, type, blob.Bytes(), length, &length);
}

}  // namespace tarn::pubkey
