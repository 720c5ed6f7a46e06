// Creates the configuration files of the adapter driver. Drivers up to version 7 read /etc/frfc.conf. Later drivers
// read a file in /etc/modprobe.d. A simulated host has both files.
#include <filesystem>
#include <string>

#include "simulation/adapters/Control.h"
#include "simulation/simhost/Setup.h"

namespace sim {
namespace {

// Creates /etc/frfc.conf, and a file in /etc/modprobe.d. This code runs on the simulated host, which has its own /etc.
void createDriverConfigFiles()
{
    std::string lines = "int frfc_log_verbose = 0x0;\nint frfc_lun_queue_depth = 30;\nint frfc_nodev_tmo = 30;\n";
    for (int board = 0; board < Store::get()->portCount(); ++board) {
        const std::string key = "int frfc" + std::to_string(board);
        // For a single port, the value -1 means that the port uses the value of all ports.
        lines += key + "_automap = 1;\n" + key + "_fcp_bind_method = 2;\n" + key + "_nodev_tmo = -1;\n";
    }
    createWritableFolder("/etc/frfc");
    writeFile("/etc/frfc/frfc.conf", lines, 0644);
    std::filesystem::remove("/etc/frfc.conf");
    std::filesystem::create_symlink("frfc/frfc.conf", "/etc/frfc.conf");

    createWritableFolder("/etc/modprobe.d");
    writeFile("/etc/modprobe.d/riz-frfc.conf",
              "# Dovove frfc options\noptions frfc frfc_log_verbose=0x0 frfc_lun_queue_depth=30\n", 0644);
}

// Creates the configuration files of the driver when the simulated host gets its ports. The files contain the settings
// of all ports, so they are created only once, and not for each port.
const OnChange portsCreated([](Port& port, Change change) {
    const bool isFirstPort = port.index() == 0;
    if (change == Change::Created && isFirstPort)
        createDriverConfigFiles();
});

}  // namespace
}  // namespace sim
