#include "netlib/pki/holder/capi_key.h"

#include <utility>

#include "netlib/base/text/numbers.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/errors.h"
#include "netlib/pubkey/cng/capi_key_blob.h"
#include "platform/crypto/advapi32.h"
#include "platform/errors.h"
#include "platform/modules/loaded_module.h"

namespace tarn::pki {

namespace {

using platform::CapiFlag;
using pubkey::KeyContainer;

template <auto kFunction>
using Function = platform::LoadedFunction<kFunction, 0>;

struct Functions : platform::LoadedModule {
  Functions() : LoadedModule("Advapi32.dll") { Load(); }
  Function<platform::CryptAcquireContextA> AcquireContext{this, "CryptAcquireContextA"};
  Function<platform::CryptReleaseContext> ReleaseContext{this, "CryptReleaseContext"};
  Function<platform::CryptImportKey> ImportKey{this, "CryptImportKey"};
  Function<platform::CryptDestroyKey> DestroyKey{this, "CryptDestroyKey"};
};
Functions& Capi() {
  static auto* functions = new Functions;
  return *functions;
}

int BlobOf(const KeyContainer& key, ByteString& blob) {
  if (key.kind == KeyContainer::kDsa) {
    pubkey::DsaKeyData dsa;
    if (int error = key.CopyDsaKey(dsa, false)) return error;
    return pubkey::CapiDsaKeyBlob(dsa, blob);
  }
  if (key.kind != KeyContainer::kRsa) return PkiError::kNoSuchForm;
  pubkey::RsaKeyData rsa;
  if (int error = key.CopyRsaKey(rsa, false)) return error;
  if (int error = rsa.AllocateParts()) return error;
  return pubkey::CapiRsaKeyBlob(rsa, blob);
}

int Fail(int code, const char* format, ByteString& text) {
  if (int error = text.Format(format, platform::GetLastError())) return error;
  return code;
}

}  // namespace

uint32_t CapiKey::ProviderType(std::string_view provider) {
  constexpr uint32_t kRsaFull = 1, kDss = 3, kRsaAes = 24;
  const size_t colon = provider.find(':');
  if (colon != provider.npos)
    return static_cast<uint32_t>(StrToInt(std::string(provider.substr(colon + 1)).c_str()));
  if (provider.find("AES") != provider.npos) return kRsaAes;
  return provider.find("DSS") != provider.npos ? kDss : kRsaFull;
}

int CapiKey::Import(const pubkey::KeyContainer& key, ByteString& error_text) {
  Release();
  String blob;
  blob.MakeSecure();
  uint32_t number = 0;
  if (int error = BlobOf(key, blob)) return error;
  if (int error = crypto::RandomGenerator::Process().GetBytes(&number, sizeof number)) return error;
  if (int error = container_.Format("pem_key_%u", number)) return error;

  type_ = ProviderType(key.kind == KeyContainer::kDsa ? "DSS" : "");
  for (uint32_t place : {uint32_t{0}, uint32_t{CapiFlag::kMachineKeySet}}) {
    flags_ = place;
    if (Capi().AcquireContext(&provider_, container_.Data(), nullptr, type_, place | CapiFlag::kNewKeySet) !=
        0)
      break;
  }
  if (provider_ == 0) {
    container_.Clear();
    return Fail(PkiError::kPlatformKeyFailed, "Could not acquire provider (error 0x%x).", error_text);
  }
  if (Capi().ImportKey(provider_, blob.Bytes(), static_cast<uint32_t>(blob.Length()), CapiFlag::kExportable,
                       &key_) != 0)
    return 0;
  const int code = platform::GetLastError();
  const int error = Fail(code != 0 ? code : int{PkiError::kPlatformKeyFailed},
                         "Could not import key (error 0x%x).", error_text);
  Release();
  return error;
}

// The key before its provider, then the container.
void CapiKey::Release() {
  if (key_ != 0) Capi().DestroyKey(std::exchange(key_, 0));
  if (provider_ != 0) Capi().ReleaseContext(std::exchange(provider_, 0), 0);
  platform::CryptoHandle none = 0;
  if (!container_.IsEmpty())
    Capi().AcquireContext(&none, container_.Data(), nullptr, type_, flags_ | CapiFlag::kDeleteKeySet);
  container_.Clear();
}

}  // namespace tarn::pki
