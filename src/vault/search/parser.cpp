/*
 * Turns the text of a query into a flat list of nodes in which operands stand before whatever uses
 * them. Run calls Step until the stack of frames is empty; a step reads one piece for the top
 * frame and sets what that frame expects next. A frame that ends hands the index of its result to
 * the frame below. Operators wait in their frame until precedence lets them become nodes. Constant
 * parts are computed once the whole text is read, and only after that does the caller's query
 * change.
 */
#include <optional>

#include "platform/text/ascii.h"
#include "vault/errors.h"
#include "vault/search/query.h"

namespace tarn::vault {

namespace {

constexpr int kMalformed = VaultError::kInvalidParameter;
constexpr std::u16string_view kNotInNames = u"+-/*=<>,.()%^!|&~?;";

struct Constant {
  std::u16string_view name;
  VaultValue value;
};
const Constant kConstants[] = {{u"NULL", QueryNull{}}, {u"True", true}, {u"False", false}};

// Stops at a blank, a control unit or one of kNotInNames, so "Size>1000" gives "Size" and leaves
// ">1000". The name is empty when the text begins with such a unit, which the caller must check.
std::u16string_view VaultQueryReadIdentifier(std::u16string_view* text) {
  size_t length = 0;
  while (length < text->size() && (*text)[length] > u' ' &&
         kNotInNames.find((*text)[length]) == kNotInNames.npos)
    ++length;
  const std::u16string_view name = text->substr(0, length);
  text->remove_prefix(length);
  return name;
}

// The whole text, what stands between parentheses, or an argument.
struct Frame {
  // The usual round is kPrefix, kOperand, kBinary, and a binary operator leads back to kPrefix.
  // kArguments comes between the latter two while a function's arguments are read in frames of
  // their own.
  enum class Expects { kPrefix, kOperand, kArguments, kBinary };

  char16_t terminator = 0;  // 0 = only the end of the text
  Expects state = Expects::kPrefix;
  const VaultQueryOperator* prefix = nullptr;
  // Indices rather than pointers, which would dangle when the list of nodes grows. Whenever a
  // binary operator is looked for, there is one more of these than of operators.
  std::vector<size_t> operands = {};
  std::vector<const VaultQueryOperator*> operators = {};
  size_t operand = 0;  // the last one that was read
  const QueryFunction* function = nullptr;
  std::vector<size_t> arguments = {};
};

// Keeps its own stack: texts from outside can have any number of parentheses.
class Parser {
 public:
  explicit Parser(std::u16string_view text) : text_(text) {}

  [[nodiscard]] int Run(VaultQuery* query) {
    frames_.push_back({});
    while (!frames_.empty()) {
      VaultSkipBlanks(&text_);
      if (int error = Step()) return error;
    }
    if (!text_.empty()) return kMalformed;
    if (int error = VaultQueryFoldConstants()) return error;
    *query = std::move(query_);
    return 0;
  }

 private:
  using Expects = Frame::Expects;

  [[nodiscard]] int Step() {
    Frame& frame = frames_.back();
    // Quoted text is read in one step, so a ")" or "," inside quotes is not seen here and ends
    // nothing.
    const bool is_at_end = text_.empty() || (frame.terminator != 0 && text_.front() == frame.terminator);
    switch (frame.state) {
      case Expects::kPrefix:
        if (is_at_end) return kMalformed;
        frame.prefix = VaultQueryMatchOperator(&text_, 1);
        frame.state = Expects::kOperand;
        return 0;
      case Expects::kOperand:
        return is_at_end ? kMalformed : ReadOperand(frame);
      case Expects::kArguments:
        NextArgument(frame);
        return 0;
      case Expects::kBinary:
        TakeOperand(frame);
        if (!is_at_end) return ReadBinary(frame);
        EndFrame();
        return 0;
    }
    return kMalformed;
  }

  size_t Append(VaultQueryNode node) {
    query_.nodes.push_back(std::move(node));
    return query_.nodes.size() - 1;
  }

  [[nodiscard]] int ReadOperand(Frame& frame) {
    const char16_t first = text_.front();
    // Set before the push below, which can move the frames and leave this reference dangling. When
    // the inner frame ends, its result counts as the operand read here.
    frame.state = Expects::kBinary;
    if (first == u'(') {
      text_.remove_prefix(1);
      frames_.push_back({.terminator = u')'});
      return 0;
    }
    VaultQueryNode constant{.is_constant = true};
    // Only a digit starts a number here, so a sign is left to the prefix operators.
    if (first >= u'0' && first <= u'9') {
      int64_t number = 0;
      if (int error = VaultValueReadNumber(&text_, 0, &number)) return error;
      constant.value = number;
    } else if (first == u'\'' || first == u'"') {
      std::u16string quoted;
      if (int error = VaultValueReadQuoted(&text_, &quoted)) return error;
      constant.value = std::move(quoted);
    } else {
      return ReadName(frame);
    }
    frame.operand = Append(std::move(constant));
    return 0;
  }

  [[nodiscard]] int ReadName(Frame& frame) {
    const std::u16string_view name = VaultQueryReadIdentifier(&text_);
    if (name.empty()) return kMalformed;
    // Constants go before functions, and functions before fields and tags, so a tag with such a
    // name can't be reached. A function's name without "(" behind it is malformed.
    for (const Constant& constant : kConstants) {
      if (!platform::EqualsIgnoreCase(name, constant.name)) continue;
      frame.operand = Append({.value = constant.value, .is_constant = true});
      return 0;
    }
    frame.function = FindQueryFunction(name);
    if (frame.function == nullptr) {
      // The node needs its own copy of the name, as the text may be gone when the query is
      // evaluated.
      frame.operand = Append({.variable = VaultQueryResolveEntryField(name), .name = std::u16string(name)});
      return 0;
    }
    VaultSkipBlanks(&text_);
    if (text_.empty() || text_.front() != u'(') return kMalformed;
    text_.remove_prefix(1);
    frame.state = Expects::kArguments;
    // An earlier call in the same frame, as in f(a) + g(b), has left the vector moved from; it
    // must be empty before arguments are counted.
    frame.arguments.clear();
    PushArgument(frame);
    return 0;
  }

  // Needs an arity of at least 1. With 2, the first argument ends at "," because 0 + 1 is not 2,
  // and the second at ")". The push can move the frames, so callers must not touch theirs
  // afterwards.
  void PushArgument(const Frame& frame) {
    const bool is_last = frame.arguments.size() + 1 == frame.function->arity;
    frames_.push_back({.terminator = is_last ? u')' : u','});
  }

  // Runs when an argument's frame has ended and left its result in frame.operand.
  void NextArgument(Frame& frame) {
    frame.arguments.push_back(frame.operand);
    if (frame.arguments.size() < frame.function->arity) return PushArgument(frame);
    frame.operand = Append({.apply = frame.function->apply, .operands = std::move(frame.arguments)});
    frame.state = Expects::kBinary;
  }

  size_t Apply(const VaultQueryOperator& is, std::vector<size_t> operands) {
    // The mark arrives only after the operand was appended, so computing constants while still
    // reading would come too early for it.
    for (size_t operand : operands) query_.nodes[operand].is_pattern = is.takes_patterns;
    return Append({.apply = is.apply, .operands = std::move(operands)});
  }

  void TakeOperand(Frame& frame) {
    // A prefix operator takes just the operand behind it, before a binary one can: with a prefix
    // "-", -2 * 3 is (-2) * 3.
    if (frame.prefix != nullptr) frame.operand = Apply(*frame.prefix, {frame.operand});
    frame.prefix = nullptr;
    frame.operands.push_back(frame.operand);
  }

  void ApplyLast(Frame& frame) {
    const size_t right = frame.operands.back();
    frame.operands.pop_back();
    frame.operands.back() = Apply(*frame.operators.back(), {frame.operands.back(), right});
    frame.operators.pop_back();
  }

  [[nodiscard]] int ReadBinary(Frame& frame) {
    const VaultQueryOperator* found = VaultQueryMatchOperator(&text_, 2);
    if (found == nullptr) return kMalformed;
    // Equal precedence applies the earlier operator first: in 10 - 4 - 3, the second "-" turns 10
    // - 4 into a node, and the result is 3. An operator with a higher number stays and waits for
    // its right side.
    while (!frame.operators.empty() && frame.operators.back()->precedence <= found->precedence)
      ApplyLast(frame);
    frame.operators.push_back(found);
    frame.state = Expects::kPrefix;
    return 0;
  }

  // The end of the text ends all that is still open.
  void EndFrame() {
    Frame& frame = frames_.back();
    while (!frame.operators.empty()) ApplyLast(frame);
    // Copied before the pop below destroys the frame.
    const size_t result = frame.operands.back();
    // Takes the terminator along. At the end of the text there is none, so "(1 + 2" reads like "(1
    // + 2)".
    if (!text_.empty()) text_.remove_prefix(1);
    frames_.pop_back();
    if (!frames_.empty()) frames_.back().operand = result;
  }

  // Computes what is the same for all entries.
  [[nodiscard]] int VaultQueryFoldConstants() {
    // Front to back, operands are done before the node that uses them, so constants spread: 1 + (2
    // * 3) has the nodes 1, 2, 3, the product 6 and the sum 7. The sum counts as constant because
    // the product has just been marked.
    for (VaultQueryNode& node : query_.nodes) {
      if (node.apply == nullptr) continue;
      bool is_constant = true;
      for (size_t operand : node.operands) is_constant = is_constant && query_.nodes[operand].is_constant;
      if (!is_constant) continue;
      if (int error = VaultQueryEvalNode(query_, &node)) return error;
      node.is_constant = node.is_folded = true;
    }
    return 0;
  }

  std::u16string_view text_;
  std::vector<Frame> frames_;
  VaultQuery query_;
};

}  // namespace

int VaultQueryParse(std::u16string_view text, VaultQuery* query) {
  return Parser(text).Run(query);
}

}  // namespace tarn::vault
