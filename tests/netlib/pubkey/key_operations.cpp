/*
 * Takes keys from creation by name through signing, verifying, completion and export, using the
 * calls that the rest of the program uses. MakeKey supplies most of the keys; a CryptoAlgorithm
 * then holds a selected key and does the work on our own code or on the platform's, as the path or
 * FIPS mode decides. VerifyDataSignature reports a wrong signature as an error code, while the
 * verify calls on a holder return 0 and clear a bool. The store tests set up a PlatformKeyChip
 * before they open the key store.
 */
#include <doctest/doctest.h>

#include "netlib/base/errors.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/fips_mode.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pubkey/cng/capi_key_blob.h"
#include "netlib/pubkey/cng/ncrypt_handle.h"
#include "netlib/pubkey/cng/stored_key.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/keys.h"
#include "netlib/pubkey/libcrypto_keys.h"
#include "netlib/pubkey/operations.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "netlib/pubkey/records/object_ids.h"
#include "platform/crypto/ncrypt.h"

using namespace tarn;
using namespace tarn::crypto;
using namespace tarn::pubkey;
using namespace std::string_view_literals;

namespace {

// A size of 0 is for names that settle the size themselves, such as ECDSA_P256. A failure ends the
// running test at once, so the caller never goes on with half a key.
KeyContainer MakeKey(const char* name, int bits = 0) {
  KeyContainer key;
  REQUIRE(CreateKeyByAlgorithmName(name, bits, key) == 0);
  return key;
}

}  // namespace

TEST_CASE("keys of every kind are made by name, sign data and verify what they signed") {
  // The signer gets the hash name and the verifier the identifier, so the two must agree in each
  // row: SHA384 goes with 1.2.840.10045.4.3.3 for ECDSA. The Edwards rows name no hash because the
  // scheme hashes the message itself. The mixed case of the names shows that the lookup ignores
  // case.
  struct {
    const char* name;
    int bits;
    KeyContainer::Kind kind;
    const char *hash, *signature_oid;
  } cases[] = {
      {"rsa", 1024, KeyContainer::kRsa, "SHA256", "1.2.840.113549.1.1.11"},
      {"DSA", 512, KeyContainer::kDsa, "SHA1", "1.2.840.10040.4.3"},
      {"DSA", 2048, KeyContainer::kDsa, "SHA1", "1.2.840.10040.4.3"},
      {"DSA", 512, KeyContainer::kDsa, "SHA256", "2.16.840.1.101.3.4.3.2"},
      {"ecdsa_p384", 0, KeyContainer::kEllipticCurve, "SHA384", "1.2.840.10045.4.3.3"},
      {"ECDSA_SECP160K1", 0, KeyContainer::kEllipticCurve, "SHA256", "1.2.840.10045.4.3.2"},
      {"ECDSA_BRAINPOOLP512T1", 0, KeyContainer::kEllipticCurve, "SHA512", "1.2.840.10045.4.3.4"},
      {"Ed25519", 0, KeyContainer::kEdwards, "", "1.3.101.112"},
      {"ed448", 0, KeyContainer::kEdwards, "", "1.3.101.113"},
  };
  const ByteView data = BytesOf("what was signed");
  for (auto& c : cases) {
    CAPTURE(c.name);
    CAPTURE(c.bits);
    const KeyContainer key = MakeKey(c.name, c.bits);
    CHECK(key.kind == c.kind);
    String signature;
    REQUIRE(SignDataWithKey(data, c.hash, key, signature) == 0);
    // DSA and ECDSA signatures are two numbers in a DER SEQUENCE, whose tag is 0x30. RSA and
    // Edwards signatures have no such wrapping, so their first byte says nothing.
    const bool has_der_form = c.kind == KeyContainer::kDsa || c.kind == KeyContainer::kEllipticCurve;
    if (has_der_form) CHECK(signature.Bytes()[0] == 0x30);
    const AlgorithmIdentifier algorithm(c.signature_oid);
    CHECK(VerifyDataSignature(key, signature, data, algorithm) == 0);
    CHECK(VerifyDataSignature(key, signature, BytesOf("something else"), algorithm) == Error::kRefused);
  }
  // Has to stay without a key: the four creations below fail, and signing with it afterwards must
  // report that no signing key is there.
  KeyContainer none;
  String signature;
  // P-256 goes by ECDSA_P256 here, so the SECP256R1 spelling is unknown, and EDDSA alone doesn't
  // say which curve is meant.
  for (const char* name : {"ECDSA_P224", "ECDSA_SECP256R1", "EDDSA", ""})
    CHECK(CreateKeyByAlgorithmName(name, 0, none) == CryptoError::kUnknownAlgorithm);
  CHECK(SignDataWithKey(data, "SHA1", none, signature) == PubkeyError::kNoSigningKey);
}

TEST_CASE("a PSS signature is checked with the hash that its parameters name") {
  const KeyContainer key = MakeKey("RSA", 1024);
  // SignDataWithKey takes no padding, so the PSS signature is made by hand: hash first, then sign
  // the digest with a salt of 24 bytes. That differs from the default of 20, so a verifier that
  // ignored the parameters would fail.
  CryptoAlgorithm rsa;
  String digest, signature;
  REQUIRE(HashBufferByName(BytesOf("data"), "SHA384", digest) == 0);
  REQUIRE(rsa.SelectRsa(key.rsa) == 0);
  REQUIRE(RsaSign(rsa, digest, "SHA384", RsaSignaturePadding::Pss(24), signature) == 0);
  // This identifier says PSS but not which hash, unlike the ones in the table above. The hash has
  // to come from the parameters, where 2.16.840.1.101.3.4.2.2 is SHA-384.
  AlgorithmIdentifier algorithm("1.2.840.113549.1.1.10");
  algorithm.pss_params = std::make_unique<PssParameters>();
  algorithm.pss_params->hash_algorithm = AlgorithmIdentifier("2.16.840.1.101.3.4.2.2");
  algorithm.pss_params->salt_length = 24;
  CHECK(VerifyDataSignature(key, signature, BytesOf("data"), algorithm) == 0);
  // PSS has its own code for a mismatch, where the other kinds of signature above give kRefused.
  CHECK(VerifyDataSignature(key, signature, BytesOf("date"), algorithm) == PubkeyError::kRsaPssMismatch);
}

TEST_CASE("FIPS mode refuses small keys and other hashes, and says why") {
  // These keys must exist before FIPS mode starts, since creating an RSA key of 1024 bits is
  // refused once it is on.
  const KeyContainer small = MakeKey("RSA", 1024), dsa = MakeKey("DSA", 512), ed25519 = MakeKey("ED25519");
  const KeyContainer large = MakeKey("RSA", 2048);
  FipsMode fips;
  CryptoAlgorithm holder;
  const String digest = RandomBytes(20);
  String out;
  bool valid;

  // A small key can still be selected in FIPS mode; it is signing with it that fails. The text
  // speaks of the size although MD5 is refused too, so the size is checked before the hash.
  REQUIRE(holder.SelectRsa(small.rsa) == 0);
  CHECK(holder.IsOnPlatform());
  CHECK(RsaSign(holder, digest, "MD5", {}, out) == CryptoError::kRefusedInFips);
  CHECK(holder.LastErrorText() ==
        "Could not generate signature: FIPS mode requires that the RSA modulus size for signature generation "
        "must be "
        "2048 bits or more, but the size is only 1024 bits."sv);
  REQUIRE(holder.SelectRsa(large.rsa) == 0);
  // The 20 random bytes pass for a digest because that is the length of SHA-1.
  REQUIRE(RsaSign(holder, digest, "SHA1", {}, out) == 0);
  CHECK(RsaVerify(holder, digest, out, "SHA1", {}, &valid) == 0);
  CHECK(valid);
  CHECK(RsaSign(holder, digest, "MD5", {}, out) == CryptoError::kRefusedInFips);
  CHECK(
      holder.LastErrorText() ==
      "Could not generate signature with RSA: The signature hash algorithm is not supported in FIPS mode."sv);
  CHECK(RsaVerify(holder, digest, out, "MD5", {}, &valid) == CryptoError::kRefusedInFips);
  // The third value is the OAEP hash and the fourth the MGF1 hash, as the two error texts show.
  // The OAEP hash is checked even though the first value is false.
  CHECK(RsaEncryptOaep(holder, digest, {false, {}, "MD5"}, out) == CryptoError::kRefusedInFips);
  CHECK(holder.LastErrorText() ==
        "Could not encrypt with RSA: The OAEP RSA hash algorithm is not supported in FIPS mode."sv);
  // SHA1 passes as the OAEP hash, so the refusal is about MD5 for MGF1. It comes before the input
  // matters: 20 bytes couldn't be a ciphertext of a 2048-bit key, which has 256.
  CHECK(RsaDecryptOaep(holder, digest, {true, {}, "SHA1", "MD5"}, out) == CryptoError::kRefusedInFips);
  CHECK(holder.LastErrorText() ==
        "Could not decrypt with RSA: The OAEP MGF1 hash algorithm is not supported in FIPS mode."sv);

  REQUIRE(holder.SelectDsa(dsa.dsa) == 0);
  CHECK(DsaSign(holder, digest, SignatureForm::kRaw, out) == CryptoError::kRefusedInFips);
  // Checking old DSA signatures stays possible where making them is refused. The 40 bytes are two
  // raw numbers of 20 each, and the result 0 says that the check ran, not that the signature
  // holds.
  CHECK(DsaVerify(holder, digest, RandomBytes(40), &valid) == 0);
  CHECK(holder.SelectEcc(ed25519.edwards) == PubkeyError::kEcUnsupported);
  CHECK(holder.LastErrorText() == "EdDSA is unsupported in FIPS mode or CNG."sv);

  RsaKeyData rsa_key;
  DsaKeyData dsa_key;
  EcKeyData ec_key;
  CHECK(RsaCreateKeyParameters(1024, rsa_key) == CryptoError::kRefusedInFips);
  // The same refusal as without the last argument, which receives the error text.
  CHECK(RsaCreateKeyParameters(1024, rsa_key, &out) == CryptoError::kRefusedInFips);
  CHECK(out ==
        "Could not create RSA parameters: FIPS mode requires that the RSA modulus size must be 2048 bits or "
        "more, but "
        "the size is only 1024 bits.");
  CHECK(DsaCreateKeyParameters(1024, dsa_key) == CryptoError::kRefusedInFips);
  CHECK(EcGenerateKeyForCurve(EcCurveId::kSecp256k1, ec_key, CryptoPath::kDefault, &out) ==
        PubkeyError::kEcUnsupported);
  CHECK(out ==
        "Could not create ECDSA parameters: The curve secp256k1 is not supported in FIPS compliant mode.");
  REQUIRE(EcGenerateKeyForCurve(EcCurveId::kSecp384r1, ec_key) == 0);
  // With the point gone, the curve and the private number are what is left, and completing the key
  // has to compute x and y from them.
  ec_key.x.Clear();
  ec_key.y.Clear();
  REQUIRE(EccKeyComplete(ec_key) == 0);
  CHECK(ec_key.IsValid(true));
}

TEST_CASE("an ECDSA signature as long as a raw one is raw, also when it looks like DER") {
  // Just the public point is set, which is all that verifying needs.
  EcKeyData key;
  key.curve_id = EcCurveId::kSecp256r1;
  key.x = FromHex("253249f08af22a5d377426af5cbee592bba4a47bee5bc1d9b749c77dbab12a37");
  key.y = FromHex("0e9649f07c071a05c00c04042d2d57a3c8fc520536e39062c9b23d135b006a67");
  // For P-256 a raw signature is two numbers of 32 bytes, 64 in all, and this one has that length.
  // It also starts as DER does: 0x30, then 0x3e for 62 more bytes, which again makes 64. So the
  // first bytes can't decide the form, and the length has to.
  const String signature = FromHex(
      "303e021d6120726177207369676e6174757265206d6179200000000000000004"
      "01021d6c6f6f6b206c696b65204445522c20616e64207374696c6c2062652072");
  for (int path : {CryptoPath::kOwn, CryptoPath::kPlatform}) {
    CAPTURE(path);
    CryptoAlgorithm holder;
    // Set anew for each path, so that a success on the first can't hide a failure on the second.
    bool valid = false;
    REQUIRE(holder.SelectEcc(key, path) == 0);
    CHECK(EcdsaVerify(holder, BytesOf("0123456789abcdef0123456789abcdef"), signature, &valid) == 0);
    CHECK(valid);
  }
}

TEST_CASE("a holder works on the path that was asked for last") {
  const KeyContainer rsa = MakeKey("RSA", 512), ec = MakeKey("ECDSA_P256");
  CryptoAlgorithm holder;
  // The order matters: kDefault comes after kPlatform, so a holder that clung to its last path
  // would still be on the platform in the third round.
  for (int path : {CryptoPath::kOwn, CryptoPath::kPlatform, CryptoPath::kDefault}) {
    REQUIRE(holder.SelectRsa(rsa.rsa, path) == 0);
    CHECK(holder.IsOnPlatform() == (path == CryptoPath::kPlatform));
    CHECK(holder.Reset() == 0);
    REQUIRE(holder.SelectEcc(ec.ec, path) == 0);
    // Selecting an EC key must leave no RSA key behind in the holder.
    CHECK(holder.GetRsa() == nullptr);
    String signature;
    bool valid = false;
    REQUIRE(EcdsaSign(holder, RandomBytes(32), SignatureForm::kDer, signature) == 0);
    // The second call of RandomBytes gives other bytes than were signed, so the check runs,
    // returns 0 and finds the signature wrong.
    CHECK(EcdsaVerify(holder, RandomBytes(32), signature, &valid) == 0);
    CHECK(!valid);
  }
}

TEST_CASE("an RSA key as CryptoAPI takes it") {
  RsaKeyData key = MakeKey("RSA", 2048).rsa;
  String blob;
  // One zero in front makes the modulus 257 bytes long; the blob must still hold 256.
  REQUIRE(BytesPadLeftZeros(key.n, 257) == 0);
  REQUIRE(CapiRsaKeyBlob(key, blob) == 0);
  // A header of 20 bytes, the modulus, five numbers of half its length and the private exponent:
  // 20 + 256 + 640 + 256 = 1172.
  CHECK(blob.Length() == 20 + 256 + 5 * 128 + 256);
  // Numbers are little-endian here: 2048 is 00 08 00 00 and the exponent 65537 is 01 00 01 00.
  CHECK(blob.View().substr(8, 12) == "RSA2\x00\x08\x00\x00\x01\x00\x01\x00"sv);
  // Byte order is reversed, so the last byte of our big-endian modulus, at index 256 after
  // padding, comes first. The prime p follows at 276 in the same way.
  CHECK(blob.Bytes()[20] == key.n.Bytes()[256]);
  CHECK(blob.Bytes()[20 + 256] == key.p.Bytes()[127]);
}

TEST_CASE("a DSA key as CryptoAPI takes it") {
  DsaKeyData key = MakeKey("DSA", 1024).dsa;
  String blob;
  REQUIRE(BytesPadLeftZeros(key.p, 129) == 0);
  REQUIRE(CapiDsaKeyBlob(key, blob) == 0);
  // The private number may be shorter than q, and the blob holds it without zeros in front, so its
  // length comes from its bits: 153 bits take 20 bytes, 152 take 19.
  const int q = static_cast<int>(key.q.View().size()), x = (BytesBitLength(key.x) + 7) / 8;
  CHECK(blob.Length() == 52 + 3 * 128 + q + x);
  CHECK(blob.View().substr(0, 16) == "\x07\x03\0\0\0\x22\0\0DSS4\0\x04\0\0"sv);
  CHECK(blob.Bytes()[52] == key.p.Bytes()[128]);
}

TEST_CASE("a key that wasn't finalised is not in its store, and one in the chip stays there") {
  platform::PlatformKeyChip chip;
  const KeyContainer key = MakeKey("ECDSA_P256");
  const CngStoredKey place = {"mine", platform::kPlatformKeyStore, "secret"};
  String blob;
  {
    // Both handles end with this block, before the export below looks for the key.
    // NCryptFinalizeKey was not called, so nothing may be found under the name.
    NcryptHandle store, unfinished;
    REQUIRE(platform::NCryptOpenStorageProvider(store.Receive(), platform::kPlatformKeyStore) == 0);
    REQUIRE(platform::NCryptCreatePersistedKey(store.Get(), unfinished.Receive(), u"ECDSA_P256", u"mine") ==
            0);
  }
  CHECK(CngExportKeyByName(place, u"ECCPUBLICBLOB", blob) != 0);
  CHECK(CngImportKeyByName(place, MakeKey("ED25519"), {}) == PubkeyError::kKeyKindRefused);
  REQUIRE(CngImportKeyByName(place, key, {}) == 0);
  // The same place without its password must not give the private key out.
  CHECK(CngExportKeyByName({"mine", platform::kPlatformKeyStore}, u"ECCPRIVATEBLOB", blob) != 0);
  REQUIRE(CngExportKeyByName(place, u"ECCPRIVATEBLOB", blob) == 0);
  // The private number is the last part of the blob, after the public point.
  CHECK(blob.View().ends_with(key.ec.d.View()));
}

TEST_CASE("a key is exported from the machine's chip by its name and password") {
  platform::PlatformKeyChip chip;
  NcryptHandle store, key;
  REQUIRE(platform::NCryptOpenStorageProvider(store.Receive(), platform::kPlatformKeyStore) == 0);
  REQUIRE(platform::NCryptCreatePersistedKey(store.Get(), key.Receive(), u"ECDSA_P256", u"mine") == 0);
  // The password has to be set before the key is finalised. Its size is in bytes and counts the
  // closing zero: 7 UTF-16 units of 2 bytes make 14.
  REQUIRE(platform::NCryptSetProperty(key.Get(), u"PCP_MIGRATIONPASSWORD", u"secret", 14, 0) == 0);
  REQUIRE(platform::NCryptFinalizeKey(key.Get()) == 0);

  String blob;
  CHECK(CngExportKeyByName({"mine", platform::kPlatformKeyStore}, u"ECCPRIVATEBLOB", blob) != 0);
  CHECK(CngExportKeyByName({"mine", platform::kPlatformKeyStore, "guess"}, u"ECCPRIVATEBLOB", blob) != 0);
  // Neither a missing nor a wrong password may leave part of a key in the output.
  CHECK(blob.IsEmpty());
  CHECK(CngExportKeyByName({"mine", platform::kPlatformKeyStore, "secret"}, u"ECCPRIVATEBLOB", blob) == 0);
  // 8 bytes of header, then x, y and the private number of 32 bytes each: 8 + 96 = 104.
  CHECK(blob.Length() == 104);
}

TEST_CASE("a container gives its key away completed, and has attributes by name") {
  KeyContainer key = MakeKey("ECDSA_P256");
  EcKeyData copy;
  DsaKeyData none;
  // The copy has to compute x again, while the true passed below keeps the private number out of
  // it.
  key.ec.x.Clear();
  REQUIRE(key.CopyEcKey(copy, true) == 0);
  CHECK(copy.d.IsEmpty());
  CHECK(copy.x.Length() == 32);
  CHECK(key.CopyDsaKey(none, false) == Error::kRefused);

  REQUIRE(key.SetAttribute("Comment", "first") == 0);
  REQUIRE(key.SetAttribute("Subject", "me") == 0);
  // Setting a name again replaces its value and leaves the others alone. Names are compared with
  // their case, and an unknown one gives an empty text.
  REQUIRE(key.SetAttribute("Comment", "second") == 0);
  CHECK(key.GetAttribute("Comment") == "second"sv);
  CHECK(key.GetAttribute("Subject") == "me"sv);
  CHECK(key.GetAttribute("comment") == ""sv);
}
