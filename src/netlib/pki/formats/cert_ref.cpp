#include "netlib/pki/formats/cert_ref.h"

#include "netlib/pki/errors.h"
#include "netlib/pki/formats/security_key.h"

namespace tarn::pki {

namespace {

template <typename Elements>
auto* ElementAt(Elements& elements, int index) {
  return index >= 0 && static_cast<size_t>(index) < elements.size() ? &elements[static_cast<size_t>(index)]
                                                                    : nullptr;
}

struct CertificateOf {
  const X509Certificate* operator()(const std::monostate&) const { return nullptr; }
  const X509Certificate* operator()(const KeyContainer&) const { return nullptr; }
  const X509Certificate* operator()(const X509Certificate& certificate) const { return &certificate; }
  const X509Certificate* operator()(const Pkcs7Document& document) const {
    return ElementAt(document.data.certificates, document.current);
  }
  const X509Certificate* operator()(const KeyWithChain& item) const { return ElementAt(item.chain, 0); }
  const X509Certificate* operator()(const Pkcs12Pfx& pfx) const {
    const Pkcs12Pfx::Certificate* entry = ElementAt(pfx.certificates, pfx.current);
    return entry != nullptr ? &entry->certificate : nullptr;
  }
  const X509Certificate* operator()(const CertificateWithKey& item) const {
    return item.certificate.der.IsEmpty() ? nullptr : &item.certificate;  // the token may have a key alone
  }
  template <typename Pair>
  const X509Certificate* operator()(const Pair& item) const {
    return &item.certificate;
  }
};

struct KeyOf {
  const KeyContainer* operator()(const std::monostate&) const { return nullptr; }
  const KeyContainer* operator()(const KeyContainer& key) const { return &key; }
  const KeyContainer* operator()(const X509Certificate& certificate) const {
    return &certificate.PublicKey();
  }
  const KeyContainer* operator()(const Pkcs12Pfx& pfx) const { return pfx.CurrentKey(); }
  const KeyContainer* operator()(const Pkcs7Document& document) const {
    const X509Certificate* certificate = CertificateOf()(document);
    return certificate != nullptr ? &certificate->PublicKey() : nullptr;
  }
  template <typename Item>
  const KeyContainer* operator()(const Item& item) const {
    return &item.key;
  }
};

}  // namespace

int CertificateWithKey::GetAttribute(std::string_view name, ByteString& value) const {
  const int index = attribute_names.IndexOf(name);
  if (index < 0) return PkiError::kNoSuchAttribute;
  return value.Assign(attribute_values.GetLengthAt(index), attribute_values.GetAt(index));
}

const X509Certificate* CertRef::GetCertificate() const {
  return std::visit(CertificateOf(), source_);
}

const KeyContainer* CertRef::GetKey() const {
  return std::visit(KeyOf(), source_);
}

bool CertRef::HasPrivateKey() const {
  if (const auto* item = Get<CertificateWithKey>()) {
    const std::string_view handle = item->key.GetAttribute(SecurityKeyAttribute::kPrivateKeyHandle);
    return !handle.empty() && handle != "0";
  }
  const KeyContainer* key = GetKey();
  return key != nullptr && key->HasPrivateKey();
}

std::vector<const X509Certificate*> CertRef::Certificates() const {
  std::vector<const X509Certificate*> all;
  if (const auto* pfx = Get<Pkcs12Pfx>())
    for (const auto& entry : pfx->certificates) all.push_back(&entry.certificate);
  else if (const auto* document = Get<Pkcs7Document>())
    for (const X509Certificate& certificate : document->data.certificates) all.push_back(&certificate);
  else if (const auto* item = Get<KeyWithChain>())
    for (const X509Certificate& certificate : item->chain) all.push_back(&certificate);
  else if (const X509Certificate* certificate = GetCertificate())
    all.push_back(certificate);
  return all;
}

void CertRef::SetCurrent(int index) {
  if (auto* pfx = std::get_if<Pkcs12Pfx>(&source_)) pfx->current = index;
  if (auto* document = std::get_if<Pkcs7Document>(&source_)) document->current = index;
}

}  // namespace tarn::pki
