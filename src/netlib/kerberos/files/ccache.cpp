#include "netlib/kerberos/files/ccache.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/base/files/folders.h"
#include "netlib/base/files/local_file.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/kerberos/base/kerberos_log.h"
#include "netlib/kerberos/files/file_reader.h"
#include "platform/text/text.h"

namespace tarn {

namespace {

constexpr char kNothingFits[] = "No valid credential entries fount in the kerberos cache file";

int Invalid(ComponentBase& owner, const char* text) {
  return owner.SetError(KerberosError::kInvalid, text);
}

// Other realms are no names that a KDC would give out.
bool KrbRealmIsValid(std::string_view realm) {
  constexpr uint8_t kFirstBadByte = 0x8D;
  if (realm.empty() || (realm.ends_with('@') && !realm.ends_with("\\@"))) return false;
  return std::ranges::none_of(realm, [](char c) { return static_cast<uint8_t>(c) >= kFirstBadByte; });
}

// Leaves the text empty when the realm is none.
int ReadPrincipal(ComponentBase& owner, KrbFileReader* reader, std::string* text) {
  reader->Get<uint32_t>();  // the name's type
  const int count = reader->Get<int32_t>();
  if (count < 0) return Invalid(owner, "No realm or principal");
  const std::string realm = reader->CountedText<uint32_t>();
  std::string name;
  for (int i = 0; i < count && reader->IsSound(); ++i)
    name += (i > 0 ? "/" : "") + reader->CountedText<uint32_t>();
  if (!reader->IsSound()) return Error::kReadPastEnd;
  if (!KrbRealmIsValid(realm)) return 0;
  if (count == 0) return Invalid(owner, "No principal name components");
  *text = name + "@" + realm;
  return 0;
}

// Addresses and authorization data are lists of the same form, of which nothing is used.
template <typename HasLength>
bool SkipList(KrbFileReader* reader, HasLength has_length) {
  for (uint32_t left = reader->Get<uint32_t>(); left > 0 && reader->IsSound(); --left) {
    reader->Get<uint16_t>();  // the type
    const uint32_t length = reader->Get<uint32_t>();
    if (!has_length(length)) return false;
    reader->Bytes(length);
  }
  return reader->IsSound();
}

int ReadCredential(ComponentBase& owner, KrbFileReader* reader, KrbCredential* credential) {
  (void)ReadPrincipal(owner, reader, &credential->client);
  (void)ReadPrincipal(owner, reader, &credential->server);
  credential->key.enctype = reader->Get<uint16_t>();
  if (int error = credential->key.bytes.Assign(reader->Counted<uint32_t>())) return error;
  constexpr size_t kTimes = 4 * sizeof(uint32_t);
  reader->Bytes(kTimes);
  reader->Get<uint8_t>();  // whether the key is another ticket's
  if (!reader->IsSound()) return Invalid(owner, "Invalid Credentials Cache");
  reader->Get<uint32_t>();  // flags
  if (!SkipList(reader, [](uint32_t length) { return length == 4 || length == 16; }))
    return Invalid(owner, "Invalid address length");
  if (!SkipList(reader, [](uint32_t) { return true; }))
    return Invalid(owner, "Invalid authorization data length");
  if (int error = credential->ticket.Assign(reader->Counted<uint32_t>())) return error;
  reader->Counted<uint32_t>();  // the second ticket
  return reader->IsSound() ? 0 : Error::kReadPastEnd;
}

bool IsUsable(const KrbCredential& credential) {
  return !credential.client.empty() && !credential.server.empty() && credential.key.enctype != 0 &&
         !credential.key.bytes.IsEmpty() && !credential.ticket.IsEmpty();
}

std::string_view RealmOf(std::string_view principal) {
  return principal.substr(std::min(principal.find('@') + 1, principal.size()));
}

bool Fits(const KrbCredential& credential, const KrbWantedClient& wanted) {
  const std::string_view client = credential.client, realm = RealmOf(client);
  if (wanted.user.empty()) return true;
  return client.substr(0, client.find('@')) == wanted.user && (wanted.realm.empty() || realm == wanted.realm);
}

bool IsTicketGranting(const KrbCredential& credential) {
  const std::string realm(RealmOf(credential.client));
  return credential.server == "krbtgt/" + realm + "@" + realm;
}

const KrbCredential* FindCredential(const std::vector<KrbCredential>& credentials,
                                    const KrbWantedClient& wanted) {
  const KrbCredential* found = nullptr;
  for (const KrbCredential& credential : credentials) {
    if (!Fits(credential, wanted)) continue;
    if (IsTicketGranting(credential)) return &credential;
    if (found == nullptr) found = &credential;
  }
  return found;
}

int LoadFile(ComponentBase& owner, KerberosLog& log, const std::string& name, const KrbWantedClient& wanted,
             KrbCredential* credential) {
  log.LogLine(2, "load credential cache file: " + name, "Info");
  std::vector<KrbCredential> credentials;
  if (int error = ParseCcache(owner, name, &credentials)) return error;
  const KrbCredential* found = FindCredential(credentials, wanted);
  if (found == nullptr) return Invalid(owner, kNothingFits);
  *credential = *found;
  return 0;
}

// The file that the folder names as the one in use.
int LoadPrimary(ComponentBase& owner, KerberosLog& log, const std::string& folder,
                KrbCredential* credential) {
  String primary;
  if (ReadWholeFile((folder + "/primary").c_str(), primary) != 0)
    return Invalid(owner, "No primary file is founded in the specified credential cache directory");
  primary.TrimChars("\r\n");
  const std::string name(primary.View());
  log.LogLine(2, "The primary credential cache name is:: " + name, "Info");
  if (name.find_first_of("/\\") != name.npos || name == "..") return Invalid(owner, kNothingFits);
  return LoadFile(owner, log, folder + "/" + name, {}, credential);
}

}  // namespace

int ParseCcache(ComponentBase& owner, const std::string& file_name, std::vector<KrbCredential>* credentials) {
  constexpr int kVersion = 0x0504;
  credentials->clear();
  String file;
  file.MakeSecure();
  if (ReadWholeFile(file_name.c_str(), file) != 0)
    return Invalid(owner, "Invalid credentials cache file name");
  KrbFileReader reader(file);
  const int version = reader.Get<uint16_t>();
  if (version != kVersion)
    return Invalid(owner, ("Unsupported Credential Cache version: " + std::to_string(version)).c_str());
  reader.Counted<uint16_t>();  // the header says how far the KDC's clock was off
  if (!reader.IsSound()) return Invalid(owner, "Invalid Credentials Cache");
  std::string default_principal;
  if (int error = ReadPrincipal(owner, &reader, &default_principal)) return error;
  while (!reader.IsAtEnd()) {
    KrbCredential credential;
    if (int error = ReadCredential(owner, &reader, &credential)) return error;
    if (IsUsable(credential)) credentials->push_back(std::move(credential));
  }
  return 0;
}

int LoadCcache(ComponentBase& owner, KerberosLog& log, const std::string& name, const KrbWantedClient& wanted,
               KrbCredential* credential) {
  constexpr std::string_view kFolder = "DIR:", kFileInFolder = "DIR::";
  if (name.starts_with(kFileInFolder))
    return LoadFile(owner, log, name.substr(kFileInFolder.size()), wanted, credential);
  if (!name.starts_with(kFolder))
    return LoadFile(owner, log, std::string(KrbPathIn(name)), wanted, credential);
  log.LogLine(2, "load credential file from DIR cache: " + name, "Info");
  const std::string folder = name.substr(kFolder.size());
  if (wanted.user.empty()) return LoadPrimary(owner, log, folder, credential);
  PackedStringList files;
  if (ListDirectory((folder + "/").c_str(), files, platform::CodePage::kUtf8) != 0)
    return Invalid(owner, kNothingFits);
  std::vector<KrbCredential> credentials;
  for (const auto& file : files) {
    const std::string path = folder + "/" + file.Data();
    const bool is_cache =
        !EqualsIgnoreCase(file.View(), "primary") && ParseCcache(owner, path, &credentials) == 0;
    if (is_cache && FindCredential(credentials, wanted) != nullptr)
      return LoadFile(owner, log, path, wanted, credential);
  }
  return Invalid(owner, kNothingFits);
}

}  // namespace tarn
