/*
 * Reads real documents from disk and holds the tree made of each against two other readings.
 * xmllint is asked by XPath for names, attributes and texts, and a second component gets the same
 * bytes one at a time and must end with the same records. AskAll walks the tree and hands its
 * elements to Questions, which gathers an expression and the expected answer side by side and
 * compares them in batches. After the walk, Ask has to be called once more for the last batch.
 */
#include <doctest/doctest.h>
#include <stdio.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "netlib/base/files/local_file.h"
#include "netlib/base/text/scan.h"
#include "netlib/formats/xml/component.h"

using namespace tarn::formats;

namespace {

// Blanks beside markup, and the form of line breaks, are not the same.
std::string WithoutBlanks(std::string_view text) {
  std::string kept;
  std::copy_if(text.begin(), text.end(), std::back_inserter(kept),
               [](char c) { return !tarn::IsSpaceChar(c); });
  return kept;
}

std::string Evaluate(const std::string& file, const std::string& expression) {
  // The shell sees the expression in double quotes and the name in single ones. So the expression
  // may hold single quotes but no double quote, dollar sign or backquote, and the name no single
  // quote.
  std::string command = "xmllint --nonet --xpath \"" + expression + "\" '" + file + "'", result;
  std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
  char block[4096];
  while (size_t read = fread(block, 1, sizeof block, output.get())) result.append(block, read);
  return result;
}

// Asks xmllint for what a document's elements hold, many at once, and keeps what it should answer.
class Questions {
 public:
  explicit Questions(std::string file) : file_(std::move(file)) {}

  void AddElement(const XmlDomCursor& element, const std::string& path) {
    // Looked at only between elements, so an expression can pass kLongest by the part of one
    // element.
    if (expression_.size() > kLongest) Ask();
    Add("name(" + path + ")", element.GetQualifiedName());
    for (int i = 0; i < element.AttributeCount(); ++i)
      Add(path + "/@*[" + std::to_string(i + 1) + "]", element.GetAttributeValue(i));
    // Without child elements the path itself yields the text. With them it would bring the text of
    // descendants too, so text nodes are named singly: 2 children part the text into up to 3, and
    // the loop asks for 10, those not there being empty.
    if (element.ChildCount() == 0) return Add(path, element.GetText());
    constexpr int kComments = 8;  // they part the text too
    for (int i = 1; i <= element.ChildCount() + kComments; ++i)
      expression_ += "," + path + "/text()[" + std::to_string(i) + "]";
    answer_ += element.GetText();
  }

  void Ask() {
    // expression_ begins with a comma, so an empty string has to stand before it. For a root a
    // holding t, the answer is |a|t.
    std::string answer = Evaluate(file_, "concat(''" + expression_ + ")");
    CHECK(WithoutBlanks(answer) == WithoutBlanks(answer_));
    expression_.clear();
    answer_.clear();
  }

 private:
  static constexpr size_t kLongest = 20000;

  void Add(const std::string& expression, std::string_view answer) {
    expression_.append(",'|',").append(expression);
    answer_.append("|").append(answer);
  }

  std::string file_;
  std::string expression_;
  std::string answer_;
};

// Each element by its positions, which both know how to read.
void AskAll(const XmlDomCursor& element, const std::string& path, Questions* questions) {
  questions->AddElement(element, path);
  XmlDomCursor child;
  for (int i = 1; element.ChildAt(i, &child) == 0; ++i) {
    std::string position = "[" + std::to_string(i) + "]";
    AskAll(child, path + "/*" + position, questions);
  }
}

// Those of the package libcommons-parent-java.
std::vector<std::string> Documents() {
  std::vector<std::string> documents;
  // An absent folder makes the iterator throw, which fails the test instead of letting it pass
  // with no documents.
  for (const char* folder : {"apache", "commons/commons-parent"})
    for (const auto& entry : std::filesystem::recursive_directory_iterator(
             std::string("/usr/share/maven-repo/org/apache/") + folder))
      if (entry.is_regular_file()) documents.push_back(entry.path());
  return documents;
}

}  // namespace

TEST_CASE("documents of other programs read as xmllint reads them") {
  for (const std::string& name : Documents()) {
    CAPTURE(name);
    tarn::String text;
    REQUIRE(tarn::ReadWholeFile(name.c_str(), text) == 0);
    XmlComponent xml, bytewise;
    xml.SetBuildDOM(true);
    bytewise.SetBuildDOM(true);
    REQUIRE(xml.ParseFile(name.c_str(), nullptr, false) == 0);
    Questions questions(name);
    AskAll(xml.Selected(), "/*", &questions);
    questions.Ask();
    for (char c : text.View())
      if (bytewise.Reader().Input({&c, 1}) != 0) break;
    CHECK(bytewise.Reader().Dom().Records().Bytes() == xml.Reader().Dom().Records().Bytes());
  }
}
