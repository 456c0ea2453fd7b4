// The remote: here a folder that answers slowly, and that is out of reach while a file named ".offline" lies in it. Put your
// own protocol in its place. Paths are those of the drive. Results are 0 or an errno. Any thread may call.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>
#include <vector>

#include "../shared/beneath.h"

struct FolderEntry {
  std::string name;
  struct stat status;  // of a file or a folder
};
int ListFolder(const Beneath& files, const std::string& folder, std::vector<FolderEntry>* entries);

class Remote {
 public:
  Remote(const char* folder, int round_trip) : files_(folder), round_trip_(round_trip) {}  // milliseconds
  bool IsThere() const;

  int List(const std::string& folder, std::vector<FolderEntry>* entries) const;
  int Read(const std::string& path, int64_t position, char* buffer, int64_t count, int64_t* read) const;
  // Makes the file, with its folders. It has this size afterwards.
  int Write(const std::string& path, int64_t size, int64_t position, const char* bytes, int64_t count) const;
  bool Has(const std::string& path) const;
  int SetAttributes(const std::string& path, const struct stat& status) const;  // permissions and times
  int MakeFolder(const std::string& path) const;                                // with those that lead to it
  // What isn't there is no failure of these two.
  int Remove(const std::string& path) const;
  // With the folders that lead to the new name.
  int Rename(const std::string& from, const std::string& to) const;

 private:
  int Ask() const;  // one round trip

  const Beneath files_;
  const int round_trip_;
};
