// The contents of a resolver's cache as a text, for people.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/sockets/sockets.h"

namespace tarn {

struct DnsRecord {
  std::string name;
  uint16_t type = 0;
  uint32_t time_to_live = 0;
  uint16_t data_length = 0;

  // The data, as far as the type has them: in the order of RFC 1035.
  platform::IPv4Address address = platform::kAnyIPv4;
  std::vector<std::string> texts;
  std::vector<uint32_t> numbers;
};

// Where the records are. This system's own resolver shows none.
class DnsCache {
 public:
  virtual ~DnsCache() = default;

  struct Entry {
    std::string name;
    uint16_t type = 0;
  };
  virtual std::vector<Entry> Entries() = 0;
  virtual int Find(const Entry& entry, std::vector<DnsRecord>* records) = 0;
};

std::string DumpDnsCache(DnsCache& cache);

const char* DnsRecordTypeName(uint16_t type);  // "UNKNOWN"
std::vector<std::string> DnsRecordDataValues(const DnsRecord& record);

}  // namespace tarn
