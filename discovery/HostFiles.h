// The files in the install directory that list remote hosts: one for hosts with a management agent, and one for hosts
// with a CIM server. Each line describes a host, and "#" begins a comment. Examples:
//
//     10.1.2.3:23334                                  # host name
//     [fe80::2]:23334                                 # host name
//     10.1.2.5, 5988, user, name space, host name, password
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
// Four functions read lines of hbahosts.lst. They treat unusual lines differently, because other programs rely on each
// result:
//
// - ParseHostEntry() finds hosts for discovery. It also accepts a host name that begins with a digit. It replaces a TCP
//   port that no agent can have by the default port.
// - ParseListedHost() lists hosts for users. It accepts only addresses, and returns them unchanged, with the TCP port.
// - CRM_ParseHostFileEntry() changes lines. It accepts any TCP port. For "10.0.5 # name", it returns the whole line as
//   the address.
// - ParseHostNameAndIP() writes reports. It accepts any TCP port. It ignores a host name that follows the address
//   without a space, as in "10.0.0.5#name".

struct HostEntry {
    std::string address;
    uint16_t port;
};
// Parses a line of hbahosts.lst for discovery. Returns nothing if the line names no host.
std::optional<HostEntry> ParseHostEntry(std::string_view line, uint16_t defaultPort);

struct ListedHost {
    std::string address;  // the text of the line, with the TCP port
    std::string hostName;
};
// Parses a line of hbahosts.lst for HBADisc_GetOOBHostList(). Returns nothing if the line contains no address.
std::optional<ListedHost> ParseListedHost(std::string_view line);

// Adds a host to the CIM table of the management library. It replaces an entry with the same address.
enum class CimHostChange { Added, Replaced, Unchanged, Refused };
CimHostChange AddOrReplaceCimHost(const CIMCredentials& host);

// ---- Files
//
// We always replace a file as a whole. Other programs may overwrite it in place while they hold its lock.

struct HostsFileKind {
    const char *name, *lock;
};
extern const HostsFileKind OOB_HOSTS_FILE, CIM_HOSTS_FILE;

// Returns the lines of the file, or nothing if it cannot be read.
std::optional<Lines> ReadHostsFile(const HostsFileKind& kind);
// Like ReadHostsFile(), but waits until nobody is changing the file. If the lock is not available, it reads the file
// without the lock.
std::optional<Lines> ReadHostsFileUnderLock(const HostsFileKind& kind);

// Reads the file, calls `edit` to change its lines, and writes them if `edit` returns true. Holds the lock of the file,
// which all processes respect. Returns false if nothing was written; the file is then unchanged.
bool EditHostsFile(const HostsFileKind& kind, const std::function<bool(Lines& lines)>& edit);
