#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/Switches.h"

namespace IAS {

VlmCard::Private::Private(VlmCard& card, std::shared_ptr<VlmTerminal> terminal,
                          const std::vector<VC::ByteVector>& aids, bool isContactless,
                          const CardServices& services)
    : owner(card), session(std::move(terminal), aids, isContactless, services.passwords),
      objects(services.objects), keyContainers(session), keys(owner, session) {
    for (const CApplicationTemplate& application : session.applications()) {
        const int index = static_cast<int>(cias.size());
        try {
            cias.push_back(std::make_unique<Cia>(owner, session, objects, index, application));
        } catch (const VC::CardFrameworkException&) {
            // The card describes it in a way that can't be read.
        }
    }
    VC::Require(!cias.empty(), VC::ExcFormatNotSupported);
}

Cia& VlmCard::Private::WithInfo(int cia) {
    Cia& wanted = At(cia);
    wanted.SetUpInfo();
    return wanted;
}

Cia& VlmCard::Private::SetUp(int cia) {
    Cia& wanted = At(cia);
    wanted.SetUp();
    return wanted;
}

int VlmCard::Private::FindDefaultCia() {
    const int count = owner.numCia();
    for (int cia = 0; cia < count; ++cia)
        SetUp(cia);
    // Several applications may list the global PIN.
    for (int cia = count - 1; cia >= 0 && CardSwitches::defaultCiaWithGlobalPin(); --cia) {
        if (At(cia).hasGlobalPin())
            return cia;
    }
    const VC::ByteVector defaultPin("AD00");
    for (int cia = 0; cia < count; ++cia) {
        if (At(cia).authentication(defaultPin) != nullptr)
            return cia;
    }
    return 0;
}

void VlmCard::Private::Reset() {
    lists = {};
    keyContainers.Reset();
    keys.Reset();
    facts.Reset();
    for (const std::unique_ptr<Cia>& cia : cias)
        cia->Reset();
    defaultCia = -1;
    session.Reset();
}

} // namespace IAS
