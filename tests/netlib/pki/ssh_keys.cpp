// SSH's key files in both directions, with ssh-keygen and puttygen on the other side.
#include <doctest/doctest.h>

#include "netlib/base/process_settings.h"
#include "netlib/crypto/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/export.h"
#include "netlib/pki/formats/import.h"
#include "netlib/pki/formats/ssh_public_key.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/pubkey/keys.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

constexpr char kWrongPassword[] = "Error decoding key: The specified password is not correct.";

// The only item of a text, with the type of its store. An item without a key says that there was none.
CertRef Load(const String& text, std::string_view password = "", int* store_type = nullptr) {
  CertRefList list;
  CertKeyReport report;
  const int error = CertKeyImport({.data = text, .password = password}, list, report);
  if (store_type != nullptr) *store_type = report.store_type;
  if (error != 0 || list.entries.size() != 1) return {};
  return std::move(list.entries[0]);
}

// Exports one item as text and ends the test with the exporter's own message if that fails. The
// comment travels as an attribute: names and values are parallel lists, so "Comment" and its value
// must stand at the same index.
String Save(const CertRef& item, const char* format, bool is_private, std::string_view password = "",
            const char* comment = "") {
  PackedStringList names, values;
  String text, fault;
  REQUIRE(names.Append("Comment") == 0);
  REQUIRE(values.Append(comment) == 0);
  REQUIRE_MESSAGE(CertKeyExport(item,
                                {.format = format,
                                 .with_private_key = is_private,
                                 .password = password,
                                 .attribute_names = &names,
                                 .attribute_values = &values},
                                text, &fault) == 0,
                  format << ": " << fault.Data());
  return text;
}

// Cuts line ends and blanks off the end, so that a program's output can be compared with a text
// that has none. The cast matters where char is signed: a byte such as 0xC3 would be -61 there,
// less than a blank, and would be cut as well.
std::string Line(std::string text) {
  while (!text.empty() && static_cast<uint8_t>(text.back()) <= ' ') text.pop_back();
  return text;
}

// A new file that only its owner may read, as SSH's programs want it.
void WriteSecret(const WorkFolder& folder, const char* name, const String& text) {
  // The name goes into a shell command without quotes, so it must be a plain word. The file is
  // closed when Write returns, before chmod runs.
  folder.Write(name, text.View());
  REQUIRE(folder.Runs(std::string("chmod 600 ") + name));
}

// The size counts for RSA and DSA; the names of the curves already fix theirs.
CertRef NewKey(const char* algorithm) {
  KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName(algorithm, 1024, key) == 0);
  return CertRef(std::move(key));
}

// OpenSSH 10 no longer does.
bool SshKeygenKnowsDsa() {
  // The folder is new at each call, so no earlier file named "key" can make ssh-keygen ask whether
  // to overwrite it.
  const WorkFolder folder;
  return folder.Runs("ssh-keygen -q -t dsa -N '' -f key");
}

}  // namespace

TEST_CASE("what ssh-keygen writes is read, and it reads what is written here") {
  for (const char* type : {"rsa -b 2048", "dsa", "ecdsa -b 256", "ecdsa -b 384", "ecdsa -b 521", "ed25519"})
    for (const std::string password : {"", "secret"}) {
      CAPTURE(type);
      CAPTURE(password);
      if (std::string_view(type) == "dsa" && !SshKeygenKnowsDsa()) continue;
      WorkFolder folder;
      // The quotes make an empty password a real, empty argument, which means no encryption. The
      // type comes last because it may bring its own option, as in "rsa -b 2048".
      REQUIRE(
          folder.Runs(std::string("ssh-keygen -q -C 'a comment' -f key -N '") + password + "' -t " + type));
      const CertRef item = Load(folder.Read("key"), password);
      REQUIRE(item.HasPrivateKey());
      const std::string line = Line(folder.Output("cat key.pub"));
      // Only the line from ssh-keygen is trimmed, so the export must end right after the comment,
      // without a line break.
      CHECK(Save(item, "OpenSSHPublicKey", false, "", "a comment") == line.c_str());
      // A wrong password proves something only where the file is encrypted.
      if (!password.empty()) CHECK_FALSE(Load(folder.Read("key"), "wrong").HasPrivateKey());

      const std::string fingerprint = folder.Output("ssh-keygen -l -E md5 -f key.pub");
      // The blank at the end makes the whole fingerprint match, not just a beginning of it.
      CHECK(fingerprint.find("MD5:" + std::string(KeyFingerprint(item, "MD5").View()) + " ") !=
            std::string::npos);

      WriteSecret(folder, "own", Save(item, "OpenSSHPrivateKey", true, password, "a comment"));
      // The line holds the comment too, so this also shows that the comment went through the
      // private file, encrypted or not.
      CHECK(Line(folder.Output("ssh-keygen -y -f own -P '" + password + "'")) == line);
      folder.Write("own.pub", Save(item, "SSH2PublicKey", false, "", "a comment").View());
      // ssh-keygen prints the converted key without a comment, so it can only be the beginning of
      // the line.
      CHECK(line.starts_with(Line(folder.Output("ssh-keygen -i -f own.pub"))));
      // The two texts are different forms of one key, so the keys are compared and not the texts.
      CHECK(Load(String(folder.Output("ssh-keygen -e -f key.pub")))
                .GetKey()
                ->Equals(*Load(String(line)).GetKey()));
    }
}

TEST_CASE("what puttygen writes is read, and it reads what is written here") {
  for (const char* type : {"rsa -b 2048", "dsa", "ecdsa -b 256", "ecdsa -b 521", "ed25519", "ed448"}) {
    CAPTURE(type);
    WorkFolder folder;
    // puttygen takes passphrases from files. The empty one means no encryption, and the loop below
    // uses the file names to choose the matching password.
    folder.Write("none", "");
    folder.Write("some", "secret\n");
    // The blank at the end of the comment is deliberate. The checksum of a PPK file covers the
    // comment, so a reader that trimmed it would refuse the file.
    REQUIRE(folder.Runs(std::string("puttygen -q -O private --random-device /dev/urandom -C 'a comment ' "
                                    "--new-passphrase none -o key -t ") +
                        type));
    const CertRef key = Load(folder.Read("key"));
    REQUIRE(key.HasPrivateKey());
    const std::string line = Line(folder.Output("puttygen key -O public-openssh"));
    CHECK(Line(Save(key, "OpenSSHPublicKey", false, "", "a comment").Data()) == line);

    // The format of ssh.com holds RSA and DSA keys only, so the other types skip it in both
    // directions.
    const bool has_ssh2_form = std::string_view(type).starts_with("rsa") || std::string_view(type) == "dsa";
    for (const std::string file : {"none", "some"}) {
      CAPTURE(file);
      const std::string_view password = file == "some" ? "secret" : "";
      // Each text is the end of a command line and may carry further options, so it must stay last
      // in the command.
      for (const std::string form : {"private --reencrypt --ppk-param version=2", "private --reencrypt",
                                     "private-openssh-new", "private-sshcom"}) {
        CAPTURE(form);
        if (form == "private-sshcom" && !has_ssh2_form) continue;
        REQUIRE(folder.Runs("puttygen key -o other --new-passphrase " + file + " -O " + form));
        const CertRef item = Load(folder.Read("other"), password);
        REQUIRE(item.HasPrivateKey());
        // The reference is the key read from the first file, so each form must give the same
        // numbers whatever its encryption.
        CHECK(item.GetKey()->Equals(*key.GetKey()));
        if (!password.empty()) CHECK_FALSE(Load(folder.Read("other"), "wrong").HasPrivateKey());
      }
      for (const char* format : {"PPK", "SSH2PrivateKey|64"}) {
        CAPTURE(format);
        // The first letter is enough to tell the two formats apart.
        if (!has_ssh2_form && format[0] == 'S') continue;
        WriteSecret(folder, "own", Save(key, format, true, password, "a comment"));
        CHECK(Line(folder.Output("puttygen own -O public-openssh --old-passphrase " + file)) == line);
      }
    }
  }
}

TEST_CASE("numbers that begin with a zero or with their top bit set stay the same") {
  WorkFolder folder;
  const char* algorithms[] = {"RSA", "DSA", "ECDSA_P256", "ECDSA_P521", "ED25519", "ED448"};
  // Random keys reach the edge cases by number: a top bit is set in about half of them, but a
  // whole byte is zero in only one of 256. A P-521 number fills 66 bytes with a single bit in the
  // first (521 = 65 * 8 + 1), so it begins with a zero byte about half the time. Curve keys are
  // quick to make and get 40 rounds, RSA and DSA get 4.
  for (const char* algorithm : algorithms)
    for (int i = 0; i < (algorithm[0] == 'E' ? 40 : 4); ++i) {
      CAPTURE(algorithm);
      const CertRef item = NewKey(algorithm);
      for (const char* format : {"OpenSSHPrivateKey", "PPK", "SSH2PrivateKey"}) {
        CAPTURE(format);
        if (item.GetKey()->kind == KeyContainer::kEdwards && format[0] == 'S') continue;
        const CertRef again = Load(Save(item, format, true));
        REQUIRE(again.HasPrivateKey());
        CHECK(again.GetKey()->Equals(*item.GetKey()));
      }
      const std::string_view name = algorithm;
      // Starting ssh-keygen is slow, so it sees every fourth key: ten of 40, or one of 4. It knows
      // no Ed448. The question about DSA stands last because it starts a process itself.
      if (i % 4 != 0 || name == "ED448" || (name == "DSA" && !SshKeygenKnowsDsa())) continue;
      WriteSecret(folder, "own", Save(item, "OpenSSHPrivateKey", true));
      // Both sides are trimmed, as there is no comment and what may stand in its place doesn't
      // matter.
      CHECK(Line(folder.Output("ssh-keygen -y -f own")) ==
            Line(Save(item, "OpenSSHPublicKey", false).Data()));
    }
}

TEST_CASE("a file of public keys has one in each line") {
  const CertRef first = NewKey("ED25519"), second = NewKey("ECDSA_P256");
  // The first line ends with CR LF and an empty line follows; the second has no comment and ends
  // with LF. Two entries must come out, in the order of the lines.
  const std::string text = std::string(Save(first, "OpenSSH", false, "", "one").View()) + "\r\n\r\n" +
                           Save(second, "OpenSSH", false).Data() + "\n";
  CertRefList list;
  CertKeyReport report;
  REQUIRE(CertKeyImport({.data = BytesOf(text)}, list, report) == 0);
  CHECK(report.store_type == StoreType::kSshPublicKeyBytes);
  REQUIRE(list.entries.size() == 2);
  CHECK_FALSE(list.entries[0].HasPrivateKey());
  CHECK(KeyFingerprint(list.entries[1], "SHA256") == KeyFingerprint(second, "SHA256"));

  KeyContainer key;
  // A name without data behind it is refused, and so is an algorithm that isn't known.
  CHECK(SshPublicKeyBlobParse(BytesOf("ssh-ed25519"), key) == PkiError::kBadData);
  CHECK(SshPublicKeyBlobParse(BytesOf("ssh-none AAAACHNzaC1ub25l x"), key) == PkiError::kBadData);
}

TEST_CASE("a PuTTY file may have blanks behind its words") {
  std::string text(Save(NewKey("ED25519"), "PPK", true).View());
  const std::string_view word = "Encryption: none";
  // The key is saved without a password, or the word wouldn't be there. The blank goes right
  // behind "none", where a reader that kept it would look for an encryption named "none ".
  text.insert(text.find(word) + word.size(), " ");
  CHECK(Load(String(text)).HasPrivateKey());
}

TEST_CASE("a PuTTY file tells why it can't be opened") {
  // The format is made of lines, so a line break can't stay in a comment. CR and LF each become a
  // blank, which gives the two blanks expected below, while the one at the end is kept.
  const String text = Save(NewKey("ED25519"), "PPK", true, "secret", "two\r\nlines ");
  CertRefList list;
  CertKeyReport report;
  int store_type = 0;
  REQUIRE(CertKeyImport({.data = text, .password = "wrong"}, list, report) == PkiError::kBadData);
  CHECK(report.error_text == kWrongPassword);
  const CertRef item = Load(text, "secret", &store_type);
  REQUIRE(item.HasPrivateKey());
  CHECK(item.GetKey()->GetAttribute("Comment") == std::string("two  lines "));
  CHECK(store_type == StoreType::kPpkBytes);

  WorkFolder folder;
  folder.Write("some", "secret\n");
  REQUIRE(folder.Runs(
      "puttygen -q -O private --random-device /dev/urandom --new-passphrase some -o key -t ed25519"));
  // sed only prints the changed text and leaves "key" as it was for the next check. So many passes
  // would keep Argon2 busy for a very long time, so the import must refuse the count itself and
  // not try the password.
  std::string endless(folder.Output("sed 's/^Argon2-Passes: .*/Argon2-Passes: 2000000000/' key"));
  CHECK(CertKeyImport({.data = BytesOf(endless), .password = "secret"}, list, report) ==
        PkiError::kUnsupported);
  // The switch holds for the whole process, so it is set back before the result is judged. The
  // file from puttygen derives its key with Argon2, which FIPS mode doesn't allow.
  ProcessSettings::use_fips_compliant_api = true;
  const int error = CertKeyImport({.data = folder.Read("key"), .password = "secret"}, list, report);
  ProcessSettings::use_fips_compliant_api = false;
  CHECK(error == crypto::CryptoError::kRefusedInFips);
  CHECK(report.error_text.StartsWith("Cannot open certificate store: PPK version 3"));
}

TEST_CASE("formats refuse the keys that they can't hold") {
  // SSH has no name for the curve secp256k1. The second item went through a public format, so its
  // private half is gone.
  const CertRef secp = NewKey("ECDSA_SECP256K1"),
                public_key = Load(Save(NewKey("ED25519"), "OpenSSH", false));
  String text;
  CHECK(CertKeyExport(secp, {.format = "OpenSSHPublicKey"}, text) == PkiError::kNoSuchForm);
  CHECK(CertKeyExport(secp, {.format = "PPK"}, text) == PkiError::kNoSuchForm);
  // The error depends on the format: one names the missing private key, the other only says that
  // the export can't be done.
  CHECK(CertKeyExport(public_key, {.format = "SSH2PrivateKey"}, text) == PkiError::kNoPrivateKey);
  CHECK(CertKeyExport(public_key, {.format = "PPK"}, text) == PkiError::kCannotExport);
  CHECK(CertKeyExport(public_key, {.format = "OpenSSH", .with_private_key = true}, text) ==
        PkiError::kCannotExport);
  // This key does have its private half; here the type of key is what the format can't hold.
  CHECK(CertKeyExport(NewKey("ED25519"), {.format = "SSH2PrivateKey"}, text) == PkiError::kBadData);
}
