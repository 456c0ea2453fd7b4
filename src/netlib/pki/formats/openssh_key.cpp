/*
 * Reads and writes OpenSSH private keys: an outer record names the cipher and the key derivation,
 * and an inner section holds the key and may be encrypted. Reading opens the record, decrypts the
 * section if it is under bcrypt, and takes the key from it. Writing completes the key, builds the
 * section with its padding, encrypts it if there is a password, and wraps the record as PEM text.
 * Both directions set up AES through SelectCipher, and the order of fields in the writing
 * functions must match that in the reading ones.
 */
#include "netlib/pki/formats/openssh_key.h"

#include "netlib/asn1/pem.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/kdf/bcrypt_keys.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/ssh_public_key.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pubkey/keys.h"

namespace tarn::pki {

namespace {

using pubkey::EcCurveId;

// The length is given because the zero byte at the end belongs to the mark: 14 characters and the
// zero make 15. Without it the view would stop before the zero.
constexpr std::string_view kMagic("openssh-key-v1\0", 15);
constexpr char kBcrypt[] = "bcrypt", kNone[] = "none", kCipher[] = "aes256-cbc";
constexpr uint32_t kRounds = 16, kMostRounds = 10'000;  // half a minute; a damaged file could ask for years
constexpr int kBlock = 16;

int SelectCipher(int mode, bool decrypts, std::string_view password, ByteView salt, uint32_t rounds,
                 crypto::CryptoAlgorithm& algorithm) {
  String key, iv;
  key.MakeSecure();
  // When reading, the count comes from the file, so it is checked before the derivation, whose
  // time grows with it. Exactly 10'000 rounds still pass.
  if (rounds > kMostRounds) return PkiError::kBadData;
  if (int error = crypto::BcryptPbkdf(password, kBcrypt, salt, rounds, key, iv)) return error;
  // The cipher adds and removes no padding because the section brings its own, written at the end
  // of WriteSection.
  return algorithm.SelectCipher(
      crypto::AlgorithmId::kAes,
      {.key = key, .iv = iv, .decrypt = decrypts, .mode = mode, .padding = crypto::CipherPadding::kNone});
}

int DecryptSection(std::string_view cipher, std::string_view password, ByteView options, ByteView encrypted,
                   ByteString& section) {
  const bool is_cbc = EqualsIgnoreCase(cipher, kCipher);
  if (!is_cbc && !EqualsIgnoreCase(cipher, "aes256-ctr")) return PkiError::kBadData;
  SshReader reader(options);
  crypto::CryptoAlgorithm algorithm;
  const ByteView salt = reader.String();
  const uint32_t rounds = reader.UInt32();
  // One check after both reads is enough, as the reader remembers that it ran out of data.
  if (!reader.IsSound()) return PkiError::kBadData;
  const int mode = is_cbc ? crypto::CipherMode::kCbc : crypto::CipherMode::kCtr;
  if (int error = SelectCipher(mode, true, password, salt, rounds, algorithm)) return error;
  return algorithm.GetCipher()->Decrypt(encrypted, true, section, nullptr);
}

// The public and the secret part, one behind the other.
int ReadEdwards(std::string_view type, SshReader& reader, KeyContainer& key) {
  if (int error = SshPublicFieldsRead(type, reader, key)) return error;
  const ByteView both = reader.String();
  const std::string_view comment = reader.Text();
  const size_t length = key.edwards.encoded_public_key.View().size();
  if (!reader.IsSound() || both.size() < length) return PkiError::kBadData;
  // The secret bytes come first and are as many as the public ones: for Ed25519 the field has 64
  // bytes and the first 32 are taken. The size check above keeps first within the field.
  if (int error = key.edwards.encoded_private_key.Assign(both.first(length))) return error;
  return key.SetAttribute("Comment", comment);
}

// The numbers are filled in the order of the list, which must be that of the file.
int ReadNumbers(std::initializer_list<String*> numbers, SshReader& reader) {
  for (String* number : numbers)
    if (int error = number->Assign(reader.String())) return error;
  return reader.IsSound() ? 0 : int{PkiError::kBadData};
}

int ReadSection(ByteView section, KeyContainer& key) {
  SshReader reader(section);
  const uint32_t check = reader.UInt32();
  // The writer put the same number here twice. After decryption with a wrong password the two will
  // hardly be equal, and this is how it shows.
  if (reader.UInt32() != check) return PkiError::kBadData;
  const std::string_view type = reader.Text();
  if (!reader.IsSound()) return PkiError::kBadData;
  if (type == "ssh-rsa") {
    key.kind = KeyContainer::kRsa;
    auto& rsa = key.rsa;
    // The section has n before e, while SSH's public form has e first, so RSA can't go through
    // SshPublicFieldsRead and sets its kind itself. The file has no dp and dq, hence the
    // completion afterwards.
    if (int error = ReadNumbers({&rsa.n, &rsa.e, &rsa.d, &rsa.q_inverse, &rsa.p, &rsa.q}, reader))
      return error;
    return pubkey::RsaKeyComplete(rsa);
  }
  if (type == "ssh-ed25519" || type == "ssh-ed448") return ReadEdwards(type, reader, key);
  if (int error = SshPublicFieldsRead(type, reader, key)) return error;
  return ReadNumbers({key.kind == KeyContainer::kDsa ? &key.dsa.x : &key.ec.d}, reader);
}

// Returns nothing: failures gather in the writer, and the caller must look at its Error before
// using the bytes.
void WriteSection(const KeyContainer& key, std::string_view comment, SshWriter& writer) {
  SshWriter public_key;
  SshPublicKeyWrite(key, public_key);
  writer.Fail(public_key.Error());
  if (key.kind == KeyContainer::kRsa) {
    const auto& rsa = key.rsa;
    writer.AppendText(SshKeyType(key));
    for (const String* number : {&rsa.n, &rsa.e, &rsa.d, &rsa.q_inverse, &rsa.p, &rsa.q})
      writer.AppendMpint(*number);
  } else {
    // For the other kinds the section starts with the same bytes as the public key, type name
    // included, and the secret part follows.
    writer.AppendBytes(public_key.Bytes());
    if (key.kind == KeyContainer::kDsa) writer.AppendMpint(key.dsa.x);
    if (key.kind == KeyContainer::kEllipticCurve) writer.AppendMpint(key.ec.d);
    if (key.kind == KeyContainer::kEdwards) {
      String both;
      both.MakeSecure();
      writer.Fail(both.Concat(key.edwards.encoded_private_key, key.edwards.encoded_public_key));
      writer.AppendString(both);
    }
  }
  writer.AppendText(comment);
  // Fills up to a multiple of 16 with the bytes 1, 2, 3 and so on. A length of 100 gets 12 bytes,
  // one of 96 gets a full 16, so there is at least one. The section is padded even if it won't be
  // encrypted.
  const int padding = kBlock - writer.Bytes().Length() % kBlock;
  for (int i = 1; i <= padding; ++i) {
    const auto number = static_cast<uint8_t>(i);
    writer.AppendBytes({&number, 1});
  }
}

int Write(const KeyContainer& key, std::string_view password, std::string_view comment, SshWriter& file) {
  SshWriter public_key, section, options;
  String salt, encrypted;
  uint16_t check = 0;
  if (int error = crypto::RandomGenerator::Process().GetBytes(&check, sizeof check)) return error;
  // Both values must be equal for ReadSection to accept the section. The mask clears the top bit:
  // 0xABCD becomes 0x2BCD.
  for (int i = 0; i < 2; ++i) section.AppendUInt32(check & 0x7FFF);
  SshPublicKeyWrite(key, public_key);
  WriteSection(key, comment, section);
  // This covers public_key too, since WriteSection writes the same public part and passes its
  // error on.
  if (section.Error() != 0) return section.Error();
  if (password.empty()) {
    encrypted = section.Bytes();
  } else {
    crypto::CryptoAlgorithm algorithm;
    if (int error = crypto::RandomGenerator::FillString(kBlock, salt)) return error;
    if (int error = SelectCipher(crypto::CipherMode::kCbc, false, password, salt, kRounds, algorithm))
      return error;
    if (int error = algorithm.GetCipher()->Encrypt(section.Bytes(), true, encrypted, nullptr)) return error;
    options.AppendString(salt);
    options.AppendUInt32(kRounds);
  }
  // Without a password both names are "none" and the options are an empty string, but the fields
  // are still there, as the reader expects each of them.
  file.AppendBytes(BytesOf(kMagic));
  file.AppendText(password.empty() ? kNone : kCipher);
  file.AppendText(password.empty() ? kNone : kBcrypt);
  file.AppendString(options.Bytes());
  file.AppendUInt32(1);
  file.AppendString(public_key.Bytes());
  file.AppendString(encrypted);
  return file.Error();
}

}  // namespace

int OpenSshKeyRead(ByteView data, std::string_view password, KeyContainer& key) {
  SshReader file(data);
  if (TextOf(file.Bytes(kMagic.size())) != kMagic) return PkiError::kBadData;
  const std::string_view cipher = file.Text(), derivation = file.Text();
  const ByteView options = file.String();
  file.UInt32();  // how many keys; the first one counts
  file.String();  // its public part, which comes again
  const ByteView section = file.String();
  if (!file.IsSound()) return PkiError::kBadData;
  // Whatever isn't bcrypt is read as plain, and the two check numbers then decide whether it is.
  if (!EqualsIgnoreCase(derivation, kBcrypt)) return ReadSection(section, key);
  String plain;
  plain.MakeSecure();
  int error = DecryptSection(cipher, password, options, section, plain);
  if (error == 0) error = ReadSection(plain, key);
  // Decryption and parsing errors become one code, as a wrong password can show up in either; just
  // the refusal in FIPS mode is kept apart.
  return error == 0 || error == crypto::CryptoError::kRefusedInFips ? error : int{PkiError::kBadData};
}

int OpenSshPrivateKeyExport(const KeyContainer& key, std::string_view password, std::string_view comment,
                            ByteString& out) {
  KeyContainer complete;
  SshWriter file;
  if (int error = CompletePrivateKey(key, complete)) return error;
  if (int error = Write(complete, password, comment, file)) return error;
  String text;
  if (int error = PemEncode(file.Bytes(), "OPENSSH PRIVATE KEY", text)) return error;
  if (int error = text.Replace("\r\n", 2, "\n", 1)) return error;
  return text.CopyTo(out);
}

}  // namespace tarn::pki
