// What all connections of a server share: its files, clients and settings, and the application that answers.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "nfs/state/answers.h"
#include "nfs/state/handles.h"
#include "nfs/state/late_calls.h"
#include "nfs/state/lock_holders.h"
#include "nfs/state/locks.h"
#include "nfs/state/nfs_events.h"
#include "nfs/state/state.h"

namespace tarn::nfs {

struct NfsSettings {
  uint64_t space_available = INT64_MAX;
  uint64_t space_used = 0;
  uint64_t fs_id_major = 0;  // of every file that becomes known
  uint64_t fs_id_minor = 0;
  std::string client_auth_uid;  // when not empty, the only user who is served

  static constexpr uint32_t kMaxRead = 0x100000;
  static constexpr uint32_t kMaxWrite = 0x100000;
};

class NfsService {
 public:
  static constexpr int32_t kTraceLevel = 3;  // from which on the server tells what it does

  explicit NfsService(NfsEvents& application) : events(application) {}

  // The server begins to listen. Files and opens of an earlier time stay.
  void Start(bool is_traced);
  uint64_t Run() const { return run_; }  // another number after each start, 0 before

  // After a restart clients ask for what they had open and locked before, each as soon as it notices. New locks wait until that is
  // over, if anybody had some.
  bool MayReclaim() const;
  bool IsGrace();

  // Ends what vanished clients had open; to be called about once a second.
  void ExpireClients();

  // Tells the application what is no longer locked. The status is the first that isn't 0.
  uint32_t RaiseUnlock(const std::vector<FreeRange>& ranges, uint32_t type);
  // Tells the application that files are no longer open. The status is the first that isn't 0. Where there is no
  // memory for that, the file leaves the list, and ExpireClients tells it.
  uint32_t RaiseClose(NfsState::Opens& opens, int32_t connection_id = 0);
  // The same for what lost clients had open. Their locks end with that, so the connections on which they made some end, too:
  // one that is still there, suspended or another machine of the same name, would go on as if it had them.
  void EndLost();
  // A file that is gone, with all below it; it is replaced where a client has given its name to another. One that clients have
  // open stays so where the application finds it by its context.
  void RemoveFile(const FilePtr& file, bool is_replaced = false) {
    SetAside(file);
    EndSetAside(is_replaced ? file : nullptr);
  }
  // The same in two steps, for what is found inside an event: only the second one raises others, which the application may not
  // expect there.
  void SetAside(const FilePtr& file);
  void EndSetAside(const FilePtr& replaced = nullptr);
  // Whether the application finds the file by its name. Others may have it by now, or none.
  bool HasName(const FilePtr& file);
  // Of what is known for long, what is gone or can be found again; to be called between calls. Programs beside the server
  // delete files of which no client speaks again, and a client may look at millions.
  void ForgetFiles(int32_t connection_id);

  NfsEvents& events;
  NfsSettings settings;
  NfsFileHandles files;
  NfsState state;
  NfsAnswers answers;
  LateCalls late_calls;
  LockHolders lock_holders;
  std::vector<std::shared_ptr<NfsLocks>> locks;  // of each connection
  std::function<void(int32_t connection_id)> end_connection = [](int32_t) {};
  size_t known_files = 100'000;     // that may stay known; each takes 1 KB
  bool has_creation_times = false;  // some applications say when a file was changed in their place
  bool has_birth_times = false;     // the served directory shows that this one doesn't
  bool lists_birth_times = false;   // its listings have them, too
  std::array<bool, 2> lists_all{};  // that GetAttr tells, of files and of folders
  bool has_ids = false;             // the application's own, which GetAttr tells, not only listings

 private:
  uint32_t RaiseClose(NfsOpen& open, int32_t connection_id);
  void UpdateHolders();
  bool StaysOpen(const FilePtr& file, bool is_replaced);
  // Whether it may have a name that nobody has asked for yet. Only its id and its birth then tell it from later files.
  bool MayLiveOn(const NfsFileHandle& file) const;
  FileIdentity Found(const FilePtr& file, int64_t context);  // zeros: none

  std::deque<FilePtr> set_aside_;
  NfsState::Opens untold_;  // ended, but there was no memory to tell the application
  uint64_t run_ = 0;
  uint64_t start_ticks_ = 0;
};

}  // namespace tarn::nfs
