#include "platform/system/pending_renames.h"

#include <string_view>

#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/files/paths.h"
#include "platform/system/registry.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kKey = u"SYSTEM\\CurrentControlSet\\Control\\Session Manager";
constexpr std::u16string_view kValue = u"PendingFileRenameOperations";
constexpr std::u16string_view kPrefix = u"\\??\\";
const std::vector<uint8_t> kEndOfList = {0, 0};

// The text at `at` without its terminator; false when the bytes end before it.
bool ReadText(const std::vector<uint8_t>& bytes, size_t* at, std::u16string* text) {
  text->clear();
  for (; *at + 2 <= bytes.size(); *at += 2) {
    const auto unit = static_cast<char16_t>(bytes[*at] | bytes[*at + 1] << 8);
    if (unit == 0) return *at += 2, true;
    text->push_back(unit);
  }
  return false;
}

void AppendText(std::vector<uint8_t>* bytes, std::u16string_view text) {
  const std::vector<uint8_t> added = RegistryText(text).data;
  bytes->insert(bytes->end(), added.begin(), added.end());
}

// An entry as a name for the file functions; empty for one that is void, which would else count as a relative name.
std::u16string FileOf(std::u16string_view entry) {
  if (entry.starts_with(u'!')) entry.remove_prefix(1);
  if (!entry.starts_with(kPrefix)) return {};
  std::u16string file(entry.substr(kPrefix.size()));
  const bool is_absolute = file.starts_with(u'/') || file.starts_with(u'\\') || IsOnDrive(file.c_str());
  return is_absolute ? file : std::u16string();
}

void Delete(const std::u16string& file) {
  if (DeleteFile(file.c_str()) != 0) (void)!RemoveDirectory(file.c_str());
}

}  // namespace

int PendingRenames::Read() {
  *this = {};
  RegistryValue value;
  const int error = RegistryRead(kKey, kValue, &value);
  if (error == SystemError::kFileNotFound || error == SystemError::kPathNotFound) return 0;
  if (error != 0) return error;
  size_t at = 0, end_of_pair = 0;
  for (PendingRename pair; ReadText(value.data, &at, &pair.source) && ReadText(value.data, &at, &pair.target);
       end_of_pair = at)
    pairs.push_back(pair);
  rest.assign(value.data.begin() + end_of_pair, value.data.end());
  if (rest == kEndOfList) rest.clear();
  return 0;
}

int PendingRenames::Write() const {
  if (pairs.empty() && rest.empty()) {
    const int error = RegistryDeleteValue(kKey, kValue);
    return error == SystemError::kFileNotFound ? 0 : error;
  }
  RegistryValue value = {RegistryType::kTexts, {}};
  for (const PendingRename& pair : pairs) {
    AppendText(&value.data, pair.source);
    AppendText(&value.data, pair.target);
  }
  const std::vector<uint8_t>& end = rest.empty() ? kEndOfList : rest;
  value.data.insert(value.data.end(), end.begin(), end.end());
  return RegistryWrite(kKey, kValue, value);
}

int MoveFileEx(const char16_t* from, const char16_t* to, unsigned options) {
  if (!(options & MoveOption::kDelayUntilRestart)) return MoveFile(from, to, options);
  PendingRename pair;
  if (int error = GetFullPathName(from, &pair.source)) return error;
  pair.source.insert(0, kPrefix);
  if (to != nullptr) {
    if (int error = GetFullPathName(to, &pair.target)) return error;
    pair.target.insert(0, kPrefix);
    if (options & MoveOption::kReplaceExisting) pair.target.insert(0, u"!");
  }
  PendingRenames list;
  if (int error = list.Read()) return error;
  list.pairs.push_back(std::move(pair));
  return list.Write();
}

void RunPendingRenames() {
  PendingRenames list;
  if (list.Read() != 0) return;
  for (const PendingRename& pair : list.pairs) {
    const std::u16string source = FileOf(pair.source), target = FileOf(pair.target);
    if (source.empty()) continue;
    if (pair.target.empty())
      Delete(source);
    else if (!target.empty())
      (void)!MoveFile(source.c_str(), target.c_str(),
                      pair.target.starts_with(u'!') ? MoveOption::kReplaceExisting : 0u);
  }
  (void)!RegistryDeleteValue(kKey, kValue);
}

}  // namespace tarn::platform
