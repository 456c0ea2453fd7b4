#include "netlib/pki/formats/putty_key.h"

#include <algorithm>
#include <string>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/encoding/date_pattern.h"
#include "netlib/base/process_settings.h"
#include "netlib/base/text/hex.h"
#include "netlib/base/text/numbers.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/kdf/argon2.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/ssh_public_key.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pubkey/keys.h"

namespace tarn::pki {

namespace {

using pubkey::EcCurveId;

constexpr char kAes[] = "aes256-cbc", kNone[] = "none", kMacLabel[] = "putty-private-key-file-mac-key";
constexpr char kWrongPassword[] = "Error decoding key: The specified password is not correct.";
constexpr int kKey = 32, kIv = 16, kMacKey = 32, kBlock = 16;

struct Keys {
  String cipher_key, iv, mac_key;
  const char* hmac;
};

struct File {
  int version = 0;
  std::string type, encryption, comment, mac;
  String public_blob, private_blob;
  crypto::Argon2Parameters derivation;
  String salt;

  bool IsEncrypted() const { return encryption == kAes; }
};

class Lines {
 public:
  explicit Lines(std::string_view text) : rest_(text) {}

  // What the next line says, when it begins with the name. Further blanks are its own, as the MAC has them.
  bool Text(std::string_view name, std::string* text) {
    std::string_view line;
    if (!Next(&line) || !line.starts_with(name)) return false;
    line.remove_prefix(std::min(line.find(':') + 1, line.size()));
    if (line.starts_with(' ')) line.remove_prefix(1);
    *text = line;
    return true;
  }
  // The same of a word, around which an editor may have left some.
  bool Value(std::string_view name, std::string* value) {
    if (!Text(name, value)) return false;
    *value = std::string(TrimSpaces(*value));
    return true;
  }
  bool Number(std::string_view name, int* number) {
    std::string value;
    if (!Value(name, &value)) return false;
    *number = StrToInt(value.c_str());
    return *number >= 0;
  }
  // A count, and so many lines of Base64.
  bool Blob(std::string_view name, String& blob) {
    int count = 0;
    if (!Number(name, &count)) return false;
    for (std::string_view line; count > 0; --count)
      if (!Next(&line) || blob.Append(line) != 0) return false;
    return !blob.IsEmpty() && Base64Decode(blob, {.strict = true, .ignore_whitespace = true}) == 0;
  }

 private:
  bool Next(std::string_view* line) {
    if (rest_.empty()) return false;
    const size_t end = std::min(rest_.find('\n'), rest_.size());
    *line = rest_.substr(0, end);
    if (line->ends_with('\r')) line->remove_suffix(1);
    rest_.remove_prefix(std::min(end + 1, rest_.size()));
    return true;
  }

  std::string_view rest_;
};

// An attacker's file could ask for all the memory there is, and for years.
bool ReadDerivation(Lines& lines, File& file) {
  constexpr int64_t kMostMemory = 1 << 20, kMostWork = 1 << 26;  // in KiB, the latter in all passes together
  std::string name, salt;
  int memory = 0, passes = 0, lanes = 0;
  if (!lines.Value("Key-Derivation", &name) || !lines.Number("Argon2-Memory", &memory) ||
      !lines.Number("Argon2-Passes", &passes) || !lines.Number("Argon2-Parallelism", &lanes) ||
      !lines.Value("Argon2-Salt", &salt))
    return false;
  file.derivation.type = crypto::Argon2TypeFromName(name.c_str());
  file.derivation.passes = static_cast<uint32_t>(passes);
  file.derivation.memory = static_cast<uint32_t>(memory);
  file.derivation.lanes = static_cast<uint32_t>(lanes);
  return file.derivation.type >= 0 && passes >= 1 && lanes >= 1 && memory / 8 >= lanes &&
         memory <= kMostMemory && int64_t{passes} * memory <= kMostWork &&
         BytesAppendFromHex(file.salt, salt.c_str()) == 0;
}

bool ReadFile(std::string_view text, File& file) {
  Lines lines(text);
  if (text.starts_with("PuTTY-User-Key-File-2")) file.version = 2;
  if (text.starts_with("PuTTY-User-Key-File-3")) file.version = 3;
  if (file.version == 0 || !lines.Value("PuTTY", &file.type) || !lines.Value("Encryption", &file.encryption))
    return false;
  if (file.encryption != kAes && file.encryption != kNone) return false;
  if (!lines.Text("Comment", &file.comment) || !lines.Blob("Public-Lines", file.public_blob)) return false;
  if (file.version == 3 && file.IsEncrypted() && !ReadDerivation(lines, file)) return false;
  return lines.Blob("Private-Lines", file.private_blob) && lines.Value("Private-MAC", &file.mac);
}

int DeriveOldKeys(std::string_view password, bool is_encrypted, Keys& keys) {
  keys.hmac = "HMAC-SHA1";
  String second, material;
  if (int error = crypto::HashBufferByName(BytesOf(kMacLabel + std::string(is_encrypted ? password : "")),
                                           "SHA1", keys.mac_key))
    return error;
  if (!is_encrypted) return 0;
  for (char number : {0, 1}) {
    const std::string input = std::string("\0\0\0", 3) + number + std::string(password);
    if (int error = crypto::HashBufferByName(BytesOf(input), "SHA1", second)) return error;
    if (int error = material.AppendBytes(second)) return error;
  }
  if (int error = keys.cipher_key.Assign(kKey, material.Data())) return error;
  return keys.iv.SetLength(kIv);
}

int DeriveKeys(const File& file, std::string_view password, Keys& keys) {
  if (file.version == 2) return DeriveOldKeys(password, file.IsEncrypted(), keys);
  keys.hmac = "HMAC-SHA256";
  if (!file.IsEncrypted()) return 0;
  String material;
  crypto::Argon2Parameters parameters = file.derivation;
  parameters.salt = file.salt;
  if (int error = crypto::Argon2::DeriveKey(parameters, BytesOf(password), kKey + kIv + kMacKey, material))
    return error;
  if (int error = keys.cipher_key.Assign(kKey, material.Data())) return error;
  if (int error = keys.iv.Assign(kIv, material.Data() + kKey)) return error;
  return keys.mac_key.Assign(kMacKey, material.Data() + kKey + kIv);
}

int Crypt(const Keys& keys, bool decrypts, String& blob) {
  crypto::CryptoAlgorithm algorithm;
  String out;
  if (int error =
          algorithm.SelectCipher(crypto::AlgorithmId::kAes, {.key = keys.cipher_key,
                                                             .iv = keys.iv,
                                                             .decrypt = decrypts,
                                                             .mode = crypto::CipherMode::kCbc,
                                                             .padding = crypto::CipherPadding::kNone}))
    return error;
  crypto::Cipher* cipher = algorithm.GetCipher();
  if (int error =
          decrypts ? cipher->Decrypt(blob, true, out, nullptr) : cipher->Encrypt(blob, true, out, nullptr))
    return error;
  blob = std::move(out);
  return 0;
}

int ComputeMac(const File& file, const Keys& keys, String& mac) {
  SshWriter input;
  String digest;
  for (std::string_view text :
       {std::string_view(file.type), std::string_view(file.encryption), std::string_view(file.comment)})
    input.AppendText(text);
  input.AppendString(file.public_blob);
  input.AppendString(file.private_blob);
  if (input.Error() != 0) return input.Error();
  if (int error = crypto::HmacBufferByName(keys.hmac, keys.mac_key, input.Bytes(), digest)) return error;
  return BytesAppendHex(mac, digest.Data(), digest.Length());
}

// Files leave out zeros at the end of an Edwards key's secret.
int ReadPrivateFields(SshReader& reader, KeyContainer& key) {
  std::vector<String*> numbers;
  if (key.kind == KeyContainer::kRsa) numbers = {&key.rsa.d, &key.rsa.p, &key.rsa.q, &key.rsa.q_inverse};
  if (key.kind == KeyContainer::kDsa) numbers = {&key.dsa.x};
  if (key.kind == KeyContainer::kEllipticCurve) numbers = {&key.ec.d};
  if (key.kind == KeyContainer::kEdwards) numbers = {&key.edwards.encoded_private_key};
  for (String* number : numbers)
    if (int error = number->Assign(reader.String())) return error;
  if (!reader.IsSound()) return PkiError::kBadData;
  if (key.kind == KeyContainer::kEdwards)
    return key.edwards.encoded_private_key.SetLength(key.edwards.encoded_public_key.Length());
  return key.kind == KeyContainer::kRsa ? pubkey::RsaKeyComplete(key.rsa) : 0;
}

int Fail(int code, const char* text, ByteString& message) {
  if (int error = message.AssignSz(text)) return error;
  return code;
}

void WritePrivateFields(const KeyContainer& key, SshWriter& writer) {
  if (key.kind == KeyContainer::kRsa)
    for (const String* number : {&key.rsa.d, &key.rsa.p, &key.rsa.q, &key.rsa.q_inverse})
      writer.AppendMpint(*number);
  if (key.kind == KeyContainer::kDsa) writer.AppendMpint(key.dsa.x);
  if (key.kind == KeyContainer::kEllipticCurve) writer.AppendMpint(key.ec.d);
  if (key.kind == KeyContainer::kEdwards) writer.AppendString(key.edwards.encoded_private_key);
}

int CommentOf(const KeyContainer& key, std::string& comment) {
  constexpr const char* kNames[] = {"", "rsa-key-", "dsa-key-", "ecdsa-key-", "ed25519-key-"};
  comment = InOneLine(key.GetAttribute("Comment"));
  if (!comment.empty()) return 0;
  String date;
  if (int error = FormatDateTimeByPattern(date, "yyyyMMdd", GetUtcNowFields())) return error;
  const bool is_ed448 = key.kind == KeyContainer::kEdwards && key.edwards.curve_id == EcCurveId::kEd448;
  comment = (is_ed448 ? "ed448-key-" : kNames[key.kind]) + std::string(date.View());
  return 0;
}

int AppendBlob(const char* name, const String& blob, String& out) {
  constexpr int kBytesPerLine = 48;
  if (int error =
          out.AppendFormatted("%s: %d\r\n", name, (blob.Length() + kBytesPerLine - 1) / kBytesPerLine))
    return error;
  if (int error = Base64Encode(out, blob.Data(), blob.Length(), {.line_breaks = true})) return error;
  return out.Append("\r\n");
}

}  // namespace

int PuttyKeyFileRead(std::string_view text, std::string_view password, KeyContainer& key,
                     ByteString& message) {
  while (!text.empty() && static_cast<uint8_t>(text.front()) <= ' ') text.remove_prefix(1);
  File file;
  Keys keys;
  String mac;
  if (!ReadFile(text, file)) return PkiError::kBadData;
  if (ProcessSettings::use_fips_compliant_api && file.version == 3 && file.IsEncrypted())
    return Fail(crypto::CryptoError::kRefusedInFips,
                "Cannot open certificate store: PPK version 3 is not supported in FIPS compliance mode.",
                message);
  if (int error = DeriveKeys(file, password, keys)) return error;
  if (file.IsEncrypted() && Crypt(keys, true, file.private_blob) != 0) return PkiError::kBadData;
  if (int error = ComputeMac(file, keys, mac)) return error;
  if (!EqualsIgnoreCase(mac.View(), file.mac))
    return file.IsEncrypted() ? Fail(PkiError::kBadData, kWrongPassword, message) : int{PkiError::kBadData};

  SshReader public_fields(file.public_blob), private_fields(file.private_blob);
  const std::string_view type = public_fields.Text();
  if (ProcessSettings::use_fips_compliant_api && type.starts_with("ssh-ed"))
    return Fail(crypto::CryptoError::kRefusedInFips,
                "Cannot open certificate store: EdDSA is not supported in FIPS compliance mode.", message);
  if (int error = SshPublicFieldsRead(type, public_fields, key)) return error;
  if (ReadPrivateFields(private_fields, key) != 0) return Fail(PkiError::kBadData, kWrongPassword, message);
  return key.SetAttribute("Comment", file.comment);
}

int PuttyKeyFileWrite(const KeyContainer& key, std::string_view password, ByteString& out) {
  File file;
  Keys keys;
  KeyContainer complete;
  SshWriter public_blob, private_blob;
  String mac, padding, text;
  file.type = SshKeyType(key);
  file.encryption = password.empty() ? kNone : kAes;
  if (file.type.empty()) return PkiError::kNoSuchForm;
  if (int error = CompletePrivateKey(key, complete)) return error;
  SshPublicKeyWrite(complete, public_blob);
  WritePrivateFields(complete, private_blob);
  if (public_blob.Error() != 0) return public_blob.Error();
  if (private_blob.Error() != 0) return private_blob.Error();
  file.public_blob = public_blob.Bytes();
  file.private_blob = private_blob.Bytes();
  if (int error = CommentOf(key, file.comment)) return error;
  if (file.IsEncrypted() && file.private_blob.Length() % kBlock != 0) {
    if (int error = crypto::HashBufferByName(file.private_blob, "SHA1", padding)) return error;
    if (int error =
            file.private_blob.AppendBytes(padding.Data(), kBlock - file.private_blob.Length() % kBlock))
      return error;
  }
  if (int error = DeriveOldKeys(password, file.IsEncrypted(), keys)) return error;
  if (int error = ComputeMac(file, keys, mac)) return error;
  if (file.IsEncrypted())
    if (int error = Crypt(keys, false, file.private_blob)) return error;

  const std::string head = "PuTTY-User-Key-File-2: " + file.type + "\r\nEncryption: " + file.encryption +
                           "\r\nComment: " + file.comment + "\r\n";
  if (int error = text.Append(head)) return error;
  if (int error = AppendBlob("Public-Lines", file.public_blob, text)) return error;
  if (int error = AppendBlob("Private-Lines", file.private_blob, text)) return error;
  if (int error = text.Append("Private-MAC: ")) return error;
  if (int error = text.Append(mac.View())) return error;
  if (int error = text.Append("\r\n")) return error;
  return text.CopyTo(out);
}

}  // namespace tarn::pki
