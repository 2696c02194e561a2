// DER as tests write it down.
#pragma once

#include <openssl/asn1.h>

#include <memory>
#include <string>
#include <vector>

#include "TestSupport.h"

// Hexadecimal digits, 'texts', and brackets around the content of an element, whose length is
// added: 30(04(45) 0C('Key')). Blanks don't matter.
inline test::Bytes Der(const std::string& text) {
    // A stack: the first entry is the result, and each bracket adds one for its content.
    // 30(04(45)) closes the inner one as 04 01 45, then the outer one as 30 03 04 01 45.
    std::vector<test::Bytes> open(1);
    for (std::size_t i = 0; i < text.size(); ++i) {
        test::Bytes& octets = open.back();
        if (text[i] == '(') {
            open.emplace_back();
        } else if (text[i] == ')') {
            const test::Bytes content = std::move(octets);
            open.pop_back();
            // A length up to 127 takes one octet; 200 becomes 81 C8, and 300 becomes 82 01 2C. Two
            // octets reach up to 65535.
            if (content.size() >= 0x100)
                open.back().insert(open.back().end(),
                                   {0x82, static_cast<unsigned char>(content.size() >> 8)});
            else if (content.size() >= 0x80)
                open.back().push_back(0x81);
            open.back().push_back(static_cast<unsigned char>(content.size()));
            open.back().insert(open.back().end(), content.begin(), content.end());
        } else if (text[i] == '\'') {
            const std::size_t end = text.find('\'', i + 1);
            octets.insert(octets.end(), text.begin() + static_cast<std::ptrdiff_t>(i) + 1,
                          text.begin() + static_cast<std::ptrdiff_t>(end));
            i = end;
        } else if (text[i] != ' ') {
            // The two digits must stand together: i++ passes the first, the loop the second, and
            // FromHex throws for "4 5".
            octets.push_back(test::FromHex(text.substr(i++, 2)).at(0));
        }
    }
    return open.at(0);
}

// Whether `openssl asn1parse` reads it.
inline bool IsReadByOpenSsl(const unsigned char* data, std::size_t length) {
    // The listing goes nowhere, since only the result counts.
    const std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new(BIO_s_null()), BIO_free);
    return ASN1_parse_dump(out.get(), data, static_cast<long>(length), 0, 0) == 1;
}
