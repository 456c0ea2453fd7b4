// Cuts a text into tokens, each of which ends at any one of the delimiter characters. It works on a copy
// of the text.
//
//   StringTokenizer lines;
//   if (int error = lines.SetText(headers, "\r\n")) return error;
//   for (const char* line = lines.NextToken(); !lines.HasEnded(); line = lines.NextToken()) Read(line);
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

class StringTokenizer {
 public:
  // Starts anew, without quotes and with runs of delimiters taken as one. Null delimiters: the text is
  // one token.
  [[nodiscard]] int Set(const char* text, int length, const char* delimiters = " \r\n\t");
  [[nodiscard]] int SetText(const char* text, const char* delimiters = " \r\n\t");

  // Without it a delimiter right after another one ends an empty token.
  void SkipLeadingDelimiters(bool skip) { skip_leading_ = skip; }
  // With it a token goes on behind delimiters that stand between two ' or two ". Inside, a backslash
  // makes the next character an ordinary one. The token keeps its quotes.
  void HonourQuotes(bool honour) { honour_quotes_ = honour; }

  // Valid until the text is set again. An empty text when there is none left, which HasEnded() tells from
  // an empty token.
  const char* NextToken();
  bool HasEnded() const { return has_ended_; }

 private:
  bool IsAtDelimiter() const;
  void SkipQuoted();

  String text_;
  String delimiters_;
  int position_ = 0;
  bool has_ended_ = false;
  bool skip_leading_ = true;
  bool honour_quotes_ = false;
};

}  // namespace tarn
