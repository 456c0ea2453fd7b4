#include "netlib/pki/formats/import_formats.h"

#include "netlib/crypto/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_key.h"
#include "netlib/pki/holder/store_type.h"
#include "netlib/pki/keys/key_decoding.h"

namespace tarn::pki {

namespace {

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
  return read(input.bytes, found);
}

constexpr ImportFormat kFormats[] = {
    {"binary ASN.1 input data as PFX certificate", StoreType::kPfxFile, StoreType::kPfxBytes, ReadPfx},
    {"binary ASN.1 input data as X509 certificate", StoreType::kPemFile, StoreType::kPemBytes,
     Binary<ReadCertificate>},
    {"binary ASN.1 input data as P7B certificate", StoreType::kP7bFile, StoreType::kP7bBytes,
     Binary<ReadP7b>},
};

// A PEM block that is one key, and nothing but its bytes counts.
template <KeyContainer::Kind kind, auto KeyContainer::*record, auto read>
int Key(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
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

int ReadEncryptedPrivateKey(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
  if (int error = Pkcs8EncryptedKeyParse(input.bytes, input.password, key)) return error;
  found.emplace_back(std::move(key));
  return 0;
}

int ReadPublicKey(const PemImportInput& input, std::vector<CertRef>& found) {
  KeyContainer key;
  if (int error = SubjectPublicKeyInfoToKey(input.bytes, key)) return error;
  found.emplace_back(std::move(key));
  return 0;
}

// Some programs write PKCS #8 under this label.
int ReadRsaPrivateKey(const PemImportInput& input, std::vector<CertRef>& found) {
  const int error = Key<KeyContainer::kRsa, &KeyContainer::rsa, RsaPrivateKeyDecode>(input, found);
  if (error == 0 || ReadPrivateKey(input, found) == 0) return 0;
  return input.password.empty() || ReadEncryptedPrivateKey(input, found) != 0 ? error : 0;
}

constexpr int kFile = StoreType::kPemFile, kBytes = StoreType::kPemBytes;

constexpr PemImportFormat kPemFormats[] = {
    {"CERTIFICATE", "PEM(CERTIFICATE) as X509 certificate", kFile, kBytes, false, Pem<ReadCertificate>},
    {"PKCS7", "PEM(PKCS7) as P7B certificate", StoreType::kP7bFile, StoreType::kP7bBytes, false,
     Pem<ReadP7b>},
    {"PKCS #7 SIGNED DATA", "PEM(PKCS7) as P7B certificate", StoreType::kP7bFile, StoreType::kP7bBytes, false,
     Pem<ReadP7b>},
    {"PRIVATE KEY", "PEM(PRIVATE KEY) as KeyStore", kFile, kBytes, false, ReadPrivateKey},
    {"ENCRYPTED PRIVATE KEY", "PEM(PRIVATE KEY) as KeyStore", kFile, kBytes, false, ReadEncryptedPrivateKey},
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
};

}  // namespace

std::span<const ImportFormat> ImportFormats() {
  return kFormats;
}

const PemImportFormat* FindPemImportFormat(std::string_view label) {
  for (const PemImportFormat& format : kPemFormats)
    if (format.label == label) return &format;
  return nullptr;
}

}  // namespace tarn::pki
