// The providers of ciphers, the import of keys, and the calls that use them.

#include <algorithm>
#include <climits>
#include <cstring>

#include "platform/crypto/bcrypt.h"
#include "platform/crypto/cipher_keys.h"

namespace tarn::platform {

namespace {

constexpr uint32_t kObjectLength = 654;  // the keys here need none of it, callers provide it all the same
// The largest block of the ciphers here, in bytes; CfbKey::Begin checks again against the block of
// the actual cipher.
constexpr uint32_t kMaxSegment = 16;

struct ModeRow {
  std::u16string_view name;
  CipherKeyMaker* make;
};

constexpr ModeRow kModes[] = {
    {u"ChainingModeCBC", MakeCbcKey},
    {u"ChainingModeECB", MakeEcbKey},
    {u"ChainingModeCFB", MakeCfbKey},
    {u"ChainingModeGCM", MakeGcmKey},
};

// Holds settings, not keys. MakeKey passes on the mode and segment of that moment, so a caller
// sets the properties first and makes the key afterwards; a later change selects the maker for
// later keys.
class CipherProvider : public AlgorithmProvider {
 public:
  explicit CipherProvider(const char* name) : name_(name) {}

  std::shared_ptr<CipherKey> MakeKey(std::span<const uint8_t> key) const {
    return mode_->make(name_, key, segment_);
  }

  int GetProperty(std::u16string_view name, KeyBytes& value) const override {
    if (name != u"ObjectLength") return CryptoStatus::kNotSupported;
    value.resize(sizeof kObjectLength);
    std::memcpy(value.data(), &kObjectLength, sizeof kObjectLength);
    return CryptoStatus::kSuccess;
  }

  int SetProperty(std::u16string_view name, std::span<const uint8_t> value) override {
    if (name == u"ChainingMode") return SetMode(value);
    if (name == u"MessageBlockLength") return SetSegment(value);
    return CryptoStatus::kNotSupported;
  }

 private:
  int SetMode(std::span<const uint8_t> value) {
    for (const ModeRow& mode : kModes) {
      // The caller's size is in bytes and includes the terminator: "ChainingModeCBC" has 15
      // characters, so (15 + 1) * 2 = 32 bytes are expected. Comparing the sizes first keeps
      // memcmp inside the value.
      const size_t size = (mode.name.size() + 1) * sizeof(char16_t);  // with the zero that ends it
      if (value.size() != size || std::memcmp(value.data(), mode.name.data(), size) != 0) continue;
      mode_ = &mode;
      return CryptoStatus::kSuccess;
    }
    return CryptoStatus::kNotSupported;
  }

  int SetSegment(std::span<const uint8_t> value) {
    uint32_t segment = 0;
    if (value.size() != sizeof segment) return CryptoStatus::kInvalidLength;
    std::memcpy(&segment, value.data(), sizeof segment);
    // Zero must be kept out, as CfbKey divides by the segment and steps by it.
    if (segment == 0 || segment > kMaxSegment) return CryptoStatus::kInvalidParameter;
    segment_ = segment;
    return CryptoStatus::kSuccess;
  }

  // The pointer is kept, not the text, so the string must outlive the provider.
  const char* name_;
  // CBC applies until ChainingMode is set, and the segment is one byte until MessageBlockLength is
  // set.
  const ModeRow* mode_ = &kModes[0];
  uint32_t segment_ = 1;
};

class XtsProvider : public AlgorithmProvider {
 public:
  explicit XtsProvider(const char* name) : name_(name) {}
  std::shared_ptr<CipherKey> MakeKey(std::span<const uint8_t> key) const { return MakeXtsKey(name_, key); }

 private:
  const char* name_;
};

// A maker returns null for a key that doesn't fit the cipher, which becomes kInvalidParameter;
// *key is written on success alone.
int AddKey(std::shared_ptr<CipherKey> made, CryptoHandle* key) {
  if (made == nullptr) return CryptoStatus::kInvalidParameter;
  *key = AddCryptoObject(std::move(made));
  return CryptoStatus::kSuccess;
}

// Shared by both directions. A null output asks for the length: the key is not run and the iv does
// not move, but *result is set. Output is as long as input in these modes, so the answer is simply
// the input length.
int Crypt(CryptoHandle key, CipherCall call, uint32_t size, uint32_t* result) {
  const auto found = CryptoObjectOf<CipherKey>(key);
  if (found == nullptr) return CryptoStatus::kInvalidHandle;
  const size_t length = call.input.size();
  // CipherContext::Run passes lengths to libcrypto as int, hence the upper limit. The size of the
  // buffer is ignored when there is no buffer.
  if (length > INT_MAX || (call.output != nullptr && size < length)) return CryptoStatus::kInvalidLength;
  if (call.output != nullptr)
    if (int status = found->Crypt(call)) return status;
  *result = static_cast<uint32_t>(length);
  return CryptoStatus::kSuccess;
}

}  // namespace

std::shared_ptr<AlgorithmProvider> OpenCipherProvider(const char* name, uint32_t flags) {
  return flags == 0 ? std::make_shared<CipherProvider>(name) : nullptr;
}

std::shared_ptr<AlgorithmProvider> OpenXtsProvider(const char* name, uint32_t flags) {
  return flags == 0 ? std::make_shared<XtsProvider>(name) : nullptr;
}

// Takes a header of three 32-bit words, then the raw key. The caller's object buffer is not used,
// but its length must still be at least kObjectLength. XTS providers are not accepted here.
int BCryptImportKey(CryptoHandle algorithm, const char16_t* type, CryptoHandle* key, uint8_t*,
                    uint32_t object_length, const uint8_t* blob, uint32_t length) {
  const auto provider = CryptoObjectOf<CipherProvider>(algorithm);
  if (provider == nullptr) return CryptoStatus::kInvalidHandle;
  if (type != std::u16string_view(u"KeyDataBlob")) return CryptoStatus::kNotSupported;
  uint32_t header[3];
  static_assert(sizeof header == BCryptKeyBlob::kHeaderLength);
  if (length < sizeof header || object_length < kObjectLength) return CryptoStatus::kInvalidLength;
  // Copied out because the blob is bytes and need not be aligned for 32-bit reads.
  std::memcpy(header, blob, sizeof header);
  if (header[0] != BCryptKeyBlob::kMagic || header[1] != BCryptKeyBlob::kVersion)
    return CryptoStatus::kInvalidParameter;
  // The length has to match exactly: a blob of 28 bytes must announce a key of 28 - 12 = 16. The
  // earlier size check keeps this subtraction from wrapping.
  if (header[2] != length - sizeof header) return CryptoStatus::kInvalidLength;
  return AddKey(provider->MakeKey({blob + sizeof header, header[2]}), key);
}

int BCryptGenerateSymmetricKey(CryptoHandle algorithm, CryptoHandle* key, const uint8_t* secret,
                               uint32_t length) {
  // XtsProvider is not a CipherProvider, so it needs a lookup of its own; kInvalidHandle follows
  // when neither matches.
  if (const auto xts = CryptoObjectOf<XtsProvider>(algorithm))
    return AddKey(xts->MakeKey({secret, length}), key);
  const auto provider = CryptoObjectOf<CipherProvider>(algorithm);
  if (provider == nullptr) return CryptoStatus::kInvalidHandle;
  return AddKey(provider->MakeKey({secret, length}), key);
}

int BCryptEncrypt(CryptoHandle key, const uint8_t* input, uint32_t length, BCryptAuthInfo* info, uint8_t* iv,
                  uint32_t iv_length, uint8_t* output, uint32_t size, uint32_t* result) {
  return Crypt(key, {true, {input, length}, output, {iv, iv_length}, info}, size, result);
}

int BCryptDecrypt(CryptoHandle key, const uint8_t* input, uint32_t length, BCryptAuthInfo* info, uint8_t* iv,
                  uint32_t iv_length, uint8_t* output, uint32_t size, uint32_t* result) {
  return Crypt(key, {false, {input, length}, output, {iv, iv_length}, info}, size, result);
}

}  // namespace tarn::platform
