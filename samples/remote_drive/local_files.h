// What is here of the remote's files: their names and attributes (noted_files.h), and in a cache what they hold.
// Paths are those of the drive, and also the cache's ids. Results are 0 or an errno. Any thread may call.
//
//   LocalFiles files(place, &OnCacheEvent, Address(this));
//   Failure failure = files.Start(true);
//   …
//   int error = files.Open("/letter");                        // for the cache's methods; the remote needn't answer
//   if (error == 0) error = ErrnoOf(files.cache().ReadFile("/letter", 0, bytes, count));
//   files.Close("/letter");
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "../cache_demo/cache.h"
#include "../shared/whole_files.h"
#include "cache_disk.h"
#include "noted_files.h"
#include "open_versions.h"
#include "steady_paths.h"

class LocalFiles : public NotedFiles {
 public:
  // `place` is the folder for all that is kept.
  LocalFiles(const std::string& place, TarnConnect_EventCallback callback, int64_t user_data);
  Failure Start(bool is_remote_there);

  Cache& cache() { return cache_; }
  OpenVersions& versions() { return versions_; }
  SteadyPaths& steady() { return steady_; }  // for who opens a file, and closes it by the same path

  // False only if the cache surely lacks it. Without memory, or once its disk has failed, it can't say: then changes would pass for
  // sent, and be dropped.
  bool MayHave(const std::string& id);

  int Open(const std::string& path, bool fetches_all = false);
  int Close(const std::string& path);  // all is safe here, unless it fails, and the remote gets it soon
  int Save(const std::string& path);   // safe here at once; the remote gets it when it rests
  int SendNow(const std::string& path);
  bool IsOpen(const std::string& path) { return Is(kOpen, path); }
  void NoteWriter(const std::string& path);  // a program has opened it to write
  bool HasWriter(const std::string& path);
  bool HasWriterBelow(const std::string& folder);
  // With the file's descriptor here, before a program changes something through that: until it says that all is written, closes it,
  // or rests, the file may lack the half.
  static void NoteWriting(int descriptor, bool is_writing = true);
  bool IsBeingWritten(const std::string& path) const;  // by who has it open
  bool IsHalfWritten(const std::string& path);
  // As long as this lives, and `paths` with it, none of these is, whatever their writers may say.
  class Finished {
   public:
    Finished(LocalFiles& files, const std::vector<std::string>& paths);
    ~Finished();
    Finished(const Finished&) = delete;
    Finished& operator=(const Finished&) = delete;

   private:
    friend LocalFiles;
    LocalFiles& files_;
    const std::vector<std::string>& paths_;
  };
  bool HasChanges(const std::string& path) { return Is(kChanged, path); }  // that the remote lacks
  std::vector<std::string> ListChanged();
  int SendAnew(const std::string& path);  // although no byte has changed

  // What the remote has of the file, as far as is known here: `sent` is what the bytes here belong to.
  KnownVersions Known(const std::string& path);
  int Remember(const std::string& path, const KnownVersions& known);
  void NoteDelivered(const std::string& path, const KnownVersions& known);  // the version that was sent
  KnownVersions KnownToReplace(
      const std::string& path);  // nothing if more was taken along than is known here
  // What the remote's file holds, before it is changed or replaced here: should its change time be another one when that arrives, then
  // nobody else has changed it. Not for one that would have to come for it, if it is large. For who holds no gate.
  void NoteChecksum(const std::string& path, bool is_remote_there);
  // Before its first change: from then on the file's own size and time say nothing of the remote's. What is missing of it has to
  // come soon, too: with the file there it may be lost at any time. ENOSPC for one that can't be here as a whole.
  int BeginChange(const std::string& path, bool needs_rest, bool is_remote_there);
  // Whether there is room for all of it, if need be in place of all files but the large ones that have changes, too.
  bool CanHold(const std::string& path, int64_t size);
  static constexpr int64_t kSmall = 1 << 20, kLarge = 4 << 20;

  // Whether some of a large file without changes may have yet to come from the remote: it has to be of the same version as the rest.
  bool LacksSome(const std::string& path);
  void NoteArrived(const std::string& path, int64_t position, int64_t count);
  void NoteWhole(const std::string& path, bool is_whole);
  // Also with changes: reads it to find out.
  bool HasAll(const std::string& path);

  // The name that a file had until another one took it, or was about to; "" for none. With the file it outlives a kill.
  int NoteReplaced(const std::string& path, const std::string& name);
  std::string ReplacedName(const std::string& path);

  // What the remote has of a file or folder that isn't here yet.
  int Add(const std::string& path, const struct stat& there);
  // The same in place of a file that is here, and that the cache then has by the id `former`. One at a time.
  int Replace(const std::string& path, const struct stat& there, std::string* former);
  // The same for a file that is here without changes, and open if the cache has it. Nobody may write to it meanwhile.
  // `tell` is called as soon as it shows: to save that takes longer.
  int Follow(const std::string& path, const struct stat& there, const std::function<void()>& tell);
  bool WasFollowing(const std::string& path);  // when it was killed: nothing of the file is here

  // What was done to names is only sure to be there as long as the machine runs: after a power cut the cache may have a file whose
  // name is missing, although nobody has deleted it.
  bool HasMachineStarted() const;  // since NoteStart
  void NoteStart() const;
  int RestoreName(const std::string& id);                            // if the remote lacks what is here of it
  int Show(const std::string& path, const struct stat& status);      // its size, permissions and times
  int ShowThere(const std::string& path, const struct stat& there);  // the same for those of the remote
  int ShowPermissions(const std::string& folder, const struct stat& there);

  // The name alone. On a full disk the reserve goes for it.
  int Rename(const std::string& from, const std::string& to, unsigned flags);
  // With the names below it. Folders that hold files with changes aren't for this.
  int Forget(const std::string& path);
  void Delete(const std::string& path);  // what the cache has of a file whose name is gone

  const CacheDisk& disk() const { return disk_; }
  void GiveUpReserve();  // if the disk is full; without one what the remote has goes from the cache
  // For the end, when nobody uses the files: while the disk is full, what was written may be in memory alone. Returns the files for
  // which there is no room even without the reserve.
  std::vector<std::string> SaveRest();

  // Whoever deletes from the cache waits for what is being read and written, and must hold no name then (name_gate.h). So a file
  // is discarded at first, which frees its id, and deleted later.
  void Discard(const std::string& path);
  void DeleteDiscarded();
  static constexpr char kDiscarded[] = "//";  // before such an id: no path begins so

  // Gives the file another id, unless the cache has just dropped it, to make room.
  Failure ChangeId(const std::string& id, const std::string& new_id);
  // A full disk may have no room for that when the file has its new name already (moves.h). Until the id follows, the file counts
  // as open and changed, and can be opened and deleted, but not used. Nor can one be made that has its old name: after a kill that
  // would get its bytes.
  struct LateId {
    std::string id, path, old_path;
  };
  void NoteLate(LateId late);
  std::optional<LateId> TakeLate(const std::string& path, const std::string& old_path);
  int EndLate(const std::string& path);  // tries again, at and below a path; ENOSPC if one stays

 private:
  enum Status : int64_t { kChanged = 1, kOpen = 5 };  // as GetFileStatus numbers them
  bool Is(Status status, const std::string& path);
  int SetSize(const std::string& path, int64_t size);
  std::string IdOf(const std::string& path);
  // It shows here, in place of what had the mode `before`.
  void NoteThere(const std::string& path, const struct stat& there, mode_t before);
  static int MakeFile(int folder, const char* name, const struct stat& there);  // -1 for a failure
  std::string NewDiscardedId(const std::string& path);

  const CacheDisk disk_;
  Cache cache_;

  std::mutex opening_;  // held while the cache hears a size, which nobody can change then

  std::mutex arriving_;  // guards the next one
  // What has come of large files that aren't whole: where each piece begins, and ends.
  std::map<ino_t, std::map<int64_t, int64_t>> arrived_;

  std::mutex mutex_;  // guards the next three
  std::vector<std::string> discarded_;
  std::set<std::string> written_;  // perhaps no longer
  std::set<const Finished*> finished_;

  std::mutex large_mutex_;  // guards the next one; taken before the others
  // That programs have begun to change, and when.
  std::map<std::string, std::chrono::steady_clock::time_point> large_;

  OpenVersions versions_;
  SteadyPaths steady_;

  std::atomic<bool> has_late_ = false;  // usually nobody needs the lock
  std::mutex late_mutex_;  // guards the list, and the ids in it; held while the cache changes them
  std::vector<LateId> late_;
};

int ErrnoOf(const Failure& failure);  // of the cache
