// The parameters of an event on their way to the application's callback and back: each kind fills one slot of the
// value array and one of the length array, and reads them again after the call.
//
//   RaiseEvent("ReadFile", TARN_Event_ReadFile, event::Text{name}, event::Int64{&position}, event::InOut{&result});
#pragma once

#include <cstdint>
#include <memory>

#include "ctlclass/frame/event_string.h"
#include "netlib/base/text/string.h"

namespace tarn::event {

// How the application wants its texts.
struct Encoding {
  bool utf16;
  int code_page;
};

// A parameter's place in both arrays.
struct Slot {
  int64_t& value;
  int32_t& length;
};

// What a kind that only hands something over has in common.
struct OneWay {
  int Unpack(const Encoding&, Slot, int result) { return result; }
};

template <typename T>
int64_t AddressOf(T* pointer) {
  return static_cast<int64_t>(reinterpret_cast<intptr_t>(pointer));
}

struct In : OneWay {  // an int, a flag, a context or a 64-bit number given by value
  explicit In(int64_t in) : value(in) {}
  int Pack(const Encoding&, Slot slot) { return slot.value = value, 0; }
  int64_t value;
};

struct InOut {
  explicit InOut(int32_t* in_out) : value(in_out) {}
  int Pack(const Encoding&, Slot slot) { return slot.value = *value, 0; }
  int Unpack(const Encoding&, Slot slot, int result) {
    *value = static_cast<int32_t>(slot.value);
    return result;
  }
  int32_t* value;
};

struct Int64 : OneWay {  // the handler reads and writes through the address
  explicit Int64(int64_t* in_out) : value(in_out) {}
  int Pack(const Encoding&, Slot slot) { return slot.value = AddressOf(value), 0; }
  int64_t* value;
};

struct Context {  // a value of the application's own
  explicit Context(int64_t* in_out) : value(in_out) {}
  int Pack(const Encoding&, Slot slot) { return slot.value = *value, 0; }
  int Unpack(const Encoding&, Slot slot, int result) {
    *value = slot.value;
    return result;
  }
  int64_t* value;
};

struct Buffer : OneWay {
  explicit Buffer(const void* start, int32_t size = 0) : bytes(start), length(size) {}
  int Pack(const Encoding&, Slot slot) { return slot.value = AddressOf(bytes), slot.length = length, 0; }
  const void* bytes;
  int32_t length;
};

struct Text : OneWay {
  explicit Text(const char16_t* in) : text(in) {}
  int Pack(const Encoding& encoding, Slot slot);
  const char16_t* text;
  String narrow;
};

// A report for people: what can't be converted is replaced, so that it is never lost.
struct Message : OneWay {
  explicit Message(const char* in) : narrow(in) {}
  explicit Message(const char16_t* in) : wide(in) {}
  int Pack(const Encoding& encoding, Slot slot);
  const char* narrow = nullptr;
  const char16_t* wide = nullptr;
  String converted;
};

// A text that the handler writes into the core's buffer, which may hold one already. A longer one is cut, unless the core
// has to know: its length is then one more than the capacity, and the buffer has room for that.
struct OutText {
  OutText(char16_t* to, int32_t characters, int32_t* out_length, bool tells_excess = false)
      : buffer(to), capacity(characters), length(out_length), excess(tells_excess) {}
  OutText(const OutText&) = delete;
  OutText& operator=(const OutText&) = delete;
  int Pack(const Encoding& encoding, Slot slot);
  int Unpack(const Encoding& encoding, Slot slot, int result);
  char16_t* buffer;
  int32_t capacity;
  int32_t* length;
  int32_t excess;
  char* narrow = nullptr;  // in the room, or on the heap when that is too small

 private:
  char room_[1088];  // for a name of 260 characters
  std::unique_ptr<char[]> large_room_;
};

struct Record : OneWay {
  explicit Record(EventString* in_out) : record(in_out) {}
  int Pack(const Encoding&, Slot slot) { return slot.value = AddressOf(record), 0; }
  EventString* record;
};

}  // namespace tarn::event
