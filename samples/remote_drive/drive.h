// A drive whose files lie on a slow remote. Names and attributes are kept in a folder of this machine, which answers for them,
// and what files hold in a TarnCache: programs wait for the remote only to read what isn't here yet, to rename and to delete.
// While it is out of reach the last two fail, and everything else goes on with what is here.
//
// Nobody else changes the remote while the drive is mounted. At the start both sides are compared (comparison.cpp).
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "../cache_demo/cache.h"
#include "../folder_drive/served_folder.h"
#include "name_gate.h"
#include "read_ahead.h"
#include "remote.h"

class RemoteDrive {
 public:
  // `place` is the folder for all that is kept here.
  RemoteDrive(const Remote& remote, const std::string& place);
  Failure Open();
  Failure Close();  // what waits goes on at the next start

  void SetVolume(void* volume) { names_.SetVolume(volume); }
  void OnVolumeEvent(int32_t event_id, Event event);

  // Now and then, by one thread: finds out whether the remote can be reached, and tells it of sizes and attributes.
  void KeepInTouch();

 private:
  static int32_t OnCacheEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                              int32_t* lengths);
  void OnRead(Event event);
  void OnWrite(Event event);
  void OnFlush(Event event);

  // Each returns 0 or a negative errno, Read and Write also the number of bytes.
  int Answer(int32_t event_id, Event& event);
  int AnswerHere(int32_t event_id, Event& event);
  int Open(const std::string& path);
  int Read(const std::string& path, Event& event);
  int Write(const std::string& path, Event& event);
  int Truncate(const std::string& path, Event& event);
  int ShowSize(const std::string& path, int64_t handle);
  int Remove(const std::string& path, int32_t event_id, Event& event);
  int Rename(const std::string& from, const std::string& to, Event& event);
  Failure EndMove(const std::string& id);
  void Discard(const std::string& path);

  void FollowMoves(const std::vector<std::string>& ids) const;
  void MendAfterKill(const std::string& id);
  void SendWaiting();
  bool Is(int64_t status, const std::string& path);  // as GetFileStatus numbers it
  int Look(const std::string& path, struct stat* status) const;

  // What the remote has to hear of, besides the bytes that the cache brings it.
  void NoteNews(const std::string& path, bool is_new = false);
  bool IsUnknownThere(const std::string& path);
  void MoveNews(const std::string& from, const std::string& to, bool replaces);
  void TellNews(const std::string& path);
  int Tell(const std::string& path) const;

  // Comparing both sides: each returns 0 or an errno.
  int CompareAll();
  int CompareFolder(const std::string& folder, const std::vector<FolderEntry>& there,
                    std::vector<std::string>* below);
  int Compare(const std::string& path, const struct stat* here, const struct stat* there);
  void SendAll(const std::string& path, int64_t size);
  int Take(const std::string& path, const struct stat& there);
  int Forget(const std::string& path);

  const Remote& remote_;
  const std::string place_;
  const Beneath here_;
  ServedFolder names_;
  Cache cache_;
  NameGate gate_;
  ReadAhead ahead_{remote_, here_, gate_, [this](const std::string& path) { return cache_.HasFile(path); }};

  bool was_there_ = true;  // when KeepInTouch looked last

  std::mutex mutex_;                  // guards all below, and the sizes here
  std::map<std::string, bool> news_;  // whether the remote doesn't know the file at all
  struct Failures {
    int in_a_row = 0;
    int waited_for = 0;  // of them
  };
  std::map<std::string, Failures> failed_writes_;
};
