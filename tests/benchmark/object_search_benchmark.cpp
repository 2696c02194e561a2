/*
 * Measures a search by label among 500 objects of a fake token, which the object table has read
 * beforehand. FullTable fills the token, opens the table and runs one search without a template,
 * which must find them all. The timed rounds share that table and repeat the search for a single
 * object.
 */
#include "Benchmark.h"
#include "FakeToken.h"
#include "p11mux/objects/memshare.h"
#include "p11mux/objects/object_search.h"
#include "p11mux/objects/objtable.h"

#include <memory>
#include <stdexcept>
#include <string>

namespace {

using test::FakeToken;

constexpr CK_ULONG kObjectCount = 500;

// A token with many objects, all of which the table has read.
struct FullTable {
    // Declared before the table, which keeps its address and so must be destroyed first.
    CSharedMemory shared{{"benchmark", "", "", ""}};
    CObjectTable objects{1, FakeToken::Module(), &shared};

    FullTable() {
        const CK_OBJECT_CLASS data = CKO_DATA;
        // Labels run from "0" to "499", and every second object is private.
        for (CK_ULONG i = 0; i < kObjectCount; ++i)
            FakeToken::Instance().Add(
                {{CKA_CLASS, {reinterpret_cast<const char*>(&data), sizeof data}},
                 {CKA_PRIVATE, std::string(1, static_cast<char>(i % 2))},
                 {CKA_LABEL, std::to_string(i)}});
        shared.InitializeTable();
        objects.SetTableAccess(true);
        if (Count(nullptr, 0) != kObjectCount)
            throw std::runtime_error("the search misses objects");
    }

    CK_ULONG Count(const CK_ATTRIBUTE* attributes, CK_ULONG attributeCount) {
        ObjectSearch search;
        objects.SetFindTemplate(attributes, attributeCount, &search);
        CK_ULONG count = 0;
        CK_OBJECT_HANDLE handle = 0;
        while (objects.RetrieveObject(search, &handle) == CKR_OK && handle != 0)
            ++count;
        return count;
    }
};

const benchmark::Measurement one("find one of 500 PKCS#11 objects", [] {
    return [table = std::make_shared<FullTable>()] {
        char label[] = "499";
        // The length 3 leaves out the terminating null, which isn't part of the stored label.
        const CK_ATTRIBUTE wanted{CKA_LABEL, label, 3};
        if (table->Count(&wanted, 1) != 1)
            throw std::runtime_error("not found");
    };
});

} // namespace
