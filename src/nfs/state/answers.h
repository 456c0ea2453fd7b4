// The answers of the last day, as far as there is room. When a connection ends, its client can't know which of its calls were
// done, and sends those without an answer again by the next one. Done twice, a removal takes the file that somebody else has
// made in between. Those were its last ones, which others' calls don't push out, however many they send meanwhile.
//
//   if (const NfsAnswer* known = answers.Find(call)) …         // done before
//   const NfsAnswers::Begun begun(answers, call);              // until it is answered
//   answers.Keep(call, connection_uid, client, state, reply);
//
// Clients choose the numbers of their calls freely, and use them again. So a call is known by all its bytes.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "netlib/base/bytes/byte_view.h"
#include "nfs/state/state.h"

namespace tarn::nfs {

struct NfsAnswer {
  std::string call;
  uint32_t connection_uid = 0;
  NfsState::ClientPtr client;  // null: unknown
  std::string state;           // the id of the open or lock that it gives: of no use when that has ended
  std::string reply;
  uint64_t time = 0;
};

class NfsAnswers {
 public:
  static constexpr uint64_t kMillis = 86'400'000;
  static constexpr uint64_t kMillisOfUnknown = 300'000;  // who may be others, with the same numbers
  static constexpr uint64_t kMillisUntilCut =
      10'000;  // a tunnel may take answers and lose them, while calls still come
  static constexpr size_t kMostOfConnection = 250;  // more than a client has under way
  static constexpr size_t kMostBytes = 0x1000000;

  // A call that is being answered. Meanwhile an event may let others run.
  class Begun {
   public:
    Begun(NfsAnswers& answers, const std::string& call);
    ~Begun() { answers_.begun_.pop_back(); }
    Begun(const Begun&) = delete;
    Begun& operator=(const Begun&) = delete;

    bool IsFirst() const { return is_first_; }  // false: it is being answered already

   private:
    NfsAnswers& answers_;
    bool is_first_ = true;
  };

  const NfsAnswer* Find(const std::string& call) const;  // null
  // Unless there is no memory for it.
  void Keep(const std::string& call, uint32_t connection_uid, const NfsState::ClientPtr& client,
            const std::string& state, ByteView reply);
  void NoteCall(uint32_t connection_uid,
                bool has_all_answers);  // each; whether its sender has had all before it
  // Whether the client went on for a while by the same connection, or has used what a later answer gave: then it has had this one,
  // too. It doesn't repeat the call, but was set back in time (a virtual machine's snapshot), and does the same again.
  bool HasArrived(const NfsAnswer& answer) const;
  void ForgetConnection(uint32_t connection_uid);
  void Forget(uint64_t now);  // what is too old, or too much: then the older half

 private:
  using List = std::list<NfsAnswer>;
  struct Sender {
    List answers;  // the oldest first
    uint64_t last_call = 0;
    uint64_t last_had_all = 0;  // when a call came that didn't cross with an answer
  };

  static size_t SizeOf(const NfsAnswer& answer);
  void Remove(List::iterator answer);
  void ForgetHeard();

  std::unordered_map<uint32_t, Sender> by_connection_;
  std::unordered_map<std::string_view, List::iterator> by_call_;
  size_t bytes_ = 0;
  std::vector<std::string_view> begun_;
};

}  // namespace tarn::nfs
