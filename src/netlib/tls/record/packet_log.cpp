/*
 * Writes the log text of one record: a line with direction, kind and length, then a hex dump of
 * the bytes as they travel. An incoming record that was protected gets a second dump, rebuilt as a
 * plain record from what was opened.
 */
#include "netlib/tls/record/packet_log.h"

#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/hex.h"
#include "netlib/tls/base/message_names.h"

namespace tarn::tls {

namespace {

std::string NameOf(int type, ByteView content) {
  switch (type) {
    case TlsContentType::kChangeCipherSpec:
      return "ChangeCipherSpecProtocol: ChangeCipherSpec";
    case TlsContentType::kAlert:
      return "Alert";
    case TlsContentType::kHandshake:
      // The first byte of a handshake message is its type. An empty record has none, and -1 stands
      // in for it.
      return "Handshake Protocol: " + TlsMessageLogName(content.empty() ? -1 : content[0]);
    case TlsContentType::kApplicationData:
      return "Application Data Protocol: Application Data";
    default:
      return "Unknown SSL Content Type (" + std::to_string(type) + ")";
  }
}

std::string DumpOf(ByteView bytes) {
  String dump;
  if (FormatHexDump(dump, bytes.data(), static_cast<int>(bytes.size()), "") != 0) throw std::bad_alloc();
  return std::string(dump.View());
}

}  // namespace

std::string TlsPacketText(ByteView record, const TlsOpenedRecord* opened, TlsPacket direction) {
  const bool is_outgoing = direction == TlsPacket::kOutgoing;
  const ByteView plain = opened != nullptr ? opened->content : record.subspan(TlsRecordForm::kHeader);
  // Header and content without protection, so for a protected record this is less than the first
  // dump shows.
  const std::string length = std::to_string(plain.size() + TlsRecordForm::kHeader);
  std::string text = std::string("[TLS] ") + (is_outgoing ? "Outgoing " : "Incoming ") +
                     NameOf(opened != nullptr ? opened->type : record[0], plain) + " (" + length +
                     " bytes)\r\n" + DumpOf(record);
  if (opened != nullptr && !is_outgoing) {
    String unprotected;
    // The version is taken from the record's own header, but the type from the opened record, as
    // TLS 1.3 shows the real one only inside.
    if (TlsWritePlainRecord(opened->type, LoadBig<uint16_t>(&record[1]), plain, unprotected) != 0)
      throw std::bad_alloc();
    text += "\r\n-----Decrypted (" + length + " bytes)-----\r\n" + DumpOf(unprotected);
  }
  return text;
}

}  // namespace tarn::tls
