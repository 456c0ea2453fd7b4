#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>

#include <algorithm>

#include "platform/certstore/certificate_records.h"
#include "platform/certstore/trusted_certificates.h"
#include "platform/clock/times.h"
#include "platform/errors.h"
#include "platform/sockets/ip_octets.h"

namespace tarn::platform {

namespace {

using VerifyContext = std::unique_ptr<X509_STORE_CTX, FreedBy<X509_STORE_CTX_free>>;

struct FreeStack {
  void operator()(STACK_OF(X509) * stack) const { sk_X509_free(stack); }
};
struct FreeStackAndAll {
  void operator()(STACK_OF(X509) * stack) const { sk_X509_pop_free(stack, X509_free); }
};
using CertificateStack = std::unique_ptr<STACK_OF(X509), FreeStack>;
using OwnedStack = std::unique_ptr<STACK_OF(X509), FreeStackAndAll>;

struct Fault {
  int code;
  uint32_t status;
  int error;
};
constexpr Fault kFaults[] = {
    {X509_V_ERR_CERT_NOT_YET_VALID, CertTrustStatus::kNotInTime, CertError::kExpired},
    {X509_V_ERR_CERT_HAS_EXPIRED, CertTrustStatus::kNotInTime, CertError::kExpired},
    {X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT, CertTrustStatus::kUntrustedRoot, CertError::kUntrustedRoot},
    {X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN, CertTrustStatus::kUntrustedRoot, CertError::kUntrustedRoot},
    {X509_V_ERR_CERT_UNTRUSTED, CertTrustStatus::kUntrustedRoot, CertError::kUntrustedRoot},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, CertTrustStatus::kIncomplete, CertError::kBadChain},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY, CertTrustStatus::kIncomplete, CertError::kBadChain},
    {X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE, CertTrustStatus::kIncomplete, CertError::kBadChain},
    {X509_V_ERR_CERT_SIGNATURE_FAILURE, CertTrustStatus::kBadSignature, CertError::kBadSignature},
    {X509_V_ERR_INVALID_CA, CertTrustStatus::kForbidden, CertError::kMayNotIssue},
    {X509_V_ERR_PATH_LENGTH_EXCEEDED, CertTrustStatus::kForbidden, CertError::kMayNotIssue},
    {X509_V_ERR_KEYUSAGE_NO_CERTSIGN, CertTrustStatus::kForbidden, CertError::kMayNotIssue},
};
constexpr Fault kOtherFault = {0, CertTrustStatus::kForbidden, CertError::kBadChain};

bool IsMissingIssuer(int code) {
  return code == X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT ||
         code == X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY ||
         code == X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE;
}

struct Verdict {
  CertChain* chain;
  X509* without_issuer = nullptr;
};

// Collects every fault and lets the search go on.
int NoteFault(int is_sound, X509_STORE_CTX* context) {
  if (is_sound) return 1;
  auto& verdict = *static_cast<Verdict*>(X509_STORE_CTX_get_app_data(context));
  const int code = X509_STORE_CTX_get_error(context);
  const Fault* fault = std::ranges::find(kFaults, code, &Fault::code);
  if (fault == std::end(kFaults)) fault = &kOtherFault;
  verdict.chain->status |= fault->status;
  if (verdict.chain->error == 0) verdict.chain->error = fault->error;
  if (IsMissingIssuer(code)) verdict.without_issuer = X509_STORE_CTX_get_current_cert(context);
  return 1;
}

// The certificate whose issuer nobody has, or null.
X509* Verify(X509* certificate, STACK_OF(X509) * others, CertChain* chain) {
  *chain = CertChain();
  Verdict verdict{chain};
  const auto trusted = TrustedCertificates();
  const VerifyContext context(X509_STORE_CTX_new_ex(LibcryptoContext(), nullptr));
  if (context == nullptr || X509_STORE_CTX_init(context.get(), trusted.get(), certificate, others) != 1) {
    chain->status = CertTrustStatus::kIncomplete;
    chain->error = CertError::kBadChain;
    return nullptr;
  }
  X509_STORE_CTX_set_app_data(context.get(), &verdict);
  X509_STORE_CTX_set_verify_cb(context.get(), NoteFault);
  const int64_t now = UnixMillisFromFileTime(GetSystemTimeAsFileTime()) / 1000;
  X509_STORE_CTX_set_time(context.get(), 0, static_cast<time_t>(now));
  X509_STORE_CTX_set_flags(context.get(), X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_TRUSTED_FIRST);
  X509_VERIFY_PARAM_set_auth_level(X509_STORE_CTX_get0_param(context.get()), 0);  // strength isn't judged
  if (X509_verify_cert(context.get()) <= 0 && chain->status == 0) {
    chain->status = CertTrustStatus::kIncomplete;
    chain->error = CertError::kBadChain;
  }
  const OwnedStack path(X509_STORE_CTX_get1_chain(context.get()));
  for (int i = 0; i < sk_X509_num(path.get()); ++i)
    chain->certificates.push_back(DerOf(sk_X509_value(path.get(), i)));
  return verdict.without_issuer;
}

// The search takes the first issuer that it is sent and never goes back. One that leads nowhere is taken away then.
void VerifyWithAny(X509* certificate, STACK_OF(X509) * others, CertChain* chain) {
  CertChain first;
  X509* dead_end = Verify(certificate, others, chain);
  if (chain->status != 0) first = *chain;
  while (dead_end != nullptr && dead_end != certificate) {
    int index = -1;
    for (int i = 0; i < sk_X509_num(others); ++i)
      if (X509_cmp(sk_X509_value(others, i), dead_end) == 0) index = i;
    if (index < 0) break;
    sk_X509_delete(others, index);
    dead_end = Verify(certificate, others, chain);
  }
  if (chain->status != 0 && !first.certificates.empty()) *chain = std::move(first);
}

bool AllowsUsage(const CertChain& chain, uint32_t peer) {
  const uint32_t wanted = (peer == CertPolicy::kServerPeer ? XKU_SSL_SERVER : XKU_SSL_CLIENT) | XKU_ANYEKU;
  for (size_t i = 0; i + 1 < chain.certificates.size() || i == 0; ++i) {
    const LibcryptoCertificate certificate = CertificateFromDer(chain.certificates[i]);
    const uint32_t usage = X509_get_extended_key_usage(certificate.get());
    if (usage != UINT32_MAX && (usage & wanted) == 0) return false;  // it is so without the extension
  }
  return true;
}

bool IsForHost(const CertChain& chain, const char* host) {
  const LibcryptoCertificate certificate = CertificateFromDer(chain.certificates[0]);
  const std::string address = IpOctetsFromText(host);
  if (!address.empty())
    return X509_check_ip(certificate.get(), reinterpret_cast<const uint8_t*>(address.data()), address.size(),
                         0) == 1;
  return X509_check_host(certificate.get(), host, 0, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS, nullptr) == 1;
}

bool IsSelfIssued(const Bytes& der) {
  const LibcryptoCertificate certificate = CertificateFromDer(der);
  return X509_NAME_cmp(X509_get_subject_name(certificate.get()), X509_get_issuer_name(certificate.get())) ==
         0;
}

}  // namespace

int CertGetCertificateChain(CryptoHandle context, CertChain* chain) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  if (found == nullptr) {
    SetLastError(SystemError::kInvalidHandle);
    return 0;
  }
  std::vector<CertificateRecordPtr> records;
  if (found->store != nullptr) records = found->store->Records();
  const CertificateStack others(sk_X509_new_null());
  for (const CertificateRecordPtr& record : records) sk_X509_push(others.get(), record->x509.get());
  VerifyWithAny(found->record->x509.get(), others.get(), chain);
  return 1;
}

int CertVerifyCertificateChainPolicy(const CertChain* chain, const CertPolicy* policy, int* status) {
  if (chain->certificates.empty()) {
    SetLastError(SystemError::kInvalidParameter);
    return 0;
  }
  uint32_t faults = chain->status;
  if (policy->flags & CertPolicy::kIgnoreDates) faults &= ~uint32_t{CertTrustStatus::kNotInTime};
  if ((policy->flags & CertPolicy::kAcceptUnknownRoot) && IsSelfIssued(chain->certificates.back()))
    faults &= ~uint32_t{CertTrustStatus::kUntrustedRoot};
  if (faults == 0) {
    *status = !AllowsUsage(*chain, policy->peer)                            ? int{CertError::kWrongUsage}
              : policy->host != nullptr && !IsForHost(*chain, policy->host) ? int{CertError::kWrongHost}
                                                                            : 0;
    return 1;
  }
  // The first fault may be one that doesn't count.
  const bool is_first =
      (chain->error == CertError::kExpired && (faults & CertTrustStatus::kNotInTime)) ||
      (chain->error == CertError::kUntrustedRoot && (faults & CertTrustStatus::kUntrustedRoot)) ||
      (chain->error != CertError::kExpired && chain->error != CertError::kUntrustedRoot);
  if (is_first) {
    *status = chain->error;
    return 1;
  }
  const auto counts =
      std::ranges::find_if(kFaults, [&](const Fault& fault) { return (faults & fault.status) != 0; });
  *status = counts != std::end(kFaults) ? counts->error : kOtherFault.error;
  return 1;
}

}  // namespace tarn::platform
