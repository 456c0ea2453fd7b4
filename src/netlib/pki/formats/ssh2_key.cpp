/*
 * Writes public and private keys as SSH2 text blocks and reads the private form back from its
 * bytes. A private key is completed, its numbers are packed by WriteNumbers and encrypted if there
 * is a password; an outer record then names the key type and cipher, and Armor turns it into text.
 * SshComKeyRead goes the other way, but starts from bytes without the armor. Both directions take
 * the order of the numbers from NumbersOf, so they can't drift apart.
 */
#include "netlib/pki/formats/ssh2_key.h"

#include <algorithm>
#include <vector>

#include "netlib/asn1/pem.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/password_cipher.h"
#include "netlib/pki/formats/ssh_public_key.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pubkey/keys.h"

namespace tarn::pki {

namespace {

using pubkey::EcCurveId;

constexpr uint32_t kMagic = 0x3F6FF9EB;
constexpr std::string_view kTripleDes = "3des-cbc", kNone = "none";

// The name is what gets written, the prefix what a file is matched against, so an RSA key whose
// signature scheme has another hash is still recognized. Prefixes must be in lower case, because
// the reader lowers the file's name first.
struct KeyType {
  KeyContainer::Kind kind;
  std::string_view name, prefix;
};
constexpr KeyType kTypes[] = {
    {KeyContainer::kRsa, "if-modn{sign{rsa-pkcs1-sha1},encrypt{rsa-pkcs1v2-oaep}}", "if-modn{sign{rsa"},
    {KeyContainer::kDsa, "dl-modp{sign{dsa-nist-sha1},dh{plain}}", "dl-modp{sign{dsa"},
    {KeyContainer::kEllipticCurve, "ec-modp", "ec-modp"},
};

struct Curve {
  int id;
  std::string_view name;
};
// More curves than the public form has: a secp256k1 key can be written by SshComKeyWrite, while
// Ssh2PublicKeyExport ends in kNoSuchForm.
constexpr Curve kCurves[] = {
    {EcCurveId::kSecp256r1, "nistp256"},  {EcCurveId::kSecp384r1, "nistp384"},
    {EcCurveId::kSecp521r1, "nistp521"},  {EcCurveId::kSecp160k1, "secp160k1"},
    {EcCurveId::kSecp192k1, "secp192k1"}, {EcCurveId::kSecp224k1, "secp224k1"},
    {EcCurveId::kSecp256k1, "secp256k1"},
};

// The pointers lead into the key, which must outlive them. The RSA names are bound by position, so
// they have to follow the order in which key.rsa declares its fields. dp and dq aren't part of the
// format.
std::vector<String*> NumbersOf(KeyContainer& key) {
  auto& [e, n, p, q, dp, dq, q_inverse, d] = key.rsa;
  if (key.kind == KeyContainer::kRsa) return {&e, &d, &n, &q_inverse, &q, &p};
  if (key.kind == KeyContainer::kDsa) return {&key.dsa.p, &key.dsa.g, &key.dsa.q, &key.dsa.y, &key.dsa.x};
  return {&key.ec.d};
}

int ReadNumbers(ByteView data, KeyContainer& key) {
  SshReader reader(data);
  // Only a length beyond the data is refused, as padding may follow the numbers.
  if (reader.UInt32() > data.size())
    return PkiError::kBadData;  // how long the rest is; another password gives anything
  // DSA and elliptic curve keys have one more number here, written as 0 and 1; its value isn't
  // looked at.
  if (key.kind != KeyContainer::kRsa) reader.UInt32();
  if (key.kind == KeyContainer::kEllipticCurve) {
    const auto curve = std::ranges::find(kCurves, reader.Text(), &Curve::name);
    if (curve == std::end(kCurves)) return PkiError::kBadData;
    key.ec.curve_id = curve->id;
  }
  // A reader that has run out gives empty numbers, so one check after the loop is enough.
  for (String* number : NumbersOf(key))
    if (int error = number->Assign(reader.BitCounted())) return error;
  if (!reader.IsSound()) return PkiError::kBadData;
  // A DSA key has all its numbers in the file and needs no completion.
  if (key.kind == KeyContainer::kRsa) return pubkey::RsaKeyComplete(key.rsa);
  return key.kind == KeyContainer::kEllipticCurve ? pubkey::EccKeyComplete(key.ec) : 0;
}

int WriteNumbers(KeyContainer& key, SshWriter& writer) {
  writer.AppendUInt32(0);  // the length, once it is known
  if (key.kind == KeyContainer::kDsa) writer.AppendUInt32(0);
  if (key.kind == KeyContainer::kEllipticCurve) {
    const auto curve = std::ranges::find(kCurves, key.ec.curve_id, &Curve::id);
    if (curve == std::end(kCurves)) return PkiError::kBadData;
    writer.AppendUInt32(1);
    writer.AppendText(curve->name);
  }
  for (const String* number : NumbersOf(key)) writer.AppendBitCounted(*number);
  // The length doesn't count its own four bytes. For nistp256 with a d of 32 bytes the buffer
  // holds 4 + 4 + 12 + 36 = 56 bytes, and 52 is stored.
  writer.SetUInt32At(0, static_cast<uint32_t>(writer.Bytes().Length() - 4));
  return writer.Error();
}

// Also reports an error that the blob has kept, so callers may fill a writer and pass it on
// unchecked. The comment is put in one line because a line break would end the header.
int Armor(const SshWriter& blob, std::string_view label, const Ssh2Form& form, ByteString& out) {
  const std::string header = "Comment: " + InOneLine(form.comment);
  if (blob.Error() != 0) return blob.Error();
  return PemArmorEncode(blob.Bytes(), label,
                        {.dashes = 4,
                         .line_length = form.line_length,
                         .headers = form.comment.empty() ? nullptr : header.c_str()},
                        out);
}

}  // namespace

int Ssh2PublicKeyExport(const KeyContainer& key, const Ssh2Form& form, ByteString& out) {
  SshWriter blob;
  SshPublicKeyWrite(key, blob);
  return Armor(blob, "SSH2 PUBLIC KEY", form, out);
}

int SshComKeyWrite(const KeyContainer& key, std::string_view password, const Ssh2Form& form,
                   ByteString& out) {
  KeyContainer complete;
  SshWriter numbers, file;
  String data;
  data.MakeSecure();
  // The numbers are taken from this completed copy, as the key itself is const and may lack some
  // of them.
  if (int error = CompletePrivateKey(key, complete)) return error;
  const auto type = std::ranges::find(kTypes, key.kind, &KeyType::kind);
  if (type == std::end(kTypes)) return PkiError::kBadData;
  if (int error = WriteNumbers(complete, numbers)) return error;
  // Holds the numbers in the clear until the encryption replaces them; without a password they
  // stay so.
  if (int error = data.Assign(ByteView(numbers.Bytes()))) return error;
  if (!password.empty())
    if (int error = PemCipherEncrypt(numbers.Bytes(), password,
                                     {.cipher = kTripleDes, .salt = {}, .is_ssh2 = true}, data))
      return error;
  file.AppendUInt32(kMagic);
  file.AppendUInt32(0);
  file.AppendText(type->name);
  file.AppendText(password.empty() ? kNone : kTripleDes);
  file.AppendString(data);
  // Unlike the inner length, this one counts the whole record, with the magic number and itself.
  file.SetUInt32At(4, static_cast<uint32_t>(file.Bytes().Length()));
  return Armor(file, "SSH2 ENCRYPTED PRIVATE KEY", form, out);
}

int SshComKeyRead(ByteView data, std::string_view password, KeyContainer& key) {
  SshReader file(data);
  // Data that is too short gives 0 for a missing number and fails here too. The length only has to
  // be positive as a signed number; it isn't compared with the size.
  if (file.UInt32() != kMagic || static_cast<int32_t>(file.UInt32()) <= 0) return PkiError::kBadData;
  // The order of the two names matters, since each call moves the reader on.
  const std::string_view name = file.Text(), cipher = file.Text();
  const ByteView encrypted = file.String();
  if (!file.IsSound()) return PkiError::kBadData;
  String numbers, type_name(name);
  numbers.MakeSecure();
  type_name.ToLowerAscii();
  const auto type =
      std::ranges::find_if(kTypes, [&](const KeyType& t) { return type_name.View().starts_with(t.prefix); });
  if (type == std::end(kTypes)) return PkiError::kBadData;
  key.kind = type->kind;
  if (cipher == kNone) return ReadNumbers(encrypted, key);
  // A wrong password may show as a failed decryption or only as senseless numbers further on, so
  // both end in the same code.
  if (PemCipherDecrypt(encrypted, password, {.cipher = cipher, .salt = {}, .is_ssh2 = true}, numbers) != 0)
    return PkiError::kBadData;
  return ReadNumbers(numbers, key) == 0 ? 0 : int{PkiError::kBadData};
}

}  // namespace tarn::pki
