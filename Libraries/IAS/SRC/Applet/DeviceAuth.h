// The channel that a card and this installation open by their own keys.
#pragma once

#include "IAS/SRC/Applet/VlmAppletSelector.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include <functional>
#include <memory>

namespace IAS {

struct DeviceAuth {
    // Not open yet, and an ISmDualAuth, too. Its `establish` makes it the card's channel, with the
    // applet selected. When the installation has no keys for the card it can still go on with
    // a channel that was opened otherwise, by PACE: its establishNoAuth throws "Access conditions
    // not met.", and `save` gives no bytes before there is such a channel.
    std::unique_ptr<CIasSecureMessaging> channel;
    // By which reference a security environment of the card names this installation's key; null
    // without keys.
    CBerTlv keyReference;
};

// What a card tells before it can be authenticated. The card and the selector must outlive the
// channel.
struct DeviceAuthCard {
    CCard& card;
    std::shared_ptr<VlmAppletSelector> selector;
    // The card's file of them; empty when it has none. Asked only when the installation has keys.
    std::function<VC::ByteVector()> entries;
    int firstEntry; // to be tried before the others; from 0 on
    VC::ByteVector serialNumber;
    std::function<VC::ByteVector()> iccSerialNumber; // 8 bytes; asked only when there are keys
};

// By what number cards know this installation's terminals, in certificates, too: 8 bytes that are
// fixed with the build.
VC::ByteVector ifdSn();

// Entries that can't be read or used here are passed over. Only failures of the reader are thrown.
DeviceAuth MakeDeviceAuth(const DeviceAuthCard& card);

} // namespace IAS
