// Which clients have locks, in a file that outlives the server: after a restart they ask for them back (RFC 7530, 9.6.2), and
// others wait meanwhile. Who isn't in it has lost his: others may have had them since, and changed what he has read.
//
//   holders.Start(file);                            // takes over what the run before has left
//   if (holders.HadLocks(client)) …                 // and may have them back
//   holders.EndFormer();                            // from now on others get them
//
//   holders.Add(client);                            // before its first lock
//   holders.Remove(client);                         // before others get its locks
#pragma once

#include <set>
#include <string>

#include "nfs/state/state.h"

namespace tarn::nfs {

class LockHolders {
 public:
  // Counts only once. Without a file, and when that can't be written, nobody gets anything back.
  void Start(const std::string& file);

  bool HasFormer() const { return !former_.empty(); }
  bool HadLocks(const NfsClient& client) const { return former_.contains(KeyOf(client)); }
  void EndFormer();

  void Add(const NfsClient& client);
  void Remove(const NfsClient& client);

 private:
  static std::string KeyOf(const NfsClient& client);  // one line
  void Save() const;
  bool Write(const std::string& file) const;

  std::string file_, folder_;
  std::set<std::string> former_, holders_;
};

}  // namespace tarn::nfs
