#include "netlib/pki/holder/platform_form.h"

#include "netlib/pki/errors.h"
#include "netlib/pki/holder/system_store.h"
#include "platform/errors.h"

namespace tarn::pki {

namespace {

int AddTo(const PlatformStore& store, const X509Certificate& certificate, platform::CryptoHandle* added) {
  return Crypt32().AddEncoded(store.Get(), certificate.der.Bytes(),
                              static_cast<uint32_t>(certificate.der.Length()),
                              platform::CertDisposition::kReplace, added);
}

}  // namespace

int PlatformForm::Prepare(const CertRefList& list, ByteString& error_text) {
  if (certificate_) return 0;
  const CertRef* item = list.Current();
  const X509Certificate* own = list.CurrentCertificate();
  if (own == nullptr && list.HasPrivateKey())
    return key_.Provider() != 0 ? 0 : key_.Import(*list.CurrentKey(), error_text);
  if (own == nullptr) {
    if (int error = error_text.AssignSz("A certificate must be specified prior to this operation."))
      return error;
    return PkiError::kNotFound;
  }
  if (item->HasPrivateKey()) {
    // The user's own file first: an RSASSA-PSS key loses in a new one what it is for. But the platform knows fewer
    // ciphers, and takes the first of several keys.
    const Pkcs12Pfx* pfx = item->Get<Pkcs12Pfx>();
    if (pfx == nullptr || ImportPfx(*pfx, *own, error_text) != 0) {
      Pkcs12Pfx made;
      if (int error = Pkcs12Build(*own, *item->GetKey(), {}, {}, made.der)) return error;
      if (int error = ImportPfx(made, *own, error_text)) return error;
    }
  } else {
    store_ = PlatformStore(Crypt32().OpenStore(platform::CertStoreProvider::kMemory, 0, nullptr));
    platform::CryptoHandle added = 0;
    if (!store_ || AddTo(store_, *own, &added) == 0) {
      const int code = platform::GetLastError();
      if (int error = error_text.Format("Cannot add certificate to store (error 0x%x).", code)) return error;
      return code != 0 ? code : int{PkiError::kUnsupported};
    }
    certificate_ = PlatformCertificate(added);
  }
  for (const X509Certificate* other : list.Certificates())
    if (!(other->der == own->der)) (void)AddTo(store_, *other, nullptr);
  return 0;
}

int PlatformForm::ImportPfx(const Pkcs12Pfx& pfx, const X509Certificate& own, ByteString& error_text) {
  constexpr uint32_t kExportable = 1;
  const auto length = static_cast<uint32_t>(pfx.der.Length());
  platform::CryptoHandle imported =
      Crypt32().ImportPfx(pfx.der.Bytes(), length, pfx.password.Data(), kExportable);
  if (imported == 0 && pfx.password.IsEmpty())
    imported = Crypt32().ImportPfx(pfx.der.Bytes(), length, nullptr, kExportable);
  store_ = PlatformStore(imported);
  if (!store_) {
    if (int error = error_text.Format("The certificate store could not be opened. (error 0x%x).",
                                      platform::GetLastError()))
      return error;
    return PkiError::kUnsupported;
  }
  const SystemStoreQuery query = {.store_type = 0, .name = {}, .encoded = own.der, .needs_key = true};
  return FindInPlatformStore(store_, query, certificate_, error_text);
}

void PlatformForm::Keep(PlatformCertificate certificate) {
  store_ = PlatformStore(platform::CertContextStore(certificate.Get()));
  certificate_ = std::move(certificate);
}

void PlatformForm::CopyFrom(const PlatformForm& other) {
  Release();
  if (other.certificate_) Keep(other.certificate_.Duplicate());
}

void PlatformForm::Release() {
  certificate_.Free();
  store_.Close();
  key_.Release();
}

}  // namespace tarn::pki
