#include "nfs/operations/compound.h"

#include <algorithm>
#include <new>
#include <utility>

#include "nfs/operations/operations.h"
#include "platform/clock/times.h"

namespace tarn::nfs {

namespace {

constexpr size_t kLongestOnce = 0x4000;  // of a call that isn't done twice, and its answer

}  // namespace

Nfs4CompoundContext::Nfs4CompoundContext(NfsService& shared, int32_t connection_id, uint32_t connection_uid,
                                         bool verbose)
    : service(shared),
      connection_id_(connection_id),
      locks_(std::make_shared<NfsLocks>(connection_id, connection_uid)),
      verbose_(verbose) {
  service.state.SetConnection(connection_uid, nullptr);
  service.locks.push_back(locks_);
}

Nfs4CompoundContext::~Nfs4CompoundContext() {
  LeaveClient();
  service.state.RemoveConnection(locks_->ConnectionUid());
  std::erase(service.locks, locks_);
}

void Nfs4CompoundContext::Log(const std::string& text) {
  if (verbose_) Events().FireLog(connection_id_, NfsService::kTraceLevel, text);
}

void Nfs4CompoundContext::LogSending(bool is_sent) {
  if (!verbose_) return;
  Log((is_sent ? "end" : "begin") + std::string(" sending response = ") + std::to_string(header_size_) +
      std::to_string(reply.size() - header_size_));
  if (!is_sent) return;
  LogConsumed(&last_consumed_, "feedOpArgs consumed = ");
  LogConsumed(&consumed_, "after feedParameters, consumed = ");
}

void Nfs4CompoundContext::LogConsumed(size_t* bytes, const char* text) {
  if (*bytes > 0) Log(text, static_cast<int64_t>(*bytes));
  *bytes = 0;
}

ByteView Nfs4CompoundContext::Finish() {
  FinishReply(reply);
  header_size_ = std::min(header_size_, reply.size());
  return reply.Bytes();
}

bool Nfs4CompoundContext::IsLate(const OwnedPtrList& record) const {
  return service.late_calls.Has(LateCalls::SumOf(record), locks_->ConnectionUid());
}

ByteView Nfs4CompoundContext::Answer(const OwnedPtrList& record, bool has_all_replies) {
  service.answers.NoteCall(locks_->ConnectionUid(), has_all_replies);
  is_done_once_ = has_written_ = is_begun_ = false;
  given_state_.clear();
  const ByteView answer =
      static_cast<size_t>(record.Total()) <= kLongestOnce ? AnswerOnce(record) : Run(record);
  if (is_done_once_ || has_written_)
    service.late_calls.Note(LateCalls::SumOf(record), locks_->ConnectionUid());
  return answer;
}

// What wasn't answered when its connection ended comes again by another one, maybe from another address: a laptop has changed
// its network.
ByteView Nfs4CompoundContext::AnswerOnce(const OwnedPtrList& record) {
  std::string call;
  for (const OwnedPtrList::Chunk& chunk : record.Chunks())
    call.append(reinterpret_cast<const char*>(chunk.bytes), chunk.size);
  const NfsAnswer* known = service.answers.Find(call);
  const bool is_others = known != nullptr && known->connection_uid != locks_->ConnectionUid();
  if (is_others && service.answers.HasArrived(*known)) {
    service.answers.ForgetConnection(known->connection_uid);
    known = nullptr;
  }
  if (known != nullptr && IsSentAgain(*known)) {
    if (known->client != nullptr && !known->client->is_lost) SetClient(known->client);
    reply.Truncate(0);
    reply.PutFixed(BytesOf(known->reply));
    header_size_ = reply.size();
    return reply.Bytes();
  }
  const NfsAnswers::Begun begun(service.answers, call);
  is_begun_ = !begun.IsFirst();
  const ByteView answer = Run(record);
  if (!is_done_once_) return answer;
  if (is_begun_) {  // it can't wait for an event below it; the client comes once more
    service.end_connection(connection_id_);
    return {};
  }
  if (answer.size() <= kLongestOnce)
    service.answers.Keep(call, locks_->ConnectionUid(), client_, given_state_, answer);
  return answer;
}

// Not by a client that has started anew, and counts its calls from the same number. Nor is an open any use to one whose opens have
// ended meanwhile. But what else it had under way was done, however long the network was away.
bool Nfs4CompoundContext::IsSentAgain(const NfsAnswer& known) const {
  if (known.connection_uid == locks_->ConnectionUid()) return false;
  if (known.client == nullptr) return platform::GetTickCount64() - known.time < NfsAnswers::kMillisOfUnknown;
  NfsState::ClientPtr now = client_ != nullptr ? client_ : known.client;
  if (now->is_lost) now = service.state.FindNamed(now->name, now->address);
  const bool is_anothers = now != nullptr && !now->IsSameRun(*known.client);
  return !is_anothers && (known.state.empty() || !known.client->is_lost);
}

ByteView Nfs4CompoundContext::Run(const OwnedPtrList& record) {
  constexpr uint32_t kCompound = 1, kNfsVersion = 4;
  XdrReader in(record.Chunks());
  RpcCall call;
  call.Read(in);
  if (in.HasFailed()) return {};  // nobody to answer
  header_size_ = SIZE_MAX;
  if (client_ != nullptr) client_->last_seen = platform::GetTickCount64();
  service.ForgetFiles(connection_id_);

  if (call.rpc_version != RpcCall::kRpcVersion) {
    StartReply(reply, call, {RpcOutcome::kDenied, RpcOutcome::kSuccess, RpcOutcome::kRpcMismatch});
    return Finish();
  }
  if (verbose_ && call.type == RpcCall::kCall) Log("Procedure id: ", call.procedure);
  RpcOutcome outcome = call.outcome;
  if (call.type == RpcCall::kCall)
    outcome = CheckCredentials(call, service.settings.client_auth_uid, &credentials_);
  if (call.procedure == kCompound && call.program_version != kNfsVersion)
    outcome = {RpcOutcome::kAccepted, RpcOutcome::kProgramMismatch};

  if (call.procedure == kCompound && outcome.accept == RpcOutcome::kSuccess) {
    Log("before feedParameters");
    const size_t left = in.Left();
    RunCompound(call, outcome, in);
    consumed_ = left - in.Left();
  } else {
    if (call.procedure > kCompound) {
      Log("not recognized proc id: ", call.procedure);
      if (outcome.reply == RpcOutcome::kAccepted) outcome.accept = RpcOutcome::kProcedureUnavailable;
    }
    StartReply(reply, call, outcome);
  }
  Log("onProcedureFinished id: ", call.procedure);
  return Finish();
}

// COMPOUND

void Nfs4CompoundContext::RunCompound(const RpcCall& call, const RpcOutcome& outcome, XdrReader& in) {
  XdrOpaque tag = in.Opaque();
  uint32_t minor_version = in.UInt32();
  StartReply(reply, call, {});
  const size_t status_at = header_size_ = reply.size();
  reply.PutUInt32(0);
  reply.PutOpaque(tag);
  const size_t results_at = reply.size();
  reply.PutUInt32(0);
  if (minor_version != 0 && !in.HasFailed()) {
    reply.SetUInt32(status_at, Status::kMinorVersionMismatch);
    return;
  }
  if (outcome.reply != RpcOutcome::kAccepted) {
    StartReply(reply, call, outcome);
    return;
  }

  uint32_t count = in.UInt32(), results = 0, last = 0, status = Status::kOk;
  if (!in.HasFailed()) {
    Log("onOperationsStart");
    Log("onProcedureCompStart");
    status = RunOperations(count, in, &results, &last);
  }
  if (in.HasFailed()) {
    StartReply(reply, call, {RpcOutcome::kAccepted, RpcOutcome::kGarbageArguments});
    return;
  }
  Log("onProcedureCompEnd result = ", status);
  reply.SetUInt32(status_at, status);
  reply.SetUInt32(results_at, results);
  if (last == Operation::kSetClientIdConfirm) Events().FireConnected(connection_id_, 0, "OK");
}

uint32_t Nfs4CompoundContext::RunOperations(uint32_t count, XdrReader& in, uint32_t* results,
                                            uint32_t* last) {
  uint32_t status = Status::kOk;
  just_asked = nullptr;
  while (status == Status::kOk && *results < count) {
    uint32_t number = in.UInt32();
    if (in.HasFailed()) break;
    LogConsumed(&last_consumed_, "feedOpArgs consumed = ");
    if (verbose_) Log("start op = " + NfsOpName(number));
    reply.PutUInt32(number);
    reply.PutUInt32(0);
    const size_t body = reply.size();
    try {
      status = RunOperation(number, in);
    } catch (const std::bad_alloc&) {
      reply.Truncate(body);
      status = Status::kServerFault;
    }
    if (in.HasFailed()) break;
    const bool has_set_nothing = number == Operation::kSetAttr && reply.size() == body;
    if (has_set_nothing) reply.PutBitmap({});  // which also a failure says
    reply.SetUInt32(body - sizeof status, status);
    ++*results;
    *last = number;
  }
  return status;
}

uint32_t Nfs4CompoundContext::RunOperation(uint32_t number, XdrReader& in) {
  // Two of the longest READs fit. A call of a thousand of them would take the machine's memory.
  constexpr size_t kLongestReply = 2 * NfsSettings::kMaxRead;
  const Operation& operation = FindOperation(number);
  const bool is_served = operation.run != nullptr;
  if (is_served && reply.size() > kLongestReply) return Status::kResource;
  if (verbose_) {
    if (!is_served) Log("Received unsupported OP: " + NfsOpName(number));
    Log("end op = " + NfsOpName(number));
    Log(is_served ? operation.handler : "onNotSupported op: " + std::to_string(number));
  }
  if (!is_served) return Status::kNotSupported;
  is_done_once_ |= operation.is_done_once;
  has_written_ |= number == Operation::kWrite;
  if (is_done_once_ && is_begun_) return Status::kServerFault;  // which nobody hears
  const size_t left = in.Left(), results = reply.size();
  uint32_t status = operation.run(*this, in);
  if (status == Status::kOk && (number == Operation::kOpen || number == Operation::kLock)) {
    constexpr size_t kIdSize = sizeof(StateId::seqid) + sizeof(StateId::other);
    const ByteView id = reply.Bytes(results).first(kIdSize);
    given_state_.assign(id.begin(), id.end());
  }
  last_consumed_ = left - in.Left();
  const bool changes_nothing =
      number == Operation::kPutFh || number == Operation::kLookup || number == Operation::kGetFh;
  if (!changes_nothing) just_asked = nullptr;
  return status;
}

// Clients

void Nfs4CompoundContext::SetClient(const NfsState::ClientPtr& client) {
  const uint64_t now = platform::GetTickCount64();
  if (client != client_) {
    if (client != nullptr) client->connections.push_back(connection_id_);  // first: it may find no memory
    if (client_ != nullptr) {
      if (client_->Connection() == connection_id_) client_->first_ended = 0;
      std::erase(client_->connections, connection_id_);
      client_->last_seen = now;
    }
    client_ = client;
    service.state.SetConnection(locks_->ConnectionUid(), client);
  }
  if (client != nullptr) client->last_seen = now;
}

std::shared_ptr<NfsLocks> Nfs4CompoundContext::Locks() const {
  const int32_t first = client_ ? client_->Connection() : connection_id_;
  return *std::ranges::find(service.locks, first, &NfsLocks::ConnectionId);
}

bool Nfs4CompoundContext::HasLocks() const {
  const bool is_known = client_ != nullptr && !client_->is_lost;
  return is_known && client_->Connection() == connection_id_ && locks_->IsUsed();
}

void Nfs4CompoundContext::End() {
  client_->first_ended = platform::GetTickCount64();
}

// Where the locks end here, all that the client has does. Linux would ask for the next lock by their ids for ever, as long as it
// hears of nothing else that is lost.
void Nfs4CompoundContext::LeaveClient() {
  if (HasLocks()) service.state.Lose(client_);
  SetClient(nullptr);
}

void Nfs4CompoundContext::FindOpened() {
  if (service.has_ids && !NfsFileHandles::IsGivenOut(current)) current = AsClientsKnow(current);
}

bool Nfs4CompoundContext::IsDenied(uint32_t access) {
  const FilePtr file = service.files.FirstName(current);
  const bool is_denied = file != nullptr && service.state.IsShareDenied(file, client_, nullptr, access, 0,
                                                                        platform::GetTickCount64());
  service.EndLost();
  return is_denied;
}

uint32_t Nfs4CompoundContext::UseStateId(const StateId& state, uint32_t access) {
  if (uint32_t refused = service.state.CheckStateId(state)) return refused;
  if (state.IsAll(0) && access != 0 && IsDenied(access)) return Status::kLocked;
  if (!state.IsAll(0) && !state.IsAll(0xFF)) FindOpened();
  // Not by another client's id, or this one would lose its locks.
  const bool is_known = client_ != nullptr && !client_->is_lost;
  if (auto client = service.state.ClientOf(current, state); client != nullptr && !is_known) SetClient(client);
  return Status::kOk;
}

}  // namespace tarn::nfs
