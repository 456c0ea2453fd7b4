// Clients and locks. The locks are the application's; what is kept of them is in their ids.
#include <algorithm>

#include "nfs/operations/operations.h"

namespace tarn::nfs {

namespace {

// The application sees signed numbers. A lock of all ones reaches the end of the file, however long that gets.
uint32_t CheckLockRange(const LockRange& range) {
  constexpr uint64_t kLimit = uint64_t{1} << 63, kToTheEnd = UINT64_MAX;
  if (range.offset >= kLimit) return Status::kInvalid;
  const bool fits = range.length == kToTheEnd || range.length <= kLimit - range.offset;
  return fits ? uint32_t{Status::kOk} : uint32_t{Status::kInvalid};
}

// Asks the application for a lock. A denial tells which range is in the way; whose it is nobody knows, so that the
// asking owner's name goes back.
uint32_t AskForLock(Nfs4CompoundContext& context, uint32_t type, const LockRange& range, const Owner& owner,
                    bool test) {
  if (range.length == 0) return Status::kInvalid;
  if (uint32_t status = CheckLockRange(range)) return status;
  auto offset = static_cast<int64_t>(range.offset), length = static_cast<int64_t>(range.length);
  uint32_t status = context.Events().FireLock(context.Subject(context.current), type, &offset, &length, test);
  if (status != Status::kDenied) return status;
  context.reply.PutUInt64(static_cast<uint64_t>(offset));
  context.reply.PutUInt64(static_cast<uint64_t>(length));
  context.reply.PutUInt32(type);
  context.reply.PutUInt64(owner.client_id);
  context.reply.PutOpaque(owner.name.Text());
  return status;
}

bool IsNone(const StateId& state) {
  return std::all_of(state.other.begin(), state.other.end(), [](uint8_t byte) { return byte == 0; });
}

}  // namespace

uint32_t onLock(Nfs4CompoundContext& context, const LockArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.state)) return status;
  if (uint32_t status = AskForLock(context, args.type, args.range, args.owner, false)) return status;
  if (context.Client() != nullptr) context.Client()->has_locked = true;
  const bool is_new = args.is_new_owner || IsNone(args.state);
  PutStateId(context.reply,
             is_new ? context.service.state.NewLock(context.ConnectionUid()) : Advanced(args.state));
  return Status::kOk;
}

uint32_t onLockT(Nfs4CompoundContext& context, const LockTArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  return AskForLock(context, args.type, args.range, args.owner, true);
}

uint32_t onLockU(Nfs4CompoundContext& context, const LockUArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.lock)) return status;
  if (uint32_t status = CheckLockRange(args.range)) return status;
  if (uint32_t status = context.Events().FireUnlock(context.Subject(context.current), args.type,
                                                    static_cast<int64_t>(args.range.offset),
                                                    static_cast<int64_t>(args.range.length)))
    return status;
  PutStateId(context.reply, Advanced(args.lock));
  return Status::kOk;
}

uint32_t onReleaseLockOwner(Nfs4CompoundContext&, const ReleaseLockOwnerArgs&) {
  return Status::kOk;
}

// Clients

uint32_t onSetClientID(Nfs4CompoundContext& context, const SetClientIdArgs& args) {
  NfsService& service = context.service;
  NfsState::Opens lost;
  const NfsState::ClientPtr client = service.state.Enter(std::string(args.id.Text()), args.verifier,
                                                         MakeClientId(args.id, service.StartTime()), &lost);
  context.SetClient(client);
  service.EndLost(lost);
  context.reply.PutUInt64(client->id);
  context.reply.PutUInt64(service.StartTime());
  return Status::kOk;
}

uint32_t onSetClientIDConfirm(Nfs4CompoundContext& context, const SetClientIdConfirmArgs& args) {
  if (auto client = context.service.state.Find(args.client_id)) context.SetClient(client);
  return Status::kOk;
}

uint32_t onRenew(Nfs4CompoundContext& context, const ClientIdArgs& args) {
  const NfsState::ClientPtr client = context.service.state.Find(args.client_id);
  if (client == nullptr || !client->is_entered) return Status::kStaleClientId;
  context.SetClient(client);
  return Status::kOk;
}

}  // namespace tarn::nfs
