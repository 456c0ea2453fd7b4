#include "netlib/sockets/lookup/dns_cache.h"

#include <algorithm>

namespace tarn {

namespace {

enum class Data {
  kNone,
  kAddress,
  kFirstText,
  kTwoTexts,
  kWellKnownServices,
  kTextAndNumbers,
  kNumbersAndText
};

struct TypeRow {
  uint16_t type;
  const char* name;
  Data data = Data::kNone;
};

constexpr uint16_t kReverseWins = 0xFF02;

constexpr TypeRow kTypes[] = {
    {1, "A", Data::kAddress},
    {2, "NS", Data::kFirstText},
    {3, "MD", Data::kFirstText},
    {4, "MF", Data::kFirstText},
    {5, "CNAME", Data::kFirstText},
    {6, "SOA", Data::kFirstText},
    {7, "MB", Data::kFirstText},
    {8, "MG", Data::kFirstText},
    {9, "MR", Data::kFirstText},
    {10, "NULL"},
    {11, "WKS", Data::kWellKnownServices},
    {12, "PTR", Data::kFirstText},
    {13, "HINFO", Data::kFirstText},
    {14, "MINFO", Data::kTwoTexts},
    {15, "MX", Data::kFirstText},
    {16, "TEXT"},
    {17, "RP", Data::kTwoTexts},
    {18, "AFSDB", Data::kFirstText},
    {19, "X25", Data::kFirstText},
    {20, "ISDN", Data::kFirstText},
    {21, "RT", Data::kFirstText},
    {22, "NSAP"},
    {23, "NSAPPTR"},
    {24, "SIG"},
    {25, "KEY"},
    {26, "PX"},
    {27, "GPOS"},
    {28, "AAAA"},
    {29, "LOC"},
    {30, "NXT"},
    {31, "EID"},
    {32, "NIMLOC"},
    {33, "SRV", Data::kTextAndNumbers},
    {34, "ATMA"},
    {35, "NAPTR"},
    {36, "KX"},
    {37, "CERT"},
    {38, "A6"},
    {39, "DNAME"},
    {40, "SINK"},
    {41, "OPT"},
    {kReverseWins, "UNKNOWN", Data::kNumbersAndText},
};

const TypeRow* FindType(uint16_t type) {
  auto row = std::ranges::find(kTypes, type, &TypeRow::type);
  return row != std::end(kTypes) ? row : nullptr;
}

std::string Joined(const std::vector<std::string>& values) {
  std::string text;
  for (const std::string& value : values) text += (text.empty() ? "" : ", ") + value;
  return text;
}

std::string DataLine(const DnsRecord& record) {
  constexpr size_t kWidth = 22;
  std::string line = std::string(DnsRecordTypeName(record.type)) + " Record ";
  while (line.size() < kWidth) line += line.size() % 2 == 0 ? '.' : ' ';
  return line + ": " + Joined(DnsRecordDataValues(record)) + "\r\n";
}

std::string Dump(const DnsRecord& record) {
  return "Record Name . . . . . : " + record.name +
         "\r\nRecord Type . . . . . : " + std::to_string(record.type) + "(" + DnsRecordTypeName(record.type) +
         ")\r\nTime To Live  . . . . : " + std::to_string(record.time_to_live) +
         "\r\nData Length . . . . . : " + std::to_string(record.data_length) +
         "\r\nSection . . . . . . . : Answer\r\n" + DataLine(record);
}

}  // namespace

const char* DnsRecordTypeName(uint16_t type) {
  const TypeRow* row = FindType(type);
  return row ? row->name : "UNKNOWN";
}

std::vector<std::string> DnsRecordDataValues(const DnsRecord& record) {
  const TypeRow* row = FindType(record.type);
  std::vector<std::string> numbers;
  for (uint32_t number : record.numbers) numbers.push_back(std::to_string(number));
  std::vector<std::string> values = record.texts;
  switch (row ? row->data : Data::kNone) {
    case Data::kAddress:
      return {platform::IPv4Text(record.address)};
    case Data::kFirstText:
      values.resize(std::min<size_t>(values.size(), 1));
      return values;
    case Data::kTwoTexts:
      return values;
    case Data::kWellKnownServices:  // the protocol, and the first byte of the services as it is
      values = {platform::IPv4Text(record.address)};
      if (!numbers.empty()) values.push_back(numbers[0]);
      if (numbers.size() > 1) values.emplace_back(1, static_cast<char>(record.numbers[1]));
      return values;
    case Data::kTextAndNumbers:
      values.insert(values.end(), numbers.begin(), numbers.end());
      return values;
    case Data::kNumbersAndText:
      values.insert(values.begin(), numbers.begin(), numbers.end());
      return values;
    default:
      return {};
  }
}

std::string DumpDnsCache(DnsCache& cache) {
  std::string text;
  for (const DnsCache::Entry& entry : cache.Entries()) {
    if (entry.name.empty()) continue;
    std::vector<DnsRecord> records;
    if (cache.Find(entry, &records) != 0) {
      text += std::string("No records of type ") + DnsRecordTypeName(entry.type);
      continue;
    }
    text += entry.name + "\r\n----------------------------------------\r\n";
    for (const DnsRecord& record : records) text += Dump(record);
  }
  return text;
}

}  // namespace tarn
