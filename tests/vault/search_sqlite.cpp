// Queries on constants, beside SQLite's answers to the same ones.

#include <doctest/doctest.h>
#include <sqlite3.h>

#include <memory>
#include <random>

#include "vault/search/query.h"

namespace tarn::vault::test {

namespace {

// Makes up random LIKE tests, sums and conditions, has the vault's query parser and an in-memory
// SQLite compute each one, and wants the same integer from both. Writer draws all its choices from
// one generator, so the order of its calls decides what comes out. The expressions hold constants
// only, so neither side needs a table or a file.
class Sqlite {
 public:
  Sqlite() {
    sqlite3* opened = nullptr;
    REQUIRE(sqlite3_open(":memory:", &opened) == SQLITE_OK);
    database_.reset(opened);
    REQUIRE(sqlite3_exec(opened, "PRAGMA case_sensitive_like=ON", nullptr, nullptr, nullptr) == SQLITE_OK);
  }

  int64_t Compute(const std::string& expression) {
    sqlite3_stmt* prepared = nullptr;
    REQUIRE(sqlite3_prepare_v2(database_.get(), ("SELECT " + expression).c_str(), -1, &prepared, nullptr) ==
            SQLITE_OK);
    // Owns the statement from here on, so it is finalized even when a REQUIRE below throws, and
    // before the database is closed.
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> statement(prepared, sqlite3_finalize);
    REQUIRE(sqlite3_step(prepared) == SQLITE_ROW);
    REQUIRE(sqlite3_column_type(prepared, 0) == SQLITE_INTEGER);
    return sqlite3_column_int64(prepared, 0);
  }

 private:
  std::unique_ptr<sqlite3, int (*)(sqlite3*)> database_{nullptr, sqlite3_close};
};

int64_t Compute(const std::string& expression) {
  VaultQuery query;
  REQUIRE(VaultQueryParse(std::u16string(expression.begin(), expression.end()), &query) == 0);
  const VaultValue& value = query.nodes.back().value;
  // SQLite gives 1 or 0 for a comparison, so the parser's truth values become the same numbers.
  if (const auto* truth = std::get_if<bool>(&value)) return *truth ? 1 : 0;
  return std::get<int64_t>(value);
}

class Writer {
 public:
  std::string Text(const char* units, size_t longest) {
    std::string text;
    for (size_t length = Roll(longest + 1); text.size() < length;) text += units[Roll(4)];
    return text;
  }

  std::string Like() {
    std::string pattern = Text("ab%_", 6);
    const bool has_escape = Roll(2) == 0;
    // The position is below the size, so a character always follows the escape: "a%" can become
    // "!a%" or "a!%", but not "a%!".
    if (has_escape && !pattern.empty()) pattern.insert(Roll(pattern.size()), "!");
    return "'" + Text("aab_", 8) + "'" + (Roll(3) == 0 ? " not" : "") + " like '" + pattern + "'" +
           (has_escape ? " escape '!'" : "");
  }

  std::string Sum() {
    std::string sum = Operand();
    for (size_t count = Roll(4); count > 0; --count) {
      const char sign = "+-*/"[Roll(4)];
      sum += sign;
      // A divisor is 1 to 9, because SQLite answers a division by zero with NULL, which
      // Sqlite::Compute refuses.
      sum += sign == '/' ? std::to_string(1 + Roll(9)) : Operand();
    }
    return sum;
  }

  std::string Condition() {
    constexpr const char* kComparisons[] = {"=", "==", "<>", "!=", "<", ">", "<=", ">="};
    std::string condition;
    for (size_t count = 1 + Roll(4);;) {
      condition += Roll(4) == 0 ? Like() : Sum() + kComparisons[Roll(8)] + Sum();
      if (--count == 0) return condition;
      condition += Roll(2) == 0 ? " and " : " OR ";
    }
  }

 private:
  size_t Roll(size_t sides) { return dice_() % sides; }
  std::string Operand() {
    const std::string number = std::to_string(Roll(20));
    return Roll(4) == 0 ? "(" + number + "-" + std::to_string(Roll(30)) + ")" : number;
  }

  std::mt19937 dice_{7};
};

}  // namespace

TEST_CASE("patterns, sums and conditions are what they are to SQLite") {
  Sqlite sqlite;
  Writer writer;
  int matches = 0;
  for (int i = 0; i < 3000; ++i) {
    const std::string expressions[] = {writer.Like(), writer.Sum(), writer.Condition()};
    for (const std::string& expression : expressions) {
      CAPTURE(expression);
      CHECK(Compute(expression) == sqlite.Compute(expression));
    }
    matches += static_cast<int>(Compute(expressions[0]));
  }
  // Equal answers would say little if hardly any pattern matched, so more than a tenth of them
  // must.
  CHECK(matches > 300);
}

}  // namespace tarn::vault::test
