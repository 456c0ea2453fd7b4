// The platform's crypto functions, looked up at run time, in one set for each group of users. A missing one
// answers kNotOnPlatform when it is called; where a path has an alternative, test it first.
//
//   if (int error = Cng().random.bcrypt.GenRandom(0, bytes, count, flags)) …
#pragma once

#include "netlib/crypto/errors.h"
#include "platform/crypto/advapi32.h"
#include "platform/crypto/bcrypt.h"
#include "platform/loaded_module.h"

namespace tarn::crypto {

template <auto kFunction>
using CngFunction = platform::LoadedFunction<kFunction, CryptoError::kNotOnPlatform>;
template <auto kFunction>
using CapiFunction = platform::LoadedFunction<kFunction, 0>;  // 0 is their failure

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
  CngRandomSet random;
};

// Loads all sets at the first use, and again at the first one after CngUnloadAll.
CngEntryPoints& Cng();

// When the library is unloaded: closes the providers that were kept open and forgets every function. Objects
// that still hold handles must be gone.
void CngUnloadAll();

}  // namespace tarn::crypto
