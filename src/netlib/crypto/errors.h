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
    kDecryptionStreamEnds = 1001,  // kKeyStreamEnds, when AES-GCM decrypts
    kUnknownHashName = 1106,       // for a signature
    kNoMaskInput = 1113,
    kUnknownAlgorithm = 2001,  // the number or name of a hash or a cipher
    kUnknownMode = 2002,       // for this cipher
    kNotWholeBlocks = 2003,    // the message must be, with this mode and padding
    kBadPadding = 2004,
    kKeyLength = 2005,
    kBlockLength = 2006,     // of the block, the initialisation vector, the nonce or a data unit
    kNothingToSteal = 2007,  // ciphertext stealing takes more than one block
    kNoTag = 2008,
    kBadTagLength = 2009,
    kBadTag = 2010,             // the message was changed, or belongs to another key or nonce
    kKeyStreamEnds = 2011,      // after that many bytes it would begin again
    kStreamNonceLength = 3000,  // of ChaCha20 and Salsa20
    kStreamKeyLength = 3001,    // the same
    kUnknownDerivation = 3001,  // no key derivation has that name
    kRounds = 3002,             // of Salsa20, TEA and XTEA
    kUnavailable = 9998,        // no such algorithm, mode or parameter here
    kRefusedInFips = 9999,      // UseFIPSCompliantAPI is on
  };
};

}  // namespace tarn::crypto
