// Files below a folder by their paths, and nothing else: no name and no link leads out of it. A symbolic link at the end
// of a path is the link itself.
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <string>
#include <utility>
#include <vector>

class Descriptor {
 public:
  explicit Descriptor(int number = -1) : number_(number) {}
  ~Descriptor() {
    if (number_ >= 0) close(number_);
  }
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }

  int Get() const { return number_; }
  int Release() { return std::exchange(number_, -1); }  // the caller's to close
  bool IsOpen() const { return number_ >= 0; }

 private:
  int number_;
};

// Who serves files holds a descriptor for each that others have open, and programs begin with few.
void AllowManyDescriptors();

// A name in its folder, for the system calls that end in "at". Without the folder they fail with EBADF.
struct Place {
  // -1 when there is no folder, with the errno of that.
  template <typename Call>
  int With(Call call) const {
    return folder.IsOpen() ? call(folder.Get(), name.c_str()) : -1;
  }

  Descriptor folder;
  std::string name;
};

// For who has to look at the folder before he does something in it. errno says why a result is not open.
Descriptor OpenAt(const Place& place, int flags, mode_t mode = 0);
int Rename(const Place& from, const Place& to, unsigned flags);  // as renameat2
int Link(const Place& place, const Place& other);

class Beneath {
 public:
  explicit Beneath(const char* root);  // IsOpen tells whether it is there
  bool IsOpen() const { return root_.IsOpen(); }

  // Paths are the server's: "/" or "/folder/file". errno says why a result is not open.
  Place Find(const std::string& path) const;
  Descriptor Open(const std::string& path, int flags, mode_t mode = 0) const;
  // To write, with the folders that lead to it.
  Descriptor MakeFile(const std::string& path, mode_t mode) const;
  // -1 for a failure.
  int GetStatus(const std::string& path, struct stat* status) const;
  // For who goes by it to replace, move or delete a file: networks' file systems answer from memory, up to a minute old, until
  // somebody opens the file.
  int GetStatusNow(const std::string& path, struct stat* status) const;
  std::vector<std::string> List(const std::string& folder) const;  // names, as many as can be read
  // Permissions and times, also of a file that its owner may neither read nor change. 0 or an errno.
  int SetAttributes(const std::string& path, const struct stat& status) const;
  int Rename(const std::string& from, const std::string& to, unsigned flags = 0) const;  // as renameat2
  int Link(const std::string& path, const std::string& other) const;  // one more name, which must be free
  // S_IXGRP and S_IXOTH, as far as all folders that lead to it let these in.
  mode_t WayTo(const std::string& path) const;
  int Root() const { return root_.Get(); }
  std::string PathOf(int file) const;  // of an open one that lies beneath; else ""
  // Those that lead to it, each from the start on with the permissions that `mode_of` has for it: who once is in a folder stays in it.
  // -1 when the last one can't be made.
  int MakeFoldersTo(const std::string& path,
                    const std::function<mode_t(const std::string& folder)>& mode_of = nullptr) const;

 private:
  Descriptor root_;
};

// What a system call has come to: 0 or an errno.
inline int ErrorOf(int result) {
  return result < 0 ? errno : 0;
}

int GetStatusNow(int folder, const char* name, struct stat* status);
int GetStatusNow(int file, struct stat* status);

// What a file gets of another's permissions: it runs with its owner's rights only if the other one has the same owner.
mode_t PermissionsFor(const struct stat& file, const struct stat& other);
// All permissions, but those for the group only if that is the other's, too. Whose group nobody has set has this program's.
mode_t ForGroupOf(const struct stat& file, const struct stat& other);
// All permissions, but no new ones for those whom these don't let read.
mode_t ForReadersOf(mode_t mode);

// The same file once more, with a position and locks of its own.
Descriptor OpenAgain(const Descriptor& file, int flags);
