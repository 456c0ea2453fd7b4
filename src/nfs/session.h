// A client's connection without its socket: bytes in, replies out. A client that takes its replies slowly is not read any
// further until it has them, and holds up nobody else.
//
//   if (!session.Receive(bytes)) …                      // it sends no calls, or its client has left it: end the connection
//   if (!session.ReadyToSend()) …                       // the other side takes data again
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "nfs/operations/compound.h"
#include "nfs/wire/record.h"

namespace tarn::nfs {

class NfsPeer {
 public:
  // Takes what it can of a reply, and says how many bytes. The rest is offered again with ReadyToSend.
  virtual size_t SendReply(ByteView reply) = 0;
  // Whether it has had all that was sent.
  virtual bool HasAllReplies() = 0;

 protected:
  ~NfsPeer() = default;
};

class NfsSession {
 public:
  NfsSession(NfsPeer& peer, NfsService& service, int32_t connection_id, uint32_t connection_uid, bool verbose)
      : peer_(peer), context_(service, connection_id, connection_uid, verbose) {}

  bool Receive(ByteView bytes);  // false: the connection has to end
  bool ReadyToSend();
  bool IsSending() const { return !unsent_.empty(); }

  Nfs4CompoundContext& Context() { return context_; }

 private:
  bool Process(ByteView bytes);
  void Send();

  NfsPeer& peer_;
  Nfs4CompoundContext context_;
  RecordReader records_;
  ByteView unsent_;            // of the context's reply
  std::string held_;           // came while a reply was on its way
  bool is_answering_ = false;  // an event may bring more data of this very connection
};

}  // namespace tarn::nfs
