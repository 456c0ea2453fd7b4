#include "netlib/base/files/path_text.h"

#include <algorithm>
#include <string_view>

#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

constexpr std::string_view kSeparators = "/\\";

std::string_view View(const char* path) {
  return path ? path : "";
}

bool EndsWithSeparator(std::string_view path) {
  return !path.empty() && kSeparators.find(path.back()) != kSeparators.npos;
}

std::string WithTrailingSeparator(std::string_view path) {
  std::string whole(path);
  if (!EndsWithSeparator(path)) whole += path.starts_with('/') ? '/' : '\\';
  return whole;
}

}  // namespace

int Path::AddTrailingSeparator(const char* path, ByteString& out) {
  return out.Assign(IsNullOrEmpty(path) ? std::string() : WithTrailingSeparator(path));
}

int Path::GetParent(const char* path, ByteString& out) {
  int separator = PathLastSeparator(path);
  return out.Assign(View(path).substr(0, separator < 0 ? 0 : std::max(separator, 1)));
}

int Path::GetFileName(const char* path, ByteString& out) {
  return out.Assign(View(path).substr(PathLastSeparator(path) + 1));
}

int PathLastSeparator(const char* path) {
  return static_cast<int>(View(path).find_last_of(kSeparators));
}

bool FileNamePartIf(bool wanted, const char* path, const char** name) {
  if (!wanted) return false;
  int separator = PathLastSeparator(path);
  *name = path + (separator + 1);
  return separator >= 0;
}

int CombinePath(const char* base, const char* relative, ByteString& out) {
  std::string_view start = View(base), rest = View(relative);
  if (start.empty() || (rest.size() > 1 && rest[1] == ':')) return out.Assign(rest);
  if (rest.empty()) return out.Assign(start);
  if (kSeparators.find(rest[0]) != kSeparators.npos) {
    // An absolute host path has nothing before its first separator.
    start = start.substr(0, std::max<size_t>(start.find_first_of(kSeparators), 1));
    rest.remove_prefix(1);
  }
  return out.Assign(WithTrailingSeparator(start).append(rest));
}

int PathSlashesToBackslashes(const char* path, ByteString& out) {
  std::string changed(View(path));
  std::replace(changed.begin(), changed.end(), '/', '\\');
  return out.Assign(changed);
}

int PathAfterLastColon(const char* path, ByteString& out) {
  std::string_view whole = View(path);
  size_t colon = whole.find_last_of(':');
  std::string changed(colon == whole.npos || colon == 0 ? whole : whole.substr(colon + 1));
  std::replace(changed.begin(), changed.end(), '\\', '/');
  return out.Assign(changed);
}

const char16_t* NormalizeLongPath(const char16_t* path, std::u16string& copy) {
  if (path == nullptr || *path == 0) return nullptr;
  std::u16string_view whole = path;
  if (whole.starts_with(u"\\\\?\\") || whole.find(u'/') == whole.npos) return path;
  copy = whole;
  std::replace(copy.begin(), copy.end(), u'/', u'\\');
  return copy.c_str();
}

int CompareEntriesByNameNoCase(const WideString* a, const WideString* b) {
  if (a == nullptr) return -1;
  if (b == nullptr) return 1;
  auto folded = [](const WideString& name) {
    std::u16string text(name.View());
    std::transform(text.begin(), text.end(), text.begin(), [](char16_t c) { return ToLowerAscii(c); });
    return text;
  };
  return folded(*a).compare(folded(*b));
}

}  // namespace tarn
