// The platform's certificate functions, looked up at the first use. A missing one behaves as a failed call.
#pragma once

#include <utility>

#include "platform/certstore/crypt32.h"
#include "platform/modules/loaded_module.h"

namespace tarn::pki {

template <auto kFunction>
using Crypt32Function = platform::LoadedFunction<kFunction, 0>;

struct Crypt32Functions : platform::LoadedModule {
  Crypt32Functions() : LoadedModule("Crypt32.dll") {}
  Crypt32Function<platform::CertOpenStore> OpenStore{this, "CertOpenStore"};
  Crypt32Function<platform::CertCloseStore> CloseStore{this, "CertCloseStore"};
  Crypt32Function<platform::CertFindCertificateInStore> FindCertificate{this, "CertFindCertificateInStore"};
  Crypt32Function<platform::CertAddCertificateContextToStore> AddContext{this,
                                                                         "CertAddCertificateContextToStore"};
  Crypt32Function<platform::CertAddEncodedCertificateToStore> AddEncoded{this,
                                                                         "CertAddEncodedCertificateToStore"};
  Crypt32Function<platform::CertDeleteCertificateFromStore> DeleteCertificate{
      this, "CertDeleteCertificateFromStore"};
  Crypt32Function<platform::CertCreateCertificateContext> CreateContext{this, "CertCreateCertificateContext"};
  Crypt32Function<platform::CertDuplicateCertificateContext> DuplicateContext{
      this, "CertDuplicateCertificateContext"};
  Crypt32Function<platform::CertFreeCertificateContext> FreeContext{this, "CertFreeCertificateContext"};
  Crypt32Function<platform::CertGetCertificateContextProperty> GetProperty{
      this, "CertGetCertificateContextProperty"};
  Crypt32Function<platform::CertSetCertificateContextProperty> SetProperty{
      this, "CertSetCertificateContextProperty"};
  Crypt32Function<platform::CryptAcquireCertificatePrivateKey> AcquirePrivateKey{
      this, "CryptAcquireCertificatePrivateKey"};
  Crypt32Function<platform::CertGetCertificateChain> GetChain{this, "CertGetCertificateChain"};
  Crypt32Function<platform::CertVerifyCertificateChainPolicy> VerifyPolicy{
      this, "CertVerifyCertificateChainPolicy"};
  Crypt32Function<platform::PFXImportCertStore> ImportPfx{this, "PFXImportCertStore"};
  Crypt32Function<platform::PFXExportCertStore> ExportPfx{this, "PFXExportCertStore"};
};
Crypt32Functions& Crypt32();

// Handles that give themselves back.
class PlatformStore {
 public:
  PlatformStore() = default;
  explicit PlatformStore(platform::CryptoHandle handle) : handle_(handle) {}
  PlatformStore(PlatformStore&& other) noexcept : handle_(std::exchange(other.handle_, 0)) {}
  PlatformStore& operator=(PlatformStore&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~PlatformStore() { Close(); }

  platform::CryptoHandle Get() const { return handle_; }
  explicit operator bool() const { return handle_ != 0; }
  void Close() {
    if (handle_ != 0) Crypt32().CloseStore(std::exchange(handle_, 0), 0);
  }

 private:
  platform::CryptoHandle handle_ = 0;
};

class PlatformCertificate {
 public:
  PlatformCertificate() = default;
  explicit PlatformCertificate(platform::CryptoHandle handle) : handle_(handle) {}
  PlatformCertificate(PlatformCertificate&& other) noexcept : handle_(other.Release()) {}
  PlatformCertificate& operator=(PlatformCertificate&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~PlatformCertificate() { Free(); }

  platform::CryptoHandle Get() const { return handle_; }
  explicit operator bool() const { return handle_ != 0; }
  platform::CryptoHandle Release() { return std::exchange(handle_, 0); }
  void Free() {
    if (handle_ != 0) Crypt32().FreeContext(Release());
  }
  PlatformCertificate Duplicate() const { return PlatformCertificate(Crypt32().DuplicateContext(handle_)); }
  bool HasKey() const;

 private:
  platform::CryptoHandle handle_ = 0;
};

}  // namespace tarn::pki
