#include "platform/text/ascii.h"
#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/base/text.h"
#include "vault/errors.h"
#include "vault/records/named_tag.h"
#include "vault/search/query.h"

namespace tarn::vault {

namespace {

int GetName(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  *value = std::u16string(entry.name);
  return 0;
}

int GetPath(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  *value = std::u16string(entry.folder);
  return 0;
}

int GetFullName(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  const bool is_stream = (entry.records.Header().attributes & EntryAttribute::kStream) != 0;
  std::u16string whole;
  const PathParts parts{
      .base = {}, .path = entry.folder, .stream = entry.name, .stream_with_colon = is_stream};
  if (int error = VaultJoinPath(entry.separator, parts, VaultError::kPathNotFound, &whole)) return error;
  *value = std::move(whole);
  return 0;
}

int GetAttributes(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  *value = int64_t{entry.records.Header().attributes};
  return 0;
}

template <uint32_t kAttribute>
int HasAttribute(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  *value = (entry.records.Header().attributes & kAttribute) != 0;
  return 0;
}

template <auto kTime>
int GetTime(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  *value = QueryTime{entry.records.Header().*kTime};
  return 0;
}

int GetSize(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  *value = static_cast<int64_t>(entry.records.Size().size);
  return 0;
}

int GetLinkDestination(const QueriedEntry& entry, std::u16string_view, VaultValue* value) {
  std::u16string target;
  if (int error = entry.get_link_target(&target)) return error;
  *value = std::move(target);
  return 0;
}

int GetNow(const QueriedEntry&, std::u16string_view, VaultValue* value) {
  *value = QueryTime{VaultNow()};
  return 0;
}

int GetToday(const QueriedEntry&, std::u16string_view, VaultValue* value) {
  *value = QueryTime{VaultToday()};
  return 0;
}

// NULL when the entry has no such tag.
int GetTag(const QueriedEntry& entry, std::u16string_view name, VaultValue* value) {
  NamedTag tag;
  const int error = VaultNamedTagFind(entry.records, kTypedTags, name, false, &tag);
  *value = QueryNull{};
  if (error != 0) return error == VaultError::kTagNotFound ? 0 : error;
  const uint8_t* bytes = tag.value.data();
  switch (tag.type) {
    case TagType::kRaw:
      break;
    case TagType::kBool:
      *value = bytes[0] != 0;
      break;
    case TagType::kText:
      *value = std::u16string(LoadTagText(tag.value).c_str());
      break;
    case TagType::kTime:
      *value = QueryTime{LoadLittle<uint64_t>(bytes)};
      break;
    case TagType::kNumber:
      *value = LoadLittle<int64_t>(bytes);
      break;
    case TagType::kNarrowText:
      *value = VaultAnsiToWide(reinterpret_cast<const char*>(bytes));
      break;
  }
  return 0;
}

struct Field {
  std::u16string_view name;
  QueryVariable get;
};
constexpr Field kFields[] = {
    {u"Now", GetNow},
    {u"Today", GetToday},
    {u"FileName", GetName},
    {u"Path", GetPath},
    {u"FullName", GetFullName},
    {u"Attributes", GetAttributes},
    {u"IsFile", HasAttribute<EntryAttribute::kFile>},
    {u"IsDirectory", HasAttribute<EntryAttribute::kDirectory>},
    {u"IsLink", HasAttribute<EntryAttribute::kSymbolicLink>},
    {u"IsEncrypted", HasAttribute<EntryAttribute::kEncrypted>},
    {u"IsCompressed", HasAttribute<EntryAttribute::kCompressed>},
    {u"CreationTime", GetTime<&EntryHeader::created>},
    {u"LastAccessTime", GetTime<&EntryHeader::accessed>},
    {u"ModificationTime", GetTime<&EntryHeader::modified>},
    {u"Size", GetSize},
    {u"LinkDestination", GetLinkDestination},
};

}  // namespace

QueryVariable VaultQueryResolveEntryField(std::u16string_view name) {
  for (const Field& field : kFields)
    if (platform::EqualsIgnoreCase(name, field.name)) return field.get;
  return GetTag;
}

}  // namespace tarn::vault
