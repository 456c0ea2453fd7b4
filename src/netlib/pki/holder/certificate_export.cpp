// A selected certificate and its key on their way into the platform's stores, and out of them.
#include "netlib/base/text/hex.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/holder/system_store.h"
#include "netlib/pubkey/cng/container_blob.h"
#include "netlib/pubkey/cng/stored_key.h"
#include "platform/crypto/ncrypt.h"
#include "platform/errors.h"

namespace tarn::pki {

namespace {

using platform::CertKeyProvider;

bool FitsChip(const KeyContainer& key) {
  return key.kind == KeyContainer::kRsa || key.kind == KeyContainer::kEllipticCurve;
}

std::string WithPlatformError(const char* text) {
  String whole;
  (void)whole.Format("%s (error 0x%x).", text, platform::GetLastError());
  return whole.Data();
}

// 32 digits that no other key has.
int NewKeyName(String& name) {
  uint8_t bytes[16];
  if (int error = crypto::RandomGenerator::Process().GetBytes(bytes, sizeof bytes)) return error;
  if (int error = BytesAppendHex(name, bytes, sizeof bytes)) return error;
  StrToUpperAscii(name);
  return 0;
}

}  // namespace

int CertificateOwnerBase::ExportToSystemStore(const SystemStoreTarget& target) {
  PlatformStore system_store;
  PlatformCertificate in_chip;
  String text;
  if (OpenSystemStore(target.store_type, target.store, system_store, text) != 0)
    return SetError(PkiError::kUnsupported, WithPlatformError("Cannot open certificate store").c_str());
  if (list.CurrentCertificate() == nullptr && platform_form.Certificate() == 0)
    return SetError(PkiError::kNotFound, WithPlatformError("The certificate could not be found").c_str());
  const bool uses_chip = target.key_store == SystemStoreTarget::kKeyChip && list.HasPrivateKey();
  if (uses_chip) {
    if (int error = PutKeyIntoChip(target, in_chip)) return error;
  } else if (int error = platform_form.Prepare(list, text)) {
    return SetError(error, text.Data());
  }
  const platform::CryptoHandle certificate = uses_chip ? in_chip.Get() : platform_form.Certificate();
  if (Crypt32().AddContext(system_store.Get(), certificate, platform::CertDisposition::kReplace, nullptr) !=
      0)
    return 0;
  return SetError(PkiError::kNoCertificate, WithPlatformError("Cannot add certificate to store").c_str());
}

int CertificateOwnerBase::PutKeyIntoChip(const SystemStoreTarget& target, PlatformCertificate& certificate) {
  const KeyContainer& key = *list.CurrentKey();
  const String& der = list.CurrentCertificate()->der;
  CertKeyProvider place{};
  String name;
  if (!FitsChip(key))
    return SetError(
        PkiError::kNoSuchForm,
        WithPlatformError("Cannot add the private key to TPM: Only support RSA or ECDSA format.").c_str());
  if (int error = NewKeyName(name)) return error;
  name.View().copy(place.container, sizeof place.container - 1);
  std::string_view(SystemStoreTarget::kKeyChip).copy(place.provider, sizeof place.provider - 1);
  certificate =
      PlatformCertificate(Crypt32().CreateContext(der.Bytes(), static_cast<uint32_t>(der.Length())));
  if (!certificate ||
      Crypt32().SetProperty(certificate.Get(), platform::CertProperty::kKeyProvider, &place) == 0)
    return SetError(PkiError::kNotFound, WithPlatformError("The certificate could not be found").c_str());
  const int error = pubkey::CngImportKeyByName({.name = name.Data(),
                                                .store = platform::kPlatformKeyStore,
                                                .migration_password = target.migration_password,
                                                .is_machines = target.store_type == StoreType::kMachine},
                                               key, der);
  return error != 0 ? SetError(error, WithPlatformError("Cannot add the private key to TPM.").c_str()) : 0;
}

int CertificateOwnerBase::Export(const CertKeyExportOptions& options, const char* migration_password,
                                 ByteString& out) {
  const bool is_elsewhere = StoreType::IsSystemStore(store_type) && options.with_private_key &&
                            !list.HasPrivateKey() && platform_form.Certificate() != 0;
  if (is_elsewhere && !IsNullOrEmpty(migration_password))
    if (int error = FetchKeyFromChip(options.password, migration_password)) return error;
  static const CertRef nothing;
  const CertRef* item = list.Current();
  String text;
  const int error = CertKeyExport(item != nullptr ? *item : nothing, options, out, &text);
  return error != 0 ? SetError(error, text.Data()) : 0;
}

int CertificateOwnerBase::FetchKeyFromChip(std::string_view password, const char* migration_password) {
  CertKeyProvider place{};
  uint32_t length = sizeof place;
  const KeyContainer* public_key = list.CurrentKey();
  if (public_key == nullptr ||
      Crypt32().GetProperty(platform_form.Certificate(), platform::CertProperty::kKeyProvider, &place,
                            &length) == 0)
    return PkiError::kUnsupported;
  if (!FitsChip(*public_key))
    return SetError(PkiError::kNoSuchForm,
                    "Cannot export the TPM private key: Only RSA or ECDSA formats are supported.");
  const char16_t* type = public_key->kind == KeyContainer::kRsa ? u"RSAPRIVATEBLOB" : u"ECCPRIVATEBLOB";
  KeyContainer key;
  String blob, der;
  Pkcs12Pfx pfx;
  blob.MakeSecure();
  if (int error = pubkey::CngExportKeyByName({.name = place.container,
                                              .store = platform::kPlatformKeyStore,
                                              .migration_password = migration_password},
                                             type, blob))
    return error;
  if (int error = pubkey::KeyFromCngBlob(blob, key)) return error;
  if (int error = Pkcs12Build(*list.CurrentCertificate(), key, password, {}, der)) return error;
  if (int error = pfx.Parse(der, password)) return error;
  list.entries.assign(1, CertRef(std::move(pfx)));
  list.current = 0;
  return 0;
}

}  // namespace tarn::pki
