// Brings both sides together: what others have done on the remote shows here, and what was changed here before the last end is
// told there. At the start everything is compared, and while the drive is mounted again and again.
//
// - What waits to be sent stays as it is. If the remote has something newer by then, that gets a name of its own beside it
//   (whole_files.h).
// - Without changes here the remote's file counts, also for programs that have it open.
// - What is only on one side was made there or deleted on the other. A folder or an empty file of which the remote
//   hasn't heard, as far as is known here, was made here.
// - A folder that the remote can't read stays as it is here.
//
// A large remote takes minutes each time. So the folders that programs use are compared every few seconds, and a file that is opened
// in another one is looked at before.
//
//   Comparison comparison(remote, files, exchanged, holders, news, gate, writing, set_aside, changed);
//   comparison.Start();                          // before the drive is mounted
//   comparison.GoOn();                           // from then on, on a thread of its own
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "exchanged_files.h"
#include "exchanged_folders.h"
#include "holders.h"
#include "local_files.h"
#include "name_gate.h"
#include "news.h"
#include "readers.h"
#include "remote.h"

class Comparison {
 public:
  // `set_aside` gives a file or folder here a name beside its own, which the remote doesn't know.
  using SetAside = std::function<int(const std::string& path)>;
  using Changed = std::function<void(const std::string& saved, ino_t there, ino_t older)>;
  // Who changes what a file holds passes `writing` with its path, as the gate; never with a pass of the gate in hand.
  // `changed` is called after each change that no program has made, with gates in hand, and with the file that others have saved, its
  // number there and that of the older one here, or "".
  Comparison(const Remote& remote, LocalFiles& files, ExchangedFiles& exchanged, Holders& holders, News& news,
             NameGate& gate, NameGate& writing, Readers& readers, SetAside set_aside, Changed changed);

  void Start();
  void GoOn();
  void Stop() { thread_ = {}; }

  // These two aren't for who has passed a gate.
  // For who looks into a folder ("/letters/") that has just come from the remote: waits for what is in it. ENOENT if it has just gone
  // there.
  int See(const std::string& folder);
  // Looks at one file at once.
  int Look(const std::string& path);
  // For each folder that a program uses: false if it may have changed on a large remote since it was compared.
  bool Use(const std::string& folder);
  // At a file in such a folder, or a large one that isn't all here.
  void LookBeforeOpen(const std::string& path);

  // Whether what this path lies in was compared since the last end. Before that the remote may lack what was changed until then.
  bool HasCompared(const std::string& path);
  // Whether the remote refused changes in the folder of this path when that was compared last.
  bool IsReadOnly(const std::string& path) const;

 private:
  using Status = const struct stat*;  // null: there is none

  void Run(const std::stop_token& end);
  // These end early when the remote is out of reach, and return false. What else fails is tried the next time.
  bool CompareAll(const std::stop_token& end);
  bool CompareUsed(const std::stop_token& end);
  void CompareMissing(const std::stop_token& end);
  // Folders end in "/" here.
  bool CompareFolders(const std::vector<std::string>& folders, std::vector<std::string>* below,
                      const std::stop_token& end, bool with_those_above = false);
  void NoteReadOnly(const std::string& folder, bool is_read_only, bool is_protected);
  void CompareThoseAbove(const std::string& folder);  // their permissions, and its own
  void AddFolders(const std::string& folder, std::vector<std::string>* below) const;  // those here
  // `there` is null when the remote has no such folder.
  int CompareFolder(const std::string& folder, const std::vector<FolderEntry>* there,
                    std::vector<std::string>* below);
  bool IsJustMissing(const std::string& path, Status here, Status there);
  bool IsOthers(const std::string& folder, const std::vector<FolderEntry>& here);
  // Each returns 0 or an errno.
  int Compare(const std::string& path, Status here, Status there);
  int LookAt(const std::string& path, Holder holder, bool* is_other);
  int ReadAnew(const std::string& path);  // a file in doubt that nobody has open yet
  // Calls settle() while nobody else changes the file's name or what it holds.
  int Undisturbed(const std::string& path, const std::function<int()>& settle);
  int Settle(const std::string& path, Status there, Holder holder);
  int SettleFolder(const std::string& path);
  int SettleFile(const std::string& path, const struct stat& here, Status there, Holder holder);
  bool IsLeftInTransaction(const std::string& path);
  void EndJournals(const std::string& database);  // that the remote no longer has
  int SettleVersions(const std::string& path, const struct stat& here, const struct stat& there,
                     Holder holder);
  int Follow(const std::string& path, const struct stat& there, Holder holder);
  int SettlePermissions(const std::string& folder, const struct stat& here, const struct stat& there);
  bool MayBeOther(const std::string& path, const struct stat& here, const struct stat& there);
  bool MayBeUntold(const std::string& path, const struct stat& here);
  void Report(const std::string& path, int error) const;
  int Tell(int error) const;  // the same error
  bool HasChangesBelow(const std::string& path);

  const Remote& remote_;
  LocalFiles& files_;
  ExchangedFiles& exchanged_;
  Holders& holders_;
  News& news_;
  NameGate& gate_;
  NameGate& writing_;
  Readers& readers_;
  const SetAside set_aside_;
  const Changed changed_;
  NameGate seeing_;
  bool is_mounted_ = false;
  std::set<std::string, std::greater<>> above_missing_;  // folders that have one which the remote lacks
  ExchangedFolders exchanged_folders_;
  std::map<std::string, std::chrono::nanoseconds> missing_;  // files that the remote lacks, and since when
  std::chrono::nanoseconds took_ = std::chrono::hours(1),
                           pause_{0};  // the last round, and until the next one

  std::mutex mutex_;                // guards all below but the thread
  std::set<std::string> compared_;  // folders, whole
  bool is_large_ = false;           // the remote
  struct UsedFolder {
    std::string path;
    bool is_compared;  // since
  };
  std::vector<UsedFolder> used_;     // the last ones, if it is large
  std::set<std::string> looked_at_;  // files, since these were compared
  std::jthread thread_;
};
