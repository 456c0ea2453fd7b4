// Keeps what others have saved in a document from who replaces it and can't know it: because that has just come here and nobody has read
// it, or because his program has read an older version, and not this one.
//
//   saved.NoteOpened(path, program, began);         // to be read, or as the first step of replacing it
//   saved.NoteNew(path, version.time, last_open);   // it has come here
//   saved.NoteRead(path, program);
//   saved.NoteMade(program);                        // another file, or it has been cut to nothing
//
//   if (saved.TakeUnknown(path, program, began)) …  // for who replaces it, and has begun then: theirs is to be kept
//   if (saved.TakeMissed(path, program)) …          // for who writes into it; not what has just come
//
// Programs are told apart by their process, and by their session: there one may have read what the next one saves, as in a terminal. Some
// save by another one that they start, as "tee". Of those that read a file while another one has it open nobody hears. Any thread may call.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class SavedElsewhere {
 public:
  static constexpr pid_t kSystem = 0;  // as the program: nobody knows for whom

  void NoteOpened(const std::string& path, pid_t program, std::chrono::nanoseconds began);
  // Before the drive's last start, `opened` since 1970; others have saved the file since if it `is_missed`.
  void NoteEarlier(const std::string& path, pid_t program, std::chrono::nanoseconds opened, bool is_missed);
  // `saved` in nanoseconds since 1970; `last_open` is when a program here had the older one open. Without any, some may have heard that
  // there is none.
  void NoteNew(const std::string& path, int64_t saved, std::chrono::nanoseconds last_open,
               bool has_older = true);
  void NoteRead(const std::string& path, pid_t program);
  void NoteMade(pid_t program);
  void MoveFolder(const std::string& from, const std::string& to);
  void Forget(const std::string& path);

  bool Has(const std::string& path);  // something new: else nobody has to be asked for
  bool TakeUnknown(const std::string& path, pid_t program, std::chrono::nanoseconds began);
  bool TakeMissed(const std::string& path, pid_t program);

 private:
  struct Reader {
    pid_t session = 0;
    std::chrono::nanoseconds began{};   // to open it, by Now()
    std::chrono::nanoseconds opened{};  // since 1970, as `saved`
    std::chrono::nanoseconds read{};    // from its start, when last; 0 if it was only opened, as for a rename
    std::vector<pid_t> for_whom{};      // itself and its starters, where that may matter
    bool may_go_by_older = false;       // GoesByOlder: it came while it was being opened
    bool is_late = false;               // somebody else had probably saved a newer one by then
  };
  using Readers = std::map<pid_t, Reader>;

  struct New {
    std::chrono::nanoseconds since{};
    std::chrono::nanoseconds last_open{};  // 0 if long ago
    bool has_older = true;
    Readers older;  // who has read that
  };
  struct Document {
    Readers readers;          // of what is here
    std::optional<New> news;  // where that is from others, and somebody may have missed it

    Reader& Add(pid_t program);
    void EndNews();
    std::chrono::nanoseconds LastRead(pid_t program) const;  // 0 for never
    bool IsReadBy(const std::function<bool(const Reader& reader)>& is_meant) const;
    bool IsRead() const;

    // Only as long as there are news.
    bool IsMissedBy(pid_t program) const;
    bool GoesByOlder(pid_t program) const;
    bool IsMissedInMapping() const;
    bool IsOnlyReadToSave(pid_t program) const;
    bool IsReadFor(pid_t program) const;  // by itself, or by one that it has started, as a shell does
    bool MayKnowOlder(pid_t program) const;
  };
  Document& Find(const std::string& path);

  std::mutex mutex_;  // guards all below
  std::map<std::string, Document> documents_;
  std::map<pid_t, std::chrono::nanoseconds> made_;  // when last
};
