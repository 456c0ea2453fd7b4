// Files with certificates and keys: what openssl wrote is loaded, and what is written here it loads.
#include <doctest/doctest.h>

#include "netlib/base/process_settings.h"
#include "netlib/crypto/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/export.h"
#include "netlib/pki/formats/import.h"
#include "netlib/pki/formats/new_pfx.h"
#include "netlib/pki/formats/pbe.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/holder/signing.h"
#include "netlib/pki/holder/system_store.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pubkey/keys.h"
#include "platform/crypto/advapi32.h"
#include "platform/errors.h"
#include "platform/modules/modules.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

// ca.pem, key.pem and cert.pem, which the first one issued.
void MakeFiles(const WorkFolder& folder) {
  REQUIRE(folder.Runs(
      "openssl req -x509 -newkey rsa:2048 -nodes -keyout ca-key.pem -out ca.pem -subj '/CN=Test CA' && "
      "openssl req -newkey rsa:2048 -nodes -keyout key.pem -out req.pem -subj '/O=Firm/CN=host' && "
      "openssl x509 -req -in req.pem -CA ca.pem -CAkey ca-key.pem -CAcreateserial -out cert.pem"));
}

int Import(ByteView data, std::string_view password, CertRefList& list, CertKeyReport& report,
           bool may_be_file = false) {
  return CertKeyImport({.data = data, .may_be_file = may_be_file, .password = password}, list, report);
}

}  // namespace

TEST_CASE("PKCS #12 files of every scheme open with their password, and no other") {
  WorkFolder folder;
  MakeFiles(folder);
  struct {
    const char* options;
    const char* password;
  } cases[] = {
      {"", "secret"},
      {"", ""},
      {"", "m\xC3\xBCller"},
      {"-legacy", "m\xC3\xBCller"},
      {"-legacy", ""},
      {"-keypbe AES-128-CBC -certpbe NONE -macalg sha512", "secret"},
      {"-keypbe PBE-SHA1-3DES -certpbe PBE-SHA1-3DES -nomac", "secret"},
  };
  for (auto& c : cases) {
    CAPTURE(c.options);
    CAPTURE(c.password);
    REQUIRE(folder.Runs(
        std::string("openssl pkcs12 -export -inkey key.pem -in cert.pem -certfile ca.pem -out a.p12 -passout "
                    "'pass:") +
        c.password + "' " + c.options));
    const String der = folder.Read("a.p12");
    CertRefList list;
    CertKeyReport report;
    REQUIRE(Import(der, c.password, list, report) == 0);
    CHECK(report.store_type == StoreType::kPfxBytes);
    REQUIRE(list.CurrentCertificate() != nullptr);
    CHECK(list.CurrentCertificate()->tbs.subject_text == "O=Firm, CN=host");
    KeyContainer public_key;
    REQUIRE(list.HasPrivateKey());
    REQUIRE(list.CurrentKey()->CopyPublic(public_key) == 0);
    CHECK(public_key.Equals(list.CurrentCertificate()->PublicKey()));
    CHECK(list.Certificates().size() == 2);
    CHECK(Import(der, "wrong", list, report) == PkiError::kUnsupported);
    CHECK(report.error_text == "The certificate store could not be opened (Wrong password).");
  }
}

TEST_CASE("a PKCS #12 file that was changed doesn't open") {
  WorkFolder folder;
  MakeFiles(folder);
  REQUIRE(folder.Runs(
      "openssl pkcs12 -export -inkey key.pem -in cert.pem -out a.p12 -passout pass:x -certpbe NONE"));
  String der = folder.Read("a.p12");
  const size_t name = der.View().find("Firm");
  REQUIRE(name != std::string_view::npos);
  der.Bytes()[name] = 'f';
  Pkcs12Pfx pfx;
  CHECK(pfx.Parse(der, "x") == PkiError::kWrongPassword);
}

TEST_CASE("the certificate with the key is meant, wherever it stands") {
  WorkFolder folder;
  MakeFiles(folder);
  // openssl puts the certificate with the key first, others don't.
  REQUIRE(folder.Runs(
      "openssl pkcs12 -export -inkey key.pem -in cert.pem -certfile ca.pem -out a.p12 -passout pass:x"));
  Pkcs12Pfx pfx;
  REQUIRE(pfx.Parse(folder.Read("a.p12"), "x") == 0);
  REQUIRE(pfx.certificates.size() == 2);
  std::swap(pfx.certificates[0], pfx.certificates[1]);
  pfx.current = 0;
  CHECK_FALSE(pfx.CurrentKey()->HasPrivateKey());
  pfx.current = 1;
  CHECK(pfx.CurrentKey()->HasPrivateKey());
}

TEST_CASE("a key without an identifier belongs to the certificate with its public part") {
  KeyContainer ca_key, key;
  X509Certificate ca, host;
  String pkcs8;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("ECDSA_P256", 0, ca_key) == 0);
  REQUIRE(pubkey::CreateKeyByAlgorithmName("ECDSA_P256", 0, key) == 0);
  REQUIRE(CertificateCreate({.subject_key = &ca_key, .subject = "CN=CA", .serial = "1", .end_day = 9}, ca) ==
          0);
  REQUIRE(CertificateCreate({.subject_key = &key, .subject = "CN=host", .serial = "2", .end_day = 9}, host) ==
          0);
  REQUIRE(KeyToPkcs8(key, KeyForm::kDer, pkcs8) == 0);
  // What a type's identifier stands before, again and again in such files.
  const auto typed = [](const char* oid, const auto& write) {
    DerWriter writer;
    writer.Sequence([&] {
      writer.AppendOid(oid);
      writer.Constructed(DerTag::Explicit(0), [&] { write(writer); });
    });
    return String(TextOf(writer.Bytes()));
  };
  const auto data = [&](const String& bags) {
    DerWriter list;
    list.Sequence([&] { list.AppendEncoded(bags); });
    return typed("1.2.840.113549.1.7.1", [&](DerWriter& writer) { writer.AppendTlv(list.Bytes()); });
  };
  String bags;
  for (const X509Certificate* certificate : {&ca, &host})
    REQUIRE(bags.AppendBytes(typed("1.2.840.113549.1.12.10.1.3", [&](DerWriter& bag) {
      bag.AppendEncoded(
          typed("1.2.840.113549.1.9.22.1", [&](DerWriter& writer) { writer.AppendTlv(certificate->der); }));
    })) == 0);
  REQUIRE(bags.AppendBytes(
              typed("1.2.840.113549.1.12.10.1.1", [&](DerWriter& bag) { bag.AppendEncoded(pkcs8); })) == 0);
  DerWriter file;
  file.Sequence([&] {
    file.AppendInt32(3);
    file.AppendEncoded(data(data(bags)));
  });
  Pkcs12Pfx pfx;
  REQUIRE(pfx.Parse(file.Bytes(), "") == 0);
  CHECK(pfx.current == 1);
  CHECK(pfx.CurrentKey()->HasPrivateKey());
  pfx.current = 0;
  CHECK_FALSE(pfx.CurrentKey()->HasPrivateKey());
}

TEST_CASE("openssl opens the PKCS #12 files that are written here") {
  WorkFolder folder;
  KeyContainer key;
  X509Certificate certificate;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("ECDSA_P256", 0, key) == 0);
  REQUIRE(CertificateCreate({.subject_key = &key, .subject = "CN=x", .serial = "1", .end_day = 1},
                            certificate) == 0);
  struct {
    Pkcs12Ciphers ciphers;
    const char* options;
  } cases[] = {
      {{PbeOid::kAes256Cbc, PbeOid::kAes256Cbc}, ""},
      {{PbeOid::kAes256Cbc, PbeOid::kTripleDesCbc}, ""},
      {{PbeOid::kPkcs12TripleDes, PbeOid::kPkcs12Rc2With40Bits}, "-legacy"},
  };
  for (const char* password : {"secret", "", "m\xC3\xBCller"}) {
    for (auto& c : cases) {
      CAPTURE(password);
      CAPTURE(c.options);
      String der;
      REQUIRE(Pkcs12Build(certificate, key, password, c.ciphers, der) == 0);
      folder.Write("a.p12", der.View());
      CHECK(folder.Output(std::string("openssl pkcs12 -in a.p12 -nodes -passin 'pass:") + password + "' " +
                          c.options + " | openssl x509 -noout -subject -nameopt RFC2253") ==
            "subject=CN=x\n");
      Pkcs12Pfx pfx;
      REQUIRE(pfx.Parse(der, password) == 0);
      CHECK(pfx.CurrentKey()->Equals(key));
    }
  }
  String der;
  CHECK(Pkcs12Build(certificate, key, "x", {"1.2.3", PbeOid::kAes256Cbc}, der) == PkiError::kUnsupported);
}

TEST_CASE("GnuTLS and NSS read the PKCS #12 files that are written here") {
  WorkFolder folder;
  KeyContainer key;
  X509Certificate certificate;
  String der;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("RSA", 1024, key) == 0);
  REQUIRE(CertificateCreate({.subject_key = &key, .subject = "CN=host", .serial = "1", .end_day = 1},
                            certificate) == 0);
  REQUIRE(Pkcs12Build(certificate, key, "secret", {PbeOid::kAes256Cbc, PbeOid::kAes256Cbc}, der) == 0);
  folder.Write("ours.p12", der.View());
  CHECK(folder.Output("certtool --p12-info --inder --infile ours.p12 --password secret")
            .find("BEGIN CERTIFICATE") != std::string::npos);
  CHECK(folder.Runs(
      "certutil -N --empty-password -d sql:. && pk12util -l ours.p12 -W secret -d sql:. | grep CN=host"));
}

TEST_CASE("a user's files are recognised by what is in them") {
  WorkFolder folder;
  MakeFiles(folder);
  REQUIRE(folder.Runs(
      "openssl x509 -in cert.pem -outform der -out cert.der && cat cert.pem key.pem > pair.pem && "
      "cat cert.pem ca.pem key.pem > chain.pem && "
      "openssl crl2pkcs7 -nocrl -certfile ca.pem -certfile cert.pem -outform der -out bundle.p7b && "
      "openssl crl2pkcs7 -nocrl -certfile cert.pem -out bundle.pem && base64 cert.der > cert.b64 && "
      "openssl ecparam -name secp384r1 -genkey -noout -out ec.pem && "
      "openssl rsa -in key.pem -RSAPublicKey_out -out public.pem && "
      "openssl genpkey -algorithm DH -pkeyopt group:ffdhe2048 | openssl pkey -pubout -out dh.pem && "
      "echo nothing > nothing.txt && printf -- '-----BEGIN X-----\\nQUJD\\n-----END X-----\\n' > x.pem && "
      "{ sed 's/^MII/AAA/' cert.pem; } > damaged.pem"));
  struct {
    const char* file;
    int error, store_type;
    size_t entries;
    const char* subject;
    bool has_private_key;
  } cases[] = {
      {"cert.pem", 0, StoreType::kPemFile, 1, "O=Firm, CN=host", false},
      {"cert.der", 0, StoreType::kPemFile, 1, "O=Firm, CN=host", false},
      {"cert.b64", 0, StoreType::kPemFile, 1, "O=Firm, CN=host", false},
      {"pair.pem", 0, StoreType::kPemFile, 1, "O=Firm, CN=host", true},
      {"chain.pem", 0, StoreType::kPemFile, 3, "O=Firm, CN=host", true},
      {"key.pem", 0, StoreType::kPemFile, 1, "", true},
      {"ec.pem", 0, StoreType::kPemFile, 1, "", true},
      {"public.pem", 0, StoreType::kPemFile, 1, "", false},
      {"bundle.p7b", 0, StoreType::kP7bFile, 1, "O=Firm, CN=host", false},
      {"bundle.pem", 0, StoreType::kP7bFile, 1, "O=Firm, CN=host", false},
      {"x.pem", 0, 0, 0, "", false},
      {"dh.pem", PkiError::kBadElement, 0, 0, "", false},
      {"nothing.txt", PkiError::kUnsupported, 0, 0, "", false},
      {"damaged.pem", PkiError::kMalformed, 0, 0, "", false},
  };
  for (auto& c : cases) {
    CAPTURE(c.file);
    CertRefList list;
    CertKeyReport report;
    const std::string path = folder.Path(c.file);
    CHECK(Import(BytesOf(path), "", list, report, true) == c.error);
    CHECK(report.store_type == c.store_type);
    CHECK(report.was_file);
    CHECK(list.entries.size() == c.entries);
    const X509Certificate* certificate = list.CurrentCertificate();
    CHECK((certificate != nullptr ? certificate->tbs.subject_text.View() : "") == c.subject);
    CHECK(list.HasPrivateKey() == c.has_private_key);
  }
}

TEST_CASE("everything that is exported is read again, here and by openssl") {
  WorkFolder folder;
  MakeFiles(folder);
  CertRefList list;
  CertKeyReport report;
  REQUIRE(Import(BytesOf(folder.Path("pair.pem")), "", list, report, true) != 0);
  REQUIRE(folder.Runs("cat cert.pem key.pem > pair.pem"));
  REQUIRE(Import(BytesOf(folder.Path("pair.pem")), "", list, report, true) == 0);
  struct {
    const char* format;
    bool is_private;
    const char* password;
    const char* check;
  } cases[] = {
      {"X509", false, "", "openssl x509 -noout -in out.txt"},
      {"PEM", false, "", "openssl x509 -noout -in out.txt"},
      {"PEM", true, "s", "openssl rsa -noout -in out.txt -passin pass:s"},
      {"pkcs8", true, "", "openssl pkey -noout -in out.txt"},
      {"PKCS8", true, "s", "openssl pkey -noout -in out.txt -passin pass:s"},
      {"PKCS8", false, "", "openssl pkey -pubin -noout -in out.txt"},
      {"PKCS1", false, "", "openssl rsa -RSAPublicKey_in -noout -in out.txt"},
      {"P7B", false, "", "openssl pkcs7 -inform der -print_certs -in out.txt | grep host"},
      {"PFX", true, "s", "openssl pkcs12 -in out.txt -nodes -passin pass:s | openssl pkey -noout"},
      {"pkcs12", false, "s",
       "openssl pkcs12 -in out.txt -nodes -passin pass:s > p.pem && ! grep PRIVATE p.pem"},
  };
  for (auto& c : cases) {
    CAPTURE(c.format);
    CAPTURE(c.is_private);
    String out, error_text;
    const CertKeyExportOptions options = {.format = c.format,
                                          .with_private_key = c.is_private,
                                          .password = c.password,
                                          .ciphers = {PbeOid::kAes256Cbc, PbeOid::kAes256Cbc}};
    REQUIRE(CertKeyExport(*list.Current(), options, out, &error_text) == 0);
    folder.Write("out.txt", out.View());
    CHECK(folder.Runs(c.check));
    CertRefList again;
    REQUIRE(Import(out, c.password, again, report) == 0);
    CHECK(again.HasPrivateKey() == c.is_private);
  }
  CertRefList alone;
  REQUIRE(Import(folder.Read("cert.pem"), "", alone, report) == 0);
  struct {
    const char* format;
    int error;
    const char* text;
  } refusals[] = {
      {"PKCS8", PkiError::kCannotExport, "Cannot export public key to PKCS8 private key format."},
      {"PKCS1", PkiError::kCannotExport, "Cannot export public key to PKCS1/PEM private key format."},
      {"tarball", PkiError::kUnknownFormat, "Unsupported export format: tarball."},
  };
  for (auto& c : refusals) {
    String out, text;
    CHECK(CertKeyExport(*alone.Current(), {.format = c.format, .with_private_key = true}, out, &text) ==
          c.error);
    CHECK(text == c.text);
  }
  String out;
  REQUIRE(Import(folder.Read("key.pem"), "", alone, report) == 0);
  REQUIRE(CertKeyExport(*alone.Current(), {.format = "Auto", .with_private_key = true, .password = "s"},
                        out) == 0);
  CHECK(out.StartsWith("-----BEGIN ENCRYPTED PRIVATE KEY"));
}

TEST_CASE("a bundle begins with the certificate that issued no other, though two issuers have one name") {
  KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("ECDSA_P256", 0, key) == 0);
  std::vector<X509Certificate> bundle;
  for (const char* subject : {"CN=Root", "CN=Root", "CN=host", "CN=Middle"}) {
    const char* issuer = subject == std::string_view("CN=host") ? "CN=Middle" : "CN=Root";
    REQUIRE(CertificateCreate({.subject_key = &key,
                               .subject = subject,
                               .serial = std::to_string(bundle.size() + 10),
                               .end_day = 9,
                               .issuer = issuer,
                               .issuer_key = &key},
                              bundle.emplace_back()) == 0);
  }
  String der;
  CertRefList list;
  CertKeyReport report;
  REQUIRE(BuildP7b(bundle, der) == 0);
  REQUIRE(Import(der, "", list, report) == 0);
  std::string names;
  for (const X509Certificate* certificate : list.Certificates())
    names += std::string(certificate->tbs.subject_text.View()) + " ";
  CHECK(names == "CN=host CN=Middle CN=Root CN=Root ");
}

TEST_CASE("a message for a certificate opens with its key") {
  WorkFolder folder;
  MakeFiles(folder);
  folder.Write("message", "hello");
  CertRefList list;
  CertKeyReport report;
  REQUIRE(Import(folder.Read("key.pem"), "", list, report) == 0);
  struct {
    const char* options;
    int error;
  } cases[] = {
      {"-des3", 0},
      {"-des3 -stream -keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha256 -keyopt rsa_mgf1_md:sha1", 0},
      {"-aes128", PkiError::kUnsupported},
  };
  for (auto& c : cases) {
    CAPTURE(c.options);
    REQUIRE(folder.Runs("openssl cms -encrypt -binary -outform DER -in message -out sealed -recip cert.pem " +
                        std::string(c.options)));
    String out;
    CHECK(Pkcs7EnvelopedDataDecrypt(list.CurrentKey()->rsa, folder.Read("sealed"), out) == c.error);
    CHECK(out == (c.error == 0 ? "hello" : ""));
  }
}

TEST_CASE("a new key comes in one file with its certificate") {
  WorkFolder folder;
  for (const char* algorithm : {"", "ECDSA_P384", "Ed25519"}) {
    CAPTURE(algorithm);
    String pfx;
    REQUIRE(
        CreateKeyAndCertificatePfx({.subject_key = nullptr, .subject = "CN=new", .serial = "7", .end_day = 9},
                                   algorithm, 2048, "s", {}, pfx) == 0);
    folder.Write("new.p12", pfx.View());
    CHECK(
        folder.Runs("openssl pkcs12 -in new.p12 -passin pass:s -nodes -out new.pem && "
                    "openssl pkey -in new.pem -noout && openssl verify -CAfile new.pem new.pem"));
  }
}

TEST_CASE("a certificate is selected by its subject, a part of it or its digest") {
  WorkFolder folder;
  MakeFiles(folder);
  REQUIRE(folder.Runs("cat ca.pem cert.pem > both.pem"));
  std::string digest =
      folder.Output("openssl x509 -in cert.pem -noout -fingerprint -sha1 | cut -d= -f2 | tr -d ':\\n'");
  const std::string thumbprint = "Thumbprint = " + digest;
  struct {
    const char* selector;
    int error;
    const char* subject;
  } cases[] = {
      {"*", 0, "CN=Test CA"},
      {"CN=host, O=Firm", 0, "O=Firm, CN=host"},
      {"firm", 0, "O=Firm, CN=host"},
      {thumbprint.c_str(), 0, "O=Firm, CN=host"},
      {"Thumbprint=00112233445566778899aabbccddeeff00112233", PkiError::kNotFound, ""},
      {"nobody", PkiError::kNotFound, ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.selector);
    CertificateOwnerBase owner;
    CHECK(owner.SetStore(StoreType::kPemFile, folder.Path("both.pem"), "", c.selector) == c.error);
    CHECK(owner.subject == c.subject);
  }
  CertificateOwnerBase owner;
  CHECK(owner.SetStore(StoreType::kPfxFile, folder.Path("both.pem"), "", "*") == PkiError::kUnsupported);
  CHECK(std::string_view(owner.LastErrorText()) == "The certificate store could not be opened (0x80092002).");
  CHECK(owner.SetStore(StoreType::kAuto, folder.Path("both.pem"), "", "*") == 0);
  REQUIRE(folder.Runs("openssl req -new -key key.pem -subj /CN=x -out request.pem"));
  CHECK(owner.SetStore(StoreType::kAuto, folder.Path("request.pem"), "", "*") == PkiError::kUnsupported);
}

TEST_CASE("a certificate with its key goes into a system store and comes out of it") {
  WorkFolder folder;
  MakeFiles(folder);
  REQUIRE(folder.Runs("cat cert.pem key.pem > pair.pem"));
  CertificateOwnerBase from_file;
  REQUIRE(from_file.SetStore(StoreType::kPemFile, folder.Path("pair.pem"), "", "*") == 0);
  String text;
  REQUIRE(from_file.platform_form.Prepare(from_file.list, text) == 0);
  PlatformStore store;
  REQUIRE(OpenSystemStore(StoreType::kUser, "MY", store, text) == 0);
  REQUIRE(Crypt32().AddContext(store.Get(), from_file.platform_form.Certificate(), 3, nullptr) == 1);
  store.Close();
  from_file.ClearSelection();

  CertificateOwnerBase from_store;
  REQUIRE(from_store.SetStore(StoreType::kUser, "MY", "", "CN=host") == 0);
  CHECK(from_store.list.HasPrivateKey());
  CHECK(from_store.subject == "O=Firm, CN=host");
  CHECK(from_store.SetStore(StoreType::kUser, "MY", "", "O=firm") == 0);
  CHECK(from_store.SetStore(StoreType::kUser, "MY", "", "CN=nobody") == PkiError::kNotFound);
  for (const std::string& name : {std::string("../MY"), std::string(300, 'a')})
    CHECK(from_store.SetStore(StoreType::kUser, name, "", "*") == PkiError::kUnsupported);
}

TEST_CASE("a key that can't leave its store signs there") {
  WorkFolder folder;
  MakeFiles(folder);
  REQUIRE(folder.Runs("cat cert.pem key.pem > pair.pem"));
  CertificateOwnerBase from_file, from_store;
  String text, digest, signature;
  PlatformStore store;
  REQUIRE(from_file.SetStore(StoreType::kPemFile, folder.Path("pair.pem"), "", "*") == 0);
  REQUIRE(from_file.platform_form.Prepare(from_file.list, text) == 0);
  REQUIRE(OpenSystemStore(StoreType::kMachine, "MY", store, text) == 0);
  REQUIRE(Crypt32().AddContext(store.Get(), from_file.platform_form.Certificate(), 3, nullptr) == 1);

  const platform::ForcedResult stays("Crypt32.dll", "PFXExportCertStore", 0);
  platform::SetLastError(platform::CertError::kNoKey);
  REQUIRE(from_store.SetStore(StoreType::kMachine, "MY", "", "CN=host") == 0);
  CHECK_FALSE(from_store.list.HasPrivateKey());
  CHECK(from_store.HasPrivateKey());
  REQUIRE(digest.SetLength(32) == 0);
  CertificateOwnerBase copy;
  copy.CopySelection(from_store);
  from_store.ClearSelection();
  for (CertificateOwnerBase* signer : {&copy, &from_file})
    for (bool is_pss : {false, true}) {
      REQUIRE(SignWithCertificateKey(*signer, digest, "SHA256", is_pss, signature) == 0);
      folder.Write("digest", digest.View());
      folder.Write("signature", signature.View());
      CHECK(folder.Runs(std::string("openssl pkeyutl -verify -certin -inkey cert.pem -in digest -sigfile "
                                    "signature -pkeyopt digest:sha256 -pkeyopt rsa_padding_mode:") +
                        (is_pss ? "pss" : "pkcs1")));
      CHECK(VerifyWithCertificateKey(*from_file.list.Current(), digest, signature, "SHA256", is_pss) == 0);
      signature.Bytes()[9] ^= 1;
      CHECK(VerifyWithCertificateKey(*from_file.list.Current(), digest, signature, "SHA256", is_pss) != 0);
    }
}

TEST_CASE("the issuers in a certificate's system store belong to its chain") {
  WorkFolder folder;
  MakeFiles(folder);
  REQUIRE(folder.Runs("cat cert.pem key.pem > pair.pem"));
  CertificateOwnerBase host, issuer, found;
  REQUIRE(issuer.SetStore(StoreType::kPemFile, folder.Path("ca.pem"), "", "*") == 0);
  REQUIRE(issuer.ExportToSystemStore({}) == 0);
  REQUIRE(host.SetStore(StoreType::kPemFile, folder.Path("pair.pem"), "", "*") == 0);
  REQUIRE(host.ExportToSystemStore({}) == 0);
  REQUIRE(found.SetStore(StoreType::kUser, "MY", "", "CN=host") == 0);
  TrustPath path;
  String text;
  REQUIRE(WinCertBuildChain(found.list, {}, 0, path, text) == 0);
  CHECK(path.certificates.size() == 2);
  platform::CertChain chain;
  REQUIRE(Crypt32().GetChain(found.platform_form.Certificate(), &chain) == 1);
  CHECK(chain.certificates.size() == 2);
}

TEST_CASE("a PKCS #12 file that the platform can't read serves there all the same") {
  WorkFolder folder;
  MakeFiles(folder);
  REQUIRE(
      folder.Runs("openssl pkcs12 -export -legacy -inkey key.pem -in cert.pem -out a.p12 -passout pass:x"));
  CertificateOwnerBase owner;
  String text;
  REQUIRE(owner.SetStore(StoreType::kPfxFile, folder.Path("a.p12"), "x", "*") == 0);
  REQUIRE(owner.platform_form.Prepare(owner.list, text) == 0);
  CHECK(owner.platform_form.HasKey());
}

TEST_CASE("a key for RSA-PSS alone stays one in PKCS #12, and so on the platform") {
  WorkFolder folder;
  REQUIRE(folder.Runs(
      "openssl req -x509 -newkey rsa-pss:2048 -nodes -keyout key.pem -out cert.pem -subj /CN=pss && "
      "cat cert.pem key.pem > pair.pem"));
  CertificateOwnerBase owner;
  String text, der;
  REQUIRE(owner.SetStore(StoreType::kPemFile, folder.Path("pair.pem"), "", "*") == 0);
  CHECK(owner.platform_form.Prepare(owner.list, text) == 0);
  REQUIRE(Pkcs12Build(*owner.list.CurrentCertificate(), *owner.list.CurrentKey(), "x", {}, der) == 0);
  folder.Write("a.p12", der.View());
  CHECK(
      folder.Runs("openssl pkcs12 -in a.p12 -nodes -passin pass:x -nocerts | openssl pkey | cmp - key.pem"));
}

TEST_CASE("a key without a certificate gets a container that goes with it") {
  KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("RSA", 1024, key) == 0);
  CertRefList list;
  list.entries.emplace_back(key);
  String text, name;
  platform::CryptoHandle context = 0;
  {
    PlatformForm form;
    REQUIRE(form.Prepare(list, text) == 0);
    name = String(form.Key().Container());
    CHECK(name.StartsWith("pem_key_"));
    REQUIRE(platform::CryptAcquireContextA(&context, name.Data(), nullptr, 1, 0) == 1);
    platform::CryptReleaseContext(context, 0);
  }
  CHECK(platform::CryptAcquireContextA(&context, name.Data(), nullptr, 1, 0) == 0);
}
