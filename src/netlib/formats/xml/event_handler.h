// What an XmlReader tells while it reads. A result other than 0 ends the reading and becomes its result. Texts live as
// long as the call; the reader must not be fed or reset from within one.
#pragma once

#include <string>
#include <string_view>

namespace tarn::formats {

struct XmlName {
  std::string_view namespace_name;
  std::string_view local;
  std::string_view qualified;  // as written, with its prefix
};

class XmlEventHandler {
 public:
  virtual ~XmlEventHandler() = default;

  virtual int FireCharacters(std::string_view) { return 0; }  // long text comes line by line
  virtual int FireComment(std::string_view) { return 0; }
  virtual int FireEndElement(const XmlName&, bool /*is_empty*/) { return 0; }
  virtual int FireEndPrefixMapping(std::string_view /*prefix*/) { return 0; }
  // Something wrong that the options tolerate; the result doesn't count.
  virtual int FireError(int /*code*/, std::string_view) { return 0; }
  // "&name;" is about to become `value`, which the handler may change.
  virtual int FireEvalEntity(std::string_view /*name*/, std::string* /*value*/) { return 0; }
  virtual int FireIgnorableWhitespace(std::string_view) { return 0; }
  virtual int FireMeta(std::string_view) { return 0; }  // <!DOCTYPE ...> and the like
  virtual int FirePI(std::string_view) { return 0; }
  virtual int FireSpecialSection(std::string_view /*keyword*/, std::string_view) { return 0; }
  virtual int FireStartElement(const XmlName&, bool /*is_empty*/) { return 0; }
  virtual int FireStartPrefixMapping(std::string_view /*prefix*/, std::string_view /*namespace_name*/) {
    return 0;
  }
};

}  // namespace tarn::formats
