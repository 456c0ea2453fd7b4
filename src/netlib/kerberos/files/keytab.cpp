#include "netlib/kerberos/files/keytab.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/base/files/local_file.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/kerberos/files/file_reader.h"

namespace tarn {

namespace {

constexpr int kVersionWithoutNameType = 1;

// Drops, from the end, what doesn't fit; one always stays.
template <typename Fits>
void Narrow(std::vector<int>* candidates, Fits fits) {
  for (size_t i = candidates->size(); i-- > 0 && candidates->size() > 1;)
    if (!fits((*candidates)[i])) candidates->erase(candidates->begin() + static_cast<ptrdiff_t>(i));
}

}  // namespace

int KrbKeytab::Load(const char* file_name) {
  *this = {};
  file_name_ = file_name;
  if (file_name_.empty()) return 0;
  String file;
  file.MakeSecure();
  if (int error = ReadWholeFile(std::string(KrbPathIn(file_name_)).c_str(), file)) return error;
  KrbFileReader reader(file);
  reader.Get<uint8_t>();  // the format's number
  version_ = reader.Get<uint8_t>();
  while (reader.IsSound() && !reader.IsAtEnd()) {
    const int64_t size = reader.Get<int32_t>();
    if (size == 0 && reader.IsSound()) return 0;
    const ByteView entry = reader.Bytes(static_cast<size_t>(std::abs(size)));
    if (!reader.IsSound()) break;
    if (size < 0) continue;  // a hole, where an entry was removed
    if (int error = ReadEntry(entry)) return error;
  }
  return reader.IsSound() ? 0 : Error::kReadPastEnd;
}

int KrbKeytab::ReadEntry(ByteView bytes) {
  KrbFileReader reader(bytes);
  KrbKeytabEntry entry;
  const int count = reader.Get<uint16_t>();
  entry.realm = reader.CountedText<uint16_t>();
  for (int i = 0; i < count && reader.IsSound(); ++i)
    entry.principal += (i > 0 ? "/" : "") + reader.CountedText<uint16_t>();
  if (version_ != kVersionWithoutNameType) reader.Get<uint32_t>();
  reader.Get<uint32_t>();  // when it was written
  entry.key_version = reader.Get<uint8_t>();
  entry.key.enctype = reader.Get<uint16_t>();
  if (int error = entry.key.bytes.Assign(reader.Counted<uint16_t>())) return error;
  if (!reader.IsSound()) return Error::kReadPastEnd;
  if (reader.Left() >= sizeof(uint32_t))
    if (uint32_t version = reader.Get<uint32_t>()) entry.key_version = version;
  entries_.push_back(std::move(entry));
  return 0;
}

bool KrbKeytab::FindKey(int enctype, const Wanted& wanted) {
  std::vector<int> candidates;
  for (size_t i = 0; i < entries_.size(); ++i)
    if (entries_[i].key.enctype == enctype) candidates.push_back(static_cast<int>(i));
  if (candidates.empty()) return false;
  const auto at = [this](int i) -> const KrbKeytabEntry& { return entries_[static_cast<size_t>(i)]; };
  const auto is_own = [&](int i) { return at(i).principal == wanted.principal; };
  if (std::ranges::any_of(candidates, is_own)) std::erase_if(candidates, [&](int i) { return !is_own(i); });
  if (!wanted.realm.empty())
    Narrow(&candidates, [&](int i) { return EqualsIgnoreCase(at(i).realm, wanted.realm); });
  if (wanted.key_version > 0) {
    const auto version = static_cast<uint32_t>(wanted.key_version);
    Narrow(&candidates, [&](int i) { return at(i).key_version == version; });
  }
  selected_ = candidates.front();
  if (wanted.key_version > 0) return true;
  const KrbKeytabEntry& first = at(selected_);
  for (int i : candidates) {
    const bool is_same = at(i).principal == first.principal && at(i).realm == first.realm;
    if (is_same && at(i).key_version > at(selected_).key_version) selected_ = i;
  }
  return true;
}

}  // namespace tarn
