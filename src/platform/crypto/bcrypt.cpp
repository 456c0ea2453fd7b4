/*
 * Opens algorithms by name and serves the calls for properties, closing and random bytes. A name
 * picks a table row, whose function makes the provider; the caller gets a handle, by which
 * property calls find the object again and hold it by a shared pointer while they work. A test can
 * hide one name, which is checked when an algorithm is opened or a property set, so providers
 * already open stay open.
 */
#include "platform/crypto/bcrypt.h"

#include <algorithm>
#include <mutex>
#include <string>

#include "platform/crypto/entry_points.h"
#include "platform/crypto/providers.h"
#include "platform/system/random.h"

namespace tarn::platform {

namespace {

struct AlgorithmRow {
  std::u16string_view name;
  std::shared_ptr<AlgorithmProvider> (*open)(const char* libcrypto_name, uint32_t flags);
  const char* libcrypto_name;
};

// Names must match exactly, in case too. AES and XTS-AES share libcrypto's name and differ in the
// function that opens them.
constexpr AlgorithmRow kAlgorithms[] = {
    {u"SHA1", OpenDigestProvider, "SHA1"},       {u"SHA256", OpenDigestProvider, "SHA2-256"},
    {u"SHA384", OpenDigestProvider, "SHA2-384"}, {u"SHA512", OpenDigestProvider, "SHA2-512"},
    {u"MD5", OpenDigestProvider, "MD5"},         {u"AES", OpenCipherProvider, "AES"},
    {u"3DES", OpenCipherProvider, "DES-EDE3"},   {u"XTS-AES", OpenXtsProvider, "AES"},
    {u"DSA", OpenKeyPairProvider, "DSA"},        {u"DH", OpenKeyPairProvider, "DH"},
};

constexpr std::u16string_view kImplementation = u"Microsoft Primitive Provider";

std::mutex hidden_mutex;  // guards hidden_feature
// One name at a time, of an algorithm or a property; empty while nothing is hidden.
std::u16string hidden_feature;

}  // namespace

int BCryptOpenAlgorithmProvider(CryptoHandle* algorithm, const char16_t* name, const char16_t* implementation,
                                uint32_t flags) {
  // Null stands for the one implementation there is; naming another fails like an unknown
  // algorithm.
  if (implementation != nullptr && implementation != kImplementation) return CryptoStatus::kUnknownAlgorithm;
  const auto* row = std::ranges::find(kAlgorithms, name, &AlgorithmRow::name);
  if (row == std::end(kAlgorithms) || IsFeatureHidden(name)) return CryptoStatus::kUnknownAlgorithm;
  std::shared_ptr<AlgorithmProvider> provider = row->open(row->libcrypto_name, flags);
  // The name is known here, so a null provider is reported as a bad parameter. The handle is
  // written only on success.
  if (provider == nullptr) return CryptoStatus::kInvalidParameter;
  *algorithm = AddCryptoObject(std::move(provider));
  return CryptoStatus::kSuccess;
}

int BCryptCloseAlgorithmProvider(CryptoHandle algorithm, uint32_t) {
  return CloseCryptoObject<AlgorithmProvider>(algorithm) ? CryptoStatus::kSuccess
                                                         : CryptoStatus::kInvalidHandle;
}

int BCryptGetProperty(CryptoHandle object, const char16_t* name, uint8_t* value, uint32_t size,
                      uint32_t* length) {
  const std::shared_ptr<CryptoObject> found = FindCryptoObject(object);
  if (found == nullptr) return CryptoStatus::kInvalidHandle;
  KeyBytes bytes;
  if (int status = found->GetProperty(name, bytes)) return status;
  *length = static_cast<uint32_t>(bytes.size());
  // The length is set by now, so a call without a buffer succeeds as a query, and one with too
  // small a buffer still learns the size: for a 4-byte number and size 2, length becomes 4 and the
  // status kInvalidLength.
  if (value == nullptr) return CryptoStatus::kSuccess;
  if (size < bytes.size()) return CryptoStatus::kInvalidLength;
  std::ranges::copy(bytes, value);
  return CryptoStatus::kSuccess;
}

int BCryptSetProperty(CryptoHandle object, const char16_t* name, const void* value, uint32_t length) {
  const std::shared_ptr<CryptoObject> found = FindCryptoObject(object);
  if (found == nullptr) return CryptoStatus::kInvalidHandle;
  // The handle is tested first, so a hidden property on a closed handle still gives
  // kInvalidHandle.
  if (IsFeatureHidden(name)) return CryptoStatus::kNotSupported;
  return found->SetProperty(name, {static_cast<const uint8_t*>(value), length});
}

int BCryptDestroyKey(CryptoHandle key) {
  return CloseCryptoObject<AlgorithmKey>(key) ? CryptoStatus::kSuccess : CryptoStatus::kInvalidHandle;
}

int BCryptGenRandom(CryptoHandle algorithm, uint8_t* buffer, uint32_t length, uint32_t flags) {
  // The flags must equal this one value: a further bit is refused, and so is a provider's handle.
  if (algorithm != 0 || flags != BCryptFlag::kUseSystemPreferredRng) return CryptoStatus::kInvalidParameter;
  return RandomBytes(buffer, length) ? CryptoStatus::kSuccess : CryptoStatus::kFailed;
}

// Replaces a name hidden before, and the destructor clears whatever is there: these objects don't
// nest, so only one should live at a time.
HiddenFeature::HiddenFeature(const char16_t* name) {
  std::lock_guard lock(hidden_mutex);
  hidden_feature = name;
}

HiddenFeature::~HiddenFeature() {
  std::lock_guard lock(hidden_mutex);
  hidden_feature.clear();
}

bool IsFeatureHidden(std::u16string_view name) {
  std::lock_guard lock(hidden_mutex);
  // Without the first test, an empty name would count as hidden while nothing is.
  return !hidden_feature.empty() && hidden_feature == name;
}

std::span<const EntryPoint> BcryptEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<BCryptOpenAlgorithmProvider>("BCryptOpenAlgorithmProvider"),
      EntryPointOf<BCryptCloseAlgorithmProvider>("BCryptCloseAlgorithmProvider"),
      EntryPointOf<BCryptGetProperty>("BCryptGetProperty"),
      EntryPointOf<BCryptSetProperty>("BCryptSetProperty"),
      EntryPointOf<BCryptCreateHash>("BCryptCreateHash"),
      EntryPointOf<BCryptHashData>("BCryptHashData"),
      EntryPointOf<BCryptFinishHash>("BCryptFinishHash"),
      EntryPointOf<BCryptDuplicateHash>("BCryptDuplicateHash"),
      EntryPointOf<BCryptDestroyHash>("BCryptDestroyHash"),
      EntryPointOf<BCryptImportKey>("BCryptImportKey"),
      EntryPointOf<BCryptGenerateSymmetricKey>("BCryptGenerateSymmetricKey"),
      EntryPointOf<BCryptDestroyKey>("BCryptDestroyKey"),
      EntryPointOf<BCryptEncrypt>("BCryptEncrypt"),
      EntryPointOf<BCryptDecrypt>("BCryptDecrypt"),
      EntryPointOf<BCryptDeriveKeyPBKDF2>("BCryptDeriveKeyPBKDF2"),
      EntryPointOf<BCryptGenerateKeyPair>("BCryptGenerateKeyPair"),
      EntryPointOf<BCryptFinalizeKeyPair>("BCryptFinalizeKeyPair"),
      EntryPointOf<BCryptImportKeyPair>("BCryptImportKeyPair"),
      EntryPointOf<BCryptExportKey>("BCryptExportKey"),
      EntryPointOf<BCryptSignHash>("BCryptSignHash"),
      EntryPointOf<BCryptVerifySignature>("BCryptVerifySignature"),
      EntryPointOf<BCryptSecretAgreement>("BCryptSecretAgreement"),
      EntryPointOf<BCryptDeriveKey>("BCryptDeriveKey"),
      EntryPointOf<BCryptDestroySecret>("BCryptDestroySecret"),
      EntryPointOf<BCryptGenRandom>("BCryptGenRandom"),
  };
  // The span points into the table, which is static so that it outlasts the call.
  return kEntryPoints;
}

}  // namespace tarn::platform
