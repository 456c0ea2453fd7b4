// Others who come to see a document by a move, or by its folder's permissions, mustn't find what was taken out of it before: the remote
// hears of both at once, but of the text later.
//
//   older_texts.SendBeforeMove(from, to, is_missed, replaces);
//   …  // the move
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "delivery.h"

class OlderTexts {
 public:
  OlderTexts(const Remote& remote, LocalFiles& files, const News& news, Delivery& delivery)
      : remote_(remote), files_(files), news_(news), delivery_(delivery) {}

  // They wait some seconds at most, and only when this lets more people in: a file's own permissions go along with its text. Or when it
  // `replaces` another file, which would for a while hold what this one did before it was changed, as an editor's backup. Or, with
  // `is_missed`, when the others have just lost what had the new name: they would find a new version of a folder empty.
  void SendBeforeMove(const std::string& from, const std::string& to, bool is_missed, bool replaces);
  void SendBeforeChmod(const std::string& path, mode_t mode);
  // As long as the remote is away they can't go before. So they do once it is back: for each folder of which it has yet to hear.
  void SendFirst(const std::string& folder);
  // At once, whoever has them open, and waits as long. What the remote doesn't have at all is nothing older.
  enum Which { kOlder, kAll };
  void Send(const std::string& path, Which which = kOlder);
  // The same for these files, new ones too. Nobody waits for one that can't arrive now: that is what `gives_up` says.
  using GivesUp = std::function<bool(const std::string& path)>;
  void Send(
      std::vector<std::string> files, std::chrono::seconds longest = std::chrono::seconds(10),
      const GivesUp& gives_up = [](const std::string&) { return false; });

 private:
  mode_t LetIn(const std::string& path) const;
  void Find(const std::string& path, Which which, std::vector<std::string>* found);
  void Hide(const std::string& path) const;

  const Remote& remote_;
  LocalFiles& files_;
  const News& news_;
  Delivery& delivery_;
};
