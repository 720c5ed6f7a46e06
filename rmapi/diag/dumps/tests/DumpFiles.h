// The dump directory of a test: empty at first, and without preferences.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "common/Files.h"
#include "common/Settings.h"

constexpr HBA_NAME LOCAL_HOST{};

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

    static std::string getDumpPath(const std::string& name) { return std::string(DUMP_PATH_DEFAULT) + "/" + name; }
    static void clearDumps()
    {
        for (const std::string& name : listDumpFiles())
            std::filesystem::remove_all(getDumpPath(name));
    }
    static Names listDumpFiles(const std::string& ending = "")
    {
        Names names = listDirectory(DUMP_PATH_DEFAULT);
        std::erase_if(names, [&](const std::string& name) { return !name.ends_with(ending); });
        std::ranges::sort(names);
        return names;
    }
    // Of all files, by time: ".dmp.txt".
    static std::string listExtensions()
    {
        std::string all;
        for (const std::string& name : listDumpFiles())
            all += name.substr(name.rfind('.'));
        return all;
    }
    static std::string readDumpFile(const std::string& name)
    {
        std::string content;
        EXPECT_TRUE(readWholeFile(getDumpPath(name).c_str(), content)) << name;
        return content;
    }
    static std::string readSingleDumpFile(const std::string& ending)
    {
        const Names names = listDumpFiles(ending);
        EXPECT_EQ(names.size(), 1u) << ending;
        return names.empty() ? "" : readDumpFile(names[0]);
    }
    static void writeDumpFile(const std::string& name, const std::string& content = "")
    {
        std::ofstream(getDumpPath(name)) << content;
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
