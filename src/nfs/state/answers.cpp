/*
 * Stores each connection's answers in a list, oldest first, with an index by call whose keys are
 * views into the list's entries. Keep adds an entry, and Remove takes one out, so that index,
 * lists and bytes_ stay in step. Beyond the size limit, answers that a client's later connection
 * has made needless go first, then the oldest.
 */
#include "nfs/state/answers.h"

#include <algorithm>
#include <new>

#include "platform/clock/times.h"

namespace tarn::nfs {

NfsAnswers::Begun::Begun(NfsAnswers& answers, const std::string& call) : answers_(answers) {
  // Searched before the call is added, or it would find itself. Only a view is kept, so the string
  // must outlive this object, and the last begun must end first.
  is_first_ = std::ranges::find(answers.begun_, call) == answers.begun_.end();
  answers.begun_.push_back(call);
}

const NfsAnswer* NfsAnswers::Find(const std::string& call) const {
  const auto found = by_call_.find(call);
  return found != by_call_.end() ? &*found->second : nullptr;
}

void NfsAnswers::Keep(const std::string& call, uint32_t connection_uid, const NfsState::ClientPtr& client,
                      const std::string& state, ByteView reply) try {
  const uint64_t now = platform::GetTickCount64();
  if (const auto known = by_call_.find(call); known != by_call_.end()) Remove(known->second);
  List& own = by_connection_[connection_uid].answers;
  // If memory runs out before the splice, the new entry goes away uncounted. The splice allocates
  // nothing and leaves the iterator in the index valid.
  List added;
  added.push_back({call, connection_uid, client, state, std::string(reply.begin(), reply.end()), now});
  by_call_.emplace(added.front().call, added.begin());
  bytes_ += SizeOf(added.front());
  own.splice(own.end(), added);
  if (own.size() > kMostOfConnection) Remove(own.begin());
  if (bytes_ > kMostBytes) Forget(now);
} catch (const std::bad_alloc&) {
}

void NfsAnswers::NoteCall(uint32_t connection_uid, bool has_all_answers) {
  const auto found = by_connection_.find(connection_uid);
  if (found == by_connection_.end()) return;
  Sender& sender = found->second;
  sender.last_call = platform::GetTickCount64();
  if (has_all_answers) sender.last_had_all = sender.last_call;
}

bool NfsAnswers::HasArrived(const NfsAnswer& answer) const {
  std::vector<std::string_view> given;
  const Sender& sender = by_connection_.at(answer.connection_uid);
  if (sender.last_had_all >= answer.time + kMillisUntilCut) return true;
  // Starts at the answer itself, whose state is added only after its own call was searched. So it
  // takes a later call to show that the client has the state.
  for (auto next = by_call_.at(answer.call); next != sender.answers.end(); ++next) {
    const std::string& call = next->call;
    if (std::ranges::any_of(given, [&](std::string_view state) { return call.find(state) != call.npos; }))
      return true;
    if (!next->state.empty()) given.push_back(next->state);
  }
  return false;
}

void NfsAnswers::ForgetConnection(uint32_t connection_uid) {
  List& answers = by_connection_.at(connection_uid).answers;
  while (!answers.empty()) Remove(answers.begin());
}

// Who has come by a later connection has asked again for what he hadn't heard by the one before.
void NfsAnswers::ForgetHeard() {
  std::unordered_map<const NfsClient*, uint64_t> last_begun;
  const auto begun_of = [&](const Sender& sender) -> uint64_t& {
    return last_begun[sender.answers.back().client.get()];
  };
  std::erase_if(by_connection_, [](const auto& connection) { return connection.second.answers.empty(); });
  for (const auto& [connection, sender] : by_connection_)
    begun_of(sender) = std::max(begun_of(sender), sender.answers.front().time);
  // Unknown clients share the null key but may be different ones, so none of their connections
  // counts as replaced by another.
  last_begun[nullptr] = 0;
  for (const auto& [connection, sender] : by_connection_) {
    // If a connection was last heard at 900 and the client's newest one has its oldest answer from
    // 1000, the earlier one is forgotten; last heard at 1100, it stays.
    const uint64_t ended = std::max(sender.answers.back().time, sender.last_call);
    if (ended < begun_of(sender)) ForgetConnection(connection);
  }
}

void NfsAnswers::Forget(uint64_t now) {
  if (bytes_ > kMostBytes) ForgetHeard();
  const size_t most = bytes_ > kMostBytes ? kMostBytes / 2 : kMostBytes;
  const auto forget = [&](uint64_t age) {
    for (auto& [connection, sender] : by_connection_)
      while (!sender.answers.empty() && now - sender.answers.front().time >= age)
        Remove(sender.answers.begin());
  };
  uint64_t age = kMillis;
  // Tries a day, then half a day and so on, until few enough bytes are left. At age 0 everything
  // goes, so the loop ends.
  for (forget(age); bytes_ > most; forget(age)) age /= 2;
  std::erase_if(by_connection_, [](const auto& connection) { return connection.second.answers.empty(); });
}

size_t NfsAnswers::SizeOf(const NfsAnswer& answer) {
  constexpr size_t kIndex = 64;
  return sizeof answer + answer.call.size() + answer.reply.size() + kIndex;
}

void NfsAnswers::Remove(List::iterator answer) {
  bytes_ -= SizeOf(*answer);
  // The key is a view into the entry, so the index has to let go of it before the list does.
  by_call_.erase(answer->call);
  by_connection_[answer->connection_uid].answers.erase(answer);
}

}  // namespace tarn::nfs
