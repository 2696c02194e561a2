// The fingerprint sensors of the machine, one list for the process.
#pragma once

#include <memory>
#include <vector>

class BioUnit;

namespace IAS {

// From any thread. Looks for them at the first call and with `refresh`; fails as
// BioLib::enumBioUnits does, and the list stays as it was.
std::vector<std::shared_ptr<BioUnit>> BioUnits(bool refresh);

} // namespace IAS
