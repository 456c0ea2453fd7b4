/*
 * Joins the reader to files, streams and the component's error reporting. Input reaches the reader
 * either through ParseText, ended by a call of Finish, or through ParseFile, which resets, finds
 * out the encoding, feeds blocks and finishes by itself. The reader's errors pass through Report,
 * which adds the reader's text to the code. The subtree and contents getters cut their result out
 * of the original text at offsets kept in the tree's records.
 */
#include "netlib/formats/xml/component.h"

#include <algorithm>

#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

constexpr const char* kUnreadable = "Can't read the document.";

}  // namespace

// Switching the tree on also switches validation on; switching it off leaves validation as it is.
void XmlComponent::SetBuildDOM(bool build) {
  reader_.options.build_dom = reader_.options.keep_original_text = build;
  if (build) reader_.options.validate = true;
}

// A tree needs validation, so it can't stay on without it, and the original text goes off with it.
void XmlComponent::SetValidate(bool validate) {
  reader_.options.validate = validate;
  if (!validate) SetBuildDOM(false);
}

void XmlComponent::Reset() {
  reader_.options.shift_jis = CharsetMode() == 1;
  reader_.Reset();
}

int XmlComponent::Report(int error) {
  return error ? SetError(error, reader_.ErrorText()) : 0;
}

int XmlComponent::ParseText(const char* text) {
  // Read again for each part, so that a charset mode changed since Reset takes effect.
  reader_.options.shift_jis = CharsetMode() == 1;
  return Report(reader_.InputText(text));
}

int XmlComponent::Finish() {
  return Report(reader_.Finish(true));
}

int XmlComponent::SetXPath(const char* path) {
  return Report(reader_.EvaluateXPath(path ? path : ""));
}

int XmlComponent::ParseFile(const char* name, CallerStream* stream, bool owns_stream) {
  Reset();
  StreamSource source{.stream = stream, .owns_stream = owns_stream};
  LocalFile file;
  if (name != nullptr && *name != 0) {
    if (file.OpenReadNarrow(name, 0, GetCodePage()) != 0)
      return SetError(FormatError::kCannotOpenFile, "Can't open file for reading.");
    source = {.file = &file};
  }
  int error = ParseSource(source);
  // An owned stream is released after a failed read as well, and before Finish runs.
  if (source.stream != nullptr && source.owns_stream) source.stream->Release();
  // After a failed read Finish is left out, and the first error is what the caller gets.
  return error ? error : Finish();
}

// A mark at the start tells the encoding, else the first characters do. Without a mark the first markup goes to
// the reader alone, since it may declare another encoding for what follows.
int XmlComponent::ParseSource(StreamSource& source) {
  using namespace std::string_view_literals;
  // The UTF-32LE mark has to come before the UTF-16LE one, which is its first two bytes. The sv
  // suffix keeps the zero bytes, at which a plain C string would end.
  static constexpr struct {
    std::string_view bytes;
    const char* encoding;
    bool is_mark;
  } kStarts[] = {
      {"\xEF\xBB\xBF"sv, "UTF-8", true},    {"\0\0\xFE\xFF"sv, "UTF-32BE", true},
      {"\xFF\xFE\0\0"sv, "UTF-32LE", true}, {"\xFE\xFF"sv, "UTF-16BE", true},
      {"\xFF\xFE"sv, "UTF-16LE", true},     {"\0<\0?"sv, "UTF-16BE", false},
      {"<\0?\0"sv, "UTF-16LE", false},      {""sv, "UTF-8", false},
  };
  char block[4096];
  constexpr int kStart = 4;
  if (int error = source.ReadExact(block, kStart)) return SetError(error, kUnreadable);
  std::string_view start(block, kStart);
  const auto* found = kStarts;
  while (!start.starts_with(found->bytes)) ++found;
  if (found->is_mark) start.remove_prefix(found->bytes.size());
  reader_.SetInputEncoding(found->encoding);
  if (int error = reader_.Input(start)) return Report(error);

  // In UTF-16LE the ">" is followed by a zero byte, so a cut right behind it splits a character.
  // `count` is then odd, and the next piece is that one byte, which completes the character before
  // the rest is handed over. The same happens when a read ends in the middle of one.
  const size_t unit = found->encoding == "UTF-8"sv ? 1 : 2;
  size_t count = kStart;
  for (bool saw_end = found->is_mark;;) {
    int read = 0;
    if (int error = source.Read(block, sizeof block, &read)) return SetError(error, kUnreadable);
    if (read == 0) return 0;
    for (std::string_view rest(block, read); !rest.empty();) {
      size_t piece = count % unit > 0 ? 1 : rest.size();
      if (!saw_end) {
        // Without a ">" the search gives npos, std::min picks the last index, and the whole block
        // becomes the piece.
        piece = std::min(rest.find('>'), rest.size() - 1) + 1;
        saw_end = rest[piece - 1] == '>';
      }
      if (int error = reader_.Input(rest.substr(0, piece))) return Report(error);
      count += piece;
      rest.remove_prefix(piece);
    }
  }
}

// With nothing selected the text is empty and the result is 0; the error is for original text that
// isn't kept.
int XmlComponent::GetOriginalText(XmlRecord::Field from, XmlRecord::Field to, std::string_view* text) {
  if (!reader_.options.keep_original_text) return Report(reader_.SetErrorCode(FormatError::kNoOriginalText));
  const XmlRecords& records = reader_.Dom().Records();
  const uint32_t element = reader_.Dom().Selected();
  *text = {};
  if (element != 0) *text = reader_.OriginalText(records.Get(element, from), records.Get(element, to));
  return 0;
}

int XmlComponent::GetXSubTree(std::string_view* text) {
  return GetOriginalText(XmlRecord::kInputStart, XmlRecord::kInputEnd, text);
}

int XmlComponent::GetXContents(std::string_view* text) {
  return GetOriginalText(XmlRecord::kInputContent, XmlRecord::kInputContentEnd, text);
}

int XmlComponent::SaveDom(const char* name) {
  if (reader_.Dom().FirstElement() == 0) return Report(reader_.SetErrorCode(FormatError::kNoDomTree));
  LocalFile file;
  if (int error = file.OpenEx(name, 0, GetCodePage(), true)) return SetError(error, "Can't open DOM file.");
  int error = reader_.Dom().SaveFile(file);
  if (error == 0) error = file.Close();  // may tell of a write that was lost
  return error ? SetError(error, "Error writing to DOM file.") : 0;
}

int XmlComponent::LoadDom(const char* name) {
  Reset();
  LocalFile file;
  if (int error = file.OpenReadNarrow(name, 0, GetCodePage())) return SetError(error, "Can't open DOM file.");
  int error = reader_.Dom().LoadFile(file);
  return error ? SetError(error, "Can't read from DOM file.") : 0;
}

}  // namespace tarn::formats
