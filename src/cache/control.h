// What an open cache does by itself, about once a second: it writes back by the flush policy, deletes closed files that are
// due, keeps the container below its size limit and open files below theirs, and reports its status. The application is
// asked before a file is written back or purged.
//
//   CacheControl control(engine);
//   if (int error = control.Start()) return error;
//   control.StartCleanup(0);                                // any thread
//   …
//   int last_error = control.Stop();
#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "cache/base/task_pool.h"

namespace tarn {

class CachedFile;
class CacheEngine;
struct FileFacts;

class CacheControl {
 public:
  explicit CacheControl(CacheEngine& engine) : engine_(engine) {}

  [[nodiscard]] int Start();
  [[nodiscard]] int Stop();  // returns the last failure since errors were reset

  // Deletes closed files that weren't used for so many hours, and have nothing that the backend lacks.
  void StartCleanup(int32_t hours);
  void CancelCleanup();

  void ResetError() { ++resets_; }  // what Stop would return by now

 private:
  using FilePtr = std::shared_ptr<CachedFile>;
  static constexpr int32_t kNoCleanup = -1;
  struct Pass;
  struct Leaving {
    int64_t turn;  // the smallest first
    std::weak_ptr<CachedFile> file;
  };

  int Run(CancelToken& token);
  void ReportStatus();

  // Does what is due. `is_again` asks for the next one at once: a pass asks for one file, and deletes it.
  [[nodiscard]] int LookAround(bool is_hourly, CancelToken& token, bool* is_again);
  void ChooseFiles(Pass& pass);  // one look at those that something may be due for
  void Choose(const FilePtr& file, Pass& pass);
  std::optional<int64_t> TurnToGo(const FilePtr& file, const FileFacts& facts, const Pass& pass) const;
  FilePtr TakeNextToGo(const Pass& pass);
  void NoteNextLook(CachedFile& file, const FileFacts& facts, const Pass& pass) const;
  bool FlushesByItself() const;
  bool IsDueForFlush(CachedFile& file, const FileFacts& facts, uint64_t tick) const;
  bool IsDueForDeletion(CachedFile& file, const FileFacts& facts, const Pass& pass) const;
  [[nodiscard]] int FlushChosen(const Pass& pass);
  [[nodiscard]] int DeleteChosen(const Pass& pass, bool* is_handled, bool* is_next_due);
  [[nodiscard]] int TrimChosen(const Pass& pass);
  int32_t AskBeforePurge(CachedFile& file) const;  // seconds to wait

  CacheEngine& engine_;
  std::shared_ptr<CancelToken> token_;
  TaskPool::TaskPtr task_;
  std::atomic<int32_t> cleanup_{kNoCleanup};
  std::atomic<int> resets_{0};

  // The task's own. Counting waits for the disk, so it is done again only when the files deleted since may have sufficed.
  int64_t surplus_ = 0;

  // What may go, as the last look found it. Until the next one, a second later, files go without another: if each one that goes
  // cost a look at all that stay, a large cache would fill the disk faster than it makes room. The task's own.
  std::deque<Leaving> leaving_;
  uint64_t next_choice_ = 0;  // tick

  // Of files that could not be deleted, until when they are passed over: ticks. The task's own.
  std::map<std::weak_ptr<CachedFile>, uint64_t, std::owner_less<>> passed_over_;
};

}  // namespace tarn
