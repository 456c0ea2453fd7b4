// Each block cipher with keys of all its lengths, beside another library's.
#include <crypto++/algparam.h>
#include <crypto++/tea.h>
#include <doctest/doctest.h>
#include <gcrypt.h>
#include <mcrypt.h>
#include <nettle/arctwo.h>
#include <nettle/blowfish.h>
#include <nettle/cast128.h>
#include <nettle/twofish.h>

#include <functional>
#include <string>

#include "../hex_of.h"
#include "netlib/crypto/algorithm.h"
#include "random_bytes.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

// The message goes in as one final piece and must consist of whole blocks. The same options have
// to be given for both directions, since they can change the block size and the number of rounds.
Bytes Run(int id, const Bytes& key, const Bytes& message, const char* options, bool decrypt) {
  CryptoAlgorithm algorithm;
  REQUIRE(algorithm.SelectCipher(
              id, {.key = key, .decrypt = decrypt, .mode = CipherMode::kEcb, .options = options}) == 0);
  String output;
  Cipher& cipher = *algorithm.GetCipher();
  REQUIRE((decrypt ? cipher.Decrypt(message, true, output, nullptr)
                   : cipher.Encrypt(message, true, output, nullptr)) == 0);
  return Bytes(output.Bytes(), output.Bytes() + output.Length());
}

// Encrypts whole blocks by another library.
using Reference = std::function<Bytes(const Bytes& key, const Bytes& message)>;

// The key setter and the encryption function are template arguments, so one body serves each
// Nettle cipher with these signatures. Nettle wants the length to be a multiple of the block size.
template <typename Context, auto kSetKey, auto kEncrypt>
Bytes ByNettle(const Bytes& key, const Bytes& message) {
  Context context;
  kSetKey(&context, key.size(), key.data());
  Bytes out(message.size());
  kEncrypt(&context, out.size(), out.data(), message.data());
  return out;
}

Bytes ByGcryptIdea(const Bytes& key, const Bytes& message) {
  // This call has to come before other uses of libgcrypt, because it also initializes the library.
  gcry_check_version(nullptr);
  gcry_control(GCRYCTL_DISABLE_SECMEM, 0);
  gcry_control(GCRYCTL_INITIALIZATION_FINISHED, 0);
  gcry_cipher_hd_t cipher;
  REQUIRE(gcry_cipher_open(&cipher, GCRY_CIPHER_IDEA, GCRY_CIPHER_MODE_ECB, 0) == 0);
  gcry_cipher_setkey(cipher, key.data(), key.size());
  Bytes out(message.size());
  gcry_cipher_encrypt(cipher, out.data(), out.size(), message.data(), message.size());
  gcry_cipher_close(cipher);
  return out;
}

Reference Mcrypt(const char* name) {
  // Both arguments are taken by value because mcrypt wants writable buffers and encrypts in place:
  // the copy of the message becomes the result. The name is held as a string of its own, so it
  // outlives the call that made the function.
  return [name = std::string(name)](Bytes key, Bytes message) {
    std::string algorithm = name, mode = "ecb";
    MCRYPT cipher = mcrypt_module_open(algorithm.data(), nullptr, mode.data(), nullptr);
    REQUIRE(cipher != nullptr);
    mcrypt_generic_init(cipher, key.data(), static_cast<int>(key.size()), nullptr);
    mcrypt_generic(cipher, message.data(), static_cast<int>(message.size()));
    mcrypt_generic_deinit(cipher);
    mcrypt_module_close(cipher);
    return message;
  };
}

template <typename Cipher>
Reference Cryptopp(const char* parameter, int value, size_t block = 8) {
  // The function keeps only the pointer to the parameter's name, which must therefore be a literal
  // or live as long. ProcessBlock takes one block at a time, so the step must equal the cipher's
  // block size in bytes.
  return [=](const Bytes& key, const Bytes& message) {
    typename Cipher::Encryption cipher;
    cipher.SetKey(key.data(), key.size(), CryptoPP::MakeParameters(parameter, value));
    Bytes out(message.size());
    for (size_t at = 0; at < out.size(); at += block) cipher.ProcessBlock(&message[at], &out[at]);
    return out;
  };
}

}  // namespace

TEST_CASE("block ciphers give the blocks of other libraries and take them back") {
  struct {
    int id;
    // Key lengths in bytes: 16, 32 and a step of 8 give 16, 24 and 32.
    size_t least_key, most_key, step;
    // Names in the options match in any case, with blanks around them, and unknown entries are
    // passed over. BlockSize is in bits, so 384 goes with the 48 bytes given to the reference.
    const char* options;
    Reference reference;
  } cases[] = {
      {AlgorithmId::kCast5, 5, 16, 1, nullptr, ByNettle<cast128_ctx, cast5_set_key, cast128_encrypt>},
      {AlgorithmId::kBlowfish, 8, 56, 1, nullptr, ByNettle<blowfish_ctx, blowfish_set_key, blowfish_encrypt>},
      {AlgorithmId::kTwofish, 16, 32, 1, nullptr, ByNettle<twofish_ctx, twofish_set_key, twofish_encrypt>},
      {AlgorithmId::kRc2, 1, 16, 1, nullptr, ByNettle<arctwo_ctx, arctwo_set_key, arctwo_encrypt>},
      {AlgorithmId::kIdea, 16, 16, 1, nullptr, ByGcryptIdea},
      {AlgorithmId::kRijndael, 16, 32, 8, "BlockSize = 128", Mcrypt("rijndael-128")},
      {AlgorithmId::kRijndael, 16, 32, 8, "BlockSize=192", Mcrypt("rijndael-192")},
      {AlgorithmId::kRijndael, 16, 32, 8, "x=1, blocksize=256, y", Mcrypt("rijndael-256")},
      {AlgorithmId::kTea, 16, 16, 1, nullptr, Cryptopp<CryptoPP::TEA>("Rounds", 64)},
      {AlgorithmId::kTea, 16, 16, 1, "TeaRounds=32", Cryptopp<CryptoPP::TEA>("Rounds", 32)},
      {AlgorithmId::kXtea, 16, 16, 1, "TeaRounds=32,XTEAAlgorithm=1", Cryptopp<CryptoPP::XTEA>("Rounds", 32)},
      {AlgorithmId::kXtea, 16, 16, 1, nullptr, nullptr},
      {AlgorithmId::kXxtea, 16, 16, 1, nullptr, Cryptopp<CryptoPP::BTEA>("BlockSize", 8, 8)},
      {AlgorithmId::kXxtea, 16, 16, 1, "BlockSize=384", Cryptopp<CryptoPP::BTEA>("BlockSize", 48, 48)},
  };
  for (auto& c : cases)
    for (size_t length = c.least_key; length <= c.most_key; length += c.step) {
      CAPTURE(c.id);
      CAPTURE(length);
      // 960 is a multiple of 8, 16, 24, 32 and 48, so the message is whole blocks for each case.
      const Bytes key = RandomBytes(length), message = RandomBytes(960);
      const Bytes encrypted = Run(c.id, key, message, c.options, false);
      // XTEA with its default options has no reference and is checked by the round trip alone. For
      // the others the first 48 bytes are compared, which is one block of the largest size or six
      // of the smallest.
      if (c.reference) CHECK(HexOf(encrypted, 48) == HexOf(c.reference(key, message), 48));
      CHECK(Run(c.id, key, encrypted, c.options, true) == message);
    }
}
