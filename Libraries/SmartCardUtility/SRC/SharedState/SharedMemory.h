// A named block of memory that all processes of one user share.
#pragma once

#include "Platform/shared_memory.h"

#include <memory>
#include <string>

namespace SCU {

// The block starts as zeros and lives until the last object that is connected to it disconnects.
// Other processes write to it: copy values out and check them. Hold a named lock of the block
// around Connect, Renew, Disconnect and every use of the data.
class SharedMemory {
public:
    SharedMemory() = default;
    // Stays unconnected when the block can't be had.
    SharedMemory(const std::string& name, int length);
    ~SharedMemory() { Disconnect(); }
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    // To be called each time before the data are used, under the block's lock: joins the others
    // again when the system has removed the block, as it does when the user logs out. True then:
    // the data are zeros or what others have written since, or the block isn't open any more.
    bool Renew();

    // Joins the block, whatever its length, or makes it. Throws SharingException.
    void Connect(const std::string& name, int length);
    void Disconnect();

    static bool IsExist(const std::string& name) { return SYS_shm_exist(name.c_str()) != 0; }
    bool IsOpen() const { return m_data != nullptr; }
    void CheckIfOpen() const; // throws VC::CardFrameworkException "Shared memory is not opened."

    const std::string& GetName() const { return m_name; }
    std::string GetUniqueName() const { return m_name; }
    // The bytes that the block really has; 0 when not connected.
    int GetLength() const { return m_length; }
    // For SYS_shm_encrypt and SYS_shm_decrypt. Null when not connected; ends with the connection.
    const SYS_ShmHandle* GetHandle() const { return m_handle.get(); }

    // The address of a byte, null outside of the block. Throws like CheckIfOpen.
    unsigned char* GetBuffer(int offset) const;
    unsigned char* operator[](int offset) const { return GetBuffer(offset); }

private:
    struct Detach {
        void operator()(SYS_ShmHandle* handle) const { SYS_shm_delete(handle); }
    };

    std::string m_name;
    std::unique_ptr<SYS_ShmHandle, Detach> m_handle;
    unsigned char* m_data = nullptr;
    int m_length = 0;
};

} // namespace SCU
