// The platform's crypto functions, looked up at run time. A missing one answers kNotOnPlatform when it is
// called, of Ncrypt -1; where a path has an alternative, test it first.
//
//   platform::CryptoHandle sha256;
//   if (int error = CngOpenProvider(u"SHA256", 0, &sha256)) return error;
//   if (int error = Cng().bcrypt.CreateHash(sha256, &hash, nullptr, 0, 0)) return error;
#pragma once

#include "netlib/crypto/errors.h"
#include "platform/crypto/advapi32.h"
#include "platform/crypto/bcrypt.h"
#include "platform/crypto/ncrypt.h"
#include "platform/modules/loaded_module.h"

namespace tarn::crypto {

template <auto kFunction>
using CngFunction = platform::LoadedFunction<kFunction, CryptoError::kNotOnPlatform>;
template <auto kFunction>
using NcryptFunction = platform::LoadedFunction<kFunction, -1>;
template <auto kFunction>
using CapiFunction = platform::LoadedFunction<kFunction, 0>;  // 0 is their failure

struct CngBcryptSet : platform::LoadedModule {
  CngBcryptSet() : LoadedModule("Bcrypt.dll") {}
  CngFunction<platform::BCryptOpenAlgorithmProvider> OpenAlgorithmProvider{this,
                                                                           "BCryptOpenAlgorithmProvider"};
  CngFunction<platform::BCryptCloseAlgorithmProvider> CloseAlgorithmProvider{this,
                                                                             "BCryptCloseAlgorithmProvider"};
  CngFunction<platform::BCryptGetProperty> GetProperty{this, "BCryptGetProperty"};
  CngFunction<platform::BCryptSetProperty> SetProperty{this, "BCryptSetProperty"};
  CngFunction<platform::BCryptCreateHash> CreateHash{this, "BCryptCreateHash"};
  CngFunction<platform::BCryptHashData> HashData{this, "BCryptHashData"};
  CngFunction<platform::BCryptFinishHash> FinishHash{this, "BCryptFinishHash"};
  CngFunction<platform::BCryptDuplicateHash> DuplicateHash{this, "BCryptDuplicateHash"};
  CngFunction<platform::BCryptDestroyHash> DestroyHash{this, "BCryptDestroyHash"};
  CngFunction<platform::BCryptImportKey> ImportKey{this, "BCryptImportKey"};
  CngFunction<platform::BCryptGenerateSymmetricKey> GenerateSymmetricKey{this, "BCryptGenerateSymmetricKey"};
  CngFunction<platform::BCryptDestroyKey> DestroyKey{this, "BCryptDestroyKey"};
  CngFunction<platform::BCryptEncrypt> Encrypt{this, "BCryptEncrypt"};
  CngFunction<platform::BCryptDecrypt> Decrypt{this, "BCryptDecrypt"};
  CngFunction<platform::BCryptDeriveKeyPBKDF2> DeriveKeyPBKDF2{this, "BCryptDeriveKeyPBKDF2"};
  CngFunction<platform::BCryptGenerateKeyPair> GenerateKeyPair{this, "BCryptGenerateKeyPair"};
  CngFunction<platform::BCryptFinalizeKeyPair> FinalizeKeyPair{this, "BCryptFinalizeKeyPair"};
  CngFunction<platform::BCryptImportKeyPair> ImportKeyPair{this, "BCryptImportKeyPair"};
  CngFunction<platform::BCryptExportKey> ExportKey{this, "BCryptExportKey"};
  CngFunction<platform::BCryptSignHash> SignHash{this, "BCryptSignHash"};
  CngFunction<platform::BCryptVerifySignature> VerifySignature{this, "BCryptVerifySignature"};
  CngFunction<platform::BCryptSecretAgreement> SecretAgreement{this, "BCryptSecretAgreement"};
  CngFunction<platform::BCryptDeriveKey> DeriveKey{this, "BCryptDeriveKey"};
  CngFunction<platform::BCryptDestroySecret> DestroySecret{this, "BCryptDestroySecret"};
};

struct CngNcryptSet : platform::LoadedModule {
  CngNcryptSet() : LoadedModule("Ncrypt.dll") {}
  NcryptFunction<platform::NCryptOpenStorageProvider> OpenStorageProvider{this, "NCryptOpenStorageProvider"};
  NcryptFunction<platform::NCryptFreeObject> FreeObject{this, "NCryptFreeObject"};
  NcryptFunction<platform::NCryptCreatePersistedKey> CreatePersistedKey{this, "NCryptCreatePersistedKey"};
  NcryptFunction<platform::NCryptFinalizeKey> FinalizeKey{this, "NCryptFinalizeKey"};
  NcryptFunction<platform::NCryptOpenKey> OpenKey{this, "NCryptOpenKey"};
  NcryptFunction<platform::NCryptSetProperty> SetProperty{this, "NCryptSetProperty"};
  NcryptFunction<platform::NCryptImportKey> ImportKey{this, "NCryptImportKey"};
  NcryptFunction<platform::NCryptExportKey> ExportKey{this, "NCryptExportKey"};
  NcryptFunction<platform::NCryptSignHash> SignHash{this, "NCryptSignHash"};
  NcryptFunction<platform::NCryptVerifySignature> VerifySignature{this, "NCryptVerifySignature"};
  NcryptFunction<platform::NCryptEncrypt> Encrypt{this, "NCryptEncrypt"};
  NcryptFunction<platform::NCryptDecrypt> Decrypt{this, "NCryptDecrypt"};
  NcryptFunction<platform::NCryptSecretAgreement> SecretAgreement{this, "NCryptSecretAgreement"};
  NcryptFunction<platform::NCryptDeriveKey> DeriveKey{this, "NCryptDeriveKey"};
};

// Apart from the others, since without Advapi32 there are no random bytes at all.
struct CngRandomSet {
  struct Advapi32 : platform::LoadedModule {
    Advapi32() : LoadedModule("Advapi32.dll") {}
    CapiFunction<platform::CryptAcquireContextA> AcquireContext{this, "CryptAcquireContextA"};
    CapiFunction<platform::CryptReleaseContext> ReleaseContext{this, "CryptReleaseContext"};
    CapiFunction<platform::CryptGenRandom> GenRandom{this, "CryptGenRandom"};
  } advapi32;
  struct Bcrypt : platform::LoadedModule {
    Bcrypt() : LoadedModule("Bcrypt.dll") {}
    CngFunction<platform::BCryptGenRandom> GenRandom{this, "BCryptGenRandom"};
  } bcrypt;

  void Load();
  void Unload();
};

struct CngEntryPoints {
  CngBcryptSet bcrypt;
  CngNcryptSet ncrypt;
  CngRandomSet random;
};

// Loads all sets at the first use, and again at the first one after CngUnloadAll.
CngEntryPoints& Cng();

// The provider of an algorithm, opened by whoever needs it first and then kept for the whole process. The
// platform's status, or kNotOnPlatform where its functions aren't loaded.
[[nodiscard]] int CngOpenProvider(const char16_t* algorithm, uint32_t flags,
                                  platform::CryptoHandle* provider);

// When the library is unloaded: closes the providers that were kept open and forgets every function. Objects
// that still hold handles must be gone.
void CngUnloadAll();

}  // namespace tarn::crypto
