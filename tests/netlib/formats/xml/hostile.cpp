/*
 * Feeds damaged XML documents and damaged saved DOM files to the reader and checks that it copes
 * with them consistently. For documents, the reader's result, error text, events and DOM records
 * are joined into one string, which must not depend on how the input was divided. For DOM files, a
 * good document is parsed and saved once, and cut or altered copies are then loaded, walked,
 * queried and edited. The random generators have fixed seeds, so a failure comes back on the next
 * run.
 */
#include <doctest/doctest.h>

#include <random>

#include "netlib/base/files/local_file.h"
#include "netlib/formats/xml/dom_cursor.h"
#include "netlib/formats/xml/recorder.h"
#include "platform/files/temp_folder.h"

using namespace tarn::formats;

namespace {

constexpr std::string_view kDocument =
    "<?xml version=\"1.0\"?><!DOCTYPE r [<!ELEMENT r ANY>]>\n<r xmlns='u' xmlns:p=\"v&amp;w\">\n <p:a x = "
    "'y' z=1 w/>"
    "<!-- c - d --> text &lt; &#65;&#x20AC;\n more <b>  <![CDATA[ ]] > ]]></b><p:c q:r='&quot;'>\n\n</p:c > "
    "</r>\n";

constexpr XmlReader::Options kOptions[] = {
    {},
    {.build_dom = true},
    {.build_dom = true, .keep_original_text = false, .preserve_whitespace = true},
    {.validate = false, .keep_original_text = false},
    {.validate = false, .html_comments = true, .shift_jis = true},
};

// Builds a fresh reader per call, so nothing carries over between runs. The DOM's raw record bytes
// are part of the string, which makes differences visible that no event would show.
std::string Outcome(std::string_view document, const XmlReader::Options& options, size_t piece) {
  Recorder recorder;
  recorder.reader.options = options;
  int result = recorder.Read(document, piece);
  return std::to_string(result) + recorder.reader.ErrorText() + recorder.events +
         recorder.reader.Dom().Records().Bytes();
}

// However the document is cut up, all that can be seen is the same.
void CheckPieces(std::string_view document) {
  // A piece of 0 means the whole document in one call and 1 means byte by byte, so every token
  // gets split at each possible place. The failing document itself becomes the message.
  for (const XmlReader::Options& options : kOptions)
    if (Outcome(document, options, 0) != Outcome(document, options, 1)) FAIL(std::string(document));
}

// Overwrites one to three bytes in place and keeps the length. The string must not be empty, as
// the position is a remainder by its size.
void ChangeSome(std::string* bytes, std::mt19937& random) {
  for (int changes = 1 + random() % 3; changes > 0; --changes) (*bytes)[random() % bytes->size()] = random();
}

size_t CountElements(const XmlDomCursor& element, std::string* texts) {
  texts->append(element.GetText()).append(element.GetAttributeValue(1)).append(element.GetExpandedName());
  size_t count = 1;
  XmlDomCursor child;
  // The cursor moves itself along the siblings, and the recursion takes it as const, so the
  // position survives the descent.
  for (int error = element.FirstChild(&child); error == 0; error = child.NextElement(&child))
    count += CountElements(child, texts);
  return count;
}

}  // namespace

TEST_CASE("documents cut short or changed at random") {
  std::mt19937 random(1);
  // Covers the empty document and the complete one too, as both ends of the range are included.
  for (size_t length = 0; length <= kDocument.size(); ++length) CheckPieces(kDocument.substr(0, length));
  for (int round = 0; round < 2000; ++round) {
    std::string changed(kDocument);
    ChangeSome(&changed, random);
    CheckPieces(changed);
  }
}

TEST_CASE("DOM files cut short or changed at random") {
  Recorder recorder;
  recorder.reader.options.build_dom = true;
  REQUIRE(recorder.Read(kDocument) == 0);
  tarn::platform::TempFolder folder;
  tarn::LocalFile file;
  REQUIRE(file.Create(folder.Host("dom").c_str(), 0) == 0);
  REQUIRE(recorder.reader.Dom().SaveFile(file) == 0);
  file.Close();
  tarn::String saved;
  REQUIRE(tarn::ReadWholeFile(folder.Host("dom").c_str(), saved) == 0);

  std::mt19937 random(1);
  for (int round = 0; round < saved.Length() + 1000; ++round) {
    std::string changed(saved.View());
    // The first rounds keep 0, 1, 2 and so on bytes of the file, and the last 1000 keep the length
    // but change bytes.
    if (round < saved.Length())
      changed.resize(round);
    else
      ChangeSome(&changed, random);
    REQUIRE(file.Create(folder.Host("dom").c_str(), 0) == 0);
    REQUIRE(file.Write(changed.data(), static_cast<int>(changed.size())) == 0);
    REQUIRE(file.OpenRead(folder.Wide("dom").c_str(), 0) == 0);
    XmlReader reader;
    XmlDom& dom = reader.Dom();
    // Refusing a damaged file is a good outcome. What follows concerns files that load in spite of
    // the damage.
    if (dom.LoadFile(file) != 0) continue;
    std::string texts;
    // Bounds the walk by the size of the records: a length of 600 allows 11 elements. Damaged
    // links that led to the same elements again and again would exceed it.
    CHECK(CountElements(XmlDomCursor(dom, dom.FirstElement()), &texts) <= dom.Records().Length() / 60 + 1);
    CHECK(dom.CountTopElements() >= 0);
    // The results don't matter here, as a damaged DOM may give any answer; the calls just have to
    // return.
    for (const char* path : {"/r/b/..", "/r/p:c[@r='\"']", "/[last()]/[last()-1]", "/[lastUnclosed()]", "/"})
      (void)reader.EvaluateXPath(path);
    (void)dom.RemoveNode(dom.Selected());
    (void)dom.RemoveNode(0);
  }
}
