/*
 * Checks XmlComponent from the outside: settings by name, parsing from text, file or stream,
 * saving and loading the tree, and what a failure reports. Write and TextStream supply the same
 * bytes on disk and in small pieces, so both inputs can be held to the same result. A component
 * keeps its settings, tree and last error between calls, so the order of calls within a test
 * matters.
 */
#include "netlib/formats/xml/component.h"

#include <doctest/doctest.h>

#include <fstream>

#include "netlib/formats/errors.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::formats;

namespace {

// Takes a bare name to read a setting, or name=value to change it. The result is copied into a
// string, so later calls on xml can't affect it.
std::string Config(XmlComponent& xml, const char* setting) {
  const char* result = nullptr;
  REQUIRE(xml.ConfigText(setting, &result) == 0);
  return result;
}

void Write(const std::string& path, std::string_view bytes) {
  // The stream is a temporary, closed when this statement ends, so a caller can open the file at
  // once.
  std::ofstream(path, std::ios::binary) << bytes;
}

// Gives its text a few bytes at a time, and can't seek.
class TextStream : public CallerStream {
 public:
  explicit TextStream(std::string given, int bytes_at_once = 3)
      : text(std::move(given)), most(bytes_at_once) {}
  int Read(void* buffer, int count) override {
    ++reads;
    // Hands over the smaller of count and most, and 0 once text is used up, which marks the end.
    int read = static_cast<int>(text.copy(static_cast<char*>(buffer), std::min(count, most)));
    text.erase(0, read);
    return read;
  }
  int Write(const void*, int) override { return -1; }
  void Release() override { ++released; }
  int64_t Length() override { return -1; }
  int64_t Seek(int64_t, int) override { return -1; }

  std::string text;
  int most;
  int reads = 0;
  int released = 0;
};

}  // namespace

TEST_CASE("settings") {
  XmlComponent xml;
  // Set before the table is read, so the first row expects False.
  CHECK(Config(xml, "AllowTextOutsideRoot=False") == "");
  struct {
    const char* name;
    const char* value;
  } cases[] = {
      {"AllowTextOutsideRoot", "False"},
      {"AllowMoreThanOneRoot", "True"},
      {"IgnoreBadElementPrefixes", "True"},
      {"cachecontent", "1"},
      {"KeepOriginalText", "1"},
      {"HTMLComments", "0"},
      {"UseEncoding", "ASCII"},
      {"AllowLeadingDigit", "False"},
      {"XSubTree", ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    CHECK(Config(xml, c.name) == c.value);
  }
  Config(xml, "AllowLeadingDigit=1");
  Config(xml, "UseEncoding=utf-16be");
  CHECK(Config(xml, "UseEncoding") == "UTF-16BE");
  // ParseText refuses while UTF-16BE is set. With ASCII it works again, and the names 1 and 2 pass
  // because AllowLeadingDigit was switched on above.
  CHECK(xml.ParseText("<1/>") == FormatError::kNotSupported);
  Config(xml, "UseEncoding=ASCII");
  CHECK(xml.ParseText("<1 2=''/>") == 0);
  const char* result = nullptr;
  CHECK(xml.ConfigText("Colour", &result) == -1);
}

TEST_CASE("files and streams in any encoding") {
  using namespace std::string_literals;
  platform::TempFolder folder;
  const std::string file = folder.Host("a.xml");
  // The s suffix keeps the zero bytes, at which a plain literal would end. A zero before a digit
  // is written \000, as in \0001 for a zero and then 1, because an octal escape takes up to three
  // digits. The UTF-32LE mark starts with the two bytes of the UTF-16LE one, so two bytes can't
  // tell them apart.
  struct {
    std::string bytes;
    const char* encoding;
    const char* text;
  } cases[] = {
      {"\xEF\xBB\xBF<a>\xC3\xA9</a>", "UTF-8", "\xC3\xA9"},
      {"<a>\xC3\xA9</a>", "UTF-8", "\xC3\xA9"},
      {"<?xml version='1.0' encoding = \"windows-1252\"?><a>\xE9</a>", "ASCII", "\xE9"},
      {"\xFE\xFF\0<\0a\0>\0\xE9\0<\0/\0a\0>"s, "UTF-16BE", "\xC3\xA9"},
      {"<\0?\0x\0 \0e\0n\0c\0o\0d\0i\0n\0g\0=\0'\0u\0t\0f\0-\0001\0006\0'\0?\0>\0<\0a\0>\0\xE9\0<\0/\0a\0>\0"s,
       "UTF-16LE", "\xC3\xA9"},
      {"\xFF\xFE\0\0<\0\0\0a\0\0\0>\0\0\0x\0\0\0<\0\0\0/\0\0\0a\0\0\0>\0\0\0"s, "UTF-32LE", "x"},
  };
  for (auto& c : cases) {
    CAPTURE(c.bytes);
    Write(file, c.bytes);
    XmlComponent xml;
    xml.SetBuildDOM(true);
    CHECK(xml.ParseFile(file.c_str(), nullptr, false) == 0);
    CHECK(Config(xml, "UseEncoding") == c.encoding);
    CHECK(xml.Selected().GetText() == c.text);
    // Three bytes at a time cut through marks and characters, so detection can't count on one read
    // holding enough.
    TextStream stream(c.bytes);
    // The last argument, true, has the component release the stream when done, once, as checked
    // below.
    CHECK(xml.ParseFile("", &stream, true) == 0);
    CHECK(xml.Selected().GetText() == c.text);
    CHECK(stream.released == 1);
  }
}

TEST_CASE("a document is read in blocks, wherever its markup ends") {
  TextStream stream("<a>" + std::string(100000, 'x') + "</a>", 100000);
  XmlComponent xml;
  CHECK(xml.ParseFile("", &stream, false) == 0);
  // For 100007 bytes this means more than 1000 a read on average, though the long text holds no
  // markup to stop at.
  CHECK(stream.reads < 100);
}

TEST_CASE("a document's own text, and its tree in a file") {
  platform::TempFolder folder;
  const std::string file = folder.Host("a.dom");
  XmlComponent xml;
  CHECK(xml.SaveDom(file.c_str()) == FormatError::kNoDomTree);
  xml.SetBuildDOM(true);
  REQUIRE(xml.ParseText("<a><b k='1'>x</b><c/></a>") == 0);
  REQUIRE(xml.Finish() == 0);
  struct {
    const char* path;
    const char* whole;
    const char* contents;
  } cases[] = {{"/a/b", "<b k='1'>x</b>", "x"}, {"/a/c", "<c/>", ""}};
  for (auto& c : cases) {
    CHECK(xml.SetXPath(c.path) == 0);
    CHECK(Config(xml, "XSubTree") == c.whole);
    CHECK(Config(xml, "XContents") == c.contents);
  }
  const std::string records = xml.Reader().Dom().Records().Bytes();
  CHECK(xml.SaveDom(file.c_str()) == 0);
  CHECK(std::filesystem::file_size(file) == records.size() + 6);
  XmlComponent loaded;
  CHECK(loaded.LoadDom(file.c_str()) == 0);
  CHECK(loaded.Reader().Dom().Records().Bytes() == records);
  CHECK(loaded.SetXPath("/a/b[@k='1']") == 0);
  CHECK(loaded.Selected().GetText() == "x");
  // The file holds the records but not the document's own text, so there is nothing to cut the
  // element from. ConfigText gives an empty text, GetXSubTree a code.
  CHECK(Config(loaded, "XSubTree") == "");
  Config(loaded, "KeepOriginalText=0");
  std::string_view text;
  CHECK(loaded.GetXSubTree(&text) == FormatError::kNoOriginalText);
}

TEST_CASE("failures have a code and a text") {
  platform::TempFolder folder;
  const std::string missing = folder.Host("missing"), short_file = folder.Host("short"),
                    other = folder.Host("other");
  // These 5 bytes are fewer than the 6 a saved tree has besides its records, so reading fails with
  // -1. The next file has 6 but is refused with -2.
  Write(short_file, "\7\1...");
  Write(other, "\1\7....");
  XmlComponent xml;
  xml.SetBuildDOM(true);
  // Braced initializers run from left to right, so each LastErrorText is copied right after its
  // call, before the next one changes the text. Finish has to stand before ParseText, as it
  // expects that no markup was read yet.
  struct {
    int result;
    std::string text;
    int expected;
    const char* expected_text;
  } cases[] = {
      {xml.ParseFile(missing.c_str(), nullptr, false), xml.LastErrorText(), 302,
       "Can't open file for reading."},
      {xml.LoadDom(missing.c_str()), xml.LastErrorText(), 3, "Can't open DOM file."},
      {xml.LoadDom(short_file.c_str()), xml.LastErrorText(), -1, "Can't read from DOM file."},
      {xml.LoadDom(other.c_str()), xml.LastErrorText(), -2, "Can't read from DOM file."},
      {xml.SetXPath("/"), xml.LastErrorText(), 210,
       "DOM tree unavailable (set BuildDOM to TRUE and reparse)."},
      {xml.Finish(), xml.LastErrorText(), 210,
       "DOM tree unavailable: no XML markup was found in input text."},
      {xml.ParseText("<a></b>"), xml.LastErrorText(), 201, "Unbalanced element tag: b"},
  };
  for (auto& c : cases) {
    CHECK(c.result == c.expected);
    CHECK(c.text == c.expected_text);
  }
}
