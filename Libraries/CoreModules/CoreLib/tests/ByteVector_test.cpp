/*
 * Tests a byte container for the buffer sizes it picks, the bytes it leaves behind its value,
 * arguments that point into itself, and the clearing of memory it gives back. Many tests walk a
 * table: a fresh vector is built, a lambda changes it, and its length, physical size or text is
 * compared. The array operators replaced at global scope send blocks through NewBlock and
 * DeleteBlock, which record them in the shared heap object only between Watch and the reset of its
 * watching flag. They serve the whole test program, so at other times they just allocate and free.
 */
#include "CoreLib/ByteVector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <functional>
#include <new>
#include <sstream>
#include <stdexcept>

#include "CoreLib/ByteVectorUtils.h"

using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

// What the operators below saw of the array blocks that were made since Watch.
struct Heap {
    struct Block {
        void* memory;
        std::size_t size;
    };
    // A fixed array needs no allocation of its own while an allocation is being recorded. Blocks
    // after the 64th are not recorded.
    Block blocks[64];
    int count;
    // Counted when a recorded block is freed: as wiped if all its bytes are zero, otherwise as
    // dirty. A block that is never freed is in neither, so wiped == count also shows that nothing
    // leaked.
    int wiped;
    int dirty;
    bool watching;

    // Old entries may stay in the array, because only the first count of them are searched.
    void Watch() {
        count = wiped = dirty = 0;
        watching = true;
    }
} heap;

void* NewBlock(std::size_t size) {
    void* const memory = std::malloc(size);
    if (memory == nullptr)
        throw std::bad_alloc();
    if (heap.watching && heap.count < 64)
        heap.blocks[heap.count++] = {memory, size};
    return memory;
}

void DeleteBlock(void* memory) noexcept {
    // Blocks are found by address. One that was made before Watch has no entry and is freed
    // without being counted.
    for (int i = 0; heap.watching && memory != nullptr && i < heap.count; ++i) {
        if (heap.blocks[i].memory != memory)
            continue;
        const auto* bytes = static_cast<const unsigned char*>(memory);
        // Has to run before the free below, and covers the full allocated size, not just the part
        // that held a value.
        const bool clean = std::all_of(bytes, bytes + heap.blocks[i].size,
                                       [](unsigned char byte) { return byte == 0; });
        ++(clean ? heap.wiped : heap.dirty);
        // malloc may hand out the same address again. Without this, the later block would also
        // match the old entry and be counted twice.
        heap.blocks[i].memory = nullptr;
    }
    std::free(memory);
}

ByteVector Hex(const char* text, int growth = 1024) {
    return ByteVector(text, growth);
}

// A view over the physical size instead of the length, so that the bytes behind the value show up
// in the text.
std::string Buffer(const ByteVector& v) {
    return ByteVectorBase(v.begin(), v.GetPhysicalSize()).ToString();
}

unsigned char Inverted(unsigned char byte) {
    // ~ works on an int, so 0x01 becomes 0xFFFFFFFE; the cast keeps the low byte, 0xFE.
    return static_cast<unsigned char>(~byte);
}

} // namespace

// Replaced together with both forms of delete[], because memory from malloc has to go back through
// free. Strings and standard containers allocate with the plain operator new by default and so
// stay out of the counts.
void* operator new[](std::size_t size) {
    return NewBlock(size);
}
void operator delete[](void* memory) noexcept {
    DeleteBlock(memory);
}
void operator delete[](void* memory, std::size_t) noexcept {
    DeleteBlock(memory);
}

// With old size P, step S and n bytes asked for, an append that doesn't fit takes P + S if that is
// enough, otherwise P + S + n: 4 + 4 = 8 for the second long, 1 + 1 + 2 = 4 for the short. resize
// adds its whole new length even where a step would do: 10 + 10 + 15 = 35.
TEST(ByteVector, GrowsByItsStepOrByStepAndRequest) {
    const ByteVector thousand(static_cast<unsigned char>(7), 1000);
    const std::string text(3000, 'x');
    const struct {
        const char* name;
        // Serves as the size of the first buffer and as the step for later growth. A negative one
        // gives no buffer, like 0.
        int growth;
        std::function<void(ByteVector&)> change;
        int length;
        int physical;
    } cases[] = {
        {"no buffer", 0, [](ByteVector&) {}, 0, 0},
        {"negative step", -5, [](ByteVector&) {}, 0, 0},
        {"byte, step 0", 0, [](ByteVector& v) { v.Append(static_cast<unsigned char>(1)); }, 1, 1},
        {"short, step 1", 1, [](ByteVector& v) { v.Append(static_cast<unsigned short>(1)); }, 2, 4},
        {"long, step 4", 4,
         [](ByteVector& v) {
             // An unsigned long adds four bytes here, so the first fills the buffer and the second
             // forces a step.
             v.Append(1UL);
             v.Append(1UL);
         },
         8, 8},
        {"exact fit", 1000, [&](ByteVector& v) { v += thousand; }, 1000, 1000},
        {"step", 1024,
         [&](ByteVector& v) {
             // 1000 bytes fit into 1024; the second 1000 don't, and one step to 2048 is enough.
             v += thousand;
             v += thousand;
         },
         2000, 2048},
        {"insert", 10, [&](ByteVector& v) { v.InsertAtByteVector(0, thousand); }, 1000, 1020},
        {"index", 1024, [](ByteVector& v) { v[5] = 0; }, 6, 1024},
        {"resize", 10, [](ByteVector& v) { v.resize(15, 0); }, 15, 35},
        {"set", 1024, [&](ByteVector& v) { v.SetByteBuffer(text.data(), 3000); }, 3000, 4025},
        {"set from vector", 10, [&](ByteVector& v) { v.SetByteVector(thousand); }, 1000, 1020},
        {"set from hex", 1, [](ByteVector& v) { v.SetByteBufferFromHex("01 02"); }, 2, 4},
        {"set in place", 10, [](ByteVector& v) { v.SetByteBuffer("abc", 3); }, 3, 10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ByteVector v = ByteVector::WithRoom(c.growth);
        c.change(v);
        EXPECT_EQ(v.size(), c.length);
        EXPECT_EQ(v.GetPhysicalSize(), c.physical);
    }
    // 1500 bytes are covered by two steps of 1024. 3000 are not, and end at 3000 + 1024 + 1.
    EXPECT_EQ(VC::AsByteVector(text.substr(0, 1500)).GetPhysicalSize(), 2048);
    EXPECT_EQ(VC::AsByteVector(text).GetPhysicalSize(), 4025);
}

TEST(ByteVector, CopiesAndMovesKeepThePhysicalSize) {
    const ByteVector source = Hex("010203");
    ByteVector moved(source);
    // One element for each way to take over a value: copy and move construction here, then copy
    // and move assignment into the two empty ones.
    ByteVector copies[] = {source, ByteVector(std::move(moved)), ByteVector(), ByteVector()};
    copies[2] = source;
    ByteVector another(source);
    copies[3] = std::move(another);
    for (const ByteVector& copy : copies) {
        EXPECT_EQ(copy, source);
        EXPECT_EQ(copy.GetPhysicalSize(), 1024);
    }
    // The growth step is new in a new vector and stays in one that is assigned to.
    copies[0].resize(1025, 0);
    // The target was an empty vector with step 0 and keeps that step, so it grows to 1024 + 0 +
    // 1025, while the copy-constructed one adds a step of 1024 as well.
    copies[2].resize(1025, 0);
    EXPECT_EQ(copies[0].GetPhysicalSize(), 1024 + 1024 + 1025);
    EXPECT_EQ(copies[2].GetPhysicalSize(), 1024 + 1025);

    // A vector that was moved from is empty, owns no buffer and can be filled again.
    for (ByteVector* left : {&moved, &another}) {
        EXPECT_EQ(left->size(), 0);
        EXPECT_EQ(left->GetPhysicalSize(), 0);
        left->Append(static_cast<unsigned char>(9));
        EXPECT_EQ(left->ToString(), "09 ");
    }

    // Built from a view, the buffer is exactly as long as the viewed bytes, here 2, instead of
    // taking over the 1024 of the vector behind it.
    const ByteVector fromView{ByteVectorBase(1, source)};
    EXPECT_EQ(fromView.ToString(), "02 03 ");
    EXPECT_EQ(fromView.GetPhysicalSize(), 2);
    // Assigning an empty view gives up the buffer, rather than keeping it with a length of 0.
    copies[1] = ByteVectorBase();
    EXPECT_EQ(copies[1].begin(), nullptr);
    EXPECT_EQ(copies[1], ByteVector::EmptyByteVector);
}

// The source bytes lie in the buffer that is being changed, so they must survive both a
// reallocation and a shift in place. In "insert across" they lie on both sides of the insertion
// point, and in "replace" source and target overlap: copying byte by byte from the front would
// give 01 01 01 01.
TEST(ByteVector, TakesItsOwnBytesAsArgument) {
    const struct {
        const char* name;
        std::function<void(ByteVector&)> change;
        const char* expected;
    } cases[] = {
        {"set a part", [](ByteVector& v) { v.SetByteBuffer(v.begin() + 1, 3); }, "02 03 04 "},
        {"set all", [](ByteVector& v) { v.SetByteVector(v); }, "01 02 03 04 "},
        {"assign", [](ByteVector& v) { v = *&v; }, "01 02 03 04 "},
        {"assign view of all", [](ByteVector& v) { v = static_cast<ByteVectorBase&>(v); },
         "01 02 03 04 "},
        {"assign view of a part", [](ByteVector& v) { v = ByteVectorBase(2, v); }, "03 04 "},
        {"append", [](ByteVector& v) { v += v; }, "01 02 03 04 01 02 03 04 "},
        {"insert", [](ByteVector& v) { v.InsertAtByteVector(1, v); }, "01 01 02 03 04 02 03 04 "},
        {"insert across", [](ByteVector& v) { v.InsertAtByteBuffer(2, v.begin() + 1, 2); },
         "01 02 02 03 03 04 "},
        {"replace", [](ByteVector& v) { v.ReplaceAtByteBuffer(1, v.begin(), 3); }, "01 01 02 03 "},
        {"byte", [](ByteVector& v) { v.insert(0, v[3]); }, "04 01 02 03 04 "},
    };
    for (const auto& c : cases) {
        // With 0 and 4 the buffer is exactly full after the four bytes, so cases that lengthen the
        // value must reallocate. With 1024 they work in place.
        for (int growth : {0, 4, 1024}) {
            SCOPED_TRACE(std::string(c.name) + ", growth " + std::to_string(growth));
            ByteVector v = ByteVector::WithRoom(growth);
            // Appended rather than constructed, so that the vector keeps the step under test.
            v.AppendAtByteVector(Hex("01020304"));
            c.change(v);
            EXPECT_EQ(v.ToString(), c.expected);
        }
    }
}

TEST(ByteVector, WipesEveryBufferItGivesBack) {
    // Any value but zero would do, since a zero byte could not be told from a wiped one. Being
    // static, it can be used in the lambdas without a capture.
    static const unsigned char secret = 0x55;
    const std::function<void(ByteVector&)> cases[] = {
        [](ByteVector&) {},
        [](ByteVector& v) { v.free(); },
        [](ByteVector& v) { v.Append(secret); },
        [](ByteVector& v) { v.insert(3, secret); },
        [](ByteVector& v) { v.resize(100, secret); },
        [](ByteVector& v) { v.SetByteBufferFromHex("5555555555555555555555"); },
        [](ByteVector& v) { v = ByteVector(secret, 20); },
        [](ByteVector& v) {
            const ByteVector other(secret, 20);
            v = other;
        },
        [](ByteVector& v) { v = ByteVectorBase(3, v); },
        [](ByteVector& v) {
            // Erasing moves the tail down and leaves old bytes behind the value. The value ends
            // with 10 - 3 + 2 = 9 bytes, so a wipe that went by the length could miss the tenth.
            v.erase(1, 3);
            v.InsertAtByteBuffer(1, v.begin(), 2);
        },
    };
    for (const auto& change : cases) {
        // The index of the case; this works because change refers to the array element itself.
        SCOPED_TRACE(&change - cases);
        heap.Watch();
        {
            // The inner scope makes the destructor run while blocks are still being watched, so
            // the last buffer counts too.
            ByteVector v(secret, 10);
            change(v);
        }
        heap.watching = false;
        // Without this, a run that recorded no block at all would pass the next two checks.
        EXPECT_GT(heap.wiped, 0);
        EXPECT_EQ(heap.wiped, heap.count);
        EXPECT_EQ(heap.dirty, 0);
    }
}

TEST(ByteVector, EditsTheValue) {
    // The buffer of 6 bytes shows what happens behind the value.
    const struct {
        const char* name;
        std::function<void(ByteVector&)> change;
        int length;
        // The full physical size. Erasing a part leaves old bytes behind the value, while
        // shrinking, clearing and setting something shorter put zeros there.
        const char* buffer;
    } cases[] = {
        {"erase inside", [](ByteVector& v) { v.erase(1, 2); }, 2, "0A 0D 0C 0D 00 00 "},
        {"erase to the end", [](ByteVector& v) { v.erase(2, INT_MAX); }, 2, "0A 0B 0C 0D 00 00 "},
        {"erase all", [](ByteVector& v) { v.erase(0, 10); }, 0, "00 00 00 00 00 00 "},
        {"erase nothing",
         [](ByteVector& v) {
             // The arguments are the first and the last index, both included. So 2 to 1 is an
             // empty range, and a start at the length or below 0 erases nothing, whereas a last
             // index past the end is cut to it.
             v.erase(4, 9);
             v.erase(2, 1);
             v.erase(-1, 2);
         },
         4, "0A 0B 0C 0D 00 00 "},
        {"shrink", [](ByteVector& v) { v.resize(2, 0); }, 2, "0A 0B 00 00 00 00 "},
        {"extend", [](ByteVector& v) { v.resize(5, 0xEE); }, 5, "0A 0B 0C 0D EE EE "},
        {"negative size", [](ByteVector& v) { v.resize(-1, 0); }, 0, "00 00 00 00 00 00 "},
        {"clear", [](ByteVector& v) { v.clear(); }, 0, "00 00 00 00 00 00 "},
        {"set shorter", [](ByteVector& v) { v.SetByteBuffer("A", 1); }, 1, "41 00 00 00 00 00 "},
        {"set nothing", [](ByteVector& v) { v.SetByteBuffer("A", -1); }, 0, "00 00 00 00 00 00 "},
        {"reverse", [](ByteVector& v) { v.reverse(); }, 4, "0D 0C 0B 0A 00 00 "},
        {"replace",
         [](ByteVector& v) {
             // Only index 3 exists. Replacing at the length or at -1 is ignored and, unlike the
             // index operator, never extends the value.
             v.Replace(3, 1);
             v.Replace(4, 1);
             v.Replace(-1, 1);
         },
         4, "0A 0B 0C 01 00 00 "},
        {"replace past the end", [](ByteVector& v) { v.ReplacetAtByteVector(2, Hex("010203")); }, 4,
         "0A 0B 01 02 00 00 "},
        {"replace nothing",
         [](ByteVector& v) {
             v.ReplaceAtByteBuffer(-1, v.begin(), 2);
             v.ReplaceAtByteBuffer(1, v.begin(), -1);
         },
         4, "0A 0B 0C 0D 00 00 "},
        {"insert",
         [](ByteVector& v) {
             // An insert at the length is allowed and appends; the two bytes fill the buffer of 6
             // exactly.
             v.insert(4, 2);
             v.insert(0, 1);
         },
         6, "01 0A 0B 0C 0D 02 "},
        {"insert nothing",
         [](ByteVector& v) {
             // Position 5 is beyond the length of 4, so there is no place to insert and nothing
             // changes.
             v.insert(5, 1);
             v.insert(-1, 1);
             v.InsertAtByteBuffer(1, v.begin(), INT_MIN);
         },
         4, "0A 0B 0C 0D 00 00 "},
        {"append a short", [](ByteVector& v) { v.Append(static_cast<unsigned short>(0x0102)); }, 6,
         "0A 0B 0C 0D 01 02 "},
        {"append a long",
         [](ByteVector& v) {
             // Cut to two bytes first, so that the four that follow just fill the buffer.
             v.resize(2, 0);
             // Only the low 32 bits are appended, the highest byte first; the leading FFFFFFFF is
             // dropped.
             v.Append(0xFFFFFFFF01020304UL);
         },
         6, "0A 0B 01 02 03 04 "},
        {"index",
         [](ByteVector& v) {
             // Indexing past the end extends the value to 6 bytes and fills the gap at index 4
             // with zero.
             v[5] = 1;
             v[0] = 2;
         },
         6, "02 0B 0C 0D 00 01 "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ByteVector v = Hex("0A0B0C0D", 6);
        c.change(v);
        EXPECT_EQ(v.size(), c.length);
        EXPECT_EQ(Buffer(v), c.buffer);
    }
}

// Each refusal must come before anything is read or changed: the buffer holds far fewer bytes than
// are asked for, and the value is compared at the end.
TEST(ByteVector, RefusesSizesItCannotHold) {
    ByteVector v = Hex("0102");
    EXPECT_THROW(v[-1] = 0, std::length_error);
    // Index INT_MAX would need a length of INT_MAX + 1, which an int cannot hold.
    EXPECT_THROW(v[INT_MAX] = 0, std::length_error);
    EXPECT_THROW(v.resize(INT_MAX, 0), std::length_error);
    EXPECT_THROW(v.SetByteBuffer(v.begin(), INT_MAX), std::length_error);
    // The low 32 bits of this length are zero, so cutting it to an int would turn it into a valid
    // length of 0.
    EXPECT_THROW(v.SetByteBuffer(v.begin(), 1L << 32), std::length_error);
    EXPECT_THROW(v.AppendAtByteBuffer(v.begin(), INT_MAX), std::length_error);
    EXPECT_EQ(v.ToString(), "01 02 ");
}

TEST(ByteVector, Substr) {
    const ByteVector v = Hex("0102030405");
    const struct {
        // n is a count and is cut to what is left. With 4 and INT_MAX the sum pos + n would
        // overflow an int, yet the result is the last byte.
        int pos, n;
        const char* expected;
    } cases[] = {{2, 100, "03 04 05 "}, {1, 2, "02 03 "}, {4, INT_MAX, "05 "}, {5, 1, ""},
                 {-1, 2, ""},           {0, 0, ""},       {0, -1, ""}};
    for (const auto& c : cases) {
        const ByteVector part = v.substr(c.pos, c.n);
        EXPECT_EQ(part.ToString(), c.expected);
        EXPECT_EQ(part.GetPhysicalSize(), part.empty() ? 0 : 1024);
    }
}

// The value has 3 bytes but the buffer 4, and the results are 4 bytes long, spare zero included. A
// positive k moves to the left, a negative one to the right.
TEST(ByteVector, ShiftsRotatesAndMapsTheWholeBuffer) {
    const ByteVector v = Hex("010203", 4);
    const struct {
        // Rotation takes k modulo the 4 bytes: INT_MAX leaves 3 to the left, the same as 1 to the
        // right, and INT_MIN is a multiple of 4. INT_MIN can't simply be negated, as the result
        // doesn't fit an int.
        int k;
        const char* shifted;
        const char* rotated;
    } cases[] = {
        {0, "01 02 03 00 ", "01 02 03 00 "},       {1, "02 03 00 00 ", "02 03 00 01 "},
        {-1, "00 01 02 03 ", "00 01 02 03 "},      {4, "00 00 00 00 ", "01 02 03 00 "},
        {-4, "00 00 00 00 ", "01 02 03 00 "},      {-5, "00 00 00 00 ", "00 01 02 03 "},
        {INT_MAX, "00 00 00 00 ", "00 01 02 03 "}, {INT_MIN, "00 00 00 00 ", "01 02 03 00 "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.k);
        EXPECT_EQ(v.shift(c.k).ToString(), c.shifted);
        EXPECT_EQ(v.cshift(c.k).ToString(), c.rotated);
    }
    EXPECT_EQ(v.apply(Inverted).ToString(), "FE FD FC FF ");
    const ByteVector& none = ByteVector::EmptyByteVector;
    // With no buffer there is no size to take k modulo of, so the empty vector has to be handled
    // apart.
    for (const ByteVector& result : {none.shift(1), none.cshift(1), none.apply(Inverted)})
        EXPECT_EQ(result.GetPhysicalSize(), 0);
}

TEST(ByteVector, OrdersByLengthThenContent) {
    // 8000 comes after 0103 because bytes compare as unsigned, and 000000 comes last because it is
    // longest.
    const ByteVector ascending[] = {Hex(""), Hex("0102"), Hex("0103"), Hex("8000"), Hex("000000")};
    for (const ByteVector& a : ascending) {
        for (const ByteVector& b : ascending) {
            // Both refer to elements of one sorted array, so their addresses give the expected
            // order.
            EXPECT_EQ(a == b, &a == &b);
            EXPECT_EQ(a != b, &a != &b);
            EXPECT_EQ(a < b, &a < &b);
            EXPECT_EQ(a <= b, &a <= &b);
            EXPECT_EQ(a > b, &a > &b);
            EXPECT_EQ(a >= b, &a >= &b);
        }
    }
}

TEST(ByteVector, StringsKeepNulBytes) {
    // The explicit length is needed; the string would otherwise end at the first NUL.
    const std::string text("A\0B", 3);
    EXPECT_EQ(VC::AsByteVector(text).ToString(), "41 00 42 ");
    EXPECT_EQ(VC::AsString(Hex("410042")), text);
}

TEST(ByteVectorBase, ParsesHex) {
    const struct {
        const char* text;
        int capacity;
        const char* stored;
        int count;
    } cases[] = {
        {"0a 1B c", 8, "0A 1B ", 2}, {"A1B2D3", 1, "A1 ", 3}, {" f F09", 8, "FF 09 ", 2},
        {"0102", -1, "", 2},         {"", 8, "", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        unsigned char out[8] = {};
        // Goes in as the room in out and comes back as the number of whole bytes in the text, even
        // if fewer were stored: A1B2D3 with room for 1 stores A1 and reports 3. Spaces may split a
        // pair, and a single digit at the end is dropped.
        int count = c.capacity;
        ByteVectorBase::HexStrToByteBuf(c.text, out, &count);
        EXPECT_EQ(count, c.count);
        EXPECT_EQ(ByteVectorBase(out, std::min(count, c.capacity)).ToString(), c.stored);
        // Without a target the call only counts, whatever count held before.
        ByteVectorBase::HexStrToByteBuf(c.text, nullptr, &count);
        EXPECT_EQ(count, c.count);
    }
    EXPECT_TRUE(ByteVector(static_cast<const char*>(nullptr)).empty());
}

TEST(ByteVectorBase, RendersWhatFits) {
    const ByteVector v = Hex("0102030405060708090A0B0C0D0E0F1011FF");
    const std::string line = " 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10";
    const struct {
        // Includes the closing NUL. Each byte takes three characters, so 7 holds two bytes and 49
        // a line of 16. The pretty form needs one more for its line break: the 17th byte fits at
        // 53 instead of 52.
        int capacity;
        std::string plain;
        std::string pretty;
    } cases[] = {
        {-1, "", ""},
        {3, "", ""},
        {7, " 01 02", " 01 02"},
        {49, line, line},
        {52, line + " 11", line},
        {53, line + " 11", line + "\n 11"},
        {55, line + " 11 FF", line + "\n 11"},
        {100, line + " 11 FF", line + "\n 11 FF"},
    };
    const auto render = [&](auto member, int capacity) {
        // At least one character, because a capacity of -1 would turn into a huge size.
        std::string out(static_cast<std::size_t>(std::max(capacity, 1)), '\0');
        int written = capacity;
        (v.*member)(out.data(), &written);
        const std::string text = out.c_str();
        // The count is left as it was when not even one byte fits; otherwise it is the text length
        // plus the NUL.
        EXPECT_EQ(written, text.empty() ? capacity : static_cast<int>(text.size()) + 1);
        return text;
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.capacity);
        EXPECT_EQ(render(&ByteVectorBase::GetString, c.capacity), c.plain);
        EXPECT_EQ(render(&ByteVectorBase::GetPrettyString, c.capacity), c.pretty);
    }

    std::ostringstream stream;
    stream << ByteVectorBase(16, v);
    EXPECT_EQ(stream.str(), "11 FF ");
    EXPECT_EQ(ByteVectorBase(16, v).ToWString(), L"11 FF ");
}

TEST(ByteVectorBase, ViewsAndCopies) {
    const ByteVector v = Hex("F00120");
    // The sum is kept in one byte: F0 + 01 + 20 is 0x111, which leaves 0x11.
    EXPECT_EQ(v.Sum(), 0x11);
    EXPECT_EQ(v.Min(), 0x01);
    EXPECT_EQ(v.Max(), 0xF0);
    // An offset at the end, before the start or far beyond gives a view without a pointer.
    for (int offset : {3, -1, INT_MAX})
        EXPECT_EQ(ByteVectorBase(offset, v).begin(), nullptr);

    const struct {
        int capacity;
        int copied;
    } cases[] = {{8, 3}, {2, 2}, {-1, 0}};
    for (const auto& c : cases) {
        unsigned char out[8] = {};
        // Room on the way in, bytes copied on the way out; a negative room comes back as 0.
        int capacity = c.capacity;
        EXPECT_EQ(v.GetByteBuffer(out, &capacity), c.copied);
        EXPECT_EQ(capacity, c.copied);
        EXPECT_EQ(ByteVectorBase(out, c.copied), v.substr(0, c.copied));
    }
}
