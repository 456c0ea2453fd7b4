#include "netlib/pki/holder/system_store.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/formats/subject_selector.h"
#include "netlib/pki/x509/name_text.h"
#include "platform/errors.h"

namespace tarn::pki {

namespace {

using platform::CertError;

constexpr int kKeyStaysErrors[] = {CertError::kNotFound,         static_cast<int>(0x80090003),
                                   static_cast<int>(0x8009000B), CertError::kNoKey,
                                   static_cast<int>(0x80090010), static_cast<int>(0x80090016)};

int Fail(int code, const char* format, ByteString& text) {
  if (int error = text.Format(format, platform::GetLastError())) return error;
  return code;
}

// Of a failed platform call, whose error is the code.
int FailWithLast(const char* format, ByteString& text) {
  const int code = platform::GetLastError();
  if (int error = text.Format(format, code)) return error;
  return code != 0 ? code : int{PkiError::kUnsupported};
}

int ReadContext(const PlatformCertificate& context, X509Certificate& certificate) {
  return X509CertificateParse(platform::CertContextBytes(context.Get()), certificate);
}

bool Matches(const SystemStoreQuery& query, const std::string& thumbprint,
             const X509Certificate& certificate) {
  if (!query.encoded.empty()) return std::ranges::equal(ByteView(certificate.der), query.encoded);
  if (!thumbprint.empty()) return CertMatchesThumbprint(certificate, thumbprint);
  const std::string_view subject = certificate.tbs.subject_text.View();
  return subject == query.subject || DnEquals(subject, query.subject);
}

// The first certificate that can be read and fits.
template <typename Fits>
PlatformCertificate FindFirst(const PlatformStore& store, bool needs_key, Fits fits) {
  PlatformCertificate context;
  for (;;) {
    context = PlatformCertificate(Crypt32().FindCertificate(store.Get(), context.Release()));
    if (!context) return context;
    X509Certificate certificate;
    if ((needs_key && !context.HasKey()) || ReadContext(context, certificate) != 0) continue;
    if (fits(certificate)) return context;
  }
}

int ExportWithKey(const PlatformCertificate& certificate, CertRef& item, ByteString& error_text) {
  constexpr uint32_t kAllKeys = platform::PfxExport::kPrivateKeys | platform::PfxExport::kReportMissingKeys |
                                platform::PfxExport::kReportUnexportableKeys;
  const PlatformStore store(Crypt32().OpenStore(platform::CertStoreProvider::kMemory, 0, nullptr));
  if (!store)
    return Fail(PkiError::kUnsupported, "The certificate store could not be opened. (error 0x%x).",
                error_text);
  if (Crypt32().AddContext(store.Get(), certificate.Get(), platform::CertDisposition::kReplace, nullptr) == 0)
    return FailWithLast("Cannot add certificate to store (error 0x%x).", error_text);

  uint32_t length = 0;
  String der;
  if (Crypt32().ExportPfx(store.Get(), nullptr, &length, "", kAllKeys) == 0) {
    const int reason = platform::GetLastError();
    if (std::ranges::find(kKeyStaysErrors, reason) == std::end(kKeyStaysErrors))
      return FailWithLast("Cannot export certificate (error 0x%x).", error_text);
    X509Certificate alone;
    if (int error = ReadContext(certificate, alone)) return error;
    item = CertRef(std::move(alone));
    return 0;
  }
  if (int error = der.SetLength(static_cast<int>(length))) return error;
  if (Crypt32().ExportPfx(store.Get(), der.Bytes(), &length, "", kAllKeys) == 0)
    return FailWithLast("Cannot export certificate (error 0x%x).", error_text);
  Pkcs12Pfx pfx;
  if (int error = pfx.Parse(ByteView(der).first(length), "")) return error;
  item = CertRef(std::move(pfx));
  return 0;
}

}  // namespace

int OpenSystemStore(int store_type, std::string_view name, PlatformStore& store, ByteString& error_text) {
  if (!StoreType::IsSystemStore(store_type)) return PkiError::kNoSuchAttribute;
  const uint32_t place =
      store_type == StoreType::kUser ? platform::CertStoreFlag::kUser : platform::CertStoreFlag::kMachine;
  store = PlatformStore(
      Crypt32().OpenStore(platform::CertStoreProvider::kSystem, place, std::string(name).c_str()));
  if (store) return 0;
  return Fail(PkiError::kUnsupported, "The certificate store could not be opened (0x%x).", error_text);
}

int FindInPlatformStore(const PlatformStore& store, const SystemStoreQuery& query,
                        PlatformCertificate& certificate, ByteString& error_text) {
  constexpr std::string_view kCommonName = "CN=";
  if (query.encoded.empty() && query.subject.empty()) return 0;
  const std::string thumbprint = ThumbprintOf(query.subject);
  const bool takes_any = query.subject == "*";
  // A thumbprint that fits nothing must not find the first certificate that comes along.
  const bool is_text = query.encoded.empty() && thumbprint.empty() && !takes_any;
  certificate =
      FindFirst(store, query.needs_key && (takes_any || !query.encoded.empty()),
                [&](const X509Certificate& c) { return takes_any || Matches(query, thumbprint, c); });
  if (!certificate && is_text)
    certificate = FindFirst(store, false, [&](const X509Certificate& c) {
      return SubjectListSelect({c.tbs.subject_text.View()}, query.subject) == 0;
    });
  if (certificate) return 0;
  if (is_text && query.subject.starts_with(kCommonName) && query.subject.size() > kCommonName.size()) {
    SystemStoreQuery rest = query;
    rest.subject.remove_prefix(kCommonName.size());
    return FindInPlatformStore(store, rest, certificate, error_text);
  }
  return Fail(PkiError::kNotFound, "The certificate could not be found (0x%x).", error_text);
}

int WinCertStoreOpen(const SystemStoreQuery& query, PlatformCertificate& certificate,
                     ByteString& error_text) {
  PlatformStore store;
  if (query.encoded.empty() && query.subject.empty()) return 0;
  if (int error = OpenSystemStore(query.store_type, query.name, store, error_text)) return error;
  return FindInPlatformStore(store, query, certificate, error_text);
}

int CertStore::AppendAll(platform::CryptoHandle certificate, PackedStringList& encoded) {
  const PlatformStore store(platform::CertContextStore(certificate));
  PlatformCertificate context;
  while (store) {
    context = PlatformCertificate(Crypt32().FindCertificate(store.Get(), context.Release()));
    if (!context) break;
    if (int error = encoded.Append(TextOf(platform::CertContextBytes(context.Get())))) return error;
  }
  return 0;
}

int WinCertStoreExportToList(const PlatformCertificate& certificate, CertRefList& list,
                             ByteString& error_text) {
  CertRef own;
  if (int error = ExportWithKey(certificate, own, error_text)) return error;
  PackedStringList store;
  if (int error = CertStore::AppendAll(certificate.Get(), store)) return error;
  const String own_der(own.GetCertificate()->der);
  list.entries.assign(1, std::move(own));
  for (const auto& der : store) {
    X509Certificate other;
    if (der.View() != own_der.View() && X509CertificateParse(der, other) == 0)
      list.entries.emplace_back(std::move(other));
  }
  return 0;
}

}  // namespace tarn::pki
