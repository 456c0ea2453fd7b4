// Keytabs, credentials caches and krb5.conf, byte by byte; logins.cpp has those of kadmin and kinit.

#include <doctest/doctest.h>

#include <filesystem>

#include "netlib/auth/damaged.h"
#include "netlib/base/errors.h"
#include "netlib/kerberos/files/ccache.h"
#include "netlib/kerberos/files/keytab.h"
#include "netlib/kerberos/files/krb5_config.h"
#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/written_files.h"

using namespace tarn;
using test::File;
using test::KeytabEntry;
using test::Write;

namespace {

// Writes a principal of one part in the order a cache stores it: name type 1, a count of 1, the
// realm, the name. It returns the file, so that a caller can go on writing to it.
File& Principal(File& file, const char* realm, const char* name) {
  return file.Number(1, 4).Number(1, 4).Counted(realm, 4).Counted(name, 4);
}
// Builds one credential of a cache, all of it in realm A. The service becomes the second part of
// "krbtgt/<service>", so "B" stands for a ticket to another realm. Another address_size than 4
// makes the entry malformed.
std::string Credential(const char* client, const char* service, int address_size = 4) {
  File file;
  Principal(file, "A", client);
  // Written out here because Principal can write only one part, and this name has two.
  file.Number(1, 4).Number(2, 4).Counted("A", 4).Counted("krbtgt", 4).Counted(service, 4);
  // The zeros fill the fixed fields behind the key: four times of 4 bytes, a flag of 1 byte and
  // the ticket flags of 4.
  file.Number(18, 2).Counted("its key", 4).Zeros(4 * 4 + 1 + 4);
  file.Number(1, 4).Number(2, 2).Counted(std::string(static_cast<size_t>(address_size), 1), 4).Number(0, 4);
  // The ticket is plain text that names client and service, so a test sees from its bytes which
  // credential was chosen. The last number is an empty second ticket.
  return file.Counted(std::string(client) + "'s ticket for " + service, 4).Number(0, 4).Bytes();
}
// The head of a cache: version, a header counted in 2 bytes, and ann as default principal. No
// count of the credentials follows; they just run to the end of the file.
std::string Cache(const std::string& credentials, int version = 0x0504) {
  File file;
  file.Number(version, 2).Counted(std::string(12, 0), 2);
  return Principal(file, "A", "ann").Bytes() + credentials;
}

}  // namespace

TEST_CASE("which of a keytab's keys is taken") {
  const platform::TempFolder folder;
  // A removed entry: a negative size, -5, and then the 5 bytes to skip. It stands second, so the
  // entries behind it are found only if exactly 5 bytes are passed over.
  const std::string hole = File().Number(static_cast<uint32_t>(-5), 4).Zeros(5).Bytes();
  const std::string bytes = "\x05\x02" + KeytabEntry({"A", "other", 9}) + hole +
                            KeytabEntry({"B", "ann", 1}) + KeytabEntry({"A", "ann", 2}) +
                            KeytabEntry({"A", "ann", 300}) + KeytabEntry({"A", "ann", 3, 17}) +
                            KeytabEntry({"A", "ann", 4});
  KrbKeytab keytab;
  REQUIRE(keytab.Load(("FILE:" + Write(folder, "keytab", bytes)).c_str()) == 0);
  CHECK(keytab.Entries().size() == 6);
  // Without a version the highest one wins wherever it stands: 300, not the later 4. The realm is
  // compared without case, and a name that no entry has falls back to an entry of the wanted realm
  // ("nobody" in B gets ann's key 1). The enctype has to fit, so 23 finds nothing.
  const struct {
    int enctype;
    KrbKeytab::Wanted wanted;
    const char* key;
  } cases[] = {
      {18, {"ann", "A"}, "the key of 300"},  {18, {"ann", "a", 2}, "the key of 2"},
      {18, {"ann", "B"}, "the key of 1"},    {18, {"ann", "A", 300}, "the key of 300"},
      {17, {"ann", "A"}, "the key of 3"},    {18, {"other", "A"}, "the key of 9"},
      {18, {"nobody", "B"}, "the key of 1"}, {23, {"ann", "A"}, nullptr},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.wanted.principal));
    CAPTURE(c.wanted.key_version);
    // The keytab is shared by the cases, so the choice of the one before is dropped first.
    keytab.Unselect();
    CHECK(keytab.FindKey(c.enctype, c.wanted) == (c.key != nullptr));
    if (c.key != nullptr) CHECK(keytab.Selected()->key.bytes == c.key);
  }
}

TEST_CASE("whose ticket is taken from a cache") {
  const platform::TempFolder folder;
  // The ticket for realm B comes first on purpose: ann in A still has to get the second
  // credential, and B's only when there is no other.
  const std::string two = Credential("ann", "B") + Credential("ann", "A") + Credential("ben", "A");
  std::filesystem::create_directory(folder.Host("caches"));
  Write(folder, "caches/tkt1", Cache(two));
  // The wanted realm is that of the client, not of the ticket's service, so ann in B matches
  // nothing here. An empty name or realm matches without restriction. Version 0x0503 is reported
  // in decimal, 1283.
  const struct {
    std::string bytes;
    KrbWantedClient wanted;
    const char* outcome;
  } cases[] = {
      {Cache(two), {"ann", "A"}, "ann's ticket for A"},
      {Cache(two), {"ben", ""}, "ben's ticket for A"},
      {Cache(two), {"", ""}, "ann's ticket for A"},
      {Cache(Credential("ann", "B")), {"ann", "A"}, "ann's ticket for B"},
      {Cache(two), {"ann", "B"}, "No valid credential entries fount in the kerberos cache file"},
      {Cache(two), {"cid", ""}, "No valid credential entries fount in the kerberos cache file"},
      {Cache(""), {"", ""}, "No valid credential entries fount in the kerberos cache file"},
      {Cache(two, 0x0503), {"", ""}, "Unsupported Credential Cache version: 1283"},
      {Cache(Credential("ann", "A", 6)), {"", ""}, "Invalid address length"},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.outcome));
    KerberosClient client;
    KrbCredential credential;
    const int error = LoadCcache(client, client, Write(folder, "cache", c.bytes), c.wanted, &credential);
    CHECK((error != 0 ? client.LastErrorText() : credential.ticket.View()) == std::string_view(c.outcome));
  }
  // With two colons DIR names a single cache file, not the folder, so both kinds have to read the
  // same tkt1.
  for (const char* kind : {"FILE:", "DIR::"}) {
    CAPTURE(std::string(kind));
    KerberosClient client;
    KrbCredential credential;
    CHECK(LoadCcache(client, client, kind + folder.Host("caches/tkt1"), {"ben", "A"}, &credential) == 0);
    CHECK(credential.ticket == "ben's ticket for A");
  }
  // The file "primary" names the cache to use within the folder, with or without a line end.
  // "../cache" does exist, left by the last case above, and reading it would give "Invalid address
  // length"; the other text shows that a name leading out of the folder is not followed.
  const struct {
    const char* primary;
    const char* outcome;
  } folders[] = {
      {"tkt1\n", "ann's ticket for A"},
      {"../cache", "No valid credential entries fount in the kerberos cache file"},
      {"..", "No valid credential entries fount in the kerberos cache file"},
  };
  for (const auto& c : folders) {
    CAPTURE(std::string(c.primary));
    KerberosClient client;
    KrbCredential credential;
    Write(folder, "caches/primary", c.primary);
    const int error = LoadCcache(client, client, "DIR:" + folder.Host("caches"), {}, &credential);
    CHECK((error != 0 ? client.LastErrorText() : credential.ticket.View()) == std::string_view(c.outcome));
  }
}

TEST_CASE("nothing is taken from a file that is cut or changed") {
  const platform::TempFolder folder;
  const std::string credentials = Credential("ann", "A"), cache = Cache(credentials + credentials);
  test::ForEachDamaged(BytesOf(cache), [&](ByteView damaged) {
    KerberosClient client;
    KrbCredential credential;
    const std::string name =
        Write(folder, "cache", {reinterpret_cast<const char*>(damaged.data()), damaged.size()});
    const int error = LoadCcache(client, client, name, {"ann", "A"}, &credential);
    // A cache cut exactly between its two credentials is a whole, shorter cache and may load. A
    // cut at another place has to fail.
    const bool ends_between = damaged.size() == cache.size() - credentials.size();
    if (damaged.size() < cache.size() && !ends_between) CHECK(error != 0);
    // A changed byte, in the key for instance, may go unnoticed, so success is allowed; but after
    // an error no ticket may remain, even if the first credential was readable.
    if (error != 0) CHECK(credential.ticket.IsEmpty());
  });

  const std::string entry = KeytabEntry({"A", "ann", 1}), whole = "\x05\x02" + entry + entry;
  test::ForEachDamaged(BytesOf(whole), [&](ByteView damaged) {
    KrbKeytab keytab;
    const std::string name =
        Write(folder, "keytab", {reinterpret_cast<const char*>(damaged.data()), damaged.size()});
    const int error = keytab.Load(name.c_str());
    // The same for keytabs: 2 bytes are an empty keytab, and 2 plus one entry a keytab of one key.
    const bool ends_between = damaged.size() == 2 || damaged.size() == 2 + entry.size();
    if (damaged.size() < whole.size()) CHECK(error == (ends_between ? 0 : int{Error::kReadPastEnd}));
  });
}

TEST_CASE("krb5.conf") {
  const platform::TempFolder folder;
  Krb5Config config;
  // One text with many oddities: lines ending in CR LF, LF or CR alone, comments behind values, a
  // nested block, keys in another case, and a section that comes twice.
  REQUIRE(
      config.Parse(Write(folder, "krb5.conf",
                         "include /etc/other\r\n[Libdefaults]\ndefault_realm = WRONG\n"
                         "[libdefaults]\r\n\tDefault_Realm = A # main\r\n; and so on\r\n"
                         "[realms]\n A = {\n  kdc = kdc1:88\n  kdc = kdc2 ; the other\n  admin_server = x\n"
                         "  auth_to_local_names = {\n  ann = a\n  }\n  kdc = kdc3\n }\n B = {\n"
                         "  default_domain = b.lan\n }\n"
                         "[domain_realm]\r.lan = A\rlan = A\r[capaths]\n A = {\n  B = .\n }\n"
                         "[realms]\n C = {\n  kdc = kdc4\n }\n")
                       .c_str()) == 0);
  CHECK(config.default_realm == "A");
  REQUIRE(config.FindRealm("a") != nullptr);
  // kdc3 stands behind the nested block and is not among the servers expected; "; the other" is
  // cut from kdc2.
  CHECK(config.FindRealm("a")->kdcs == std::vector<std::string>{"kdc1:88", "kdc2"});
  CHECK(config.FindRealm("B")->default_domain == "b.lan");
  // C is only in the second [realms], which adds nothing to the first.
  CHECK(config.FindRealm("C") == nullptr);
  CHECK(config.domain_realms.size() == 2);
  CHECK(config.capaths[0].relations[0].second == ".");

  CHECK(config.Parse(Write(folder, "krb5.conf", "[libdefaults]\ndns_lookup_kdc\n").c_str()) ==
        KerberosError::kInvalid);
  CHECK(config.LastErrorText() == std::string("Invalid Krb5 config file"));
  CHECK(config.Parse(folder.Host("missing").c_str()) != 0);
  // The same object held "A" after the first Parse; nothing of that may outlast the failures.
  CHECK(config.default_realm.empty());
}
