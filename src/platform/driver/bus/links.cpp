/*
 * Keeps the names under which storages can be reached, in one list guarded by one mutex, and
 * converts them from and to the driver's records. A name is a drive, a drive followed by a network
 * target, or something else such as a folder, compared in full. Links belong to a silo and, if
 * flagged, to one session, and the same name may exist once in each such scope. AddLink keeps that
 * rule, and RemoveLink counts on it when it stops at the first match.
 */
#include "platform/driver/bus/links.h"

#include <mutex>

#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/text/ascii.h"

namespace tarn::platform::driver {

namespace {

struct Entry {
  uint32_t storage;
  Link link;
};

std::mutex mutex;  // guards entries
std::vector<Entry>& Entries() {
  static auto& entries = *new std::vector<Entry>;
  return entries;
}

// Byte offsets; the name starts at 40. What lies at kCaller is not read, and is answered as zeros.
struct LinkRecord {
  enum : uint32_t { kFlags = 0, kNameBytes = 4, kSilo = 8, kCaller = 24, kSession = 32, kName = 40 };
};

// True for longer names that begin with a drive too, such as "C:\mnt"; DriveOfLink tells the two
// apart.
bool IsDriveName(std::u16string_view name) {
  char16_t letter = name.empty() ? u'\0' : ToLowerAscii(name[0]);
  return name.size() >= 2 && name[1] == u':' && letter >= u'a' && letter <= u'z';
}

// The case of a drive's letter doesn't matter.
bool SameName(std::u16string_view a, std::u16string_view b) {
  if (!IsDriveName(a) || !IsDriveName(b)) return a == b;
  return ToLowerAscii(a[0]) == ToLowerAscii(b[0]) && a.substr(1) == b.substr(1);
}

// Two names with the same drive can't both lead somewhere.
bool SameDrive(std::u16string_view a, std::u16string_view b) {
  // Without the check for empty, two folder links would count as the same drive, since both have
  // none.
  return !DriveOfLink(a).empty() && SameName(DriveOfLink(a), DriveOfLink(b));
}

bool SameScope(const Link& a, const Link& b) {
  // Set when just one of the two is bound to a session. Such links differ in scope, so "X:" can
  // exist for everyone and for one session as well.
  uint32_t session_bit = (a.flags ^ b.flags) & LinkFlag::kSession;
  return a.silo == b.silo && session_bit == 0 && (!(a.flags & LinkFlag::kSession) || a.session == b.session);
}

// Call with the mutex held. A drive that the machine itself has is taken in every scope.
bool IsTaken(const Link& link) {
  for (const Entry& entry : Entries())
    if (SameScope(entry.link, link) &&
        (SameName(entry.link.name, link.name) || SameDrive(entry.link.name, link.name)))
      return true;
  return !DriveOfLink(link.name).empty() &&
         !Machine::Current().DriveFolder(static_cast<char>(link.name[0])).empty();
}

}  // namespace

// "X:" and "X:;srv;docs" both give "X:", while "X:\folder" gives nothing. The result points into
// the name that was passed in.
std::u16string_view DriveOfLink(std::u16string_view name) {
  bool is_drive = IsDriveName(name) && (name.size() == 2 || name[2] == u';');
  return is_drive ? name.substr(0, 2) : std::u16string_view{};
}

int ReadLink(const ControlCall& call, Link* link) {
  if (call.input.size() < LinkRecord::kName) return SystemError::kInvalidParameter;
  auto name_bytes = call.Input<uint32_t>(LinkRecord::kNameBytes);
  // The size was checked against the header first, so the subtraction can't wrap. The link is only
  // written to once the input has passed these checks.
  if (name_bytes == 0 || name_bytes % 2 != 0 || name_bytes > call.input.size() - LinkRecord::kName)
    return SystemError::kInvalidParameter;
  link->flags = call.Input<uint32_t>(LinkRecord::kFlags);
  link->silo = call.Input<Guid>(LinkRecord::kSilo);
  link->session = call.Input<uint64_t>(LinkRecord::kSession);
  link->name.resize(name_bytes / 2);
  std::memcpy(link->name.data(), call.input.data() + LinkRecord::kName, name_bytes);
  return 0;
}

int AnswerLink(ControlCall& call, const Link& link) {
  uint8_t header[LinkRecord::kName] = {};
  auto name_bytes = static_cast<uint32_t>(link.name.size() * 2);
  std::memcpy(header + LinkRecord::kFlags, &link.flags, sizeof link.flags);
  std::memcpy(header + LinkRecord::kNameBytes, &name_bytes, sizeof name_bytes);
  std::memcpy(header + LinkRecord::kSilo, link.silo.data(), link.silo.size());
  std::memcpy(header + LinkRecord::kSession, &link.session, sizeof link.session);
  // The header goes out even if the name doesn't fit, so that the caller learns the name's length
  // along with kMoreData. "X:" needs 40 + 4 bytes, and gets its terminator from 46 on.
  if (int error = call.Answer(header, sizeof header)) return error;
  if (call.output.size() - call.returned < name_bytes) return SystemError::kMoreData;
  call.Answer(link.name.data(), name_bytes);
  constexpr char16_t kEnd = 0;  // callers offer no room for it
  if (call.output.size() - call.returned >= sizeof kEnd) call.Answer(kEnd);
  return 0;
}

int AddLink(uint32_t storage, const Link& link) {
  std::lock_guard lock(mutex);
  // Checked and added under one lock, so two callers can't both get the same name.
  if (IsTaken(link)) return SystemError::kAlreadyExists;
  Entries().push_back({storage, link});
  return 0;
}

// Compares the full name, not just the drive. The flags handed back are those stored with the
// link, which may differ from the caller's in other bits than the session's.
int RemoveLink(uint32_t storage, const Link& link, uint32_t* flags) {
  std::lock_guard lock(mutex);
  for (Entry& entry : Entries()) {
    if (entry.storage != storage || !SameScope(entry.link, link) || !SameName(entry.link.name, link.name))
      continue;
    *flags = entry.link.flags;
    // Erasing invalidates the reference and the loop, so the function must return right after it.
    Entries().erase(Entries().begin() + (&entry - Entries().data()));
    return 0;
  }
  return SystemError::kFileNotFound;
}

void RemoveLinksOf(uint32_t storage) {
  std::lock_guard lock(mutex);
  std::erase_if(Entries(), [storage](const Entry& entry) { return entry.storage == storage; });
}

std::vector<Link> LinksOf(uint32_t storage) {
  std::lock_guard lock(mutex);
  std::vector<Link> links;
  for (const Entry& entry : Entries())
    if (entry.storage == storage) links.push_back(entry.link);
  return links;
}

std::vector<Link> VisibleLinksOf(uint32_t storage, uint64_t session, const Guid& silo) {
  std::vector<Link> links = LinksOf(storage);
  std::erase_if(links, [&](const Link& link) {
    // Links that aren't bound to a session stay visible in each session of their silo.
    return link.silo != silo || ((link.flags & LinkFlag::kSession) && link.session != session);
  });
  return links;
}

// The longest name wins: with links "C:\mnt" and "C:\mnt\in", the path "C:\mnt\in\f" leads to the
// second and leaves "\f". Among equally long names the one added first stays. The rest points into
// the path, not into the list, so it outlasts the lock; without a match neither output is written.
bool FindLink(std::u16string_view path, uint32_t* storage, std::u16string_view* rest) {
  std::lock_guard lock(mutex);
  size_t longest = 0;  // a folder may lie in another one's volume
  for (const Entry& entry : Entries()) {
    std::u16string_view drive = DriveOfLink(entry.link.name);
    std::u16string_view name = drive.empty() ? entry.link.name : drive;
    if (name.size() <= longest || path.size() < name.size()) continue;
    if (!SameName(path.substr(0, name.size()), name)) continue;
    // Keeps "C:\mnt" from matching "C:\mntx".
    const bool ends_here =
        path.size() == name.size() || path[name.size()] == u'\\' || path[name.size()] == u'/';
    if (!ends_here) continue;
    *storage = entry.storage;
    longest = name.size();
  }
  if (longest > 0) *rest = path.substr(longest);
  return longest > 0;
}

bool HasNetworkLink(std::u16string_view server, std::u16string_view share) {
  // The separator in front of the server keeps "srv" from matching a server whose name merely ends
  // that way: "X:;srv;docs" fits, "X:;mysrv;docs" doesn't. Case matters here.
  std::u16string end = u";" + std::u16string(server) + u";" + std::u16string(share);
  std::lock_guard lock(mutex);
  for (const Entry& entry : Entries())
    if ((entry.link.flags & LinkFlag::kNetwork) && entry.link.name.ends_with(end)) return true;
  return false;
}

}  // namespace tarn::platform::driver
