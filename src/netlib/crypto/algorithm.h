// The algorithm holder: one object through which the whole library chooses and runs a digest, a MAC, a cipher or a
// public key, whose operations stand in netlib/pubkey/operations.h.
//
//   CryptoAlgorithm algorithm;
//   if (int error = algorithm.SelectHashByName("SHA256")) return error;
//   if (int error = algorithm.GetHasher()->Update(data, true)) return error;
//   Use(algorithm.GetHasher()->GetDigest());
//
// Every selection makes a new implementation object, the library's own or the platform's. With
// UseFIPSCompliantAPI only approved algorithms can be selected, and all run on the platform; the setting is read
// at the selection.
//
// A selector's code is CryptoError's, that of the object's Init or a status of the platform's; some leave a text as
// the holder's last error. After a failure there may be no object. One thread at a time.
#pragma once

#include "netlib/base/component/component_base.h"
#include "netlib/crypto/algorithm_ids.h"
#include "netlib/crypto/cng/cng_key_handles.h"
#include "netlib/crypto/interfaces.h"
#include "netlib/crypto/mac/umac.h"
#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {
class NcryptHandle;
}

namespace tarn::crypto {

// Which implementation a selector takes; with UseFIPSCompliantAPI always the platform's.
struct CryptoPath {
  enum : int { kOwn = 0, kPlatform = 1, kDefault = 2 };  // the default is the library's own
};

class CryptoAlgorithm : public ComponentBase {
 public:
  [[nodiscard]] int SelectHash(int id, int path = CryptoPath::kDefault);
  [[nodiscard]] int SelectHashByName(const char* name, int path = CryptoPath::kDefault);
  [[nodiscard]] int SelectHmac(int id, ByteView key, int path = CryptoPath::kDefault);
  [[nodiscard]] int SelectHmacByName(const char* name, ByteView key, int path = CryptoPath::kDefault);
  [[nodiscard]] int SelectCipher(int id, const CipherSetup& setup, int path = CryptoPath::kDefault);
  [[nodiscard]] int SelectCipherByName(const char* name, const CipherSetup& setup,
                                       int path = CryptoPath::kDefault);
  // A key of 16 bytes, a tag of 32, 64, 96 or 128 bits; Error::kRefused for others.
  [[nodiscard]] int SelectUmac(ByteView key, int tag_bits);
  // An XTS-AES key on the platform, see GetXtsKey; data units count in bytes.
  [[nodiscard]] int SelectXtsKey(ByteView key, int unit_length);
  [[nodiscard]] int SelectRsa(const pubkey::RsaKeyData& key, int path = CryptoPath::kDefault);
  [[nodiscard]] int SelectDsa(const pubkey::DsaKeyData& key, int path = CryptoPath::kDefault);
  [[nodiscard]] int SelectEcc(const pubkey::EcKeyData& key, int path = CryptoPath::kDefault);
  // A key of the platform's that stays in its store, with its public part.
  void SelectStoredRsa(pubkey::NcryptHandle stored, const pubkey::RsaKeyData& public_key);
  void SelectStoredEcc(pubkey::NcryptHandle stored, const pubkey::EcKeyData& public_key);

  // Begins a message of the selected AEAD cipher.
  [[nodiscard]] int InitAead(const AeadSetup& setup);

  // The selected object, null for another kind.
  Hasher* GetHasher() const { return hasher_.get(); }
  MacHasher* GetMacHasher() const { return mac_hasher_.get(); }
  Cipher* GetCipher() const { return cipher_.get(); }
  UmacState* GetUmac() const { return umac_.get(); }
  CngKeyHandles* GetXtsKey() const { return xts_key_.get(); }
  pubkey::RsaAlgorithm* GetRsa() const { return rsa_.get(); }
  pubkey::DsaAlgorithm* GetDsa() const { return dsa_.get(); }
  pubkey::EccAlgorithm* GetEcc() const { return ecc_.get(); }

  int Id() const { return id_; }
  bool IsOnPlatform() const { return is_on_platform_; }

  void ReleaseImpl();
  // Drops the running message of a hash or a MAC, and the key of RSA or DSA; nothing to do for others.
  // Error::kOutOfMemory without an object.
  [[nodiscard]] int Reset();
  // Becomes a second holder in the middle of the other's message. Only hashes can be copied.
  [[nodiscard]] int CopyFrom(const CryptoAlgorithm& other);

 private:
  bool Hold(int id, int path);

  int id_ = AlgorithmId::kNone;
  bool is_on_platform_ = false;
  std::unique_ptr<Hasher> hasher_;
  std::unique_ptr<MacHasher> mac_hasher_;
  std::unique_ptr<Cipher> cipher_;
  std::unique_ptr<UmacState> umac_;
  std::unique_ptr<CngKeyHandles> xts_key_;
  std::unique_ptr<pubkey::RsaAlgorithm> rsa_;
  std::unique_ptr<pubkey::DsaAlgorithm> dsa_;
  std::unique_ptr<pubkey::EccAlgorithm> ecc_;
};

}  // namespace tarn::crypto
