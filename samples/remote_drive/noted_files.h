// The drive's files in a folder of this machine: their names and attributes, and with each what its drive has to know of it after a kill,
// too. Such notes are attributes of the files ("user.…") and go with them when those are renamed. Paths are those of the drive.
// Any thread may call.
//
//   if (files.IsInDoubt("/letter")) …
//   files.NoteTakenAlong("/letter.bak", "letter");
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <atomic>
#include <bit>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "../shared/beneath.h"
#include "../shared/owner.h"
#include "permissions_note.h"
#include "shown_times.h"

class NotedFiles {
 public:
  const Beneath& names() const { return names_; }
  ShownTimes& times() { return times_; }
  int Look(const std::string& path, struct stat* status) const;  // 0 or an errno
  bool Lacks(const std::string& path) const;                     // surely: not for want of rights or memory

  // ChangeTimeOf the remote's file, from before its bytes were read; 0 for unknown, as while it is changed from here: after a kill it
  // could pass for somebody else's. It stays with the name.
  int64_t ChangeTime(const std::string& path) const { return ReadNote(path, kChangeTime); }
  void NoteChangeTime(const std::string& path, int64_t changed);
  // False for what the remote may never have heard of, also before a kill.
  bool HasBeenThere(const std::string& path) const;
  // Somebody may have changed the remote's file and kept its size and time, but mostly has only given it other permissions or one more
  // name: what is here serves until it can be read anew. Who changes or replaces that first makes the remote's somebody else's.
  bool IsInDoubt(const std::string& path) const { return ReadNote(path, kDoubt) != 0; }
  void NoteDoubt(const std::string& path);
  void BelieveDoubt(const std::string& path);
  void SetChecksum(const std::string& path, int64_t sum) { WriteNote(path, kChecksum, sum); }
  // Whether a program had the remote's file open to write when it was read: what is here may lack the rest.
  void NoteUnfinished(const std::string& path, bool is_unfinished) {
    if (IsUnfinished(path) != is_unfinished) WriteNote(path, kUnfinished, is_unfinished);
  }
  bool IsUnfinished(const std::string& path) const { return ReadNote(path, kUnfinished) != 0; }

  // Whether the permissions of a file or folder were changed here since both sides had the same, or nobody knows. Else what is told
  // there must not bring back these: somebody may have made it private.
  bool HasOwnPermissions(const std::string& path, const struct stat& here) const {
    const PermissionsNote note = Permissions(path);
    return note.is_set != 0 || note.shared != here.st_mode;
  }
  void NoteSamePermissions(const std::string& path, const struct stat& here) {
    NotePermissions(path, Permissions(path).Next(here.st_mode, here.st_mode));
  }
  // Before they are set here.
  void NoteOwnPermissions(const std::string& path) {
    PermissionsNote note = Permissions(path).AsSeen();
    note.is_set = 1;
    NotePermissions(path, note);
  }
  // Whether they never had the same, as far as is known.
  bool HasNewPermissions(const std::string& path) const {
    const PermissionsNote note = Permissions(path);
    return note.shared == 0 && note.is_set == 0;
  }
  PermissionsNote Permissions(const std::string& path) const {
    return std::bit_cast<PermissionsNote>(ReadNote(path, kPermissions));
  }
  void NotePermissions(const std::string& path, const PermissionsNote& note) {
    WriteNote(path, kPermissions, std::bit_cast<int64_t>(note));
  }
  // Of the remote's file or folder.
  Owner OwnerThere(const std::string& path) const;
  void NoteOwner(const std::string& path, Owner owner);
  void ForgetOwner(const std::string& path) { WriteNote(path, kOwner, std::string_view()); }

  // The program that has made a file here: what that gives a document's name is the next version of it.
  void NoteMaker(const std::string& path, pid_t program) {
    if (ReadNote(path, kMaker) != program) WriteNote(path, kMaker, program);
  }
  bool IsMadeBy(const std::string& path, pid_t program) const {
    return program != 0 && ReadNote(path, kMaker) == program;
  }

  // Of a database's journal, or log: whether who has written it had the database open, too. Else it is a copy.
  void NoteDatabaseOpen(const std::string& journal, bool is_open) {
    if (HadDatabaseOpen(journal) != is_open) WriteNote(journal, kDatabaseOpen, is_open);
  }
  bool HadDatabaseOpen(const std::string& journal) const { return ReadNote(journal, kDatabaseOpen) != 0; }

  // What others had saved just before the file was renamed here went along with it, and nobody here has read that. Who deletes or
  // replaces the file mustn't lose it: there it stays by a name beside this one, which the file had, or "" for none.
  std::string TakenAlong(const std::string& path) const;
  void NoteTakenAlong(const std::string& path, const std::string& name);

  // Whether the remote has yet to hear of a folder's permissions and times: nothing else tells after a kill.
  void NoteUntold(const std::string& folder, bool is_untold) {
    if (!is_untold || !IsOnlyHere(folder)) WriteNote(folder, kUntold, is_untold);
  }
  bool IsUntold(const std::string& folder) const { return ReadNote(folder, kUntold) != 0; }
  // A new one, which nobody has made there from here yet: what has its name there is somebody else's.
  void NoteOnlyHere(const std::string& folder) { WriteNote(folder, kUntold, kNoneThere); }
  void NoteMadeThere(const std::string& folder) { WriteNote(folder, kUntold, 1); }
  bool IsOnlyHere(const std::string& folder) const { return ReadNote(folder, kUntold) == kNoneThere; }

  // Whether it hears of what a folder's permissions give to others only once it has the texts in that.
  void NoteTextsFirst(const std::string& folder, bool go_first) { WriteNote(folder, kTextsFirst, go_first); }
  bool SendsTextsFirst(const std::string& folder) const { return ReadNote(folder, kTextsFirst) != 0; }

  // Whether the remote refuses what is changed in a folder: it would never arrive.
  void NoteReadOnly(const std::string& folder, bool is_read_only) {
    WriteNote(folder, kReadOnly, is_read_only);
  }
  bool IsReadOnly(const std::string& folder) const { return ReadNote(folder, kReadOnly) != 0; }

  // Whether the names in a folder have yet to come from the remote: without that it isn't empty.
  void NoteUnseen(const std::string& folder, bool is_unseen) { WriteNote(folder, kUnseen, is_unseen); }
  bool IsUnseen(const std::string& folder) const {
    const std::lock_guard lock(adding_);
    return ReadNote(folder, kUnseen) != 0;
  }

  // The steps in which the remote keeps times (known_folder.h). What is changed here has such a time from the first: another one as
  // soon as it has arrived would pass for somebody else's change.
  void NoteTimeStep(int64_t step);
  void KeepTimeStep(int descriptor) const;  // any that is open here, also with O_PATH

 protected:
  // `place` is the folder for all that is kept. StartNotes is called before the first note.
  explicit NotedFiles(const std::string& place) : place_(place), names_((place + "/names").c_str()) {}
  ~NotedFiles() = default;
  void StartNotes();
  int AddFolder(const std::string& path, mode_t mode);  // one that is unseen from the first; 0 or an errno

  int64_t Checksum(const std::string& path) const { return ReadNote(path, kChecksum); }
  bool IsWhole(const std::string& path) const { return ReadNote(path, kWhole) != 0; }
  void SetWhole(const std::string& path, bool is_whole) { WriteNote(path, kWhole, is_whole); }
  void EndDoubt(const std::string& path);  // what was known of the last version says nothing of this one

  const std::string place_;

 private:
  static constexpr char kPermissions[] = "user.permissions", kChangeTime[] = "user.changed";
  static constexpr char kOwner[] = "user.owner", kMaker[] = "user.maker";
  static constexpr char kReadOnly[] = "user.read-only", kChecksum[] = "user.checksum";
  static constexpr int kNoneThere = 2;  // of kUntold
  static constexpr char kUnseen[] = "user.unseen", kUntold[] = "user.untold", kTimeStep[] = "user.time-step";
  static constexpr char kDoubt[] = "user.doubt";  // the change time that the bytes here belong to
  static constexpr char kUnfinished[] = "user.unfinished";
  static constexpr char kDatabaseOpen[] = "user.database-open";
  static constexpr char kTextsFirst[] = "user.texts-first";
  static constexpr char kTakenAlong[] = "user.taken-along", kWhole[] = "user.whole";
  void MendNotes();
  ssize_t Note(const std::string& path, const std::function<ssize_t(const char* file)>& call,
               bool is_written = false) const;
  int64_t ReadNote(const std::string& path, const char* name) const;  // 0 without one
  void WriteNote(const std::string& path, const char* name, int64_t value);
  void WriteNote(const std::string& path, const char* name, std::string_view bytes);

  const Beneath names_;
  mutable std::mutex adding_;  // held until a new folder's note is there
  mutable std::mutex noting_;  // held while a file has other permissions for that
  mutable ShownTimes times_;
  std::atomic<int64_t> time_step_ = 0;
};
