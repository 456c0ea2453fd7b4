/*
 * Checks how path texts are split, joined and normalised when both kinds of slash occur. The
 * narrow functions return a code and fill a String passed by the caller, while NormalizeLongPath
 * returns a pointer that may be its own input. Null and empty paths are ordinary input for the
 * splitting functions and give empty results.
 */
#include "netlib/base/files/path_text.h"

#include <doctest/doctest.h>

using namespace tarn;

TEST_CASE("paths are taken apart at their last separator") {
  // The last separator goes to neither half, except that "/a" keeps "/" as its parent. The
  // separator added follows the path: "/a" gains a slash, "a" a backslash, and "a/b\\" nothing.
  struct {
    const char *path, *parent, *name, *with_separator;
  } cases[] = {
      {"C:\\a\\b", "C:\\a", "b", "C:\\a\\b\\"},
      {"/a", "/", "a", "/a/"},
      {"a/b\\", "a/b", "", "a/b\\"},
      {"a", "", "a", "a\\"},
      {"", "", "", ""},
      {nullptr, "", "", ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.path);
    String parent, name, with_separator;
    CHECK(Path::GetParent(c.path, parent) == 0);
    CHECK(Path::GetFileName(c.path, name) == 0);
    CHECK(Path::AddTrailingSeparator(c.path, with_separator) == 0);
    CHECK(parent == c.parent);
    CHECK(name == c.name);
    CHECK(with_separator == c.with_separator);
  }
}

TEST_CASE("a relative path is seen from its base") {
  // A rooted path keeps just the drive of its base, so "\\x.txt" seen from "C:\\data\\in" is
  // "C:\\x.txt". A base without drive or root, such as "data", is kept whole.
  struct {
    const char *base, *relative, *combined;
  } cases[] = {
      {"C:\\data\\in", "\\x.txt", "C:\\x.txt"},
      {"C:\\a/b", "\\x", "C:\\x"},
      {"C:\\data", "sub\\x", "C:\\data\\sub\\x"},
      {"C:\\data", "D:\\y", "D:\\y"},
      {"/home/u", "sub", "/home/u/sub"},
      {"/home/u", "/x", "/x"},
      {"C:\\data", "", "C:\\data"},
      {nullptr, "x", "x"},
      {"data", "/x", "data\\x"},
      {"data/", "x", "data/x"},
  };
  for (auto& c : cases) {
    CAPTURE(c.combined);
    String combined;
    CHECK(CombinePath(c.base, c.relative, combined) == 0);
    CHECK(combined == c.combined);
  }
  // Both inputs point into the output string, so they must still be readable while the result is
  // built.
  String path("a/b");
  CHECK(CombinePath(path.Data(), path.Data(), path) == 0);
  CHECK(path == "a/b\\a/b");
}

TEST_CASE("separators are exchanged") {
  String out;
  CHECK(PathSlashesToBackslashes("a/b\\c", out) == 0);
  CHECK(out == "a\\b\\c");
  // The part after the last colon also has its backslashes turned to slashes. A colon at the very
  // front does not count, so ":a" stays whole.
  CHECK(PathAfterLastColon("C:\\x:a\\b", out) == 0);
  CHECK(out == "a/b");
  CHECK(PathAfterLastColon(":a", out) == 0);
  CHECK(out == ":a");

  std::u16string copy;
  const char16_t *plain = u"C:\\a", *long_form = u"\\\\?\\C:/a";
  // Pointers are compared here, not texts: a path that needs no change comes back as the caller's
  // own pointer. One with the long prefix is left alone even though it holds a slash.
  CHECK(NormalizeLongPath(plain, copy) == plain);
  CHECK(NormalizeLongPath(long_form, copy) == long_form);
  CHECK(NormalizeLongPath(u"", copy) == nullptr);
  CHECK(std::u16string(NormalizeLongPath(u"C:/a/b", copy)) == u"C:\\a\\b");
}

TEST_CASE("entries are ordered by name in either case") {
  WideString a(u"alpha"), b(u"BETA"), same(u"ALPHA"), none;
  CHECK(CompareEntriesByNameNoCase(&a, &b) < 0);
  CHECK(CompareEntriesByNameNoCase(&b, &a) > 0);
  CHECK(CompareEntriesByNameNoCase(&a, &same) == 0);
  CHECK(CompareEntriesByNameNoCase(&none, &a) < 0);
  // A null entry sorts before a real one.
  CHECK(CompareEntriesByNameNoCase(nullptr, &a) == -1);
  CHECK(CompareEntriesByNameNoCase(&a, nullptr) == 1);
}
