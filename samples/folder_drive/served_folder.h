// A folder of the machine as the application's side of a FUSE-style file system: each event becomes the system call of
// its name. Only files and folders are shown, and no link leads out of it, whoever changes the folder meanwhile.
#pragma once

#include <sys/stat.h>
#include <tarnconnect.h>

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "../memory_drive/event.h"
#include "../shared/beneath.h"
#include "told_files.h"

class ServedFolder {
 public:
  // For the volume, before it mounts. The folder can change without its knowing: it keeps no names and attributes, and
  // reads on past the end that a file had when it was opened.
  static constexpr const char* kSettings[] = {
      "MetadataCacheEnabled=False", "NonExistentFilesCacheEnabled=False", "AllowReadOutsideEof=True"};

  // `hidden` is where the volume is mounted, if that lies below the folder: it must not show itself. For everybody the system
  // judges by what is shown of a file, and else the folder itself.
  explicit ServedFolder(const std::string& root, std::string hidden = "", bool for_everybody = false)
      : files_(root.c_str()), hidden_(std::move(hidden)), is_for_everybody_(for_everybody) {}
  // The library's object whose events come here; before it mounts.
  void SetVolume(void* volume) { volume_ = volume; }
  // Changes what programs are told of a file or folder; before it mounts, too.
  void SetShown(std::function<void(struct stat*)> shown) { shown_ = std::move(shown); }
  // For a folder in which others rename: who was let in to what had a name before gets -ESTALE, not what has it now, and the system
  // looks again. Before it mounts, too.
  void ExpectRenames() { expects_renames_ = true; }

  void Handle(int32_t event_id, Event event);
  int Root() const { return files_.Root(); }  // the folder's descriptor
  static int DescriptorOf(int64_t handle);    // of a file that was opened here
  int Close(int64_t handle);                  // as the event does that ends it
  // In an event: the process that asks, or 0.
  pid_t Caller() const { return AskWho(FUSE_Method_GetOriginatorProcessId); }

 private:
  // Each returns 0 or a negative errno, Read and Write also the number of bytes.
  int Answer(int32_t event_id, Event& event);
  int Open(const std::string& path, int flags, mode_t mode, int64_t* handle);
  int Create(const std::string& path, mode_t mode, int64_t* handle);
  Descriptor TakeMade(const std::string& path);
  int Sync(const std::string& path, int64_t handle);
  int Rename(const std::string& from, const std::string& to, unsigned flags);
  int Chmod(const std::string& path, mode_t mode);
  int GetAttr(const std::string& path, Event& event);
  int ReadDir(const std::string& path, int64_t& filler_info);
  int FillDir(int64_t& filler_info, const char* name, const struct stat& status);
  int StatFS(Event& event);

  pid_t AskWho(int32_t method) const;
  pid_t CallingThread() const { return AskWho(FUSE_Method_GetOriginatorThreadId); }
  void NoteTold(const std::string& path, int64_t id);
  // ESTALE in errno where the file, or a folder on the way to it, isn't the one that was told of.
  bool IsMeant(const std::string& path, int file) const;
  Place FindIn(const std::string& path) const;
  Descriptor OpenMeant(const std::string& path, int flags) const;

  const Beneath files_;
  const std::string hidden_;
  const bool is_for_everybody_;
  bool expects_renames_ = false;
  mutable ToldFiles told_;  // only then
  void* volume_ = nullptr;
  std::function<void(struct stat*)> shown_ = [](struct stat*) {};

  std::mutex mutex_;  // guards the next one
  // Descriptors of files that the library has yet to ask about. It does that by their names, which may be others' by then.
  std::map<std::string, int> made_;
};
