/*
 * Checks how the modules named in the configuration are loaded, started and unloaded. A test
 * writes one section for each module, and the modules are copies of one test library under
 * different file names. They report to AnswerForModule in this program, which notes the call under
 * the function and file name and returns what the test has prepared.
 */
#include "TestSupport.h"
#include "TokenModule/token_module.h"
#include "p11mux/base/internal_error.h"
#include "p11mux/slots/token_modules.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <map>

namespace {

using Names = std::vector<std::string>;

// By function: which modules were asked, and what some answer.
std::map<std::string, Names> g_calls;
// A missing entry reads as 0, which is CKR_OK, so a test names only the failures. Nothing clears
// these maps, and the exact lists of calls below hold for a process that runs a single test.
std::map<std::string, std::map<std::string, CK_RV>> g_answers;
std::map<std::string, CK_VERSION> g_versions;

class TokenModulesTest : public ::testing::Test {
protected:
    // Makes a section of each text, in the order of their names.
    void Configure(const Names& sections) {
        // Comes first because create_directory makes only the last level of a path, so p11mux must
        // exist by then.
        test::WriteFile(m_root / "p11mux/conf", "");
        char name = 'a';
        for (const std::string& text : sections) {
            const std::string section = m_root / "p11mux/" + name++;
            std::filesystem::create_directory(section);
            test::WriteFile(section + "/conf", text);
        }
    }

    // The settings of a module, whose library is made when missing.
    std::string Module(const std::string& name) {
        std::filesystem::copy_file(TOKEN_MODULE, m_root / name,
                                   std::filesystem::copy_options::skip_existing);
        return "Name: " + m_root / name + "\nType: test\nState: 1\n";
    }

    // RTLD_NOLOAD gives a handle only for a library that is already loaded. That handle counts as
    // one more use, so dlclose has to give it back.
    bool IsLoaded(const std::string& name) {
        void* library = dlopen((m_root / name).c_str(), RTLD_NOW | RTLD_NOLOAD);
        return library != nullptr && dlclose(library) == 0;
    }

    test::TempDir m_root;
    test::ScopedEnv m_path{"VC_PATH", m_root.Path()};
    // Declared last and so destroyed first, while the directory and the variable still exist.
    TokenModules m_modules;
};

} // namespace

// Needs its plain name and default visibility so that the loaded copies can find it in the
// program.
extern "C" __attribute__((visibility("default"))) CK_RV
AnswerForModule(const char* path, const char* function, CK_VERSION* version) {
    const std::string name = std::filesystem::path(path).filename();
    g_calls[function].push_back(name);
    if (version != nullptr)
        *version = g_versions.count(name) != 0 ? g_versions[name] : TOKEN_API_VERSION;
    return g_answers[function][name];
}

namespace {

TEST_F(TokenModulesTest, PassesOverModulesThatFail) {
    g_versions["newer"] = {1, 1};
    g_answers["TOK_Initialize"]["broken"] = CKR_DEVICE_ERROR;
    const std::string off = Module("off");
    // The first five lack the state, the type, the name or the library, and libm loads but is no
    // token module. "good" is listed twice and must be started once.
    Configure({
        off.substr(0, off.find("State")) + "State: 0\n",
        off.substr(0, off.find("State")),
        "Name: " + m_root / "off" + "\nState: 1\n",
        "Type: test\nState: 1\n",
        "Name: /nowhere\nType: test\nState: 1\n",
        "Name: libm.so.6\nType: test\nState: 1\n",
        Module("newer"),
        Module("broken"),
        Module("good"),
        Module("good"),
        Module("last"),
    });
    ASSERT_EQ(m_modules.InitializeTokenDlls(), CKR_OK);
    EXPECT_EQ(g_calls["TOK_Initialize"], (Names{"newer", "broken", "good", "last"}));
    EXPECT_EQ(m_modules.Handles().size(), 2U);
    for (const char* name : {"off", "newer", "broken"})
        EXPECT_FALSE(IsLoaded(name)) << name;

    EXPECT_EQ(m_modules.FinalizeTokenDlls(), CKR_OK);
    // "newer" was started before its version was refused, so it is finalised too, and ahead of the
    // others. "broken" never started and gets no such call.
    EXPECT_EQ(g_calls["TOK_Finalize"], (Names{"newer", "good", "last"}));
    EXPECT_FALSE(IsLoaded("good"));
}

TEST_F(TokenModulesTest, PutsTheGenericModuleBehindAnother) {
    Configure({Module("libp15token.so"), Module("a"), Module("b")});
    ASSERT_EQ(m_modules.InitializeTokenDlls(), CKR_OK);
    m_modules.FinalizeTokenDlls();
    // The generic module moves back by one place only, not to the end.
    EXPECT_EQ(g_calls["TOK_Finalize"], (Names{"a", "libp15token.so", "b"}));
}

TEST_F(TokenModulesTest, LoadsFifteenAtMost) {
    Names sections;
    // Sixteen modules are configured, one more than may be loaded.
    for (char name = 'a'; name < 'a' + 16; ++name)
        sections.push_back(Module({name}));
    Configure(sections);
    ASSERT_EQ(m_modules.InitializeTokenDlls(), CKR_OK);
    EXPECT_EQ(g_calls["TOK_Initialize"].size(), 15U);
    m_modules.FinalizeTokenDlls();
}

TEST_F(TokenModulesTest, UnloadsAllAlthoughSomeFail) {
    g_answers["TOK_Finalize"] = {{"a", CKR_DEVICE_ERROR}, {"b", CKR_DEVICE_REMOVED}};
    Configure({Module("a"), Module("b"), Module("c")});
    ASSERT_EQ(m_modules.InitializeTokenDlls(), CKR_OK);
    // The first error is returned, and that of "b" does not replace it.
    EXPECT_EQ(m_modules.FinalizeTokenDlls(), CKR_DEVICE_ERROR);
    EXPECT_EQ(g_calls["TOK_Finalize"], (Names{"a", "b", "c"}));
    EXPECT_TRUE(m_modules.Handles().empty());
    EXPECT_FALSE(IsLoaded("a") || IsLoaded("b") || IsLoaded("c"));
}

TEST_F(TokenModulesTest, TellsWhyThereIsNone) {
    // The three steps get further each time: no configuration, one without sections, and one whose
    // only module cannot be loaded.
    EXPECT_EQ(m_modules.InitializeTokenDlls(), CKR_FUNCTION_FAILED);
    EXPECT_EQ(g_ulInternalError, kConfigurationMissing);
    Configure({});
    EXPECT_EQ(m_modules.InitializeTokenDlls(), CKR_FUNCTION_FAILED);
    EXPECT_EQ(g_ulInternalError, kConfigurationIncomplete);
    Configure({"Name: /nowhere\nType: test\nState: 1\n"});
    EXPECT_EQ(m_modules.InitializeTokenDlls(), CKR_GENERAL_ERROR);
    EXPECT_EQ(g_ulInternalError, kModuleNotLoaded);
}

} // namespace
