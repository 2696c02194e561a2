#include "Platform/VexLoggerFactory.h"

#include "Platform/LogConfigurator.h"
#include "Platform/VexLoggerInternal.h"

#include <exception>
#include <memory>

IVexLogger* CVexLoggerFactory::CreateVexLogger(const char* directory, const char* component) try {
    auto logger = std::make_unique<CVexLoggerInternal>(directory, component);
    if (!logger->IsInitialized())
        return nullptr;
    if (logger->IsActivated() && !LogConfigurator::IsLogEnabled())
        LogConfigurator::SetUserConsent(true, LogConfigurator::GetUserConsent(),
                                        LogConfigurator::IsUserPrompted());
    return logger.release();
} catch (const std::exception&) {
    return nullptr;
}

void CVexLoggerFactory::DestroyVexLogger(IVexLogger* logger) {
    delete logger;
}
