/*
 * Checks when key material may leave a key store and which blobs may enter it. Keys are created in
 * a store, finalized, and then exported or imported as blobs whose layout the cases build or take
 * apart by hand. Export and Allow stop a case at the first failure, so the later checks can rely
 * on their work.
 */
#include "platform/crypto/ncrypt.h"

#include <doctest/doctest.h>

#include <string>

#include "platform/crypto/bcrypt.h"
#include "platform/crypto/key_blob.h"

using namespace tarn::platform;

namespace {

CryptoHandle OpenStore(const char16_t* name = kSoftwareKeyStore) {
  CryptoHandle store = 0;
  REQUIRE(NCryptOpenStorageProvider(&store, name) == CryptoStatus::kSuccess);
  return store;
}

KeyBytes Export(CryptoHandle key, const char16_t* type) {
  // Asks twice: without a buffer the call gives only the length, which then sizes the blob.
  uint32_t length = 0;
  REQUIRE(NCryptExportKey(key, type, nullptr, 0, &length) == CryptoStatus::kSuccess);
  KeyBytes blob(length);
  REQUIRE(NCryptExportKey(key, type, blob.data(), length, &length) == CryptoStatus::kSuccess);
  return blob;
}

void Allow(CryptoHandle key, uint32_t policy) {
  REQUIRE(NCryptSetProperty(key, u"Export Policy", &policy, 4, 0) == CryptoStatus::kSuccess);
}

}  // namespace

TEST_CASE("a private key leaves its store only when its policy allows that") {
  const CryptoHandle store = OpenStore();
  CryptoHandle key = 0, copy = 0;
  uint32_t length = 0;
  REQUIRE(NCryptCreatePersistedKey(store, &key, u"ECDSA_P384", nullptr) == CryptoStatus::kSuccess);
  // Until it is finalized, a new key doesn't count as a valid handle for export, not even for its
  // public half.
  CHECK(NCryptExportKey(key, u"ECCPUBLICBLOB", nullptr, 0, &length) == CryptoStatus::kInvalidHandle);
  REQUIRE(NCryptFinalizeKey(key) == CryptoStatus::kSuccess);
  CHECK(NCryptExportKey(key, u"ECCPRIVATEBLOB", nullptr, 0, &length) == CryptoStatus::kNotSupported);
  Allow(key, NCryptExportPolicy::kAllowPlaintextExport);
  KeyBytes blob = Export(key, u"ECCPRIVATEBLOB");
  // A header of 8 bytes, magic and length, then X, Y and the private number with 48 bytes each:
  // 152 in all.
  CHECK(blob.size() == 8 + 3 * 48);
  CHECK(std::string(blob.begin(), blob.begin() + 4) == "ECS4");

  const KeyBytes public_blob = Export(key, u"ECCPUBLICBLOB");
  // Wipes X and Y but leaves the private number. The copy must still export the same public blob,
  // so import can't have kept the zeros.
  std::fill(blob.begin() + 8, blob.begin() + 8 + 2 * 48, uint8_t{0});  // the point is computed
  REQUIRE(NCryptImportKey(store, u"ECCPRIVATEBLOB", nullptr, &copy, blob.data(),
                          static_cast<uint32_t>(blob.size()), 0) == CryptoStatus::kSuccess);
  CHECK(Export(copy, u"ECCPUBLICBLOB") == public_blob);
  for (const CryptoHandle handle : {key, copy, store})
    CHECK(NCryptFreeObject(handle) == CryptoStatus::kSuccess);
  CHECK(NCryptFreeObject(key) == CryptoStatus::kInvalidHandle);
}

TEST_CASE("a damaged blob makes no key") {
  const CryptoHandle store = OpenStore();
  CryptoHandle key = 0;
  KeyBlobWriter rsa;
  rsa.Add(KeyBlobMagic::kRsaPublic);
  // The fields after the magic are bit length, exponent size, modulus size and two prime sizes. In
  // 32 bits, 24 + 3 + 0xFFFFFFF0 wraps around to 11, which would seem to fit into the 24 bytes
  // given.
  for (const uint32_t field : {1024u, 3u, 0xFFFFFFF0u, 0u, 0u}) rsa.Add(field);
  CHECK(NCryptImportKey(store, u"RSAPUBLICBLOB", nullptr, &key, rsa.Blob().data(), 24, 0) ==
        CryptoStatus::kInvalidParameter);
  const KeyBytes off_curve = [] {
    KeyBlobWriter blob;
    blob.Add(BlobMagic("ECS1"));
    blob.Add(uint32_t{32});
    // The size is right, 8 + 64 = 72 bytes, so it is the point itself that must be refused.
    blob.Add(KeyBytes(64, 7));
    return blob.Blob();
  }();
  CHECK(NCryptImportKey(store, u"ECCPUBLICBLOB", nullptr, &key, off_curve.data(), 72, 0) ==
        CryptoStatus::kInvalidParameter);
  NCryptFreeObject(store);
}

TEST_CASE("a key of the machine's chip is exported with its password only") {
  CryptoHandle none = 0;
  // The platform store can't be opened before a PlatformKeyChip exists, so chip has to be declared
  // ahead of the store.
  CHECK(NCryptOpenStorageProvider(&none, kPlatformKeyStore) != CryptoStatus::kSuccess);
  PlatformKeyChip chip;
  const CryptoHandle store = OpenStore(kPlatformKeyStore);
  const std::u16string password = u"secret", wrong = u"guess";
  auto set_password = [](CryptoHandle key, const std::u16string& text) {
    // The length is in bytes and includes the closing zero: "secret" takes 2 * 6 + 2 = 14.
    return NCryptSetProperty(key, u"PCP_MIGRATIONPASSWORD", text.c_str(),
                             static_cast<uint32_t>(2 * text.size() + 2), NCryptFlag::kPersist);
  };
  CryptoHandle made = 0, opened = 0;
  uint32_t length = 0;
  REQUIRE(NCryptCreatePersistedKey(store, &made, u"ECDSA_P256", u"mine") == CryptoStatus::kSuccess);
  // On a key not yet finalized this sets the password. On the opened key below, the same property
  // has to match it and thereby unlocks the export.
  REQUIRE(set_password(made, password) == CryptoStatus::kSuccess);
  REQUIRE(NCryptFinalizeKey(made) == CryptoStatus::kSuccess);
  // Freeing the handle leaves the named key in the store, where it is opened again.
  NCryptFreeObject(made);

  REQUIRE(NCryptOpenKey(store, &opened, u"mine") == CryptoStatus::kSuccess);
  CHECK(set_password(opened, wrong) != CryptoStatus::kSuccess);
  CHECK(NCryptExportKey(opened, u"ECCPRIVATEBLOB", nullptr, 0, &length) == CryptoStatus::kNotSupported);
  CHECK(set_password(opened, password) == CryptoStatus::kSuccess);
  // Three numbers of 32 bytes behind the header of 8.
  CHECK(Export(opened, u"ECCPRIVATEBLOB").size() == 104);
  // Unlike freeing, this removes the key from the store, so its name can't be opened any more.
  CHECK(NCryptDeleteKey(opened) == CryptoStatus::kSuccess);
  CHECK(NCryptOpenKey(store, &opened, u"mine") != CryptoStatus::kSuccess);
  NCryptFreeObject(store);
}
