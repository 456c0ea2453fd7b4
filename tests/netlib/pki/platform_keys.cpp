// Certificates with their keys in the platform's stores: whose key is where, and who may have it back.
#include <doctest/doctest.h>

#include "netlib/pki/errors.h"
#include "netlib/pki/formats/import.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/holder/signing.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pubkey/keys.h"
#include "platform/crypto/ncrypt.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

// A setting with a certificate and its key, as a file would give them.
void Fill(CertificateOwnerBase& owner, const char* algorithm) {
  KeyContainer key;
  X509Certificate certificate;
  REQUIRE(pubkey::CreateKeyByAlgorithmName(algorithm, 2048, key) == 0);
  REQUIRE(CreateSelfSignedCertForKey(key, certificate) == 0);
  owner.list.entries.emplace_back(KeyWithCertificate{std::move(key), std::move(certificate)});
  owner.list.current = 0;
}

}  // namespace

TEST_CASE("a certificate that is given by itself gets its key from the store that has it") {
  WorkFolder folder;
  CertificateOwnerBase known, unknown, owner;
  Fill(known, "ECDSA_P256");
  Fill(unknown, "ECDSA_P256");
  REQUIRE(known.ExportToSystemStore({}) == 0);
  REQUIRE(owner.SetStore(StoreType::kUser, "MY", "", "") == 0);
  for (CertificateOwnerBase* given : {&known, &unknown}) {
    const String der = given->list.CurrentCertificate()->der;
    REQUIRE(owner.SetEncoded(der) == 0);
    CHECK(owner.list.CurrentCertificate()->der == der);
    CHECK(owner.is_selected == (given == &known));
    CHECK(owner.HasPrivateKey() == (given == &known));
  }
}

TEST_CASE("a certificate that one setting stored with its key is there for another") {
  for (const char* algorithm : {"RSA", "ECDSA_P256"}) {
    CAPTURE(algorithm);
    WorkFolder folder;
    CertificateOwnerBase writer, reader;
    Fill(writer, algorithm);
    REQUIRE(writer.ExportToSystemStore({}) == 0);
    const X509Certificate& certificate = *writer.list.CurrentCertificate();
    REQUIRE(reader.SetStore(StoreType::kUser, "MY", "", certificate.tbs.subject_text.View()) == 0);
    REQUIRE(reader.list.HasPrivateKey());
    CHECK(folder.Runs("openssl pkey -check -noout -in $(find . -name '*.pem' -path '*certstores/MY*')"));
    writer.ClearSelection();  // takes nothing away
    CertificateOwnerBase later;
    CHECK(later.SetStore(StoreType::kUser, "MY", "", "*") == 0);
    CHECK(later.list.HasPrivateKey());
  }
  WorkFolder folder;
  CertificateOwnerBase owner;
  CHECK(owner.ExportToSystemStore({}) == PkiError::kNotFound);
  Fill(owner, "ECDSA_P256");
  CHECK(owner.ExportToSystemStore({.store = "nowhere"}) == PkiError::kUnsupported);
  CHECK(std::string_view(owner.LastErrorText()).starts_with("Cannot open certificate store (error 0x"));
}

TEST_CASE("a key in the machine's chip signs there, and leaves it only with the password") {
  platform::PlatformKeyChip chip;
  for (const char* algorithm : {"RSA", "ECDSA_P256"}) {
    CAPTURE(algorithm);
    WorkFolder folder;
    CertificateOwnerBase writer, reader;
    Fill(writer, algorithm);
    REQUIRE(writer.ExportToSystemStore({.store_type = StoreType::kMachine,
                                        .key_store = SystemStoreTarget::kKeyChip,
                                        .migration_password = "move"}) == 0);
    REQUIRE(reader.SetStore(StoreType::kMachine, "MY", "",
                            writer.list.CurrentCertificate()->tbs.subject_text.View()) == 0);
    REQUIRE(reader.list.CurrentCertificate()->der == writer.list.CurrentCertificate()->der);
    CHECK_FALSE(reader.list.HasPrivateKey());

    String digest, signature, text;
    REQUIRE(digest.AppendRepeated(32, 7) == 0);
    for (bool is_pss : {false, true}) {
      REQUIRE(SignWithCertificateKey(reader, digest, "SHA256", is_pss, signature) == 0);
      CHECK(VerifyWithCertificateKey(*reader.list.Current(), digest, signature, "SHA256", is_pss) == 0);
    }
    if (std::string_view(algorithm) == "RSA")  // without a DigestInfo nobody could verify it
      CHECK(SignWithCertificateKey(reader, ByteView(digest).first(28), "SHA224", false, signature) ==
            pubkey::PubkeyError::kRsaUnknownHash);

    const CertKeyExportOptions options = {.format = "PFX", .with_private_key = true, .password = "file"};
    CHECK(reader.Export(options, "guess", text) != 0);
    CHECK_FALSE(reader.list.HasPrivateKey());
    REQUIRE(reader.Export(options, "move", text) == 0);
    CertRefList list;
    CertKeyReport report;
    REQUIRE(CertKeyImport({.data = text, .password = "file"}, list, report) == 0);
    REQUIRE(list.HasPrivateKey());
    CHECK(list.CurrentKey()->Equals(*writer.list.CurrentKey()));
  }
  WorkFolder folder;
  CertificateOwnerBase owner;
  Fill(owner, "DSA");
  CHECK(owner.ExportToSystemStore({.key_store = SystemStoreTarget::kKeyChip}) == PkiError::kNoSuchForm);
  CHECK(std::string_view(owner.LastErrorText())
            .starts_with("Cannot add the private key to TPM: Only support RSA"));
}

TEST_CASE("without a chip its certificates can't be stored") {
  WorkFolder folder;
  CertificateOwnerBase owner;
  Fill(owner, "ECDSA_P256");
  CHECK(owner.ExportToSystemStore({.key_store = SystemStoreTarget::kKeyChip}) != 0);
  CHECK(std::string_view(owner.LastErrorText()).starts_with("Cannot add the private key to TPM."));
}

TEST_CASE("a bare DSA key gets a container of its own") {
  KeyContainer key;
  CapiKey container;
  String text;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("DSA", 1024, key) == 0);
  CHECK(container.Import(key, text) == 0);
  CHECK(container.Provider() != 0);
}
