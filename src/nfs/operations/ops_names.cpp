// Operations that choose a file and change names.
#include <algorithm>

#include "nfs/operations/attributes.h"
#include "nfs/operations/operations.h"
#include "nfs/state/names.h"

namespace tarn::nfs {

namespace {

// Of a directory. Others change it beside the server, so a client can't conclude anything from it.
void PutChangeInfo(XdrWriter& out) {
  out.PutUInt32(0);
  out.PutUInt64(0);
  out.PutUInt64(0);
}

bool IsOnOneFileSystem(const FilePtr& a, const FilePtr& b) {
  return a->fs_id_major == b->fs_id_major && a->fs_id_minor == b->fs_id_minor;
}

uint32_t CheckSaved(const Nfs4CompoundContext& context) {
  if (context.saved == nullptr) return Status::kBadHandle;
  return context.saved->is_removed ? uint32_t{Status::kStale} : uint32_t{Status::kOk};
}

// Whether names can be changed there: `rm -r` must not go on in the next directory of the same name.
uint32_t CheckPlace(Nfs4CompoundContext& context, const FilePtr& directory) {
  if (HasItsName(context, directory)) return Status::kOk;
  return directory->Type() == FileType::kFile ? uint32_t{Status::kNotDirectory} : uint32_t{Status::kStale};
}

}  // namespace

// The current file

uint32_t onPutFH(Nfs4CompoundContext& context, const NameArgs& args) {
  NfsFileHandles& files = context.service.files;
  FilePtr file = files.FindFileHandle(args.name);
  if (file == nullptr && !files.IsFormer(args.name)) {
    context.Log("Unknown file handle, try to recover.");
    file = context.RecoverFileHandle(args.name);
    if (file == nullptr) context.Log("Failed to recover file handle.");
  }
  if (file == nullptr) return Status::kStale;
  context.current = file;
  return Status::kOk;
}

uint32_t onPutRootFH(Nfs4CompoundContext& context, const NoArgs&) {
  context.current = context.service.files.Root();
  return Status::kOk;
}

uint32_t onGetFH(Nfs4CompoundContext& context, const NoArgs&) {
  if (uint32_t status = context.CheckCurrent()) return status;
  context.current = context.AsClientsKnow(context.current);
  if (context.current->is_removed) return Status::kNoEntry;  // since Lookup
  context.reply.PutOpaque(context.service.files.GiveOutHandleOf(context.current));
  return Status::kOk;
}

uint32_t onSaveFH(Nfs4CompoundContext& context, const NoArgs&) {
  if (uint32_t status = context.CheckCurrent()) return status;
  context.saved = context.current;
  return Status::kOk;
}

uint32_t onRestoreFH(Nfs4CompoundContext& context, const NoArgs&) {
  if (context.saved == nullptr) return Status::kNothingSaved;
  context.current = context.saved;
  return Status::kOk;
}

uint32_t onLookUp(Nfs4CompoundContext& context, const NameArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = CheckName(args.name)) return status;
  if (uint32_t status = context.CheckDirectory(context.current, Status::kSymbolicLink)) return status;
  const FilePtr known = context.service.files.FindChildHandle(context.current, args.name);
  FilePtr child;
  if (uint32_t status = context.LookupChild(context.current, args.name, &child)) return status;
  // One that wasn't there before may be in the next folder of this name.
  if (child != known && !HasItsName(context, context.current)) return Status::kStale;
  // What clients do with a file stands at its first name.
  context.current = NfsFileHandles::IsGivenOut(child) ? context.service.files.FirstName(child) : child;
  return Status::kOk;
}

// Every user who gets this far may use every file, as far as the application lets him.
uint32_t onSecInfo(Nfs4CompoundContext& context, const NameArgs&) {
  constexpr uint32_t kAuthSys = 1;
  context.reply.PutArray({{kAuthSys}});
  return Status::kOk;
}

// Making

uint32_t onCreate(Nfs4CompoundContext& context, const CreateArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  NewAttributes attributes;
  if (uint32_t status = ReadNewAttributes(args.attributes, &attributes)) return status;
  const FilePtr directory = context.current;
  if (uint32_t status = CheckPlace(context, directory)) return status;
  uint32_t found;
  FilePtr child;
  if (uint32_t refused = context.FindChild(directory, args.name, &found, &child)) return refused;
  if (found == Status::kOk) return Status::kExists;

  NfsSubject subject{context.ConnectionId(), PathBelow(directory->FullPath(), args.name), 0};
  uint32_t status = Status::kBadType;
  if (args.type == FileType::kDirectory) status = context.Events().FireMkDir(subject);
  if (args.type == FileType::kSymbolicLink)
    status = context.Events().FireCreateLink(subject, args.name, args.link_target, false);
  if (status != Status::kOk) return status;

  context.service.files.ChangeOf(directory).Note();
  child = context.AddChild(directory, args.name, static_cast<int32_t>(args.type));
  child->context = subject.context;
  context.current = child;
  AttributeMask applied;
  if (uint32_t failure = ApplyAttributes(context, child, attributes, &applied)) return failure;
  PutChangeInfo(context.reply);
  context.reply.PutBitmap(applied);
  return Status::kOk;
}

uint32_t onLink(Nfs4CompoundContext& context, const NameArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = CheckSaved(context)) return status;
  if (!IsOnOneFileSystem(context.saved, context.current)) return Status::kOtherFileSystem;
  // Its other names get the handle that it has.
  if (context.service.has_ids) context.saved = context.AsClientsKnow(context.saved);
  if (!HasItsName(context, context.saved)) return Status::kStale;
  if (uint32_t status = CheckPlace(context, context.current)) return status;
  uint32_t found;
  FilePtr child;
  if (uint32_t refused = context.FindChild(context.current, args.name, &found, &child)) return refused;
  if (found == Status::kOk) return Status::kExists;
  NfsSubject subject{context.ConnectionId(), PathBelow(context.current->FullPath(), args.name), 0};
  if (uint32_t status = context.Events().FireCreateLink(subject, args.name, context.saved->FullPath(), true))
    return status;
  context.service.files.ChangeOf(context.current).Note();
  context.service.files.ChangeOf(context.saved).Note();
  ++context.saved->link_count;
  const FilePtr added = context.AddChild(context.current, args.name, context.saved->Type());
  context.service.files.AddName(context.saved, added);
  if (context.service.state.IsOpen(context.saved)) context.service.files.NoteFolder(added);
  PutChangeInfo(context.reply);
  return Status::kOk;
}

uint32_t onReadLink(Nfs4CompoundContext& context, const NoArgs&) {
  constexpr size_t kLongestTarget = 0x10000;
  if (uint32_t status = context.CheckCurrent()) return status;
  const NfsSubject subject = context.Subject(context.current);
  std::string target;
  for (;;) {
    uint8_t piece[1024] = {};
    NfsReadBuffer buffer{piece, sizeof piece, sizeof piece, static_cast<int64_t>(target.size()), false};
    if (uint32_t status = context.Events().FireReadLink(subject, &buffer)) return status;
    const int32_t count = std::clamp(buffer.count, 0, buffer.size);
    target.append(reinterpret_cast<const char*>(piece), count);
    if (buffer.eof || count == 0) break;
    if (target.size() > kLongestTarget) return Status::kInputOutput;  // it would never end
  }
  context.reply.PutOpaque(target);
  return Status::kOk;
}

// Removing and renaming

namespace {

uint32_t Remove(Nfs4CompoundContext& context, const FilePtr& file) {
  int32_t type;
  if (uint32_t status = context.GetType(file, &type)) return status;
  const NfsSubject subject = context.Subject(file);
  const uint32_t status = type == FileType::kDirectory ? context.Events().FireRmDir(subject)
                                                       : context.Events().FireUnlink(subject);
  if (status != Status::kOk) return status;
  context.service.files.ChangeOf(context.current).Note();
  context.service.RemoveFile(file);
  return Status::kOk;
}

}  // namespace

uint32_t onRemove(Nfs4CompoundContext& context, const NameArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = CheckName(args.name)) return status;
  if (uint32_t status = CheckPlace(context, context.current)) return status;
  FilePtr file = context.service.files.FindChildHandle(context.current, args.name);
  uint32_t status = file != nullptr ? Remove(context, file) : uint32_t{Status::kNotDirectory};
  // Or a program beside the server has put a folder in a file's place, or a file in a folder's.
  if (status == Status::kNotDirectory || status == Status::kIsDirectory) {
    if (uint32_t refused = context.LookupChild(context.current, args.name, &file)) return refused;
    if (file->was_asked) (void)RefreshAttributes(context, file);
    status = Remove(context, file);
  }
  if (status == Status::kOk) PutChangeInfo(context.reply);
  return status;
}

namespace {

// The file that has the name, as clients know it; null: none, or nobody can tell.
FilePtr FindNamed(Nfs4CompoundContext& context, const FilePtr& directory, const std::string& name) {
  FilePtr file = context.service.files.FindChildHandle(directory, name);
  if (file == nullptr) {
    file = context.AddChild(directory, name, FileType::kUnknown);
    if (RefreshAttributes(context, file) != Status::kOk) {
      context.service.RemoveFile(file);
      return nullptr;
    }
  }
  return file->identity.id != 0 ? context.AsMoved(file) : file;
}

// Whether what moves is the very file that is there already, by another name.
bool IsThere(Nfs4CompoundContext& context, const FilePtr& from, const RenameArgs& args, const FilePtr& to) {
  NfsFileHandles& files = context.service.files;
  FilePtr known = files.FindChildHandle(to, args.new_name);
  const FilePtr moving = files.FindChildHandle(from, args.old_name);
  const bool has_others = moving != nullptr && moving->Type() == FileType::kFile && moving->link_count > 1;
  if (known == nullptr && has_others) known = FindNamed(context, to, args.new_name);
  if (known == nullptr || !context.service.has_ids) return false;
  if (known->identity.id == 0) (void)RefreshAttributes(context, known);
  if (known->identity.id == 0) return false;
  const FilePtr source = FindNamed(context, from, args.old_name);
  const FilePtr target = files.FindChildHandle(to, args.new_name);  // unless that was its name before
  const bool is_same = source != nullptr && target != nullptr && source->identity == target->identity &&
                       source->Type() == FileType::kFile && source->link_count > 1;
  return is_same && context.service.HasName(source) && context.service.HasName(target);
}

// The application has renamed it.
void MoveKnown(Nfs4CompoundContext& context, const FilePtr& from, const RenameArgs& args, const FilePtr& to) {
  NfsFileHandles& files = context.service.files;
  for (const FilePtr& directory : {from, to}) files.ChangeOf(directory).Note();
  if (FilePtr target = files.FindChildHandle(to, args.new_name)) context.service.RemoveFile(target, true);
  FilePtr source = files.FindChildHandle(from, args.old_name);
  if (source == nullptr) source = context.AddChild(from, args.old_name, FileType::kUnknown);
  if (source->is_removed) return;
  const FileIdentity before = source->asked;
  const uint64_t id = before.id;
  files.Move(source, to, args.new_name);
  const bool is_listed = files.HasNamesOf(to->FullPath());  // for those who come back with its first name
  if (source->identity.id != 0 || is_listed || from != to) (void)RefreshAttributes(context, source);
  files.NoteName(source);
  // A program beside the server may have put another there by now. The id alone doesn't tell: it can be made of the path.
  const FileIdentity& now = source->asked;
  const bool may_be_another = id != 0 && now.id != 0 && now.id != id && before.created != 0 &&
                              now.created != 0 && now.created != before.created;
  if (may_be_another && !context.service.has_birth_times) (void)RefreshAttributes(context, files.Root());
  if (may_be_another && context.service.has_birth_times) {
    source->identity = before;
    return context.service.RemoveFile(source);
  }
  if (from != to) files.NoteFolder(source);
  // Where ids are made of paths, another one below the folder doesn't mean another file now.
  const bool stays = context.service.has_ids && id != 0 && source->asked.id == id;
  if (!stays) files.ForgetAskedBelow(source);
}

uint32_t Rename(Nfs4CompoundContext& context, const FilePtr& from, const RenameArgs& args,
                const FilePtr& to) {
  const FilePtr source = context.service.files.FindChildHandle(from, args.old_name);
  if (source != nullptr && to->IsAtOrBelow(*source)) return Status::kInvalid;
  // Or the handle of a file that was replaced beside the server would come to mean the one that moves.
  if (source != nullptr) (void)HasItsName(context, source);
  // Only an id that stays tells that what is known below does. Nobody may have asked for that of a new folder.
  if (source != nullptr && source->asked.id == 0 && context.service.has_ids)
    (void)RefreshAttributes(context, source);
  const std::string new_path = PathBelow(to->FullPath(), args.new_name);
  if (new_path.size() > NfsFhCodec::kLongestPath) return Status::kNameTooLong;
  if (IsThere(context, from, args, to)) return Status::kOk;  // both names stay (RFC 7530, 16.27)
  const std::string old_path = PathBelow(from->FullPath(), args.old_name);
  const FilePtr moving = context.service.files.FindChildHandle(from, args.old_name);
  if (from != to || moving == nullptr || moving->Type() != FileType::kFile)
    context.service.files.NoteMove(moving, old_path, new_path);
  const uint32_t status = context.Events().FireRename(context.ConnectionId(), old_path, new_path);
  if (status == Status::kOk) MoveKnown(context, from, args, to);
  return status;
}

}  // namespace

uint32_t onRename(Nfs4CompoundContext& context, const RenameArgs& args) {
  for (const std::string* name : {&args.old_name, &args.new_name})
    if (uint32_t status = CheckName(*name)) return status;
  if (context.current == nullptr) return Status::kBadHandle;
  if (uint32_t status = CheckSaved(context)) return status;
  if (uint32_t status = context.CheckCurrent()) return status;
  const FilePtr from = context.saved, to = context.current;
  if (!IsOnOneFileSystem(from, to)) return Status::kOtherFileSystem;
  for (const FilePtr& directory : {from, to})
    if (uint32_t status = context.CheckDirectory(directory)) return status;
  if (!HasItsName(context, from) || (to != from && !HasItsName(context, to))) return Status::kStale;

  FilePtr same;
  const bool is_same = from == to && args.old_name == args.new_name;
  if (uint32_t status =
          is_same ? context.LookupChild(from, args.old_name, &same) : Rename(context, from, args, to))
    return status;
  PutChangeInfo(context.reply);
  PutChangeInfo(context.reply);
  return Status::kOk;
}

}  // namespace tarn::nfs
