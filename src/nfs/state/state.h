// Who the clients are and what they have open, in memory: which files others may not open now, and whose opens and locks
// end when a client restarts or vanishes. What is locked stands in locks.h.
//
// Sequence numbers are not looked at, and clients may use ids that have ended; refused are only those by which a client
// would write on as if nothing had happened (CheckStateId). One thread at a time; time is the platform's tick count.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "nfs/state/handles.h"
#include "nfs/wire/args.h"

namespace tarn::nfs {

struct NfsClient {
  uint64_t id = 0;
  std::string name;
  std::string address;  // of its machine: others may have the same name
  Verifier verifier{};
  std::vector<int32_t> connections;  // their ConnectionIds
  uint64_t first_ended = 0;          // when the first one did, if it stays for the locks; else 0
  bool has_locked = false;           // and may still believe it
  uint64_t last_locked = 0;          // when it last had a lock
  bool is_lost = false;              // the server no longer knows it
  uint64_t last_seen = 0;
  uint64_t found_silent = 0;                                // by LoseSilent, if later than the last call
  std::shared_ptr<void> denial = std::make_shared<char>();  // each open has it that denies others something
  bool has_denied = false;                                  // it stands so in the record of lock holders

  // Also where the server has forgotten it in between.
  bool IsSameRun(const NfsClient& other) const { return name == other.name && verifier == other.verifier; }
  bool DeniesOpens() const { return denial.use_count() > 1; }
  int32_t Connection() const { return connections.empty() ? 0 : connections.front(); }
  bool IsConnected() const { return connections.size() > (first_ended != 0 ? 1 : 0); }
};

struct NfsOpen {
  std::shared_ptr<NfsClient> client;
  std::string owner;
  FilePtr file;
  StateId state;
  uint32_t share_access = 0;
  uint32_t share_deny = 0;
  int times = 0;                      // the application has opened it
  std::shared_ptr<void> denial = {};  // the client's
};

class NfsState {
 public:
  static constexpr uint64_t kLeaseMillis = 90'000;

  using ClientPtr = std::shared_ptr<NfsClient>;
  using Opens = std::list<NfsOpen>;  // what ends goes from one to another without taking memory

  // Tells state ids of this run from those of an earlier one.
  void Start(uint32_t run) { run_ = run; }

  // Clients. What a lost client had open waits for TakeLost, to be closed.

  // Enters the client, whose id is the first free one from `id` on. One that comes with another verifier has restarted; unless it has
  // another address, or the former was heard just now: then two machines have the same name.
  ClientPtr Enter(const std::string& name, const std::string& address, const Verifier& verifier, uint64_t id,
                  uint64_t now);
  // Null for one of an earlier run, or one that was lost: it has to make itself known first, or what it opens and locks now would
  // be in its own way afterwards.
  ClientPtr Find(uint64_t id) const;
  ClientPtr FindNamed(const std::string& name, const std::string& address) const;
  // Whose open or lock it is; null: nobody's.
  ClientPtr ClientOf(const FilePtr& file, const StateId& state) const;
  ClientPtr ClientAt(uint32_t connection_uid) const;  // null: none has said yet who it is
  void Expire(uint64_t now);  // those that have had no connection for the time of a lease
  // Whether a client whose lock is in another's way was silent for the time of a lease, and is lost by that. It has to be found so
  // twice: its calls may have waited behind a long event.
  bool LoseSilent(uint64_t id, uint64_t now);
  void Lose(const ClientPtr& client);
  Opens TakeLost() { return std::exchange(lost_, {}); }

  // Opens

  // Whether another's open forbids this one. A client that has been silent for the time of a lease loses its own.
  // Without an owner it is about what any of the client's programs does.
  bool IsShareDenied(const FilePtr& file, const ClientPtr& client, const std::string* owner, uint32_t access,
                     uint32_t deny, uint64_t now);
  StateId Open(const FilePtr& file, const ClientPtr& client, const std::string& owner, uint32_t access,
               uint32_t deny);
  // The open by which a lock comes: the id's, or one of the client's where that is no open's. Zeros when there is none.
  StateId FindOpenId(const FilePtr& file, const StateId& state, const ClientPtr& client) const;
  StateId Downgrade(const FilePtr& file, const StateId& state, uint32_t access, uint32_t deny);
  Opens Close(const FilePtr& file, const StateId& state);  // none when it has ended before
  Opens CloseAll(const FilePtr& file);
  bool IsOpen(const FilePtr& file) const { return opens_.contains(file.get()); }
  int32_t ConnectionOf(const FilePtr& file) const;  // of one that has it open; 0: none is there

  // Locks: their ids hold the connection with which they stand, so that they end with it, or with the client.
  StateId NewLock(uint32_t connection_uid);
  void SetConnection(uint32_t uid, const ClientPtr& client) { connections_[uid] = client; }  // null at first
  void RemoveConnection(uint32_t uid) { connections_.erase(uid); }

  // The status of an operation that comes with the id, 0 for one that is accepted.
  uint32_t CheckStateId(const StateId& state) const;

 private:
  using FileOpens = std::unordered_map<const NfsFileHandle*, Opens>;

  StateId NewStateId(uint32_t connection_uid);
  NfsOpen* FindOpen(const FilePtr& file, const StateId& state);
  void EndLost();

  uint32_t run_ = 0;
  uint32_t last_number_ = 0;
  std::unordered_map<uint64_t, ClientPtr> clients_;
  FileOpens opens_;
  Opens lost_;  // kept here: whoever loses a client may then find no memory to go on
  std::unordered_map<uint32_t, ClientPtr> connections_;
};

inline StateId Advanced(StateId state) {
  ++state.seqid;
  return state;
}

}  // namespace tarn::nfs
