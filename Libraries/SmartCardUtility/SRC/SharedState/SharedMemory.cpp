#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"

namespace SCU {

SharedMemory::SharedMemory(const std::string& name, int length) {
    try {
        Connect(name, length);
    } catch (const VC::CardFrameworkException&) {
    }
}

void SharedMemory::Connect(const std::string& name, int length) {
    Disconnect();
    m_name = name;
    m_handle.reset(SYS_shm_get(name.c_str()));
    if (m_handle != nullptr) {
        SCU_TRACE(DEBUG, "\t\tSharedMemory                 -> SYS_shm_get(\"" << name << "\")");
    } else {
        m_handle.reset(SYS_shm_create(name.c_str(), length));
        SCU_TRACE(DEBUG, "\t\tSharedMemory                 -> SYS_shm_create(\""
                             << name << "\", size=0x" << std::hex << length << ")");
    }
    if (m_handle == nullptr)
        throw SharingException(
            "Unable to get shared memory. SYS_shm_create()/SYS_shm_get() failed.");
    m_data = static_cast<unsigned char*>(SYS_shm_open(m_handle.get()));
    m_length = SYS_shm_length(m_handle.get());
}

bool SharedMemory::Renew() {
    if (!IsOpen() || SYS_shm_is_current(m_handle.get()) != 0)
        return false;
    const int length = m_length;
    try {
        Connect(std::string(m_name), length);
    } catch (const VC::CardFrameworkException&) {
        // It stays unconnected.
    }
    return true;
}

void SharedMemory::Disconnect() {
    if (!IsOpen())
        return;
    m_data = nullptr;
    m_length = 0;
    m_handle.reset();
    SCU_TRACE(DEBUG, "\t\tSharedMemory                 -> SYS_shm_delete(\"" << m_name << "\")");
}

void SharedMemory::CheckIfOpen() const {
    if (!IsOpen())
        throw VC::CardFrameworkException("Shared memory is not opened.");
}

unsigned char* SharedMemory::GetBuffer(int offset) const {
    CheckIfOpen();
    if (offset >= 0 && offset < m_length)
        return m_data + offset;
    SCU_TRACE(ERROR, "!!!!!!\t\tSharedMemory                 -> GetBuffer(\""
                         << offset << "\") : Index out of Bound");
    return nullptr;
}

} // namespace SCU
