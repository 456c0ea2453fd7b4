// An open TarnConnect cache, with the calls that the demo makes. Any thread may call, also one that handles an event.
#pragma once

#include <tarnconnect.h>

#include <cstdint>
#include <string>
#include <vector>

#include "../memory_drive/event.h"

// Why something failed, as "CODE TEXT"; empty when nothing did.
using Failure = std::string;

Failure SystemFailure(int error);  // an errno

class Cache {
 public:
  Cache(TarnConnect_EventCallback callback, int64_t user_data);
  ~Cache();
  Cache(const Cache&) = delete;
  Cache& operator=(const Cache&) = delete;

  Failure Set(int32_t property, int64_t value);
  int64_t GetInt64(int32_t property) const;
  Failure Open(const std::string& folder, const std::string& name, const std::string& key = "");
  Failure Close();  // without waiting for what is to be written back

  // A method whose parameters are numbers and addresses, and what it answers.
  Failure Do(int32_t method, std::vector<int64_t> parameters, int64_t* answer = nullptr);

  bool HasFile(const std::string& name);
  Failure GetSize(const std::string& name, int64_t* size);
  Failure ReadFile(const std::string& name, int64_t position, char* bytes, int32_t count);
  Failure WriteFile(const std::string& name, int64_t position, const char* bytes, int32_t count);
  Failure ListFiles(int32_t filter, std::vector<std::string>* names);

  // A tag keeps bytes of the application's with the file. False when it has none of this size.
  Failure SetTag(const std::string& name, int32_t tag, const void* bytes, int32_t size);
  bool GetTag(const std::string& name, int32_t tag, void* bytes, int32_t size);

 private:
  Failure Result(int error);
  Failure Call(int32_t method, std::vector<int64_t>& values, std::vector<int32_t> lengths, int64_t* result);

  void* const cache_;
};

inline int64_t Address(const std::string& text) {
  return Address(text.c_str());
}
