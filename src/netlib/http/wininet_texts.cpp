#include "netlib/http/wininet_texts.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace tarn {

std::string WinInetErrorText(int code) {
  struct Row {
    int code;
    const char* text;
  };
  static constexpr Row kRows[] = {
      {12001, "Internet Out Of Handles."},
      {12002, "Internet Timeout."},
      {12003, "Internet Extended Error."},
      {12004, "Internet Internal Error."},
      {12005, "Internet Invalid Url."},
      {12006, "Internet Unrecognized Scheme."},
      {12007, "Internet Name Not Resolved."},
      {12008, "Internet Protocol Not Found."},
      {12009, "Internet Invalid Option."},
      {12010, "Internet Bad Option Length."},
      {12011, "Internet Option Not Settable."},
      {12012, "Internet Shutdown."},
      {12013, "Internet Incorrect User Name."},
      {12014, "Internet Incorrect Password."},
      {12015, "Internet Login Failure."},
      {12016, "Internet Invalid Operation."},
      {12017, "Internet Operation Cancelled."},
      {12018, "Internet Incorrect Handle Type."},
      {12019, "Internet Incorrect Handle State."},
      {12020, "Internet Not Proxy Request."},
      {12021, "Internet Registry Value Not Found."},
      {12022, "Internet Bad Registry Parameter."},
      {12023, "Internet No Direct Access."},
      {12024, "Internet No Context."},
      {12025, "Internet No Callback."},
      {12026, "Internet Request Pending."},
      {12027, "Internet Incorrect Format."},
      {12028, "Internet Item Not Found."},
      {12029, "Internet Cannot Connect."},
      {12030, "Internet Connection Aborted."},
      {12031, "Internet Connection Reset."},
      {12032, "Internet Force Retry."},
      {12033, "Internet Invalid Proxy Request."},
      {12034, "Internet Need UI."},
      {12036, "Internet Handle Exists."},
      {12037, "The Certificate has an Invalid Name, or different from Host Name."},
      {12038, "Invalid Certificate Name."},
      {12039, "HTTP to HTTPS redirection not allowed (check the security flags)."},
      {12040, "HTTPS to HTTP redirection not allowed (check the security flags)."},
      {12041, "Internet Mixed Security."},
      {12042, "Internet Chg Post Is Non Secure."},
      {12043, "Internet Post Is Non Secure."},
      {12044, "Internet Client Auth Cert Needed."},
      {12045, "Invalid Certification Authority."},
      {12046, "Internet Client Auth Not Setup."},
      {12047, "Internet Async Thread Failed."},
      {12048, "Internet Redirect Scheme Change."},
      {12049, "Internet Dialog Pending."},
      {12050, "Internet Retry Dialog."},
      {12052, "Internet Https Http Submit Redir."},
      {12053, "Internet Insert Cdrom."},
      {12110, "Ftp Transfer is currently in progress."},
      {12111, "FTP connection dropped."},
      {12112, "The FTP server does not support the passive mode."},
      {12150, "Http Header Not Found."},
      {12151, "Http Downlevel Server."},
      {12152, "Http Invalid Server Response."},
      {12153, "Http Invalid Header."},
      {12154, "Http Invalid Query Request."},
      {12155, "Http Header Already Exists."},
      {12156, "Http Redirect Failed."},
      {12160, "Http Not Redirected."},
      {12161, "Http Cookie Needs Confirmation."},
      {12162, "Http Cookie Declined."},
      {12168, "Http Redirect Needs Confirmation."},
      {12157, "Internet Security Channel Error."},
      {12158, "Internet Unable To Cache File."},
      {12159, "Internet Tcpip Not Installed."},
      {12163, "Internet Disconnected."},
      {12164, "Internet Server Unreachable."},
      {12165, "Internet Proxy Server Unreachable."},
      {12166, "Internet Bad Auto Proxy Script."},
      {12167, "Internet Unable To Download Script."},
      {12169, "Invalid Security Certificate."},
      {12170, "Revoked Security Certificate."},
      {12171, "Failed due to security check."},
  };
  const auto* found = std::ranges::find(kRows, code, &Row::code);
  if (found != std::end(kRows)) return found->text;
  return "[" + std::to_string(code) + "] (no description available)";
}

const char* WinInetStatusText(uint32_t status, const void* detail) {
  constexpr uint32_t kStateChange = 200;
  constexpr struct {
    uint32_t status;
    const char* text;
  } kTexts[] = {{10, "Looking up the IP address"},
                {11, "Successfully found the IP address"},
                {20, "Connecting to the socket address"},
                {21, "Successfully connected to"},
                {30, "Sending the information request to the server."},
                {31, "Successfully sent the information request to the server."},
                {40, "Waiting for the server to respond to the request."},
                {41, "Successfully received a response from the server."},
                {43, nullptr},
                {50, "Closing the connection to the server."},
                {51, "Successfully closed the connection to the server."},
                {60, nullptr},
                {70, nullptr},
                {100, "An asynchronous operation has been completed."},
                {110, "An HTTP request is about to automatically redirect the request to"},
                {120, "Received an intermediate (100 level) status code message from the server."}},
    kStates[] = {{1, "Online state."},
                 {2, "Offline because no network connection could be established."},
                 {16, "Offline by user request."},
                 {256, "No network requests are being made by Wininet."},
                 {512, "Network requests are being made by Wininet."}};
  if (status == kStateChange) {
    uint32_t state = 0;
    if (detail != nullptr) std::memcpy(&state, detail, sizeof state);
    const auto* found = std::ranges::find_if(kStates, [&](const auto& row) { return row.status == state; });
    return found != std::end(kStates) ? found->text
                                      : "Moved between a secure (HTTPS) and a nonsecure (HTTP) site.";
  }
  const auto* found = std::ranges::find_if(kTexts, [&](const auto& row) { return row.status == status; });
  return found != std::end(kTexts) ? found->text : "Unknown state.";
}

}  // namespace tarn
