// The files of one module, which several processes read and change at the same time.
#pragma once

#include "text_archive.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>

namespace testtoken {

// Failures of the file system are thrown as std::exception.
class SharedFiles {
public:
    explicit SharedFiles(std::string directory);
    ~SharedFiles();
    SharedFiles(const SharedFiles&) = delete;
    SharedFiles& operator=(const SharedFiles&) = delete;

    // Another number after each change of a file, whoever made it. Costs no system call.
    std::uint64_t Version() const { return m_version->load(std::memory_order_acquire); }

    bool Has(const std::string& name) const;

    // The value that a file holds, see TextReader.
    template <typename T>
    T Read(const std::string& name) const {
        return FromText<T>(ReadText(name));
    }

    // Lets the function change the value in a file, which is a new one where there is no file.
    // Others see the old value or the new, and wait with changes of their own. An exception leaves
    // the file alone.
    template <typename T>
    void Change(const std::string& name, const std::function<void(T&)>& change) {
        ChangeText(name, [&](const std::string& text) {
            T value = FromText<T>(text);
            change(value);
            return ToText(value);
        });
    }

private:
    std::string ReadText(const std::string& name) const;
    void ChangeText(const std::string& name,
                    const std::function<std::string(const std::string& text)>& change);

    std::string m_directory;
    std::atomic<std::uint64_t>* m_version;
};

} // namespace testtoken
