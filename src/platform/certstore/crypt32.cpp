/*
 * Turns handles into stores and certificate contexts and carries out the calls on them. A context
 * pairs a shared record with the store it came from, so both outlive the handles they were reached
 * by, and a property set through one context shows in the others of that record. The functions
 * look their handle up first or build a record from DER, work on the shared object, and report
 * failure through Refuse, which sets the last error and gives the 0 to return. Crypt32EntryPoints
 * lists what the module table offers.
 */
#include "platform/certstore/crypt32.h"

#include <openssl/sha.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "platform/certstore/certificate_records.h"
#include "platform/certstore/entry_points.h"
#include "platform/crypto/ncrypt.h"
#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

int Refuse(int error) {
  SetLastError(error);
  return 0;
}

// Names become folders: nothing that leads elsewhere.
bool IsStoreName(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) {
    return (c >= '0' && c <= '9') || (ToLowerAscii(c) >= 'a' && ToLowerAscii(c) <= 'z') || c == ' ' ||
           c == '-' || c == '_';
  });
}

// The flags are compared as a whole: 0x24000 leads to /var/lib, any other value to the user's
// home. A machine store "Root" lies in /var/lib/tarnconnect/certstores/Root on drive C.
std::string SystemStoreFolder(uint32_t flags, const std::string& name) {
  const std::string state = flags == CertStoreFlag::kMachine ? "/var/lib" : HomeFolder() + "/.local/share";
  return Machine::Current().DriveFolder('C') + state + "/tarnconnect/certstores/" + name;
}

// On entry length holds the room in value, on return the size needed, also when the call fails.
// For a SHA-1 digest and a length of 10 it becomes 20, nothing is copied and the error is
// kMoreData. Without a value the room doesn't matter.
int GiveProperty(const void* source, uint32_t size, void* value, uint32_t* length) {
  const uint32_t room = *length;
  *length = size;
  if (value == nullptr) return 1;
  if (room < size) return Refuse(SystemError::kMoreData);
  memcpy(value, source, size);
  return 1;
}

// 0 when it isn't there.
CryptoHandle OpenStoredKey(const CertKeyProvider& place) {
  // Both fields are read up to their first zero byte, so they must have one.
  const std::string_view store_name = place.provider, key_name = place.container;
  CryptoHandle store = 0, key = 0;
  if (NCryptOpenStorageProvider(&store, std::u16string(store_name.begin(), store_name.end()).c_str()) != 0)
    return 0;
  (void)NCryptOpenKey(store, &key, std::u16string(key_name.begin(), key_name.end()).c_str());
  // The provider is needed only to open the key, which has a handle of its own. If there is no
  // such key, that handle is still 0.
  NCryptFreeObject(store);
  return key;
}

// The store and the new context share one record. The context is made only after the store took
// the record, so on failure the caller has no handle to give back.
int Add(CryptoHandle store_handle, CertificateRecordPtr record, CryptoHandle* added) {
  const auto store = CryptoObjectOf<CertificateStore>(store_handle);
  if (store == nullptr) return Refuse(SystemError::kInvalidHandle);
  if (int error = store->Add(record)) return Refuse(error);
  if (added != nullptr) *added = AddContext(std::move(record), store);
  return 1;
}

}  // namespace

CryptoHandle CertOpenStore(uint32_t provider, uint32_t flags, const char* name) {
  // Each call makes a new, empty store; two memory stores never share records.
  if (provider == CertStoreProvider::kMemory) return AddCryptoObject(std::make_shared<CertificateStore>());
  if (provider != CertStoreProvider::kSystem || name == nullptr || !IsStoreName(name))
    return static_cast<CryptoHandle>(Refuse(SystemError::kFileNotFound));
  const std::string folder = SystemStoreFolder(flags, name);
  std::error_code failure;  // a folder that can't be reached isn't there
  // "MY" skips the test for a folder, so it opens before anything was ever saved in it.
  if (!EqualsIgnoreCase(std::string_view(name), "MY") && !std::filesystem::is_directory(folder, failure))
    return static_cast<CryptoHandle>(Refuse(SystemError::kFileNotFound));
  return AddCryptoObject(CertificateStore::OpenFolder(folder));
}

int CertCloseStore(CryptoHandle store, uint32_t) {
  return CloseCryptoObject<CertificateStore>(store) ? 1 : Refuse(SystemError::kInvalidHandle);
}

CryptoHandle CertFindCertificateInStore(CryptoHandle store_handle, CryptoHandle previous) {
  const auto store = CryptoObjectOf<CertificateStore>(store_handle);
  const auto last = CryptoObjectOf<CertificateContext>(previous);
  // Done before the store is checked, so the previous handle is used up even when the call fails.
  // The shared pointer in last still holds the record to go on from.
  if (last != nullptr) RemoveCryptoObject(previous);
  if (store == nullptr) return static_cast<CryptoHandle>(Refuse(SystemError::kInvalidHandle));
  const std::vector<CertificateRecordPtr> records = store->Records();
  auto next = records.begin();
  if (last != nullptr) {
    // Records are matched by pointer in a fresh copy of the list. If the last one was removed or
    // replaced meanwhile, it isn't found and the walk ends with kNotFound.
    next = std::ranges::find(records, last->record);
    if (next != records.end()) ++next;
  }
  if (next == records.end()) return static_cast<CryptoHandle>(Refuse(CertError::kNotFound));
  return AddContext(*next, store);
}

int CertAddCertificateContextToStore(CryptoHandle store, CryptoHandle context, uint32_t,
                                     CryptoHandle* added) {
  const auto source = CryptoObjectOf<CertificateContext>(context);
  if (source == nullptr) return Refuse(SystemError::kInvalidHandle);
  // A record of its own, not the source's, so that a property set later on one doesn't show in the
  // other. The key itself is shared.
  CertificateRecordPtr record = MakeRecord(source->record->der, source->record->key);
  {
    // Only the source needs its lock, as no other thread can see the new record yet.
    std::lock_guard lock(source->record->mutex);
    record->provider = source->record->provider;
  }
  return Add(store, std::move(record), added);
}

int CertAddEncodedCertificateToStore(CryptoHandle store, const uint8_t* der, uint32_t length, uint32_t,
                                     CryptoHandle* added) {
  CertificateRecordPtr record = MakeRecord({der, length});
  if (record == nullptr) return Refuse(CertError::kBadEncoding);
  return Add(store, std::move(record), added);
}

int CertDeleteCertificateFromStore(CryptoHandle context) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  if (found == nullptr) return Refuse(SystemError::kInvalidHandle);
  // The context is given back before the removal is tried, so its handle is gone even if that
  // fails or the certificate is in no store. The shared pointer in found keeps record and store
  // until the end.
  RemoveCryptoObject(context);
  const int error = found->store != nullptr ? found->store->Remove(found->record) : int{CertError::kNotFound};
  return error == 0 ? 1 : Refuse(error);
}

CryptoHandle CertCreateCertificateContext(const uint8_t* der, uint32_t length) {
  CertificateRecordPtr record = MakeRecord({der, length});
  if (record == nullptr) return static_cast<CryptoHandle>(Refuse(CertError::kBadEncoding));
  return AddContext(std::move(record), nullptr);
}

CryptoHandle CertDuplicateCertificateContext(CryptoHandle context) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  // A second handle for the same record and store; each of the two has to be freed.
  return found != nullptr ? AddContext(found->record, found->store) : 0;
}

int CertFreeCertificateContext(CryptoHandle context) {
  return CloseCryptoObject<CertificateContext>(context) ? 1 : Refuse(SystemError::kInvalidHandle);
}

int CertGetCertificateContextProperty(CryptoHandle context, uint32_t property, void* value,
                                      uint32_t* length) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  if (found == nullptr) return Refuse(SystemError::kInvalidHandle);
  CertificateRecord& record = *found->record;
  // Held until the return, because GiveProperty copies straight out of the provider.
  std::lock_guard lock(record.mutex);
  const bool has_container = record.provider.container[0] != 0;
  if (property == CertProperty::kSha1) {
    uint8_t digest[SHA_DIGEST_LENGTH];
    SHA1(record.der.data(), record.der.size(), digest);
    return GiveProperty(digest, sizeof digest, value, length);
  }
  // A key counts as present when the record holds it or when a container is named; whether that
  // container can be opened is only seen in CryptAcquireCertificatePrivateKey.
  if (property == CertProperty::kKeySpec && (record.key != nullptr || has_container)) {
    const uint32_t key_exchange = 1;
    return GiveProperty(&key_exchange, sizeof key_exchange, value, length);
  }
  if (property == CertProperty::kKeyProvider && has_container)
    return GiveProperty(&record.provider, sizeof record.provider, value, length);
  return Refuse(CertError::kNotFound);
}

int CertSetCertificateContextProperty(CryptoHandle context, uint32_t property, const void* value) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  if (found == nullptr) return Refuse(SystemError::kInvalidHandle);
  if (property != CertProperty::kKeyProvider) return Refuse(SystemError::kInvalidParameter);
  std::lock_guard lock(found->record->mutex);
  // A null value clears the provider, and with it the container's name that the key properties
  // depend on.
  found->record->provider =
      value != nullptr ? *static_cast<const CertKeyProvider*>(value) : CertKeyProvider();
  return 1;
}

int CryptAcquireCertificatePrivateKey(CryptoHandle context, CryptoHandle* key) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  if (found == nullptr) return Refuse(SystemError::kInvalidHandle);
  CertificateRecord& record = *found->record;
  CryptoHandle acquired = 0;
  // A key in the record goes before a named container. It is read without the lock because it
  // doesn't change once others can see the record; the provider can, so the other branch locks.
  if (record.key != nullptr) {
    acquired = AdoptNcryptKey(record.key);
  } else {
    std::lock_guard lock(record.mutex);
    acquired = OpenStoredKey(record.provider);
  }
  if (acquired == 0) return Refuse(CertError::kNoKey);
  *key = acquired;
  return 1;
}

std::vector<uint8_t> CertContextBytes(CryptoHandle context) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  return found != nullptr ? found->record->der : Bytes();
}

CryptoHandle CertContextStore(CryptoHandle context) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  // A new handle for the same store, not a copy of it. The caller closes it with CertCloseStore.
  return found != nullptr && found->store != nullptr ? AddCryptoObject(found->store) : 0;
}

std::span<const EntryPoint> Crypt32EntryPoints() {
  // Static, as the span that is returned only points to it. CertContextBytes and CertContextStore
  // are left out: they are called directly, not through the table.
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<CertOpenStore>("CertOpenStore"),
      EntryPointOf<CertCloseStore>("CertCloseStore"),
      EntryPointOf<CertFindCertificateInStore>("CertFindCertificateInStore"),
      EntryPointOf<CertAddCertificateContextToStore>("CertAddCertificateContextToStore"),
      EntryPointOf<CertAddEncodedCertificateToStore>("CertAddEncodedCertificateToStore"),
      EntryPointOf<CertDeleteCertificateFromStore>("CertDeleteCertificateFromStore"),
      EntryPointOf<CertCreateCertificateContext>("CertCreateCertificateContext"),
      EntryPointOf<CertDuplicateCertificateContext>("CertDuplicateCertificateContext"),
      EntryPointOf<CertFreeCertificateContext>("CertFreeCertificateContext"),
      EntryPointOf<CertGetCertificateContextProperty>("CertGetCertificateContextProperty"),
      EntryPointOf<CertSetCertificateContextProperty>("CertSetCertificateContextProperty"),
      EntryPointOf<CryptAcquireCertificatePrivateKey>("CryptAcquireCertificatePrivateKey"),
      EntryPointOf<CertGetCertificateChain>("CertGetCertificateChain"),
      EntryPointOf<CertVerifyCertificateChainPolicy>("CertVerifyCertificateChainPolicy"),
      EntryPointOf<PFXImportCertStore>("PFXImportCertStore"),
      EntryPointOf<PFXExportCertStore>("PFXExportCertStore"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
