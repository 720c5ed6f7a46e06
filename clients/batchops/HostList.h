// The list of the hosts of a batch job, with their ports. Hosts are sorted by name, and ports by WWPN.
#pragma once

#include <map>
#include <set>
#include <string>

#include "boe.h"
#include "common/Threads.h"

struct CBoeHbaInfo {
    HBA_NAME hbaAddress;
    HBA_NAME proxyAddress;
    bool isGlobal;  // whether driver parameters are set for all adapters of the host (see BOE_BATCH_ARG::globalFlag)

    bool operator<(const CBoeHbaInfo& other) const { return hbaAddress < other.hbaAddress; }
};

// A host of a batch job, with its ports. Hosts with the same name share one object, in which their ports have different
// values of proxyAddress. During a phase, only one worker thread uses the object, so it needs no lock.
class CBoeHost {
public:
    explicit CBoeHost(std::string name) : m_HostName(std::move(name)) {}

    const std::string& GetHostName() const { return m_HostName; }
    bool IsLocal() const { return m_HostName == BOE_LOCAL_HOST; }
    const std::set<CBoeHbaInfo>& GetHostData() const { return m_HostData; }  // the ports of the host; at least one
    void AddHbaEntry(const CBoeHbaInfo& port) { m_HostData.insert(port); }   // ignores a port that was already added

    void VoidDownload() { m_Void = true; }       // the job skips this host from now on
    bool DoDownload() const { return !m_Void; }  // returns false if the job skips this host

    // The status of the last attempt to copy the firmware file, for each proxyAddress of the ports. An address is
    // missing if the file has not been copied to it yet, or must be copied again.
    std::map<HBA_NAME, RM_STATUS> copyStatus;

private:
    std::string m_HostName;
    std::set<CBoeHbaInfo> m_HostData;
    bool m_Void = false;
};

// The hosts of a job. Hosts are added only between phases. During a phase, all worker threads share one cursor, so that
// each host is processed once.
class CBOEHostList {
public:
    void AddHostEntry(const BOE_BATCH_ARG& port);     // adds the port, and its host if necessary
    CBoeHost* GetHostEntry(const std::string& name);  // null if the list does not contain the host
    size_t GetCount();

    void SelectFirstEntry();   // moves the cursor to the first host
    CBoeHost* GetNextEntry();  // returns the host at the cursor, and moves the cursor to the next host; null at the end

private:
    using Hosts = std::map<std::string, CBoeHost>;

    CRizThreadLock m_Lock;
    Hosts m_Hosts;
    Hosts::iterator m_Cursor = m_Hosts.end();
};
