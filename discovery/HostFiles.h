// The files in the install directory that list remote hosts, one in each line.
//
// hbahosts.lst lists the hosts with a management agent: the address and the TCP port of the agent, and the name of the
// host in a comment:
//
//     10.1.2.3:23334                                  # server7
//     [fe80::2]:23334                                 # server8
//
// tvxhbacimhosts.so is a text file, despite its name. It lists the hosts with a CIM server: address, TCP port, user,
// name space, host name and password:
//
//     10.1.2.5, 5988, root, root/cimv2, server9, secret
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "RmCim.h"
#include "common/HostLines.h"
#include "common/Lines.h"

// ---- Lines
//
// Four functions read lines of hbahosts.lst. Other programs rely on their differences:
//
// - ParseHostEntry() finds hosts for discovery. It also accepts a host name that begins with a digit. It replaces a TCP
//   port that no agent can have by the default port.
// - ParseListedHost() lists hosts for users. It accepts only addresses, and returns them unchanged, with the TCP port.
// - CRM_ParseHostFileEntry() changes lines. It accepts any TCP port. For "10.0.5 # name", it returns the whole line as
//   the address.
// - ParseHostNameAndIP() writes reports. It accepts any TCP port. It ignores the name in "10.0.0.5#name".

struct HostEntry {
    std::string address;
    uint16_t port;
};
// Parses a line of hbahosts.lst for discovery. Returns nothing if the line names no host.
std::optional<HostEntry> ParseHostEntry(std::string_view line, uint16_t defaultPort);

struct ListedHost {
    std::string address;  // the address as it stands in the line, with the TCP port
    std::string hostName;
};
// Parses a line of hbahosts.lst for HBADisc_GetOOBHostList(). Returns nothing if the line contains no address.
std::optional<ListedHost> ParseListedHost(std::string_view line);

enum class CimHostChange { Added, Replaced, Unchanged, Refused };
// Adds a host to the table of CIM hosts in the management library. If the table already contains the address, the
// function replaces the entry.
CimHostChange AddOrReplaceCimHost(const CIMCredentials& host);

// ---- Files
//
// These functions always replace a whole file. But other programs may overwrite a part of the file while they hold its
// lock. If an incomplete file would lead to a wrong result, read the file under its lock.

struct HostListFileKind {
    const char *name, *lock;  // the names of the file and of its global lock
};
extern const HostListFileKind OOB_HOSTS_FILE, CIM_HOSTS_FILE;

// Returns the lines of the file, or nothing if it cannot be read.
std::optional<Lines> ReadHostListFile(const HostListFileKind& kind);
// Like ReadHostListFile(), but waits until nobody is changing the file. If the lock is not available, it reads the file
// without the lock.
std::optional<Lines> ReadHostsFileUnderLock(const HostListFileKind& kind);

// Holds the lock of the file while it reads the file, calls `edit` to change the lines, and writes them if `edit`
// returns true. Returns false if the file has not been changed.
bool EditHostListFile(const HostListFileKind& kind, const std::function<bool(Lines& lines)>& edit);
