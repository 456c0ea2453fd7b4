// A drive whose files lie on a slow remote. Names, attributes and what files hold are kept on this machine (local_files.h):
// programs wait for the remote only to read what isn't here yet, to shut others out, to rename and to delete. While it is out of reach the
// last two fail, and everything else goes on with what is here.
//
// Others may change the remote meanwhile: comparison.h says what becomes of that.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>

#include "../folder_drive/served_folder.h"
#include "comparison.h"
#include "cut_files.h"
#include "delivery.h"
#include "exchanged_files.h"
#include "former_names.h"
#include "holders.h"
#include "local_files.h"
#include "misnamed.h"
#include "name_gate.h"
#include "news.h"
#include "noted_readers.h"
#include "older_sizes.h"
#include "older_texts.h"
#include "pieces.h"
#include "read_ahead.h"
#include "readers.h"
#include "remote.h"
#include "saved_before.h"
#include "saved_elsewhere.h"
#include "transfers.h"
#include "turns.h"

class RemoteDrive {
 public:
  // `place` is the folder for all that is kept here, `folder` the one where the volume will be, by its whole path.
  RemoteDrive(Remote& remote, const std::string& place, const std::string& folder);
  Failure Open();
  Failure Close();  // what waits goes on at the next start

  // For the volume, before it mounts. The system hears of what others change as soon as the drive does; should an answer be on its
  // way just then, it is forgotten soon. Reads go on past the end that a file had when it was opened.
  static constexpr const char* kSettings[] = {"UnusedMetadataLifetime=5000", "AllowReadOutsideEof=True",
                                              "UpdateFileMetadataOnOpen=True"};
  void SetVolume(void* volume);  // before it mounts
  void LeaveVolume();            // before it is destroyed
  void OnVolumeEvent(int32_t event_id, Event event);

  // Now and then, by one thread: finds out whether the remote can be reached, and tells it the news.
  void KeepInTouch();

 private:
  static int32_t OnCacheEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                              int32_t* lengths);

  // Each returns 0 or a negative errno, Read and Write also the number of bytes.
  int Answer(int32_t event_id, Event& event);
  int AnswerHere(int32_t event_id, Event& event);
  int ShowStatus(const std::string& path, Event& event);
  int Create(const std::string& path, Event& event);
  // `opening` is null for a new file.
  int Open(const std::string& path, const SteadyPaths::Opening* opening, int64_t handle,
           std::chrono::nanoseconds began);
  bool IsExchanged(const std::string& path, int64_t handle);
  std::string PathNow(const std::string& path, int64_t handle) const;
  bool HasName(const std::string& path, int64_t handle);
  int ReadSmall(const std::string& path);
  void LookForRest(const std::string& path);
  int ReadOpened(const std::string& path, Event& event);
  int Read(const std::string& path, int64_t offset, char* buffer, int64_t most);
  int ReadThere(const std::string& path, int64_t offset, char* buffer, int32_t count);
  int Write(const std::string& path, Event& event);
  bool TakeNewer(const std::string& path, int64_t* offset);
  int Truncate(const std::string& path, Event& event);
  bool AwaitsMapped(const std::string& path);
  int ShowSize(const std::string& path, int64_t handle);
  int SetAttributes(const std::string& path, int32_t event_id, Event& event);  // or makes a folder
  int UnlinkHere(const std::string& path);
  void LetSystemForget();

  int BeginChange(const std::string& path, bool needs_rest);
  void ForgetChanging();
  void NoteOwner(const std::string& path);

  // In drive_names.cpp.
  void SendSavedBefore(const std::string& path);
  bool IsEnding();
  int Remove(const std::string& path, int32_t event_id, Event& event);
  int GiveFolderBack(const std::string& path);
  int RemoveUndisturbed(const std::string& path, const std::function<int()>& remove_here);
  int RemoveThere(const std::string& path);
  int GiveBack(const std::string& path, const std::string& former);
  int Rename(const std::string& from, const std::string& to, unsigned flags = 0);  // as renameat2 has them
  void MakeNew(const std::string& path, const std::string& last);  // for who is about to replace that
  void ShowUntilReplaced(const std::string& hidden, const std::string& path);
  int MayGo(const std::string& from, const std::string& to, const KnownVersions& known,
            const struct stat& there);
  int RenameUndisturbed(const std::string& from, const std::string& to, unsigned flags,
                        std::chrono::nanoseconds began);
  bool MayBecomePrivate(const std::string& path);
  int SetAside(const std::string& path, const std::string& why);

  // In drive_saved.cpp.
  std::string SavedAs(const std::string& path);
  void NoteOpened(const std::string& path, std::chrono::nanoseconds began);
  void NoteSavedElsewhere(const std::string& path, ino_t there, ino_t older);
  void NoteFolderMoved(const std::string& from, const std::string& to);
  void KeepBackups();
  int KeepBackupOf(const std::string& document, int result);  // the same result
  Owner OwnerOfNext(const std::string& document);
  void NoteBackupsOwner(const std::string& path, const std::string& document);
  int KeepBackup(const std::string& path);
  void NoteLinked(const std::string& path);
  void EndShared();
  void KeepTheirs(const std::string& path);
  void KeepJustSaved(const std::string& path, std::chrono::nanoseconds began);
  void KeepUnknown(const std::string& path, int64_t handle, int64_t start);
  bool KeepsOthers(const std::string& path);
  void NoteKnown(const std::string& path);

  // In drive_life.cpp, with Open, Close and KeepInTouch.
  void TakeUpReaders();
  void MendAfterKill(const std::string& id);
  void EndHidden();
  void SendWaiting(const std::stop_token& end);
  void SendClosed(const std::string& id);
  void LookAtOutdated();

  Remote& remote_;
  ServedFolder names_;
  std::mutex forgetting_;  // guards the volume, and the order of its settings
  void* volume_ = nullptr;
  LocalFiles files_;
  ExchangedFiles exchanged_{files_};
  Holders holders_;
  News news_;
  FormerNames former_names_;
  CutFiles cut_files_;
  OlderSizes older_sizes_;
  SavedElsewhere saved_elsewhere_;
  SavedBefore saved_before_;
  NameGate gate_;
  // Passed before the other one. Who opens a file only for a moment, or takes its name, has it for himself.
  NameGate writing_;
  Readers readers_;
  ReadAhead ahead_{remote_, files_.names(), gate_,
                   [this](const std::string& path) { return files_.cache().HasFile(path); }};

  bool was_there_ = false;  // when KeepInTouch looked last
  std::atomic<bool> is_sending_ = false;
  std::atomic<int> renamed_ = 0;  // how often
  Misnamed misnamed_;
  Delivery delivery_{remote_, files_, news_, gate_, writing_, ahead_};
  OlderTexts older_texts_{remote_, files_, news_, delivery_};
  Pieces pieces_{remote_, files_, gate_, writing_, delivery_};
  Turns turns_{[this](const std::string& path) {
    const NameGate::Pass pass(writing_, NameGate::kChange, {path});
    return files_.SendNow(path);
  }};

  std::mutex mutex_;                             // guards all below, and the sizes here
  std::set<std::string> changing_;               // open files that programs have begun to change
  std::set<std::string> mapped_;                 // what the system has just been asked to write back
  std::map<std::string, std::string> replaced_;  // hidden names, by those that new files are about to take
  std::set<std::string> left_;                   // hidden names that nobody else will end
  std::set<std::string> backups_;                // perhaps: they were renamed here
  // Copies on the remote that have their backup's bytes until they have their own.
  std::map<std::string, std::string> shared_;
  NotedReaders noted_readers_;

  Comparison comparison_{remote_,
                         files_,
                         exchanged_,
                         holders_,
                         news_,
                         gate_,
                         writing_,
                         readers_,
                         [this](const std::string& path) { return SetAside(path, "changed here"); },
                         [this](const std::string& saved, ino_t there, ino_t older) {
                           ahead_.Forget();
                           ForgetChanging();
                           LetSystemForget();  // or programs would still read the older one
                           NoteSavedElsewhere(saved, there, older);
                         }};
  Transfers transfers_{remote_, files_, news_, gate_, ahead_, delivery_, pieces_, turns_, comparison_};
  std::jthread sending_;
};
