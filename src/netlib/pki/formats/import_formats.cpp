/*
 * Pairs input formats with the functions that read them, in two constant tables: one for input
 * taken as a whole, one for PEM blocks found by label. A reader parses into local objects and
 * moves them to the end of found once that has worked, so a failed attempt leaves found as it was
 * and another format can be tried on the same list. Small templates fit parsers with other
 * signatures to the tables' function pointers, which lets both tables share a parser.
 */
#include "netlib/pki/formats/import_formats.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/crypto/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_key.h"
#include "netlib/pki/formats/jwk.h"
#include "netlib/pki/formats/openssh_key.h"
#include "netlib/pki/formats/putty_key.h"
#include "netlib/pki/formats/security_key.h"
#include "netlib/pki/formats/ssh2_key.h"
#include "netlib/pki/formats/ssh_public_key.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/formats/xml_key.h"
#include "netlib/pki/keys/key_decoding.h"

namespace tarn::pki {

namespace {

// A wrong password gets a message and becomes kUnsupported; a refusal in FIPS mode gets one too
// but keeps its own code. Other errors leave the message alone, so that the import can go on to
// the next format. If the message can't be stored, that failure is returned instead.
int ReadPfx(const ImportInput& input, std::vector<CertRef>& found, ByteString& message) {
  Pkcs12Pfx pfx;
  const int error = pfx.Parse(input.bytes, input.password);
  if (error == 0) found.emplace_back(std::move(pfx));
  if (error == PkiError::kWrongPassword) {
    if (int failure = message.AssignSz("The certificate store could not be opened (Wrong password)."))
      return failure;
    return PkiError::kUnsupported;
  }
  if (error == crypto::CryptoError::kRefusedInFips)
    if (int failure = message.AssignSz(
            "The certificate store could not be opened (Unsupported certificate in FIPS mode)."))
      return failure;
  return error;
}

int ReadCertificate(ByteView der, std::vector<CertRef>& found) {
  X509Certificate certificate;
  if (int error = X509CertificateParse(der, certificate)) return error;
  found.emplace_back(std::move(certificate));
  return 0;
}

// The document keeps its own copy of the DER beside the parsed data, as the argument is just a
// view of the caller's bytes.
int ReadP7b(ByteView der, std::vector<CertRef>& found) {
  Pkcs7Document document;
  if (int error = document.der.Assign(der)) return error;
  if (int error = Pkcs7SignedDataFromDer(der, document.data)) return error;
  document.data.OrderChain();
  found.emplace_back(std::move(document));
  return 0;
}

// For formats that say no more than their code.
template <int (*read)(ByteView, std::vector<CertRef>&)>
int Binary(const ImportInput& input, std::vector<CertRef>& found, ByteString&) {
  // The parser is a template argument, not a parameter, so that Binary<ReadP7b> is itself a plain
  // function that fits ImportReader.
  return read(input.bytes, found);
}

// Works on the text as it came, not on the decoded bytes, and appends certificates before keys.
int ReadXml(const ImportInput& input, std::vector<CertRef>& found, ByteString&) {
  std::vector<X509Certificate> certificates;
  std::vector<KeyContainer> keys;
  if (int error = XmlKeyParse(input.text, certificates, keys)) return error;
  for (X509Certificate& certificate : certificates) found.emplace_back(std::move(certificate));
  for (KeyContainer& key : keys) found.emplace_back(std::move(key));
  return 0;
}

int ReadPpk(const ImportInput& input, std::vector<CertRef>& found, ByteString& message) {
  KeyContainer key;
  if (int error = PuttyKeyFileRead(TextOf(input.text), input.password, key, message)) return error;
  found.emplace_back(std::move(key));
  return 0;
}

int ReadJwk(const ImportInput& input, std::vector<CertRef>& found, ByteString&) {
  KeyWithChain item;
  if (int error = JwkParse(input.text, item)) return error;
  found.emplace_back(std::move(item));
  return 0;
}

// A key in each line, as in a file of those that may log in.
int ReadSshLines(const ImportInput& input, std::vector<CertRef>& found, ByteString&) {
  std::string_view rest = TextOf(input.text);
  while (!rest.empty()) {
    // Without another line end find_first_of gives npos, which min turns into the length of the
    // rest. A line that ends with CR LF is followed by an empty one between the two, and that goes
    // to the parser as well.
    const size_t end = std::min(rest.find_first_of("\r\n"), rest.size());
    KeyContainer key;
    // A line that doesn't parse is passed over, so one good line is enough for success.
    if (SshPublicKeyBlobParse(BytesOf(rest.substr(0, end)), key) == 0) found.emplace_back(std::move(key));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  // Success is judged by found, which must come in empty if kBadData is to mean that no line held
  // a key.
  return found.empty() ? int{PkiError::kBadData} : 0;
}

// The reader of SSH lines stands last because it accepts a text as soon as one line parses. A
// single DER certificate is reported with the store types of PEM.
constexpr ImportFormat kFormats[] = {
    {"binary ASN.1 input data as PFX certificate", StoreType::kPfxFile, StoreType::kPfxBytes, ReadPfx},
    {"binary ASN.1 input data as X509 certificate", StoreType::kPemFile, StoreType::kPemBytes,
     Binary<ReadCertificate>},
    {"binary ASN.1 input data as P7B certificate", StoreType::kP7bFile, StoreType::kP7bBytes,
     Binary<ReadP7b>},
    {"ASCII input data as XML", StoreType::kXmlFile, StoreType::kXmlBytes, ReadXml},
    {"ASCII input data as PPK", StoreType::kPpkFile, StoreType::kPpkBytes, ReadPpk},
    {"ASCII input data as JWK", StoreType::kJwkFile, StoreType::kJwkBytes, ReadJwk},
    {"ASCII input data as Openssh public key", StoreType::kSshPublicKeyFile, StoreType::kSshPublicKeyBytes,
     ReadSshLines},
};

// A PEM block that is one key, and nothing but its bytes counts.
template <KeyContainer::Kind kind, auto KeyContainer::*record, auto read>
int Key(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
  // The kind and the record must belong together, as with kDsa and &KeyContainer::dsa, since the
  // kind tells users of the key which record is filled. Public and private forms share both and
  // differ in the decoder.
  key.kind = kind;
  if (int error = read(input.bytes, key.*record)) return error;
  found.emplace_back(std::move(key));
  return 0;
}

template <int (*read)(ByteView, std::vector<CertRef>&)>
int Pem(const PemImportInput& input, std::vector<CertRef>& found) {
  return read(input.bytes, found);
}

int ReadPrivateKey(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
  if (int error = Pkcs8PrivateKeyParse(input.bytes, key)) return error;
  found.emplace_back(std::move(key));
  return 0;
}

// The password is handed on even when it is empty, as a block need not be encrypted:
// OpenSshKeyRead uses it just for a section under bcrypt.
template <int (*read)(ByteView, std::string_view, KeyContainer&)>
int KeyWithPassword(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
  if (int error = read(input.bytes, input.password, key)) return error;
  found.emplace_back(std::move(key));
  return 0;
}

int ReadPublicKey(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
  if (int error = SubjectPublicKeyInfoToKey(input.bytes, key)) return error;
  // The parser can return 0 and still leave the kind at kNoKey. Without this check an entry with
  // no usable key would be appended.
  if (key.kind == KeyContainer::kNoKey) return PkiError::kBadElement;  // an algorithm that isn't known here
  found.emplace_back(std::move(key));
  return 0;
}

int ReadSshPublicKey(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
  if (int error = SshPublicKeyBlobParse(input.bytes, key)) return error;
  found.emplace_back(std::move(key));
  return 0;
}

// Takes the whole input instead of the block's bytes, and its row is the one that ends the import
// when the reader fails.
int ReadSecurityKey(const PemImportInput& input, std::vector<CertRef>& found) {
  CertificateWithKey item;
  if (int error = SecurityKeyRead(TextOf(input.text), item)) return error;
  found.emplace_back(std::move(item));
  return 0;
}

// Some programs write PKCS #8 under this label.
int ReadRsaPrivateKey(const PemImportInput& input, std::vector<CertRef>& found) {
  // Tries the plain RSA form, then PKCS #8, then encrypted PKCS #8 if there is a password. When
  // none of them fits, the first error is returned, as it speaks of the form that the label names.
  const int error = Key<KeyContainer::kRsa, &KeyContainer::rsa, RsaPrivateKeyDecode>(input, found);
  if (error == 0 || ReadPrivateKey(input, found) == 0) return 0;
  return input.password.empty() || KeyWithPassword<Pkcs8EncryptedKeyParse>(input, found) != 0 ? error : 0;
}

constexpr int kFile = StoreType::kPemFile, kBytes = StoreType::kPemBytes;

// The labels differ from each other, so here the order of the rows has no effect. Two labels lead
// to ReadP7b.
constexpr PemImportFormat kPemFormats[] = {
    {"CERTIFICATE", "PEM(CERTIFICATE) as X509 certificate", kFile, kBytes, false, Pem<ReadCertificate>},
    {"PKCS7", "PEM(PKCS7) as P7B certificate", StoreType::kP7bFile, StoreType::kP7bBytes, false,
     Pem<ReadP7b>},
    {"PKCS #7 SIGNED DATA", "PEM(PKCS7) as P7B certificate", StoreType::kP7bFile, StoreType::kP7bBytes, false,
     Pem<ReadP7b>},
    {"PRIVATE KEY", "PEM(PRIVATE KEY) as KeyStore", kFile, kBytes, false, ReadPrivateKey},
    {"ENCRYPTED PRIVATE KEY", "PEM(PRIVATE KEY) as KeyStore", kFile, kBytes, false,
     KeyWithPassword<Pkcs8EncryptedKeyParse>},
    {"PUBLIC KEY", "PEM(PUBLIC KEY) as KeyStore", kFile, kBytes, false, ReadPublicKey},
    {"RSA PRIVATE KEY", "PEM(RSA PRIVATE KEY) as KeyStore", kFile, kBytes, false, ReadRsaPrivateKey},
    {"DSA PRIVATE KEY", "PEM(DSA PRIVATE KEY) as KeyStore", kFile, kBytes, false,
     Key<KeyContainer::kDsa, &KeyContainer::dsa, DsaPrivateKeyDecode>},
    {"EC PRIVATE KEY", "PEM(EC PRIVATE KEY) as KeyStore", kFile, kBytes, false,
     Key<KeyContainer::kEllipticCurve, &KeyContainer::ec, EcPrivateKeyDecode>},
    {"RSA PUBLIC KEY", "PEM(RSA PUBLIC KEY) as KeyStore", kFile, kBytes, false,
     Key<KeyContainer::kRsa, &KeyContainer::rsa, RsaPublicKeyDecode>},
    {"DSA PUBLIC KEY", "PEM(DSA PUBLIC KEY) as KeyStore", kFile, kBytes, false,
     Key<KeyContainer::kDsa, &KeyContainer::dsa, DsaPublicKeyDecode>},
    {"SSH2 ENCRYPTED PRIVATE KEY", "PEM(SSH2 ENCRYPTED PRIVATE KEY) as KeyStore", kFile, kBytes, false,
     KeyWithPassword<SshComKeyRead>},
    {"SSH2 PUBLIC KEY", "PEM(SSH2 PUBLIC KEY) as KeyStore", kFile, kBytes, false, ReadSshPublicKey},
    {"OPENSSH PRIVATE KEY", "PEM(OPENSSH PRIVATE KEY) as KeyStore", kFile, kBytes, false,
     KeyWithPassword<OpenSshKeyRead>},
    {"SECURITY KEY", "PEM(SECURITY KEY) as PKCS#11 Certificate", StoreType::kSecurityKey,
     StoreType::kSecurityKey, true, ReadSecurityKey},
};

}  // namespace

std::span<const ImportFormat> ImportFormats() {
  return kFormats;
}

// The comparison is exact, case included. The result points into a constant table, so it stays
// valid and isn't to be freed.
const PemImportFormat* FindPemImportFormat(std::string_view label) {
  for (const PemImportFormat& format : kPemFormats)
    if (format.label == label) return &format;
  return nullptr;
}

}  // namespace tarn::pki
