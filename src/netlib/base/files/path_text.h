// Paths as texts: nothing here looks at the disk. "/" and "\" both separate. Where a separator is added it is "\",
// but "/" in a path of the host, one that begins with "/". Functions that fill a string return its error; the
// string may be the one that holds the path.
#pragma once

#include <string>

#include "netlib/base/text/string.h"
#include "netlib/base/text/wide_string.h"

namespace tarn {

struct Path {
  [[nodiscard]] static int AddTrailingSeparator(const char* path, ByteString& out);  // not to an empty path
  [[nodiscard]] static int GetParent(const char* path, ByteString& out);             // "/" of "/a", "" of "a"
  [[nodiscard]] static int GetFileName(const char* path, ByteString& out);           // "" of "a/"
};

int PathLastSeparator(const char* path);  // -1 when there is none
// When the name alone is wanted, points `name` to it, or to the whole path when that has no folder. Whether the path
// has one.
bool FileNamePartIf(bool wanted, const char* path, const char** name);

// `relative` seen from `base`: from the root of it when it begins with a separator, alone when it has a drive.
[[nodiscard]] int CombinePath(const char* base, const char* relative, ByteString& out);

[[nodiscard]] int PathSlashesToBackslashes(const char* path, ByteString& out);
[[nodiscard]] int PathAfterLastColon(const char* path, ByteString& out);  // with "/" for every "\"

// The form for the driver, with "\" for "/": the path itself when it needs no change, else `copy` holds it. Null
// for a null or empty path.
const char16_t* NormalizeLongPath(const char16_t* path, std::u16string& copy);

// The order of a folder's entries, A to Z in either case; a missing one (null) comes first.
int CompareEntriesByNameNoCase(const WideString* a, const WideString* b);

}  // namespace tarn
