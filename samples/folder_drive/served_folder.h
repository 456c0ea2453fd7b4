// A folder of the machine as the application's side of a FUSE-style file system: each event becomes the system call of
// its name. Only files and folders are shown; links would lead out of it.
#pragma once

#include <tarnconnect.h>

#include <string>

#include "../memory_drive/event.h"

class ServedFolder {
 public:
  // For the volume, before it mounts. The folder can change without its knowing: it keeps no names and attributes, and
  // reads on past the end that a file had when it was opened.
  static constexpr const char* kSettings[] = {
      "MetadataCacheEnabled=False", "NonExistentFilesCacheEnabled=False", "AllowReadOutsideEof=True"};

  explicit ServedFolder(std::string root) : root_(std::move(root)) {}
  // The library's object whose events come here; before it mounts.
  void SetVolume(void* volume) { volume_ = volume; }

  void Handle(int32_t event_id, Event event);

 private:
  // Each returns 0 or a negative errno, Read and Write also the number of bytes.
  int Answer(int32_t event_id, Event& event);
  int GetAttr(const std::string& path, Event& event);
  int ReadDir(const std::string& path, int64_t& filler_info);
  int FillDir(int64_t& filler_info, const char* name, const struct stat& status);
  int StatFS(Event& event);

  std::string PathOf(const Event& event, int i) const { return root_ + event.Text(i); }

  const std::string root_;
  void* volume_ = nullptr;
};
