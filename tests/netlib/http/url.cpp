/*
 * Splits URLs into their parts, resolves references against an earlier URL and masks passwords for
 * a log. The first test flattens a parsed URL into one string, so that a row needs just one
 * expected text. The second parses its base anew for each row, because ResolveUrl overwrites the
 * URL it is given.
 */
#include "netlib/http/url.h"

#include <doctest/doctest.h>

#include "netlib/http/errors.h"

using namespace tarn;

namespace {

std::string Describe(const HttpUrl& url) {
  // Without a user the login is left out. With "a@b" as user and no password the text starts with
  // "a@b,@".
  const std::string login = url.user.empty() ? "" : url.user + "," + url.password + "@";
  return login + url.scheme + " " + url.host + " " + std::to_string(url.port) + " " + url.path;
}

constexpr UrlEncoding kAll{.path = true, .query = true};

}  // namespace

TEST_CASE("a new URL is taken apart") {
  struct {
    const char* text;
    const char* parts;  // null: no URL
    // By default a space in the path stays as it is, but a line break still becomes %0D%0A and
    // can't begin a header line. With kAll a # is no longer the start of a fragment and becomes
    // %23.
    UrlEncoding encoding = {};
  } cases[] = {
      {"http://h", "http h 80 /"},
      {"HTTPS://h/A?b", "https h 443 /A?b"},
      {"h:8080/x", "http h 8080 /x"},
      {"h/a:b", "http h 80 /a:b"},
      {"http://h?q=/1", "http h 80 /?q=/1"},
      {"http://h#part", "http h 80 /"},
      {"http://u:p@h:81/x@y", "u,p@http h 81 /x@y"},
      {"http://a@b@h/", "a@b,@http h 80 /"},
      {"https://[::1]:8443/a?b=c/d", "https ::1 8443 /a?b=c%2Fd", kAll},
      {"[::1]:81", "http ::1 81 /"},
      {"http://h/a b%20#c?d e", "http h 80 /a%20b%2520%23c?d%20e", kAll},
      {"http://h/a b#c", "http h 80 /a b"},
      {"http://h/a\r\nX: y", "http h 80 /a%0D%0AX: y"},
      {"http://h\r\nX: y/", nullptr},
      {"http://h:65536/", nullptr},
      {"http://u\x7F@h/", nullptr},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    HttpUrl url;
    CHECK(ParseUrl(c.text, c.encoding, &url) == (c.parts ? 0 : +HttpError::kBadUrl));
    if (c.parts) CHECK(Describe(url) == c.parts);
  }
}

TEST_CASE("a redirect is resolved against the URL before it") {
  struct {
    const char* reference;
    const char* target;
  } cases[] = {
      // RFC 3986, 5.4, where no dot segments have to go.
      {"g", "http://a:8080/b/c/g"},
      {"./g", "http://a:8080/b/c/g"},
      {"/g", "http://a:8080/g"},
      {"//g", "http://g/"},
      {"?y", "http://a:8080/b/c/d;p?y"},
      {"g?y/./x", "http://a:8080/b/c/g?y/./x"},
      {"#s", "http://a:8080/b/c/d;p?q/r"},
      {"g?y#s", "http://a:8080/b/c/g?y"},
      {";x", "http://a:8080/b/c/;x"},
      {"", "http://a:8080/b/c/d;p?q/r"},
      {"a?t=1:2", "http://a:8080/b/c/a?t=1:2"},
      {"HTTPS://g:444/x", "https://g:444/x"},
  };
  for (auto& c : cases) {
    CAPTURE(c.reference);
    HttpUrl url;
    REQUIRE(ParseUrl("http://u:p@a:8080/b/c/d;p?q/r", {}, &url) == 0);
    CHECK(ResolveUrl(c.reference, {}, &url) == 0);
    CHECK(url.Text() == c.target);
    // The login of the base is not carried over, even if the target is on the same host.
    CHECK((url.user + url.password).empty());
  }
}

TEST_CASE("a log shows no password of a URL") {
  // The @ that ends a login is looked for before the path, so "b@c" in the query stays. In the
  // last line ":80" is a port and not a password.
  CHECK(WithoutPassword("http://ann:secret@h/?a:b@c") == "http://ann:******@h/?a:b@c");
  CHECK(WithoutPassword("ann:secret@h") == "ann:******@h");
  CHECK(WithoutPassword("http://h:80/a@b") == "http://h:80/a@b");
}
