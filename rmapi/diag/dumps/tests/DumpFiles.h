// Access to the dump directory for tests. When a test begins, the directory is empty, and the file with the preferences
// does not exist. So the library keeps the default number of dumps.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "common/Files.h"
#include "common/Settings.h"

constexpr HBA_NAME LOCAL_HOST{};  // the address of this host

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
    // Returns the sorted names of the dump files with this ending.
    static Names listDumpFiles(const std::string& ending = "")
    {
        Names names = listDirectory(DUMP_PATH_DEFAULT);
        std::erase_if(names, [&](const std::string& name) { return !name.ends_with(ending); });
        std::ranges::sort(names);
        return names;
    }
    // Returns the extensions of all dump files as one text, in the order of the file names, such as ".dmp.txt".
    static std::string listExtensions()
    {
        std::string extensions;
        for (const std::string& name : listDumpFiles())
            extensions += name.substr(name.rfind('.'));
        return extensions;
    }
    static std::string readDumpFile(const std::string& name)
    {
        std::string content;
        EXPECT_TRUE(readWholeFile(getDumpPath(name).c_str(), content)) << name;
        return content;
    }
    // Returns the content of the only dump file with this ending. The test fails if no file or more than one file has
    // this ending.
    static std::string readSingleDumpFile(const std::string& ending)
    {
        const Names names = listDumpFiles(ending);
        EXPECT_EQ(names.size(), 1u) << "number of files that end with " << ending;
        return names.empty() ? "" : readDumpFile(names[0]);
    }
    static void writeDumpFile(const std::string& name, const std::string& content = "")
    {
        std::ofstream(getDumpPath(name)) << content;
    }
};

// Checks that the text contains all parts, in this order.
inline testing::AssertionResult hasInOrder(const std::string& text, const std::vector<std::string>& parts)
{
    constexpr size_t MAX_PRINTED_SIZE = 6000;
    size_t position = 0;
    for (const std::string& part : parts) {
        position = text.find(part, position);
        if (position == text.npos)
            return testing::AssertionFailure() << "\"" << part << "\" is missing, or is in the wrong place, in\n"
                                               << text.substr(0, MAX_PRINTED_SIZE);
    }
    return testing::AssertionSuccess();
}
