// Renames files here, whenever the drive may be killed. Their names and their ids in the cache can't change at once: meanwhile the
// ids say both, and the next start goes on from there.
//
//   Move move(files, "/letters", "/old letters");
//   int error = move.Begin();                   // frees no name yet
//   if (error == 0) error = …                   // renamed on the remote, then in files.names()
//   move.End(error == 0);
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "local_files.h"
#include "remote.h"

class Move {
 public:
  Move(LocalFiles& files, std::string from, std::string to)
      : files_(files), from_(std::move(from)), to_(std::move(to)) {}

  int Begin();
  // The ids follow the names, on a full disk later (LocalFiles::LateId). Once the file is renamed, what had its new name is
  // discarded.
  void End(bool is_renamed);
  // The id of the file itself, or of nothing. After Begin.
  const std::string* Id() const { return ids_.size() == 1 ? &ids_.front() : nullptr; }

 private:
  LocalFiles& files_;
  const std::string from_, to_;
  std::vector<std::string> ids_;
};

// The path of an id, also while it changes.
std::string PathOf(const std::string& id);

// For the start: ends what a kill has interrupted. What has its new name on the remote gets it here, too, or both sides would get
// both names, and changes would be apart from the files that they belong to. Without the remote nobody knows: then the old name
// stays here, and `left_open` hears of both.
Failure EndMoves(LocalFiles& files, const Remote& remote,
                 const std::function<Failure(const std::string& from, const std::string& to)>& left_open);
