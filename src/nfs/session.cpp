/*
 * Feeds received bytes to the record reader, has each complete record answered, and sends the
 * reply. While a call is being answered or its reply is unfinished, new bytes wait in held_, so
 * calls are answered in the order they came. ReadyToSend sends the rest, then goes on with what
 * was held.
 */
#include "nfs/session.h"

#include <new>
#include <utility>

namespace tarn::nfs {

// Without memory a part of the stream is lost. The client goes on by another connection, where it repeats its calls.
bool NfsSession::Receive(ByteView bytes) try {
  const auto length = static_cast<int64_t>(bytes.size());
  context_.Log("feed data : ", length);
  bool is_valid = true;
  if (is_answering_ || IsSending())
    held_.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  else
    is_valid = Process(bytes);
  context_.Log("exit feed data : ", length);
  return is_valid;
} catch (const std::bad_alloc&) {
  return false;
}

bool NfsSession::ReadyToSend() try {
  // This came in the middle of an answer: the Process that is running sends the reply itself and
  // then takes what was held.
  if (is_answering_) return true;
  if (IsSending()) {
    context_.Log("OK, wouldblock resumed");
    Send();
  }
  return IsSending() || Process({});
} catch (const std::bad_alloc&) {
  return false;
}

bool NfsSession::Process(ByteView bytes) {
  std::string held;
  for (;;) {
    while (!bytes.empty() && !IsSending()) {
      bytes = bytes.subspan(records_.Take(bytes));
      if (records_.IsTooLong()) return false;
      if (!records_.IsComplete()) continue;
      const OwnedPtrList record = records_.Next();
      if (context_.IsLate(record)) return false;
      is_answering_ = true;
      unsent_ = context_.Answer(record, peer_.HasAllReplies());
      is_answering_ = false;
      if (unsent_.empty()) continue;
      context_.LogSending(false);
      Send();
    }
    if (IsSending()) {  // what is left comes before what has arrived meanwhile
      held_.insert(0, reinterpret_cast<const char*>(bytes.data()), bytes.size());
      return true;
    }
    if (held_.empty()) return true;
    // The bytes move to a local string because Receive may append to held_ during an answer, which
    // could leave a view of it dangling.
    held = std::exchange(held_, {});
    bytes = BytesOf(held);
  }
}

void NfsSession::Send() {
  const size_t sent = peer_.SendReply(unsent_);
  unsent_ = unsent_.subspan(sent);
  if (IsSending())
    context_.Log("sending response wouldblock bytesSent = ", static_cast<int64_t>(sent));
  else
    context_.LogSending(true);
}

}  // namespace tarn::nfs
