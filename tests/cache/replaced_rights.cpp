// A file on the remote is replaced by a newer one, and stays as private as it was.
#include <doctest/doctest.h>
#include <fcntl.h>
#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/files/temp_folder.h"
#include "remote_drive/permissions_note.h"
#include "shared/access_list.h"
#include "shared/whole_files.h"

// Replaces files by way of WholeFiles and checks who may read the result: its owner, group, mode
// and access control list. The path is the same throughout: a stat gives the status and the known
// versions, Send brings the bytes, Complete gets the rights that are wanted, and Replace puts the
// new file under its name. The tests differ in what is changed between those steps, or in what the
// status and the known owner say. ListOf builds a list in the form in which Linux keeps it in an
// extended attribute, a header and then the entries, so lists can be set and compared as plain
// bytes.
static std::string ListOf(const std::vector<posix_acl_xattr_entry>& entries) {
  const posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
  std::string list(reinterpret_cast<const char*>(&header), sizeof header);
  return list.append(reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof entries[0]);
}

constexpr char kList[] = "system.posix_acl_access";
constexpr auto kNobody = static_cast<uint32_t>(ACL_UNDEFINED_ID);

TEST_CASE("what replaces a file has its access control list") {
  const tarn::platform::TempFolder folder;
  const std::string file = folder.Host("letter");
  std::ofstream(file) << "old";
  // The owner lets one colleague read it, and nobody of its group.
  const std::string list = ListOf({{ACL_USER_OBJ, ACL_READ | ACL_WRITE, kNobody},
                                   {ACL_USER, ACL_READ, 1001},
                                   {ACL_GROUP_OBJ, 0, kNobody},
                                   {ACL_MASK, ACL_READ, kNobody},
                                   {ACL_OTHER, 0, kNobody}});
  // Not every file system has such lists. Where they can't be set there is nothing to compare.
  if (setxattr(file.c_str(), kList, list.data(), list.size(), 0) != 0) {
    MESSAGE("no lists here: " << errno);
    return;
  }
  struct stat status;
  REQUIRE(stat(file.c_str(), &status) == 0);

  const Beneath files(folder.Host().c_str());
  WholeFiles whole_files(files);
  KnownVersions known{VersionOf(status), VersionOf(status)};
  REQUIRE(whole_files.Send("/letter", 0, "newer", 5) == 0);
  REQUIRE(whole_files.Complete("/letter", status, &known) == 0);
  REQUIRE(whole_files.Replace("/letter", known) == 0);
  // Has one byte to spare, so that a longer list can't pass for an equal one: getxattr would fail
  // or give another size.
  std::string now(list.size() + 1, '\0');
  REQUIRE(getxattr(file.c_str(), kList, now.data(), now.size()) == std::ssize(list));
  CHECK(now.starts_with(list));

  // The same list for all that is new in the folder, where umask has left others the right to read.
  REQUIRE(setxattr(folder.Host().c_str(), "system.posix_acl_default", list.data(), list.size(), 0) == 0);
  // The mode sent for the new file would let everybody read it, but the folder's default list
  // doesn't.
  status.st_mode = S_IFREG | 0644;
  known = {};  // nobody had one before
  REQUIRE(whole_files.Send("/new", 0, "new", 3) == 0);
  REQUIRE(whole_files.Complete("/new", status, &known) == 0);
  REQUIRE(whole_files.Replace("/new", known) == 0);
  REQUIRE(stat(folder.Host("new").c_str(), &status) == 0);
  // With a list, the group's bits in the mode show the mask, here reading, although the group's
  // own entry allows nothing. The 6 is the owner's entry and the 0 that of all others.
  CHECK((status.st_mode & ALLPERMS) == 0640);
}

TEST_CASE(
    "what is written into a private file stays private when a colleague has just made that one public") {
  struct {
    // Here is the mode that this side has, there the one on the remote, and then the one that must
    // result. A file that is private here stays at 0600 though the remote has 0644, while 0644
    // here doesn't narrow the 0775 there.
    mode_t here, there, then;
  } constexpr kCases[] = {{0600, 0644, 0600}, {0644, 0775, 0775}};
  for (const auto& [here, there, then] : kCases) {
    const tarn::platform::TempFolder folder;
    const std::string file = folder.Host("letter");
    std::ofstream(file) << "hers";
    REQUIRE(chmod(file.c_str(), there) == 0);
    struct stat status;
    REQUIRE(stat(file.c_str(), &status) == 0);
    KnownVersions known{VersionOf(status), VersionOf(status)};
    // Only the mode is changed. The known versions were taken before, and still describe the file
    // on the remote.
    status.st_mode = S_IFREG | here;
    const Beneath files(folder.Host().c_str());
    WholeFiles whole_files(files);
    REQUIRE(whole_files.Send("/letter", 0, "secret", 6) == 0);
    REQUIRE(whole_files.Complete("/letter", status, &known, true) == 0);
    REQUIRE(whole_files.Replace("/letter", known) == 0);
    REQUIRE(stat(file.c_str(), &status) == 0);
    CHECK(status.st_size == 6);
    CHECK((status.st_mode & ALLPERMS) == then);
  }
}

TEST_CASE("who makes a file private while a newer one is on its way keeps that to himself, too") {
  const tarn::platform::TempFolder folder;
  const std::string file = folder.Host("letter");
  const Beneath files(folder.Host().c_str());
  WholeFiles whole_files(files);
  struct stat status;
  std::ofstream(file) << "old";
  // The owner's chmod falls at another moment of Replace in each round, so many rounds are needed
  // to meet the narrow ones.
  for (int i = 0; i < 200; ++i) {
    REQUIRE(chmod(file.c_str(), 0644) == 0);
    REQUIRE(stat(file.c_str(), &status) == 0);
    KnownVersions known{VersionOf(status), VersionOf(status)};
    REQUIRE(whole_files.Send("/letter", 0, "newer", 5) == 0);
    REQUIRE(whole_files.Complete("/letter", status, &known) == 0);
    // Between Complete and Replace, the new file lies in the same folder under another name. It
    // may have no rights for group or others yet, as a later chmod doesn't close what somebody has
    // already opened.
    for (const auto& entry :
         std::filesystem::directory_iterator(folder.Host()))  // who opens it now, reads on
      if (entry.path() != file)
        CHECK((entry.status().permissions() & std::filesystem::perms(0077)) == std::filesystem::perms::none);
    // Works by name, so it can reach the old file or the new one. In both cases the file must end
    // up private.
    std::jthread owner([&] { chmod(file.c_str(), 0600); });
    REQUIRE(whole_files.Replace("/letter", known) == 0);
    // Without this the mode might be looked at before the owner has set it.
    owner.join();
    REQUIRE(stat(file.c_str(), &status) == 0);
    REQUIRE((status.st_mode & ALLPERMS) == 0600);
  }
}

TEST_CASE("who sets the permissions that a colleague has just changed gives back none of them") {
  constexpr mode_t kForAll = 0644, kPrivate = 0600;
  // Begins with 0644 as the shared mode and goes on with 0600 on one side and 0644 on the other.
  // Neither this note nor the one after another comparison, with 0600 on both sides, may say that
  // setting 0644 gives anybody something.
  const PermissionsNote note = PermissionsNote{.shared = kForAll}.Next(kPrivate, kForAll);
  for (const PermissionsNote& seen : {note, note.Next(kPrivate, kPrivate)})  // compared once more
    CHECK(seen.AsSeen().GivenBy(kForAll) == 0);
}

TEST_CASE("a document that has got another owner, and then another name, is its group's when it comes back") {
  // Only root may give a file to a group that it isn't in.
  if (geteuid() != 0) return;
  constexpr gid_t kTeam = 2000;
  const tarn::platform::TempFolder folder;
  const Beneath files(folder.Host().c_str());
  WholeFiles whole_files(files);
  struct stat status = {}, now;
  status.st_mode = S_IFREG | 0660;
  Owner owner = {.number = Owner::kNew, .user = 1001, .group = kTeam, .has_other_user = 1};
  // The second round keeps the group's rights back. The third adds nothing to that and still
  // expects 0600, because the owner's record is carried from round to round.
  for (const auto& [kept_back, mode] : {std::pair<uint8_t, mode_t>{0, 0660}, {S_IRWXG, 0600}, {0, 0600}}) {
    KnownVersions known;
    known.owner = owner;
    known.owner.kept_back |= kept_back;  // by its access control list: also from the version after that
    REQUIRE(whole_files.Send("/plan", 0, "secret", 6) == 0);
    REQUIRE(whole_files.Complete("/plan", status, &known) == 0);
    REQUIRE(whole_files.Replace("/plan", known) == 0);
    REQUIRE(stat(folder.Host("plan").c_str(), &now) == 0);
    // The new file belongs to who writes it, here root, and not to user 1001 from the record. Only
    // the group is taken from there.
    CHECK(now.st_uid == 0);
    CHECK(now.st_gid == kTeam);
    CHECK((now.st_mode & ALLPERMS) == mode);
    // Each round has to create the file anew and not replace the last one.
    REQUIRE(unlink(folder.Host("plan").c_str()) == 0);
    // Takes over what the calls have left in the record, for the next round.
    owner = known.owner;
  }
}

TEST_CASE("a colleague's file stays the team's when another one replaces it") {
  if (geteuid() != 0) return;  // who can be several people
  constexpr uid_t kAlice = 1001, kBob = 1000;
  constexpr gid_t kTeam = 2000;
  const tarn::platform::TempFolder folder;
  const std::string file = folder.Host("plan");
  std::ofstream(file) << "hers";
  // Bob needs the folder to be his, since he creates the new file in it and renames it over hers.
  REQUIRE(chown(folder.Host().c_str(), kBob, kBob) == 0);
  REQUIRE(chown(file.c_str(), kAlice, kTeam) == 0);
  REQUIRE(chmod(file.c_str(), 0660) == 0);
  const std::string hers = ListOf({{ACL_USER_OBJ, ACL_READ | ACL_WRITE, kNobody},
                                   {ACL_USER, ACL_READ | ACL_WRITE, kBob},
                                   {ACL_GROUP_OBJ, 0, kNobody},
                                   {ACL_MASK, ACL_READ | ACL_WRITE, kNobody},
                                   {ACL_OTHER, 0, kNobody}});
  // Without support for lists, the test still checks group and mode.
  const bool has_list = setxattr(file.c_str(), kList, hers.data(), hers.size(), 0) == 0;
  const Beneath files(folder.Host().c_str());
  // Becoming another user can't be undone, so a child does it, and the parent stays root to look
  // at the result.
  const pid_t bob = fork();
  if (bob == 0) {
    // The order matters: after setuid the process may no longer change its groups. The exit codes
    // tell the steps apart: 2 for this one, 3 for the status, 1 for the replacement.
    if (setgroups(1, &kTeam) != 0 || setgid(kBob) != 0 || setuid(kBob) != 0) _exit(2);
    struct stat status;
    if (files.GetStatus("/plan", &status) != 0) _exit(3);
    WholeFiles whole_files(files);
    KnownVersions known{VersionOf(status), VersionOf(status)};
    // Leaves by _exit, so that no destructor runs in the child. That of the folder would otherwise
    // run in both processes.
    _exit(whole_files.Send("/plan", 0, "newer", 5) != 0 ||
          whole_files.Complete("/plan", status, &known) != 0 || whole_files.Replace("/plan", known) != 0);
  }
  int result = -1;
  REQUIRE(waitpid(bob, &result, 0) == bob);
  REQUIRE(result == 0);
  struct stat now;
  REQUIRE(stat(file.c_str(), &now) == 0);
  // Bob isn't root, but he may give his own file to a group that he is in.
  CHECK(now.st_gid == kTeam);
  CHECK((now.st_mode & ALLPERMS) == 0660);
  // Hers let him in by its list: the new one, which is his, lets her in.
  std::string list(1000, '\0');
  // Is -1 when there is no list. It counts as 0 below, and then the entry isn't found.
  const ssize_t size = getxattr(file.c_str(), kList, list.data(), list.size());
  // Searched for as raw bytes, in the form in which ListOf writes an entry.
  const posix_acl_xattr_entry alice = {ACL_USER, ACL_READ | ACL_WRITE, kAlice};
  if (has_list)
    CHECK(list.substr(0, static_cast<size_t>(std::max<ssize_t>(size, 0)))
              .find(std::string(reinterpret_cast<const char*>(&alice), sizeof alice)) != std::string::npos);
}

TEST_CASE(
    "a new version isn't given to who has put a file of his own in the last one's place, unless it is for "
    "all") {
  if (geteuid() != 0) return;
  constexpr uid_t kAlice = 1001, kBob = 1000;
  // A private file becomes Bob's again, as the last one was. With 0640 and two different groups,
  // the group loses its right to read. The set-user-ID bit of 04755 isn't taken over. With 0644
  // everybody may read the file anyway, so it stays with Alice.
  struct {
    uid_t user;  // of what is there now; the last one was Bob's
    gid_t group;
    mode_t there, sent;
    uid_t then_user;
    gid_t then_group;
    mode_t then;
  } constexpr kCases[] = {{kAlice, kAlice, 0600, 0600, kBob, kBob, 0600},
                          {kBob, kAlice, 0640, 0640, kBob, kAlice, 0600},  // neither group may read both
                          {kAlice, kAlice, 04755, 0755, kBob, kBob, 0755},
                          {kAlice, kAlice, 0644, 0644, kAlice, kAlice, 0644}};
  for (const auto& [user, group, there, sent, then_user, then_group, then] : kCases) {
    const tarn::platform::TempFolder folder;
    const std::string file = folder.Host("letter");
    std::ofstream(file) << "theirs";
    REQUIRE(chown(file.c_str(), user, group) == 0);
    // Must follow chown, which can clear the set-user-ID bit that the third case needs.
    REQUIRE(chmod(file.c_str(), there) == 0);
    struct stat status;
    REQUIRE(stat(file.c_str(), &status) == 0);
    KnownVersions known{VersionOf(status), VersionOf(status)};
    // A number other than that of the file which is there now says that the last version was
    // another file, and it was Bob's.
    known.owner = {.number = status.st_ino + 1, .user = kBob, .group = kBob};
    status.st_mode = S_IFREG | sent;
    const Beneath files(folder.Host().c_str());
    WholeFiles whole_files(files);
    REQUIRE(whole_files.Send("/letter", 0, "his", 3) == 0);
    REQUIRE(whole_files.Complete("/letter", status, &known) == 0);
    REQUIRE(whole_files.Replace("/letter", known) == 0);
    REQUIRE(stat(file.c_str(), &status) == 0);
    CHECK(status.st_uid == then_user);
    CHECK(status.st_gid == then_group);
    CHECK((status.st_mode & ALLPERMS) == then);
  }
}

TEST_CASE(
    "what others have deleted, and is saved here again, isn't for whom its folder lets read new files") {
  const tarn::platform::TempFolder folder;
  const std::string file = folder.Host("letter");
  const std::string list = ListOf({{ACL_USER_OBJ, ACL_READ | ACL_WRITE, kNobody},
                                   {ACL_USER, ACL_READ, 1001},
                                   {ACL_GROUP_OBJ, ACL_READ, kNobody},
                                   {ACL_MASK, ACL_READ, kNobody},
                                   {ACL_OTHER, 0, kNobody}});
  std::ofstream(file) << "old";
  REQUIRE(chmod(file.c_str(), 0640) == 0);
  // Set after the letter was made, so that the letter itself has no list, but whatever is created
  // in the folder from now on gets one.
  if (setxattr(folder.Host().c_str(), "system.posix_acl_default", list.data(), list.size(), 0) != 0) return;
  const Beneath files(folder.Host().c_str());
  struct stat status;
  REQUIRE(files.GetStatus("/letter", &status) == 0);
  KnownVersions known{VersionOf(status), VersionOf(status)};
  // Has to be read before the file is deleted, as nothing else tells afterwards whose it was.
  known.owner = OwnerOf(files.Open("/letter", O_PATH));
  REQUIRE(unlink(file.c_str()) == 0);
  WholeFiles whole_files(files);
  REQUIRE(whole_files.Send("/letter", 0, "newer", 5) == 0);
  REQUIRE(whole_files.Complete("/letter", status, &known) == 0);
  REQUIRE(whole_files.Replace("/letter", known) == 0);
  // Asked for without a buffer, getxattr gives only the size, and less than 0 where there is no
  // list. The one inherited from the folder, which lets user 1001 read, must be gone.
  CHECK(getxattr(file.c_str(), kList, nullptr, 0) < 0);
  CHECK((std::filesystem::status(file).permissions()) == std::filesystem::perms(0640));
}
