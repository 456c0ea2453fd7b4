// The library's own ciphers beside libcrypto's.
#include <openssl/evp.h>

#include <memory>
#include <vector>

#include "netlib/crypto/algorithm.h"
#include "plain_libcrypto.h"
#include "timing.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

// Encrypts and decrypts the same 16 KiB with the library's ciphers and with libcrypto's, using
// equal keys and IVs. Each row of the table in main names an algorithm for both sides, and Measure
// sets up one object for each, then times repeated calls on it. Key setup therefore stays out of
// the result, while ciphers with a tag get their nonce anew in every call, on either side.
constexpr int kCalls = 50;
const std::vector<uint8_t> message(16 * 1024, 7);

struct Row {
  const char* name;
  int id;
  int mode;
  size_t key_length, iv_length;
  const EVP_CIPHER* reference;
};

void Measure(const Row& row, bool decrypt) {
  const std::vector<uint8_t> bytes(64, 9), other(64, 5);  // XTS wants different halves of a key
  // Sixteen bytes of 9, then bytes of 5, cut to the length wanted: a key of 32 has two different
  // halves.
  std::vector<uint8_t> key(bytes.begin(), bytes.begin() + 16);
  key.insert(key.end(), other.begin(), other.end());
  key.resize(row.key_length);
  const ByteView iv = ByteView(bytes).first(row.iv_length);
  const bool is_aead = EVP_CIPHER_get_flags(row.reference) & EVP_CIPH_FLAG_AEAD_CIPHER;

  CryptoAlgorithm ours;
  // For XTS no IV is set here. Its data unit of 16384 bytes is as long as the message, so each
  // call handles one unit.
  const CipherSetup setup = {.key = key,
                             .iv = row.mode == CipherMode::kXts ? ByteView() : iv,
                             .decrypt = decrypt,
                             .mode = row.mode,
                             .options = "AESXTSDataUnitLength=16384"};
  if (ours.SelectCipher(row.id, setup) != 0) std::abort();
  String output;
  // The direction was fixed by the setup, so the same methods also serve for decrypting.
  const auto run_ours = [&] {
    output.Clear();
    if (is_aead) Use(ours.InitAead({.nonce = iv, .tag_length = 16}));
    Use(is_aead ? ours.GetCipher()->EncryptAead(message, !decrypt, output)
                : ours.GetCipher()->Encrypt(message, false, output, nullptr));
  };

  std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> theirs(EVP_CIPHER_CTX_new(),
                                                                         &EVP_CIPHER_CTX_free);
  // libcrypto reads 16 bytes of IV for plain ChaCha20, though its row says 12; that works because
  // iv points to the start of 64 bytes.
  EVP_CipherInit_ex(theirs.get(), row.reference, nullptr, key.data(), iv.data(), !decrypt);
  // An update may put out up to a block more than it takes in.
  std::vector<uint8_t> out(message.size() + 32);
  const auto run_theirs = [&] {
    int length;
    uint8_t tag[16];
    // Null for cipher and key keeps both and sets only the nonce.
    if (is_aead) EVP_CipherInit_ex(theirs.get(), nullptr, nullptr, nullptr, iv.data(), !decrypt);
    EVP_CipherUpdate(theirs.get(), out.data(), &length, message.data(), static_cast<int>(message.size()));
    // The message was never encrypted with this key, so no tag would match it; decrypting is timed
    // without the final step.
    if (!is_aead || decrypt) return;
    EVP_CipherFinal_ex(theirs.get(), out.data(), &length);
    EVP_CIPHER_CTX_ctrl(theirs.get(), EVP_CTRL_AEAD_GET_TAG, sizeof tag, tag);
  };
  PrintBeside((std::string(row.name) + (decrypt ? ", decrypting" : "")).c_str(),
              NanosecondsPer(kCalls, run_ours), NanosecondsPer(kCalls, run_theirs));
}

}  // namespace

int main(int, char** arguments) {
  UsePlainLibcrypto(arguments);
  const Row rows[] = {
      {"AES-128-CBC, 16 KiB", AlgorithmId::kAes, CipherMode::kCbc, 16, 16, EVP_aes_128_cbc()},
      {"AES-256-CBC, 16 KiB", AlgorithmId::kAes, CipherMode::kCbc, 32, 16, EVP_aes_256_cbc()},
      {"AES-128-CTR, 16 KiB", AlgorithmId::kAes, CipherMode::kCtr, 16, 16, EVP_aes_128_ctr()},
      {"AES-128-XTS, 16 KiB", AlgorithmId::kAes, CipherMode::kXts, 32, 16, EVP_aes_128_xts()},
      {"AES-128-GCM, 16 KiB", AlgorithmId::kAesGcm, 0, 16, 12, EVP_aes_128_gcm()},
      {"AES-256-GCM, 16 KiB", AlgorithmId::kAesGcm, 0, 32, 12, EVP_aes_256_gcm()},
      {"ChaCha20, 16 KiB", AlgorithmId::kChaCha20, 0, 32, 12, EVP_chacha20()},
      {"ChaCha20-Poly1305, 16 KiB", AlgorithmId::kChaCha20Poly1305, 0, 32, 12, EVP_chacha20_poly1305()},
      {"Triple DES in CBC, 16 KiB", AlgorithmId::kTripleDes, CipherMode::kCbc, 24, 8, EVP_des_ede3_cbc()},
  };
  for (const Row& row : rows)
    for (bool decrypt : {false, true}) Measure(row, decrypt);
}
