/*
 * Checks how a Set-Cookie text is taken apart and to which URLs the stored cookies are sent back.
 * The second case fills one list in a fixed order, then asks it for several URLs, so the expected
 * strings also pin down the order of the cookies.
 */
#include "netlib/http/cookies.h"

#include <doctest/doctest.h>

using namespace tarn;

TEST_CASE("a cookie is read as servers write it") {
  struct {
    const char* text;
    const char* fields;  // name, value, domain, path, secure
  } cases[] = {
      {"id=42; Path=/; Domain=Intra.Lan; Secure", "id|42|Intra.Lan|/|1"},
      {"flag; Path=/", "flag|||/|0"},
      {"a=1=2", "a|1=2|||0"},
      {"a=b;Path=/", "a|b||/|0"},
      {"a=b;  Secure ;  Path=/x", "a|b||/x|1"},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    // The host "h" appears in no expected result: without a Domain attribute the domain stays
    // empty. "a=1=2" is divided at its first equals sign.
    const Cookie cookie = ParseSetCookie(c.text, "h");
    CHECK(cookie.name + "|" + cookie.value + "|" + cookie.domain + "|" + cookie.path + "|" +
              std::to_string(int{cookie.is_secure}) ==
          c.fields);
  }
}

TEST_CASE("a cookie goes back to whom it belongs") {
  CookieList cookies;
  for (const char* text : {"own=1", "wide=1; Domain=.intra.lan", "all=1; Domain=lan", "safe=1; Secure"})
    cookies.Set(ParseSetCookie(text, "a.intra.lan"));
  // Refused, as the host lies outside the domain it names, so it turns up in no expected string.
  cookies.Set(ParseSetCookie("false=1; Domain=intra.lan", "evil.org"));
  // Name and host match regardless of case, so this replaces own=1 and keeps its first place.
  cookies.Set(ParseSetCookie("OWN=2", "A.Intra.Lan"));  // the same again
  cookies.Set(ParseSetCookie("own=3", "b.intra.lan"));  // another one
  struct {
    const char* url;
    const char* sent;
  } cases[] = {
      {"http://a.intra.lan/", "own=2; wide=1; all=1"},
      {"https://a.intra.lan/", "own=2; wide=1; all=1; safe=1"},
      {"http://b.intra.lan/", "wide=1; own=3"},
      {"http://intra.lan/", "wide=1"},
      {"http://xintra.lan/", ""},
      {"http://other.lan/", ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.url);
    HttpUrl url;
    REQUIRE(ParseUrl(c.url, {}, &url) == 0);
    CHECK(cookies.ValueFor(url) == c.sent);
  }
}
