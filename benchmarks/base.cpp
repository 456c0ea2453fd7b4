// The cost of what everything else stands on: events, strings, maps, code pages.
#include <map>
#include <random>
#include <string>

#include "ctlclass/fuse/fuse.h"
#include "ctlclass/tarn/tarn.h"
#include "netlib/base/containers/sync_sorted_map.h"
#include "netlib/base/text/string.h"
#include "platform/text/text.h"
#include "timing.h"

using namespace tarn;

namespace {

// Times small operations that the rest of the library repeats constantly: firing an event,
// building a short text, looking up a key and decoding UTF-8. The last three stand beside
// std::string, std::map and a bare loop, while the event rows are compared with each other. Events
// from the three objects in Events() arrive here, and this handler does almost nothing, so the
// rows show the cost of getting here.
int32_t OnEvent(int64_t, int32_t, int32_t, int64_t* values, int32_t*) {
  return values[0] == -1;
}

void Events() {
  Tarn tarn({&OnEvent, 0, 0});
  const char* answer;
  (void)tarn.Core().ConfigText("CodePage=65001", &answer);
  FUSE fuse({&OnEvent, 0, 0});
  (void)fuse.Core().ConfigText("CodePage=65001", &answer);
  int32_t length = 0, result = 0;
  int64_t read = 0;
  TarnEventFile file = {u"\\folder\\file.txt", 0, 0, 0, 0};
  char buffer[16];
  // This one gets no CodePage but the flag for UTF-16 events, so the file name needn't be
  // converted on its way to the handler.
  Tarn wide({&OnEvent, 0, TarnConnect_Utf16Events});
  PrintRow("event, text passed as it is", NanosecondsPer(100000, [&] {
             wide.Core().Events().FireReadFile(&file, 0, buffer, 16, &read, &result);
           }));
  PrintRow("event, one text converted", NanosecondsPer(100000, [&] {
             tarn.Core().Events().FireReadFile(&file, 0, buffer, 16, &read, &result);
           }));
  PrintRow("event, two texts converted", NanosecondsPer(100000, [&] {
             fuse.Core().Events().FireRename(u"/folder/file.txt", u"/folder/another/file.txt", 0, &result);
           }));
  Use(length);
}

template <typename Text>
double BuildText() {
  return NanosecondsPer(20000, [] {
    // Each call starts with an empty text, so the cost of growing to 200 bytes is measured, too.
    Text text;
    for (int i = 0; i < 20; ++i) {
      if constexpr (std::is_same_v<Text, std::string>)
        text.append("0123456789", 10);
      else
        (void)text.AppendBytes("0123456789", 10);
    }
    Use(text);
  });
}

void Maps() {
  std::mt19937 random(1);
  SyncSortedMap<uint32_t, int> ours{Locking::kOwn};
  std::map<uint32_t, int> theirs;
  std::vector<uint32_t> keys(10000);
  for (uint32_t& key : keys) {
    key = random();
    ours.Store(key, 1);
    theirs[key] = 1;
  }
  // Each side has its own counter, so both walk the same keys in the same order and start again
  // after 10,000. All keys were stored above, which is why find() is used without a check.
  size_t i = 0, k = 0;
  PrintBeside("SyncSortedMap::Lookup, 10,000 keys, std::map",
              NanosecondsPer(100000, [&] { Use(ours.Lookup(keys[i++ % keys.size()])); }),
              NanosecondsPer(100000, [&] { Use(theirs.find(keys[k++ % keys.size()])->second); }));
}

// A decoder as plain as it gets, without any check.
int PlainUtf8(const char* text, int length, char16_t* out) {
  int count = 0;
  for (int i = 0; i < length;) {
    // The lead byte decides the length: C3 A9 gives 3 << 6 | 0x29 = U+00E9, and E4 B8 AD gives
    // 0x4E2D. Everything from 0xE0 up counts as three bytes, so the input must be whole sequences
    // of at most three.
    unsigned char c = text[i];
    if (c < 0x80)
      out[count++] = c, i += 1;
    else if (c < 0xE0)
      out[count++] = static_cast<char16_t>((c & 31) << 6 | (text[i + 1] & 63)), i += 2;
    else
      out[count++] = static_cast<char16_t>((c & 15) << 12 | (text[i + 1] & 63) << 6 | (text[i + 2] & 63)),
      i += 3;
  }
  return count;
}

void CodePages(const char* what, const std::string& text) {
  // UTF-16 never takes more units than UTF-8 takes bytes, so this is room enough for either
  // decoder.
  std::u16string out(text.size(), 0);
  int length = static_cast<int>(text.size());
  PrintBeside(
      what,
      NanosecondsPer(
          2000, [&] { Use(platform::MultiByteToWideChar(65001, text.data(), length, out.data(), length)); }),
      NanosecondsPer(2000, [&] { Use(PlainUtf8(text.data(), length, out.data())); }));
}

}  // namespace

int main() {
  Events();
  PrintBeside("String, 20 appends of 10 bytes, std::string", BuildText<String>(), BuildText<std::string>());
  Maps();
  // The mixed text grows by whole pieces of 18 bytes, so no character is cut at its end; it stops
  // at 228 pieces, 4104 bytes.
  std::string ascii(4096, 'a'), mixed;
  while (mixed.size() < 4096) mixed += "caf\xC3\xA9 \xE4\xB8\xAD\xE6\x96\x87 text ";
  CodePages("4 KiB of ASCII to UTF-16, plain loop", ascii);
  CodePages("4 KiB of mixed text to UTF-16, plain loop", mixed);
}
