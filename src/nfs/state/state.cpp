#include "nfs/state/state.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "nfs/wire/status.h"

namespace tarn::nfs {

namespace {

// The 12 bytes of a state id: the server's run, the connection of a lock (0 for an open), a number.
constexpr size_t kRun = 0, kConnection = 4, kNumber = 8;

void MoveIf(NfsState::Opens& from, NfsState::Opens* to, auto&& matches) {
  for (auto next = from.begin(); next != from.end();)
    if (auto open = next++; matches(*open)) to->splice(to->end(), from, open);
}

}  // namespace

// Clients

NfsState::ClientPtr NfsState::Enter(const std::string& name, const std::string& address,
                                    const Verifier& verifier, uint64_t id, uint64_t now) {
  constexpr uint64_t kShortestRestart = 5000;
  ClientPtr client;
  for (const auto& [known_id, known] : clients_) {
    if (known->name != name) continue;
    const bool is_alive = known->IsConnected() && now - known->last_seen < kShortestRestart;
    if (known->verifier == verifier)
      client = known;
    else
      known->is_lost = known->address == address && !is_alive;
  }
  EndLost();
  const auto is_taken = [&](const ClientPtr& other) { return other != nullptr && other != client; };
  while (is_taken(Find(id))) ++id;
  if (client == nullptr) client = std::make_shared<NfsClient>();
  clients_[id] = client;
  if (client->id != id) clients_.erase(client->id);
  client->id = id;
  client->name = name;
  client->address = address;
  client->verifier = verifier;
  return client;
}

NfsState::ClientPtr NfsState::Find(uint64_t id) const {
  auto found = clients_.find(id);
  return found != clients_.end() ? found->second : nullptr;
}

NfsState::ClientPtr NfsState::FindNamed(const std::string& name, const std::string& address) const {
  const auto found = std::ranges::find_if(clients_, [&](const auto& entry) {
    return entry.second->name == name && entry.second->address == address;
  });
  return found != clients_.end() ? found->second : nullptr;
}

NfsState::ClientPtr NfsState::ClientOf(const FilePtr& file, const StateId& state) const {
  auto locked = connections_.find(LoadBig<uint32_t>(&state.other[kConnection]));
  if (locked != connections_.end()) return locked->second;
  auto found = opens_.find(file.get());
  if (found == opens_.end()) return nullptr;
  for (const NfsOpen& open : found->second)
    if (open.state.other == state.other) return open.client;
  return nullptr;
}

NfsState::ClientPtr NfsState::ClientAt(uint32_t connection_uid) const {
  const auto found = connections_.find(connection_uid);
  return found != connections_.end() ? found->second : nullptr;
}

void NfsState::Expire(uint64_t now) {
  bool is_any_lost = false;
  for (const auto& [id, client] : clients_) {
    const uint64_t since = std::max(client->last_seen, client->first_ended);
    client->is_lost = !client->IsConnected() && now - since >= kLeaseMillis;
    is_any_lost |= client->is_lost;
  }
  if (is_any_lost) EndLost();
}

bool NfsState::LoseSilent(uint64_t id, uint64_t now) {
  constexpr uint64_t kBetween = 10'000;
  const ClientPtr client = Find(id);
  if (client == nullptr || now - client->last_seen < kLeaseMillis) return false;
  if (client->found_silent <= client->last_seen) client->found_silent = now;
  if (now - client->found_silent < kBetween) return false;
  Lose(client);
  return true;
}

void NfsState::Lose(const ClientPtr& client) {
  client->is_lost = true;
  EndLost();
}

void NfsState::EndLost() {
  for (auto next = opens_.begin(); next != opens_.end();) {
    MoveIf(next->second, &lost_, [](const NfsOpen& open) { return open.client->is_lost; });
    next = next->second.empty() ? opens_.erase(next) : std::next(next);
  }
  std::erase_if(clients_, [](const auto& entry) { return entry.second->is_lost; });
}

// Opens

bool NfsState::IsShareDenied(const FilePtr& file, const ClientPtr& client, const std::string* owner,
                             uint32_t access, uint32_t deny, uint64_t now) {
  for (;;) {
    auto found = opens_.find(file.get());
    if (found == opens_.end()) return false;
    auto collides = [&](const NfsOpen& open) {
      bool is_own = open.client == client && (owner == nullptr || open.owner == *owner);
      return !is_own && ((open.share_deny & access) != 0 || (open.share_access & deny) != 0);
    };
    auto other = std::find_if(found->second.begin(), found->second.end(), collides);
    if (other == found->second.end()) return false;
    if (other->client == client || now - other->client->last_seen < kLeaseMillis) return true;
    Lose(other->client);
  }
}

StateId NfsState::Open(const FilePtr& file, const ClientPtr& client, const std::string& owner,
                       uint32_t access, uint32_t deny) {
  // First: should there be no memory for it, an empty list would make the file count as open.
  Opens added = {{client, owner, file, NewStateId(0), 0, 0, 0}};
  Opens& opens = opens_[file.get()];
  auto known = std::find_if(opens.begin(), opens.end(), [&](const NfsOpen& open) {
    return open.client == client && open.owner == owner;
  });
  if (known == opens.end()) {
    known = added.begin();
    opens.splice(opens.end(), added);
  } else {
    ++known->state.seqid;
  }
  known->share_access |= access;
  known->share_deny |= deny;
  if (known->share_deny != 0) known->denial = client->denial;
  ++known->times;
  return known->state;
}

NfsOpen* NfsState::FindOpen(const FilePtr& file, const StateId& state) {
  auto found = opens_.find(file.get());
  if (found == opens_.end()) return nullptr;
  for (NfsOpen& open : found->second)
    if (open.state.other == state.other) return &open;
  return nullptr;
}

StateId NfsState::FindOpenId(const FilePtr& file, const StateId& state, const ClientPtr& client) const {
  StateId id;
  auto found = opens_.find(file.get());
  if (found == opens_.end()) return id;
  for (const NfsOpen& open : found->second) {
    if (open.state.other == state.other) return open.state;
    if (open.client == client) id = open.state;
  }
  return id;
}

StateId NfsState::Downgrade(const FilePtr& file, const StateId& state, uint32_t access, uint32_t deny) {
  NfsOpen* open = FindOpen(file, state);
  if (open == nullptr) return Advanced(state);
  open->share_access = access;
  open->share_deny = deny;
  if (deny == 0) open->denial = nullptr;
  ++open->state.seqid;
  return open->state;
}

NfsState::Opens NfsState::Close(const FilePtr& file, const StateId& state) {
  Opens closed;
  auto found = opens_.find(file.get());
  if (found == opens_.end()) return closed;
  MoveIf(found->second, &closed, [&](const NfsOpen& open) { return open.state.other == state.other; });
  if (found->second.empty()) opens_.erase(found);
  return closed;
}

NfsState::Opens NfsState::CloseAll(const FilePtr& file) {
  auto found = opens_.find(file.get());
  if (found == opens_.end()) return {};
  Opens closed = std::move(found->second);
  opens_.erase(found);
  return closed;
}

int32_t NfsState::ConnectionOf(const FilePtr& file) const {
  auto found = opens_.find(file.get());
  return found != opens_.end() ? found->second.front().client->Connection() : 0;
}

// State ids

StateId NfsState::NewStateId(uint32_t connection_uid) {
  StateId state;
  state.seqid = 1;
  StoreBig(&state.other[kRun], run_);
  StoreBig(&state.other[kConnection], connection_uid);
  StoreBig(&state.other[kNumber], ++last_number_);
  return state;
}

StateId NfsState::NewLock(uint32_t connection_uid) {
  return NewStateId(connection_uid);
}

uint32_t NfsState::CheckStateId(const StateId& state) const {
  if (state.IsAll(0) || state.IsAll(0xFF)) return Status::kOk;
  if (LoadBig<uint32_t>(&state.other[kRun]) != run_) return Status::kStaleStateId;
  const uint32_t connection = LoadBig<uint32_t>(&state.other[kConnection]);
  if (connection == 0) return Status::kOk;
  auto found = connections_.find(connection);
  const bool is_held = found != connections_.end() && (found->second == nullptr || !found->second->is_lost);
  return is_held ? uint32_t{Status::kOk} : uint32_t{Status::kBadStateId};
}

}  // namespace tarn::nfs
