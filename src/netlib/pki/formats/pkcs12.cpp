/*
 * Reads PKCS #12 files into certificates and keys, and builds such files for one certificate with
 * or without its key. Reading checks the MAC if there is one, then walks the safes and their bags,
 * decrypting where needed, and pairs keys with certificates once all bags are in. One PbePassword
 * serves the whole pass: the MAC check may narrow it to a single form of the password, which is
 * why it comes before the safes, and its step budget shrinks with each key derived. Building goes
 * from the inside out, since each layer encrypts or authenticates the finished bytes of the one
 * within.
 */
#include "netlib/pki/formats/pkcs12.h"

#include <algorithm>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/process_settings.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/hash_names.h"
#include "netlib/crypto/kdf/pkcs12_keys.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/pbe.h"
#include "netlib/pki/formats/pkcs7.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/keys/attributes.h"
#include "netlib/pki/keys/key_decoding.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

constexpr char kKeyBag[] = "1.2.840.113549.1.12.10.1.1", kShroudedKeyBag[] = "1.2.840.113549.1.12.10.1.2",
               kCertificateBag[] = "1.2.840.113549.1.12.10.1.3",
               kX509Certificate[] = "1.2.840.113549.1.9.22.1", kFriendlyName[] = "1.2.840.113549.1.9.20",
               kLocalKeyId[] = "1.2.840.113549.1.9.21", kSha1[] = "1.3.14.3.2.26";

// Serves one pass over one file. Entries go straight into the Pkcs12Pfx, so after an error it may
// hold those read up to then. The password's text is kept as a view and must outlive the reader.
class Reader {
 public:
  Reader(Pkcs12Pfx& pfx, std::string_view password) : pfx_(pfx), password_(password) {}

  int Read(ByteView der) {
    Asn1Element fields(der);
    Pkcs7ContentInfo safe;
    String contents;
    if (int error = fields.ParseChildren()) return error;
    // The fields are version, contents and, optionally, the MAC.
    if (fields.ChildCount() < 2) return PkiError::kMalformed;
    if (int error = Pkcs7ContentInfoParse(fields.Child(1).Der(), safe)) return error;
    // Contents of another type, such as signed data, aren't read here.
    if (!(safe.type == Pkcs7ContentInfo::kData)) return PkiError::kMalformed;
    // The MAC covers these joined bytes without the octet string's header, just as Pkcs12Build
    // computes it.
    if (int error = JoinOctetString(safe.content, contents)) return error;
    // Without a MAC all forms of the password stay in play, and a wrong password shows only when
    // something is decrypted.
    if (fields.ChildCount() > 2)
      if (int error = CheckMac(fields.Child(2), contents)) return error;

    Asn1Element infos(contents);
    if (int error = infos.ParseChildren()) return error;
    for (const Asn1Element& info : infos.Children())
      if (int error = ReadSafe(info.Der())) return error;
    return 0;
  }

 private:
  // Leaves a text for the caller beside the code. If the text can't be stored, that error is
  // returned instead.
  int Fail(const char* text, int code = PkiError::kBadElement) {
    if (int error = pfx_.error_text.AssignSz(text)) return error;
    return code;
  }

  // A form of the password that fits is the only one from there on.
  int CheckMac(const Asn1Element& der, ByteView contents) {
    Asn1Element mac_data(der.Der());
    if (int error = mac_data.ParseChildren()) return error;
    Asn1Element digest_info = mac_data.Child(0);
    if (int error = digest_info.ParseChildren()) return error;
    if (mac_data.ChildCount() < 2 || digest_info.ChildCount() != 2) return PkiError::kMalformed;
    AlgorithmIdentifier algorithm;
    ByteView expected;
    crypto::PbeParams params;
    // The count is optional in the file, and 1 is its default.
    int32_t iterations = 1;
    if (int error = AlgorithmIdentifierParse(digest_info.Child(0).Der(), algorithm)) return error;
    if (int error = DerGetElementValue(digest_info.Child(1).Der(), 0, &expected)) return error;
    if (int error = DerGetElementValue(mac_data.Child(1).Der(), 0, params.salt)) return error;
    if (mac_data.ChildCount() > 2)
      if (int error = DerGetElement(mac_data.Child(2).Der(), 0, &iterations)) return error;

    const std::string_view hash = pubkey::OidToHashName(algorithm.algorithm.Data());
    const bool is_long = hash == "SHA384" || hash == "SHA512";
    const bool is_known = is_long || hash == "SHA1" || hash == "SHA224" || hash == "SHA256";
    // Here the MAC isn't compared and the password keeps all its forms, so decryption has to find
    // the one that fits.
    if (!is_known || ProcessSettings::use_fips_compliant_api) return 0;
    if (!password_.AllowsSteps(iterations)) return PkiError::kMalformed;
    if (int error = params.hash_name.Assign(hash)) return error;
    // The derivation fills salt and password up to multiples of the hash's block, which is 128
    // bytes for SHA-384 and SHA-512 and 64 for the others. A wrong size gives another key, and so
    // a MAC that doesn't match.
    params.block_length = is_long ? 128 : 64;
    params.is_wide_password = true;
    // Loops over a copy because the body replaces password_.pkcs12, which would otherwise destroy
    // the form in use.
    for (const String& form : std::vector(password_.pkcs12)) {
      String mac;
      params.password = form;
      if (int error = crypto::Pkcs12ComputeMac(params, iterations, contents, mac)) return error;
      // Values of different length are unequal as well, so a truncated one doesn't pass.
      if (!std::ranges::equal(ByteView(mac), expected)) continue;
      password_.pkcs12 = {form};
      return 0;
    }
    return PkiError::kWrongPassword;
  }

  int ReadSafe(ByteView der) {
    Pkcs7ContentInfo info;
    String bags;
    // A bag may hold a private key that has no encryption of its own.
    bags.MakeSecure();
    if (int error = Pkcs7ContentInfoParse(der, info)) return error;
    if (info.type == Pkcs7ContentInfo::kData) {
      if (int error = JoinOctetString(info.content, bags)) return error;
    } else if (info.type == Pkcs7ContentInfo::kEncryptedData) {
      if (int error = DecryptSafe(info.content, bags)) return error;
    } else {
      return Fail("Failed to parse AuthenticatedSafe.");
    }
    Asn1Element list(bags);
    if (int error = list.ParseChildren()) return error;
    for (const Asn1Element& bag : list.Children())
      if (int error = ReadBag(bag)) return error;
    return 0;
  }

  // RFC 2315, 13
  int DecryptSafe(ByteView der, ByteString& bags) {
    Asn1Element data(der);
    if (int error = data.ParseChildren()) return error;
    if (data.ChildCount() != 2) return Fail("Failed to parse EncryptedData.");
    Asn1Element content = data.Child(1);
    if (content.ParseChildren() != 0) return Fail("Failed to decode EncryptedContentInfo.");
    if (content.ChildCount() != 3) return Fail("Invalid EncryptedContentInfo.");
    String encrypted;
    // Only a wrong element type gets the text; other errors go through unchanged.
    if (int error = JoinOctetString(content.Child(2).Der(), encrypted))
      return error == PkiError::kBadElement ? Fail("Error on ParseMultiOctStr, wrong ASN type.") : error;
    // Damage in the algorithm's description gets a text but keeps its code. A wrong password
    // passes through as it is, so that the caller can tell the two apart.
    const int error = PbeDecrypt(encrypted, content.Child(1).Der(), password_, bags);
    return error == PkiError::kBadElement || error == PkiError::kMalformed
               ? Fail("Failed to decode ContentEncryptionAlgorithmIdentifier.", error)
               : error;
  }

  // Taken by value, since parsing fills in the children and the list's own elements are const.
  int ReadBag(Asn1Element bag) {
    String type, key_id;
    if (int error = bag.ParseChildren()) return error;
    if (int error = DerGetElementOid(bag.Child(0).Der(), 0, type)) return error;
    // The value sits in an explicit tag, which Contents takes off.
    const ByteView value = bag.Child(1).Contents();
    // Attributes are optional. Without them the identifier stays empty, which PairKeys takes as
    // none.
    if (bag.ChildCount() > 2)
      if (int error = ReadKeyId(bag.Child(2).Der(), key_id)) return error;
    if (type == kCertificateBag) return ReadCertificate(value, key_id);
    if (type == kKeyBag) return AddKey(value, key_id);
    if (type == kShroudedKeyBag) return ReadShroudedKey(value, key_id);
    // One bag of another type, such as a CRL, ends the reading of the whole file.
    return Fail("Failed to parse SafeBag.");
  }

  static int ReadKeyId(ByteView attributes, String& key_id) {
    PackedStringList types, values;
    if (int error = SafeBagAttributesParse(attributes, types, values)) return error;
    // Types and values run in parallel, so one index serves both.
    const int index = types.IndexOf(kLocalKeyId);
    return key_id.Assign(values.GetLengthAt(index), values.GetAt(index));
  }

  int ReadCertificate(ByteView value, String& key_id) {
    Asn1Element bag(value);
    String type;
    if (int error = bag.ParseChildren()) return error;
    if (int error = DerGetElementOid(bag.Child(0).Der(), 0, type)) return error;
    if (!(type == kX509Certificate)) return Fail("Failed to parse CertBag.");
    String der;
    if (int error = JoinOctetString(bag.Child(1).Contents(), der)) return error;
    // Added first and then parsed in place, which saves copying a whole certificate.
    Pkcs12Pfx::Certificate& entry = pfx_.certificates.emplace_back();
    entry.key_id = std::move(key_id);
    return X509CertificateParse(der, entry.certificate);
  }

  int ReadShroudedKey(ByteView value, String& key_id) {
    Asn1Element info(value);
    String encrypted, plain;
    plain.MakeSecure();
    if (int error = info.ParseChildren()) return error;
    if (info.ChildCount() != 2) return Fail("Failed to parse PKCS8ShroudedKeyBag.");
    if (int error = JoinOctetString(info.Child(1).Der(), encrypted)) return error;
    // Draws on the same step budget as the MAC and the encrypted safes.
    if (int error = PbeDecrypt(encrypted, info.Child(0).Der(), password_, plain)) return error;
    return AddKey(plain, key_id);
  }

  int AddKey(ByteView der, String& key_id) {
    PublicKeyInfo info;
    // The parser's own code is dropped: whatever keeps a key from being parsed is reported as
    // kWrongPassword. Pairing waits, because the certificate may come in a later bag.
    if (KeyParseByAlgorithmOid(der, info) != 0)
      return Fail("Private key is not parsed.", PkiError::kWrongPassword);
    pfx_.keys.push_back({std::move(info.key), std::move(key_id)});
    return 0;
  }

  Pkcs12Pfx& pfx_;
  PbePassword password_;
};

// Not all writers give identifiers: then the public part tells whose a key is.
void PairKeys(Pkcs12Pfx& pfx) {
  for (size_t i = 0; i < pfx.keys.size(); ++i) {
    const auto& [key, id] = pfx.keys[i];
    KeyContainer public_key;
    // A key whose public part can't be had is still matched by its identifier.
    const bool has_public = key.CopyPublic(public_key) == 0;
    for (Pkcs12Pfx::Certificate& entry : pfx.certificates) {
      // The test for an empty identifier matters: without it, a key and a certificate that both
      // lack one would count as a pair.
      const bool is_its = (!id.IsEmpty() && entry.key_id == id) ||
                          (has_public && entry.certificate.PublicKey().Equals(public_key));
      // The first key that fits stays: if keys 0 and 1 both match a certificate, it keeps 0. One
      // key may still belong to several certificates.
      if (is_its && entry.key < 0) entry.key = static_cast<int>(i);
    }
  }
}

// Attribute values form a SET even when there is just one.
void WriteAttribute(std::string_view type, DerWriter& writer, ByteView value, uint8_t tag) {
  writer.Sequence([&] {
    writer.AppendOid(type);
    writer.Constructed(DerTag::kSet, [&] { writer.AppendTlv(value, tag); });
  });
}

// Eighteen digits, as a BMPString.
int MakeFriendlyName(String& name) {
  constexpr int kDigits = 18;
  if (int error = crypto::RandomGenerator::FillString(2 * kDigits, name)) return error;
  for (int i = 0; i < name.Length(); i += 2) {
    // The digit comes from the high byte, so it must be made before that byte is cleared; the
    // other way round all digits would be 0. A random 247 gives 7, stored as 00 37.
    name.Data()[i + 1] = static_cast<char>('0' + name.Bytes()[i] % 10);
    name.Data()[i] = 0;
  }
  return 0;
}

void WriteKeySafe(ByteView key, std::string_view password, std::string_view cipher, ByteView key_id,
                  DerWriter& writer) {
  String encrypted, name;
  DerWriter algorithm;
  // Errors are noted in the writer and the work goes on; Pkcs12Build looks at them once, before it
  // uses the result.
  writer.Fail(PbeEncrypt(key, cipher, password, algorithm, encrypted));
  writer.Fail(MakeFriendlyName(name));
  // The outer SEQUENCE is the list of bags, here with a single one.
  writer.Sequence([&] {
    writer.Sequence([&] {
      writer.AppendOid(kShroudedKeyBag);
      writer.Constructed(DerTag::Explicit(0), [&] {
        writer.Sequence([&] {
          // The identifier is complete DER already and goes in without another header, while the
          // encrypted bytes still need theirs.
          writer.AppendEncoded(algorithm.Bytes());
          writer.AppendTlv(encrypted);
        });
      });
      writer.Constructed(DerTag::kSet, [&] {
        WriteAttribute(kLocalKeyId, writer, key_id, DerTag::kOctetString);
        WriteAttribute(kFriendlyName, writer, name, DerTag::kBmpString);
      });
    });
  });
}

void WriteCertificateSafe(const X509Certificate& certificate, ByteView key_id, DerWriter& writer) {
  writer.Sequence([&] {
    writer.Sequence([&] {
      writer.AppendOid(kCertificateBag);
      writer.Constructed(DerTag::Explicit(0), [&] {
        writer.Sequence([&] {
          writer.AppendOid(kX509Certificate);
          writer.Constructed(DerTag::Explicit(0), [&] { writer.AppendTlv(certificate.der); });
        });
      });
      // Written even when there is no key. The identifier is then empty and matches nothing in
      // PairKeys.
      writer.Constructed(DerTag::kSet,
                         [&] { WriteAttribute(kLocalKeyId, writer, key_id, DerTag::kOctetString); });
    });
  });
}

// Used twice: around the safe with the key, and around all safes together as the file's contents.
void WriteDataInfo(ByteView contents, DerWriter& writer) {
  writer.Sequence([&] {
    writer.AppendOid(Pkcs7ContentInfo::kData);
    writer.Constructed(DerTag::Explicit(0), [&] { writer.AppendTlv(contents); });
  });
}

void WriteEncryptedInfo(ByteView contents, std::string_view password, std::string_view cipher,
                        DerWriter& writer) {
  DerWriter algorithm;
  String encrypted;
  writer.Fail(PbeEncrypt(contents, cipher, password, algorithm, encrypted));
  writer.Sequence([&] {
    writer.AppendOid(Pkcs7ContentInfo::kEncryptedData);
    writer.Constructed(DerTag::Explicit(0), [&] {
      writer.Sequence([&] {
        writer.AppendInt32(0);
        writer.Sequence([&] {
          writer.AppendOid(Pkcs7ContentInfo::kData);
          writer.AppendEncoded(algorithm.Bytes());
          // The implicit tag takes the place of the octet string's own. DecryptSafe expects this
          // as the third child, after type and algorithm.
          writer.AppendTlv(encrypted, DerTag::Implicit(0));
        });
      });
    });
  });
}

// One iteration, which all readers take; the contents' own encryption is what costs an attacker time.
void WriteMac(ByteView contents, std::string_view password, DerWriter& writer) {
  constexpr int kSalt = 20;
  crypto::PbeParams params;
  String mac;
  // Has to be the form the encryption uses. CheckMac keeps only the form that fits the MAC, and
  // the safes are then decrypted with that one alone.
  params.password = Pkcs12PasswordTexts(password)[0];
  params.is_wide_password = true;
  writer.Fail(params.hash_name.AssignSz("SHA1"));
  writer.Fail(crypto::RandomGenerator::FillString(kSalt, params.salt));
  writer.Fail(crypto::Pkcs12ComputeMac(params, 1, contents, mac));
  writer.Sequence([&] {
    writer.Sequence([&] {
      AlgorithmIdentifierWrite(AlgorithmIdentifier(kSha1), AbsentParameters::kLeftOut, writer);
      writer.AppendTlv(mac);
    });
    // The count is left out, which CheckMac reads as 1, the number used above.
    writer.AppendTlv(params.salt);
  });
}

}  // namespace

int Pkcs12Pfx::Parse(ByteView bytes, std::string_view its_password) {
  password.MakeSecure();
  // The reader works on this copy, so nothing it keeps can point into the caller's buffer.
  if (int error = der.Assign(bytes)) return error;
  if (int error = password.Assign(its_password)) return error;
  if (int error = Reader(*this, its_password).Read(der)) return error;
  PairKeys(*this);
  const auto with_key =
      std::ranges::find_if(certificates, [](const Certificate& entry) { return entry.key >= 0; });
  // The first certificate with a key becomes the current one: if only the third of three has a
  // key, this is 2. With no pair at all it is 0, even when the list is empty.
  current = with_key != certificates.end() ? static_cast<int>(with_key - certificates.begin()) : 0;
  return 0;
}

const KeyContainer* Pkcs12Pfx::CurrentKey() const {
  // A negative index becomes a huge one here and ends as null below.
  const size_t index = static_cast<size_t>(current);
  // A file may hold keys without certificates, and then the index counts keys.
  if (index >= certificates.size()) return index < keys.size() ? &keys[index].key : nullptr;
  const Certificate& entry = certificates[index];
  // Without a private key the certificate's public one is returned. The pointer leads into this
  // object and holds only while its lists stay unchanged.
  return entry.key >= 0 ? &keys[static_cast<size_t>(entry.key)].key : &entry.certificate.PublicKey();
}

int Pkcs12Build(const X509Certificate& certificate, const KeyContainer& key, std::string_view password,
                const Pkcs12Ciphers& ciphers, ByteString& out) {
  // The value has no meaning of its own; it only has to be the same in both bags, so that a reader
  // can pair them.
  constexpr uint8_t kKeyId[] = {1, 0, 0, 0};
  const bool has_key = key.kind != KeyContainer::kNoKey;
  const ByteView key_id = has_key ? ByteView(kKeyId) : ByteView();
  DerWriter safes, key_safe, certificate_safe, pfx;
  String plain_key;
  plain_key.MakeSecure();
  if (has_key) {
    key_safe.Fail(KeyToPkcs8(key, KeyForm::kDer, plain_key, &certificate.tbs.public_key.algorithm));
    WriteKeySafe(plain_key, password, ciphers.key, key_id, key_safe);
  }
  WriteCertificateSafe(certificate, key_id, certificate_safe);
  // The inner writers keep their own errors, and unless these are passed on, a failed encryption
  // would go unnoticed here.
  safes.Fail(key_safe.Error());
  safes.Fail(certificate_safe.Error());
  safes.Sequence([&] {
    // This safe is plain data because the key in its bag is already encrypted by itself. The
    // certificate's bag isn't, so its whole safe is encrypted.
    if (has_key) WriteDataInfo(key_safe.Bytes(), safes);
    WriteEncryptedInfo(certificate_safe.Bytes(), password, ciphers.certificate, safes);
  });
  // Stops before the MAC, which would otherwise be computed over incomplete contents.
  if (safes.Error() != 0) return safes.Error();
  pfx.Sequence([&] {
    pfx.AppendInt32(3);
    WriteDataInfo(safes.Bytes(), pfx);
    // FIPS mode leaves the MAC out. The file then has two fields, which the reader accepts.
    if (!ProcessSettings::use_fips_compliant_api) WriteMac(safes.Bytes(), password, pfx);
  });
  return pfx.AssignTo(out);
}

}  // namespace tarn::pki
