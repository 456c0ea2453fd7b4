/*
 * Checks the tree a parsed document leaves behind, from its raw bytes up to moving, selecting and
 * removing. Record builds expected bytes by hand, Parsed makes a tree through a Recorder, and Show
 * walks one with a cursor and writes it in a line, so a broken link between elements changes the
 * text. The reader holds the tree and its selection, so a test keeps the Recorder as long as it
 * uses either.
 */
#include <doctest/doctest.h>

#include <memory>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/errors.h"
#include "netlib/formats/errors.h"
#include "netlib/formats/xml/dom_cursor.h"
#include "netlib/formats/xml/recorder.h"

using namespace tarn::formats;

namespace {

// A record as it has to stand in the buffer.
std::string Record(char type, std::initializer_list<uint32_t> fields, std::string_view texts) {
  // A type byte and three zeros, the size, the fields, the texts and a zero, filled up to a
  // multiple of 4. Type P with one field and a single zero as text takes 12 + 1 + 1 = 14 bytes, so
  // 16.
  std::string record(4 + 4 * (fields.size() + 1), 0);
  size_t at = 8;
  for (uint32_t field : fields) tarn::StoreLittle(&record[at], field), at += 4;
  record[0] = type;
  record.append(texts).append(1, '\0');
  while (record.size() % 4 != 0) record += '\0';
  // Written last, since the size includes the padding.
  tarn::StoreLittle(&record[4], static_cast<uint32_t>(record.size()));
  return record;
}

std::unique_ptr<Recorder> Parsed(std::string_view text) {
  auto recorder = std::make_unique<Recorder>();
  recorder->reader.options.build_dom = true;
  REQUIRE(recorder->Read(text) == 0);
  return recorder;
}

// A tree in one line, walked by way of the cursor.
std::string Show(const XmlDomCursor& element) {
  // An element a with k='1', text x and a child b becomes a@1=x(b).
  std::string text = element.GetQualifiedName();
  for (int i = 0; i < element.AttributeCount(); ++i) text.append("@").append(element.GetAttributeValue(i));
  if (!element.GetText().empty()) text.append("=").append(element.GetText());
  XmlDomCursor child;
  std::string children;
  // NextElement gets child both as its start and as the cursor to fill, so a cursor must be able
  // to be its own target.
  for (int error = element.FirstChild(&child); error == 0; error = child.NextElement(&child))
    children += (children.empty() ? "" : ",") + Show(child);
  return children.empty() ? text : text + "(" + children + ")";
}

std::string Show(XmlDom& dom) {
  // Starts from the first top element alone; further ones show only in CountTopElements.
  return Show(XmlDomCursor(dom, dom.FirstElement()));
}

}  // namespace

TEST_CASE("the records of a document, byte for byte") {
  using namespace std::string_literals;
  const std::string first = Record('P', {0}, "\0"s);
  // A tree without a document already holds one record. Offset 0 is therefore never an element's,
  // and 0 can stand for no parent or no text.
  CHECK(XmlReader().Dom().Records().Bytes() == first);
  REQUIRE(first.size() == 16);

  // The records stand at 16 (a), 76 (its attribute), 92 (b) and 152 (the text), and end at 164. An
  // element's first field is where it ends, 164 for a and 152 for b; the third is its parent, 16
  // for b. The last four fields count in the document: a runs from 0 to 18, its contents from 9 to
  // 14.
  CHECK(Parsed("<a x=\"1\"><b/>t</a>")->reader.Dom().Records().Bytes() ==
        first + Record('E', {164, 1, 0, 0, 0, 16, 1, 152, 0, 18, 9, 14}, "a") +
            Record('A', {0},
                   "x\0"
                   "1"s) +
            Record('E', {152, ~0u, 16, 0, 0, 92, 0, 0, 9, 13, 13, 9}, "b") + Record('T', {}, "t"));
  // The namespace record comes before its element, at 16, and the element at 36 refers back to it.
  // 36 and 60 bytes make the 96 that both give as their end.
  CHECK(Parsed("<p:a xmlns:p=\"urn:x\"/>")->reader.Dom().Records().Bytes() ==
        first + Record('P', {96}, "p\0urn:x"s) +
            Record('E', {96, ~0u, 0, 16, 1, 16, 0, 0, 0, 22, 22, 0}, "a"));
}

TEST_CASE("element texts") {
  // By default blanks at the ends of a stretch of text go, while those inside it stay, as do
  // blanks from CDATA or a numeric reference. With preserve_whitespace, blanks that are an
  // element's whole content count as text, but those around a comment don't.
  struct {
    const char* document;
    const char* text;
    const char* preserved;
  } cases[] = {
      {"<a>\n  b\n\n  c &amp;\n d  </a>", "b\n\n  c &\n d", "\n  b\n\n  c &\n d  "},
      {"<a>  </a>", "", "  "},
      {"<a> <!-- c --> </a>", "", ""},
      {"<a> x <b> y </b> z <![CDATA[ <i>&amp; ]]></a>", "xz <i>&amp; ", " x  z  <i>&amp; "},
      {"<a>&#233;&#32;</a>", "\xC3\xA9 ", "\xC3\xA9 "},
  };
  for (auto& c : cases) {
    CAPTURE(c.document);
    for (bool preserve : {false, true}) {
      for (size_t piece : {0, 1}) {
        Recorder recorder;
        // The piece size and keep_original_text change together; neither may alter the text.
        recorder.reader.options = {
            .build_dom = true, .keep_original_text = piece == 0, .preserve_whitespace = preserve};
        REQUIRE(recorder.Read(c.document, piece) == 0);
        XmlDom& dom = recorder.reader.Dom();
        CHECK(XmlDomCursor(dom, dom.FirstElement()).GetText() == (preserve ? c.preserved : c.text));
      }
    }
  }
}

TEST_CASE("a cursor moves among the elements") {
  auto parsed = Parsed("<r><a k='1'>x</a><p:a xmlns:p='u'><b/></p:a><c><a>y</a></c></r><s/>");
  XmlDom& dom = parsed->reader.Dom();
  CHECK(Show(dom) == "r(a@1=x,p:a(b),c(a=y))");
  CHECK(dom.CountTopElements() == 2);
  const XmlDomCursor root(dom, dom.FirstElement());
  XmlDomCursor found, last;
  CHECK(root.SelectPath("c/a", &found) == 0);
  CHECK(found.GetText() == "y");
  CHECK(found.NextElement(&last) ==
        FormatError::kNothingSelected);  // its parent has none either, but the root has
  CHECK(found.GetParent(&found) == 0);
  CHECK(found.GetQualifiedName() == "c");
  CHECK(found.NextElement(&last) == FormatError::kNothingSelected);
  CHECK(root.NextElement(&last) == 0);
  CHECK(last.GetQualifiedName() == "s");
  CHECK(root.GetParent(&found) == FormatError::kNoSuchChild);
  // The expanded name is the namespace put straight before the local name: u and a make ua.
  CHECK(root.GetChild("ua", &found) == 0);
  CHECK(found.GetExpandedName() == "ua");
  CHECK(found.GetNamespace() == "u");
  CHECK_FALSE(root.HasChild("b"));
  CHECK(root.SelectPath("c/b", &found) == FormatError::kNoSuchChild);
  CHECK(root.ChildAt(4, &found) == FormatError::kNothingSelected);
  CHECK(XmlDomCursor().GetQualifiedName() == "");
}

TEST_CASE("elements are selected by path") {
  // An empty document keeps the tree and selection of the row before, so the order of rows counts:
  // after .. has reached r, the path b starts from there. A failing path can still move the
  // selection: /r/[4] ends at /r. A step without a name counts elements of any name, so /r/[2] is
  // b, while /r/a[2] is the third child. With 3 children, last()-2 is 1.
  struct {
    const char* document;
    const char* path;
    const char* shown;  // the path of the selected element
    const char* name;
    int error = 0;
  } cases[] = {
      {"<r><a/><b k='1'/><a/></r>", "/", "/r", "r"},
      {"", "/r/a[2]", "/r/a[2]", "a"},
      {"", "/r/b[@k='1']", "/r/b", "b"},
      {"", "/r/b[@k]/", "/r/b", "b"},
      {"", "/[1]/b[@k=1]", "/r/b", "b"},
      {"", "/r/[2]", "/r/[2]", "b"},
      {"", "/r/[last()]", "/r/[3]", "a"},
      {"", "/r/[last()-2]", "/r/[1]", "a"},
      {"", "..", "/r", "r"},
      {"", "b", "/r/b", "b"},
      {"", "../a/../b", "/r/b", "b"},
      {"", "*0", "/r/b", "r"},
      {"", "*100000", "/r/b", "r"},
      {"", "*4", "/r/b", "r", 207},
      {"", "/r/[last()+1]", "/r", "r", 207},
      {"", "/r/[4]", "/r", "r", 207},
      {"", "/r/a[x]", "/r", "r", 207},
      {"", "/r/a[2", "/r", "r", 207},
      {"", "/r/b[@k='2']", "/r", "r", 208},
      {"", "/r/c", "/r", "r", 208},
      {"", "/r/..", "/r", "r", 208},
      {"", "/r[2]", "/", "r", 207},
      {"", "/x", "/", "r", 209},
      {"<p:r xmlns:p='u'><a k='x/y]'/><p:a/></p:r>", "/p:r", "/p:r", "p:r"},
      {"", "/ur/a[@k='x/y]", "/p:r", "p:r", 208},
      {"", "/r/p:a", "/p:r/p:a", "p:a"},
      {"<r><a k='x/y'/></r>", "/r/a[@k='x/y']", "/r/a", "a"},
  };
  std::unique_ptr<Recorder> parsed;
  for (auto& c : cases) {
    CAPTURE(c.path);
    if (*c.document) parsed = Parsed(c.document);
    XmlDom& dom = parsed->reader.Dom();
    CHECK(parsed->reader.EvaluateXPath(c.path) == c.error);
    CHECK(parsed->reader.SelectedPath() == c.shown);
    CHECK(XmlDomCursor(dom, dom.Selected()).GetQualifiedName() == c.name);
  }
  Recorder open;
  CHECK(open.reader.EvaluateXPath("/") == FormatError::kNoDomTree);
  open.reader.options.build_dom = true;
  // The document isn't ended: r and the second a are open, and lastUnclosed() picks the innermost,
  // the a with k='2'.
  REQUIRE(open.reader.Input("<r><a/><a k='2'>x") == 0);
  CHECK(open.reader.EvaluateXPath("/[lastUnclosed()]") == 0);
  CHECK(XmlDomCursor(open.reader.Dom(), open.reader.Dom().Selected()).GetAttributeValue(0) == "2");
}

TEST_CASE("elements are removed") {
  const char* document = "<r>t<a xmlns='u'><x/></a><b k='1'>v<c/></b><d xmlns:p='w'><p:e/></d></r><s/>";
  struct {
    const char* removed;  // "": all children of the selected element
    const char* selected;
    const char* left;
    int roots;
  } cases[] = {
      {"/r/a", "/r", "r=t(b@1=v(c),d(p:e))", 2},
      {"/r/d", "/r", "r=t(a(x),b@1=v(c))", 2},
      {"/r/b/c", "/r/b", "r=t(a(x),b@1=v,d(p:e))", 2},
      {"", "/r/b", "r=t(a(x),b@1=v,d(p:e))", 2},
      {"", "/r", "r=t", 2},
      {"", "/r/b/c", "r=t(a(x),b@1=v(c),d(p:e))", 2},
      {"/r", "/r", "s", 1},
  };
  for (auto& c : cases) {
    CAPTURE(c.removed);
    CAPTURE(c.selected);
    auto parsed = Parsed(document);
    XmlReader& reader = parsed->reader;
    // 0 tells RemoveNode to drop the children of the selected element; its text stays, as r=t
    // shows.
    uint32_t element = 0;
    if (*c.removed) {
      REQUIRE(reader.EvaluateXPath(c.removed) == 0);
      // Kept here because the next EvaluateXPath may move the selection elsewhere.
      element = reader.Dom().Selected();
    }
    REQUIRE(reader.EvaluateXPath(c.selected) == 0);
    CHECK(reader.Dom().RemoveNode(element) == 0);
    CHECK(Show(reader.Dom()) == c.left);
    CHECK(reader.Dom().CountTopElements() == c.roots);
  }
  Recorder open;
  open.reader.options.build_dom = true;
  REQUIRE(open.reader.Input("<r><a>") == 0);
  // The inner element has no end yet, so it can't be removed.
  CHECK(open.reader.Dom().RemoveNode(open.reader.Dom().LastUnclosedElement()) == tarn::Error::kBadRange);
}
