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
#include <map>
#include <mutex>
#include <string>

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
  void Forget(const std::string& path);

  bool Has(const std::string& path);  // something new: else nobody has to be asked for
  bool TakeUnknown(const std::string& path, pid_t program, std::chrono::nanoseconds began);
  bool TakeMissed(const std::string& path, pid_t program);

 private:
  struct Reader {  // of the older version
    pid_t session = 0;
    std::chrono::nanoseconds began{};   // to open it, by Now()
    std::chrono::nanoseconds opened{};  // since 1970, as `saved`
    bool has_read = false;              // from its start; a rename opens it, too
    bool is_late = false;               // a newer one was probably saved by then
    std::chrono::nanoseconds read{};    // the newer one, too
    bool session_knows = false;
    bool is_told = false;     // a program that it has started has read the newer one
    bool is_unheard = false;  // it may have read the older one beside another program
  };
  using Readers = std::map<pid_t, Reader>;
  struct New {
    std::chrono::nanoseconds since{};
    std::chrono::nanoseconds last_open{};  // 0 if long ago
    bool has_older = true;
    bool is_read = false;
    Readers missed_by;
    bool IsMissedBy(pid_t program) const;
    bool MayBeMissedBy(pid_t program) const;  // nobody has heard of it
  };

  std::chrono::nanoseconds BeganToOpen(const std::string& path, pid_t program) const;
  void KeepReaders(const std::string& path, pid_t program, const New& before);

  std::mutex mutex_;  // guards all below
  std::map<std::string, Readers> opened_;
  std::map<std::string, New> new_;
  std::map<pid_t, std::chrono::nanoseconds> made_;  // when last
};
