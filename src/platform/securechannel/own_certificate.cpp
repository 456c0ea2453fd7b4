/*
 * Gathers the certificate chain that this side shows to its peer and puts it on a connection.
 * WithIssuers climbs from a certificate through its store, PickCertificate does so for the user's
 * certificates until one fits the given names, and Present hands the result to libssl.
 */
#include "platform/securechannel/own_certificate.h"

#include <openssl/x509v3.h>

#include <algorithm>

namespace tarn::platform {

namespace {

// Frees the stack alone; the certificates in it still belong to their records.
struct FreeStack {
  void operator()(STACK_OF(X509) * stack) const { sk_X509_free(stack); }
};

bool Issued(const CertificateRecord& issuer, const CertificateRecord& certificate) {
  return X509_check_issued(issuer.x509.get(), certificate.x509.get()) == X509_V_OK;
}

bool NamesIssuerOf(const STACK_OF(X509_NAME) * names, const CertificateRecord& certificate) {
  const X509_NAME* issuer = X509_get_issuer_name(certificate.x509.get());
  // A null list counts -1 names, so it matches nothing, as an empty one does.
  for (int i = 0; i < sk_X509_NAME_num(names); ++i)
    if (X509_NAME_cmp(sk_X509_NAME_value(names, i), issuer) == 0) return true;
  return false;
}

}  // namespace

OwnCertificate WithIssuers(const CertificateContext& context, bool with_root) {
  constexpr size_t kMostIssuers = 16;  // a circle of them ends here
  OwnCertificate found{context.record, {}};
  if (context.store == nullptr) return found;
  const std::vector<CertificateRecordPtr> records = context.store->Records();
  const CertificateRecord* last = context.record.get();
  // A certificate that issued itself ends the climb. For a leaf, an intermediate and a root in the
  // store, the result holds the intermediate, and the root behind it only when with_root is set.
  while (!Issued(*last, *last) && found.issuers.size() < kMostIssuers) {
    const auto issuer =
        std::ranges::find_if(records, [&](const auto& record) { return Issued(*record, *last); });
    if (issuer == records.end()) break;
    last = issuer->get();
    if (with_root || !Issued(*last, *last)) found.issuers.push_back(*issuer);
  }
  return found;
}

OwnCertificate PickCertificate(const STACK_OF(X509_NAME) * issuers, bool with_root) {
  const CryptoHandle handle = CertOpenStore(CertStoreProvider::kSystem, CertStoreFlag::kUser, "MY");
  const auto store = CryptoObjectOf<CertificateStore>(handle);
  if (store == nullptr) return {};
  CertCloseStore(handle, 0);
  for (const CertificateRecordPtr& record : store->Records()) {
    if (record->key == nullptr) continue;
    CertificateContext context;
    context.record = record;
    context.store = store;
    const OwnCertificate whole = WithIssuers(context, true);
    if (NamesIssuerOf(issuers, *record) || std::ranges::any_of(whole.issuers, [&](const auto& issuer) {
          return NamesIssuerOf(issuers, *issuer);
        }))
      return WithIssuers(context, with_root);
  }
  return {};
}

bool Present(SSL* connection, const OwnCertificate& certificate) {
  if (certificate.own->key == nullptr) return false;
  const std::unique_ptr<STACK_OF(X509), FreeStack> chain(sk_X509_new_null());
  for (const CertificateRecordPtr& issuer : certificate.issuers)
    sk_X509_push(chain.get(), issuer->x509.get());
  // The 1 lets this replace a certificate that the connection already has. libssl takes its own
  // references, so the chain may go afterwards.
  return SSL_use_cert_and_key(connection, certificate.own->x509.get(), certificate.own->key.get(),
                              chain.get(), 1) == 1;
}

}  // namespace tarn::platform
