// The files in the install directory that name other hosts: those that are asked through their agents, and those that
// are managed through a CIM server. One host a line; "#" begins a comment.
//
//     10.1.2.3:23334                                  # its name
//     [fe80::2]:23334                                 # its name
//     10.1.2.5, 5988, user, name space, its name, password
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "RmCim.h"
#include "common/HostLines.h"
#include "common/Lines.h"

// ---- Lines. The four readers of hbahosts.lst differ on purpose, as their callers rely on what each makes of odd
// lines:
//
// - ParseHostEntry, to find hosts: takes a name that begins with a digit, too; a port that no agent can have is none.
// - ParseListedHost, to show them: takes addresses alone, and leaves them as they stand, port included.
// - CRM_ParseHostFileEntry, to change lines: takes any port; of "10.0.5 # name" the whole line is the address.
// - ParseHostNameAndIP, for reports: takes any port; a name right behind the address ("10.0.0.5#name") is not seen.

struct HostEntry {
    std::string address;
    uint16_t port;
};
// As discovery reads hbahosts.lst.
std::optional<HostEntry> ParseHostEntry(std::string_view line, uint16_t defaultPort);

struct ListedHost {
    std::string address;  // as it stands in the line, port included
    std::string hostName;
};
// As HBADisc_GetOOBHostList lists it.
std::optional<ListedHost> ParseListedHost(std::string_view line);

// Into the table of the management library, in place of a host with the same address.
enum class CimHostChange { Added, Replaced, Unchanged, Refused };
CimHostChange AddOrReplaceCimHost(const CIMCredentials& host);

// ---- Files. We replace them as a whole; others may rewrite them in place while they hold the lock.

struct HostsFileKind {
    const char *name, *lock;
};
extern const HostsFileKind OOB_HOSTS_FILE, CIM_HOSTS_FILE;

// Nothing when there is no such file.
std::optional<Lines> ReadHostsFile(const HostsFileKind& kind);
// The same, after whoever is changing it. Where the lock cannot be had it goes without.
std::optional<Lines> ReadHostsFileUnderLock(const HostsFileKind& kind);

// Has the lines changed by edit, which returns whether there is something to write. Whoever changes a file holds its
// lock, which all processes share. False when nothing was written; the file is then as it was.
bool EditHostsFile(const HostsFileKind& kind, const std::function<bool(Lines& lines)>& edit);
