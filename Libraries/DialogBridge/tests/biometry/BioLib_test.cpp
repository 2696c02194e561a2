/*
 * Loads test plugins through BioLib in two ways: enumBioUnits without arguments finds them by the
 * conf files below VC_SYSTEM_PATH, and with a path it takes that library. BIO_UNITS sets how many
 * sensors the plugin reports. The tests then check that libraries stay loaded just as long as
 * units need them and that the plugin's count of allocations returns to zero.
 */
#include "DialogBridge/Biometry/BioLib.h"

#include "TestSupport.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <stdexcept>

namespace {

bool IsLoaded(const char* library) {
    // RTLD_NOLOAD loads nothing, but a handle found this way counts as a further reference.
    // Without the dlclose the question itself would keep the library loaded.
    void* const handle = dlopen(library, RTLD_LAZY | RTLD_NOLOAD);
    if (handle != nullptr)
        dlclose(handle);
    return handle != nullptr;
}

class BioLibrary : public testing::Test {
protected:
    // Plugins add up within a test: each section has its own directory, and earlier ones stay.
    void AddPlugin(const std::string& section, const std::string& settings) {
        test::WriteFile(m_root / "Biometry/Plugins/conf", "");
        test::WriteFile(m_root / "Biometry/Plugins/" + section + "/conf", settings);
    }

    const test::TempDir m_root;
    const test::ScopedEnv m_path{"VC_SYSTEM_PATH", m_root.Path()};
    const test::ScopedEnv m_two{"BIO_UNITS", "2"};
};

} // namespace

TEST_F(BioLibrary, FindsTheSensorsOfUsablePlugins) {
    EXPECT_TRUE(BioLib::enumBioUnits().empty());
    const std::string plugin = std::string("Name: ") + BIO_PLUGIN + "\n";
    AddPlugin("not for capture", plugin + "Type: 2\n");
    AddPlugin("without type", plugin);
    AddPlugin("without name", "Type: 1\n");
    AddPlugin("missing", "Name: /no/such/library\nType: 1\n");
    AddPlugin("broken", std::string("Name: ") + BROKEN_BIO_PLUGIN + "\nType: 1\n");
    EXPECT_TRUE(BioLib::enumBioUnits().empty());
    EXPECT_FALSE(IsLoaded(BIO_PLUGIN));
    EXPECT_FALSE(IsLoaded(BROKEN_BIO_PLUGIN));

    AddPlugin("good", plugin + "Type: 3\n");
    auto units = BioLib::enumBioUnits();
    ASSERT_EQ(units.size(), 2U);
    // The remaining unit alone must keep the library loaded, or the call of name below would run
    // into unloaded code.
    units.erase(units.begin());
    EXPECT_TRUE(IsLoaded(BIO_PLUGIN));
    EXPECT_EQ(units[0]->name(), "second");
    units.clear();
    EXPECT_FALSE(IsLoaded(BIO_PLUGIN));
}

TEST_F(BioLibrary, PassesEverythingOnAndGivesMemoryBack) {
    // Holds the library for the whole test, so that its counter survives the units and can still
    // be asked at the end.
    const test::LoadedLibrary plugin(BIO_PLUGIN);
    const std::string library = BIO_PLUGIN;
    const auto unit = BioLib::enumBioUnits(&library, 1).at(0);
    EXPECT_EQ(unit->name(), "first");
    EXPECT_EQ(unit->manufacturer(), "maker");
    EXPECT_EQ(unit->sensorSubType(), 10U);
    EXPECT_EQ(unit->capabilities(), 2U);
    EXPECT_EQ(unit->formatMaskCapture(), 3U);
    EXPECT_EQ(unit->formatMaskExtract(), 4U);

    unsigned char* sample = nullptr;
    unsigned char* extract = nullptr;
    unsigned length = 0;
    unsigned quality = 0;
    // 10 * 1000 + 1 * 100 + 2 * 10 + 3: unit 10 and the three arguments in their order.
    EXPECT_EQ(unit->connect(1, 2, 3), 10123);
    EXPECT_EQ(unit->disconnect(), 110);
    EXPECT_EQ(unit->cancel(), 210);
    EXPECT_EQ(unit->sensorCaptureSample(2, 1, &sample, &length, &quality), 1021);
    EXPECT_EQ(quality, 99U);
    EXPECT_EQ(unit->extractSample(1, 2, sample, length, 3, &extract, &length, &quality), 10123);
    EXPECT_EQ(std::string(extract, extract + length), "sample");
    EXPECT_EQ(quality, 98U);
    EXPECT_EQ(unit->memFree(sample), 0);
    EXPECT_EQ(unit->memFree(extract), 0);
    EXPECT_EQ(plugin.Find<int()>("Allocated")(), 0);

    // Four sensors include the broken number 13. By then the others may have handed out texts, and
    // these must be given back in spite of the exception.
    const test::ScopedEnv withBroken("BIO_UNITS", "4");
    EXPECT_THROW(BioLib::enumBioUnits(&library, 1), std::runtime_error);
    EXPECT_EQ(plugin.Find<int()>("Allocated")(), 0);
}
