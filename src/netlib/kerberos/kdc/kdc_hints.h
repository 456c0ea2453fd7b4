// What a KDC says of the keys that it expects: encryption types, and the salt with which a password becomes a key (RFC 4120,
// 5.2.7). Nobody has signed it.
#pragma once

#include <string>
#include <vector>

#include "netlib/base/text/string.h"

namespace tarn {

struct KdcHints {
  struct Entry {
    int enctype = 0;
    std::string salt;   // empty: see below
    String parameters;  // of the way from the password to the key; empty for the usual ones
  };

  std::vector<Entry> entries;  // as the KDC prefers them
  std::string salt;            // for all types, or empty

  // Reads a list of PA-DATA, up to the first one that is damaged.
  void Parse(ByteView list);
};

}  // namespace tarn
