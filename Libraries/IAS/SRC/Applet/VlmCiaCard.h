// The commands to an opened IAS card, which survive that other programs select something else or
// reset it.
#pragma once

#include "IAS/SRC/Commands/CiaCard.h"

#include <memory>

namespace IAS {

class VlmAppletSelector;

// As long as nothing protects the commands, the first of a transaction, selections aside, that the
// card refuses is sent once more if the card had left its applet, and so is one that met a
// reset; never one that may have cost a try of a PIN, nor a security operation after a reset: its
// caller selects the key again. A channel mends itself.
class VlmCiaCard : public CCiaCard {
public:
    VlmCiaCard() = default;
    explicit VlmCiaCard(CTerminal& terminal) : CCiaCard(terminal) {}
    VlmCiaCard(const VlmCiaCard&) = delete;
    VlmCiaCard& operator=(const VlmCiaCard&) = delete;

    // Without one nothing is sent again.
    void setAppletSelector(const std::shared_ptr<VlmAppletSelector>& selector);

    CCardResponse send(const CCardCommand& command) const override;
    CCardResponse sendReceive(const CCardCommand& command) const override;
    CCardResponse sendReceive(const CCardCommand& command, int le) const override;
    void onBeginTransaction() override;

private:
    template <typename Send>
    CCardResponse SendAgain(const CCardCommand& command, Send send) const;
    void ForgetSelection() const;

    std::shared_ptr<VlmAppletSelector> m_selector;
    // How many commands the terminal had sent when the transaction began, or after the selections
    // that it began with.
    mutable unsigned long m_startCount = 0;
};

} // namespace IAS
