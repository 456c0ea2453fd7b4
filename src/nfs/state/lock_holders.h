// Which clients have locks, in a file that outlives the server: after a restart they ask for them back (RFC 7530, 9.6.2), and
// others wait meanwhile. Who isn't in it has lost his: others may have had them since, and changed what he has read. An open that
// denies others something is a lock, too: they wait with theirs.
//
//   holders.Start(file);                            // takes over what the run before has left
//   if (holders.HadLocks(client)) …                 // and may have them back
//   if (holders.HasEachReturned()) holders.EndFormer();          // from now on others get them
//
//   holders.Add(client, now);                       // before each of its locks
//   holders.RemoveGone(now);                        // before others get what they had
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "nfs/state/state.h"

namespace tarn::nfs {

class LockHolders {
 public:
  // Without a file, and when that can't be written, nobody gets anything back.
  void Start(const std::string& file);
  // The server ends. Who loses his locks by that gets them back from the next run.
  void Stop() { file_.clear(); }

  bool HasFormer() const { return !former_.empty(); }
  bool HadLocks(const NfsClient& client) const { return former_.contains(KeyOf(client)); }
  bool HadDenials() const;                             // any of them
  void NoteReturn(const NfsState::ClientPtr& client);  // and each time that it asks for something back
  void NoteNew(const NfsState::ClientPtr& client);  // it opens or locks something else: it may have all back
  void PassSecond() { ++quiet_seconds_; }           // in which the server has answered calls
  bool HasEachReturned() const;                     // and asks for nothing any more
  void EndFormer();

  void Add(const NfsState::ClientPtr& client, uint64_t now, bool denies_opens = false);
  // The lost ones, and who hasn't had any for a while: nobody has to wait for him after a restart.
  void RemoveGone(uint64_t now);

 private:
  struct Former {
    NfsState::ClientPtr client;  // null: hasn't returned
    bool has_all = false;
    bool has_denied = false;
  };

  static std::string KeyOf(const NfsClient& client);  // one line
  void Save() const;
  std::string Text() const;

  std::string file_, folder_;
  std::map<std::string, Former> former_;
  std::map<std::string, NfsState::ClientPtr> holders_;
  int quiet_seconds_ = 0;  // since one has asked for something
};

}  // namespace tarn::nfs
