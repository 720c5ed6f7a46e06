// The dump directory of a test: empty at first, and without preferences.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "common/Files.h"
#include "common/Settings.h"

constexpr HBA_NAME HERE{};

class DumpFiles {
protected:
    using Names = std::vector<std::string>;

    DumpFiles()
    {
        getInstallDirPath(gInstallDir);
        getOptDirPath(gOptDir);
        initDirPaths();
        std::filesystem::remove(PREF_SETTINGS_FILE);
        clearDumps();
    }

    static std::string pathOf(const std::string& name) { return std::string(DUMP_PATH_DEFAULT) + "/" + name; }
    static void clearDumps()
    {
        for (const std::string& name : files())
            std::filesystem::remove_all(pathOf(name));
    }
    static Names files(const std::string& ending = "")
    {
        Names names = directoryEntries(DUMP_PATH_DEFAULT);
        std::erase_if(names, [&](const std::string& name) { return !name.ends_with(ending); });
        std::ranges::sort(names);
        return names;
    }
    // Of all files, by time: ".dmp.txt".
    static std::string extensions()
    {
        std::string all;
        for (const std::string& name : files())
            all += name.substr(name.rfind('.'));
        return all;
    }
    static std::string contentOf(const std::string& name)
    {
        std::string content;
        EXPECT_TRUE(readWholeFile(pathOf(name).c_str(), content)) << name;
        return content;
    }
    static std::string theFile(const std::string& ending)
    {
        const Names names = files(ending);
        EXPECT_EQ(names.size(), 1u) << ending;
        return names.empty() ? "" : contentOf(names[0]);
    }
    static void plant(const std::string& name, const std::string& content = "")
    {
        std::ofstream(pathOf(name)) << content;
    }
};

// Whether the texts stand in it, in this order.
inline testing::AssertionResult hasInOrder(const std::string& text, const std::vector<std::string>& parts)
{
    size_t at = 0;
    for (const std::string& part : parts)
        if ((at = text.find(part, at)) == text.npos)
            return testing::AssertionFailure() << "\"" << part << "\" does not follow in\n" << text.substr(0, 6000);
    return testing::AssertionSuccess();
}
