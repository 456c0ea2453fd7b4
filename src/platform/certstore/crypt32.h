// The functions of "Crypt32.dll" for certificate stores and the trust in certificates, on top of libcrypto. The library
// reaches them only through the module table.
//
//   CryptoHandle store = CertOpenStore(CertStoreProvider::kMemory, 0, nullptr);
//   CryptoHandle context = CertCreateCertificateContext(der, length);
//   CertAddCertificateContextToStore(store, context, CertDisposition::kReplace, nullptr);
//   CertFreeCertificateContext(context);
//   CertCloseStore(store, 0);
//
// A context is one certificate, perhaps with its key and the store that it is in; each handle is given back once.
// Functions return a handle or 1, and 0 with the reason as the thread's last error. Any thread may call.
//
// System stores are folders of PEM files, each a certificate with its key; "MY" is always there, others when their
// folder is. Trusted are the certificates in /etc/ssl/certs. Both lie on drive C: of the machine.
#pragma once

#include <string>
#include <vector>

#include "platform/crypto/handles.h"

namespace tarn::platform {

constexpr char kTrustedCertificates[] = "/etc/ssl/certs";  // on drive C:

struct CertError {
  enum : int {
    kNotFound = static_cast<int>(0x80092004),
    kNoKey = static_cast<int>(0x8009000D),
    kBadPassword = 86,
    kBadEncoding = static_cast<int>(0x80093100),
    kExpired = static_cast<int>(0x800B0101),
    kUntrustedRoot = static_cast<int>(0x800B0109),
    kBadChain = static_cast<int>(0x800B010A),
    kBadSignature = static_cast<int>(0x80096004),
    kMayNotIssue = static_cast<int>(0x80096019),
    kWrongUsage = static_cast<int>(0x800B0110),
    kWrongHost = static_cast<int>(0x800B010F),
  };
};

struct CertStoreProvider {
  enum : uint32_t { kMemory = 2, kSystem = 9 };
};
struct CertStoreFlag {
  enum : uint32_t { kUser = 0x14000, kMachine = 0x24000 };
};

CryptoHandle CertOpenStore(uint32_t provider, uint32_t flags, const char* name);
int CertCloseStore(CryptoHandle store, uint32_t flags);

// The first certificate, or the next one behind `previous`, which the call gives back.
CryptoHandle CertFindCertificateInStore(CryptoHandle store, CryptoHandle previous);

struct CertDisposition {
  enum : uint32_t { kReplace = 3 };
};
// The new context may be null where nobody wants it. In a system store the certificate brings its key along.
int CertAddCertificateContextToStore(CryptoHandle store, CryptoHandle context, uint32_t disposition,
                                     CryptoHandle* added);
int CertAddEncodedCertificateToStore(CryptoHandle store, const uint8_t* der, uint32_t length,
                                     uint32_t disposition, CryptoHandle* added);
int CertDeleteCertificateFromStore(CryptoHandle context);  // gives the context back

CryptoHandle CertCreateCertificateContext(const uint8_t* der, uint32_t length);
CryptoHandle CertDuplicateCertificateContext(CryptoHandle context);
int CertFreeCertificateContext(CryptoHandle context);

// Where a key lies that the certificate doesn't bring along.
struct CertKeyProvider {
  char container[64];
  char provider[64];
  uint32_t type;
  uint32_t flags;
};
struct CertProperty {
  enum : uint32_t {
    kKeyProvider = 2,  // CertKeyProvider
    kSha1 = 3,         // 20 bytes
    kKeySpec = 6,      // a number; there when the certificate has a key
  };
};
// Without an output only the length is told.
int CertGetCertificateContextProperty(CryptoHandle context, uint32_t property, void* value, uint32_t* length);
int CertSetCertificateContextProperty(CryptoHandle context, uint32_t property, const void* value);

// What callers read in a context: the certificate's DER, empty for a handle that is none, and its store, which has a
// handle of its own, or 0.
std::vector<uint8_t> CertContextBytes(CryptoHandle context);
CryptoHandle CertContextStore(CryptoHandle context);

// The certificate's key as one of Ncrypt's, which the caller gives back with NCryptFreeObject.
int CryptAcquireCertificatePrivateKey(CryptoHandle context, CryptoHandle* key);

struct CertTrustStatus {
  enum : uint32_t {
    kNotInTime = 0x1,
    kBadSignature = 0x8,
    kUntrustedRoot = 0x20,
    kForbidden = 0x400,  // by an extension
    kIncomplete = 0x10000,
  };
};
struct CertChain {
  std::vector<std::vector<uint8_t>> certificates;  // the context's own first, also when more is wrong
  uint32_t status = 0;                             // CertTrustStatus; trusted when nothing is set
  int error = 0;                                   // the first fault as a CertError
};
// Up to a trusted certificate, with the others in the context's store as candidates.
int CertGetCertificateChain(CryptoHandle context, CertChain* chain);

struct CertPolicy {
  enum : uint32_t { kIgnoreDates = 0x1, kAcceptUnknownRoot = 0x10 };
  enum : uint32_t { kClientPeer = 1, kServerPeer = 2 };  // whose certificate it is

  uint32_t flags = 0;
  uint32_t peer = kServerPeer;
  const char* host = nullptr;  // not compared without one
};
// The status is 0 or one of CertError's codes.
int CertVerifyCertificateChainPolicy(const CertChain* chain, const CertPolicy* policy, int* status);

// PKCS #12. Imported keys live in containers of the process until they are deleted.
CryptoHandle PFXImportCertStore(const uint8_t* pfx, uint32_t length, const char* password, uint32_t flags);
struct PfxExport {
  enum : uint32_t { kPrivateKeys = 4, kReportMissingKeys = 1, kReportUnexportableKeys = 2 };
};
// Without an output only the length is told.
int PFXExportCertStore(CryptoHandle store, uint8_t* pfx, uint32_t* length, const char* password,
                       uint32_t flags);

}  // namespace tarn::platform
