// Where the texts for a reader's display would be translated.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace SCU {

// There are no catalogues for these texts: every text is its own translation.
class CTranslator {
public:
    // The domain names the catalogue: "Pinpad". Both answer 0.
    int InitLocalization(const char*) { return 0; }
    int EndLocalization() { return 0; }

    // Whether a catalogue has the text. Leaves length and output alone when it hasn't.
    bool GetLocalizationData(const char*, unsigned long&, char*) const { return false; }

    std::string TranslatedText(const std::string& text) const { return text; }
    // Cuts what doesn't fit the buffer together with the terminating zero.
    void TranslatedText(const char* text, char* buffer, std::size_t size) const {
        if (size != 0)
            buffer[std::string_view(text).copy(buffer, size - 1)] = '\0';
    }
};

} // namespace SCU
