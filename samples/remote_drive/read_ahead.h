// Reads small files. Programs that go through a folder read one after another, and each would take a round trip: those that
// come next are fetched at once, and kept in memory until they are read or something on the remote changes.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "name_gate.h"
#include "remote.h"

class ReadAhead {
 public:
  static constexpr int64_t kLargest = 64 << 10;

  // `names` has the files in the order in which programs see them.
  using IsHere = std::function<bool(const std::string& path)>;  // needn't be fetched
  ReadAhead(const Remote& remote, const Beneath& names, NameGate& gate, IsHere is_here)
      : remote_(remote), names_(names), gate_(gate), is_here_(std::move(is_here)) {}

  // As Remote::Read.
  int Read(const std::string& path, int64_t position, char* buffer, int64_t count, int64_t* read,
           Version* version, bool* may_go_on);
  void Forget();  // after each change on the remote

 private:
  std::vector<std::string> FindNext(const std::string& last, const std::string& path) const;
  void FetchNext(const std::string& last, const std::string& path, const std::stop_token& end);
  void Fetch(const std::string& path);

  const Remote& remote_;
  const Beneath& names_;
  NameGate& gate_;
  const IsHere is_here_;

  std::mutex mutex_;  // guards all below
  std::string last_;  // that was read
  struct File {
    std::string bytes;
    Version version;
  };
  std::map<std::string, File> files_;
  int changes_ = 0;
  bool is_fetching_ = false;
  std::jthread thread_;
};
