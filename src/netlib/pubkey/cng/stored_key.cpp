/*
 * Puts private keys under a name into a platform key store and gets them out again as blobs. Both
 * ways turn the name into UTF-16, open the store and then work on a key handle, and the first
 * error ends the work. An import sets the key's properties between ImportKey and FinalizeKey; an
 * export sets the migration password on the opened key before it asks for the blob.
 */
#include "netlib/pubkey/cng/stored_key.h"

#include <string_view>

#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/cng/entry_points.h"
#include "netlib/pubkey/cng/container_blob.h"
#include "netlib/pubkey/cng/ncrypt_handle.h"

namespace tarn::pubkey {

namespace {

// The platform's texts are UTF-16 with a zero at the end.
int Utf16Of(const char* text, ByteString& out) {
  return out.AssignUtf16FromCodePage(text, 0);
}

// Without a password this does nothing and returns 0, so both callers can call it for whatever
// store they use.
int SetMigrationPassword(const NcryptHandle& key, const char* text) {
  String password;
  password.MakeSecure();
  if (IsNullOrEmpty(text)) return 0;
  if (int error = Utf16Of(text, password)) return error;
  return crypto::Cng().ncrypt.SetProperty(key.Get(), u"PCP_MIGRATIONPASSWORD", password.Bytes(),
                                          static_cast<uint32_t>(password.Length()),
                                          platform::NCryptFlag::kPersist);
}

}  // namespace

int CngImportKeyByName(const CngStoredKey& stored, const KeyContainer& key, ByteView certificate) {
  constexpr uint32_t kMachineKey = 0x20, kDecrypts = 1, kSigns = 2, kMayLeave = 3;
  const bool is_rsa = key.kind == KeyContainer::kRsa;
  const bool is_chip = std::u16string_view(stored.store) == platform::kPlatformKeyStore;
  // The chip's store gets a policy of 0 where others get kMayLeave; there the migration password
  // is what lets the key out.
  const uint32_t policy = is_chip ? 0 : kMayLeave, usage = is_rsa ? kDecrypts : kSigns;
  // ImportKey leaves the key unfinished, because policy, usage and password have to be in place
  // before FinalizeKey completes it.
  const uint32_t flags = platform::NCryptFlag::kDoNotFinalize | (stored.is_machines ? kMachineKey : 0);
  const auto& ncrypt = crypto::Cng().ncrypt;
  NcryptHandle store, handle;
  String name, blob;
  blob.MakeSecure();
  // Converted before the store is opened, so a key that has no such blob fails without touching
  // the store.
  if (int error = KeyToCngPrivateBlob(key, blob)) return error;
  if (int error = Utf16Of(stored.name, name)) return error;
  if (int error = ncrypt.OpenStorageProvider(store.Receive(), stored.store)) return error;
  if (int error =
          ncrypt.ImportKey(store.Get(), is_rsa ? u"RSAPRIVATEBLOB" : u"ECCPRIVATEBLOB", name.Utf16(),
                           handle.Receive(), blob.Bytes(), static_cast<uint32_t>(blob.Length()), flags))
    return error;
  if (int error = handle.AllowExport(policy)) return error;
  if (int error = ncrypt.SetProperty(handle.Get(), u"Key Usage", &usage, sizeof usage,
                                     platform::NCryptFlag::kPersist))
    return error;
  if (int error = SetMigrationPassword(handle, stored.migration_password)) return error;
  if (int error = ncrypt.FinalizeKey(handle.Get())) return error;
  // The key is finished by now; an error from here on concerns its certificate alone.
  if (certificate.empty()) return 0;
  return ncrypt.SetProperty(handle.Get(), u"SmartCardKeyCertificate", certificate.data(),
                            static_cast<uint32_t>(certificate.size()), 0);
}

int CngExportKeyByName(const CngStoredKey& stored, const char16_t* blob_type, ByteString& blob) {
  NcryptHandle store, key;
  String name;
  const auto& ncrypt = crypto::Cng().ncrypt;
  if (int error = Utf16Of(stored.name, name)) return error;
  if (int error = ncrypt.OpenStorageProvider(store.Receive(), stored.store)) return error;
  if (int error = ncrypt.OpenKey(store.Get(), key.Receive(), name.Utf16())) return error;
  // Has to come before ExportKey, since a key on the chip is let out only with the password.
  if (int error = SetMigrationPassword(key, stored.migration_password)) return error;
  return key.ExportKey(blob_type, blob);
}

}  // namespace tarn::pubkey
