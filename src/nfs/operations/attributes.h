// A file's attributes (RFC 7530, 5): asked of the application, written for clients, and set as clients wish.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "nfs/operations/compound.h"
#include "nfs/wire/args.h"

namespace tarn::nfs {

using AttributeMask = std::vector<uint32_t>;

bool HasAttribute(std::span<const uint32_t> mask, int number);
void AddAttribute(AttributeMask* mask, int number);
bool HasFileHandle(std::span<const uint32_t> mask);

// Raises GetAttr and keeps what it answers with the file. When the answer is about another file, which somebody has put in
// its place beside the server, this one is gone and the status is kStale.
uint32_t RefreshAttributes(Nfs4CompoundContext& context, const FilePtr& file);
// After what was told of the file is kept with it, but for the time of its last change: clients see that in milliseconds.
void HearChange(Nfs4CompoundContext& context, const FilePtr& file, ChangeNumber::Teller teller,
                int64_t modification_time);
// Some applications tell the last change in place of the creation. That is never before the modification, unless a client has
// set one that is still to come.
bool IsCreation(int64_t created, int64_t modification_time);
// Whether what is told now is about another file than what is known.
bool IsAnother(const NfsService& service, const NfsFileHandle& file, const FileIdentity& now,
               int64_t modification_time, ChangeNumber::Teller teller);
// Whether its name still leads to the file; else it is gone, or nameless. That question has no context, which would lead to
// an open file wherever it is. Nothing is asked where the application has no ids.
bool HasItsName(Nfs4CompoundContext& context, const FilePtr& file);
uint32_t AskByItsName(Nfs4CompoundContext& context, const FilePtr& file);  // with that question's status
// The same, when one of the attributes is only known to the application.
uint32_t RefreshIfAsked(Nfs4CompoundContext& context, const FilePtr& file, std::span<const uint32_t> mask);

// Writes those of the attributes that there are; a directory's listing has fewer.
enum class AttributeUse { kFile, kListing };
void PutAttributes(Nfs4CompoundContext& context, const FilePtr& file, std::span<const uint32_t> mask,
                   AttributeUse use, XdrWriter& out);

// What a client wants to set.
struct NewAttributes {
  std::optional<int64_t> size;
  std::optional<uint32_t> mode;
  std::optional<std::string> owner;
  std::optional<std::string> group;
  std::optional<int64_t> access_time;  // in 100 nanoseconds since 1601
  std::optional<int64_t> modification_time;
  bool has_creation_time = false;  // counted as set, and ignored

  bool IsEmpty() const { return !size && !mode && !owner && !group && !access_time && !modification_time; }
};

// The status for attributes that can't be set or aren't all there.
uint32_t ReadNewAttributes(const GivenAttributes& given, NewAttributes* attributes);
// Stops at the first failure; `applied` gets what was set before.
uint32_t ApplyAttributes(Nfs4CompoundContext& context, const FilePtr& file, NewAttributes attributes,
                         AttributeMask* applied);

}  // namespace tarn::nfs
