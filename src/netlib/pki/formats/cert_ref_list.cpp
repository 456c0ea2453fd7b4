/*
 * Keeps a selection in two levels: `current` picks an entry, and an entry that holds several
 * certificates keeps its own position through SetCurrent. The two selecting methods set these
 * positions, and the CurrentCertificate, CurrentKey and HasPrivateKey accessors read them back
 * through Current. PairKeysWithCertificates rearranges `entries` itself, so an index taken before
 * it need not mean the same entry afterwards.
 */
#include "netlib/pki/formats/cert_ref_list.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/subject_selector.h"

namespace tarn::pki {

CertRef* CertRefList::Current() {
  if (entries.empty()) return nullptr;
  // A `current` of -1 turns into a huge size_t, so the one comparison below sends both "none
  // selected" and an index past the end to entry 0.
  const size_t index = static_cast<size_t>(current);
  return &entries[index < entries.size() ? index : 0];
}

const X509Certificate* CertRefList::CurrentCertificate() const {
  const CertRef* entry = Current();
  return entry != nullptr ? entry->GetCertificate() : nullptr;
}

const KeyContainer* CertRefList::CurrentKey() const {
  const CertRef* entry = Current();
  return entry != nullptr ? entry->GetKey() : nullptr;
}

bool CertRefList::HasPrivateKey() const {
  const CertRef* entry = Current();
  return entry != nullptr && entry->HasPrivateKey();
}

std::vector<const X509Certificate*> CertRefList::Certificates() const {
  std::vector<const X509Certificate*> all;
  for (const CertRef& entry : entries) std::ranges::copy(entry.Certificates(), std::back_inserter(all));
  return all;
}

int CertRefList::SelectBySubject(std::string_view selector) {
  if (entries.empty()) return 0;
  if (selector.empty() || selector == "*") {
    current = 0;
    return 0;
  }
  // A lone entry that is neither PKCS #12 nor PKCS #7 is accepted whatever the selector says,
  // since there is nothing to choose between.
  if (entries.size() == 1) {
    CertRef& only = entries[0];
    if (only.Get<Pkcs12Pfx>() == nullptr && only.Get<Pkcs7Document>() == nullptr) return 0;
    const int index = SelectCertificate(only.Certificates(), selector);
    if (index < 0) return PkiError::kNotFound;
    only.SetCurrent(index);
    current = 0;
    return 0;
  }
  std::vector<const X509Certificate*> certificates;
  // Each entry adds exactly one element, even a null for one without a certificate, so the index
  // found in this vector is also the index in `entries`.
  for (const CertRef& entry : entries) certificates.push_back(entry.GetCertificate());
  const int index = SelectCertificate(certificates, selector);
  if (index < 0) return PkiError::kNotFound;
  current = index;
  return 0;
}

bool CertRefList::SelectByEncoded(ByteView der) {
  for (size_t i = 0; i < entries.size(); ++i) {
    const auto certificates = entries[i].Certificates();
    const auto found = std::ranges::find_if(certificates, [&](const X509Certificate* certificate) {
      return certificate->der.View() == TextOf(der);
    });
    if (found == certificates.end()) continue;
    entries[i].SetCurrent(static_cast<int>(found - certificates.begin()));
    current = static_cast<int>(i);
    return true;
  }
  return false;
}

bool CertRefList::PairKeysWithCertificates() {
  std::vector<CertRef> pairs;
  for (const CertRef& holder : entries) {
    const KeyContainer* key = holder.Get<KeyContainer>();
    KeyContainer public_key;
    // Only the public half is compared with the certificates. A key whose public half can't be
    // copied is passed over and doesn't fail the whole pairing.
    if (key == nullptr || !key->HasPrivateKey() || key->CopyPublic(public_key) != 0) continue;
    for (CertRef& entry : entries) {
      const X509Certificate* certificate = entry.Get<X509Certificate>();
      if (certificate == nullptr || !certificate->PublicKey().Equals(public_key)) continue;
      pairs.emplace_back(KeyWithCertificate{*key, *certificate});
      // Emptied and not erased, because both loops are still walking the vector. An emptied entry
      // has no certificate, so a later key can't pair with it again; the erase_if below removes
      // it. The key's own entry stays, behind the pairs.
      entry = CertRef();
    }
  }
  if (pairs.empty()) return false;
  std::erase_if(entries, [](const CertRef& entry) { return entry.Get<std::monostate>() != nullptr; });
  entries.insert(entries.begin(), std::make_move_iterator(pairs.begin()),
                 std::make_move_iterator(pairs.end()));
  return true;
}

}  // namespace tarn::pki
