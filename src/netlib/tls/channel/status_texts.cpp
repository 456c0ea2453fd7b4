/*
 * Turns protocol bits, algorithm numbers and the raw bytes of hello records into the text of
 * status lines. Numbers are looked up in the tables below, and one that isn't there is shown in
 * hex or decimal instead of failing. Both readers of hellos reach the message through FirstMessage
 * and treat an empty body as no hello. Nothing is kept between calls; LogPlatformParameters also
 * fills the caller's record of what was negotiated.
 */
#include "netlib/tls/channel/status_texts.h"

#include <algorithm>
#include <cstdio>

#include "netlib/tls/base/cipher_suites.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/base/protocol.h"
#include "netlib/tls/handshake/hello.h"

namespace tarn::tls {

namespace {

// The number is a mask in kVersionLog, and a value to be matched exactly in the tables that NameOf
// searches.
struct Name {
  uint32_t number;
  const char* text;
};

// Either bit of a version counts.
constexpr Name kVersionLog[] = {
    {0x3000, "TLS1.3 "}, {0x0C00, "TLS1.2 "}, {0x0300, "TLS1.1 "},  {0x00C0, "TLS1.0 "},
    {0x0030, "SSL3.0 "}, {0x000C, "SSL2.0 "}, {0xC0000000, "UNI "}, {0x0003, "PCT1 "},
};
// One row for each single bit, since a connection has one protocol and NameOf wouldn't find a pair
// such as 0x0C00.
constexpr Name kProtocols[] = {
    {0x0040, "TLS1"},   {0x0080, "TLS1"},   {0x0100, "TLS1.1"}, {0x0200, "TLS1.1"}, {0x0400, "TLS1.2"},
    {0x0800, "TLS1.2"}, {0x1000, "TLS1.3"}, {0x2000, "TLS1.3"}, {1, "PCT1"},        {2, "PCT1"},
    {4, "SSL2"},        {8, "SSL2"},        {0x10, "SSL3"},     {0x20, "SSL3"},
};
// Different numbers may share a name; the strength printed beside it tells them apart where key
// lengths differ.
constexpr Name kCiphers[] = {
    {0x660A, "Skipjack"}, {0x6601, "DES"}, {0x660C, "DES"}, {0x6602, "RC2"}, {0x6603, "Triple DES"},
    {0x660E, "AES"},      {0x660F, "AES"}, {0x6610, "AES"}, {0x6611, "AES"}, {0x6801, "RC4"},
};
constexpr Name kExchanges[] = {
    {0x2400, "RSA"},
    {0xA400, "RSA"},
    {0xAA02, "DH Ephemeral"},
    {0xAA04, "KEA"},
    {0xAE06, "ECDH Ephemeral RSA"},
};
struct Hash {
  uint32_t number;
  const char* text;
  uint32_t bits;
};
constexpr Hash kHashes[] = {
    {0x8003, "MD5", 128},    {0x8004, "SHA", 160},    {0x800C, "SHA256", 256},
    {0x800D, "SHA384", 384}, {0x800E, "SHA512", 512},
};

// 0xAE06 gives "ECDH Ephemeral RSA", while a number without a row, say 0x660D, gives "0x660d".
template <size_t kCount>
std::string NameOf(const Name (&names)[kCount], uint32_t number) {
  const Name* row = std::ranges::find(names, number, &Name::number);
  return row != std::end(names) ? row->text : HexText(static_cast<int>(number));
}

// The contents of the first message when the record begins with one of this type and has all of it.
ByteView FirstMessage(ByteView record, int type) {
  WireReader reader(record);
  if (reader.Number(1) != TlsContentType::kHandshake) return {};
  (void)reader.Number(2);
  // The record's content has a two-byte length, the message in it a type byte and a three-byte
  // length. Content that begins 02 00 00 46 in hex is a ServerHello with a body of 70 bytes.
  WireReader message(reader.List(2));
  return static_cast<int>(message.Number(1)) == type ? message.List(3) : ByteView();
}

std::string VersionText(int version) {
  const bool is_known = version >= TlsVersion::kSsl30 && version <= TlsVersion::kTls13;
  return is_known ? TlsVersionName(version) : "Unknown (" + std::to_string(version) + ")";
}

}  // namespace

std::string HexText(int code) {
  char text[16];
  // The cast keeps the bits of negative status codes. "0x", eight digits and the final zero need
  // 11 of the 16 characters.
  std::snprintf(text, sizeof text, "0x%x", static_cast<unsigned>(code));
  return text;
}

std::string LogEnabledVersions(uint32_t protocols) {
  std::string text = "Enabling TLS versions: ";
  // 0x0A00 shares a bit with the masks 0x0C00 and 0x0300 and adds "TLS1.2 TLS1.1 ". A mask of 0
  // leaves the opening words alone.
  for (const Name& version : kVersionLog)
    if (protocols & version.number) text += version.text;
  return text;
}

std::string LogClientHelloSuites(ByteView record) {
  ClientHelloInfo hello;
  const ByteView body = FirstMessage(record, TlsMessageType::kClientHello);
  return !body.empty() && hello.Parse(body) == 0 ? TlsSuiteListText(hello.suites) : "";
}

bool SummarizeServerHello(ByteView record, ServerHelloSummary* summary) {
  ServerHelloInfo hello;
  const ByteView body = FirstMessage(record, TlsMessageType::kServerHello);
  if (body.empty() || hello.Parse(body) != 0) return false;
  int version = hello.version;
  // A TLS 1.3 server puts 1.2 into the old version field and its real choice into this extension,
  // so the extension wins.
  if (const TlsExtension* selected = hello.Find(TlsExtensionType::kSupportedVersions))
    version = static_cast<int>(WireReader(selected->data).Number(2));
  summary->version = VersionText(version);
  summary->suite = TlsCipherSuiteName(static_cast<uint32_t>(hello.suite));
  // The length of the whole record, high byte first: 40 00 in hex is 16384. The five header bytes
  // are there, or FirstMessage would have found no body.
  summary->record_length = static_cast<size_t>(record[3] << 8 | record[4]);
  return true;
}

std::string LogPlatformParameters(const platform::ConnectionInfo& info, TlsNegotiated* negotiated) {
  negotiated->version = NameOf(kProtocols, info.protocol);
  negotiated->cipher = NameOf(kCiphers, info.cipher);
  negotiated->key_size = static_cast<int>(info.cipher_strength);
  negotiated->key_exchange = NameOf(kExchanges, info.exchange);
  negotiated->key_exchange_size = static_cast<int>(info.exchange_strength);
  const Hash* hash = std::ranges::find(kHashes, info.hash, &Hash::number);
  const bool is_known = hash != std::end(kHashes);
  // A strength of 0 from the platform is replaced by the table's for a known hash: 0x800C with 0
  // is shown as 256. For an unknown hash the 0 stays.
  const uint32_t hash_bits = info.hash_strength != 0 || !is_known ? info.hash_strength : hash->bits;
  return "Negotiated SSL parameters: Protocol: " + negotiated->version + " Cipher: " + negotiated->cipher +
         " Cipher strength: " + std::to_string(info.cipher_strength) +
         " Hash: " + (is_known ? hash->text : HexText(static_cast<int>(info.hash))) +
         " Hash strength: " + std::to_string(hash_bits) + " Key exchange: " + negotiated->key_exchange +
         " Key exchange strength: " + std::to_string(info.exchange_strength) + " ";
}

}  // namespace tarn::tls
