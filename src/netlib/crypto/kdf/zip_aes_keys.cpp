#include "netlib/crypto/kdf/zip_aes_keys.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/kdf/password_keys.h"
#include "netlib/crypto/random/random_generator.h"

namespace tarn::crypto {

int ZipAesKeys::Derive(std::string_view password, ByteView salt, int key_length, uint32_t flags) {
  constexpr int kIterations = 1000;
  constexpr int kVerifierLength = 2;
  const bool is_known = key_.Length() == key_length && password_ == password && flags_ == flags &&
                        std::ranges::equal(ByteView(salt_), salt);
  if (is_known) return 0;
  String derived;
  if (int error = PasswordDeriveKeyByName("HMACSHA1", BytesOf(password), salt, kIterations,
                                          2 * key_length + kVerifierLength, derived))
    return error;
  const uint8_t* bytes = derived.Bytes();
  if (int error = key_.Assign(key_length, bytes)) return error;
  if (int error = authentication_key_.Assign(key_length, bytes + key_length)) return error;
  verifier_ = (flags & kWithoutVerifier) != 0 ? 0 : LoadLittle<uint16_t>(bytes + 2 * key_length);
  flags_ = flags;
  if (int error = password_.Assign(password)) return error;
  return salt_.Assign(salt);
}

int ZipAesKeys::DeriveWithNewSalt(std::string_view password, int salt_length, uint32_t flags) {
  String salt;
  const bool is_kept = keeps_salt_ && salt_.Length() == salt_length;
  if (int error = is_kept ? salt_.CopyTo(salt) : RandomGenerator::FillString(salt_length, salt)) return error;
  return Derive(password, salt, 2 * salt_length, flags);
}

}  // namespace tarn::crypto
