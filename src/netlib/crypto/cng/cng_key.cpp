/*
 * Keeps a provider and one key of the platform, and crypts with that key in place. The provider is
 * opened first, then gets its properties, and then the key is made; the unit length of XTS is set
 * on the key itself and so comes after it. A handle of 0 means that there is none, which lets
 * Close run at any time, also twice.
 */
#include "netlib/crypto/cng/cng_key.h"

#include <string_view>

#include "netlib/crypto/cng/entry_points.h"

namespace tarn::crypto {

int CngKey::OpenAlgorithm(const char16_t* name, const char16_t* implementation) {
  Close();
  return Cng().bcrypt.OpenAlgorithmProvider(&algorithm_, name, implementation, 0);
}

int CngKey::SetMode(const char16_t* mode) {
  // The platform wants bytes: ChainingModeECB has 15 characters, which makes 16 with the zero, or
  // 32 bytes.
  const size_t size =
      (std::u16string_view(mode).size() + 1) * sizeof(char16_t);  // with the zero that ends it
  return Cng().bcrypt.SetProperty(algorithm_, u"ChainingMode", mode, static_cast<uint32_t>(size));
}

int CngKey::SetSegmentLength(uint32_t bytes) {
  return Cng().bcrypt.SetProperty(algorithm_, u"MessageBlockLength", &bytes, sizeof bytes);
}

int CngKey::Import(ByteView key) {
  // The old key lives in memory_, so it has to go before that is assigned again.
  DestroyKey();
  uint32_t memory = 0;
  uint32_t written = 0;
  auto* number = reinterpret_cast<uint8_t*>(&memory);
  if (int error = Cng().bcrypt.GetProperty(algorithm_, u"ObjectLength", number, sizeof memory, &written))
    return error;
  if (int error = memory_.Assign(static_cast<int>(memory), nullptr)) return error;

  using Blob = platform::BCryptKeyBlob;
  // Three numbers of 32 bits stand in front of the key, so 16 bytes of key make a blob of 28.
  const uint32_t header[] = {Blob::kMagic, Blob::kVersion, static_cast<uint32_t>(key.size())};
  static_assert(sizeof header == Blob::kHeaderLength);
  String blob;
  blob.MakeSecure();
  if (int error = blob.Assign(sizeof header, header)) return error;
  if (int error = blob.AppendBytes(key)) return error;
  return Cng().bcrypt.ImportKey(algorithm_, u"KeyDataBlob", &key_, memory_.Bytes(), memory, blob.Bytes(),
                                static_cast<uint32_t>(blob.Length()));
}

int CngKey::GenerateXts(ByteView key) {
  DestroyKey();
  return Cng().bcrypt.GenerateSymmetricKey(algorithm_, &key_, key.data(), static_cast<uint32_t>(key.size()));
}

int CngKey::SetUnitLength(uint32_t bytes) {
  return Cng().bcrypt.SetProperty(key_, u"MessageBlockLength", &bytes, sizeof bytes);
}

int CngKey::Crypt(bool encrypt, std::span<uint8_t> data, std::span<uint8_t> iv,
                  platform::BCryptAuthInfo* info) const {
  const auto call = [&](const auto& function) {
    const auto length = static_cast<uint32_t>(data.size());
    uint32_t written = 0;
    // Input and output are the same bytes with the same length, so any padding must already be
    // there.
    return function(key_, data.data(), length, info, iv.data(), static_cast<uint32_t>(iv.size()), data.data(),
                    length, &written);
  };
  return encrypt ? call(Cng().bcrypt.Encrypt) : call(Cng().bcrypt.Decrypt);
}

void CngKey::Close() {
  // The key goes before the provider that it was made from.
  DestroyKey();
  if (algorithm_ != 0) Cng().bcrypt.CloseAlgorithmProvider(algorithm_, 0);
  algorithm_ = 0;
}

void CngKey::DestroyKey() {
  if (key_ != 0) Cng().bcrypt.DestroyKey(key_);
  key_ = 0;
}

}  // namespace tarn::crypto
