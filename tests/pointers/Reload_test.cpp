// run: simhost --scenario small_host.scn
//
// A program loads, uses and unloads a library in turn.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>

#include "LrmApi.h"
#include "RmApi.h"
#include "common/Files.h"
#include "platform/testing/Actor.h"
#include "platform/testing/AdapterTest.h"

namespace {

class Loaded {
public:
    explicit Loaded(const std::string& name)
    {
        const auto folder = std::filesystem::read_symlink("/proc/1/exe").parent_path().parent_path() / "lib";
        m_library = dlopen((folder / ("lib" + name + ".so")).c_str(), RTLD_NOW);
        if (!m_library)
            throw std::runtime_error(dlerror());
    }
    ~Loaded() { dlclose(m_library); }
    Loaded(const Loaded&) = delete;
    Loaded& operator=(const Loaded&) = delete;

    template <typename Function>
    Function* find(const char* name) const
    {
        return reinterpret_cast<Function*>(dlsym(m_library, name));
    }

private:
    void* m_library;
};

struct Named {
    const char *library, *start, *end;
};

class Reload : public AdapterTest, public testing::WithParamInterface<Named> {
protected:
    static void start(const Loaded& library) { EXPECT_EQ(library.find<decltype(RM_InitLib)>(GetParam().start)(), 0u); }
    void use(const Loaded& library) const
    {
        uint32_t block[2048], size = sizeof block;
        start(library);
        EXPECT_EQ(library.find<decltype(LRM_GetHBAAttributes)>("LRM_GetHBAAttributes")(
                      name, reinterpret_cast<RM_AttributeBlock*>(block), &size),
                  0u);
        EXPECT_EQ(library.find<decltype(RM_ExitLib)>(GetParam().end)(), 0u);
    }

    const HBA_NAME name = nameOf(port(0xE200));
};

}  // namespace

TEST_P(Reload, CostsNoDescriptors)
{
    const auto openFiles = [] { return directoryEntries("/proc/self/fd").size(); };
    Actor program([&] {
        use(Loaded(GetParam().library));
        const size_t afterFirst = openFiles();
        for (int round = 0; round < 3; ++round)
            use(Loaded(GetParam().library));
        EXPECT_EQ(openFiles(), afterFirst);
    });
    EXPECT_TRUE(program.endsWell());
}

TEST_P(Reload, IsSurvivedByRegistrationsForPortEvents)
{
    static std::atomic<bool> isTold;
    const auto registerForIt = [&](const Loaded& library) {
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        const auto tell = [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {
            isTold = true;
            isTold.notify_all();
        };
        void* handle;
        start(library);
        EXPECT_EQ(library.find<decltype(LRM_RegisterForAdapterPortEvents)>("LRM_RegisterForAdapterPortEvents")(
                      tell, name, &type, &handle),
                  0u);
    };
    Actor program([&] {
        registerForIt(Loaded(GetParam().library));
        sim::setTemperature(port(0xE200), 100, true);
        isTold.wait(false);
    });
    EXPECT_TRUE(program.endsWell());
}

INSTANTIATE_TEST_SUITE_P(Of, Reload,
                         testing::Values(Named{"dudivarid", "RM_InitLib", "RM_ExitLib"},
                                         Named{"admlocal", "LRM_InitLib", "LRM_ExitLib"}),
                         [](const auto& info) { return std::string(info.param.library); });
