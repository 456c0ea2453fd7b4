/*
 * Compares the stream ciphers with Nettle, libcrypto and Crypto++. The functions ahead of the
 * tests share one signature, so that a table row can name its reference, and each encrypts a whole
 * message in one go. The library gets the same message in pieces cut at any byte, which shows
 * whether its key stream goes on correctly from the middle of a block. The last test covers the
 * end of ChaCha20's counter.
 */
#include <crypto++/algparam.h>
#include <crypto++/salsa.h>
#include <doctest/doctest.h>
#include <nettle/arcfour.h>
#include <nettle/chacha.h>

#include "../hex_of.h"
#include "cipher_runs.h"
#include "netlib/crypto/errors.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

// RC4 has no nonce, and the unnamed parameter is there for the common signature.
Bytes ByNettleRc4(const Bytes& key, const Bytes&, const Bytes& message) {
  arcfour_ctx context;
  arcfour_set_key(&context, key.size(), key.data());
  Bytes out(message.size());
  arcfour_crypt(&context, out.size(), out.data(), message.data());
  return out;
}

// Nettle takes no lengths here: it reads 32 bytes of key and 8 of nonce, so a row must have
// exactly these. Setting the nonce also starts the block counter at 0.
Bytes ByNettleChaCha(const Bytes& key, const Bytes& nonce, const Bytes& message) {
  chacha_ctx context;
  chacha_set_key(&context, key.data());
  chacha_set_nonce(&context, nonce.data());
  Bytes out(message.size());
  chacha_crypt(&context, out.size(), out.data(), message.data());
  return out;
}

// The first four bytes of its IV are the counter.
Bytes ByLibcrypto(const Bytes& key, const Bytes& nonce, const Bytes& message) {
  // The counter is little-endian, so this is 3, as in the options of the row that uses it. With
  // the nonce's 12 bytes it makes the 16 that libcrypto expects.
  Bytes iv = {3, 0, 0, 0};
  iv.insert(iv.end(), nonce.begin(), nonce.end());
  return EvpEncryption("ChaCha20", key, iv).Run(message);
}

// Cipher and rounds are template arguments because the table's function pointer has no place for
// them.
template <typename Cipher, int kRounds>
Bytes ByCryptopp(const Bytes& key, const Bytes& nonce, const Bytes& message) {
  typename Cipher::Encryption cipher;
  cipher.SetKey(key.data(), key.size(),
                CryptoPP::MakeParameters("Rounds", kRounds)(
                    "IV", CryptoPP::ConstByteArrayParameter(nonce.data(), nonce.size())));
  Bytes out(message.size());
  cipher.ProcessData(out.data(), message.data(), out.size());
  return out;
}

}  // namespace

TEST_CASE("stream ciphers give the key streams of other libraries, in pieces of any length") {
  struct {
    int id;
    size_t key_length, nonce_length;
    const char* options;
    Bytes (*reference)(const Bytes& key, const Bytes& nonce, const Bytes& message);
  } cases[] = {
      {AlgorithmId::kRc4, 1, 0, nullptr, ByNettleRc4},
      {AlgorithmId::kRc4, 256, 0, nullptr, ByNettleRc4},
      {AlgorithmId::kChaCha20, 32, 8, nullptr, ByNettleChaCha},
      {AlgorithmId::kChaCha20, 32, 12, "ChaChaInitialCounter=3", ByLibcrypto},
      {AlgorithmId::kSalsa20, 32, 24, nullptr, ByCryptopp<CryptoPP::XSalsa20, 20>},
      {AlgorithmId::kSalsa20, 32, 24, "SalsaRounds=12", nullptr},  // whose nonce takes 20 all the same
      {AlgorithmId::kSalsa20, 32, 8, "Salsa20Algorithm=0", ByCryptopp<CryptoPP::Salsa20, 20>},
      {AlgorithmId::kSalsa20, 16, 8, "Salsa20Algorithm=0,SalsaRounds=12", ByCryptopp<CryptoPP::Salsa20, 12>},
      {AlgorithmId::kSalsa20, 16, 8, "Salsa20Algorithm=0,SalsaRounds=8", ByCryptopp<CryptoPP::Salsa20, 8>},
  };
  for (auto& c : cases)
    for (size_t round = 0; round < 30; ++round) {
      CAPTURE(c.id);
      CAPTURE(c.options);
      const Bytes key = RandomBytes(c.key_length), nonce = RandomBytes(c.nonce_length);
      const Bytes message = RandomBytes(UpTo(3000));
      CipherSetup setup = {.key = key, .iv = nonce, .options = c.options};
      const Bytes encrypted = RunInPieces(c.id, setup, message, 1);
      // A row without a reference shows only that encryption and decryption agree.
      if (c.reference != nullptr) REQUIRE(HexOf(encrypted) == HexOf(c.reference(key, nonce, message)));
      setup.decrypt = true;
      REQUIRE(RunInPieces(c.id, setup, encrypted, 1) == message);
    }
}

TEST_CASE("ChaCha20 stops before its counter begins again") {
  // One byte more than a key stream block, which has 64.
  const Bytes key = RandomBytes(32), nonce = RandomBytes(12), message(65);
  CryptoAlgorithm algorithm;
  // This is 2^32 - 1, the last value of a 32-bit counter, so a single block is left.
  const CipherSetup setup = {.key = key, .iv = nonce, .options = "ChaChaInitialCounter=4294967295"};
  REQUIRE(algorithm.SelectCipher(AlgorithmId::kChaCha20, setup) == 0);
  String output;
  // Refused as a whole, without using up the block: the next call still gets all 64 bytes. After
  // that even one byte is too many.
  CHECK(algorithm.GetCipher()->Encrypt(message, false, output, nullptr) == CryptoError::kKeyStreamEnds);
  CHECK(algorithm.GetCipher()->Encrypt(ByteView(message).first(64), false, output, nullptr) == 0);
  CHECK(algorithm.GetCipher()->Encrypt(ByteView(message).first(1), true, output, nullptr) ==
        CryptoError::kKeyStreamEnds);
  CHECK(output.Length() == 64);
}
