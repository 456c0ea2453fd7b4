#include "netlib/tls/base/message_names.h"

#include <algorithm>
#include <iterator>

#include "netlib/tls/base/protocol.h"

namespace tarn::tls {

namespace {

struct Name {
  int type;
  const char* name;
  const char* log_name;
};
constexpr Name kNames[] = {
    {TlsMessageType::kHelloRequest, "HelloRequest", "Hello Request"},
    {TlsMessageType::kClientHello, "ClientHello", "Client Hello"},
    {TlsMessageType::kServerHello, "ServerHello", "Server Hello"},
    {TlsMessageType::kNewSessionTicket, "NewSessionTicket", "New Session Ticket"},
    {TlsMessageType::kHelloRetryRequest, "HelloRetryRequest", "Hello Retry Request"},
    {TlsMessageType::kEncryptedExtensions, "EncryptedExtensions", "Encrypted Extensions"},
    {TlsMessageType::kCertificate, "Certificate", "Certificate"},
    {TlsMessageType::kServerKeyExchange, "ServerKeyExchange", "Server Key Exchange"},
    {TlsMessageType::kCertificateRequest, "CertificateRequest", "Certificate Request"},
    {TlsMessageType::kServerHelloDone, "ServerHelloDone", "Server Hello Done"},
    {TlsMessageType::kCertificateVerify, "CertificateVerify", "Certificate Verify"},
    {TlsMessageType::kClientKeyExchange, "ClientKeyExchange", "Client Key Exchange"},
    {TlsMessageType::kFinished, "Finished", "Finished"},
    {TlsMessageType::kKeyUpdate, "KeyUpdate", "Key Update"},
};

}  // namespace

std::string TlsMessageName(int type) {
  const auto found = std::ranges::find(kNames, type, &Name::type);
  return found != std::end(kNames) ? found->name : std::to_string(type);
}

std::string TlsMessageLogName(int type) {
  const auto found = std::ranges::find(kNames, type, &Name::type);
  return found != std::end(kNames) ? found->log_name : "Unknown (" + std::to_string(type) + ")";
}

}  // namespace tarn::tls
