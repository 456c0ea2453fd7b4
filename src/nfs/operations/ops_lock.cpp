// Clients and locks. Between clients the application decides who may lock, between the owners of one the server.
#include <algorithm>

#include "nfs/operations/attributes.h"
#include "nfs/operations/operations.h"
#include "platform/clock/times.h"

namespace tarn::nfs {

namespace {

// The application sees signed numbers. A lock of all ones reaches the end of the file, however long that gets.
uint32_t CheckLockRange(const LockRange& range) {
  constexpr uint64_t kLimit = uint64_t{1} << 63, kToTheEnd = UINT64_MAX;
  if (range.offset >= kLimit) return Status::kInvalid;
  const bool fits = range.length == kToTheEnd || range.length <= kLimit - range.offset;
  return fits ? uint32_t{Status::kOk} : uint32_t{Status::kInvalid};
}

LockOwner OwnerOf(const Owner& owner) {
  return {owner.client_id, std::string(owner.name.Text())};
}

bool IsExclusive(uint32_t type) {
  return type != LockType::kShared && type != LockType::kWaitingShared;
}

uint32_t Deny(Nfs4CompoundContext& context, const HeldLock& lock) {
  context.reply.PutUInt64(lock.range.offset);
  context.reply.PutUInt64(lock.range.length);
  context.reply.PutUInt32(lock.is_exclusive ? LockType::kExclusive : LockType::kShared);
  context.reply.PutUInt64(lock.owner.client_id);
  context.reply.PutOpaque(lock.owner.name);
  return Status::kDenied;
}

// Asks the application for a lock, unless another owner of this client is in the way. Where it denies one, another client may
// be. For a program's beside the server there is no name but the asking owner's, and only an exclusive one is always in the way.
uint32_t AskForLock(Nfs4CompoundContext& context, uint32_t type, const LockRange& range,
                    const LockOwner& owner, bool test) {
  if (range.length == 0) return Status::kInvalid;
  if (uint32_t status = CheckLockRange(range)) return status;
  const std::shared_ptr<NfsLocks> locks = context.Locks();
  if (auto other = locks->FindOther(context.current, owner, range, IsExclusive(type)))
    return Deny(context, *other);
  auto offset = static_cast<int64_t>(range.offset), length = static_cast<int64_t>(range.length);
  NfsSubject subject = context.Subject(context.current);
  subject.connection_id = locks->ConnectionId();
  uint32_t status = context.Events().FireLock(subject, type, &offset, &length, test);
  if (status != Status::kDenied) return status;
  std::optional<HeldLock> other;
  for (const std::shared_ptr<NfsLocks>& others : context.service.locks)
    if (!other) other = others->FindOther(context.current, owner, range, IsExclusive(type));
  if (!other)
    return Deny(context, {owner, {static_cast<uint64_t>(offset), static_cast<uint64_t>(length)}, true});
  if (test || !context.service.state.LoseSilent(other->owner.client_id, platform::GetTickCount64()))
    return Deny(context, *other);
  context.service.EndLost();
  return AskForLock(context, type, range, owner, test);
}

// Its two bytes stand behind the host (RFC 5665, 5.2.3.3).
std::string WithoutPort(std::string address) {
  for (int i = 0; i < 2; ++i) address.resize(std::min(address.rfind('.'), address.size()));
  return address;
}

uint32_t UseClient(Nfs4CompoundContext& context, uint64_t id) {
  const NfsState::ClientPtr client = context.service.state.Find(id);
  if (client == nullptr) return Status::kStaleClientId;
  context.SetClient(client);
  return Status::kOk;
}

}  // namespace

uint32_t onLock(Nfs4CompoundContext& context, const LockArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.state)) return status;
  if (args.owner.name.length > kLongestOwner) return Status::kBadXdr;
  if (args.is_new_owner && context.service.state.Find(args.owner.client_id) == nullptr)
    return Status::kStaleClientId;
  const std::shared_ptr<NfsLocks> locks = context.Locks();
  const FilePtr file = context.current;
  if (!locks->MayLock(file)) return Status::kResource;
  const NfsState::ClientPtr client = context.Client();
  LockHolders& holders = context.service.lock_holders;
  if (!args.reclaim) holders.NoteNew(client);
  const bool is_grace = context.service.IsGrace();
  if (args.reclaim && (client == nullptr || !holders.HadLocks(*client))) return Status::kNoGrace;
  if (args.reclaim) holders.NoteReturn(client);
  // A lock ends with its open. One that comes late by another connection, when that has ended, would stay for ever.
  NfsState& state = context.service.state;
  const StateId open = state.FindOpenId(file, args.state, client);
  if (open.IsAll(0) && !args.state.IsAll(0)) return Status::kBadStateId;
  const LockOwner owner = args.is_new_owner ? OwnerOf(args.owner) : locks->OwnerOf(file, args.state);
  const bool has_it = locks->Holds(file, owner, args.range, IsExclusive(args.type));
  if (is_grace && !args.reclaim && !has_it) return Status::kGrace;
  if (client != nullptr) holders.Add(client, platform::GetTickCount64());
  const size_t results = context.reply.size();
  uint32_t status = AskForLock(context, args.type, args.range, owner, false);
  if (args.reclaim && status == Status::kDenied) {  // Linux takes no other answer for the loss of what it had
    context.reply.Truncate(results);
    status = Status::kNoGrace;
  }
  if (status != Status::kOk) return status;
  if (client != nullptr) client->has_locked = true;

  const bool has_id = !args.is_new_owner && !args.state.IsAll(0);
  const StateId* known = has_id ? &args.state : locks->FindId(file, open, owner);
  const StateId id = known ? Advanced(*known) : state.NewLock(locks->ConnectionUid());
  locks->Add(file, open, owner, id, args.range, IsExclusive(args.type));
  PutStateId(context.reply, id);
  return Status::kOk;
}

uint32_t onLockT(Nfs4CompoundContext& context, const LockTArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = UseClient(context, args.owner.client_id)) return status;
  if (context.service.IsGrace()) return Status::kGrace;
  context.FindOpened();
  const bool may_be_another = context.current->context == 0;  // the application goes by the path then
  if (may_be_another && !HasItsName(context, context.current)) return Status::kStale;
  return AskForLock(context, args.type, args.range, OwnerOf(args.owner), true);
}

uint32_t onLockU(Nfs4CompoundContext& context, const LockUArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.lock)) return status;
  if (uint32_t status = CheckLockRange(args.range)) return status;
  const std::shared_ptr<NfsLocks> locks = context.Locks();
  const FilePtr& file = context.current;
  if (!locks->MayUnlock(file)) return Status::kResource;
  std::vector<FreeRange> free = {{locks->ConnectionId(), file, args.range}};
  if (args.range.length != 0) free = locks->Remove(file, locks->OwnerOf(file, args.lock), args.range);
  if (uint32_t status = context.service.RaiseUnlock(free, args.type)) return status;
  PutStateId(context.reply, Advanced(args.lock));
  return Status::kOk;
}

uint32_t onReleaseLockOwner(Nfs4CompoundContext& context, const ReleaseLockOwnerArgs& args) {
  (void)UseClient(context, args.owner.client_id);
  return context.Locks()->Release(OwnerOf(args.owner)) ? uint32_t{Status::kOk} : uint32_t{Status::kLocksHeld};
}

// Clients

uint32_t onSetClientID(Nfs4CompoundContext& context, const SetClientIdArgs& args) {
  if (args.id.length > kLongestOwner) return Status::kBadXdr;
  NfsService& service = context.service;
  const bool is_restarted = context.Client() != nullptr && context.Client()->verifier != args.verifier;
  if (is_restarted) context.SetClient(nullptr);
  const NfsState::ClientPtr client =
      service.state.Enter(std::string(args.id.Text()), WithoutPort(args.callback_address), args.verifier,
                          MakeClientId(args.id, args.verifier, service.Run()), platform::GetTickCount64());
  context.SetClient(client);
  service.lock_holders.NoteReturn(client);
  service.EndLost();
  context.reply.PutUInt64(client->id);
  context.reply.PutUInt64(service.Run());
  return Status::kOk;
}

uint32_t onSetClientIDConfirm(Nfs4CompoundContext& context, const SetClientIdConfirmArgs& args) {
  (void)UseClient(context, args.client_id);
  return Status::kOk;
}

uint32_t onRenew(Nfs4CompoundContext& context, const ClientIdArgs& args) {
  return UseClient(context, args.client_id);
}

}  // namespace tarn::nfs
