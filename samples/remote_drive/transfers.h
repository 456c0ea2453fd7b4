// Answers the cache: its reads and writes go to the remote, and it hears when a file has to wait or to stay.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "../memory_drive/event.h"
#include "comparison.h"
#include "delivery.h"
#include "local_files.h"
#include "name_gate.h"
#include "news.h"
#include "pieces.h"
#include "read_ahead.h"
#include "remote.h"
#include "turns.h"

class Transfers {
 public:
  static constexpr char kIncomplete[] = "incomplete";  // in the names of files whose rest nobody has any more

  Transfers(Remote& remote, LocalFiles& files, News& news, NameGate& gate, ReadAhead& ahead,
            Delivery& delivery, Pieces& pieces, Turns& turns, Comparison& comparison)
      : remote_(remote),
        files_(files),
        news_(news),
        gate_(gate),
        ahead_(ahead),
        delivery_(delivery),
        pieces_(pieces),
        turns_(turns),
        comparison_(comparison) {}

  void OnCacheEvent(int32_t event_id, Event event);

  // Files of which the remote no longer has the version that was asked for.
  std::set<std::string> Outdated();
  bool ForgetOutdated(const std::string& path);  // whether it was one
  std::set<std::string> TakeWaiting();           // journals whose databases have gone now, and the other way round
  void ForgetFailures(const std::string& path);  // the file is deleted
  bool HasFailed(const std::string& path);       // when it was sent last

 private:
  void OnRead(Event event);
  void OnWrite(Event event);
  void OnFlush(Event event);
  void OnPurge(Event event);
  int Receive(const std::string& path, Event& event, int64_t* read);  // 0 or an errno, like the next one
  int Send(const std::string& path, Event& event);
  bool MayJournalGo(const std::string& path, std::string_view start);  // with what it begins with
  bool MayArrive(const std::string& path);
  int SendBytes(const std::string& path, int64_t position, const char* bytes, int64_t count);

  Remote& remote_;
  LocalFiles& files_;
  News& news_;
  NameGate& gate_;
  ReadAhead& ahead_;
  Delivery& delivery_;
  Pieces& pieces_;
  Turns& turns_;
  Comparison& comparison_;

  std::atomic<int64_t> at_once_ = 1 << 20;  // bytes that are sent

  std::mutex mutex_;  // guards all below
  std::set<std::string> outdated_;
  std::set<std::string> copies_, waiting_;  // of journals
  struct Failures {
    int in_a_row = 0;
    int waited_for = 0;       // of them
    bool is_refused = false;  // by the remote: else there was no room here
  };
  std::map<std::string, Failures> failed_writes_;
  std::set<std::string> refused_;  // of which the terminal has heard
};
