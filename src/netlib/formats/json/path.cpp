// JsonComponent: finding nodes by path, in the syntax of JSONPath ("$.keys[0]") or of XPath ("/json/keys/[1]").
#include <algorithm>
#include <optional>

#include "netlib/base/text/text_helpers.h"
#include "netlib/formats/errors.h"
#include "netlib/formats/json/component.h"

namespace tarn::formats {

namespace {

// Both syntaxes name the same things; they count from another number.
struct Syntax {
  char separator;
  // SelectChild takes this off a written index to count from zero, and adds it when it works out a
  // position from last().
  int first_index;
};
constexpr Syntax kJsonPath = {'.', 0};
constexpr Syntax kSlashPath = {'/', 1};

// Guesses the syntax when the options do not fix it. A dot counts as a JSONPath separator only
// with something before it and neither "." nor "/" behind it, so "keys.name" is JSONPath while
// "../keys" and "a/./b" are not.
bool IsJsonPath(std::string_view path) {
  if (path.empty() || path[0] == '/') return false;
  if (path[0] == '$') return true;
  size_t quoted = path.find("['");
  if (quoted != path.npos && path.find("']", quoted) != path.npos) return true;
  size_t dot = path.find('.');
  return dot != path.npos && dot > 0 && dot + 1 < path.size() && path[dot + 1] != '.' && path[dot + 1] != '/';
}

// Cuts at dots and brackets, and an index becomes a step of its own: "$.keys[0]" gives "$", "keys"
// and "[0]". The bracketed step has no name, so it counts all children of "keys". Empty stretches
// between separators give no step.
std::vector<std::string> JsonPathSteps(std::string_view path) {
  std::vector<std::string> steps;
  size_t start = 0;
  auto take = [&](size_t end) {
    if (end > start) steps.emplace_back(path.substr(start, end - start));
  };
  for (size_t i = 0; i < path.size(); ++i) {
    if (path[i] == '\'') {
      // Jumps to the closing quote, so that dots and brackets inside a quoted name do not cut it.
      // Without a closing quote it goes to the last character and the loop ends.
      i = std::min(path.find('\'', i + 1), path.size() - 1);
    } else if (path[i] == '.') {
      if (i > 0 && path[i - 1] == '.')
        steps.emplace_back("..");
      else
        take(i);
      start = i + 1;
    } else if (path[i] == '[') {
      take(i);
      start = i;
    } else if (path[i] == ']') {
      // The subtraction keeps the look-back inside the text when the bracket comes first. Four
      // characters from the opening bracket mean at least one character between the quotes. In
      // "['a.b']" start is 0 and i is 6, so the step is the 3 characters from position 2.
      bool quoted = path[i - (i > 0)] == '\'' && i >= start + 4;
      if (quoted)
        steps.emplace_back(path.substr(start + 2, i - start - 3));
      else
        take(i + 1);
      start = i + 1;
    }
  }
  take(path.size());
  return steps;
}

std::vector<std::string> SlashPathSteps(std::string_view path) {
  std::vector<std::string> steps;
  // Runs of slashes count as one and a slash at the end adds nothing, so "/json//keys/" gives
  // "json" and "keys". The path "/" gives no step at all, and SelectNode then returns the root.
  for (size_t start = 0; (start = path.find_first_not_of('/', start)) != path.npos;) {
    size_t end = std::min(path.find('/', start), path.size());
    steps.emplace_back(path.substr(start, end - start));
    start = end;
  }
  return steps;
}

// "name[predicate]"; a backslash makes a bracket a part of the name.
struct Step {
  std::string name;
  // Unset when there are no brackets. "[]" sets it to an empty text, which is no number, so
  // SelectChild finds nothing.
  std::optional<std::string> predicate;
};

// Text behind the closing bracket is dropped. A bracket that is never closed stays in the name, as
// does a backslash before any character but a bracket or another backslash.
Step SplitPredicate(std::string_view text) {
  Step step;
  for (size_t i = 0; i < text.size(); ++i) {
    bool escapes =
        text[i] == '\\' && i + 1 < text.size() && std::string_view("[]\\").find(text[i + 1]) != text.npos;
    size_t end = text[i] == '[' ? text.find(']', i) : text.npos;
    if (escapes) {
      step.name += text[++i];
    } else if (end != text.npos) {
      step.predicate = text.substr(i + 1, end - i - 1);
      break;
    } else {
      step.name += text[i];
    }
  }
  return step;
}

// A whole number without sign, blanks around it passed over; nothing for any other text.
std::optional<int> Number(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  // Nine digits are at most 999999999, which fits a 32-bit int, so std::stoi cannot throw for a
  // number out of range.
  constexpr size_t kMostDigits = 9;
  bool is_number =
      !text.empty() && text.size() <= kMostDigits && text.find_first_not_of("0123456789") == text.npos;
  return is_number ? std::optional<int>(std::stoi(std::string(text))) : std::nullopt;
}

// An empty name comes from a step such as "[1]" and fits every node, like "*". Other names are
// compared without regard to case.
bool NameMatches(const JsonNode& node, std::string_view name) {
  return name.empty() || name == "*" || EqualsIgnoreCase(name, node.name);
}

// The node owns the text, and a later lookup that reaches the node by position replaces it.
void SetIndexText(JsonNode* node, int index) {
  node->index_text = std::make_unique<std::string>("[" + std::to_string(index) + "]");
}

// The child that a step names, with the position that the path will show.
JsonNode* SelectChild(const JsonNode& parent, const Step& step, Syntax syntax) {
  constexpr std::string_view kLast = "last()";
  JsonNode* child = parent.FirstChild();
  if (!step.predicate) {
    while (child != nullptr && !NameMatches(*child, step.name)) child = child->Next();
    return child;
  }
  std::string_view predicate = *step.predicate;
  if (predicate.starts_with(kLast)) {
    predicate.remove_prefix(kLast.size());
    size_t minus = predicate.find('-');
    // Plain "last()" goes back 0 places. With a minus, what follows must be a number, or the step
    // finds nothing.
    std::optional<int> back = minus == predicate.npos ? 0 : Number(predicate.substr(minus + 1));
    if (!back) return nullptr;
    // The count drops only at children whose name fits, since the name is tested first. For
    // "[last()-1]" among four children, the walk passes the fourth and stops at the third; the
    // text is "[2]" for JSONPath and "[3]" for the slash syntax.
    int left = *back;
    for (child = parent.LastChild(); child != nullptr; child = child->Previous())
      if (NameMatches(*child, step.name) && left-- == 0) break;
    if (child != nullptr) SetIndexText(child, parent.ChildCount() - 1 - *back + syntax.first_index);
    return child;
  }
  std::optional<int> index = Number(predicate);
  // "[0]" finds nothing in the slash syntax, which counts from 1. An index beyond the number of
  // children is turned down before the walk.
  if (!index || *index < syntax.first_index || *index - syntax.first_index >= parent.ChildCount())
    return nullptr;
  // With a name, the index counts only the children of that name: in the slash syntax "key[2]" is
  // the second child called "key", wherever it stands among the others.
  for (int left = *index - syntax.first_index; child != nullptr; child = child->Next())
    if (NameMatches(*child, step.name) && left-- == 0) break;
  if (child != nullptr) SetIndexText(child, *index);
  return child;
}

// ".." would mean a search through all levels in JSONPath. It finds nothing here, so a path that
// contains it fails as a whole.
JsonNode* SelectJsonPathStep(JsonNode* node, const std::string& text) {
  if (text == "$" || text == "@") return node;
  return text == ".." ? nullptr : SelectChild(*node, SplitPredicate(text), kJsonPath);
}

JsonNode* SelectSlashPathStep(JsonNode* node, const std::string& text, bool is_root) {
  if (text == ".") return node;
  if (text == "..") return node->Parent();
  Step step = SplitPredicate(text);
  if (!is_root) return SelectChild(*node, step, kSlashPath);
  if (!NameMatches(*node, step.name)) return nullptr;  // the first step names the root itself
  // The root has no siblings to count, so a number in its predicate must be 1.
  return !step.predicate || Number(*step.predicate) == 1 || step.predicate->starts_with("last()") ? node
                                                                                                  : nullptr;
}

}  // namespace

// Walks one step at a time and stops at the first that finds nothing. A path without a leading "$"
// or "/" starts at the selected node, or at the root if none is selected. The root must exist,
// which EvaluatePath checks before the call.
JsonNode* JsonComponent::SelectNode(std::string_view path, bool is_json_path) const {
  bool from_root = selected_ == nullptr || path.starts_with(is_json_path ? '$' : '/');
  JsonNode* node = from_root ? root_.get() : selected_;
  bool is_root = from_root;
  for (const std::string& step : is_json_path ? JsonPathSteps(path) : SlashPathSteps(path)) {
    node = is_json_path ? SelectJsonPathStep(node, step) : SelectSlashPathStep(node, step, is_root);
    if (node == nullptr) break;
    is_root = false;
  }
  return node;
}

// The return value tells only of errors: a path that finds nothing returns 0 with `found` false
// and leaves the selection as it was. A hit moves the selection, from which later relative paths
// start.
int JsonComponent::EvaluatePath(const char* path, bool is_json_path, bool* found) {
  *found = false;
  std::string_view text = path ? path : "";
  // Comes before the check for a document, so an empty path, or one that only names the current
  // node, sets no error here and counts as not found.
  if (text.empty() || text == (is_json_path ? "@" : ".")) return 0;
  if (root_ == nullptr)
    return SetError(FormatError::kNoDocument, "DOM tree unavailable (set BuildDOM to TRUE and reparse).");
  JsonNode* node = SelectNode(text, is_json_path);
  if (node == nullptr) return 0;
  selected_ = node;
  selected_path_ = is_json_path ? node->GetJsonPath() : node->GetSlashPath();
  *found = true;
  return 0;
}

// A null path is taken as empty. What EvaluatePath reports as merely not found becomes an error
// here.
int JsonComponent::SetXPath(const char* path) {
  bool found = false;
  bool is_json_path = options.path_mode == kPathsAreJsonPaths || IsJsonPath(path ? path : "");
  if (int error = EvaluatePath(path, is_json_path, &found)) return error;
  return found ? 0 : SetError(FormatError::kInvalidPath, "Invalid XPath.");
}

// A path that is found also becomes the selection, since EvaluatePath moves it. Without a document
// the answer is false, and the error is set as well.
bool JsonComponent::PathExists(const char* path) {
  bool found = false;
  bool is_json_path = options.path_mode == kPathsAreJsonPaths || IsJsonPath(path ? path : "");
  return EvaluatePath(path, is_json_path, &found) == 0 && found;
}

}  // namespace tarn::formats
