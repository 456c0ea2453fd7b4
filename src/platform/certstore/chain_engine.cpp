/*
 * Finds a path from a certificate to a trusted one and judges it under a policy.
 * CertGetCertificateChain hands the context's certificate and those of its store to PathTrials,
 * which has libcrypto search through FindPath, each time with other issuers left out. During a
 * search libcrypto calls back: FindTrustedIssuer picks from the trusted store and NoteFault writes
 * faults into the Path, both reaching the current Search by the context's app data. What comes out
 * is a CertChain of DER copies, which CertVerifyCertificateChainPolicy turns into one status.
 */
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
// For stacks from libcrypto's get1 functions, which hold a reference to each certificate.
// FreeStack is for those that only borrow.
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
// Read in two ways: NoteFault looks for libcrypto's code, the policy check for the first row with
// a status bit that still counts. So rows with the same status carry the same error, and the order
// of the statuses decides which one is told.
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
// For codes without a row: they still set a status bit, so such a path can't pass as trusted.
constexpr Fault kOtherFault = {0, CertTrustStatus::kForbidden, CertError::kBadChain};

// A path as libcrypto finds it, and where it is broken.
struct Path {
  CertChain chain;
  OwnedStack certificates;
  int to_replace = 1;                // the place of the certificate that another one might mend
  bool is_certificates_own = false;  // the first fault is one that no issuer can mend
};

// What the callbacks know of a search.
struct Search {
  Path* path;
  const std::vector<X509*>* left_out;
};

Search& SearchOf(X509_STORE_CTX* context) {
  return *static_cast<Search*>(X509_STORE_CTX_get_app_data(context));
}

// Collects every fault and lets the search go on.
int NoteFault(int is_sound, X509_STORE_CTX* context) {
  if (is_sound) return 1;
  Path& path = *SearchOf(context).path;
  const int code = X509_STORE_CTX_get_error(context), depth = X509_STORE_CTX_get_error_depth(context);
  const Fault* fault = std::ranges::find(kFaults, code, &Fault::code);
  if (fault == std::end(kFaults)) fault = &kOtherFault;
  // The status gathers the bits of all faults, while the three fields below are settled by the
  // first one alone.
  path.chain.status |= fault->status;
  if (path.chain.error != 0) return 1;
  path.chain.error = fault->error;
  // A faulty certificate above place 0 is itself the one to swap: depth 1 gives 1. A bad signature
  // may mean an issuer of the same name with another key, so the place above is to blame: depth 1
  // gives 2. Place 0 can't be swapped, so depth 0 gives 1.
  path.to_replace = depth > 0 && code != X509_V_ERR_CERT_SIGNATURE_FAILURE ? depth : depth + 1;
  path.is_certificates_own = depth == 0 && fault->status == CertTrustStatus::kNotInTime;
  return 1;
}

// Compares content, not pointers, as the same certificate can turn up as another object in a later
// search.
bool IsAmong(const std::vector<X509*>& certificates, const X509* certificate) {
  return std::ranges::any_of(certificates, [&](X509* one) { return X509_cmp(one, certificate) == 0; });
}

// As libcrypto does it, a current one first, but never one that is left out.
int FindTrustedIssuer(X509** issuer, X509_STORE_CTX* context, X509* certificate) {
  const OwnedStack named(X509_STORE_CTX_get1_certs(context, X509_get_issuer_name(certificate)));
  X509* found = nullptr;
  for (int i = 0; i < sk_X509_num(named.get()); ++i) {
    X509* candidate = sk_X509_value(named.get(), i);
    if (IsAmong(*SearchOf(context).left_out, candidate) ||
        X509_check_issued(candidate, certificate) != X509_V_OK)
      continue;
    const bool is_current =
        X509_cmp_timeframe(X509_STORE_CTX_get0_param(context), X509_get0_notBefore(candidate),
                           X509_get0_notAfter(candidate)) == 0;
    // The first match is kept in case none is current. With an expired A before a current B the
    // result is B; with A alone it is A, and the date is then noted as a fault.
    if (found == nullptr || is_current) found = candidate;
    if (is_current) break;
  }
  if (found == nullptr) return 0;
  // The caller gets a reference of its own, since the one in named is dropped on return.
  X509_up_ref(found);
  *issuer = found;
  return 1;
}

Path FindPath(X509* certificate, const std::vector<X509*>& others, const std::vector<X509*>& left_out) {
  Path path;
  Search search = {&path, &left_out};
  const auto trusted = TrustedCertificates(FindTrustedIssuer);
  const CertificateStack candidates(sk_X509_new_null());
  for (X509* other : others)
    if (!IsAmong(left_out, other)) sk_X509_push(candidates.get(), other);
  const VerifyContext context(X509_STORE_CTX_new_ex(LibcryptoContext(), nullptr));
  if (context == nullptr ||
      X509_STORE_CTX_init(context.get(), trusted.get(), certificate, candidates.get()) != 1) {
    path.chain.status = CertTrustStatus::kIncomplete;
    path.chain.error = CertError::kBadChain;
    return path;
  }
  // This has to follow X509_STORE_CTX_init, which sets these fields up afresh, and precede
  // X509_verify_cert, whose callbacks read the app data.
  X509_STORE_CTX_set_app_data(context.get(), &search);
  X509_STORE_CTX_set_verify_cb(context.get(), NoteFault);
  const int64_t now = UnixMillisFromFileTime(GetSystemTimeAsFileTime()) / 1000;
  // libcrypto counts in seconds. FindTrustedIssuer judges which issuers are current by this same
  // time.
  X509_STORE_CTX_set_time(context.get(), 0, static_cast<time_t>(now));
  X509_STORE_CTX_set_flags(context.get(), X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_TRUSTED_FIRST);
  X509_VERIFY_PARAM_set_auth_level(X509_STORE_CTX_get0_param(context.get()), 0);  // strength isn't judged
  // A check can also fail without a call to NoteFault, as when memory runs out. The status must
  // not stay 0 then, since that means trusted.
  if (X509_verify_cert(context.get()) <= 0 && path.chain.status == 0) {
    path.chain.status = CertTrustStatus::kIncomplete;
    path.chain.error = CertError::kBadChain;
  }
  path.certificates.reset(X509_STORE_CTX_get1_chain(context.get()));
  for (int i = 0; i < sk_X509_num(path.certificates.get()); ++i)
    path.chain.certificates.push_back(DerOf(sk_X509_value(path.certificates.get(), i)));
  return path;
}

// libcrypto takes the first issuer that it finds and never goes back. So the issuers of a broken path are left out one
// after the other, the one to blame first.
class PathTrials {
 public:
  PathTrials(X509* certificate, const std::vector<X509*>& others)
      : certificate_(certificate), others_(others) {}

  // The first path without a fault, else the first one that is only out of date, else the first one.
  CertChain Run() {
    (void)Try();
    return std::move(best_);
  }

 private:
  static constexpr int kMostTrials = 64;

  // Searches once, keeps the path if it is better, then goes deeper through TryWithout. True ends
  // all the trials, be it for a sound path, for the limit or because no issuer can help; the
  // callers pass it straight up.
  bool Try() {
    // 64 searches run; the call after them ends the trials with the best path so far.
    if (trials_++ == kMostTrials) return true;
    const Path path = FindPath(certificate_, others_, left_out_);
    const auto rank = [](const CertChain& chain) {
      return chain.status == 0 ? 0 : chain.status == CertTrustStatus::kNotInTime ? 1 : 2;
    };
    // Among equals the earlier path stays. The first is taken whatever its rank, because the empty
    // best_ has status 0 and would rank as sound.
    if (trials_ == 1 || rank(path.chain) < rank(best_)) best_ = path.chain;
    // A certificate that is itself out of date stays so under any issuer, so rank 1 is the best it
    // can reach.
    if (path.chain.status == 0 || (rank(path.chain) == 1 && path.is_certificates_own)) return true;
    if (TryWithout(path, path.to_replace)) return true;
    for (int i = sk_X509_num(path.certificates.get()) - 1; i > 0; --i)
      if (i != path.to_replace && TryWithout(path, i)) return true;
    return false;
  }

  bool TryWithout(const Path& path, int place) {
    // The place lies past the end when the path stops short: a lone certificate has length 1 and
    // to_replace 1.
    if (place >= sk_X509_num(path.certificates.get())) return false;
    // Borrowed from path, which the calling Try keeps until the deeper searches are over. The pop
    // restores the list for its next place.
    left_out_.push_back(sk_X509_value(path.certificates.get(), place));
    const bool is_done = Try();
    left_out_.pop_back();
    return is_done;
  }

  X509* certificate_;
  const std::vector<X509*>& others_;
  std::vector<X509*> left_out_;
  CertChain best_;
  int trials_ = 0;
};

// All certificates but the last must allow the peer's usage, and a lone one is checked too: of
// three, places 0 and 1, of one, place 0. The chain must not be empty, which the caller has seen
// to.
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

// Returns 1 for a broken path too, so callers have to read the chain's status. A bad handle leaves
// the chain as it was.
int CertGetCertificateChain(CryptoHandle context, CertChain* chain) {
  const auto found = CryptoObjectOf<CertificateContext>(context);
  if (found == nullptr) {
    SetLastError(SystemError::kInvalidHandle);
    return 0;
  }
  // Keeps the records alive while others points into them, even if the store drops some meanwhile.
  std::vector<CertificateRecordPtr> records;
  if (found->store != nullptr) records = found->store->Records();
  std::vector<X509*> others;
  for (const CertificateRecordPtr& record : records) others.push_back(record->x509.get());
  *chain = PathTrials(found->record->x509.get(), others).Run();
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
  // Usage and host are looked at only when no fault of the path is left.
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
  // With status 0x21, error kExpired and kIgnoreDates, 0x20 is left: the first error no longer
  // counts, and the first row with that bit gives kUntrustedRoot.
  const auto counts =
      std::ranges::find_if(kFaults, [&](const Fault& fault) { return (faults & fault.status) != 0; });
  *status = counts != std::end(kFaults) ? counts->error : kOtherFault.error;
  return 1;
}

}  // namespace tarn::platform
