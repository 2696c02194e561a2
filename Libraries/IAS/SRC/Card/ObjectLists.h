// The card object's lists of its certificates, keys and data, by application and access.
#pragma once

#include "IAS/SRC/Card/CardObjects.h"
#include "IAS/SRC/CardInformation/CioCertificate.h"
#include "IAS/SRC/CardInformation/CioDataContainer.h"
#include "IAS/SRC/CardInformation/CioPrivateKey.h"
#include "IAS/SRC/CardInformation/CioPublicKey.h"

#include <map>
#include <memory>
#include <tuple>
#include <utility>
#include <vector>

namespace IAS {

// Which object stands for the records of each kind.
template <typename Record>
struct ObjectOf;
template <>
struct ObjectOf<CCioCertificate> {
    using Type = ICertificate;
};
template <>
struct ObjectOf<CCioDataContainer> {
    using Type = IDataObject;
};
template <>
struct ObjectOf<CCioPublicKey> {
    using Type = IPublicKey;
};
template <>
struct ObjectOf<CCioPrivateKey> {
    using Type = IPrivateKey;
};

// The list that the object for a record is in.
inline AccessClass AccessOf(const CCioObject& record) {
    return (record.flags() & CCioObject::Private) != 0 ? ACCESS_PRIVATE : ACCESS_PUBLIC;
}

template <typename Record>
using ObjectsOf = std::vector<std::shared_ptr<typename ObjectOf<Record>::Type>>;

struct ObjectLists {
    // A list that isn't there hasn't been read.
    template <typename Record>
    using Lists = std::map<std::pair<int, AccessClass>, ObjectsOf<Record>>;

    template <typename Record>
    Lists<Record>& Of() {
        return std::get<Lists<Record>>(all);
    }

    std::tuple<Lists<CCioPrivateKey>, Lists<CCioPublicKey>, Lists<CCioCertificate>,
               Lists<CCioDataContainer>>
        all;
};

} // namespace IAS
