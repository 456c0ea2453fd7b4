#include "netlib/crypto/algorithm.h"

#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "netlib/crypto/cipher/soft_cipher.h"
#include "netlib/crypto/cng/cng_cipher.h"
#include "netlib/crypto/cng/cng_hasher.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/hash/soft_hasher.h"
#include "netlib/crypto/mac/soft_hmac.h"
#include "netlib/pubkey/cng/cng_dsa.h"
#include "netlib/pubkey/cng/cng_ecc.h"
#include "netlib/pubkey/cng/cng_rsa.h"
#include "netlib/pubkey/dsa/soft_dsa.h"
#include "netlib/pubkey/ec/soft_ecc.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/rsa/soft_rsa.h"

namespace tarn::crypto {

namespace {

constexpr size_t kPlatformGcmNonce = 12;

template <typename Own, typename Platform, typename Interface, typename Key>
int SelectKey(bool is_on_platform, const Key& key, std::unique_ptr<Interface>& selected) {
  if (is_on_platform)
    selected = std::make_unique<Platform>();
  else
    selected = std::make_unique<Own>();
  return selected->ImportKey(key);
}

}  // namespace

// Lets go of what was selected before. Whether the new algorithm runs on the platform.
bool CryptoAlgorithm::Hold(int id, int path) {
  ReleaseImpl();
  id_ = id;
  is_on_platform_ = path == CryptoPath::kPlatform || ProcessSettings::use_fips_compliant_api;
  return is_on_platform_;
}

int CryptoAlgorithm::SelectHash(int id, int path) {
  if (ProcessSettings::use_fips_compliant_api && !IsFipsHash(id)) return CryptoError::kRefusedInFips;
  if (Hold(id, path)) {
    const int index = HashPlatformIndex(id);
    if (index < 0) return CryptoError::kNotOnPlatform;
    hasher_ = std::make_unique<CngHasher>();
    return hasher_->Init(index);
  }
  const int index = HashLocalIndex(id);
  if (index < 0) return CryptoError::kUnavailable;
  auto hasher = std::make_unique<SoftHasher>();
  const int error = hasher->Init(index);
  hasher->SetKeccakPadding(id >= AlgorithmId::kKeccak224 && id <= AlgorithmId::kKeccak512);
  hasher_ = std::move(hasher);
  return error;
}

int CryptoAlgorithm::SelectHashByName(const char* name, int path) {
  return SelectHash(HashAlgorithmIdFromName(name), path);
}

int CryptoAlgorithm::SelectHmac(int id, ByteView key, int path) {
  if (ProcessSettings::use_fips_compliant_api && !IsFipsHmac(id)) return CryptoError::kRefusedInFips;
  const bool is_on_platform = Hold(id, path);
  const int index = is_on_platform ? HmacPlatformIndex(id) : HmacLocalIndex(id);
  if (index < 0) return is_on_platform ? CryptoError::kNotOnPlatform : CryptoError::kUnavailable;
  if (is_on_platform)
    mac_hasher_ = std::make_unique<CngHmac>();
  else
    mac_hasher_ = std::make_unique<SoftHmac>();
  return mac_hasher_->Init(index, key);
}

int CryptoAlgorithm::SelectHmacByName(const char* name, ByteView key, int path) {
  return SelectHmac(HmacAlgorithmIdFromName(name), key, path);
}

int CryptoAlgorithm::SelectCipher(int id, const CipherSetup& setup, int path) {
  if (ProcessSettings::use_fips_compliant_api && !IsFipsCipher(id)) {
    String text;
    if (int error = text.Format("The symmetrical algorithm %s is not supported in FIPS mode.",
                                CipherAlgorithmName(id)))
      return error;
    return SetError(CryptoError::kRefusedInFips, text.Data());
  }
  if (!Hold(id, path)) {
    const int index = CipherLocalIndex(id);
    if (index < 0) return CryptoError::kUnavailable;
    cipher_ = std::make_unique<SoftCipher>();
    return cipher_->Init(index, setup);
  }
  if (setup.mode == CipherMode::kOfb || setup.mode == CipherMode::kCbcStealing)
    return SetError(CryptoError::kUnavailable,
                    "The cipher mode is not supported in Windows CNG implementation.");
  cipher_ = std::make_unique<CngCipher>();
  return cipher_->Init(id, setup);
}

int CryptoAlgorithm::SelectCipherByName(const char* name, const CipherSetup& setup, int path) {
  return SelectCipher(CipherAlgorithmIdFromName(name), setup, path);
}

int CryptoAlgorithm::SelectUmac(ByteView key, int tag_bits) {
  ReleaseImpl();
  id_ = AlgorithmId::kUmac;
  umac_ = std::make_unique<UmacState>();
  return umac_->SetTagAndKey(key, tag_bits);
}

int CryptoAlgorithm::SelectXtsKey(ByteView key, int unit_length) {
  Hold(AlgorithmId::kPlatformXtsKey, CryptoPath::kPlatform);
  xts_key_ = std::make_unique<CngKeyHandles>();
  if (int error = xts_key_->LoadXtsKey(key)) return error;
  return unit_length > 0 ? xts_key_->SetUnitLength(unit_length) : 0;
}

int CryptoAlgorithm::SelectRsa(const pubkey::RsaKeyData& key, int path) {
  return SelectKey<pubkey::SoftRsa, pubkey::CngRsa>(Hold(AlgorithmId::kRsa, path), key, rsa_);
}

int CryptoAlgorithm::SelectDsa(const pubkey::DsaKeyData& key, int path) {
  return SelectKey<pubkey::SoftDsa, pubkey::CngDsa>(Hold(AlgorithmId::kDsa, path), key, dsa_);
}

int CryptoAlgorithm::SelectEcc(const pubkey::EcKeyData& key, int path) {
  const bool is_on_platform = Hold(AlgorithmId::kEcc, path);
  const bool is_eddsa =
      key.curve_id == pubkey::EcCurveId::kEd25519 || key.curve_id == pubkey::EcCurveId::kEd448;
  if (is_on_platform && is_eddsa)
    return SetError(pubkey::PubkeyError::kEcUnsupported, "EdDSA is unsupported in FIPS mode or CNG.");
  return SelectKey<pubkey::SoftEcc, pubkey::CngEcc>(is_on_platform, key, ecc_);
}

void CryptoAlgorithm::SelectStoredRsa(pubkey::NcryptHandle stored, const pubkey::RsaKeyData& public_key) {
  Hold(AlgorithmId::kRsa, CryptoPath::kPlatform);
  rsa_ = std::make_unique<pubkey::CngRsa>(std::move(stored), public_key);
}

void CryptoAlgorithm::SelectStoredEcc(pubkey::NcryptHandle stored, const pubkey::EcKeyData& public_key) {
  Hold(AlgorithmId::kEcc, CryptoPath::kPlatform);
  ecc_ = std::make_unique<pubkey::CngEcc>(std::move(stored), public_key);
}

int CryptoAlgorithm::InitAead(const AeadSetup& setup) {
  if (cipher_ == nullptr) return Error::kOutOfMemory;
  if (is_on_platform_ && id_ == AlgorithmId::kAesGcm && setup.nonce.size() != kPlatformGcmNonce)
    return SetError(CryptoError::kUnavailable,
                    "Invalid IV size: Windows CNG requires that the IV size for AES-GCM must be 96 bits.");
  return cipher_->InitAead(setup);
}

void CryptoAlgorithm::ReleaseImpl() {
  hasher_.reset();
  mac_hasher_.reset();
  cipher_.reset();
  umac_.reset();
  xts_key_.reset();
  rsa_.reset();
  dsa_.reset();
  ecc_.reset();
  id_ = AlgorithmId::kNone;
  is_on_platform_ = false;
}

int CryptoAlgorithm::Reset() {
  if (rsa_ != nullptr) return rsa_->Reset();
  if (dsa_ != nullptr) return dsa_->Reset();
  if (HashLocalIndex(id_) >= 0) return hasher_ != nullptr ? hasher_->Reset() : Error::kOutOfMemory;
  if (HmacLocalIndex(id_) >= 0) return mac_hasher_ != nullptr ? mac_hasher_->Reset() : Error::kOutOfMemory;
  return 0;
}

int CryptoAlgorithm::CopyFrom(const CryptoAlgorithm& other) {
  std::unique_ptr<Hasher> copy = other.hasher_ != nullptr ? other.hasher_->Clone() : nullptr;
  if (other.hasher_ != nullptr && copy == nullptr) return Error::kOutOfMemory;
  ReleaseImpl();
  if (copy == nullptr) return 0;
  hasher_ = std::move(copy);
  id_ = other.id_;
  is_on_platform_ = other.is_on_platform_;
  return 0;
}

}  // namespace tarn::crypto
