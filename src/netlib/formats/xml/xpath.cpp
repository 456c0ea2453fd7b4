// XmlReader: selecting an element by path.
#include <algorithm>
#include <charconv>
#include <climits>

#include "netlib/base/text/text_helpers.h"
#include "netlib/formats/errors.h"
#include "netlib/formats/xml/dom_cursor.h"
#include "netlib/formats/xml/reader.h"

namespace tarn::formats {

namespace {

constexpr int kInvalid = FormatError::kNothingSelected;

bool IsQuote(char c) {
  return c == '"' || c == '\'';
}

// The number at the front, 0 for none; one that is too large is as far below 0 as can be.
int Number(std::string_view text) {
  // from_chars understands "-" but not "+". It stops at the first character that is no digit, so
  // "2x" gives 2, and callers that mind must check.
  if (text.starts_with('+')) text.remove_prefix(1);
  int number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc::result_out_of_range ? INT_MIN : number;
}

// Takes what comes before the next slash. In quotes a slash is like any character, and so is a quote behind "\".
std::string_view TakeStep(std::string_view* path) {
  char quote = 0;
  size_t end = 0;
  // From "item[@p='a/b']/c" this takes "item[@p='a/b']" and leaves "/c".
  for (; end < path->size() && (quote != 0 || (*path)[end] != '/'); ++end) {
    char c = (*path)[end];
    if (quote != 0 && c == '\\')
      ++end;
    else if (quote != 0 ? c == quote : IsQuote(c))
      quote = quote ? 0 : c;
  }
  // A backslash at the very end moves end past the path. substr cuts that off, which is why the
  // step's size is removed and not end.
  std::string_view step = path->substr(0, end);
  path->remove_prefix(step.size());
  return step;
}

// "name", "name[2]", "name[@id]", "name[@id='7']"
int ParseNamedStep(std::string_view text, const XmlCharacters& characters, XmlDomCursor::Step* step) {
  size_t bracket = text.find('[');
  step->name = text.substr(0, bracket);
  if (!characters.IsName(step->name)) return kInvalid;
  if (bracket == text.npos) return 0;
  text.remove_prefix(bracket + 1);
  const size_t end = text.find(']');
  if (end == text.npos) return kInvalid;
  if (!text.starts_with('@')) {
    std::string_view digits = text.substr(0, end);
    step->position = Number(digits);
    // Number alone would accept a sign or "2x", so the digits are tested apart. Nothing may follow
    // the bracket.
    bool is_number = digits.find_first_not_of("0123456789") == digits.npos;
    return is_number && end + 1 == text.size() ? 0 : kInvalid;
  }
  std::string_view test = text.substr(1, end - 1);
  const size_t equals = test.find('=');
  step->attribute = test.substr(0, equals);
  if (step->attribute.empty()) return kInvalid;
  // "[@id]" names an attribute and leaves step->value as it was.
  if (equals == test.npos) return 0;
  std::string_view value = test.substr(equals + 1);
  if (!value.empty() && IsQuote(value.front())) value.remove_prefix(1);
  if (!value.empty() && IsQuote(value.back())) value.remove_suffix(1);
  step->value = value;
  return 0;
}

// Moves a dom's selection step by step, and writes down the way.
class PathWalk {
 public:
  PathWalk(const XmlCharacters& characters, XmlDom* dom, std::string* shown)
      : characters_(characters), dom_(*dom), shown_(*shown) {}

  // Each step starts from the element selected by the one before, the first from the dom's current
  // selection unless the path begins with "/" or "*". For "/root/item[2]/name" SelectRoot takes
  // "root", then SelectNamed takes "item[2]" and "name". An error leaves the selection where the
  // walk had come to.
  int Go(std::string_view path) {
    bool is_start = true;  // also behind "..", where the path may begin anew
    while (!path.empty()) {
      if (is_start && path[0] == '*') return SelectRecord(Number(path.substr(1)));
      int error = 0;
      bool was_parent = false;
      if (is_start && path[0] == '/') {
        error = SelectRoot(&path);
      } else if (path[0] == '[') {
        error = SelectPosition(&path);
      } else {
        std::string_view step = TakeStep(&path);
        was_parent = step == "..";
        error = was_parent ? SelectParent() : SelectNamed(step);
      }
      if (error != 0) return error;
      is_start = was_parent;
      // Behind ".." one slash is dropped, so "../name" goes on from the parent, while "..//root"
      // keeps a slash and begins at the root again. Elsewhere repeated slashes count as one.
      size_t slashes = std::min(path.find_first_not_of('/'), path.size());
      path.remove_prefix(was_parent ? std::min(slashes, size_t{1}) : slashes);
    }
    return 0;
  }

 private:
  XmlDomCursor Selected() const { return {dom_, dom_.Selected()}; }

  void Show(std::string_view step) {
    // A lone "/" gets no second slash: "/" becomes "/root", then "/root/item".
    if (shown_.size() > 1) shown_ += '/';
    shown_ += step;
  }

  int SelectRecord(int record) {
    // A number outside the buffer, also one too large for an int, is no error and leaves the
    // selection alone.
    if (record < 0 || record >= static_cast<int>(dom_.Records().Length())) return 0;
    if (record != 0 && !dom_.Records().Is(record, XmlRecord::kElement)) return kInvalid;
    dom_.Select(record);
    return 0;
  }

  int SelectRoot(std::string_view* path) {
    path->remove_prefix(1);
    std::string_view step = TakeStep(path);
    shown_ = "/";
    dom_.Select(dom_.FirstElement());
    if (EqualsIgnoreCase(step, "[lastUnclosed()]")) {
      dom_.Select(dom_.LastUnclosedElement());
    } else if (step.empty() ? !path->empty() : step != "[1]" && !EqualsIgnoreCase(step, "[last()]")) {
      if (step.ends_with("[1]")) step.remove_suffix(3);
      if (!characters_.IsName(step)) return kInvalid;
      if (!Selected().HasName(step)) return FormatError::kOtherTopElement;
    }
    Show(Selected().GetQualifiedName());
    return 0;
  }

  int SelectParent() {
    XmlDomCursor parent;
    if (int error = Selected().GetParent(&parent)) return error;
    dom_.Select(parent.Element());
    size_t slash = shown_.rfind('/');
    // "/root/item" becomes "/root", and "/root" becomes "/"; a path without a slash becomes empty.
    shown_.resize(slash == shown_.npos ? 0 : std::max(slash, size_t{1}));
    return 0;
  }

  int SelectPosition(std::string_view* path) {
    constexpr std::string_view kLast = "last()";
    size_t end = path->find(']');
    if (end == path->npos) return kInvalid;
    std::string_view text = path->substr(1, end - 1);
    path->remove_prefix(end + 1);
    int position = Number(text);
    if (EqualsIgnoreCase(text.substr(0, kLast.size()), kLast)) {
      int offset = Number(text.substr(kLast.size()));
      if (offset > 0) return kInvalid;
      // Positions count from 1, so with three children "[last()]" is 3 and "[last()-1]" is 2. An
      // offset above 0 was refused.
      position = Selected().ChildCount() + offset;
    }
    XmlDomCursor child;
    if (int error = Selected().ChildAt(position, &child)) return error;
    dom_.Select(child.Element());
    Show("[" + std::to_string(position) + "]");
    return 0;
  }

  int SelectNamed(std::string_view text) {
    XmlDomCursor::Step step;
    if (int error = ParseNamedStep(text, characters_, &step)) return error;
    XmlDomCursor child;
    if (int error = Selected().SelectChild(step, &child)) return error;
    dom_.Select(child.Element());
    Show(child.GetQualifiedName());
    // A position of 1 is left out, so the way shows "item" for the first and "item[2]" for the
    // second.
    if (step.position > 1) shown_.append("[").append(std::to_string(step.position)).append("]");
    return 0;
  }

  const XmlCharacters& characters_;
  XmlDom& dom_;
  std::string& shown_;
};

}  // namespace

int XmlReader::EvaluateXPath(std::string_view path) {
  // An empty path succeeds and keeps the selection, even when the dom has no element.
  if (path.empty()) return 0;
  if (dom_.FirstElement() == 0) return SetErrorCode(FormatError::kNoDomTree);
  // The walk writes to selected_path_ as it goes, so after an error it may hold part of the way.
  int error = PathWalk(input_.characters, &dom_, &selected_path_).Go(path);
  return error ? SetErrorCode(error) : 0;
}

}  // namespace tarn::formats
