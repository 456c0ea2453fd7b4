// Files that have another name on the remote than here: a kill came between the two, while the remote was away. There it is the
// hidden name of a file that was being deleted or replaced. Each is kept as a link in a folder of this machine: its name is the
// hidden one, and it leads to the path here.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "local_files.h"
#include "name_gate.h"
#include "news.h"
#include "remote.h"

class Misnamed {
 public:
  // `place` is as in local_files.h.
  Misnamed(Remote& remote, LocalFiles& files, News& news, NameGate& gate, const std::string& place);

  Failure Note(const std::string& path, const std::string& hidden);
  std::map<std::string, std::string> List() const;  // paths, by the hidden ones
  bool End();  // gives them the names on the remote that they have here; false while it is away

 private:
  Remote& remote_;
  LocalFiles& files_;
  News& news_;
  NameGate& gate_;
  const std::filesystem::path links_;
};
