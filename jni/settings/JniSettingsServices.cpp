// Starts and stops services with the scripts in the installation folder. Enables and disables services with systemctl.
#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "jni/settings/JniSettings.h"

// Runs a script of the installation folder. The first argument is the name of the script.
static int runScript(const char* installDirectory, std::vector<std::string> arguments)
{
    if (!*installDirectory)
        return -1;  // the management library is not loaded, so the installation folder is unknown
    arguments[0] = installDirectory + ("/scripts/" + arguments[0]);
    return runTrustedScript(arguments);
}

// Restarts the management services and the discovery daemon. Failures of the first two scripts are not reported.
int restartServices()
{
    // With "-g", the first script also stops the discovery daemon. The last script starts this daemon again.
    runScript(DIREZE_INSTALL_DIR, {"stop_vorevuzad.sh", "-g"});
    runScript(DIREZE_INSTALL_DIR, {"start_vorevuzad.sh"});
    return runScript(DIREZE_INSTALL_DIR, {"start_tvxdiscovery.sh"});
}

void restartServicesExceptDiscovery()
{
    char directory[256] = "";
    RM_GetAppInstallDirA(directory, sizeof directory);
    // With "-w", the scripts do not stop or start the discovery daemon. This daemon needs a restart only if the TCP
    // port of the agents has changed. JniSetManagementMode then calls restartServices() instead.
    runScript(directory, {"stop_vorevuzad.sh", "-w"});
    runScript(directory, {"start_vorevuzad.sh", "-w"});
}

void setServiceEnabled(const char* unit, bool isEnabled)
{
    runProgram({"/usr/bin/env", "systemctl", "-q", isEnabled ? "enable" : "disable", unit});
}
