// An XmlReader that writes down every event, for the tests.
#pragma once

#include <string>

#include "netlib/formats/xml/reader.h"

namespace tarn::formats {

// Turns the reader's callbacks into one string, so that two parses can be compared with a single
// comparison. Each callback adds a kind, its text and a closing bar. Text reported in two calls
// gives "=ab|=c|" and in one call "=abc|", so even the division into events is visible.
class Recorder : public XmlEventHandler {
 public:
  // The reader refers back to this object, which therefore has to stay where it was built.
  Recorder() { reader.handler = this; }

  // The whole document, in pieces of a length (0: in one).
  int Read(std::string_view text, size_t piece = 0) {
    // Five characters in pieces of 2 go in as 2, 2 and 1. With a piece of 0 the step is the whole
    // size, so the loop runs once; an empty text skips it and goes straight to Finish. An error
    // ends the reading without Finish.
    for (size_t at = 0; at < text.size(); at += piece ? piece : text.size())
      if (int error = reader.Input(text.substr(at, piece ? piece : text.npos))) return error;
    return reader.Finish(false);
  }

  XmlReader reader;
  // Grows over all calls of Read, as nothing here clears it.
  std::string events;

 private:
  int Note(std::string_view kind, std::string_view text) {
    events.append(kind).append(text).append("|");
    return 0;
  }
  // Gives "r{u}" for r in namespace u, and "p:a{v&w} a" for a prefixed name, whose local part
  // differs from the qualified one.
  static std::string Show(const XmlName& name) {
    std::string text(name.qualified);
    if (!name.namespace_name.empty()) text.append("{").append(name.namespace_name).append("}");
    return name.local == name.qualified ? text : text.append(" ").append(name.local);
  }

  int FireCharacters(std::string_view text) override { return Note("=", text); }
  int FireComment(std::string_view text) override { return Note("comment ", text); }
  int FireEndElement(const XmlName& name, bool) override { return Note("</", Show(name)); }
  int FireEndPrefixMapping(std::string_view prefix) override { return Note("end xmlns:", prefix); }
  int FireError(int code, std::string_view) override { return Note("error ", std::to_string(code)); }
  int FireEvalEntity(std::string_view name, std::string* value) override {
    // Other names leave the value untouched. The angle brackets would show up as a start tag if
    // the replacement were read as markup.
    if (name == "own") *value = "<mine>";
    return 0;
  }
  int FireIgnorableWhitespace(std::string_view text) override { return Note("_", text); }
  int FireMeta(std::string_view text) override { return Note("meta ", text); }
  int FirePI(std::string_view text) override { return Note("pi ", text); }
  int FireSpecialSection(std::string_view keyword, std::string_view text) override {
    return Note(std::string(keyword) + " ", text);
  }
  int FireStartElement(const XmlName& name, bool is_empty) override {
    std::string text = Show(name);
    // The attributes aren't passed to the callback, so they are taken from the reader while the
    // event is being handled.
    for (int i = 0; i < reader.Attributes().Count(); ++i)
      text += " " + reader.Attributes()[i].name + "='" + reader.Attributes()[i].value + "'";
    return Note("<", text + (is_empty ? "/" : ""));
  }
  int FireStartPrefixMapping(std::string_view prefix, std::string_view name) override {
    return Note("xmlns:", std::string(prefix) + "=" + std::string(name));
  }
};

}  // namespace tarn::formats
