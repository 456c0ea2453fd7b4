// A folder behind a cache. What was read once is read from the cache; what is written is safe there when a command has
// ended, and reaches the folder in the background. When somebody else has changed a file in the folder, its cached copy
// goes. If that has changes which still wait, both stay whole: the other one beside it, as whole_files.h says.
//
//   CachedFolder folder("/mnt/slow", "/var/tmp/slow.cache");
//   Failure failure = folder.Open();
//   if (failure.empty()) failure = folder.Put("letter.txt", "letters/1.txt");
#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "../memory_drive/event.h"
#include "backend.h"
#include "cache.h"

class CachedFolder {
 public:
  CachedFolder(const char* folder, std::string container)
      : container_(std::move(container)), backend_(folder, container_) {}
  bool IsThere() const { return backend_.IsThere(); }

  Failure Open();  // and goes on writing back
  Failure Close() { return cache_.Close(); }

  Failure Put(const std::string& file, const std::string& name);
  Failure Get(const std::string& name, const std::string& file);
  Failure Write(const std::string& name, int64_t position, const std::string& text);
  Failure Remove(const std::string& name);

  struct Entry {
    int64_t size;
    bool is_waiting;  // the folder doesn't have it like this yet
    std::string name;
  };
  Failure List(std::vector<Entry>* entries);

  Failure Behave(Answers answers, int delay = 0);
  Failure Flush();  // ends when nothing waits

 private:
  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths);
  void OnRead(Event event);
  void OnWrite(Event event);
  void OnPurge(Event event);
  int Miss(const std::string& name);
  int Replace(const std::string& name);
  void SetRemoved(const std::string& name);
  Failure RemoveKnown(const std::string& name);

  // Does some work on a file that the cache has open meanwhile.
  template <typename Work>
  Failure WithFile(const std::string& name, bool may_be_new, Work work);
  Failure OpenFile(const std::string& name, bool may_be_new);
  Failure CloseFile(const std::string& name);
  Failure WriteBack(const std::string& name);

  using Taker = std::function<int(const char* bytes, size_t count)>;  // 0 or an errno
  Failure ReadAll(const std::string& name, const Taker& take);

  KnownVersions Known(const std::string& name);
  bool HasChanges(const std::string& name);
  bool HasOtherSize(const std::string& name);
  Failure SendSize(const std::string& name);

  std::mutex replacing_;  // guards the name, and is held while a file takes its place
  std::string removed_;   // no file takes this one

  const std::string container_;
  Backend backend_;
  Cache cache_{&OnEvent, Address(this)};
};
