// When others put a folder for all in a private one's place, what was in that may still be here for a while, and programs save it. So the
// drive's stays private until all in it was compared with the new one. For one thread.
//
//   folders.BeginListing();  …
//   if (folders.HasOldFiles("/letters", there.number)) …   // it has just taken the name
//   folders.EndComparison("/letters");                     // all in it is the new one's
#pragma once

#include <cstdint>
#include <map>
#include <string>

class ExchangedFolders {
 public:
  void BeginListing() { ++listings_; }
  bool HasOldFiles(const std::string& folder, uint64_t number) {
    Exchanged& exchanged = all_[folder];
    if (exchanged.number != number) exchanged = {number, listings_, true};
    return exchanged.has_old_files;
  }
  void EndComparison(const std::string& folder) {
    const auto found = all_.find(folder);
    // What was listed together with the folder itself may have been the old one's.
    if (found != all_.end() && found->second.seen < listings_) found->second.has_old_files = false;
  }

 private:
  struct Exchanged {
    uint64_t number = 0;
    int seen = 0;  // with which listing
    bool has_old_files = false;
  };
  std::map<std::string, Exchanged> all_;
  int listings_ = 0;
};
