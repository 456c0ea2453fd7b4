#include "nfs/state/answers.h"

#include <algorithm>
#include <new>

#include "platform/clock/times.h"

namespace tarn::nfs {

NfsAnswers::Begun::Begun(NfsAnswers& answers, const std::string& call) : answers_(answers) {
  is_first_ = std::ranges::find(answers.begun_, call) == answers.begun_.end();
  answers.begun_.push_back(call);
}

const NfsAnswer* NfsAnswers::Find(const std::string& call) const {
  const auto found = by_call_.find(call);
  return found != by_call_.end() ? &*found->second : nullptr;
}

void NfsAnswers::Keep(const std::string& call, uint32_t connection_uid, const NfsState::ClientPtr& client,
                      bool gives_state, ByteView reply) try {
  const uint64_t now = platform::GetTickCount64();
  if (const auto known = by_call_.find(call); known != by_call_.end()) Remove(known->second);
  List added;
  added.push_back({call, connection_uid, client, gives_state, std::string(reply.begin(), reply.end()), now});
  by_call_.emplace(added.front().call, added.begin());
  bytes_ += SizeOf(added.front());
  answers_.splice(answers_.end(), added);
  Forget(now);
} catch (const std::bad_alloc&) {
}

void NfsAnswers::Forget(uint64_t now) {
  while (!answers_.empty() && (bytes_ > kMostBytes || now - answers_.front().time >= kMillis))
    Remove(answers_.begin());
}

size_t NfsAnswers::SizeOf(const NfsAnswer& answer) {
  constexpr size_t kIndex = 64;
  return sizeof answer + answer.call.size() + answer.reply.size() + kIndex;
}

void NfsAnswers::Remove(List::iterator answer) {
  bytes_ -= SizeOf(*answer);
  by_call_.erase(answer->call);
  answers_.erase(answer);
}

}  // namespace tarn::nfs
