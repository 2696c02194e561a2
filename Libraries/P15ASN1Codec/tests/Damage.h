// Cards and files may hold anything: damages samples of what the codec reads. The sanitizers watch.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "P15ASN1Codec/owners.h"
#include "TestSupport.h"

using test::Bytes;

template <class Encode>
void Append(Bytes& written, Encode encode) {
    OwnedOctets octets;
    if (encode(octets.Out(), octets.OutLength()) == 0)
        written.insert(written.end(), octets.data(), octets.data() + octets.size());
}

// Reads all that is there, and appends what it writes for it. The result is that of reading.
using Rewrite = int (*)(const std::uint8_t* data, std::size_t length, Bytes& written);

// An algorithm that names two others.
inline const std::string kPbes2 = "06(2A864886F70D01050D) 30("
                                  "30(06(2A864886F70D01050C) 30(04(0102) 02(0800) 02(18)))"
                                  "30(06(2A864886F70D0307) 04(0102030405060708)))";

struct Sample {
    const char* name;
    Rewrite rewrite;
    Bytes der;
};

// Reads from a buffer that ends where the data end, and then what was written.
inline void Check(const Sample& sample, const Bytes& input) {
    const Bytes exact(input);
    Bytes written;
    EXPECT_LE(sample.rewrite(exact.data(), exact.size(), written), 0);
    if (!written.empty()) {
        const Bytes next(written);
        sample.rewrite(next.data(), next.size(), written);
    }
}

inline Bytes Damaged(Bytes data, std::mt19937& random) {
    static constexpr std::uint8_t kOctets[] = {0x00, 0x01, 0x1F, 0x30, 0x7F, 0x80,
                                               0x81, 0x84, 0xA0, 0xFE, 0xFF};
    for (auto changes = 1 + random() % 3; changes != 0; --changes) {
        const auto at = data.begin() + static_cast<std::ptrdiff_t>(random() % data.size());
        const std::uint8_t octet = kOctets[random() % std::size(kOctets)];
        switch (random() % 5) {
        case 0:
            *at = octet;
            break;
        case 1:
            *at = static_cast<std::uint8_t>(*at + 1);
            break;
        case 2:
            *at = static_cast<std::uint8_t>(*at ^ 1u << random() % 8);
            break;
        case 3:
            data.insert(at, octet);
            break;
        default:
            if (data.size() > 1)
                data.erase(at);
        }
    }
    return data;
}

// The whole sample comes back as it was. Damaged ones give an error, or a record that can be
// written and read again.
inline void CheckDamage(const Sample& sample) {
    SCOPED_TRACE(sample.name);
    Bytes written;
    EXPECT_EQ(sample.rewrite(sample.der.data(), sample.der.size(), written), 0);
    EXPECT_EQ(test::ToHex(written), test::ToHex(sample.der));
    for (std::size_t length = 0; length < sample.der.size(); ++length)
        Check(sample, Bytes(sample.der.data(), sample.der.data() + length));
    std::mt19937 random(1);
    for (int i = 0; i < 5000; ++i)
        Check(sample, Damaged(sample.der, random));
}
