#include "platform/setup/inf.h"

#include <algorithm>
#include <charconv>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/machine.h"
#include "platform/text/ascii.h"
#include "platform/text/text.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kStrings = u"Strings";
constexpr size_t kMostBytes = 16 << 20;

std::u16string_view Trimmed(std::u16string_view text) {
  constexpr std::u16string_view kBlanks = u" \t\r\n";
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

// UTF-16 with its mark, else UTF-8.
std::u16string Decode(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE")) {
    std::u16string text;
    for (size_t i = 2; i + 1 < bytes.size(); i += 2)
      text += static_cast<char16_t>(static_cast<unsigned char>(bytes[i]) |
                                    static_cast<unsigned char>(bytes[i + 1]) << 8);
    return text;
  }
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
  std::u16string text(bytes.size(), u'\0');
  const int units =
      MultiByteToWideChar(CodePage::kUtf8, bytes.data(), static_cast<int>(bytes.size()), text.data(),
                          static_cast<int>(text.size()), ConvertOption::kReplaceInvalid);
  text.resize(static_cast<size_t>(units));
  return text;
}

// Where one part of a line ends: at the first of these characters outside quotation marks.
size_t EndOfPart(std::u16string_view text, std::u16string_view ends) {
  bool is_quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == u'"') is_quoted = !is_quoted;
    if (!is_quoted && ends.find(text[i]) != ends.npos) return i;
  }
  return text.size();
}

std::u16string Unquoted(std::u16string_view text) {
  std::u16string plain;
  bool is_quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool is_quote = text[i] == u'"';
    const bool is_doubled = is_quote && is_quoted && text.substr(i + 1).starts_with(u'"');
    if (is_quote && !is_doubled) is_quoted = !is_quoted;
    if (!is_quote || is_doubled) plain += text[i];
    i += is_doubled;
  }
  return plain;
}

// The folders that numbers between percent signs stand for.
std::u16string SystemFolder(std::u16string_view number) {
  constexpr struct {
    std::u16string_view number;
    std::u16string_view folder;
  } kFolders[] = {{u"10", u""}, {u"11", u"\\System32"}, {u"12", u"\\System32\\drivers"}, {u"17", u"\\INF"}};
  for (const auto& row : kFolders)
    if (row.number == number) return Machine::Current().WindowsDirectory() + std::u16string(row.folder);
  return {};
}

}  // namespace

int InfFile::Open(const std::u16string& path) {
  File file;
  uint64_t size = 0;
  if (int error = CreateFile(path.c_str(), {}, &file)) return error;
  if (int error = GetFileSize(file, &size)) return error;
  if (size > kMostBytes) return FailWith(InfError::kNotAnInf);
  std::string bytes(size, '\0');
  size_t read = 0;
  if (int error = ReadFile(file, uint64_t{0}, bytes.data(), bytes.size(), &read)) return error;
  sections_.clear();
  const std::u16string text = Decode(std::string_view(bytes).substr(0, read));
  Read(text);
  return Find(u"Version") ? 0 : FailWith(InfError::kNotAnInf);
}

// Twice, as the strings may stand behind the lines that use them.
void InfFile::Read(std::u16string_view text) {
  std::vector<Section> found;
  for (int pass = 0; pass < 2; ++pass) {
    found.clear();
    std::u16string whole_line;
    for (std::u16string_view rest = text; !rest.empty();) {
      std::u16string_view line = rest.substr(0, rest.find(u'\n'));
      rest.remove_prefix(std::min(line.size() + 1, rest.size()));
      line = Trimmed(line.substr(0, EndOfPart(line, u";")));
      whole_line += line;
      if (whole_line.ends_with(u'\\') && !rest.empty()) {
        whole_line.pop_back();
        continue;
      }
      if (whole_line.starts_with(u'[') && whole_line.ends_with(u']'))
        found.push_back({whole_line.substr(1, whole_line.size() - 2), {}});
      else if (!whole_line.empty() && !found.empty())
        ReadLine(whole_line, &found.back());
      whole_line.clear();
    }
    sections_ = found;
  }
}

void InfFile::ReadLine(std::u16string_view text, Section* section) const {
  InfLine line;
  const size_t key_end = EndOfPart(text, u"=");
  const bool has_key = key_end < text.size();
  if (has_key) {
    line.fields.push_back(Expand(Unquoted(Trimmed(text.substr(0, key_end)))));
    text.remove_prefix(key_end + 1);
  }
  for (bool has_more = true; has_more;) {
    const size_t end = EndOfPart(text, u",");
    line.fields.push_back(Expand(Unquoted(Trimmed(text.substr(0, end)))));
    has_more = end < text.size();
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  // A single value is the key, too.
  if (!has_key) line.fields.insert(line.fields.begin(), line.fields.size() == 1 ? line.fields[0] : u"");
  section->lines.push_back(std::move(line));
}

std::u16string InfFile::Expand(std::u16string_view text) const {
  std::u16string expanded;
  while (!text.empty()) {
    const size_t start = std::min(text.find(u'%'), text.size());
    expanded += text.substr(0, start);
    text.remove_prefix(start);
    const size_t end = text.find(u'%', 1);
    if (end == text.npos) break;
    const std::u16string_view name = text.substr(1, end - 1);
    std::u16string value = name.empty() ? u"%" : SystemFolder(name);
    if (const Section* strings = Find(kStrings); strings && value.empty())
      for (const InfLine& line : strings->lines)
        if (EqualsIgnoreCase(line.fields[0], name)) value = line.Text(1);
    expanded += value.empty() ? std::u16string(text.substr(0, end + 1)) : value;
    text.remove_prefix(end + 1);
  }
  return expanded.append(text);
}

const InfFile::Section* InfFile::Find(std::u16string_view name) const {
  for (const Section& section : sections_)
    if (EqualsIgnoreCase(section.name, name)) return &section;
  return nullptr;
}

int InfFile::FindFirstLine(std::u16string_view name, std::u16string_view key, InfLine* line) const {
  const Section* section = Find(name);
  if (section != nullptr)
    for (const InfLine& each : section->lines)
      if (key.empty() || EqualsIgnoreCase(each.fields[0], key)) return *line = each, 0;
  return FailWith(InfError::kLineNotFound);
}

int InfFile::GetLineByIndex(std::u16string_view name, int index, InfLine* line) const {
  const Section* section = Find(name);
  if (section == nullptr || index < 0 || index >= static_cast<int>(section->lines.size()))
    return FailWith(InfError::kLineNotFound);
  *line = section->lines[index];
  return 0;
}

std::u16string InfFile::GetActualSection(std::u16string_view name) const {
#if defined(__aarch64__)
  constexpr std::u16string_view kOwn = u".NTarm64";
#else
  constexpr std::u16string_view kOwn = u".NTamd64";
#endif
  for (std::u16string_view decoration : {kOwn, std::u16string_view(u".NT")}) {
    std::u16string decorated = std::u16string(name) + std::u16string(decoration);
    if (Find(decorated)) return decorated;
  }
  return std::u16string(name);
}

std::u16string InfFile::GetSourceName(std::u16string_view file_name) const {
  constexpr size_t kMediumPath = 4, kSubfolder = 2;
  const int last_error = GetLastError();
  InfLine file, medium;  // where the INF has no such tables, its files lie beside it
  if (FindFirstLine(u"SourceDisksFiles", file_name, &file) == 0)
    (void)!FindFirstLine(u"SourceDisksNames", file.Text(1), &medium);
  SetLastError(last_error);
  std::u16string name;
  for (std::u16string part : {medium.Text(kMediumPath), file.Text(kSubfolder)}) {
    if (part.starts_with(u'\\')) part.erase(0, 1);
    if (!part.empty()) name += part + u"\\";
  }
  return name.append(file_name);
}

int GetIntField(const InfLine& line, size_t field, uint32_t* number) {
  const std::u16string text = line.Text(field);
  std::string digits(text.begin(), text.end());
  const bool is_hex = digits.starts_with("0x") || digits.starts_with("0X");
  const char* first = digits.data() + (is_hex ? 2 : 0);
  const char* end = digits.data() + digits.size();
  auto [stop, error] = std::from_chars(first, end, *number, is_hex ? 16 : 10);
  return error == std::errc{} && stop == end ? 0 : FailWith(SystemError::kInvalidData);
}

}  // namespace tarn::platform
