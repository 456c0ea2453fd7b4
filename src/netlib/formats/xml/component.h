// An XML document of a file, a stream or a text: read into events or a tree, searched by path, saved and loaded.
//
//   XmlComponent xml;
//   xml.SetBuildDOM(true);
//   if (int error = xml.ParseText(text)) return error;                // the last error has the text
//   if (int error = xml.SetXPath("/keys/key[2]")) return error;
//   Use(xml.Selected().GetText());
//
// Whoever wants the events derives from it and sets Reader().handler to itself. `Config` has the reader's options.
#pragma once

#include "netlib/base/component/component_base.h"
#include "netlib/base/files/stream_source.h"
#include "netlib/formats/xml/dom_cursor.h"
#include "netlib/formats/xml/reader.h"

namespace tarn::formats {

class XmlComponent : public ComponentBase, public XmlEventHandler {
 public:
  int Config(ConfigSetting& setting, const char** result) override;
  XmlReader& Reader() { return reader_; }

  // Each brings the other options along that it needs.
  void SetBuildDOM(bool build);
  void SetValidate(bool validate);

  void Reset();

  // A whole document, from a file or, without a name, from a stream. kCannotOpenFile when there is no such
  // file.
  [[nodiscard]] int ParseFile(const char* name, CallerStream* stream, bool owns_stream);
  // A document, or the next part of one; Finish says that it was the last.
  [[nodiscard]] int ParseText(const char* text);
  [[nodiscard]] int Finish();

  [[nodiscard]] int SetXPath(const char* path);
  XmlDomCursor Selected() { return {reader_.Dom(), reader_.Dom().Selected()}; }
  // The selected element's markup, with its tags or without. kNoOriginalText unless KeepOriginalText is
  // on.
  [[nodiscard]] int GetXSubTree(std::string_view* text);
  [[nodiscard]] int GetXContents(std::string_view* text);

  // The tree as a DOM file.
  [[nodiscard]] int SaveDom(const char* name);
  [[nodiscard]] int LoadDom(const char* name);

 private:
  [[nodiscard]] int ParseSource(StreamSource& source);
  int Report(int error);  // the reader's, with its text
  int GetOriginalText(XmlRecord::Field from, XmlRecord::Field to, std::string_view* text);

  XmlReader reader_;
};

}  // namespace tarn::formats
