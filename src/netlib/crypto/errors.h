// The result codes of hashes, ciphers, MACs, key derivation and random bytes. A status of the platform's
// passes through as it is; running out of memory is Error::kOutOfMemory.
#pragma once

namespace tarn::crypto {

struct CryptoError {
  enum : int {
    kNotOnPlatform = 600,  // it lacks the algorithm or the function, or has no random bytes
    kPlatformKeyLength = 601,
    kPlatformDataLength = 602,  // of the data or the initialisation vector
    kPlatformMode = 604,
    kUnknownHashName = 1106,  // for a signature
    kNoMaskInput = 1113,
    kUnknownAlgorithm = 2001,  // the number or name of a hash or a cipher
    kBadTagLength = 2009,
    kBadTag = 2010,             // the message was changed, or belongs to another key or nonce
    kUnknownDerivation = 3001,  // no key derivation has that name
    kUnavailable = 9998,        // no such algorithm, mode or parameter here
    kRefusedInFips = 9999,      // UseFIPSCompliantAPI is on
  };
};

}  // namespace tarn::crypto
