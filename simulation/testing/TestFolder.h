// A temporary folder for the files of a test, and functions that read files.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <string>

#include "common/Files.h"

inline std::string readFileContent(const std::string& path)
{
    std::string content;
    EXPECT_TRUE(readWholeFile(path.c_str(), content)) << path;
    return content;
}

class TestFolder {
public:
    TestFolder()
    {
        m_path = std::filesystem::temp_directory_path() / "test.XXXXXX";
        if (!mkdtemp(m_path.data()))
            abort();
    }
    ~TestFolder() { std::filesystem::remove_all(m_path); }
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    std::string path(const std::string& name) const { return m_path + "/" + name; }

    // Creates the file or replaces its content. Returns the path of the file.
    std::string write(const std::string& name, std::string_view content) const
    {
        EXPECT_TRUE(replaceFile(path(name).c_str(), content, 0644));
        return path(name);
    }
    std::string read(const std::string& name) const { return readFileContent(path(name)); }

private:
    std::string m_path;
};
