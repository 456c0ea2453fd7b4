// Opening, reading and writing.
#include <algorithm>
#include <new>

#include "nfs/operations/attributes.h"
#include "nfs/operations/operations.h"
#include "nfs/state/names.h"
#include "platform/clock/times.h"

namespace tarn::nfs {

namespace {

// The application would see an offset beyond it as a negative one.
uint32_t CheckRange(uint64_t offset, uint64_t count) {
  constexpr uint64_t kLimit = uint64_t{1} << 63;
  return offset < kLimit && offset + count <= kLimit ? uint32_t{Status::kOk} : uint32_t{Status::kInvalid};
}

// Before its data is used. Without a context that is done by the path, where a program beside the server may have put
// another file.
uint32_t CheckData(Nfs4CompoundContext& context, const FilePtr& file) {
  if (file->context == 0 && !HasItsName(context, file)) return Status::kStale;
  return context.CheckFile(file, Status::kInvalid);
}

// By this clients see whether they have to send again what they wrote without waiting for the disk. An application hears only once
// that its disk has failed, and that may have been anybody's data in the file.
uint64_t WriteVerifier(const Nfs4CompoundContext& context) {
  constexpr int kAboveTime = 48;
  return context.service.Run() ^ static_cast<uint64_t>(context.current->failed_syncs) << kAboveTime;
}

uint32_t NoteFailedSync(const FilePtr& file, uint32_t status) {
  if (status != Status::kDelay) ++file->failed_syncs;  // the client asks again, and all is still there
  return status;
}

// Verifiers are alike in machines that started together: Linux makes them of the time since then, and the process id.
uint32_t CheckMode(const OpenArgs& args, const NfsClient& client, const FilePtr& file) {
  if (args.type != OpenArgs::kCreate || args.mode == OpenArgs::kUnchecked) return Status::kOk;
  const bool is_repeat = args.mode == OpenArgs::kExclusive && file->create_verifier == args.verifier &&
                         file->creator != nullptr && file->creator->IsSameRun(client);
  return is_repeat ? uint32_t{Status::kOk} : uint32_t{Status::kExists};
}

// What OPEN sets on the file that it opened: all on a new one, on another only that it is emptied.
uint32_t ApplyOpenAttributes(Nfs4CompoundContext& context, const FilePtr& file, NewAttributes attributes,
                             bool is_new, AttributeMask* applied) {
  if (!is_new) {
    const bool is_emptied = attributes.size == 0;
    attributes = {};
    if (is_emptied) attributes.size = 0;
  }
  return ApplyAttributes(context, file, attributes, applied);
}

// Between the question for its name and this a program beside the server may have put another there.
bool IsOpened(Nfs4CompoundContext& context, const FilePtr& file, const NfsSubject& opened) {
  NfsFileInfo info;
  const bool is_told =
      opened.context != 0 && file->asked.id != 0 && context.Events().FireGetAttr(opened, &info) == 0;
  return !is_told || info.file_id == 0 || static_cast<uint64_t>(info.file_id) == file->asked.id;
}

// What wasn't there for Lookup, and wasn't made, may be another name of a file that is known: its handle would lead to that one,
// which isn't open. The name can be gone again, so that only the open file tells.
bool HasCome(Nfs4CompoundContext& context, const OpenArgs& args, const NfsSubject& opened) {
  NfsFileInfo info;
  return args.type == OpenArgs::kNoCreate && context.Events().FireGetAttr(opened, &info) == Status::kOk &&
         context.service.files.FindById(static_cast<uint64_t>(info.file_id)) != nullptr;
}

uint32_t OpenNamed(Nfs4CompoundContext& context, const OpenArgs& args, const FilePtr& meant,
                   bool* is_another) {
  *is_another = false;
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.CheckDirectory(context.current)) return status;
  if (args.share_access == 0) return Status::kInvalid;
  if (args.owner.name.length > kLongestOwner) return Status::kBadXdr;
  NewAttributes attributes;
  if (uint32_t status = ReadNewAttributes(args.attributes, &attributes)) return status;
  NfsService& service = context.service;
  const NfsState::ClientPtr client = service.state.Find(args.owner.client_id);
  if (client == nullptr) return Status::kStaleClientId;
  context.SetClient(client);

  const FilePtr directory = context.current;
  if (!HasItsName(context, directory)) return Status::kStale;
  uint32_t found;
  FilePtr file;
  if (uint32_t refused = context.FindChild(directory, args.name, &found, &file)) return refused;
  // A program beside the server has taken its name since another client had it back.
  const bool lives_on = meant != nullptr && meant->is_nameless;
  if (lives_on) file = meant;
  const bool exists = lives_on || found == Status::kOk;
  if (exists && file == nullptr) file = context.AddChild(directory, args.name, FileType::kUnknown);

  const std::string owner(args.owner.name.Text());
  if (file != nullptr) {
    if (uint32_t status = context.CheckFile(file)) {
      // It has gone since Lookup, as lock files do: who makes it has one all the same.
      const bool is_made = args.type == OpenArgs::kCreate;
      *is_another = status == Status::kStale || (status == Status::kNoEntry && is_made);
      return status;
    }
    if (exists)
      if (uint32_t status = CheckMode(args, *client, file)) return status;
    file = context.AsClientsKnow(file);
    if (meant != nullptr && meant != file) return Status::kStale;
    const bool is_denied = service.state.IsShareDenied(file, client, &owner, args.share_access,
                                                       args.share_deny, platform::GetTickCount64());
    service.EndLost();
    if (is_denied) return Status::kShareDenied;
  }

  if (args.share_deny != 0) service.lock_holders.Add(client, platform::GetTickCount64(), true);
  NfsSubject subject =
      file ? context.Subject(file)
           : NfsSubject{context.ConnectionId(), PathBelow(directory->FullPath(), args.name), 0};
  const bool is_first = subject.context == 0;
  uint32_t status = context.Events().FireOpen(subject, args.share_access, args.share_deny, args.type);
  const auto is_meant = [&] {
    return file == nullptr ? !HasCome(context, args, subject) : !is_first || IsOpened(context, file, subject);
  };
  if (status == Status::kOk && !is_meant()) {
    *is_another = true;
    (void)context.Events().FireClose(subject);
    return Status::kStale;
  }
  // Somebody has made it since Lookup. Only who insists on a new one hears of that.
  *is_another =
      status == Status::kExists && args.type == OpenArgs::kCreate && args.mode == OpenArgs::kUnchecked;
  if (file != nullptr) file->context = subject.context;
  if (status != Status::kOk) return status;
  if (!exists) context.service.files.ChangeOf(directory).Note();
  AttributeMask applied;
  StateId state;
  try {
    if (file == nullptr || file->is_removed) {
      file = context.AddChild(directory, args.name, FileType::kFile);
      file->context = subject.context;
    }
    if (!exists && args.mode == OpenArgs::kExclusive) {
      file->create_verifier = args.verifier;
      file->creator = client;
    }
    if (args.type == OpenArgs::kCreate)
      status = ApplyOpenAttributes(context, file, attributes, !exists, &applied);
    if (status == Status::kOk)
      state = service.state.Open(file, client, owner, args.share_access, args.share_deny);
  } catch (const std::bad_alloc&) {
    status = Status::kServerFault;
  }
  if (status != Status::kOk) {
    (void)context.Events().FireClose(subject);
    if (file != nullptr) file->context = subject.context;
    *is_another = !exists && status == Status::kNoEntry;  // somebody has just taken it away
    return status;
  }

  constexpr uint32_t kPosixLocks = 4, kNoDelegation = 0;
  XdrWriter& reply = context.reply;
  PutStateId(reply, state);
  reply.PutUInt32(0);  // the directory's change: others change it, too
  reply.PutUInt64(0);
  reply.PutUInt64(0);
  reply.PutUInt32(kPosixLocks);
  if (args.type == OpenArgs::kCreate)
    reply.PutBitmap(applied);
  else
    reply.PutBitmap({{0}});
  reply.PutUInt32(kNoDelegation);
  context.current = file;
  return Status::kOk;
}

// `meant`: null for whichever has the name.
uint32_t OpenByName(Nfs4CompoundContext& context, const OpenArgs& args, const FilePtr& meant) {
  constexpr int kMostTimes = 5;  // each time another may come
  uint32_t status = Status::kStale;
  bool is_another = true;
  for (int i = 0; is_another && i < kMostTimes; ++i) status = OpenNamed(context, args, meant, &is_another);
  return status;
}

// The current file, which the client had open when the server ended.
uint32_t OpenAgain(Nfs4CompoundContext& context, OpenArgs args) {
  if (!context.service.MayReclaim()) return Status::kNoGrace;
  if (const NfsState::ClientPtr client = context.service.state.Find(args.owner.client_id))
    context.service.lock_holders.NoteReturn(client);
  if (uint32_t status = context.CheckCurrent()) return status;
  const FilePtr file = context.current;
  if (file->parent == nullptr) return Status::kIsDirectory;
  args.type = OpenArgs::kNoCreate;
  args.name = file->name;
  context.current = file->parent;
  return OpenByName(context, args, file);
}

}  // namespace

uint32_t onOpen(Nfs4CompoundContext& context, const OpenArgs& args) {
  if (args.claim == OpenArgs::kPrevious) return OpenAgain(context, args);
  if (args.claim != OpenArgs::kNull) return Status::kNotSupported;
  NfsService& service = context.service;
  service.lock_holders.NoteNew(service.state.Find(args.owner.client_id));
  if (service.IsGrace() && service.lock_holders.HadDenials()) return Status::kGrace;
  return OpenByName(context, args, nullptr);
}

uint32_t onOpenDowngrade(Nfs4CompoundContext& context, const OpenDowngradeArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.open)) return status;
  PutStateId(context.reply,
             context.service.state.Downgrade(context.current, args.open, args.share_access, args.share_deny));
  return Status::kOk;
}

uint32_t onClose(Nfs4CompoundContext& context, const CloseArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.open)) return status;
  NfsState::Opens closed = context.service.state.Close(context.current, args.open);
  if (uint32_t status = context.service.RaiseClose(closed, context.ConnectionId())) return status;
  PutStateId(context.reply, Advanced(closed.empty() ? args.open : closed.front().state));
  return Status::kOk;
}

uint32_t onDelegReturn(Nfs4CompoundContext&, const DelegReturnArgs&) {
  return Status::kNotSupported;
}

uint32_t onRead(Nfs4CompoundContext& context, const ReadArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.state, OpenArgs::kRead)) return status;
  const uint32_t count = std::min(args.count, NfsSettings::kMaxRead);
  if (uint32_t status = CheckRange(args.offset, count)) return status;
  if (uint32_t status = CheckData(context, context.current)) return status;

  XdrWriter& reply = context.reply;
  const size_t start = reply.size();
  reply.PutUInt32(0);
  reply.PutUInt32(0);
  // The application writes where the data leaves from.
  const auto size = static_cast<int32_t>(count);
  NfsReadBuffer buffer{reply.Reserve(PaddedLength(count)), size, size, static_cast<int64_t>(args.offset),
                       false};
  if (uint32_t status = context.Events().FireRead(context.Subject(context.current), &buffer)) {
    reply.Truncate(start);
    return status;
  }
  const auto read = static_cast<uint32_t>(std::clamp(buffer.count, 0, size));
  reply.SetUInt32(start, buffer.eof);
  reply.SetUInt32(start + sizeof read, read);
  reply.Commit(read);
  return Status::kOk;
}

uint32_t onWrite(Nfs4CompoundContext& context, const WriteArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = context.UseStateId(args.state, OpenArgs::kWrite)) return status;
  uint64_t size = 0;
  for (ByteView piece : args.data) size += piece.size();
  if (uint32_t status = CheckRange(args.offset, size)) return status;
  if (uint32_t status = CheckData(context, context.current)) return status;

  // Each piece that has to be on the disk would wait for it.
  std::vector<ByteView> pieces = args.data;
  std::vector<uint8_t> joined;
  if (args.stable != WriteArgs::kUnstable && pieces.size() > 1) {
    joined.reserve(size);
    for (ByteView piece : pieces) joined.insert(joined.end(), piece.begin(), piece.end());
    pieces = {joined};
  }

  context.service.files.ChangeOf(context.current).Note();
  const NfsSubject subject = context.Subject(context.current);
  int64_t written = 0;
  uint32_t committed = pieces.empty() ? 0 : UINT32_MAX;
  for (ByteView piece : pieces) {
    const auto length = static_cast<int32_t>(piece.size());
    int32_t count = length, stable = static_cast<int32_t>(args.stable);
    if (uint32_t status = context.Events().FireWrite(subject, static_cast<int64_t>(args.offset) + written,
                                                     piece, &count, &stable))
      return args.stable != WriteArgs::kUnstable ? NoteFailedSync(context.current, status) : status;
    count = std::clamp(count, 0, length);
    written += count;
    committed = std::min(committed, static_cast<uint32_t>(stable));
    if (count < length) break;
  }
  context.reply.PutUInt32(static_cast<uint32_t>(written));
  context.reply.PutUInt32(committed);
  context.reply.PutUInt64(WriteVerifier(context));
  return Status::kOk;
}

uint32_t onCommit(Nfs4CompoundContext& context, const CommitArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = CheckRange(args.offset, args.count)) return status;
  if (uint32_t status = CheckData(context, context.current)) return status;
  if (uint32_t status =
          context.Events().FireCommit(context.Subject(context.current), static_cast<int64_t>(args.offset),
                                      static_cast<int32_t>(args.count)))
    return NoteFailedSync(context.current, status);
  context.reply.PutUInt64(WriteVerifier(context));
  return Status::kOk;
}

}  // namespace tarn::nfs
