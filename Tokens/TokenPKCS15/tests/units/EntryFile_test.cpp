/*
 * Checks that a file of directory entries survives a change that is broken off after any of its
 * writes. Card plays the file: it hands its content to an EntryFile, takes the writes back through
 * a callback, and refuses them once its commands are used up. The tests repeat a change with one
 * more command each time until it succeeds. After each try they read the file as a plain decoder
 * does, then let a new EntryFile make another change and read again.
 */
#include "TokenPKCS15/Classes/EntryFile.h"

#include "P15ASN1Codec/owners.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <string>

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

using Labels = std::multiset<std::string>;

// The entry of a data object whose label tells it from the others.
ByteVector EntryOf(const std::string& label) {
    OwnedObject object;
    DataObjectInfoRecord info;
    object.type = OBJECT_DATA;
    // copy writes no closing null, so one byte is kept free for it.
    label.copy(object.label, sizeof object.label - 1);
    info.path.length = 2;
    info.path.count = 100;
    object.data = &info;
    OwnedOctets encoded;
    EXPECT_EQ(cc_pkcs15_encode_dodf_entry(nullptr, &object, encoded.Out(), encoded.OutLength()), 0);
    // info is a local variable, so the object must let go of it before its destructor runs.
    object.data = nullptr;
    return ByteVector(encoded.data(), static_cast<long>(encoded.size()));
}

// A file on a card that stops answering.
class Card {
public:
    Card(int size, const std::vector<std::string>& labels, int longestWrite)
        : m_longestWrite(longestWrite) {
        for (const std::string& label : labels)
            m_content += EntryOf(label);
        // The zeros behind the entries are the free room. The entries must fit into size, or the
        // last ones are cut off.
        m_content.resize(size, 0);
    }

    EntryFile File() {
        // The callback keeps a pointer to this card, so the card has to outlive the EntryFile and
        // stay where it is.
        return {m_content, m_longestWrite, [this](int offset, const ByteVectorBase& bytes) {
                    EXPECT_LE(bytes.size(), m_longestWrite);
                    EXPECT_LE(offset + bytes.size(), m_content.size());
                    // After StopAfter(2) two writes succeed, and the third fails and changes
                    // nothing. Later ones fail as well until StopAfter is called again.
                    if (m_commandsLeft-- <= 0)
                        return CKR_DEVICE_REMOVED;
                    m_content.ReplacetAtByteVector(offset, bytes);
                    return CKR_OK;
                }};
    }
    void StopAfter(int commands) { m_commandsLeft = commands; }
    void HideWhatIsNotCurrent() { m_content = File().CurrentContent(); }
    // Wherever they stand, also in the filling of gaps.
    int CopiesOf(const std::string& label) const {
        const ByteVector entry = EntryOf(label);
        int copies = 0;
        for (int i = 0; i + entry.size() <= m_content.size(); ++i)
            copies += std::equal(entry.begin(), entry.end(), m_content.begin() + i) ? 1 : 0;
        return copies;
    }

    // As any program sees it.
    Labels Read() const {
        // A multiset, so that an entry standing there twice is noticed. The decoder moves next and
        // left forward itself, and an end other than the end of the contents is a failure.
        Labels labels;
        const std::uint8_t* next = m_content.begin();
        auto left = static_cast<std::size_t>(m_content.size());
        for (;;) {
            OwnedObject object;
            const int result = cc_pkcs15_decode_dodf_entry(nullptr, &object, &next, &left);
            if (result != 0) {
                EXPECT_EQ(result, CC_ERROR_ASN1_END_OF_CONTENTS);
                return labels;
            }
            labels.insert(object.label);
        }
    }

private:
    ByteVector m_content;
    const int m_longestWrite;
    int m_commandsLeft = 1000;
};

// Offsets are looked up in the EntryFile that is about to change, and at() throws if there is no
// such entry.
int OffsetOf(const EntryFile& file, std::size_t index) {
    return file.Entries().at(index).offset;
}

} // namespace

TEST(EntryFileTest, KeepsTheOthersWholeWhereverItEnds) {
    const std::string longLabel(200, 'l');
    const std::vector<std::string> labels = {"first", std::string(90, 'm'), "third", longLabel,
                                             std::string(40, 's')};
    const struct {
        const char* name;
        std::function<CK_RV(EntryFile&, std::size_t)> change;
        std::string added;
    } cases[] = {
        {"remove", [](EntryFile& file, std::size_t i) { return file.Remove(OffsetOf(file, i)); },
         ""},
        {"append", [](EntryFile& file, std::size_t) { return file.Append(EntryOf("added")); },
         "added"},
        {"longer",
         [&](EntryFile& file, std::size_t i) {
             return file.Replace(OffsetOf(file, i), EntryOf(longLabel + "changed"));
         },
         longLabel + "changed"},
        {"shorter",
         [](EntryFile& file, std::size_t i) {
             return file.Replace(OffsetOf(file, i), EntryOf("c"));
         },
         "c"},
    };
    for (const int longestWrite : {32, 100, 230}) {
        for (const int size : {700, 2000}) {
            for (const auto& c : cases) {
                for (std::size_t i = 0; i < labels.size(); ++i) {
                    Labels others(labels.begin(), labels.end());
                    // others holds what must be readable at each moment. Append touches none of
                    // the old entries, so there the whole list has to stay.
                    if (std::string(c.name) != "append")
                        others.erase(labels[i]);
                    CK_RV rv = CKR_DEVICE_REMOVED;
                    // Allows 0 writes, then 1, and so on, each time on a new card, so the change
                    // is broken off at each possible place before it succeeds.
                    for (int commands = 0; rv != CKR_OK; ++commands) {
                        SCOPED_TRACE(std::string(c.name) + " " + std::to_string(i) + " of " +
                                     std::to_string(size) + " by " + std::to_string(longestWrite) +
                                     " until " + std::to_string(commands));
                        Card card(size, labels, longestWrite);
                        card.StopAfter(commands);
                        EntryFile file = card.File();
                        rv = c.change(file, i);
                        const Labels seen = card.Read();
                        EXPECT_TRUE(
                            std::includes(seen.begin(), seen.end(), others.begin(), others.end()));
                        // If the file has no room, the change must have left the number of entries
                        // as it was. More commands wouldn't help, so the loop is left here.
                        if (rv == CKR_DEVICE_MEMORY) {
                            EXPECT_EQ(seen.size(), labels.size());
                            break;
                        }
                        // The next change finishes what was broken off.
                        card.StopAfter(1000);
                        EntryFile next = card.File();
                        // Without room for one more entry there is nothing to compare. The loop
                        // goes on to the next number of commands, or ends if the change had
                        // succeeded.
                        if (next.Append(EntryOf("next")) != CKR_OK)
                            continue;
                        Labels expected = others;
                        expected.insert("next");
                        Labels found = card.Read();
                        // After a broken change the old entry may be there or gone, and both are
                        // right. erase drops each copy of it, so it doesn't count in the
                        // comparison.
                        if (std::string(c.name) != "append" && rv != CKR_OK)
                            found.erase(labels[i]);
                        // The new entry may likewise be there or not after a break. After a
                        // success it must be there exactly once.
                        if (!c.added.empty() && rv != CKR_OK)
                            found.erase(c.added);
                        else if (!c.added.empty())
                            expected.insert(c.added);
                        EXPECT_EQ(found, expected);
                    }
                }
            }
        }
    }
}

TEST(EntryFileTest, KnowsWhichOfTwoWasReplaced) {
    const std::vector<std::string> labels = {"first", std::string(150, 'm'), "last"};
    const std::string changed(120, 'c');
    for (const int longestWrite : {40, 230}) {
        for (std::size_t i = 0; i < labels.size(); ++i) {
            CK_RV rv = CKR_DEVICE_REMOVED;
            for (int commands = 0; rv != CKR_OK; ++commands) {
                SCOPED_TRACE(std::to_string(i) + " by " + std::to_string(longestWrite) + " until " +
                             std::to_string(commands));
                Card card(2000, labels, longestWrite);
                const auto readLabels = [&] {
                    // Works on a copy, so hiding the leftovers doesn't remove them from the card
                    // that the next change has to repair.
                    Card shown = card;
                    shown.HideWhatIsNotCurrent();
                    // Looks at raw bytes, so a second copy of an old entry is found even where the
                    // decoder wouldn't show it.
                    for (const std::string& label : labels)
                        EXPECT_LE(shown.CopiesOf(label), 1);
                    return shown.Read();
                };
                Labels before(labels.begin(), labels.end());
                Labels after = before;
                after.erase(labels[i]);
                after.insert(changed);
                card.StopAfter(commands);
                EntryFile file = card.File();
                rv = file.Replace(OffsetOf(file, i), EntryOf(changed));
                const Labels seen = readLabels();
                // Either the old entry or the new one is current, never both or neither. The old
                // one is accepted only if Replace has reported a failure.
                EXPECT_TRUE(seen == after || (seen == before && rv != CKR_OK));
                card.StopAfter(1000);
                // What was replaced may come again.
                if (seen == after) {
                    EntryFile next = card.File();
                    // Walks over a copy of the list, because Replace changes the list itself.
                    for (const EntryFile::Entry entry : std::vector(next.Entries())) {
                        // A broken move can leave the same bytes twice, so equal content isn't
                        // enough to choose the entry to replace.
                        if (next.At(entry) == EntryOf(changed) && next.IsCurrent(entry)) {
                            EXPECT_EQ(next.Replace(entry.offset, EntryOf(labels[i])), CKR_OK);
                        }
                    }
                }
                EntryFile last = card.File();
                EXPECT_EQ(last.Append(EntryOf("next")), CKR_OK);
                before.insert("next");
                // By now the old labels are back, either because they never went or because they
                // were put back. A plain reader and one that hides leftovers must see the same.
                EXPECT_EQ(card.Read(), before);
                EXPECT_EQ(readLabels(), before);
            }
        }
    }
}

// The first one of two entries is what a move has left that was broken off.
TEST(EntryFileTest, NothingComesBack) {
    const std::vector<std::string> labels = {"twice", "other", "twice"};
    for (const std::size_t which : {0, 2}) {
        Card removed(500, labels, 100);
        EntryFile file = removed.File();
        EXPECT_EQ(file.Remove(OffsetOf(file, which)), CKR_OK);
        // Removing either of the two equal entries has to take both, or the other would look like
        // an entry that came back.
        EXPECT_EQ(removed.Read(), Labels({"other"}));
        // "TWICE" is as long as the old label, while "longer" has one character more and so needs
        // a bigger entry.
        for (const std::string changed : {"TWICE", "longer"}) {
            Card card(500, labels, 100);
            EntryFile replaced = card.File();
            EXPECT_EQ(replaced.Replace(OffsetOf(replaced, which), EntryOf(changed)), CKR_OK);
            EXPECT_EQ(card.Read(), Labels({"other", changed}));
        }
    }
}

TEST(EntryFileTest, KeepsWhatItDoesNotKnow) {
    const ByteVector unknown("A003020107");
    ByteVector content = EntryOf("first");
    content += unknown;
    content += EntryOf("last");
    const int end = content.size();
    // The rest is filled with 0xFF here and not with zeros, and has to be taken as free room too.
    content.resize(500, 0xFF);
    EntryFile file(content, 100, [&](int offset, const ByteVectorBase& bytes) {
        // Nothing before the end of the last entry may be written, so the unknown entry and its
        // neighbours keep their bytes and places.
        EXPECT_GE(offset, end);
        content.ReplacetAtByteVector(offset, bytes);
        return CKR_OK;
    });
    // The unknown entry is counted like the other two.
    EXPECT_EQ(file.Entries().size(), 3u);
    EXPECT_EQ(file.Append(EntryOf("new")), CKR_OK);
}
