// The card object's lists of its certificates, keys and data, by application and access.
#pragma once

#include "IAS/SRC/Card/CardObjects.h"

#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace IAS {

struct ObjectLists {
    template <typename Object>
    using List = std::vector<std::shared_ptr<Object>>;
    // A list that isn't there hasn't been read.
    template <typename Object>
    using Lists = std::map<std::pair<int, AccessClass>, List<Object>>;

    Lists<IPrivateKey> privateKeys;
    Lists<IPublicKey> publicKeys;
    Lists<ICertificate> certificates;
    Lists<IDataObject> dataObjects;
};

} // namespace IAS
