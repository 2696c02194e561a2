#include "IAS/SRC/CardFiles/CiaFile.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "SmartCardUtility/SRC/Readers/ApduTrace.h"

#include <algorithm>
#include <optional>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

constexpr int kLongestUpdate = 255;
constexpr int kMostObjects = 0x8000; // that a card reads as such

// Where a byte 00 ends the objects in the image, so that nothing behind it matters; -1 when none
// does.
int EndOfObjects(const ByteVector& image) {
    const int end = CBerTlv::nextObject(image, CBerTlv::endOfObjects(image));
    return end < image.size() && image[end] == 0 ? end : -1;
}

// Whether there are objects, and the bytes 00 and FF behind the last one are more than one takes
// that was removed.
bool EndsInGap(const ByteVector& image) {
    constexpr int kLongestObject = 127;
    int end = 0;
    while (true) {
        const int start = CBerTlv::nextObject(image, end, CBerTlv::Zeros::AreSkipped);
        if (start == image.size())
            return end > 0 && start - end > kLongestObject;
        const int size = CBerTlv::getBerTlvSize(image, static_cast<unsigned long>(start));
        if (size < 0 || size > image.size() - start)
            return false;
        end = start + size;
    }
}

} // namespace

class CCiaFile::InternalCache : public ICache {
public:
    void create(const ByteVector& key, const CFileControlParameters& fcp) override {
        m_key = key;
        m_fcp = fcp;
        m_data.clear();
    }
    bool putData(const ByteVector& key, const ByteVector& data) override {
        if (!Has(key))
            return false;
        m_data = data;
        return true;
    }
    bool getFcp(const ByteVector& key, CFileControlParameters& fcp) const override {
        if (!Has(key))
            return false;
        fcp = m_fcp;
        return true;
    }
    bool getData(const ByteVector& key, ByteVector& data) const override {
        if (!Has(key))
            return false;
        data = m_data;
        return true;
    }
    void purge(const ByteVector& key) override {
        if (!Has(key))
            return;
        m_key.clear();
        m_data.clear();
    }

private:
    bool Has(const ByteVector& key) const { return !key.empty() && key == m_key; }

    ByteVector m_key;
    CFileControlParameters m_fcp;
    ByteVector m_data;
};

// The card with the file selected. Meanwhile logs show nothing of a private file's content.
class CCiaFile::SelectedCard {
public:
    explicit SelectedCard(const File& file)
        : m_card(Select(file)), m_exchange(file.fcp.isPrivate()) {}
    CCiaCard* operator->() const { return &m_card; }

private:
    static CCiaCard& Select(const File& file) {
        file.card->selectEF(file.path.aid(), file.path.efidOrPath(), nullptr);
        return *file.card;
    }

    CCiaCard& m_card;
    const SCU::SecretExchange m_exchange;
};

CCiaFile::CCiaFile(CCiaCard& card, const CCiaPath& path, ICache* cache) {
    m_file.isCaching = true;
    m_file.provider = cache;
    open(card, path);
}

CCiaFile& CCiaFile::operator=(const CCiaFile& other) {
    if (this != &other) {
        m_file = other.m_file;
        m_ownCache.reset();
    }
    return *this;
}

void CCiaFile::open(CCiaCard& card, const CCiaPath& path) {
    m_ownCache.reset();
    File file = m_file;
    file.card = &card;
    file.path = path;
    file.key = path.aid();
    file.key += path.efidOrPath();
    ICache* const cache = file.isCaching ? file.provider : nullptr;
    if (cache == nullptr || !cache->getFcp(file.key, file.fcp)) {
        file.fcp = CFileControlParameters();
        card.selectEF(path.aid(), path.efidOrPath(), &file.fcp);
        Require(file.fcp.type() == CFileControlParameters::TransparentEF,
                VC::ExcInconsistentFileType);
        if (cache != nullptr)
            cache->create(file.key, file.fcp);
    }
    // Cards tell of windows that go past the end of the file.
    const int size = file.fcp.size();
    if (path.index() != -1 && path.length() != -1) {
        file.opened.index = std::clamp(path.index(), 0, size);
        file.opened.length = std::clamp(path.length(), 0, size - file.opened.index);
    } else {
        file.opened = {0, size};
    }
    m_file = file;
    SetWindow(m_file.opened);
}

void CCiaFile::setCursor(int index, int length) {
    Require(index >= 0 && length >= 0 && index <= size() && length <= size() - index,
            VC::ExcIllegalParameter);
    SetWindow({index, length});
}

void CCiaFile::SetWindow(Window window) {
    m_file.path.setIndex(window.index);
    m_file.path.setLength(window.length);
}

void CCiaFile::enableCaching(bool on) {
    m_file.isCaching = on;
    if (!on)
        m_ownCache.reset();
}

void CCiaFile::setCacheProvider(ICache* cache) {
    m_file.provider = cache;
    if (cache != nullptr)
        m_ownCache.reset();
}

void CCiaFile::clearCache() {
    Cache().purge(m_file.key);
}

CCiaFile::ICache& CCiaFile::Cache() {
    if (m_file.provider != nullptr)
        return *m_file.provider;
    if (!m_ownCache)
        m_ownCache = std::make_shared<InternalCache>();
    return *m_ownCache;
}

// What the cache has of the file's start. It has an entry for the file then.
ByteVector CCiaFile::CachedImage() {
    ByteVector image;
    if (!Cache().getData(m_file.key, image)) {
        Cache().create(m_file.key, m_file.fcp);
        image.clear();
    }
    return image;
}

ByteVector CCiaFile::read() {
    Require(m_file.card != nullptr);
    const Window window = CurrentWindow();
    if (window.length == 0)
        return ByteVector();
    if (!m_file.isCaching)
        return SelectedCard(m_file)->readBinary(window.index, window.length);
    ByteVector image = CachedImage();
    if (image.size() < window.index + window.length) {
        image = SelectedCard(m_file)->readBinary(0, size());
        Cache().putData(m_file.key, image);
    }
    return image.substr(window.index, window.length);
}

ByteVector CCiaFile::readTLV() {
    Require(m_file.card != nullptr);
    SetWindow(m_file.opened);
    const Window window = m_file.opened;
    // The card is read from the start of the file only.
    ByteVector objects =
        window.index == 0 && window.length > 0 ? ReadObjects(window.length) : read();
    const int end = EndOfObjects(objects);
    if (end >= 0)
        objects = objects.substr(0, end);
    objects.resize(window.length, 0x00);
    return objects;
}

ByteVector CCiaFile::readDirectory() {
    Require(m_file.card != nullptr);
    SetWindow(m_file.opened);
    const Window window = m_file.opened;
    if (window.index != 0)
        return read();
    ByteVector image = m_file.isCaching ? CachedImage() : ByteVector();
    if (image.size() < window.length && !EndsInGap(image)) {
        image = SelectedCard(m_file)->readBinary(0, window.length, EndsInGap);
        if (m_file.isCaching)
            Cache().putData(m_file.key, image);
    }
    return image.substr(0, window.length);
}

ByteVector CCiaFile::ReadObjects(int length) {
    if (!m_file.isCaching)
        return FetchObjects(length);
    ByteVector image = CachedImage();
    if (image.size() < length && EndOfObjects(image) < 0) {
        image = FetchObjects(length);
        // What follows isn't known, and mustn't be taken for the bytes 00 that this gives for it.
        if (image.size() < length)
            image.Append(static_cast<unsigned char>(0x00));
        Cache().putData(m_file.key, image);
    }
    const int end = EndOfObjects(image);
    return image.substr(0, end < 0 ? length : std::min(end, length));
}

ByteVector CCiaFile::FetchObjects(int length) const {
    const SelectedCard card(m_file);
    ByteVector objects = card->readTLV(std::min(length, kMostObjects), m_file.usualLength);
    if (objects.size() == kMostObjects && length > kMostObjects)
        objects += card->readBinary(kMostObjects, length - kMostObjects);
    return objects;
}

void CCiaFile::write(const ByteVector& data, unsigned char pad) {
    Require(m_file.card != nullptr);
    const int length = m_file.path.length();
    Require(data.size() <= length, VC::ExcFileFull);
    ByteVector padded(data);
    padded.resize(length, pad);
    write(padded);
}

void CCiaFile::write(const ByteVector& data) {
    Require(m_file.card != nullptr);
    const int index = m_file.path.index();
    Require(data.size() <= size() - index, VC::ExcFileFull);
    if (data.empty())
        return;
    m_file.path.setLength(data.size());
    const int end = index + data.size();
    if (m_file.isCaching) {
        ByteVector image = CachedImage();
        // Until all is written nobody knows what the file holds.
        Cache().putData(m_file.key, ByteVector());
        Complete(image, end);
        if (image.size() >= end) {
            WriteDifferences(data, image.substr(index, data.size()));
            image.ReplacetAtByteVector(index, data);
            Cache().putData(m_file.key, image);
            return;
        }
    }
    // Other objects still read what the provider has.
    if (!m_file.isCaching && m_file.provider != nullptr)
        m_file.provider->putData(m_file.key, ByteVector());
    SelectedCard(m_file)->updateBinary(index, data);
    if (m_file.isCaching && index == 0)
        Cache().putData(m_file.key, data);
}

// Reads what readTLV has left out.
void CCiaFile::Complete(ByteVector& image, int end) {
    if (image.size() < end && EndOfObjects(image) >= 0)
        image += SelectedCard(m_file)->readBinary(image.size(), end - image.size());
}

// Sends runs that begin and end with a byte that differs.
void CCiaFile::WriteDifferences(const ByteVector& data, const ByteVector& old) {
    std::optional<SelectedCard> card;
    for (int start = 0; start < data.size(); ++start) {
        if (data[start] == old[start])
            continue;
        const int most = std::min(kLongestUpdate, data.size() - start);
        int count = most;
        while (data[start + count - 1] == old[start + count - 1])
            --count;
        if (!card)
            card.emplace(m_file);
        (*card)->updateBinary(m_file.path.index() + start, data.substr(start, count));
        start += most - 1;
    }
}

} // namespace IAS
