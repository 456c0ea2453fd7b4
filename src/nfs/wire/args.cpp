#include "nfs/wire/args.h"

#include "nfs/wire/file_type.h"

namespace tarn::nfs {

void CreateArgs::Read(XdrReader& in) {
  type = in.UInt32();
  if (type == FileType::kSymbolicLink) link_target = in.Text();
  if (type == FileType::kBlockDevice || type == FileType::kCharacterDevice) in.UInt64();  // its numbers
  name = in.Text();
  nfs::Read(in, attributes);
}

void LockArgs::Read(XdrReader& in) {
  type = in.UInt32();
  reclaim = in.Bool();
  nfs::Read(in, range);
  is_new_owner = in.Bool();
  if (is_new_owner) in.UInt32();  // the open's sequence
  nfs::Read(in, state);
  in.UInt32();  // the lock's
  if (is_new_owner) nfs::Read(in, owner);
}

void OpenArgs::Read(XdrReader& in) {
  seqid = in.UInt32();
  share_access = in.UInt32();
  share_deny = in.UInt32();
  nfs::Read(in, owner);
  type = in.UInt32();
  if (type == kCreate) {
    mode = in.UInt32();
    if (mode == kExclusive)
      in.Fixed(verifier);
    else
      nfs::Read(in, attributes);
  }
  claim = in.UInt32();
  if (claim == kPrevious) in.UInt32();  // the kind of delegation
  if (claim == kDelegateCurrent) {
    StateId delegation;
    nfs::Read(in, delegation);
  }
  if (claim != kPrevious) name = in.Text();
}

}  // namespace tarn::nfs
