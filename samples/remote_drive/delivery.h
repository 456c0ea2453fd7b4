// Brings to the remote what was changed here: the end of each file that is sent, and the news (news.h).
//
//   int error = delivery.Change(path, [&] { return remote.Send(path, position, bytes, count); });
//   if (error == 0 && is_last) error = delivery.End(path);
//   …
//   for (const std::string& told : news.Paths()) delivery.TellNews(told);
//
// A file there that is neither the one that was known here nor the one that was sent last gets a name beside its own
// (whole_files.h). Results are 0 or an errno. Any thread may call.
#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>

#include "local_files.h"
#include "name_gate.h"
#include "news.h"
#include "read_ahead.h"
#include "remote.h"

class Delivery {
 public:
  Delivery(Remote& remote, LocalFiles& files, News& news, NameGate& gate, NameGate& writing, ReadAhead& ahead)
      : remote_(remote), files_(files), news_(news), gate_(gate), writing_(writing), ahead_(ahead) {}

  // Calls change(), again if a folder refuses it that is unwritable only by what was done here. For who has passed the gate, as End.
  int Change(const std::string& path, const std::function<int()>& change);
  int End(const std::string& path);  // all of it was sent: it takes its name there
  // For who has put a database's journal back into that, and deletes it: there it stays until the database has arrived. False for others.
  bool LeaveJournal(const std::string& path);
  void TellNews(const std::string& path);
  // Those that were set here, to whichever file is there, but for what they give to others: that one may hold what is to go from the
  // text before, or what a colleague has just made private. EACCES for none.
  int TellPermissions(const std::string& path);

 private:
  int MakeFolder(const std::string& path);
  // What the file there may have of its permissions: those who can't reach it here get none.
  mode_t ForThoseHere(const std::string& path);
  bool HasSentAll(const std::string& path);
  void ForgetLeftJournals(const std::string& database);
  int RememberSent(const std::string& path, const KnownVersions& known);
  void KeepNews(News::Item news, int error);
  int Tell(const std::string& path, News::Kind kind);
  int SendWhole(const std::string& path);

  Remote& remote_;
  LocalFiles& files_;
  News& news_;
  NameGate& gate_;
  NameGate& writing_;
  ReadAhead& ahead_;
  NameGate making_;  // folders

  std::mutex mutex_;  // guards the next one
  std::set<std::string> left_journals_;
};
