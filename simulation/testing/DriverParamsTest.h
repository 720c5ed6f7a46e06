// The fixture of tests that read or change driver parameters.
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

    // Creates both configuration files of the driver without any content. As on a host with the driver, FRFC_CONF_FILE
    // is a link to a file in the folder frfc.
    static void createConfigFiles()
    {
        std::filesystem::remove(FRFC_CONF_FILE);
        std::filesystem::create_symlink("frfc/frfc.conf", FRFC_CONF_FILE);
        write(FRFC_CONF_FILE, "");
        write(MODPROBE_FILE, "");
    }

    // Sets the driver version of all ports. Drivers up to version 7 use FRFC_CONF_FILE, and later drivers use
    // MODPROBE_FILE.
    static void setDriverVersion(const char* version)
    {
        for (int i = 0; i < simulatedAdapters().portCount(); ++i)
            strcpy(simulatedAdapters().port(i)->driverVersion, version);
    }

    // Returns the value that the running driver uses, or ~0 if the driver does not have this parameter.
    static uint32_t readCurrentValue(const sim::Port& port, const std::string& name)
    {
        RM_DriverParam params[MAX_DRIVER_PARAMS];
        uint32_t count = 0;
        EXPECT_EQ(GetCfgParamUnix(port->board, {}, params, &count), RM_STATUS_OK);
        RM_DriverParam* end = params + count;
        const auto* param = std::find_if(params, end, [&](const RM_DriverParam& each) { return each.name == name; });
        return param == end ? ~0u : param->current;
    }

    static void write(const char* path, std::string_view content) { ASSERT_TRUE(replaceFile(path, content, 0644)); }
};
