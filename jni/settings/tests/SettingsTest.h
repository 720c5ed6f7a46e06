// Fixture for tests of natives that read and write settings
#pragma once

#include <gmock/gmock.h>

#include <filesystem>

#include "common/Files.h"
#include "common/Settings.h"
#include "jni/support/JniSupportStatus.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/FullDisk.h"
#include "simulation/testing/JavaTest.h"

class SettingsTest : public LoadedJavaTest {
protected:
    static std::string readContent(const char* path)
    {
        std::string content;
        return readWholeFile(path, content) ? content : "(no file)";
    }
    static std::string readValue(const char* path, const char* key)
    {
        char value[256];
        return getKeyValue(path, key, value, sizeof value) == RM_STATUS_OK ? value : "(no key)";
    }
    // Returns the scripts and commands that the product has started since the last call of this function.
    static std::string takeStartedScripts()
    {
        const std::string started = readContent(sim::STARTED_SCRIPTS_FILE);
        EXPECT_EQ(truncate(sim::STARTED_SCRIPTS_FILE, 0), 0);
        return started;
    }

    // Calls a native while the file is too large to be read.
    static Java callNativeWithUnreadableFile(const char* native, const Java& argument, const char* file)
    {
        const auto size = std::filesystem::file_size(file);
        std::filesystem::resize_file(file, MAX_FILE_SIZE + 1);
        const Java result = callNative(native, {argument});
        std::filesystem::resize_file(file, size);
        return result;
    }

    // Lets each Java method that the native calls throw an exception in turn. The native must then change neither the
    // files nor the services. The last call has no exception, and must succeed.
    static void testChangeWithJavaExceptions(const char* native, const Java& argument, std::vector<const char*> files)
    {
        const auto readState = [&] {
            std::string state = readContent(sim::STARTED_SCRIPTS_FILE);
            for (const char* path : files)
                state += readContent(path);
            return state;
        };
        const std::string before = readState();
        const auto expectNoChange = [&](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
            EXPECT_EQ(readState(), before) << failedCall;
        };
        EXPECT_EQ(repeatWithEachJavaCallFailing([&] { return callNative(native, {argument}); }, expectNoChange),
                  RM_STATUS_OK);
        EXPECT_NE(readState(), before);
    }
};
