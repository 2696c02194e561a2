#include "DialogBridge/Biometry/BioLib.h"

#include "Platform/config_file.h"
#include "Platform/dyn.h"

#include <cstdint>
#include <stdexcept>
#include <utility>

namespace {

using Units = std::vector<std::shared_ptr<BioUnit>>;

struct Information {
    char* name;
    char* manufacturer;
    std::uint32_t sensorSubType;
    std::uint32_t capabilities;
    std::uint32_t formatMaskCapture;
    std::uint32_t formatMaskExtract;
};

// A loaded plug-in and its entry points.
struct PluginParams {
    void* library = nullptr;
    int (*enumUnits)(unsigned** units, unsigned* count) = nullptr;
    int (*getInfo)(unsigned unit, Information* information) = nullptr;
    int (*connect)(unsigned unit, unsigned, long, long) = nullptr;
    int (*disconnect)(unsigned unit) = nullptr;
    int (*cancel)(unsigned unit) = nullptr;
    int (*capture)(unsigned unit, unsigned, unsigned, unsigned char**, unsigned*,
                   unsigned*) = nullptr;
    int (*extract)(unsigned unit, unsigned, unsigned, unsigned char*, unsigned, unsigned,
                   unsigned char**, unsigned*, unsigned*) = nullptr;
    int (*free)(void* memory) = nullptr;

    PluginParams() = default;
    ~PluginParams() { SYS_dyn_CloseLibrary(&library); }
    PluginParams(const PluginParams&) = delete;
    PluginParams& operator=(const PluginParams&) = delete;

    bool Load(const std::string& path) {
        // The loader takes an empty path for the running program.
        return !path.empty() && SYS_dyn_LoadLibrary(&library, path.c_str()) == 0 &&
               Bind(enumUnits, "VBioEnumUnits") && Bind(getInfo, "VBioGetInfo") &&
               Bind(connect, "VBioConnect") && Bind(disconnect, "VBioDisconnect") &&
               Bind(cancel, "VBioCancel") && Bind(capture, "VBioSensorCaptureSample") &&
               Bind(extract, "VBioExtractSample") && Bind(free, "VBioFree");
    }

private:
    template <typename Function>
    bool Bind(Function*& function, const char* name) {
        void* address = nullptr;
        const bool isFound = SYS_dyn_GetAddress(&library, &address, name) == 0;
        function = reinterpret_cast<Function*>(address);
        return isFound;
    }
};

// Memory that a plug-in gave.
template <typename T>
using PluginMemory = std::unique_ptr<T, int (*)(void*)>;

class BioUnitImpl : public BioUnit {
public:
    BioUnitImpl(std::shared_ptr<PluginParams> plugin, unsigned unit)
        : m_plugin(std::move(plugin)), m_unit(unit) {
        if (m_plugin->getInfo(m_unit, &m_information) != 0)
            throw std::runtime_error("VBioGetInfo failed");
        const PluginMemory<char> name(m_information.name, m_plugin->free);
        const PluginMemory<char> manufacturer(m_information.manufacturer, m_plugin->free);
        m_name = name ? name.get() : "";
        m_manufacturer = manufacturer ? manufacturer.get() : "";
    }

    std::string manufacturer() const override { return m_manufacturer; }
    std::string name() const override { return m_name; }
    unsigned sensorSubType() const override { return m_information.sensorSubType; }
    unsigned capabilities() const override { return m_information.capabilities; }
    unsigned formatMaskCapture() const override { return m_information.formatMaskCapture; }
    unsigned formatMaskExtract() const override { return m_information.formatMaskExtract; }

    int connect(unsigned purpose, long cardHandle, long cardContext) override {
        return m_plugin->connect(m_unit, purpose, cardHandle, cardContext);
    }
    int disconnect() override { return m_plugin->disconnect(m_unit); }
    int cancel() override { return m_plugin->cancel(m_unit); }
    int sensorCaptureSample(unsigned purpose, unsigned format, unsigned char** sample,
                            unsigned* length, unsigned* quality) override {
        return m_plugin->capture(m_unit, purpose, format, sample, length, quality);
    }
    int extractSample(unsigned purpose, unsigned format, unsigned char* sample, unsigned length,
                      unsigned sampleFormat, unsigned char** result, unsigned* resultLength,
                      unsigned* quality) override {
        return m_plugin->extract(m_unit, purpose, format, sample, length, sampleFormat, result,
                                 resultLength, quality);
    }
    int memFree(void* memory) override { return m_plugin->free(memory); }

private:
    const std::shared_ptr<PluginParams> m_plugin;
    const unsigned m_unit;
    Information m_information = {};
    std::string m_name;
    std::string m_manufacturer;
};

void AddUnits(const std::string& library, Units& units) {
    const auto plugin = std::make_shared<PluginParams>();
    unsigned* found = nullptr;
    unsigned count = 0;
    if (!plugin->Load(library) || plugin->enumUnits(&found, &count) != 0 || found == nullptr)
        return;
    const PluginMemory<unsigned> ids(found, plugin->free);
    for (unsigned i = 0; i < count; ++i)
        units.push_back(std::make_shared<BioUnitImpl>(plugin, found[i]));
}

} // namespace

Units BioLib::enumBioUnits() {
    constexpr std::int32_t kSensors = 1;
    const std::string directory = VC::SystemConfigPath("Biometry/Plugins");
    const VC::ConfigHandle settings(SYS_ConfigOpen(directory.c_str()));
    std::vector<std::string> libraries;
    for (const std::string& child : VC::ConfigChildren(settings.get())) {
        const VC::ConfigHandle plugin(SYS_ConfigOpen((directory + "/" + child).c_str()));
        if ((VC::ConfigInt(plugin.get(), "Type") & kSensors) != 0)
            libraries.push_back(VC::ConfigText(plugin.get(), "Name"));
    }
    return enumBioUnits(libraries.data(), static_cast<int>(libraries.size()));
}

Units BioLib::enumBioUnits(const std::string* libraries, int count) {
    Units units;
    for (int i = 0; i < count; ++i)
        AddUnits(libraries[i], units);
    return units;
}
