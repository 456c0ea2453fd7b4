// ArchiveComponent: which files belong into an archive.
#include "netlib/base/files/files_by_name.h"
#include "netlib/base/files/folders.h"
#include "netlib/base/files/path_text.h"
#include "netlib/base/files/wide_name.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/base/text/wildcard.h"
#include "netlib/formats/archive/archive_component.h"
#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

using platform::FileAttribute;

bool EndsWithSeparator(const std::string& path) {
  return path.ends_with('/') || path.ends_with('\\');
}

std::string WithSlashes(std::string path) {
  std::replace(path.begin(), path.end(), '\\', '/');
  return path;
}

// A path in two parts; a folder in the root keeps its separator.
struct SplitPath {
  // "/data/a.txt" gives "/data" and "a.txt", "/a.txt" gives "/" and "a.txt". Without a separator,
  // npos + 1 is 0, so the whole text is the name and the directory stays empty, which
  // MatchesListEntry relies on.
  explicit SplitPath(const std::string& path) {
    size_t separator = path.find_last_of("/\\");
    name = path.substr(separator + 1);
    if (separator != path.npos) directory = path.substr(0, std::max<size_t>(separator, 1));
  }
  std::string directory;
  std::string name;
};

}  // namespace

// Keeps the pointer and no copy, so the caller's text has to outlive this object.
FileInfo::FileInfo(const char* file_path, int path_code_page) : path(file_path), code_page(path_code_page) {
  int error = WithWideName(path, code_page, [this](const char16_t* name) {
    return platform::GetFileAttributesEx(name, &attributes);
  });
  if (error) attributes = {};
}

// Letters are compared as they stand: "RH" gives read-only and hidden, while "r" and unknown
// letters add nothing.
unsigned ArchiveComponent::ExcludedAttributeMask() const {
  unsigned mask = 0;
  for (char letter : options.excluded_attributes) {
    if (letter == 'A') mask |= FileAttribute::kArchive;
    if (letter == 'H') mask |= FileAttribute::kHidden;
    if (letter == 'R') mask |= FileAttribute::kReadOnly;
    if (letter == 'S') mask |= FileAttribute::kSystem;
  }
  return mask;
}

// One reason is enough: an excluded attribute, being the archive itself, or a match in the
// exclusion list. The attribute test needs no look at the disk and stands first. An empty path is
// not skipped.
bool ArchiveComponent::ShouldSkipFile(const char* path, unsigned attributes) const {
  if (IsNullOrEmpty(path)) return false;
  return (attributes & ExcludedAttributeMask()) != 0 || IsArchiveFile(path) ||
         MatchesFileList(path, options.exclusion_list);
}

bool ArchiveComponent::MatchesFileList(const char* path, const std::string& list) const {
  PackedStringList entries;
  // A bool result has no room for an error code, so a failure is thrown; under RunOperation,
  // CatchOutOfMemory takes it.
  if (entries.SplitTrimmed(list.c_str(), '|') != 0) throw std::bad_alloc();
  // Both sides get a full directory, so that a relative entry can match a path given in full.
  std::string whole = WithFullDirectory(path);
  for (const auto& entry : entries)
    if (MatchesListEntry(whole, WithFullDirectory(entry.Data()))) return true;
  return false;
}

bool ArchiveComponent::MatchesListEntry(const std::string& path, const std::string& entry) const {
  if (PathsEqual(path, entry)) return true;
  // The entry "/data/cache/" has 12 characters, and so many are cut from "/data/cache/x.bin" to
  // compare. The folder itself, "/data/cache", is one shorter and gets a separator instead.
  // "/data/cached.txt" does not match, because its twelfth character is a "d".
  if (EndsWithSeparator(entry))
    return PathsEqual(entry.size() > path.size() ? path + "\\" : path.substr(0, entry.size()), entry);
  SplitPath file(path), pattern(entry);
  bool has_wildcards = HasWildcards(entry.c_str());
  if (pattern.directory.empty()) {
    // A plain name had its chance in the comparison of whole paths above.
    if (!has_wildcards) return false;
  } else if (!PathsEqual(pattern.directory, file.directory)) {
    if (!options.include_subdirectories || !has_wildcards) return false;
    if (!IsPathUnder(file.directory, pattern.directory)) return false;
  }
  return !file.name.empty() && WildcardMatch(file.name.c_str(), pattern.name.c_str(), IsCaseSensitive());
}

// When the platform cannot resolve the path, the text goes on as given, so comparisons still have
// something to work with.
std::string ArchiveComponent::FullPathOf(const std::string& path) const {
  String full;
  if (GetFullPathNameOf(path.c_str(), full, GetCodePage()) != 0) return path;
  return std::string(full.View());
}

std::string ArchiveComponent::WithFullDirectory(const std::string& path) const {
  SplitPath parts(path);
  if (parts.directory.empty()) return path;
  String directory;
  if (Path::AddTrailingSeparator(FullPathOf(parts.directory).c_str(), directory) != 0) throw std::bad_alloc();
  return std::string(directory.View()) + parts.name;
}

bool ArchiveComponent::PathsEqual(const std::string& a, const std::string& b) const {
  std::string left = WithSlashes(a), right = WithSlashes(b);
  return IsCaseSensitive() ? left == right : EqualsIgnoreCase(left, right);
}

bool ArchiveComponent::IsPathUnder(const std::string& path, const std::string& directory) const {
  std::string_view front = std::string_view(path).substr(0, directory.size());
  return IsCaseSensitive() ? front == directory : EqualsIgnoreCase(front, directory);
}

// The comparison of texts comes first and also works for an archive that does not exist yet. The
// file ids then find the same file under another name.
bool ArchiveComponent::IsArchiveFile(const char* path) const {
  if (archive_file_.empty() || IsNullOrEmpty(path)) return false;
  if (WithSlashes(FullPathOf(path)) == WithSlashes(FullPathOf(archive_file_))) return true;
  auto id = GetFileIdByName(path, GetCodePage());
  // Without the test of `id`, two files that both have none would count as the same.
  return id && id == GetFileIdByName(archive_file_.c_str(), GetCodePage());
}

bool ArchiveComponent::IsInsideDirectory(const char* directory, const char* path) const {
  return FullPathOf(path).starts_with(FullPathOf(directory));
}

int ArchiveComponent::CheckEntryPathStaysInside(const char* name) const {
  if (IsNullOrEmpty(name) || IsInsideDirectory("./", (std::string("./") + name).c_str())) return 0;
  return ArchiveError::kLeavesFolder;
}

// A folder passes without being opened. For a file that cannot be opened the application decides:
// going on sets `skip` and returns 0, otherwise the result is kReadFailed.
int ArchiveComponent::CheckFileReadable(const char* path, int index, bool* skip) {
  *skip = IsNullOrEmpty(path);
  if (*skip || IsDirectoryByName(path, GetCodePage())) return 0;
  platform::FileOptions how;
  // Sharing for reading alone makes the open fail while another program holds the file for
  // writing.
  if (options.check_for_file_locks) how.share = platform::FileShare::kRead;
  int error = WithWideName(path, GetCodePage(), [&](const char16_t* name) {
    platform::File file;
    return platform::CreateFile(name, how, &file);
  });
  if (error == 0) return 0;
  *skip = ReportError("Could not open file for read.", ArchiveError::kReadFailed, index, path);
  return *skip ? 0 : +ArchiveError::kReadFailed;
}

// The descent happens here and not in WalkDirectoryStep, so the mask is applied at each level.
// With "*.txt", a folder "sub" is not added itself but is still entered, and its "a.txt" gets the
// relative name "sub/a.txt".
int ArchiveComponent::WalkDirectory(const char* mask, const std::string& directory,
                                    const std::string& relative_base, const PackedStringList& exclude_list) {
  PackedStringList names;
  std::string folder = FullPathOf(directory.empty() ? "." : directory);
  if (int error = ListDirectory(folder.c_str(), names, GetCodePage())) return error;
  String front;
  if (int error = Path::AddTrailingSeparator(directory.c_str(), front)) return error;
  // An abort leaves the loop with 0; it becomes an error where CheckInterrupted is asked.
  for (int i = 0; i < names.Count() && !aborted_; ++i) {
    constexpr int kEntriesPerReport = 1000;
    // Sent at entries 0, 1000, 2000 and so on of each folder, without a block, so the application
    // hears something during a long walk and can abort it.
    if (i % kEntriesPerReport == 0) (void)ReportProgress("", processed_bytes_, 0, {});
    std::string path = std::string(front.View()) + names.GetAt(i);
    std::string relative_name = relative_base + names.GetAt(i);
    FileInfo info(path.c_str(), GetCodePage());
    bool is_directory = (info.attributes.attributes & FileAttribute::kDirectory) != 0;
    if (is_directory) {
      if (!options.include_subdirectories) continue;
      // The separator marks the entry as a folder and makes the name the base for what lies below.
      relative_name += '/';
    }
    if (WildcardMatch(names.GetAt(i), mask, IsCaseSensitive()))
      if (int error = WalkDirectoryStep(path, relative_name, exclude_list, false, info)) return error;
    // A link may point back to a folder above it, and following it would then never end.
    if (is_directory && !(info.attributes.attributes & FileAttribute::kSymbolicLink))
      if (int error = WalkDirectory(mask, path, relative_name, exclude_list)) return error;
  }
  return 0;
}

// Takes no mask: with `recurse` everything below comes along. The archive and the excluded paths
// return before the descent, so an excluded folder keeps its contents out here too.
int ArchiveComponent::WalkDirectoryStep(const std::string& path, const std::string& relative_name,
                                        const PackedStringList& exclude_list, bool recurse,
                                        const FileInfo& info) {
  const unsigned attributes = info.attributes.attributes;
  bool is_directory = (attributes & FileAttribute::kDirectory) != 0;
  std::string full = FullPathOf(path);
  if (IsArchiveFile(full.c_str())) return 0;
  for (const auto& excluded : exclude_list)
    if (WithSlashes(std::string(excluded.View())) == WithSlashes(full)) return 0;
  // A folder with an empty relative name is the starting point itself: it gets no entry, but its
  // contents do.
  if (!is_directory || !relative_name.empty())
    if (int error = AddEntry(is_directory, full.c_str(), relative_name.c_str(), info)) return error;
  if (!is_directory || !recurse || attributes & FileAttribute::kSymbolicLink) return 0;

  PackedStringList names;
  if (int error = ListDirectory(full.c_str(), names, GetCodePage())) return error;
  String front, relative_front;
  if (int error = Path::AddTrailingSeparator(path.c_str(), front)) return error;
  if (int error = Path::AddTrailingSeparator(relative_name.c_str(), relative_front)) return error;
  for (const auto& name : names) {
    std::string child = std::string(front.View()) + name.Data();
    // FileInfo points into `child`, which lives until the call is over.
    if (int error = WalkDirectoryStep(child, std::string(relative_front.View()) + name.Data(), exclude_list,
                                      true, FileInfo(child.c_str(), GetCodePage())))
      return error;
  }
  return 0;
}

// A walk for a format that does not override this ends with the error at the first entry it would
// add.
int ArchiveComponent::AddEntry(bool, const char*, const char*, const FileInfo&) {
  return NotImplemented();
}

}  // namespace tarn::formats
