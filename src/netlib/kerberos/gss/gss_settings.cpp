#include "netlib/kerberos/gss/gss_settings.h"

#include <algorithm>
#include <vector>

#include "netlib/base/text/hex.h"
#include "netlib/base/text/numbers.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/kerberos/files/keytab.h"

namespace tarn {

namespace {

class Fields {
 public:
  explicit Fields(std::string_view text) {
    constexpr std::string_view kEnd = "\r\n";
    for (size_t end; (end = text.find(kEnd)) != text.npos; text.remove_prefix(end + kEnd.size()))
      fields_.emplace_back(text.substr(0, end));
    fields_.emplace_back(text);
  }

  std::string Text(size_t i) const { return i < fields_.size() ? fields_[i] : ""; }
  int Int(size_t i) const { return StrToInt(Text(i).c_str()); }
  bool Flag(size_t i) const { return EqualsIgnoreCase(Text(i), "True"); }
  String Bytes(size_t i) const {
    String bytes;
    if (BytesAppendFromHex(bytes, Text(i).c_str()) != 0) throw std::bad_alloc();
    return bytes;
  }

 private:
  std::vector<std::string> fields_;
};

// The first two fields of most settings.
void TakeKey(GssContext& context, const Fields& fields) {
  GssKeys& keys = context.keys;
  keys.acceptor_subkey.enctype = keys.context_key.enctype = fields.Int(0);
  keys.acceptor_subkey.bytes = fields.Bytes(1);
}

void TakeKeyAndNumber(GssContext& context, const Fields& fields) {
  TakeKey(context, fields);
  context.keys.initiator_number = static_cast<uint32_t>(fields.Int(2));
}

void TakeForMic(GssContext& context, const Fields& fields) {
  TakeKeyAndNumber(context, fields);
  context.keys.is_initiator = true;
}

// A row's function leaves the bytes that its answer shows.
struct Row {
  std::string_view name;
  int (*run)(GssContext& context, const Fields& fields, ByteString& out);
};
constexpr Row kRows[] = {
    {"TestGSSGetMic",
     [](GssContext& context, const Fields& fields, ByteString& out) {
       TakeForMic(context, fields);
       return context.GssGetMic(fields.Bytes(3), out);
     }},
    {"TestGSSGetMicBlock",
     [](GssContext& context, const Fields& fields, ByteString& out) {
       TakeForMic(context, fields);
       return context.GssGetMicBlock(fields.Bytes(3), fields.Flag(4), out);
     }},
    {"TestGSSVerifyMic",
     [](GssContext& context, const Fields& fields, ByteString&) {
       TakeKey(context, fields);
       return context.GssVerifyMic(fields.Bytes(3), fields.Bytes(2));
     }},
    {"TestGSSVerifyMicBlock",
     [](GssContext& context, const Fields& fields, ByteString&) {
       TakeKey(context, fields);
       return context.GssVerifyMicBlock(fields.Bytes(3), fields.Bytes(2), fields.Flag(4));
     }},
    {"TestGSSWrap",
     [](GssContext& context, const Fields& fields, ByteString& out) {
       TakeKeyAndNumber(context, fields);
       return context.GssWrap(fields.Bytes(3), out);
     }},
    {"TestGSSWrapBlock",
     [](GssContext& context, const Fields& fields, ByteString& out) {
       TakeKeyAndNumber(context, fields);
       return context.GssWrapBlock(fields.Bytes(3), fields.Flag(4), out);
     }},
    {"TestGSSUNWrap",
     [](GssContext& context, const Fields& fields, ByteString& out) {
       TakeKey(context, fields);
       return context.GssUnwrap(fields.Bytes(2), out);
     }},
    {"TestGSSUNWrapBlock",
     [](GssContext& context, const Fields& fields, ByteString& out) {
       TakeKey(context, fields);
       return context.GssUnwrapBlock(fields.Bytes(2), fields.Flag(3), out);
     }},
};

// The acceptor's subkey and number, as this answer alone brings them; without a subkey its type is 0.
int ParseApRep(GssContext& context, const Fields& fields, std::string* answer) {
  GssKeys& keys = context.keys;
  keys.session_key.enctype = fields.Int(0);
  keys.session_key.bytes = fields.Bytes(1);
  keys.authenticator = {};
  if (int error = context.GssParseApRep(fields.Bytes(2))) return error;
  *answer = std::to_string(std::max(keys.acceptor_subkey.enctype, 0)) + "\r\n" +
            HexText(keys.acceptor_subkey.bytes) + "\r\n" + std::to_string(keys.acceptor_number);
  return 0;
}

}  // namespace

std::optional<int> ApplyGssSetting(GssContext& context, KrbKeytab& keytab, ComponentBase& owner,
                                   const ConfigSetting& setting, const char** result) {
  const Fields fields(setting.value.View());
  std::string answer;
  std::optional<int> error;
  String out;
  if (setting.Is("TestGSSParseAPRep")) {
    error = ParseApRep(context, fields, &answer);
  } else if (setting.Is("TestGSSParseAPReq")) {
    error = context.GssParseApReq(fields.Bytes(0), keytab, {.check_clock_skew = false}, out);
  } else {
    for (const Row& row : kRows)
      if (setting.Is(row.name)) error = row.run(context, fields, out);
  }
  if (!error || *error != 0) return error;
  if (answer.empty()) answer = HexText(out);
  return owner.SetConfigResult(result, answer.c_str());
}

}  // namespace tarn
