// The fixture of tests of the natives that read and write settings.
#pragma once

#include <gmock/gmock.h>

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/FullDisk.h"
#include "simulation/testing/JavaTest.h"

class SettingsTest : public LoadedJavaTest {
protected:
    static std::string contentOf(const char* path)
    {
        std::string content;
        return readWholeFile(path, content) ? content : "(no file)";
    }
    static std::string valueOf(const char* path, const char* key)
    {
        char value[256];
        return getKeyValue(path, key, value, sizeof value) == 0 ? value : "(no key)";
    }
    // The scripts and commands that were run since the last call of this.
    static std::string takeStartedScripts()
    {
        const std::string started = contentOf(sim::STARTED_SCRIPTS_FILE);
        EXPECT_EQ(truncate(sim::STARTED_SCRIPTS_FILE, 0), 0);
        return started;
    }

    // Whichever of its getters throws, the native says so, and the files and services stay as they are.
    static void expectNoChangeWhenJavaThrows(const char* name, const Java& argument, std::vector<const char*> files)
    {
        const auto state = [&] {
            std::string all = contentOf(sim::STARTED_SCRIPTS_FILE);
            for (const char* path : files)
                all += contentOf(path);
            return all;
        };
        const std::string before = state();
        const Java last = runWithEachCallFailing([&] { return callNative(name, {argument}); },
                                                 [&](const std::string& call, const Java& result) {
                                                     EXPECT_EQ(result, 1002) << call;
                                                     EXPECT_EQ(state(), before) << call;
                                                 });
        EXPECT_EQ(last, 0);
        EXPECT_NE(state(), before);
    }
};
