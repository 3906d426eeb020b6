/*
 * Checks that addresses come out in one spelling or are refused, that added parts can't change the
 * ones around them, and that forms survive being written and read.
 */
#include "cloud/url.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

TEST(Url, ReadsAddressesInOneSpelling) {
    // A port is left out only with its own scheme: 443 goes with https, but stays with http.
    const std::pair<std::string_view, std::string_view> good[] = {
        {"https://Example.ORG", "https://example.org/"},
        {"https://example.org:443/a/b?c=d&e", "https://example.org/a/b?c=d&e"},
        {"http://example.org:443?a", "http://example.org:443/?a"},
        {"http://[0:0:0:0:0:0:0:1]:80/", "http://[::1]/"},
        {"http://127.0.0.1:9099/x%20y", "http://127.0.0.1:9099/x%20y"},
    };
    for (const auto& [text, expected] : good) {
        const auto url = Url::parse(text);
        EXPECT_EQ(url ? url->text() : "refused", expected);
    }
    // The port "8o" ends in a letter, and 65536 is one beyond 16 bits. The address with a line
    // break would add a header to a request.
    for (const std::string_view bad :
         {"", "example.org", "ftp://example.org/", "https://", "https://a..b/", "https://user@example.org/",
          "https://example.org:0/", "https://example.org:65536/", "https://example.org:8o/",
          "https://example.org/#top", "https://example.org/a b", "https://example.org/\r\nHost: x",
          "http://127.1/", "http://[::1", "http://[]/", "http://[::1]x/", "https://ex\xC3\xA4mple.org/"}) {
        EXPECT_FALSE(Url::parse(bad)) << bad;
    }
}

TEST(Url, WhatIsAddedStaysInItsPlace) {
    Url url = *Url::parse("https://example.org/v1/");
    url.append_segment("documents:commit");
    // Leaves the path alone, so that the next segment follows the last one and doesn't replace it.
    url.append_segment("..");
    url.append_segment("(default)");
    url.append_segment("a/b?c#d%\t\r\n\xC3\xA4");
    url.append_query("key", "a+b/= &c");
    url.append_query("b", "");
    EXPECT_EQ(url.text(),
              "https://example.org/v1/documents:commit/(default)/a%2Fb%3Fc%23d%25%09%0D%0A%C3%A4"
              "?key=a%2Bb%2F%3D+%26c&b=");
}

TEST(Url, FormsComeBackAsTheyWere) {
    const FormFields fields{{"id_token", "a b*-._~"}, {"leer", "\xC3\xA4&=\n"}, {"", ""}};
    EXPECT_EQ(write_form(fields), "id_token=a+b*-._%7E&leer=%C3%A4%26%3D%0A&=");
    EXPECT_EQ(read_form(write_form(fields)), fields);
    // Broken escapes are kept as text, while the byte FF, which can't occur in UTF-8, becomes the
    // replacement character U+FFFD.
    EXPECT_EQ(read_form("&a&b=c=d&%4&%FF=%zz&"),
              (FormFields{{"a", ""}, {"b", "c=d"}, {"%4", ""}, {"\xEF\xBF\xBD", "%zz"}}));
}

}  // namespace
}  // namespace pelisto::cloud
