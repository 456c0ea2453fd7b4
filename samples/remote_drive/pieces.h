// Files with changes that are larger than the room on the cache's disk. The cache only sends what it has as a whole, and would fill
// the disk with them again and again. So they go to the remote piece by piece: what isn't here comes from there and goes back, and
// the cache drops it meanwhile.
//
// The remote shows the old file until the new one has arrived whole. What is changed here meanwhile begins anew once it has rested
// for some seconds, as does a file that a kill has interrupted. If others change the remote's file, delivery.h says what becomes of
// it; when it is needed for what is missing here, LookAtOutdated of the drive does.
//
//   Pieces pieces(remote, files, gate, writing, delivery);
//   pieces.Add("/film");                         // the cache no longer sends it
//   if (pieces.HasAny()) pieces.SendAll(end);    // one thread at a time
#pragma once

#include <mutex>
#include <set>
#include <stop_token>
#include <string>

#include "delivery.h"
#include "local_files.h"
#include "name_gate.h"
#include "remote.h"

class Pieces {
 public:
  Pieces(Remote& remote, LocalFiles& files, NameGate& gate, NameGate& writing, Delivery& delivery)
      : remote_(remote), files_(files), gate_(gate), writing_(writing), delivery_(delivery) {}

  void Add(const std::string& path);
  bool Has(const std::string& path);
  bool HasAny();
  void SendAll(const std::stop_token& end);

  // Whoever takes a name calls this before, with a pass of `writing`: the file that is being sent is open, has to be closed by the
  // name that it was opened by, and couldn't be deleted.
  void LetGo(const std::string& path);
  void Move(const std::string& from, const std::string& to);  // once it is renamed

 private:
  int Send(const std::string& path, const std::stop_token& end);  // 0 or an errno, like the next ones
  int SettleSent(const std::string& path);
  int ReadPiece(const std::string& path, int64_t position, char* buffer, int64_t count);
  int Hold(const std::string& path);
  bool IsHeld(const std::string& path);
  bool IsOnly(const std::string& path);

  Remote& remote_;
  LocalFiles& files_;
  NameGate& gate_;
  NameGate& writing_;
  Delivery& delivery_;

  std::mutex mutex_;  // guards all below
  std::set<std::string> waiting_;
  std::string held_;  // open, to be sent
};
