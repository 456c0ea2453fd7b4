// What each operation is asked (RFC 7531). Fields() gives a record's fields in the order of the wire; those whose shape
// depends on an earlier field have a Read of their own.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

#include "nfs/wire/xdr.h"

namespace tarn::nfs {

template <class Record>
concept HasFields = requires(Record& record) {
  record.Fields();
};
template <class Record>
concept ReadsItself = requires(Record& record, XdrReader& in) {
  record.Read(in);
};

inline void Read(XdrReader& in, uint32_t& value) {
  value = in.UInt32();
}
inline void Read(XdrReader& in, uint64_t& value) {
  value = in.UInt64();
}
inline void Read(XdrReader& in, bool& value) {
  value = in.Bool();
}
inline void Read(XdrReader& in, std::string& text) {
  text = in.Text();
}
inline void Read(XdrReader& in, XdrOpaque& opaque) {
  opaque = in.Opaque();
}
inline void Read(XdrReader& in, std::vector<uint32_t>& values) {
  values = in.Array();
}
inline void Read(XdrReader& in, std::vector<ByteView>& data) {
  data = in.OpaqueInPlace();
}
template <size_t N>
void Read(XdrReader& in, std::array<uint8_t, N>& bytes) {
  in.Fixed(bytes);
}
template <ReadsItself Record>
void Read(XdrReader& in, Record& record) {
  record.Read(in);
}
template <HasFields Record>
void Read(XdrReader& in, Record& record) {
  std::apply([&in](auto&... field) { (Read(in, field), ...); }, record.Fields());
}

// Shared by several

using Verifier = std::array<uint8_t, 8>;

struct StateId {
  uint32_t seqid = 0;
  std::array<uint8_t, 12> other{};
  auto Fields() { return std::tie(seqid, other); }
  bool IsAll(uint8_t value) const {  // the special ones of RFC 7530, 9.1.4.3
    return std::ranges::all_of(other, [=](uint8_t byte) { return byte == value; });
  }
};

inline void PutStateId(XdrWriter& out, const StateId& state) {
  out.PutUInt32(state.seqid);
  out.PutFixed(state.other);
}

constexpr uint32_t kLongestOwner = 1024;  // also of a client's id (NFS4_OPAQUE_LIMIT)

struct Owner {
  uint64_t client_id = 0;
  XdrOpaque name;
  auto Fields() { return std::tie(client_id, name); }
};

struct GivenAttributes {
  std::vector<uint32_t> mask;
  std::string values;
  auto Fields() { return std::tie(mask, values); }
};

struct NoArgs {
  auto Fields() { return std::tie(); }
};
struct NameArgs {
  std::string name;
  auto Fields() { return std::tie(name); }
};
struct ClientIdArgs {
  uint64_t client_id = 0;
  auto Fields() { return std::tie(client_id); }
};

// By operation

struct AccessArgs {
  uint32_t access = 0;
  auto Fields() { return std::tie(access); }
};

struct CloseArgs {
  uint32_t seqid = 0;
  StateId open;
  auto Fields() { return std::tie(seqid, open); }
};

struct CommitArgs {
  uint64_t offset = 0;
  uint32_t count = 0;
  auto Fields() { return std::tie(offset, count); }
};

struct CreateArgs {
  uint32_t type = 0;
  std::string link_target;
  std::string name;
  GivenAttributes attributes;

  void Read(XdrReader& in);
};

struct DelegReturnArgs {
  StateId delegation;
  auto Fields() { return std::tie(delegation); }
};

struct GetAttrArgs {
  std::vector<uint32_t> mask;
  auto Fields() { return std::tie(mask); }
};

struct LockRange {
  uint64_t offset = 0;
  uint64_t length = 0;
  auto Fields() { return std::tie(offset, length); }
};

struct LockType {
  enum : uint32_t { kShared = 1, kExclusive = 2, kWaitingShared = 3, kWaitingExclusive = 4 };
};

struct LockArgs {
  uint32_t type = 0;
  bool reclaim = false;
  LockRange range;
  bool is_new_owner = false;
  StateId state;  // the open's for a new owner, else the lock's
  Owner owner;    // a new one's

  void Read(XdrReader& in);
};

struct LockTArgs {
  uint32_t type = 0;
  LockRange range;
  Owner owner;
  auto Fields() { return std::tie(type, range, owner); }
};

struct LockUArgs {
  uint32_t type = 0;
  uint32_t seqid = 0;
  StateId lock;
  LockRange range;
  auto Fields() { return std::tie(type, seqid, lock, range); }
};

struct OpenArgs {
  enum Type : uint32_t { kNoCreate = 0, kCreate = 1 };
  enum Mode : uint32_t { kUnchecked = 0, kGuarded = 1, kExclusive = 2 };
  enum Access : uint32_t { kRead = 1, kWrite = 2 };
  enum Claim : uint32_t { kNull = 0, kPrevious = 1, kDelegateCurrent = 2, kDelegatePrevious = 3 };

  uint32_t seqid = 0;
  uint32_t share_access = 0;
  uint32_t share_deny = 0;
  Owner owner;
  uint32_t type = kNoCreate;
  uint32_t mode = kUnchecked;
  GivenAttributes attributes;
  Verifier verifier{};
  uint32_t claim = kNull;
  std::string name;

  void Read(XdrReader& in);
};

struct OpenDowngradeArgs {
  StateId open;
  uint32_t seqid = 0;
  uint32_t share_access = 0;
  uint32_t share_deny = 0;
  auto Fields() { return std::tie(open, seqid, share_access, share_deny); }
};

struct ReadArgs {
  StateId state;
  uint64_t offset = 0;
  uint32_t count = 0;
  auto Fields() { return std::tie(state, offset, count); }
};

struct ReadDirArgs {
  uint64_t cookie = 0;
  Verifier verifier{};
  uint32_t dir_count = 0;
  uint32_t max_count = 0;
  std::vector<uint32_t> mask;
  auto Fields() { return std::tie(cookie, verifier, dir_count, max_count, mask); }
};

struct RenameArgs {
  std::string old_name;
  std::string new_name;
  auto Fields() { return std::tie(old_name, new_name); }
};

struct SetAttrArgs {
  StateId state;
  GivenAttributes attributes;
  auto Fields() { return std::tie(state, attributes); }
};

struct SetClientIdArgs {
  Verifier verifier{};
  XdrOpaque id;
  uint32_t callback_program = 0;
  std::string callback_network;
  std::string callback_address;
  uint32_t callback_id = 0;
  auto Fields() {
    return std::tie(verifier, id, callback_program, callback_network, callback_address, callback_id);
  }
};

struct SetClientIdConfirmArgs {
  uint64_t client_id = 0;
  Verifier verifier{};
  auto Fields() { return std::tie(client_id, verifier); }
};

struct VerifyArgs {
  GivenAttributes attributes;
  auto Fields() { return std::tie(attributes); }
};

struct WriteArgs {
  static constexpr uint32_t kUnstable = 0;

  StateId state;
  uint64_t offset = 0;
  uint32_t stable = 0;
  std::vector<ByteView> data;
  auto Fields() { return std::tie(state, offset, stable, data); }
};

struct ReleaseLockOwnerArgs {
  Owner owner;
  auto Fields() { return std::tie(owner); }
};

}  // namespace tarn::nfs
