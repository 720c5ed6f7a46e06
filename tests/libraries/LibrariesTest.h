// The fixture of tests that load a library at run time, as other programs do. The tests run for libdudivarid and for
// libadmlocal, which manages only this host.
#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <stdexcept>

#include "LrmApi.h"
#include "RmApi.h"
#include "simulation/testing/AdapterTest.h"

struct LibraryNames {
    const char* library;
    const char* startFunction;
    const char* endFunction;
};

class Library {
public:
    explicit Library(const LibraryNames& names) : m_names(names)
    {
        // Process 1 of a simulated host is simhost. This program is in the folder "bin" of the build.
        const auto build = std::filesystem::read_symlink("/proc/1/exe").parent_path().parent_path();
        m_library = dlopen((build / "lib" / ("lib" + std::string(names.library) + ".so")).c_str(), RTLD_NOW);
        if (!m_library)
            throw std::runtime_error(dlerror());
    }
    ~Library() { dlclose(m_library); }
    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    RM_STATUS start() const { return find<decltype(RM_InitLib)>(m_names.startFunction)(); }
    RM_STATUS end() const { return find<decltype(RM_ExitLib)>(m_names.endFunction)(); }
    // Returns false if the call fails, for example because the library is not started.
    bool canReadAttributes(HBA_NAME port) const
    {
        uint32_t block[2048], size = sizeof block;
        return find<decltype(LRM_GetHBAAttributes)>("LRM_GetHBAAttributes")(
                   port, reinterpret_cast<RM_AttributeBlock*>(block), &size) == RM_STATUS_OK;
    }

    template <typename Function>
    Function* find(const char* name) const
    {
        return reinterpret_cast<Function*>(dlsym(m_library, name));
    }

private:
    const LibraryNames m_names;
    void* m_library;
};

// Returns the function `name` of the loaded library. A test cannot call this function directly, because the test
// program is not linked to the library.
#define LIBRARY_CALL(library, name) (library).find<decltype(name)>(#name)

class LibrariesTest : public AdapterTest, public testing::WithParamInterface<LibraryNames> {
protected:
    const HBA_NAME firstPort = wwpnOf(port(DIREZOV_G5));
};

inline const auto bothLibraries = testing::Values(LibraryNames{"dudivarid", "RM_InitLib", "RM_ExitLib"},
                                                  LibraryNames{"admlocal", "LRM_InitLib", "LRM_ExitLib"});
inline std::string nameOfLibrary(const testing::TestParamInfo<LibraryNames>& info)
{
    return info.param.library;
}
