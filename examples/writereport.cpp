// writereport csv|xml FILE [HOST...]: writes a report about the adapters, ports, targets and LUNs of all hosts.
//
// The report covers this host and the remote hosts in the host list (hbahosts.lst). The named hosts are added to this
// list, and stay in it.
#include <cstdio>
#include <cstring>
#include <fstream>
#include <string>

#include "Ports.h"
#include "RmApi.h"
#include "Texts.h"

// Reads the name of a remote host. Returns an empty text if the host does not reply.
static std::string readHostName(RM_IP_INFO address)
{
    HBA_NAME host;
    if (RM_AddOOBAddressToLookupTable(&host, address) != RM_STATUS_OK)
        return "";
    const Attributes server(RM_GetServerAttributes, host, {});
    const std::string name = server.status() == RM_STATUS_OK ? server.text(ServerHostName) : "";
    return name.substr(0, name.find_first_of(" \t\r\n"));  // a line break would begin a new line in the host list
}

// Appends the line "ADDRESS # NAME" to the host list, unless the list already contains the address.
static bool addLineToHostList(const std::string& address, const std::string& name)
{
    char directory[256] = "";
    RM_GetAppInstallDirA(directory, sizeof directory);
    const std::string path = std::string(directory) + "hbahosts.lst";
    std::ifstream list(path);
    bool endsWithLineBreak = true;
    for (std::string line; std::getline(list, line);) {
        // The line contains the address if it begins with the address, and then ends or continues with one of these
        // characters. strchr() also finds the NUL at the end of the line.
        if (line.starts_with(address) && strchr(" \t:#", line[address.size()]))
            return true;
        endsWithLineBreak = !list.eof();
    }
    std::ofstream file(path, std::ios::app);
    file << (endsWithLineBreak ? "" : "\n") << address << " # " << name << std::endl;
    return bool(file);
}

static bool addToHostList(const char* host)
{
    RM_IP_INFO info{};
    char text[64];
    if (RM_RemoteOOBHostAddrV2(host, DEFAULT_OOB_PORT, &info) != RM_STATUS_OK || !RM_IPtoStrA(&info, text))
        return false;
    const std::string address = info.flags & RM_IP_V6 ? "[" + std::string(text) + "]" : text;
    const std::string name = readHostName(info);

    int32_t lock;  // every program that changes the host list must hold this lock
    if (RM_OpenGlobalLock("hbahost_lock", &lock) != RM_STATUS_OK)
        return false;
    const bool isListed =
        RM_GetGlobalLock(lock) == RM_STATUS_OK && addLineToHostList(address, name.empty() ? host : name);
    RM_ReleaseGlobalLock(lock);
    RM_CloseGlobalLock(lock);
    return isListed;
}

static bool addHostsAndWriteSanReport(bool asXml, const char* file, char** hosts)
{
    for (; *hosts; ++hosts) {
        if (!addToHostList(*hosts)) {
            fprintf(stderr, "writereport: cannot add %s to the host list\n", *hosts);
            return false;
        }
    }
    const RM_STATUS status = RM_GenerateSANReport(file, asXml ? 1 : 0);
    if (status != RM_STATUS_OK)
        fprintf(stderr, "writereport: cannot write %s: %s\n", file, statusText(status).c_str());
    return status == RM_STATUS_OK;
}

int main(int count, char** arguments)
{
    const std::string format = count > 2 ? arguments[1] : "";
    if (format != "csv" && format != "xml") {
        fprintf(stderr, "usage: writereport csv|xml FILE [HOST...]\n");
        return 2;
    }
    const bool isWritten = startManagementLibrary("writereport") &&
                           addHostsAndWriteSanReport(format == "xml", arguments[2], arguments + 3);
    RM_ExitLib();
    return isWritten ? 0 : 1;
}
