/*
 * Tests the authenticated ciphers against libcrypto and against misuse. Reference computes the
 * expected ciphertext and tag in one go, while Run sends the same message through a
 * CryptoAlgorithm in random pieces. The other cases check that a nonce can't serve twice, that a
 * refused setup or key leaves nothing usable, and that failed calls leave the output empty.
 * Ciphertext and tag travel as one string, with the tag at the end.
 */
#include <doctest/doctest.h>

#include "../hex_of.h"
#include "cipher_runs.h"
#include "netlib/crypto/cipher/soft_cipher.h"
#include "netlib/crypto/cng/cng_cipher.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/poly1305.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

struct Message {
  Bytes key, nonce, auth_data, text;
  size_t tag_length;
};

Bytes Reference(const char* name, const Message& message) {
  // A local variable because the parameter list keeps its address, so it must live until the
  // cipher has read the list.
  size_t nonce_length = message.nonce.size();
  OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_size_t(OSSL_CIPHER_PARAM_IVLEN, &nonce_length),
      OSSL_PARAM_construct_octet_string(OSSL_CIPHER_PARAM_AEAD_TAG, nullptr, message.tag_length),
      OSSL_PARAM_construct_end()};
  const bool is_ocb = std::string_view(name).ends_with("OCB");
  // Only OCB has to know the length of its tag before it starts, since the length enters the
  // computation. For the others, an earlier end mark cuts the list short.
  if (!is_ocb) parameters[1] = OSSL_PARAM_construct_end();
  EvpEncryption cipher(name, message.key, message.nonce, parameters);
  int length;
  // A null output tells libcrypto that these bytes are only authenticated. They must go in before
  // the text.
  if (!message.auth_data.empty())
    EVP_EncryptUpdate(cipher.Context(), nullptr, &length, message.auth_data.data(),
                      static_cast<int>(message.auth_data.size()));
  Bytes out = cipher.Run(message.text);
  Bytes tag(message.tag_length);
  // The tag exists only once the text has been finished, so it is fetched after Run and appended
  // as the tested ciphers do.
  REQUIRE(EVP_CIPHER_CTX_ctrl(cipher.Context(), EVP_CTRL_AEAD_GET_TAG, static_cast<int>(tag.size()),
                              tag.data()) == 1);
  out.insert(out.end(), tag.begin(), tag.end());
  return out;
}

// The code of the last call. Pieces before it have a multiple of `unit` bytes.
int Run(CryptoAlgorithm& algorithm, const Message& message, bool decrypt, const Bytes& data, size_t unit,
        String& output) {
  // Starting with InitAead lets the same object take several messages, even with a nonce it has
  // already used.
  REQUIRE(algorithm.InitAead({.nonce = message.nonce,
                              .tag_length = static_cast<int>(message.tag_length),
                              .auth_data = message.auth_data}) == 0);
  Cipher& cipher = *algorithm.GetCipher();
  ByteView rest = data;
  // Pieces are cut only while over 100 bytes remain, and they leave at least 20. Of 150 bytes in
  // units of 16, at most 130 / 16 * 16 = 128 go early. The final call thus holds the whole tag,
  // which has up to 16 bytes, when decrypting.
  const auto run = [&](size_t length, bool final) {
    const ByteView piece = rest.first(length);
    rest = rest.subspan(length);
    return decrypt ? cipher.DecryptAead(piece, final, output) : cipher.EncryptAead(piece, final, output);
  };
  while (rest.size() > 100 && UpTo(5) > 0) REQUIRE(run(UpTo((rest.size() - 20) / unit) * unit, false) == 0);
  return run(rest.size(), true);
}

}  // namespace

TEST_CASE("authenticated ciphers give libcrypto's results in pieces, and let nothing changed through") {
  struct {
    int id;
    const char* reference;
    // All in bytes. Equal least and most values fix a nonce at 12 bytes; the tag length runs from
    // its least value up to 16.
    size_t key_length, least_nonce, most_nonce, least_tag, unit;
  } cases[] = {
      {AlgorithmId::kAesGcm, "AES-128-GCM", 16, 1, 16, 12, 1},
      {AlgorithmId::kAesGcm, "AES-256-GCM", 32, 12, 12, 12, 1},
      {AlgorithmId::kAesOcb, "AES-128-OCB", 16, 1, 15, 1, 16},
      {AlgorithmId::kAesOcb, "AES-192-OCB", 24, 12, 12, 16, 16},
      {AlgorithmId::kChaCha20Poly1305, "ChaCha20-Poly1305", 32, 12, 12, 16, 1},
  };
  for (auto& c : cases)
    for (int round = 0; round < 100; ++round) {
      // The first round has an empty text, so at least once there is nothing but a tag.
      // Authenticated data is left out in some rounds, since its absence is a case of its own.
      const Message message = {.key = RandomBytes(c.key_length),
                               .nonce = RandomBytes(c.least_nonce + UpTo(c.most_nonce - c.least_nonce)),
                               .auth_data = RandomBytes(UpTo(3) > 0 ? UpTo(70) : 0),
                               .text = RandomBytes(round == 0 ? 0 : UpTo(2500)),
                               .tag_length = c.least_tag + UpTo(16 - c.least_tag)};
      CAPTURE(std::string(c.reference));
      CAPTURE(message.nonce.size());
      CAPTURE(message.tag_length);
      CAPTURE(message.text.size());
      CipherSetup setup = {.key = message.key, .iv = message.nonce};
      CryptoAlgorithm encrypting, decrypting;
      REQUIRE(encrypting.SelectCipher(c.id, setup) == 0);
      String sealed, opened;
      REQUIRE(Run(encrypting, message, false, message.text, c.unit, sealed) == 0);
      REQUIRE(HexOf(sealed) == HexOf(Reference(c.reference, message)));

      setup.decrypt = true;
      REQUIRE(decrypting.SelectCipher(c.id, setup) == 0);
      Bytes changed = BytesFrom(sealed);
      REQUIRE(Run(decrypting, message, true, changed, c.unit, opened) == 0);
      REQUIRE(BytesFrom(opened) == message.text);
      // One flipped bit anywhere, in the ciphertext or in the tag. Even an empty text leaves a
      // byte to change, because the tag has at least one.
      changed[UpTo(changed.size() - 1)] ^= static_cast<uint8_t>(1 << UpTo(7));
      REQUIRE(Run(decrypting, message, true, changed, c.unit, opened) == CryptoError::kBadTag);
      // The string held the right plaintext before this call, and early pieces may have added
      // more. A bad tag must clear it all, so no caller gets unverified text.
      REQUIRE(opened.IsEmpty());
    }
}

TEST_CASE("authenticated messages need a fresh nonce and a whole tag") {
  const Bytes key = RandomBytes(32), nonce = RandomBytes(12), text = RandomBytes(20);
  struct {
    int id;
    size_t nonce;
    int tag_length, error;
  } cases[] = {
      {AlgorithmId::kAesGcm, 12, 8, CryptoError::kBadTagLength},
      {AlgorithmId::kAesGcm, 12, 17, CryptoError::kBadTagLength},
      {AlgorithmId::kAesGcm, 0, 16, CryptoError::kBlockLength},
      {AlgorithmId::kAesOcb, 0, 16, CryptoError::kBlockLength},
      {AlgorithmId::kAesOcb, 12, 17, CryptoError::kBadTagLength},
  };
  for (auto& c : cases) {
    CAPTURE(c.id);
    CAPTURE(c.tag_length);
    CryptoAlgorithm algorithm;
    REQUIRE(algorithm.SelectCipher(c.id, {.key = key}) == 0);
    CHECK(algorithm.InitAead({.nonce = ByteView(nonce).first(c.nonce), .tag_length = c.tag_length}) ==
          c.error);
    String output;
    // After a refused InitAead the cipher must not fall back on some earlier or empty nonce, so
    // encryption has to fail too.
    CHECK(algorithm.GetCipher()->EncryptAead(text, true, output) != 0);
    CHECK(output.IsEmpty());
  }

  for (int id : {AlgorithmId::kAesGcm, AlgorithmId::kAesOcb, AlgorithmId::kChaCha20Poly1305}) {
    CAPTURE(id);
    CryptoAlgorithm algorithm;
    REQUIRE(algorithm.SelectCipher(id, {.key = key, .iv = nonce}) == 0);
    String output;
    CHECK(algorithm.GetCipher()->EncryptAead(text, true, output) == 0);
    // One finished message uses up the nonce, and an InitAead without a nonce doesn't bring it
    // back.
    CHECK(algorithm.GetCipher()->EncryptAead(text, true, output) != 0);  // under the same nonce
    CHECK(algorithm.InitAead({}) != 0);

    REQUIRE(algorithm.SelectCipher(id, {.key = key, .iv = nonce, .decrypt = true}) == 0);
    String opened("before");
    // Five bytes can't hold a tag of 16. The text already in the string must be gone after the
    // failure.
    CHECK(algorithm.GetCipher()->DecryptAead(ByteView(output).first(5), true, opened) ==
          (id == AlgorithmId::kChaCha20Poly1305 ? CryptoError::kNoTag : CryptoError::kBadTag));
    CHECK(opened.IsEmpty());

    REQUIRE(algorithm.InitAead({.nonce = nonce, .tag_length = 16}) == 0);
    // The direction was fixed at selection: on a decrypting object, even EncryptAead checks a tag
    // and finds none in random bytes.
    CHECK(algorithm.GetCipher()->EncryptAead(RandomBytes(40), true, opened) == CryptoError::kBadTag);
    CHECK(opened.IsEmpty());
  }
}

TEST_CASE("a refused key leaves no earlier one in use") {
  const Bytes key = RandomBytes(16), nonce = RandomBytes(12);
  SoftCipher own;
  CngCipher platform;
  // The two classes are used directly here, and each takes its own set of algorithm numbers.
  const std::pair<Cipher*, int> ciphers[] = {{&own, LocalCipher::kAesGcm}, {&platform, AlgorithmId::kAesGcm}};
  for (auto [cipher, algorithm] : ciphers) {
    REQUIRE(cipher->Init(algorithm, {.key = key, .iv = nonce}) == 0);
    REQUIRE(cipher->Init(algorithm, {.key = ByteView(key).first(15), .iv = nonce}) != 0);
    String output;
    // Either step may report the missing key, but one of them must. The inner parentheses are
    // needed because doctest can't take apart an expression with ||.
    CHECK((cipher->InitAead({.nonce = nonce}) != 0 || cipher->EncryptAead(key, true, output) != 0));
    CHECK(output.IsEmpty());
  }
}

TEST_CASE("ChaCha20-Poly1305 without padding authenticates the bare bytes") {
  const Bytes key = RandomBytes(32), nonce = RandomBytes(12), auth_data = RandomBytes(5),
              text = RandomBytes(70);
  CryptoAlgorithm algorithm;
  REQUIRE(algorithm.SelectCipher(AlgorithmId::kChaCha20Poly1305, {.key = key, .iv = nonce}) == 0);
  REQUIRE(algorithm.InitAead({.nonce = nonce, .auth_data = auth_data, .no_padding = true}) == 0);
  String sealed;
  REQUIRE(algorithm.GetCipher()->EncryptAead(text, true, sealed) == 0);

  // libcrypto's ChaCha20 takes 16 bytes: a block counter of 4, here zero, and then the nonce of
  // 12.
  Bytes iv(4);
  iv.insert(iv.end(), nonce.begin(), nonce.end());
  // Encrypting zeros gives the key stream. The first 32 bytes of block 0 are the Poly1305 key.
  Bytes stream = EvpEncryption("ChaCha20", key, iv).Run(Bytes(64 + text.size()));
  Poly1305 sum(stream.data());
  // The standard construction fills both parts up to 16 bytes with zeros and adds their lengths.
  // Here neither is summed, and 5 and 70 bytes are no multiples of 16, so filling up would change
  // the tag.
  sum.Update(auth_data.data(), auth_data.size());
  sum.Update(sealed.Bytes(), text.size());
  Bytes tag(16);
  sum.Finish(tag.data());
  CHECK(HexOf(ByteView(sealed).subspan(text.size())) == HexOf(tag));
}
