/*
 * Tests sealing a message to a public key and opening it with the private one, over the XOR, AES,
 * 3DES and AES-GCM schemes. IesEncrypt and IesDecrypt have to be given the same IesSettings, as
 * the sealed message is just point, ciphertext and tag. The tests go from round trips and altered
 * messages to an exchange with Crypto++ in both directions, and end with settings and keys that
 * must be refused. A failed call is expected to leave its output empty.
 */
#include "netlib/pubkey/ec/ecies.h"

#include <crypto++/eccrypto.h>
#include <crypto++/oids.h>
#include <crypto++/osrng.h>
#include <doctest/doctest.h>

#include "netlib/crypto/errors.h"
#include "netlib/pubkey/errors.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

EcKeyData MakeKey(int curve_id) {
  EcKeyData key;
  REQUIRE(key.GenerateKey(curve_id) == 0);
  return key;
}

}  // namespace

TEST_CASE("a message is opened by the key that it was sealed for, and by no other") {
  const uint8_t iv[16] = {1, 2, 3};
  struct {
    const char* what;
    int curve_id;
    IesSettings settings;
    // Made up of the ephemeral point, the padding and the tag. For "AES" on secp384r1 the point
    // takes 1 + 2 * 48 = 97 bytes, padding 10 bytes to 16 adds 6, and the SHA-1 tag is 20 long.
    // XOR needs no padding, and GCM has neither padding nor a separate MAC, only its tag of 16.
    // The IV isn't part of the message, so the case with one has no extra bytes.
    int overhead;  // of a message of 10 bytes
  } cases[] = {
      {"XOR", EcCurveId::kSecp256r1, {.scheme = IesSettings::kXor}, 65 + 20},
      {"XOR as SEC 1 has it",
       EcCurveId::kBrainpoolP320r1,
       {.scheme = IesSettings::kXor, .kdf_hash = 2, .mac_hash = 2, .first_counter = 1, .dhaes = false},
       81 + 32},
      {"AES", EcCurveId::kSecp384r1, {.kdf_info = BytesOf("S1"), .mac_info = BytesOf("S2")}, 97 + 6 + 20},
      {"AES with an IV",
       EcCurveId::kSecp256r1,
       {.cipher_key_bits = 128, .mac_key_bits = 64, .iv = iv},
       65 + 6 + 20},
      {"3DES", EcCurveId::kSecp521r1, {.scheme = IesSettings::kTripleDesCbc, .mac_hash = 5}, 133 + 6 + 20},
      {"AES-GCM", EcCurveId::kSecp256k1, {.scheme = IesSettings::kAesGcm}, 65 + 16},
  };
  const ByteView message = BytesOf("0123456789");
  for (auto& c : cases) {
    CAPTURE(c.what);
    const EcKeyData key = MakeKey(c.curve_id);
    String sealed, again, opened;
    REQUIRE(IesEncrypt(key, c.settings, message, sealed) == 0);
    CHECK(sealed.Length() == 10 + c.overhead);
    REQUIRE(IesEncrypt(key, c.settings, message, again) == 0);
    // Each call makes a new ephemeral key, so the same message never looks the same twice.
    CHECK(sealed.View() != again.View());
    REQUIRE(IesDecrypt(key, c.settings, sealed, opened) == 0);
    CHECK(opened == "0123456789");

    opened.Clear();
    CHECK(IesDecrypt(MakeKey(c.curve_id), c.settings, sealed, opened) == PubkeyError::kIesBadMessage);
    // The last byte belongs to the tag. The one 30 from the end falls elsewhere from case to case:
    // into the ciphertext for "XOR" (95 - 30 = 65, just behind the point), into the point for
    // "AES-GCM" (91 - 30 = 61). A damaged point may give another error than a bad tag, so only
    // failure is asked for.
    for (int changed : {sealed.Length() - 1, sealed.Length() - 30}) {
      String altered = sealed;
      altered.Bytes()[changed] ^= 1;
      CHECK(IesDecrypt(key, c.settings, altered, opened) != 0);
    }
    // 80 bytes are too few in every case: behind a point of 65 they leave 15, less than the
    // shortest tag of 16, and the larger points are cut themselves.
    CHECK(IesDecrypt(key, c.settings, ByteView(sealed).first(80), opened) == PubkeyError::kIesBadMessage);
    CHECK(opened.IsEmpty());
  }
}

TEST_CASE("another library opens our messages, and we open its") {
  using Scheme = CryptoPP::ECIES<CryptoPP::ECP, CryptoPP::SHA1, CryptoPP::NoCofactorMultiplication, true>;
  // A counter that starts at 1 and a MAC key of 128 bits are what Crypto++'s scheme uses; with
  // other values the two would derive different keys.
  const IesSettings settings = {.scheme = IesSettings::kXor, .mac_key_bits = 128, .first_counter = 1};
  const EcKeyData key = MakeKey(EcCurveId::kSecp256r1);
  auto integer = [](const String& number) {
    return CryptoPP::Integer(number.Bytes(), static_cast<size_t>(number.Length()));
  };
  Scheme::Decryptor decryptor;
  Scheme::Encryptor encryptor;
  decryptor.AccessKey().Initialize(CryptoPP::ASN1::secp256r1(), integer(key.d));
  encryptor.AccessKey().Initialize(CryptoPP::ASN1::secp256r1(), {integer(key.x), integer(key.y)});
  CryptoPP::AutoSeededRandomPool random;

  String sealed, opened;
  REQUIRE(IesEncrypt(key, settings, BytesOf("0123456789"), sealed) == 0);
  // Serves both directions: first for the opened 10 bytes, then for Crypto++'s sealed message of
  // 65 + 10 + 20 = 95.
  uint8_t bytes[100];
  const CryptoPP::DecodingResult result =
      decryptor.Decrypt(random, sealed.Bytes(), static_cast<size_t>(sealed.Length()), bytes);
  CHECK(result.isValidCoding);
  CHECK(std::string_view(reinterpret_cast<char*>(bytes), result.messageLength) == "0123456789");
  encryptor.Encrypt(random, BytesOf("0123456789").data(), 10, bytes);
  REQUIRE(IesDecrypt(key, settings, ByteView(bytes).first(encryptor.CiphertextLength(10)), opened) == 0);
  CHECK(opened == "0123456789");
}

TEST_CASE("settings and keys that don't serve are refused") {
  const EcKeyData key = MakeKey(EcCurveId::kSecp256r1);
  EcKeyData public_key;
  public_key.Assign(key, false);
  String out;
  // The two hash numbers have different ranges: 5 is refused for the derivation, though the 3DES
  // case above uses it for the MAC.
  struct {
    IesSettings settings;
    int error;
  } cases[] = {{{.kdf_hash = 5}, PubkeyError::kIesKdfHash},
               {{.mac_hash = 6}, PubkeyError::kIesMacHash},
               {{.scheme = 4}, PubkeyError::kIesScheme},
               {{.cipher_key_bits = -8}, crypto::CryptoError::kKeyLength}};
  for (auto& c : cases) CHECK(IesEncrypt(key, c.settings, BytesOf("m"), out) == c.error);
  CHECK(IesEncrypt(MakeKey(EcCurveId::kX25519), {}, BytesOf("m"), out) == PubkeyError::kEcUnsupported);
  // The message is far too short as well, so the missing private part is noticed first.
  CHECK(IesDecrypt(public_key, {}, BytesOf("m"), out) == PubkeyError::kEcNoPrivateKey);
  // From here to the end of the test there are no random bytes, so the keys have to be made above.
  // Without an ephemeral key sealing must fail and write nothing.
  platform::ScriptedRandom nothing({});
  CHECK(IesEncrypt(key, {.scheme = IesSettings::kXor}, BytesOf("m"), out) ==
        crypto::CryptoError::kNotOnPlatform);
  CHECK(out.IsEmpty());
}
