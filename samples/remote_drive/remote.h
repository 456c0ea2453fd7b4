// The remote: here a folder that answers slowly, and that is out of reach while a file named ".offline" lies in it. Put your
// own protocol in its place. Paths are those of the drive. Results are 0 or an errno. Any thread may call.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "../shared/access_list.h"
#include "../shared/beneath.h"
#include "../shared/file_systems.h"
#include "../shared/whole_files.h"
#include "known_folder.h"

struct FolderEntry {
  std::string name;
  struct stat status;  // of a file or a folder; all 0 when nobody can tell
};
int ListFolder(const Beneath& files, const std::string& folder, std::vector<FolderEntry>* entries);

class Remote {
 public:
  // The round trip takes so many milliseconds.
  Remote(const char* folder, const std::string& place, bool accepts_any, int round_trip)
      : folder_(folder, place, accepts_any),
        names_((place + "/names").c_str()),
        round_trip_(round_trip),
        whole_files_(files_, place) {}
  bool IsThere() const;
  // The same for who can do without it, and mustn't wait: a dead network may answer in a quarter of an hour.
  bool Answers() const;
  bool IsQuick() const { return Answers() && IsOnOwnDisk(files_.Root()); }  // a look takes no time
  void Find();  // for one thread, at first and then now and then
  // What a folder's access control list kept back, for when that is made anew: then it has none.
  void SetKeptBack(std::function<mode_t(const std::string& folder)> kept_back) {
    kept_back_ = std::move(kept_back);
  }

  int64_t TimeStep() const { return folder_.TimeStep(); }  // as in known_folder.h

  int List(const std::string& folder, std::vector<FolderEntry>* entries) const;
  // Of a folder itself, for who could just list it.
  int GetStatusOfListed(const std::string& folder, struct stat* status) const {
    return files_.GetStatus(folder, status) == 0 ? 0 : errno;
  }
  // Whether nothing in the folder can be replaced from here, for who could just list it, or was refused. One's own can be made
  // writable.
  bool IsReadOnly(const std::string& folder) const;
  bool IsProtected(const std::string& folder) const;  // one's own, that isn't
  bool IsClosed(const std::string& folder) const;     // to the drive's user; for who could just list it
  int GetStatus(const std::string& path, struct stat* status) const;
  // Whether a program there is changing an SQLite database by this journal, or log, unless it takes long to ask. Until it is done nobody
  // sees that: others would put back here what it says, and then there.
  bool IsJournalInUse(const std::string& path) const;
  // Whether the database there would be half a transaction without this journal, or lack what was committed.
  bool NeedsJournal(const std::string& path) const;
  // Whether one has an SQLite database open, and may change it: until it is closed it can't be replaced.
  bool IsDatabaseInUse(const std::string& path) const;
  // The same owner with what the access control list says, if the file or folder there is still his. Not on a network, where each look
  // takes long. `version` is what a file had after that look.
  Owner WithList(const std::string& path, const Owner& owner, Version* version = nullptr) const;
  bool IsKept(const std::string& path) const;    // only somebody else may replace the file that is there
  bool IsOthers(const std::string& path) const;  // or set its permissions
  // As in whole_files.h. What follows and takes a `changed` sets it to the new time, which is by our own doing. But that of a file
  // that was perhaps another one before stays as it is, so that it still shows.
  bool MayBeOther(const struct stat& there, int64_t changed) const {
    return ::MayBeOther(files_.Root(), there, changed);
  }
  bool IsKnown(const struct stat& there, const KnownVersions& known) const {
    return known.Has(VersionOf(there)) && !MayBeOther(there, known.changed);
  }
  // Whether a program there may go on with this version: what it writes through a mapping changes no time for half a minute.
  bool MayGoOn(const std::string& path, const Version& version) const;
  bool HasKnownBytes(const std::string& path, const KnownVersions& known) const {
    return HasBytesOf(files_.Find(path), known);
  }
  // All bytes are of that version. `may_go_on` is as above, then.
  int Read(const std::string& path, int64_t position, char* buffer, int64_t count, int64_t* read,
           Version* version, bool* may_go_on = nullptr) const;

  // A file is sent from its start to its end, and then replaces the one that is there: nobody sees half of it. The folders that
  // lead to it are made.
  int Send(const std::string& path, int64_t position, const char* bytes, int64_t count);
  // With the last piece.
  int Complete(const std::string& path, const struct stat& status, KnownVersions* known,
               bool keeps_permissions);
  // For a database whose last transaction a killed program has left to be put back: whether that is all that has changed, and others have
  // saved it since.
  bool IsOutdone(const std::string& path, const KnownVersions& last);
  // One that isn't known stays beside it (whole_files.h).
  // `is_outdated` says of a database's journal there whether a newer one is about to come.
  using IsOutdated = std::function<bool(const std::string& journal, const Version& there)>;
  int Replace(const std::string& path, const KnownVersions& known, int64_t* changed,
              const IsOutdated& is_outdated);
  // What has arrived so far takes room there.
  void GiveUp(const std::string& path) { whole_files_.GiveUp(path); }

  // Permissions and times, or the latter alone.
  int SetAttributes(const std::string& path, const struct stat& status, bool keeps_permissions,
                    int64_t* changed = nullptr) const;
  // With those that lead to it. `owner` stays as it is for one that somebody has made before.
  int MakeFolder(const std::string& path, Owner* owner = nullptr) const;
  // As in beneath.h, for a file that is on its way there; 0 when nobody can tell. `look` hears of each of the folders.
  mode_t WayTo(const std::string& path,
               const std::function<void(const std::string& folder, const Owner& there)>& look);
  // What a new one may have of these permissions, by the list of the folder that it lies in.
  mode_t WithinDefaultList(const std::string& path, mode_t mode) const {
    return ::WithinDefaultList(files_.Find(path).folder, mode);
  }
  // A file that isn't known stays, by a name beside `known.name`: without one this is EBUSY. What isn't there is no failure.
  int Remove(const std::string& path, const KnownVersions& known);
  // With the folders that lead to the new name, and keeps a file there that isn't known. ENOENT for one that isn't there. `may_go` hears
  // before of what is to be renamed, and answers 0, or an errno: then it stays where it is. So does a folder that has something in
  // it and would get a hidden name: ENOTEMPTY.
  int Rename(const std::string& from, const std::string& to, const KnownVersions& replaced,
             const std::function<int(const struct stat& there)>& may_go = nullptr,
             int64_t* changed = nullptr);
  // A kill in the middle of that can leave the file by both names. It loses the old one.
  void EndRename(const std::string& from, const std::string& to) const;
  int Link(const std::string& path, const std::string& other) const;  // one more name, which must be free
  // The same beside `other`, as for what others have changed. EBUSY for a file that isn't known. Where it can't have two names, as on FAT
  // or when it is somebody else's, it only has the new one: ENOENT. Else both are the same file until MakeOwn has the one in `shared`.
  int KeepBeside(const std::string& path, const KnownVersions& known, const std::string& other,
                 std::string* shared) const;
  int MakeOwn(const std::string& path);

 private:
  int SetJournalsAside(const std::string& path,
                       const IsOutdated& is_outdated);  // before the database is replaced
  bool IsOffline() const;
  int Ask() const;  // one round trip
  // EAGAIN if it changes meanwhile.
  int LookAndRemove(const std::string& path, const KnownVersions& known);
  int GetShown(const std::string& path, struct stat* status) const;
  // What its user may not write to, since it is somebody else's, nobody may write to here: it would never arrive.
  static void LeaveAllowed(int folder, const char* name, struct stat* status);
  int MakeFoldersTo(const std::string& path) const;
  bool HasAny(const std::string& folder) const;  // also what isn't shown
  int ListShown(const std::string& folder, std::vector<FolderEntry>* entries) const;

  KnownFolder folder_;
  const Beneath& files_ = folder_.files();
  const Beneath names_;  // as local_files.h has them: new folders get their permissions
  std::function<mode_t(const std::string& folder)> kept_back_;
  const int round_trip_;
  WholeFiles whole_files_;
  std::atomic<uint64_t> sending_ = 0, sent_ = 0;  // pieces, since the start

  mutable std::atomic<std::chrono::nanoseconds> answered_{};  // when it was there last, or 0 if it wasn't since
  std::jthread asking_;
};
