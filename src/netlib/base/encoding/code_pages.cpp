#include "netlib/base/encoding/code_pages.h"

#include <string_view>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/text/text.h"

namespace tarn {

namespace {

struct CharsetRow {
  std::string_view name;
  int code_page;
};

constexpr CharsetRow kCharsets[] = {
    {"ASMO-708", 708},
    {"BIG5", 950},
    {"CP1025", 21025},
    {"CSISO2022JP", 50221},
    {"CP866", 866},
    {"CP875", 875},
    {"DOS-720", 720},
    {"DOS-862", 862},
    {"EUC-CN", 51936},
    {"EUC-JP", 20932},
    {"EUC-KR", 51949},
    {"GB18030", 54936},
    {"GB2312", 936},
    {"GBK", 936},
    {"HZ-GB-2312", 52936},
    {"IBM00858", 858},
    {"IBM00924", 20924},
    {"IBM01047", 1047},
    {"IBM01140", 1140},
    {"IBM01141", 1141},
    {"IBM01142", 1142},
    {"IBM01143", 1143},
    {"IBM01144", 1144},
    {"IBM01145", 1145},
    {"IBM01146", 1146},
    {"IBM01147", 1147},
    {"IBM01148", 1148},
    {"IBM01149", 1149},
    {"IBM-THAI", 20838},
    {"IBM1026", 1026},
    {"IBM037", 37},
    {"IBM273", 20273},
    {"IBM277", 20277},
    {"IBM278", 20278},
    {"IBM280", 20280},
    {"IBM284", 20284},
    {"IBM285", 20285},
    {"IBM290", 20290},
    {"IBM297", 20297},
    {"IBM420", 20420},
    {"IBM423", 20423},
    {"IBM424", 20424},
    {"IBM437", 437},
    {"IBM500", 500},
    {"IBM737", 737},
    {"IBM775", 775},
    {"IBM850", 850},
    {"IBM852", 852},
    {"IBM855", 855},
    {"IBM857", 857},
    {"IBM860", 860},
    {"IBM861", 861},
    {"IBM863", 863},
    {"IBM864", 864},
    {"IBM865", 865},
    {"IBM869", 869},
    {"IBM870", 870},
    {"IBM871", 20871},
    {"IBM880", 20880},
    {"IBM905", 20905},
    {"ISO-2022-JP", 50220},
    {"ISO-2022-KR", 50225},
    {"ISO-8859-13", 28603},
    {"ISO-8859-15", 28605},
    {"ISO-8859-1", 28591},
    {"ISO-8859-2", 28592},
    {"ISO-8859-3", 28593},
    {"ISO-8859-4", 28594},
    {"ISO-8859-5", 28595},
    {"ISO-8859-6", 28596},
    {"ISO-8859-7", 28597},
    {"ISO-8859-8", 28598},
    {"ISO-8859-9", 28599},
    {"ISO-8859-8-I", 38598},
    {"JOHAB", 1361},
    {"KS_C_5601-1987", 949},
    {"KOI8-R", 20866},
    {"KOI8-U", 21866},
    {"MACINTOSH", 10000},
    {"SHIFT_JIS", 932},
    {"UNICODEFFFE", 1201},
    {"US-ASCII", 20127},
    {"UTF-32BE", 12001},
    {"UTF-16", 1200},
    {"UTF-32", 12000},
    {"UTF-7", 65000},
    {"UTF-8", 65001},
    {"WINDOWS-874", 874},
    {"WINDOWS-1250", 1250},
    {"WINDOWS-1251", 1251},
    {"WINDOWS-1252", 1252},
    {"WINDOWS-1253", 1253},
    {"WINDOWS-1254", 1254},
    {"WINDOWS-1255", 1255},
    {"WINDOWS-1256", 1256},
    {"WINDOWS-1257", 1257},
    {"WINDOWS-1258", 1258},
    {"X-CHINESE-CNS", 20000},
    {"X-IA5-SWEDISH", 20107},
    {"X-MAC-TURKISH", 10081},
    {"X-CHINESE-ETEN", 20002},
    {"X-MAC-CROATIAN", 10082},
    {"X-MAC-CYRILLIC", 10007},
    {"X-MAC-JAPANESE", 10001},
    {"X-MAC-ROMANIAN", 10010},
    {"X-CP20001", 20001},
    {"X-CP20003", 20003},
    {"X-CP20004", 20004},
    {"X-CP20005", 20005},
    {"X-CP20261", 20261},
    {"X-CP20269", 20269},
    {"X-CP20936", 20936},
    {"X-CP20949", 20949},
    {"X-CP50227", 50227},
    {"X-EBCDIC-KOREANEXTENDED", 20833},
    {"X-EUROPA", 29001},
    {"X-MAC-CE", 10029},
    {"X-IA5", 20105},
    {"X-IA5-GERMAN", 20106},
    {"X-MAC-ARABIC", 10004},
    {"X-MAC-HEBREW", 10005},
    {"X-MAC-KOREAN", 10003},
    {"X-IA5-NORWEGIAN", 20108},
    {"X-MAC-ICELANDIC", 10079},
    {"X-MAC-UKRAINIAN", 10017},
    {"X-MAC-GREEK", 10006},
    {"X-MAC-CHINESESIMP", 10008},
    {"X-MAC-CHINESETRAD", 10002},
    {"X-ISCII-AS", 57006},
    {"X-ISCII-BE", 57003},
    {"X-ISCII-DE", 57002},
    {"X-ISCII-GU", 57010},
    {"X-ISCII-KA", 57008},
    {"X-ISCII-MA", 57009},
    {"X-ISCII-OR", 57007},
    {"X-ISCII-PA", 57011},
    {"X-ISCII-TA", 57004},
    {"X-ISCII-TE", 57005},
    {"X-MAC-THAI", 10021},
};

}  // namespace

int CharsetToCodePage(const char* name) {
  if (!IsNullOrEmpty(name))
    for (const CharsetRow& row : kCharsets)
      if (EqualsIgnoreCase(row.name, name)) return row.code_page;
  return kUnknownCodePage;
}

int CodePageConvert(const void* bytes, int length, int from_code_page, int to_code_page, ByteString& out) {
  if (length <= 0) return out.Assign(0, nullptr);
  const char* text = static_cast<const char*>(bytes);
  int units = platform::MultiByteToWideChar(from_code_page, text, length, nullptr, 0);
  if (units == 0) return Error::kConversionFailed;
  String wide, converted;
  if (out.IsSecure()) {
    wide.MakeSecure();
    converted.MakeSecure();
  }
  if (int error = wide.Assign(units * static_cast<int>(sizeof(char16_t)), nullptr)) return error;
  platform::MultiByteToWideChar(from_code_page, text, length, reinterpret_cast<char16_t*>(wide.Data()),
                                units);
  int count = platform::WideCharToMultiByte(to_code_page, wide.Utf16(), units, nullptr, 0);
  if (count == 0) return Error::kConversionFailed;
  if (int error = converted.Assign(count, nullptr)) return error;
  platform::WideCharToMultiByte(to_code_page, wide.Utf16(), units, converted.Data(), count);
  return converted.CopyTo(out);
}

int ToUtf16Bytes(const char* text, int code_page, ByteString& out) {
  if (IsNullOrEmpty(text)) return 0;
  if (int error = out.AssignUtf16FromCodePage(text, code_page)) return error;
  return out.Assign(out.Length() - static_cast<int>(sizeof(char16_t)), nullptr);
}

}  // namespace tarn
