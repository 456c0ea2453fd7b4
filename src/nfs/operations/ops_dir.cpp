// Attributes and listings.
#include <algorithm>
#include <utility>

#include "nfs/operations/attributes.h"
#include "nfs/operations/operations.h"
#include "platform/clock/times.h"

namespace tarn::nfs {

uint32_t onAccess(Nfs4CompoundContext& context, const AccessArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  uint32_t access = args.access, supported = args.access;
  if (uint32_t status = context.Events().FireAccess(context.Subject(context.current), &access, &supported))
    return status;
  context.reply.PutUInt32(supported);
  context.reply.PutUInt32(access);
  return Status::kOk;
}

uint32_t onGetAttr(Nfs4CompoundContext& context, const GetAttrArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (HasFileHandle(args.mask)) context.FindOpened();  // as GETFH does
  if (context.just_asked != context.current)
    if (uint32_t status = RefreshIfAsked(context, context.current, args.mask)) return status;
  PutAttributes(context, context.current, args.mask, AttributeUse::kFile, context.reply);
  return Status::kOk;
}

uint32_t onSetAttr(Nfs4CompoundContext& context, const SetAttrArgs& args) {
  AttributeMask applied;
  uint32_t status = context.CheckCurrent();
  NewAttributes attributes;
  if (status == Status::kOk) status = ReadNewAttributes(args.attributes, &attributes);
  // Only a change of the size is a kind of writing. For others some clients leave anything in the state's place.
  if (status == Status::kOk && attributes.size) status = context.UseStateId(args.state, OpenArgs::kWrite);
  // What the client wants of its file must not happen to one that was put in its place.
  if (status == Status::kOk && !HasItsName(context, context.current)) status = context.CheckCurrent();
  if (status == Status::kOk && attributes.size) status = context.CheckFile(context.current);
  if (status == Status::kOk) status = ApplyAttributes(context, context.current, attributes, &applied);
  context.reply.PutBitmap(applied);
  return status;
}

// What the client believes against what is: kSame, kNotSame, or why that can't be said.
static uint32_t Compare(Nfs4CompoundContext& context, const GivenAttributes& given) {
  if (uint32_t status = context.CheckCurrent()) return status;
  if (uint32_t status = RefreshIfAsked(context, context.current, given.mask)) return status;
  XdrWriter own;
  PutAttributes(context, context.current, given.mask, AttributeUse::kFile, own);
  XdrReader in(std::string_view(reinterpret_cast<const char*>(own.Bytes().data()), own.size()));
  GivenAttributes actual;
  Read(in, actual);
  AttributeMask asked = given.mask;
  while (!asked.empty() && asked.back() == 0) asked.pop_back();
  if (actual.mask != asked) return Status::kAttributeNotSupported;
  return actual.values == given.values ? uint32_t{Status::kSame} : uint32_t{Status::kNotSame};
}

uint32_t onVerify(Nfs4CompoundContext& context, const VerifyArgs& args) {
  uint32_t result = Compare(context, args.attributes);
  return result == Status::kSame ? uint32_t{Status::kOk} : result;
}

uint32_t onNVerify(Nfs4CompoundContext& context, const VerifyArgs& args) {
  uint32_t result = Compare(context, args.attributes);
  return result == Status::kNotSame ? uint32_t{Status::kOk} : result;
}

// READDIR

uint32_t onReaddir(Nfs4CompoundContext& context, const ReadDirArgs& args) {
  if (uint32_t status = context.CheckCurrent()) return status;
  const FilePtr directory = context.current;
  if (!HasItsName(context, directory)) return Status::kStale;  // the next page may be another folder's
  XdrWriter& reply = context.reply;
  const size_t start = reply.size();
  reply.PutFixed(args.verifier);
  const uint32_t max_count = std::min(args.max_count, NfsSettings::kMaxRead);
  context.listing = {directory, args.mask, args.dir_count, max_count, reply.size()};
  NfsSubject subject = context.Subject(directory);
  uint32_t status = context.Events().FireReadDir(subject, static_cast<int64_t>(args.cookie));
  directory->context = subject.context;
  context.service.EndSetAside();
  const Nfs4CompoundContext::Listing listing = std::exchange(context.listing, {});
  for (const FilePtr& file : listing.alike) (void)context.AsMoved(file);
  if (status == Status::kOk && listing.entries == 0 && listing.refused != AddDirResult::kAdded)
    status = Status::kTooSmall;
  if (status != Status::kOk) {
    reply.Truncate(start);
    return status;
  }
  reply.PutUInt32(0);  // no further entry
  reply.PutUInt32(listing.refused == AddDirResult::kAdded);
  return Status::kOk;
}

bool Nfs4CompoundContext::AddDirEntry(const DirEntry& entry, int32_t* result) {
  if (listing.directory == nullptr) return false;
  if (listing.names)
    listing.names->Add(entry.name, entry.file_id);
  else if (listing.refused == AddDirResult::kAdded)
    listing.refused = PackEntry(entry);
  *result = listing.refused;
  return true;
}

int32_t Nfs4CompoundContext::PackEntry(const DirEntry& entry) {
  NfsFileHandles& files = service.files;
  auto millis = [](int64_t time) {
    return platform::UnixMillisFromFileTime(static_cast<platform::FileTime>(time));
  };
  const FileIdentity told{entry.file_id, std::max<int64_t>(millis(entry.creation_time), 0)};
  FilePtr file = files.FindChildHandle(listing.directory, entry.name);
  const int64_t modification_time = millis(entry.modification_time);
  service.lists_birth_times |= IsCreation(told.created, modification_time);
  if (file != nullptr && IsAnother(service, *file, told, modification_time, ChangeNumber::kListing)) {
    service.SetAside(file);  // or clients get the handle of the file that was replaced
    file = files.FindChildHandle(listing.directory, entry.name);
  }
  if (file == nullptr) file = files.CreateFileHandle(listing.directory, entry.name, FileType::kFile);
  if (entry.file_id != 0) {
    if (file->identity.id == 0) file->asked.id = entry.file_id;
    file->file_id = entry.file_id;
    file->identity = told;
  }
  if (FileTypeOfMode(static_cast<uint32_t>(entry.mode)) != FileType::kUnknown)
    file->type = FileTypeOfMode(static_cast<uint32_t>(entry.mode));
  file->mode = entry.mode;
  file->owner = entry.user;
  file->group = entry.group;
  file->link_count = std::max(entry.link_count, 1);
  file->size = entry.size;
  file->access_time = millis(entry.access_time);
  file->modification_time = modification_time;
  file->creation_time = millis(entry.creation_time);
  HearChange(*this, file, ChangeNumber::kListing, entry.modification_time);

  const uint32_t dir_size = static_cast<uint32_t>(sizeof entry.cookie + PaddedLength(entry.name.size()));
  const bool is_over = listing.dir_count != 0 && listing.dir_used + dir_size > listing.dir_count;
  if (is_over && listing.entries > 0) return AddDirResult::kDirCountReached;
  constexpr size_t kRest = 16;  // what stands around the entries
  const size_t before = reply.size();
  reply.PutUInt32(1);
  reply.PutUInt64(static_cast<uint64_t>(entry.cookie));
  reply.PutOpaque(entry.name);
  PutAttributes(*this, file, listing.mask, AttributeUse::kListing, reply);
  if (reply.size() - listing.start + kRest > listing.max_count) {
    reply.Truncate(before);
    return AddDirResult::kMaxCountReached;
  }
  if (files.FindAlike(file) != nullptr) listing.alike.push_back(file);
  listing.dir_used += dir_size;
  ++listing.entries;
  return AddDirResult::kAdded;
}

}  // namespace tarn::nfs
