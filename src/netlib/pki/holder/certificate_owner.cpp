#include "netlib/pki/holder/certificate_owner.h"

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/formats/import.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/formats/xml_key.h"
#include "netlib/pki/holder/system_store.h"

namespace tarn::pki {

namespace {

constexpr char kWrongType[] = "The certificate store could not be opened (0x80092002).";

bool HoldsCertificates(int type) {
  return type == StoreType::kPfxFile || type == StoreType::kPfxBytes || type == StoreType::kP7bFile ||
         type == StoreType::kP7bBytes;
}

// The DER of what a user gives as a certificate: PEM, DER, or another format with one in it.
int DerOfUsersCertificate(ByteView data, String& der) {
  X509Certificate certificate;
  if (PemDecryptKey(data, PemLabel::kCertificate, {}, false, der) == 0 &&
      X509CertificateParse(der, certificate) == 0)
    return 0;
  CertRefList list;
  CertKeyReport report;
  if (int error = CertKeyImport({.data = data}, list, report)) return error;
  const X509Certificate* first = list.CurrentCertificate();
  return first != nullptr ? first->der.CopyTo(der) : int{PkiError::kNotFound};
}

}  // namespace

int CertificateOwnerBase::SetStore(int type, std::string_view its_store, std::string_view password,
                                   std::string_view its_subject) {
  const std::string kept_store(its_store), kept_password(password), kept_subject(its_subject);
  ClearSelection();
  store_type = type;
  if (int error = store.Assign(kept_store)) return error;
  if (int error = store_password.Assign(kept_password)) return error;
  return SelectSubject(kept_subject);
}

int CertificateOwnerBase::SelectSubject(std::string_view its_subject) {
  const std::string selector(its_subject);
  is_selected = false;
  platform_form.Release();
  if (int error = subject.Assign(selector)) return error;
  if (StoreType::IsSystemStore(store_type)) return selector.empty() ? 0 : SelectInSystemStore(selector, {});

  if (int error = LoadStore(store_type)) return error;
  if (int error = list.SelectBySubject(selector)) {
    subject.Clear();
    return SetError(error, "Cannot find specified certificate.");
  }
  const bool fits =
      store_type == StoreType::kAuto ? !list.entries.empty() : StoreType::Fits(store_type, list.store_type);
  if (!fits) return SetError(PkiError::kUnsupported, kWrongType);
  store_type = list.store_type;
  TakeSubject();
  return 0;
}

int CertificateOwnerBase::SetEncoded(ByteView data) {
  if (data.empty()) return 0;
  const String kept(TextOf(data));
  String der;
  encoded = kept;
  is_selected = false;
  platform_form.Release();
  const bool has_der = DerOfUsersCertificate(kept, der) == 0;
  if (StoreType::IsSystemStore(store_type) && has_der && !store.IsEmpty() &&
      SelectInSystemStore({}, der) == 0) {
    is_selected = true;
    return 0;
  }
  if (HoldsCertificates(store_type)) {
    if (list.entries.empty() && !store.IsEmpty() && !store.EqualsIgnoreCase("MY"))
      if (int error = SelectSubject("*")) return error;
    if (has_der && list.SelectByEncoded(der)) {
      is_selected = true;
      TakeSubject();
      return 0;
    }
  }
  store = kept;
  store_password.Clear();
  subject.Clear();
  if (int error = LoadStore(StoreType::kPemBytes)) return error;
  store_type = list.store_type;
  TakeSubject();
  return 0;
}

int CertificateOwnerBase::SetPeerCertificate(ByteView der) {
  X509Certificate certificate;
  if (int error = X509CertificateParse(der, certificate)) return error;
  ClearSelection();
  list.entries.emplace_back(std::move(certificate));
  list.current = 0;
  TakeSubject();
  return 0;
}

void CertificateOwnerBase::ClearSelection() {
  platform_form.Release();
  list.Clear();
  store_type = 0;
  is_selected = false;
  for (String* text : {&store, &store_password, &subject, &encoded}) text->Clear();
}

void CertificateOwnerBase::CopySelection(const CertificateOwnerBase& other) {
  platform_form.CopyFrom(other.platform_form);
  list = other.list;
  store_type = other.store_type;
  store = other.store;
  store_password = other.store_password;
  subject = other.subject;
  encoded = other.encoded;
  is_selected = other.is_selected;
}

bool CertificateOwnerBase::HasPrivateKey() const {
  return list.HasPrivateKey() || platform_form.HasKey();
}

int CertificateOwnerBase::LoadStore(int type) {
  CertKeyReport report;
  const CertKeyInput input = {
      .data = store, .may_be_file = StoreType::IsFile(type), .password = store_password.View()};
  const int error = CertKeyImport(input, list, report);
  list.store_type = report.store_type;
  if (error != 0) return SetError(error, report.error_text.Data());
  list.password = store_password;
  if (report.was_file) list.file_name = store;
  list.store = report.was_file ? report.file_bytes : store;
  return 0;
}

int CertificateOwnerBase::SelectInSystemStore(std::string_view its_subject, ByteView certificate) {
  const SystemStoreQuery query = {.store_type = store_type,
                                  .name = store.View(),
                                  .subject = its_subject,
                                  .encoded = certificate,
                                  .needs_key = true};
  PlatformCertificate found;
  String text;
  if (int error = WinCertStoreOpen(query, found, text)) return SetError(error, text.Data());
  if (!found) return 0;
  if (int error = WinCertStoreExportToList(found, list, text)) return SetError(error, text.Data());
  list.current = 0;
  platform_form.Keep(std::move(found));
  TakeSubject();
  return 0;
}

void CertificateOwnerBase::TakeSubject() {
  const X509Certificate* certificate = list.CurrentCertificate();
  if (certificate != nullptr)
    subject = certificate->tbs.subject_text;
  else
    subject.Clear();
}

int CertificateOwnerBase::GetKeyXml(bool with_private_key, ByteString& out) {
  out.Clear();
  const KeyContainer* key = list.CurrentKey();
  if (key == nullptr)
    return SetError(PkiError::kNothingSelected,
                    "No certificate selected. Please select a certificate first.");
  const int error = XmlKeyWrite(*key, with_private_key && key->HasPrivateKey(), out);
  return error == PkiError::kNoSuchForm ? 0 : error;
}

int CertificateOwnerBase::GetXml(bool with_private_key, ByteString& out) {
  const X509Certificate* certificate = list.CurrentCertificate();
  return certificate != nullptr ? XmlCertificateWrite(*certificate, out) : GetKeyXml(with_private_key, out);
}

}  // namespace tarn::pki
