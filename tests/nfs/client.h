// A client whose calls and replies are written and read by libnfs, over a connection in memory.
//
//   Client client(server);
//   CHECK(client.Run({PutRoot(), Lookup("a"), GetFh()}) == Statuses{0, 0, 0});
//   std::string handle = client.Handle();
#pragma once

#include <nfsc/libnfs.h>
// The others need it before them.
#include <nfsc/libnfs-raw-nfs4.h>
#include <nfsc/libnfs-zdr.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "netlib/base/bytes/endian.h"
#include "nfs/application.h"
#include "nfs/session.h"
#include "nfs/wire/rpc.h"

namespace tarn::nfs {

using Statuses = std::vector<uint32_t>;
using Op = nfs_argop4;

// Texts that a call points to stay until the thread ends: there are few.
inline char* Keep(std::string text) {
  thread_local std::deque<std::string> kept;
  return kept.emplace_back(std::move(text)).data();
}
template <class Text>
Text MakeText(const std::string& text) {
  return Text{static_cast<u_int>(text.size()), Keep(text)};
}
inline bitmap4 MakeMask(std::initializer_list<int> attributes) {
  auto* words = reinterpret_cast<uint32_t*>(Keep(std::string(8, '\0')));
  for (int number : attributes) words[number / 32] |= 1u << number % 32;
  return {2, words};
}

inline Op MakeOp(nfs_opnum4 number) {
  Op op;
  std::memset(&op, 0, sizeof op);
  op.argop = number;
  return op;
}
inline Op PutRoot() {
  return MakeOp(OP_PUTROOTFH);
}
inline Op GetFh() {
  return MakeOp(OP_GETFH);
}
inline Op SaveFh() {
  return MakeOp(OP_SAVEFH);
}
inline Op RestoreFh() {
  return MakeOp(OP_RESTOREFH);
}
inline Op ReadLink() {
  return MakeOp(OP_READLINK);
}
inline Op PutFh(const std::string& handle) {
  Op op = MakeOp(OP_PUTFH);
  op.nfs_argop4_u.opputfh.object = MakeText<nfs_fh4>(handle);
  return op;
}
inline Op Lookup(const std::string& name) {
  Op op = MakeOp(OP_LOOKUP);
  op.nfs_argop4_u.oplookup.objname = MakeText<component4>(name);
  return op;
}
inline Op Remove(const std::string& name) {
  Op op = MakeOp(OP_REMOVE);
  op.nfs_argop4_u.opremove.target = MakeText<component4>(name);
  return op;
}
inline Op Rename(const std::string& from, const std::string& to) {
  Op op = MakeOp(OP_RENAME);
  op.nfs_argop4_u.oprename = {MakeText<component4>(from), MakeText<component4>(to)};
  return op;
}
inline Op Link(const std::string& name) {
  Op op = MakeOp(OP_LINK);
  op.nfs_argop4_u.oplink.newname = MakeText<component4>(name);
  return op;
}
inline Op MakeDir(const std::string& name, fattr4 attributes = {}) {
  Op op = MakeOp(OP_CREATE);
  CREATE4args& args = op.nfs_argop4_u.opcreate;
  args.objtype.type = NF4DIR;
  args.objname = MakeText<component4>(name);
  args.createattrs = attributes;
  return op;
}
inline Op MakeLink(const std::string& name, const std::string& target) {
  Op op = MakeDir(name);
  op.nfs_argop4_u.opcreate.objtype.type = NF4LNK;
  op.nfs_argop4_u.opcreate.objtype.createtype4_u.linkdata = MakeText<linktext4>(target);
  return op;
}
inline Op GetAttr(std::initializer_list<int> attributes) {
  Op op = MakeOp(OP_GETATTR);
  op.nfs_argop4_u.opgetattr.attr_request = MakeMask(attributes);
  return op;
}

// Attributes with values of 32 or 64 bits.
struct Value {
  int attribute;
  uint64_t value;
  int size;
};
inline fattr4 Attributes(std::initializer_list<Value> values) {
  std::string bytes;
  bitmap4 mask = MakeMask({});
  for (const Value& value : values) {
    mask.bitmap4_val[value.attribute / 32] |= 1u << value.attribute % 32;
    for (int i = value.size - 1; i >= 0; --i) bytes += static_cast<char>(value.value >> 8 * i);
  }
  return {mask, MakeText<attrlist4>(bytes)};
}
inline Value Size(uint64_t size) {
  return {FATTR4_SIZE, size, 8};
}
inline Value Mode(uint32_t mode) {
  return {FATTR4_MODE, mode, 4};
}

inline Op SetAttr(fattr4 attributes, stateid4 state = {}) {
  Op op = MakeOp(OP_SETATTR);
  op.nfs_argop4_u.opsetattr = {state, attributes};
  return op;
}
inline Op Verify(fattr4 attributes, bool negated = false) {
  Op op = MakeOp(negated ? OP_NVERIFY : OP_VERIFY);
  op.nfs_argop4_u.opverify.obj_attributes = attributes;
  return op;
}
inline Op ReadDir(uint64_t cookie, uint32_t max_count, std::initializer_list<int> attributes,
                  uint32_t dir_count = 0) {
  Op op = MakeOp(OP_READDIR);
  READDIR4args& args = op.nfs_argop4_u.opreaddir;
  args.cookie = cookie;
  args.dircount = dir_count;
  args.maxcount = max_count;
  args.attr_request = MakeMask(attributes);
  return op;
}

inline constexpr uint64_t kClientId = 7, kOtherClient = 8;  // both are known

inline Op Open(const std::string& name, uint32_t access = 3, uint32_t deny = 0,
               const std::string& owner = "o", uint64_t client = kClientId) {
  Op op = MakeOp(OP_OPEN);
  OPEN4args& args = op.nfs_argop4_u.opopen;
  args.share_access = access;
  args.share_deny = deny;
  args.owner = {client, {static_cast<u_int>(owner.size()), Keep(owner)}};
  args.claim.claim = CLAIM_NULL;
  args.claim.open_claim4_u.file = MakeText<component4>(name);
  return op;
}
inline Op Create(const std::string& name, createmode4 mode = UNCHECKED4, fattr4 attributes = {},
                 const char* verifier = "") {
  Op op = Open(name);
  OPEN4args& args = op.nfs_argop4_u.opopen;
  args.openhow.opentype = OPEN4_CREATE;
  createhow4& how = args.openhow.openflag4_u.how;
  how.mode = mode;
  if (mode == EXCLUSIVE4)
    std::string_view(verifier).copy(how.createhow4_u.createverf, sizeof how.createhow4_u.createverf);
  else
    how.createhow4_u.createattrs = attributes;
  return op;
}
inline Op Close(stateid4 state) {
  Op op = MakeOp(OP_CLOSE);
  op.nfs_argop4_u.opclose = {0, state};
  return op;
}
inline Op Read(uint64_t offset, uint32_t count, stateid4 state = {}) {
  Op op = MakeOp(OP_READ);
  op.nfs_argop4_u.opread = {state, offset, count};
  return op;
}
inline Op Write(uint64_t offset, const std::string& data, stateid4 state = {}) {
  Op op = MakeOp(OP_WRITE);
  op.nfs_argop4_u.opwrite = {state, offset, UNSTABLE4, {static_cast<u_int>(data.size()), Keep(data)}};
  return op;
}
inline Op Downgrade(stateid4 open, uint32_t access, uint32_t deny) {
  Op op = MakeOp(OP_OPEN_DOWNGRADE);
  op.nfs_argop4_u.opopen_downgrade = {open, 0, access, deny};
  return op;
}
inline Op Lock(stateid4 state, bool is_new_owner, uint64_t offset = 0, uint64_t length = 1,
               nfs_lock_type4 type = WRITE_LT, const char* owner = "l") {
  Op op = MakeOp(OP_LOCK);
  LOCK4args& args = op.nfs_argop4_u.oplock;
  args.locktype = type;
  args.offset = offset;
  args.length = length;
  args.locker.new_lock_owner = is_new_owner;
  if (is_new_owner)
    args.locker.locker4_u.open_owner = {0, state, 0, {kClientId, {1, Keep(owner)}}};
  else
    args.locker.locker4_u.lock_owner = {state, 0};
  return op;
}
inline Op TestLock(const char* owner, uint64_t offset, uint64_t length, nfs_lock_type4 type = WRITE_LT) {
  Op op = MakeOp(OP_LOCKT);
  op.nfs_argop4_u.oplockt = {type, offset, length, {kClientId, {1, Keep(owner)}}};
  return op;
}
inline Op Unlock(stateid4 state, uint64_t length = 1, uint64_t offset = 0) {
  Op op = MakeOp(OP_LOCKU);
  op.nfs_argop4_u.oplocku = {WRITE_LT, 0, state, offset, length};
  return op;
}
inline Op ReleaseLockOwner(const char* owner) {
  Op op = MakeOp(OP_RELEASE_LOCKOWNER);
  op.nfs_argop4_u.oprelease_lockowner.lock_owner = {kClientId, {1, Keep(owner)}};
  return op;
}
inline Op SetClientId(const std::string& name, const char* verifier, const std::string& address = "0.0.0.0") {
  Op op = MakeOp(OP_SETCLIENTID);
  SETCLIENTID4args& args = op.nfs_argop4_u.opsetclientid;
  std::string_view(verifier).copy(args.client.verifier, sizeof args.client.verifier);
  args.client.id = {static_cast<u_int>(name.size()), Keep(name)};
  args.callback.cb_location = {Keep("tcp"), Keep(address + ".3.1")};
  return op;
}
inline Op Renew(uint64_t client) {
  Op op = MakeOp(OP_RENEW);
  op.nfs_argop4_u.oprenew.clientid = client;
  return op;
}

// The record of a COMPOUND.
inline std::string MakeCall(std::vector<Op> ops, uint32_t xid = 1, uint32_t minor_version = 0) {
  XdrWriter head;
  for (uint32_t value : {0u, xid, 0u, 2u, 100003u, 4u, 1u, 0u, 0u, 0u, 0u}) head.PutUInt32(value);
  COMPOUND4args args = {{3, Keep("tag")}, minor_version, {static_cast<u_int>(ops.size()), ops.data()}};
  static thread_local std::string body(0x120000, '\0');
  ZDR zdr;
  libnfs_zdrmem_create(&zdr, body.data(), static_cast<uint32_t>(body.size()), ZDR_ENCODE);
  if (!zdr_COMPOUND4args(&zdr, &args)) return {};
  head.PutFixed(BytesOf(body).first(libnfs_zdr_getpos(&zdr)));
  libnfs_zdr_destroy(&zdr);
  FinishReply(head);
  return {reinterpret_cast<const char*>(head.Bytes().data()), head.size()};
}

// What clients connect to: an application's files, and a clock that stands still.
struct TestServer {
  explicit TestServer(std::map<std::string, TestApplication::File> files) {
    application.files.merge(files);
    clock.Advance(1000);
    service.Start(false);
    for (uint64_t id : {kClientId, kOtherClient})
      service.state.Enter(std::to_string(id), "0.0.0.0", {}, id, 0);
  }
  platform::ManualClock clock;
  TestApplication application;
  NfsService service{application};
};

class Client final : public NfsPeer {
 public:
  explicit Client(NfsService& service, int32_t id = 1, bool verbose = false)
      : session(*this, service, id, static_cast<uint32_t>(1000 + id), verbose) {}
  ~Client() { Free(); }

  Statuses Run(std::vector<Op> ops) {
    static uint32_t last_call = 0;
    return Call(MakeCall(std::move(ops), ++last_call));
  }
  Statuses Call(const std::string& call) {
    Free();
    received.clear();
    is_connected = session.Receive(BytesOf(call));
    if (!is_connected) return {};
    constexpr size_t kHead = 28;  // of a reply to a call without a verifier
    if (received.size() <= kHead) return {};
    ZDR zdr;
    libnfs_zdrmem_create(&zdr, received.data() + kHead, static_cast<uint32_t>(received.size() - kHead),
                         ZDR_DECODE);
    is_valid_ = zdr_COMPOUND4res(&zdr, &reply_) != 0 && libnfs_zdr_getpos(&zdr) == received.size() - kHead;
    zdr_ = zdr;
    Statuses statuses;
    if (!is_valid_) return statuses;
    for (u_int i = 0; i < reply_.resarray.resarray_len; ++i) {
      results_.push_back(Aligned(reply_.resarray.resarray_val + i));
      statuses.push_back(static_cast<uint32_t>(results_.back().nfs_resop4_u.opgetattr.status));
    }
    return statuses;
  }

  // libnfs packs what it decodes without regard to alignment.
  template <class T>
  static T Aligned(const T* at) {
    T copy;
    std::memcpy(static_cast<void*>(&copy), static_cast<const void*>(at), sizeof copy);
    return copy;
  }

  // Of the last call: the result of its last operation, or another one's.
  const nfs_resop4& Result(int from_end = 0) const { return results_[results_.size() - 1 - from_end]; }
  std::string Handle(int from_end = 0) const {
    const nfs_fh4& handle = Result(from_end).nfs_resop4_u.opgetfh.GETFH4res_u.resok4.object;
    return {handle.nfs_fh4_val, handle.nfs_fh4_len};
  }
  stateid4 Opened(int from_end = 0) const {
    return Result(from_end).nfs_resop4_u.opopen.OPEN4res_u.resok4.stateid;
  }
  std::string Values(int from_end = 0) const {
    const attrlist4& values =
        Result(from_end).nfs_resop4_u.opgetattr.GETATTR4res_u.resok4.obj_attributes.attr_vals;
    return {values.attrlist4_val, values.attrlist4_len};
  }

  size_t SendReply(ByteView reply) override {
    size_t count = std::min(reply.size(), room);
    received.append(reinterpret_cast<const char*>(reply.data()), count);
    room -= count;
    return count;
  }

  bool HasAllReplies() override { return hears; }

  NfsSession session;
  bool is_connected = true;
  bool hears = true;  // what was sent to it
  std::string received;
  size_t room = SIZE_MAX;  // that the network has for replies

 private:
  void Free() {
    if (zdr_.mem != nullptr) libnfs_zdr_destroy(&zdr_);
    zdr_ = {};
    reply_ = {};
    results_.clear();
  }

  ZDR zdr_{};
  COMPOUND4res reply_{};
  std::vector<nfs_resop4> results_;
  bool is_valid_ = false;
};

}  // namespace tarn::nfs
