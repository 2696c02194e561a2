// The module for PKCS#15 cards: the classes that it puts in the place of the generic ones.
#include "TokenPKCS15/Classes/TokCrypto_PKCS15.h"
#include "TokenPKCS15/Classes/tokinterface_PKCS15.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"

namespace {

class CTokFactory_PKCS15 : public CTokFactory {
    std::unique_ptr<CTokInterface> NewToken() override {
        return std::make_unique<CTokenInterface_PKCS15>();
    }
    std::unique_ptr<CTokCrypto> NewCrypto() override {
        return std::make_unique<CTokCrypto_PKCS15>();
    }
};

} // namespace

std::unique_ptr<CTokFactory> NewTokFactory() {
    return std::make_unique<CTokFactory_PKCS15>();
}
