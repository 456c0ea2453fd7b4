// What all families do alike with their tables, shown on a family of the test's own.
#include <doctest/doctest.h>

#include <string>
#include <vector>

#include "ctlclass/frame/exported_object.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/wide_string.h"

using namespace tarn;

namespace {

class ShelfCore : public ComponentBase {
 public:
  int Size() const { return size_; }
  int SetSize(int size) { return size < 0 ? SetError(87, "Too small") : (size_ = size, 0); }
  int64_t Weight() const { return weight_; }
  int SetWeight(int64_t weight) { return weight_ = weight, 0; }
  const char16_t* Label() const { return label_.Text(); }
  int SetLabel(const char16_t* label) { return label_.Assign(label, true), 0; }
  const char16_t* Book(int index) const { return books_[index].Text(); }

  std::vector<WideString> books_{WideString(u"Ilias"), WideString(u"\xC6neis")};

 private:
  int size_ = 3;
  int64_t weight_ = 0;
  WideString label_;
};

constexpr ListRow kBooks = {[](ComponentBase& core, int32_t index) {
                              return index >= 0 &&
                                     index < static_cast<int>(static_cast<ShelfCore&>(core).books_.size());
                            },
                            "Invalid Book (out of bounds)."};
constexpr PropertyRow kProperties[] = {
    {1, PropertyKind::kNumber, Reads<&ShelfCore::Size>, Writes<&ShelfCore::SetSize>},
    {2, PropertyKind::kInt64, Reads<&ShelfCore::Weight>, Writes<&ShelfCore::SetWeight>},
    {3, PropertyKind::kText, Reads<&ShelfCore::Label>, Writes<&ShelfCore::SetLabel>},
    {4, PropertyKind::kText, Reads<&ShelfCore::Book>, nullptr, &kBooks},
};

int AddBook(ComponentBase& core, MethodCall& call) {
  auto& shelf = static_cast<ShelfCore&>(core);
  shelf.books_.emplace_back(call.Text(0));
  if (int error = call.SetText(1, shelf.books_.back().Text())) return error;
  return call.SetResult(static_cast<int64_t>(shelf.books_.size()));
}

int TellLabel(ComponentBase& core, MethodCall& call) {
  return call.SetText(0, static_cast<ShelfCore&>(core).Label());
}

constexpr MethodRow kMethods[] = {{5, "text -> text", &AddBook}, {6, "-> text", &TellLabel}};
constexpr FamilyTables kTables = {9, kProperties, kMethods};

class Shelf final : public ExportedObject {
 public:
  Shelf() : ExportedObject(kTables, {}) { CHECK(core_.ConfigText("CodePage=65001", &answer_) == 0); }
  ShelfCore& Core() override { return core_; }
  int LastError() { return core_.LastErrorCode(); }
  std::string LastErrorText() { return core_.LastErrorText(); }

 private:
  void RaiseError(int32_t, const char*) override {}
  ShelfCore core_;
  const char* answer_;
};

template <typename Unit>
std::basic_string<Unit> Text(int64_t value) {
  return value ? reinterpret_cast<const Unit*>(value) : std::basic_string<Unit>();
}

}  // namespace

TEST_CASE("properties travel in their ranges") {
  Shelf shelf;
  CHECK(shelf.Set(3, event::AddressOf("caf\xC3\xA9")) == 0);
  CHECK(Text<char>(shelf.Get(3, 0, nullptr)) == "caf\xC3\xA9");
  CHECK(Text<char>(shelf.Get(20003, 0, nullptr)) == "caf\xC3\xA9");
  CHECK(Text<char16_t>(shelf.Get(10003, 0, nullptr)) == u"caf\xE9");
  const int64_t narrow = shelf.Get(3, 0, nullptr), wide = shelf.Get(10003, 0, nullptr);
  CHECK(shelf.Set(10003, event::AddressOf(u"\xC6")) == 0);
  CHECK(Text<char>(narrow) == "caf\xC3\xA9");  // until the thread asks again
  CHECK(Text<char16_t>(wide) == u"caf\xE9");
  CHECK(Text<char>(shelf.Get(3, 0, nullptr)) == "\xC3\x86");
  CHECK(shelf.Set(3, event::AddressOf("caf\xE9")) == Error::kConversionFailed);
  CHECK(shelf.Set(3, 0) == 0);
  CHECK(Text<char16_t>(shelf.Get(10003, 0, nullptr)).empty());

  int64_t weight = int64_t{1} << 40, read = 0;
  CHECK(shelf.Set(2, event::AddressOf(&weight)) == 0);
  CHECK(shelf.Get(2, 0, &read) == 0);
  CHECK(read == weight);
  CHECK(shelf.Get(2, 0, nullptr) == 0);
}

TEST_CASE("a result becomes the thread's last error, its text stays") {
  Shelf shelf;
  CHECK(shelf.Set(1, -1) == 87);
  CHECK(shelf.LastError() == 87);
  CHECK(shelf.Set(1, 7) == 0);
  CHECK(shelf.LastError() == 0);
  CHECK(shelf.LastErrorText() == "Too small");
  CHECK(shelf.Get(1, 0, nullptr) == 7);
}

TEST_CASE("elements of a list are checked") {
  Shelf shelf;
  CHECK(Text<char>(shelf.Get(4, 1, nullptr)) == "\xC3\x86neis");
  CHECK(Text<char>(shelf.Get(4, 2, nullptr)).empty());
  CHECK(shelf.LastError() == Error::kBadRange);
  CHECK(shelf.CheckIndex(4, -1) == Error::kIndexOutOfBounds);
  CHECK(shelf.LastErrorText() == "Invalid Book (out of bounds).");
  CHECK(shelf.CheckIndex(4, 1) == 0);
  CHECK(shelf.CheckIndex(1, 99) == 0);
}

TEST_CASE("a method gets texts in UTF-16 and answers in the caller's encoding") {
  Shelf shelf;
  int64_t books = 0;
  int64_t values[] = {event::AddressOf("\xC3\x96"), 0};
  CHECK(shelf.Do(5, 1, values, nullptr, &books) == 0);
  CHECK(Text<char>(values[1]) == "\xC3\x96");
  CHECK(books == 3);
  values[0] = event::AddressOf(u"\xD6");
  CHECK(shelf.Do(10005, 1, values, nullptr, nullptr) == Error::kRefused);
  CHECK(Text<char16_t>(values[1]) == u"\xD6");
  shelf.Core().SetError(0, "");
  int64_t label[] = {0};
  CHECK(shelf.Do(10006, 0, label, nullptr, nullptr) == 0);
  CHECK(Text<char16_t>(values[1]) == u"\xD6");  // each method's text stands for itself
  values[0] = event::AddressOf("\xD6");
  CHECK(shelf.Do(5, 1, values, nullptr, &books) == Error::kConversionFailed);
  CHECK(shelf.LastError() == Error::kConversionFailed);
}
