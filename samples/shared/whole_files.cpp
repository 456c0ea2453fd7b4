#include "whole_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <ctime>
#include <filesystem>
#include <optional>

#include "access_list.h"
#include "arriving_names.h"
#include "attributes.h"
#include "file_systems.h"
#include "save_lock.h"

namespace {

struct Name {
  int folder;
  const char* name;
};

int Rename(const Name& from, const Name& to, unsigned flags = 0) {
  static std::atomic<unsigned> lacking = 0;  // flags of a network, which takes long to say so
  const bool may_lack = flags != 0 && !IsOnOwnDisk(to.folder);
  if (may_lack && (lacking & flags) != 0) return errno = EINVAL, -1;
  const int result = renameat2(from.folder, from.name, to.folder, to.name, flags);
  if (result != 0 && errno == EINVAL && may_lack) lacking |= flags;
  return result;
}

// Some file systems can't refuse by themselves.
int RenameToFreeName(const Name& from, const Name& to) {
  if (Rename(from, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL) return errno;
  if (faccessat(to.folder, to.name, F_OK, AT_SYMLINK_NOFOLLOW) == 0) return EEXIST;
  return ErrorOf(Rename(from, to));
}

// There, too, a second name never replaces a file. Only for what is arriving: others may give any other name to a new file in between.
int MoveToFreeName(const Name& from, const Name& to) {
  if (!IsArrivingName(from.name)) return RenameToFreeName(from, to);
  if (Rename(from, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL) return errno;
  if (linkat(from.folder, from.name, to.folder, to.name, 0) != 0) return RenameToFreeName(from, to);
  unlinkat(from.folder, from.name, 0);
  return 0;
}

// git takes every file there for a branch unless it looks like a lock, and one that no branch can be called makes the repository unusable.
bool HasBranches(int folder) {
  std::error_code error;
  const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(folder), error);
  return std::ranges::count(path, "refs") > 0;
}

// Beside `name`, which it has or has lost.
int SetAside(const Name& from, const Name& name, const struct stat& status) {
  const int error = TakeNameBeside(
      name.name, "changed elsewhere " + TimeInName(status.st_mtim), [&](const std::string& beside) {
        const std::string free = beside + (HasBranches(name.folder) ? ".lock" : "");
        return RenameToFreeName(from, {name.folder, free.c_str()});
      });
  return error == ENOENT ? 0 : error;
}

bool HasChecksum(const Name& path, int64_t size, int64_t checksum) {
  if (checksum == 0 || size > kMostForChecksum) return false;
  const Descriptor file(openat(path.folder, path.name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  std::string bytes(1 << 20, '\0');
  int64_t sum = kFirstChecksum;
  ssize_t count = 0;
  while ((count = read(file.Get(), bytes.data(), bytes.size())) > 0)
    sum = AddToChecksum(sum, bytes.data(), static_cast<size_t>(count));
  return count == 0 && sum == checksum;
}

// Under a name that nobody else uses it can't be replaced. What is arriving has one.
int RemoveSeen(const Name& name, const struct stat& seen) {
  const std::string moved = RandomArrivingName();
  const Name alone{name.folder, moved.c_str()};
  const int moving = IsArrivingName(name.name) ? EEXIST : ErrorOf(Rename(name, alone));
  if (moving == ENOENT) return ENOENT;
  if (moving != 0)
    return ErrorOf(unlinkat(name.folder, name.name, 0));  // a full disk may have no room for it
  struct stat now = {};
  int error = ErrorOf(fstatat(alone.folder, alone.name, &now, AT_SYMLINK_NOFOLLOW));
  const bool is_other =
      VersionOf(now) != VersionOf(seen) || (IsOnOwnDisk(name.folder) && now.st_ino != seen.st_ino);
  if (error == 0 && is_other) error = EAGAIN;
  if (error == 0) error = ErrorOf(unlinkat(alone.folder, alone.name, 0));
  if (error != 0 && MoveToFreeName(alone, name) == EEXIST) (void)SetAside(alone, name, now);
  return error;
}

// Whoever works in the folder itself may keep a document open, or a log, and would go on writing to a file without a name.
bool HasWriter(const Name& name) {
  if (!IsOnOwnDisk(name.folder)) return false;  // SMB says so of every file
  const Descriptor file(openat(name.folder, name.name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  (void)fcntl(file.Get(), F_SETSIG, SIGURG);  // should one come just now: SIGIO would end this program
  return fcntl(file.Get(), F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
}

// Somebody may save the file after the last look at it. So the two change places where that is possible, and what comes out is looked
// at once more. EEXIST if there was none, and is one now, or if the lock's time is over.
int Replace(const Name& from, const Name& to, const struct stat& last_seen, const SaveLock* lock) {
  const bool was_free = last_seen.st_mode == 0;
  if (Rename(from, to, was_free ? RENAME_NOREPLACE : RENAME_EXCHANGE) != 0) {
    const int refused = errno;
    if (lock != nullptr && lock->IsOver()) return EEXIST;
    return was_free || refused == ENOENT ? MoveToFreeName(from, to) : ErrorOf(Rename(from, to));
  }
  if (was_free) return 0;
  struct stat now;
  if (GetStatusNow(from.folder, from.name, &now) != 0) return 0;
  const bool is_same = lock != nullptr || now.st_ino == last_seen.st_ino;  // many networks number names
  if (is_same && VersionOf(now) == VersionOf(last_seen) && !HasWriter(from)) {
    (void)RemoveSeen(from, now);
    return 0;
  }
  const int error = SetAside(from, to, now);
  if (error != 0) Rename(from, to, RENAME_EXCHANGE);
  return error;
}

// Where the two change places, the replaced one has the other's name for a moment, perhaps in a folder that everybody may read. So what
// has a name of its own comes by a second one, and loses that at the end.
int MoveOnto(const Name& from, const Name& to, const struct stat& last_seen, const SaveLock* lock) {
  constexpr int kMostTimes = 5;  // somebody may be writing to it
  const std::string free = RandomArrivingName();
  const Name second{to.folder, free.c_str()};
  struct stat moved, now;
  const bool replaces = last_seen.st_mode != 0 && !IsArrivingName(from.name) && IsOnOwnDisk(to.folder);
  const bool may_leave = replaces && faccessat(from.folder, ".", W_OK | X_OK, 0) == 0 &&
                         fstatat(from.folder, from.name, &moved, AT_SYMLINK_NOFOLLOW) == 0 &&
                         !IsOwnersAlone(from.folder, moved);
  if (!may_leave || linkat(from.folder, from.name, second.folder, second.name, 0) != 0)
    return Replace(from, to, last_seen, lock);
  const int error = Replace(second, to, last_seen, lock);
  const Name& left = error == 0 ? from : second;
  for (int i = 0; i < kMostTimes; ++i) {
    const bool is_there = fstatat(left.folder, left.name, &now, AT_SYMLINK_NOFOLLOW) == 0;
    if (!is_there || now.st_ino != moved.st_ino || RemoveSeen(left, now) != EAGAIN) break;
  }
  return error;
}

}  // namespace

bool IsOwnersAlone(int folder, const struct stat& file) {
  struct stat holder;
  const uid_t self = geteuid();
  return self != 0 && file.st_uid != self && fstat(folder, &holder) == 0 && holder.st_uid != self &&
         (holder.st_mode & S_ISVTX) != 0;
}

bool MayBeOther(int folder, const struct stat& there, int64_t changed) {
  return changed != 0 && changed != ChangeTimeOf(there) && HasChangeTimes(folder);
}

// Beside the file that it will replace.
class WholeFiles::Arriving {
 public:
  Arriving(const Beneath& folder, const std::string& path, const std::string& start)
      : target_(folder.Find(path)), name_(start) {
    if (!target_.folder.IsOpen()) {
      folder.MakeFoldersTo(path);
      target_ = folder.Find(path);
    }
    constexpr mode_t kPrivate = 0600;  // until it is complete
    file_ = Descriptor(target_.With([&](int at, const char*) {
      return openat(at, name_.Text().c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, kPrivate);
    }));
    error_ = file_.IsOpen() ? 0 : errno;
    is_beside_ = file_.IsOpen();
  }
  ~Arriving() {
    if (is_beside_) unlinkat(target_.folder.Get(), name_.Text().c_str(), 0);
  }
  Arriving(const Arriving&) = delete;
  Arriving& operator=(const Arriving&) = delete;

  int Write(int64_t position, const char* bytes, int64_t count);
  std::string Read() const;
  int Complete(const struct stat& status, KnownVersions* known, bool keeps_permissions);
  bool IsIn(const Descriptor& folder) const;
  int Replace(const KnownVersions& known, int64_t* changed);

 private:
  bool HasKnownText() const { return known_.Has(VersionOf(replaced_)); }
  bool IsOthers(const Owner& there) const;
  int GiveTo(const Owner& owner, mode_t mode, mode_t* most);
  int SetPermissions();        // but nobody else can open it yet
  int SetPermissionsAgain();   // if somebody has set the other one's while this one went to the disk
  void ShutOut(mode_t taken);  // those who have just lost these of the other one's

  Place target_;
  const ArrivingName name_;
  Descriptor file_;
  struct stat replaced_ = {}, wanted_ = {};  // the one there, if any, and what this one should have
  KnownVersions known_;                      // and whose they were
  mode_t permissions_ = 0;                   // what it gets in the end
  bool keeps_permissions_ = false;
  bool is_beside_ = false;
  int error_ = 0;
};

int WholeFiles::Arriving::Write(int64_t position, const char* bytes, int64_t count) {
  for (int64_t done = 0; error_ == 0 && done < count;) {
    const ssize_t piece =
        pwrite(file_.Get(), bytes + done, static_cast<size_t>(count - done), position + done);
    if (piece < 0) return errno;
    done += piece;
  }
  return error_;
}

std::string WholeFiles::Arriving::Read() const {
  struct stat own;
  if (fstat(file_.Get(), &own) != 0 || own.st_size > kMostForChecksum) return "";
  std::string bytes(static_cast<size_t>(own.st_size), '\0');
  const ssize_t count = pread(file_.Get(), bytes.data(), bytes.size(), 0);
  return count == own.st_size ? bytes : "";
}

constexpr mode_t kWithRights = S_ISUID | S_ISGID;  // who runs it has its owner's or its group's

// Whether somebody else's file has the name by now, or another text, whose readers and writers may be the wrong ones for this: not only the
// known one another owner. A new file often gets the number of one that was deleted.
bool WholeFiles::Arriving::IsOthers(const Owner& there) const {
  const Owner& owner = known_.owner;
  const bool is_for_all =
      (wanted_.st_mode & ~owner.kept_back & S_IROTH) != 0 && (replaced_.st_mode & kWithRights) == 0;
  if (owner.number == Owner::kNew) return !is_for_all;
  if (is_for_all && HasKnownText()) return false;
  struct statx made;
  const auto look = [&](int folder, const char* name) {
    return statx(folder, name, AT_SYMLINK_NOFOLLOW, STATX_BTIME, &made);
  };
  const bool is_known = owner.number == replaced_.st_ino && HasKnownText() && target_.With(look) == 0 &&
                        (made.stx_mask & STATX_BTIME) != 0 &&
                        Nanoseconds({made.stx_btime.tv_sec, made.stx_btime.tv_nsec}) <= known_.changed;
  return owner.IsAnother(there) && !is_known;
}

// As far as this program may. `most` is what the permissions in `mode` can be then.
int WholeFiles::Arriving::GiveTo(const Owner& owner, mode_t mode, mode_t* most) {
  struct stat own;
  if (fstat(file_.Get(), &own) != 0) return errno;
  const bool is_root = geteuid() == 0, has_group = own.st_gid == owner.group;
  const bool is_same = has_group && own.st_uid == owner.user;
  const bool is_given = is_root && (is_same || fchown(file_.Get(), owner.user, owner.group) == 0);
  const bool is_refused = errno == EPERM || errno == EACCES;  // on a network root may be an ordinary user
  if (is_root && !is_given && !is_refused) return errno;
  if (!is_given && !has_group && fchown(file_.Get(), own.st_uid, owner.group) != 0)
    *most &= ~mode_t{S_IRWXG} | (mode & S_IRWXO) << 3;  // another group has what all have
  return 0;
}

// By those of the file that it will replace, and `wanted_`.
int WholeFiles::Arriving::SetPermissions() {
  struct stat like = wanted_, own;
  mode_t most = ALLPERMS;
  const Descriptor old(openat(target_.folder.Get(), target_.name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  Owner there = OwnerOf(replaced_);
  if (known_.owner.list != 0) there.list = OwnerOf(old).list;
  const bool replaces = S_ISREG(replaced_.st_mode), is_others = replaces && IsOthers(there);
  if (replaces) {  // a link's are open to everybody
    if (keeps_permissions_) like = replaced_;
    if (!HasKnownText())  // who may read or change only one of them mayn't do so with what its owner writes next
      like.st_mode &= (wanted_.st_mode & replaced_.st_mode) | S_IRWXU;
    like.st_mode &= ForReadersOf(wanted_.st_mode);  // others may just have opened the one there to everybody
  }
  // Its owner has another group, or list, by now: whom he has shut out stays so, and whom he has let in hasn't seen this one.
  const bool is_for_others = is_others && there.user == known_.owner.user;
  const bool follows = replaces && (!is_others || is_for_others);
  const Owner owner = follows ? there : known_.owner;  // also of one that was deleted
  if (replaces || owner.number != 0)
    if (int error = GiveTo(owner, like.st_mode, &most)) return error;
  if (follows) {
    if (old.IsOpen() && TakeAttributes(file_, old) != 0)
      most &= WithinAccessList(old, ALLPERMS);
    else if (HasAccessList(file_))
      most = ALLPERMS;
    if (is_for_others) most &= ~(kWithRights | S_IRWXG) | (like.st_mode & S_IRWXO) << 3;
  } else {
    if (known_.owner.list != 0) RemoveAccessList(file_);  // its folder's is for new files
    if (is_others && known_.owner.list == 0 && !HasAccessList(file_)) most = WithinAccessList(old, most);
    if (is_others) most &= ~kWithRights;
    if (fstat(file_.Get(), &own) != 0) return errno;
    most &= ForGroupOf(own, like);
    most = WithinDefaultList(target_.folder, most) & ~mode_t{known_.owner.kept_back};
  }
  if (fstat(file_.Get(), &own) != 0) return errno;
  permissions_ = PermissionsFor(own, like) & most;
  return ErrorOf(fchmod(file_.Get(), permissions_ & S_IRWXU));
}

int WholeFiles::Arriving::Complete(const struct stat& status, KnownVersions* known, bool keeps_permissions) {
  struct stat now;
  Version there;
  const bool is_there = GetStatusNow(target_.folder.Get(), target_.name.c_str(), &now) == 0;
  if (!is_there && errno != ENOENT) return errno;  // the folder's would no longer be known
  if (is_there) there = VersionOf(now);
  replaced_ = is_there ? now : (struct stat){};
  wanted_ = status;
  keeps_permissions_ = keeps_permissions;
  known_ = *known;
  if (Owner& owner = known_.owner; owner.number == Owner::kNew && fstat(file_.Get(), &now) == 0) {
    if (owner.has_other_user != 0) owner.user = now.st_uid;
    if (owner.has_other_group != 0) owner.group = now.st_gid;
  }
  if (int error = SetPermissions()) return error;
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (futimens(file_.Get(), times) != 0 || fsync(file_.Get()) != 0 || GetStatusNow(file_.Get(), &now) != 0)
    return errno;
  if (known->Has(there)) known->there = there;
  known->sent = VersionOf(now);  // with a time that the folder can keep
  known->owner = IsOnOwnDisk(file_.Get()) ? OwnerOf(file_) : OwnerOf(now);
  known->owner.kept_back |= known_.owner.kept_back;  // also from the next one, should somebody rename this
  return 0;
}

bool WholeFiles::Arriving::IsIn(const Descriptor& folder) const {
  struct stat own, other;
  return fstat(target_.folder.Get(), &own) == 0 && fstat(folder.Get(), &other) == 0 &&
         own.st_ino == other.st_ino && own.st_dev == other.st_dev;
}

int WholeFiles::Arriving::SetPermissionsAgain() {
  struct stat there;
  const auto look = [&](int folder, const char* name) {
    return fstatat(folder, name, &there, AT_SYMLINK_NOFOLLOW);
  };
  const bool is_same = target_.With(look) != 0 || ChangeTimeOf(there) == ChangeTimeOf(replaced_);
  if (is_same || !S_ISREG(there.st_mode) || !S_ISREG(replaced_.st_mode)) return 0;
  wanted_.st_mode &= ~(replaced_.st_mode & ~there.st_mode & (S_IRWXG | S_IRWXO));
  replaced_ = there;
  return SetPermissions();
}

void WholeFiles::Arriving::ShutOut(mode_t taken) {
  struct stat own;
  if (taken != 0 && fstat(file_.Get(), &own) == 0) fchmod(file_.Get(), own.st_mode & ALLPERMS & ~taken);
}

int WholeFiles::Arriving::Replace(const KnownVersions& known, int64_t* changed) {
  const int folder = target_.folder.Get();
  const bool has_change_times = HasChangeTimes(folder);
  if (int error = SetPermissionsAgain()) return error;
  if (fchmod(file_.Get(), permissions_) != 0) return errno;
  Descriptor old;  // for who makes it private until the very last
  if (has_change_times)
    old = Descriptor(openat(folder, target_.name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!has_change_times) file_ = Descriptor();
  // What was sent still lies beside it: one of the same size and time there is somebody else's.
  KnownVersions others = known;
  others.sent = known.there;
  if (int error = RenameKnown(folder, name_.Text(), target_, others)) return error;
  is_beside_ = false;
  struct stat now;
  const auto shut_out = [&] {
    const bool is_same = fstat(old.Get(), &now) == 0 && now.st_ino == replaced_.st_ino;
    if (is_same) ShutOut(replaced_.st_mode & ~now.st_mode & (S_IRWXG | S_IRWXO));
  };
  shut_out();
  const Descriptor opened(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  const bool has_failed =
      fsync(opened.Get()) != 0 && errno == EIO;  // many systems can't do that with folders
  shut_out();                                    // his chmod() may have waited for the new name
  if (changed != nullptr)
    *changed = has_change_times && GetStatusNow(file_.Get(), &now) == 0 ? ChangeTimeOf(now) : 0;
  return has_failed ? EIO : 0;
}

std::shared_ptr<WholeFiles::Arriving> WholeFiles::Find(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto found = arriving_.find(path);
  return found == arriving_.end() ? nullptr : found->second;
}

WholeFiles::WholeFiles(const Beneath& folder, const std::string& place)
    : folder_(folder), start_(StartOfArriving(place)) {}

int WholeFiles::Send(const std::string& path, int64_t position, const char* bytes, int64_t count) {
  if (position == 0) {
    auto file = std::make_shared<Arriving>(folder_, path, start_);
    const std::lock_guard lock(mutex_);
    arriving_[path] = std::move(file);
  }
  const auto file = Find(path);
  return file == nullptr ? ESTALE : file->Write(position, bytes, count);
}

std::string WholeFiles::Sent(const std::string& path) {
  const auto file = Find(path);
  return file == nullptr ? "" : file->Read();
}

int WholeFiles::Complete(const std::string& path, const struct stat& status, KnownVersions* known,
                         bool keeps_permissions) {
  const auto file = Find(path);
  return file == nullptr ? ESTALE : file->Complete(status, known, keeps_permissions);
}

bool WholeFiles::HasMoved(const std::string& path) {
  const auto file = Find(path);
  return file != nullptr && IsOnOwnDisk(folder_.Root()) && !file->IsIn(folder_.Find(path).folder);
}

int WholeFiles::Replace(const std::string& path, const KnownVersions& known, int64_t* changed) {
  const auto file = Find(path);
  const int error = file == nullptr ? ESTALE : file->Replace(known, changed);
  GiveUp(path);
  return error;
}

void WholeFiles::GiveUp(const std::string& path) {
  const std::lock_guard lock(mutex_);
  std::erase_if(arriving_,
                [&](const auto& file) { return file.first == path || file.first.starts_with(path + "/"); });
}

// Of what others send nobody can tell whether they still do, until it rests for long.
bool WholeFiles::IsArriving(const Descriptor& folder, const std::string& name) const {
  constexpr time_t kDay = 24 * 60 * 60;
  if (!IsArrivingName(name)) return false;
  struct stat status;
  const bool is_own = name.starts_with(start_);
  const bool is_old = !is_own && fstatat(folder.Get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
                      std::max(status.st_mtim.tv_sec, status.st_ctim.tv_sec) + kDay < std::time(nullptr);
  if (is_old || (is_own && !ArrivingName::IsUsed(name))) unlinkat(folder.Get(), name.c_str(), 0);
  return true;
}

void WholeFiles::DeleteLeftovers(const std::string& folder) const {
  const Descriptor opened = folder_.Open(folder, O_RDONLY | O_DIRECTORY);
  const std::unique_ptr<DIR, int (*)(DIR*)> list(fdopendir(OpenAgain(opened, O_RDONLY).Release()), &closedir);
  while (const dirent* entry = list != nullptr ? readdir(list.get()) : nullptr)
    (void)IsArriving(opened, entry->d_name);
}

std::string NameBeside(const std::string& path, const std::string& what) {
  constexpr size_t kLongest = 255;
  const size_t start = path.rfind('/') + 1;  // also without any
  const size_t dot = path.rfind('.');
  const size_t end = dot == std::string::npos || dot <= start ? path.size() : dot;
  const std::string added = " (" + what + ")";
  std::string stem = path.substr(start, end - start), extension = path.substr(end);
  if (added.size() + extension.size() > kLongest) extension.clear();
  if (stem.size() + added.size() + extension.size() > kLongest) {
    size_t length = kLongest - added.size() - extension.size();
    while (length > 0 && (stem[length] & 0xC0) == 0x80) --length;  // not within a letter
    stem.resize(length);
  }
  return path.substr(0, start) + stem + added + extension;
}

int TakeNameBeside(const std::string& path, const std::string& what,
                   const std::function<int(const std::string& name)>& take) {
  constexpr int kMostOfOneSecond = 1000;
  int error = EEXIST;
  for (int i = 1; error == EEXIST && i <= kMostOfOneSecond; ++i)
    error = take(NameBeside(path, i == 1 ? what : what + ", " + std::to_string(i)));
  return error;
}

bool IsBeside(const std::string& path, const std::string& what) {
  return path.find(" (" + what, path.rfind('/') + 1) != std::string::npos;
}

std::string TimeInName(const timespec& time) {
  tm parts = {};
  char text[32];
  localtime_r(&time.tv_sec, &parts);
  std::strftime(text, sizeof text, "%Y-%m-%d %H-%M-%S", &parts);
  return text;
}

static Name NameOf(const Place& place) {
  return {place.folder.Get(), place.name.c_str()};
}

bool HasBytesOf(const Place& place, const KnownVersions& known) {
  struct stat now;
  const Name name = NameOf(place);
  return GetStatusNow(name.folder, name.name, &now) == 0 && known.Has(VersionOf(now)) &&
         HasChecksum(name, now.st_size, known.checksum);
}

bool HasWriter(const Place& place) {
  return HasWriter(NameOf(place));
}

static int SetAsideUnlessKnown(const Place& place, const KnownVersions& known, struct stat* seen,
                               bool by_new_name) {
  struct stat now;
  const Name name = NameOf(place);
  const auto look = [&] {
    return by_new_name ? GetStatusByNewName(name.folder, name.name, &now)
                       : GetStatusNow(name.folder, name.name, &now);
  };
  if (look() != 0) return errno == ENOENT ? 0 : errno;
  if (seen != nullptr) *seen = now;
  if (known.Has(VersionOf(now)) &&
      (!MayBeOther(name.folder, now, known.changed) || HasChecksum(name, now.st_size, known.checksum)))
    return 0;
  return SetAside(name, known.name.empty() ? name : Name{name.folder, known.name.c_str()}, now);
}

int SetAsideUnlessKnown(const Place& place, const KnownVersions& known, struct stat* seen) {
  return SetAsideUnlessKnown(place, known, seen, false);
}

int RenameToFreeName(const Place& from, const Place& to) {
  return RenameToFreeName(NameOf(from), NameOf(to));
}

int RenameKnown(int folder, const std::string& name, const Place& to, const KnownVersions& known) {
  constexpr int kMostTimes = 10;  // networks may remember that it is free
  const bool is_own_disk = IsOnOwnDisk(to.folder.Get());
  int error = EEXIST;
  const bool arrives = IsArrivingName(name);
  if (!is_own_disk && !arrives) SaveLock::NoteFreed(name);
  const bool is_new = arrives && known.there == Version() && known.sent == Version();
  if (!is_own_disk && is_new && !SaveLock::IsNeededFor(to.name))
    error = MoveToFreeName({folder, name.c_str()}, NameOf(to));
  std::optional<SaveLock> lock;
  if (error == EEXIST && !is_own_disk) lock.emplace(to.folder.Get(), to.name);
  for (int i = 0; error == EEXIST && i < kMostTimes; ++i) {
    if (lock && lock->IsOver())
      if (int refused = lock->Take()) return refused;
    struct stat seen = {};
    error = SetAsideUnlessKnown(to, known, &seen, lock.has_value());
    if (error == 0) error = MoveOnto({folder, name.c_str()}, NameOf(to), seen, lock ? &*lock : nullptr);
  }
  return error;
}

int RemoveSeen(const Place& place, const struct stat& seen) {
  if (!IsOnOwnDisk(place.folder.Get())) SaveLock::NoteFreed(place.name);
  return RemoveSeen(NameOf(place), seen);
}
