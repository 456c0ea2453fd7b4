/*
 * Implements the NCrypt functions over a software store and a platform store of keys. A handle
 * leads to a KeyStore, a StoredKey or an agreed secret, and is resolved to the kind needed before
 * use. A key is created or imported, may be given properties, is finalised, and only then signs,
 * encrypts, agrees or is exported. A named key is also held by its store once final, and
 * NCryptOpenKey gives out copies of it. The arithmetic is left to the KeyPair inside, and byte
 * results go out through GiveOut.
 */
#include "platform/crypto/ncrypt.h"

#include <map>
#include <mutex>

#include "platform/crypto/entry_points.h"
#include "platform/crypto/key_pairs.h"
#include "platform/system/entry_point.h"

namespace tarn::platform {

namespace {

struct StoredKey;

struct KeyStore : CryptoObject {
  std::mutex mutex;  // guards keys
  std::map<std::u16string, std::shared_ptr<StoredKey>> keys;
};

std::mutex chip_mutex;  // guards chip
// Null while no PlatformKeyChip provides a store; opening the platform store then fails.
std::shared_ptr<KeyStore> chip;

std::shared_ptr<KeyStore> FindStore(std::u16string_view name) {
  if (name == kSoftwareKeyStore) {
    // Made on first use and held for the rest of the process, so named keys outlast the provider
    // handles.
    static const auto software = std::make_shared<KeyStore>();
    return software;
  }
  std::lock_guard lock(chip_mutex);
  return name == kPlatformKeyStore ? chip : nullptr;
}

std::u16string TextOf(ByteSpan value) {
  std::u16string text;
  // Joins the low byte first and drops zero units, so a terminator doesn't count: 41 00 42 00 00
  // 00 becomes "AB". An odd last byte is ignored.
  for (size_t i = 0; i + 1 < value.size(); i += 2)
    if (const int unit = value[i] | value[i + 1] << 8) text += static_cast<char16_t>(unit);
  return text;
}

// A key pair with what its store says about it.
struct StoredKey : CryptoObject {
  // Shared with the copies that NCryptOpenKey makes; the fields below belong to each copy.
  std::shared_ptr<KeyPair> pair;
  // Weak because the store owns its keys: a strong reference back would keep both alive in a
  // cycle.
  std::weak_ptr<KeyStore> store;
  std::u16string name;
  uint32_t export_policy = 0;
  std::u16string migration_password;
  bool is_final = false;
  bool may_migrate = false;  // the password was given again

  int SetProperty(std::u16string_view property, ByteSpan value) override {
    if (property == u"Export Policy" && value.size() == 4) {
      export_policy = KeyPolicy(value);
    } else if (property == u"PCP_MIGRATIONPASSWORD") {
      // Before finalisation the value becomes the password. Afterwards it is compared: a match
      // sets may_migrate, a mismatch changes nothing.
      if (is_final && TextOf(value) != migration_password) return CryptoStatus::kInvalidParameter;
      may_migrate = is_final;
      migration_password = TextOf(value);
    } else if (property != u"Key Usage" && property != u"SmartCardKeyCertificate") {
      // An export policy that isn't four bytes long ends up here too. The two properties excluded
      // above are accepted without being stored.
      return pair->SetProperty(property, value);
    }
    return CryptoStatus::kSuccess;
  }

  int GetProperty(std::u16string_view property, KeyBytes& value) const override {
    if (property != u"Export Policy") return CryptoStatus::kNotSupported;
    // The least significant byte first, as KeyPolicy reads it: a policy of 2 becomes 02 00 00 00.
    for (int shift = 0; shift < 32; shift += 8) value.push_back(static_cast<uint8_t>(export_policy >> shift));
    return CryptoStatus::kSuccess;
  }

  bool MayExportPrivatePart() const {
    return (export_policy & NCryptExportPolicy::kAllowPlaintextExport) != 0 || may_migrate;
  }

  static uint32_t KeyPolicy(ByteSpan value) {
    // Needs four bytes, which SetProperty checks. The last is widened first, since as an int
    // shifted by 24 it could reach the sign bit.
    return value[0] | value[1] << 8 | value[2] << 16 | static_cast<uint32_t>(value[3]) << 24;
  }
};

// A key with a name stays in its store, once it is finalised.
void Keep(const std::shared_ptr<StoredKey>& key) {
  const auto store = key->store.lock();
  // AddKey calls this for keys that arrive final, NCryptFinalizeKey for the others; a key that
  // isn't ready or has no name is passed over.
  if (store == nullptr || key->name.empty() || !key->is_final) return;
  std::lock_guard lock(store->mutex);
  // A later key of the same name replaces the earlier one.
  store->keys[key->name] = key;
}

int AddKey(std::shared_ptr<StoredKey> key, const std::shared_ptr<KeyStore>& store, const char16_t* name,
           CryptoHandle* handle) {
  // Store and name must be set before Keep, which reads both, and Keep must run before the key is
  // moved into the handle table.
  key->store = store;
  if (name != nullptr) key->name = name;
  Keep(key);
  *handle = AddCryptoObject(std::move(key));
  return CryptoStatus::kSuccess;
}

const KeyPairAlgorithm* const kAlgorithms[] = {&kRsaAlgorithm, &kEccAlgorithm};

RsaWrapping WrappingOf(const NCryptPadding* padding, uint32_t flags) {
  RsaWrapping wrapping;
  // The flags alone choose the kind. If several are set, the last one tested wins; with none it
  // stays kNone.
  if ((flags & NCryptFlag::kNoPadding) != 0) wrapping.kind = RsaWrapping::kBare;
  if ((flags & NCryptFlag::kPkcs1) != 0) wrapping.kind = RsaWrapping::kPkcs1;
  if ((flags & NCryptFlag::kOaep) != 0) wrapping.kind = RsaWrapping::kOaep;
  if ((flags & NCryptFlag::kPss) != 0) wrapping.kind = RsaWrapping::kPss;
  if (padding == nullptr) return wrapping;
  if (padding->hash != nullptr) wrapping.hash = padding->hash;
  // Hash and label are views of the caller's memory, so the wrapping is good only during the call.
  wrapping.label = {padding->label, padding->label_length};
  wrapping.salt_length = static_cast<int>(padding->salt_length);
  return wrapping;
}

// Returns a reference of its own, so the pair survives if another thread closes the handle during
// an operation.
std::shared_ptr<KeyPair> UsablePair(CryptoHandle handle) {
  const auto key = CryptoObjectOf<StoredKey>(handle);
  return key != nullptr && key->is_final ? key->pair : nullptr;
}

// Runs one of KeyPair's operations that turn bytes into others.
int Transform(int (KeyPair::*operation)(const RsaWrapping&, ByteSpan, KeyBytes&) const, CryptoHandle key,
              const RsaWrapping& wrapping, ByteSpan input, uint8_t* output, uint32_t size, uint32_t* result) {
  const std::shared_ptr<KeyPair> pair = UsablePair(key);
  if (pair == nullptr) return CryptoStatus::kInvalidHandle;
  // With a null output the operation isn't run, and this buffer only reports the greatest length,
  // 64 for a P-256 signature. Otherwise the operation fills in the real result, and GiveOut
  // reports its length.
  KeyBytes made(pair->OutputLength());
  if (output != nullptr)
    if (int status = (*pair.*operation)(wrapping, input, made)) return status;
  return GiveOut(made, output, size, result);
}

}  // namespace

int NCryptOpenStorageProvider(CryptoHandle* provider, const char16_t* name) {
  std::shared_ptr<KeyStore> store = FindStore(name);
  if (store == nullptr) return CryptoStatus::kUnknownAlgorithm;
  *provider = AddCryptoObject(std::move(store));
  return CryptoStatus::kSuccess;
}

int NCryptFreeObject(CryptoHandle object) {
  const bool closed =
      CloseCryptoObject<StoredKey>(object) || CloseCryptoObject<KeyStore>(object) || CloseSecret(object);
  return closed ? CryptoStatus::kSuccess : CryptoStatus::kInvalidHandle;
}

int NCryptCreatePersistedKey(CryptoHandle provider, CryptoHandle* key, const char16_t* algorithm,
                             const char16_t* name) {
  const auto store = CryptoObjectOf<KeyStore>(provider);
  if (store == nullptr) return CryptoStatus::kInvalidHandle;
  auto made = std::make_shared<StoredKey>();
  const std::u16string_view wanted = algorithm;
  // Any name but RSA's goes to the elliptic curves, where one without a curve gives null and so
  // kUnknownAlgorithm.
  const KeyPairAlgorithm* row = wanted == kRsaAlgorithm.name ? &kRsaAlgorithm : &kEccAlgorithm;
  made->pair = row->create(wanted, 0);
  if (made->pair == nullptr) return CryptoStatus::kUnknownAlgorithm;
  // The key isn't final yet, so its store doesn't hold it until NCryptFinalizeKey.
  return AddKey(std::move(made), store, name, key);
}

int NCryptFinalizeKey(CryptoHandle key) {
  const auto found = CryptoObjectOf<StoredKey>(key);
  if (found == nullptr || found->is_final) return CryptoStatus::kInvalidHandle;
  if (int status = found->pair->Finalize()) return status;
  // Must be set before Keep, which passes over unfinished keys. It also makes a second
  // finalisation fail.
  found->is_final = true;
  Keep(found);
  return CryptoStatus::kSuccess;
}

int NCryptOpenKey(CryptoHandle provider, CryptoHandle* key, const char16_t* name) {
  const auto store = CryptoObjectOf<KeyStore>(provider);
  if (store == nullptr) return CryptoStatus::kInvalidHandle;
  // Held while the key is copied and given its handle. The handle table's mutex is thus taken
  // inside this one; handles.cpp never takes a store's mutex, so the two can't deadlock.
  std::lock_guard lock(store->mutex);
  const auto found = store->keys.find(name);
  if (found == store->keys.end()) return CryptoStatus::kInvalidParameter;
  *key = AddCryptoObject(std::make_shared<StoredKey>(*found->second));  // each handle needs the password
  return CryptoStatus::kSuccess;
}

int NCryptDeleteKey(CryptoHandle key) {
  const auto found = CryptoObjectOf<StoredKey>(key);
  if (found == nullptr) return CryptoStatus::kInvalidHandle;
  // If the store is gone, only the handle is left to close. Erasing the empty name of an unnamed
  // key finds nothing, and copies opened earlier still work through the pair they share.
  if (const auto store = found->store.lock()) {
    std::lock_guard lock(store->mutex);
    store->keys.erase(found->name);
  }
  RemoveCryptoObject(key);
  return CryptoStatus::kSuccess;
}

int NCryptSetProperty(CryptoHandle object, const char16_t* name, const void* value, uint32_t length,
                      uint32_t) {
  const auto found = CryptoObjectOf<StoredKey>(object);
  if (found == nullptr) return CryptoStatus::kInvalidHandle;
  return found->SetProperty(name, {static_cast<const uint8_t*>(value), length});
}

int NCryptGetProperty(CryptoHandle object, const char16_t* name, uint8_t* value, uint32_t size,
                      uint32_t* length) {
  const auto found = CryptoObjectOf<StoredKey>(object);
  if (found == nullptr) return CryptoStatus::kInvalidHandle;
  KeyBytes bytes;
  if (int status = found->GetProperty(name, bytes)) return status;
  return GiveOut(bytes, value, size, length);
}

int NCryptImportKey(CryptoHandle provider, const char16_t* type, const char16_t* name, CryptoHandle* key,
                    const uint8_t* blob, uint32_t length, uint32_t flags) {
  const auto store = CryptoObjectOf<KeyStore>(provider);
  if (store == nullptr) return CryptoStatus::kInvalidHandle;
  auto made = std::make_shared<StoredKey>();
  for (const KeyPairAlgorithm* algorithm : kAlgorithms)
    if (made->pair == nullptr) made->pair = algorithm->import(type, {blob, length});
  if (made->pair == nullptr) return CryptoStatus::kInvalidParameter;
  // With kDoNotFinalize the caller can still set a migration password first. NCryptFinalizeKey
  // then keeps the imported numbers of an elliptic curve key, since Finalize finds a pair in
  // place.
  made->is_final = (flags & NCryptFlag::kDoNotFinalize) == 0;
  return AddKey(std::move(made), store, name, key);
}

CryptoHandle AdoptNcryptKey(const std::shared_ptr<EVP_PKEY>& pair) {
  auto made = std::make_shared<StoredKey>();
  for (const KeyPairAlgorithm* algorithm : kAlgorithms)
    if (made->pair == nullptr) made->pair = algorithm->adopt(pair);
  // The numbers exist already. Without a store or a name, the key lasts only as long as its handle
  // and the calls using it.
  made->is_final = true;
  return made->pair != nullptr ? AddCryptoObject(std::move(made)) : 0;
}

int NCryptExportKey(CryptoHandle key, const char16_t* type, uint8_t* output, uint32_t size,
                    uint32_t* result) {
  const auto found = CryptoObjectOf<StoredKey>(key);
  if (found == nullptr || !found->is_final) return CryptoStatus::kInvalidHandle;
  // Goes by the type's name: "ECCPUBLICBLOB" needs no permission, while a type without PUBLIC in
  // it counts as private.
  const bool is_public = std::u16string_view(type).find(u"PUBLIC") != std::u16string_view::npos;
  if (!is_public && !found->MayExportPrivatePart()) return CryptoStatus::kNotSupported;
  KeyBytes blob;
  if (int status = found->pair->Export(type, blob)) return status;
  return GiveOut(blob, output, size, result);
}

int NCryptSignHash(CryptoHandle key, const NCryptPadding* padding, const uint8_t* digest, uint32_t length,
                   uint8_t* signature, uint32_t size, uint32_t* result, uint32_t flags) {
  return Transform(&KeyPair::Sign, key, WrappingOf(padding, flags), {digest, length}, signature, size,
                   result);
}

int NCryptVerifySignature(CryptoHandle key, const NCryptPadding* padding, const uint8_t* digest,
                          uint32_t length, const uint8_t* signature, uint32_t signature_length,
                          uint32_t flags) {
  const std::shared_ptr<KeyPair> pair = UsablePair(key);
  if (pair == nullptr) return CryptoStatus::kInvalidHandle;
  return pair->Verify(WrappingOf(padding, flags), {digest, length}, {signature, signature_length});
}

int NCryptEncrypt(CryptoHandle key, const uint8_t* data, uint32_t length, const NCryptPadding* padding,
                  uint8_t* output, uint32_t size, uint32_t* result, uint32_t flags) {
  return Transform(&KeyPair::Encrypt, key, WrappingOf(padding, flags), {data, length}, output, size, result);
}

int NCryptDecrypt(CryptoHandle key, const uint8_t* data, uint32_t length, const NCryptPadding* padding,
                  uint8_t* output, uint32_t size, uint32_t* result, uint32_t flags) {
  return Transform(&KeyPair::Decrypt, key, WrappingOf(padding, flags), {data, length}, output, size, result);
}

int NCryptSecretAgreement(CryptoHandle own_key, CryptoHandle peer_key, CryptoHandle* secret) {
  // Both keys must be final; the peer may be an imported public key.
  const std::shared_ptr<KeyPair> own = UsablePair(own_key), peer = UsablePair(peer_key);
  return own != nullptr && peer != nullptr ? AgreeOnSecret(*own, *peer, secret)
                                           : int{CryptoStatus::kInvalidHandle};
}

int NCryptDeriveKey(CryptoHandle secret, const char16_t* function, const KdfBufferList* parameters,
                    uint8_t* key, uint32_t size, uint32_t* result) {
  return DeriveKey(secret, function, parameters, key, size, result);
}

PlatformKeyChip::PlatformKeyChip() {
  std::lock_guard lock(chip_mutex);
  chip = std::make_shared<KeyStore>();
}

PlatformKeyChip::~PlatformKeyChip() {
  std::lock_guard lock(chip_mutex);
  // Provider handles still open keep their store alive; only new ones can't be opened.
  chip.reset();
}

std::span<const EntryPoint> NcryptEntryPoints() {
  // Static, so the span returned stays valid after the call.
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<NCryptOpenStorageProvider>("NCryptOpenStorageProvider"),
      EntryPointOf<NCryptFreeObject>("NCryptFreeObject"),
      EntryPointOf<NCryptCreatePersistedKey>("NCryptCreatePersistedKey"),
      EntryPointOf<NCryptFinalizeKey>("NCryptFinalizeKey"),
      EntryPointOf<NCryptOpenKey>("NCryptOpenKey"),
      EntryPointOf<NCryptDeleteKey>("NCryptDeleteKey"),
      EntryPointOf<NCryptSetProperty>("NCryptSetProperty"),
      EntryPointOf<NCryptGetProperty>("NCryptGetProperty"),
      EntryPointOf<NCryptImportKey>("NCryptImportKey"),
      EntryPointOf<NCryptExportKey>("NCryptExportKey"),
      EntryPointOf<NCryptSignHash>("NCryptSignHash"),
      EntryPointOf<NCryptVerifySignature>("NCryptVerifySignature"),
      EntryPointOf<NCryptEncrypt>("NCryptEncrypt"),
      EntryPointOf<NCryptDecrypt>("NCryptDecrypt"),
      EntryPointOf<NCryptSecretAgreement>("NCryptSecretAgreement"),
      EntryPointOf<NCryptDeriveKey>("NCryptDeriveKey"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
