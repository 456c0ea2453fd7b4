// Texts of the NFS server, which keeps them in UTF-8, as parameters of an event.
#pragma once

#include <memory>
#include <string>

#include "ctlclass/frame/event_parameters.h"

namespace tarn::event {

// Most applications get the server's own text. One whose code page lacks a character doesn't get the name at all: it
// would be another file's.
struct Utf8Text : OneWay {
  explicit Utf8Text(const std::string& in) : text(&in) {}
  int Pack(const Encoding& encoding, Slot slot);

  const std::string* text;
  std::u16string wide;
  String narrow;
};

// One that the application may replace.
struct Utf8Record {
  explicit Utf8Record(std::string* in_out) : text(in_out) {}
  int Pack(const Encoding& encoding, Slot slot);
  int Unpack(const Encoding& encoding, Slot slot, int result);

  std::string* text;
  std::unique_ptr<EventString> record;
};

}  // namespace tarn::event
