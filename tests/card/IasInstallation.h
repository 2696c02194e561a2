// The settings of a machine whose programs use the IAS test card through the PKCS#11 library.
#pragma once

#include "TestSupport.h"

#include <string>

namespace test {

// Only for this process and those that it starts, from the construction to the end of the object. The
// directory is made, and stays.
class IasInstallation {
public:
    // `module` is the path of the token module.
    IasInstallation(const std::string& directory, const std::string& module);

private:
    const ScopedEnv m_path;
    const ScopedEnv m_systemPath;
};

} // namespace test
