// For tests of driver parameters.
#pragma once

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>

#include "common/Files.h"
#include "common/Settings.h"
#include "rmapi/config/driver/DriverParams.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestFolder.h"

inline constexpr char MODPROBE_FILE[] = "/etc/modprobe.d/riz-frfc.conf";

class DriverParamsTest : public StartedAdapterTest {
protected:
    DriverParamsTest()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        createConfigFiles();
    }

    // Both configuration files of the driver, empty.
    static void createConfigFiles()
    {
        std::filesystem::remove(FRFC_CONF_FILE);
        std::filesystem::create_symlink("frfc/frfc.conf", FRFC_CONF_FILE);
        write(FRFC_CONF_FILE, "");
        write(MODPROBE_FILE, "");
    }

    // Drivers up to version 7 have another configuration file.
    static void setDriverVersion(const char* version)
    {
        for (int i = 0; i < store().portCount(); ++i)
            strcpy(store().port(i)->driverVersion, version);
    }

    // The value in the running driver.
    static uint32_t readCurrentValue(const sim::Port& port, const std::string& name)
    {
        RM_DriverParam params[MAX_DRIVER_PARAMS];
        uint32_t count = 0;
        EXPECT_EQ(GetCfgParamUnix(port->board, {}, params, &count), 0u);
        RM_DriverParam* end = params + count;
        const auto* param = std::find_if(params, end, [&](const RM_DriverParam& each) { return each.name == name; });
        return param == end ? ~0u : param->current;
    }

    static void write(const char* path, std::string_view content) { ASSERT_TRUE(replaceFile(path, content, 0644)); }
};
