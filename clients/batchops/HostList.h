// The hosts of a job with their ports, both in the order of their names.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "boe.h"
#include "common/Threads.h"

struct CBoeHbaInfo {
    HBA_NAME hbaAddress;
    HBA_NAME proxyAddress;
    bool isGlobal;  // for driver parameters

    bool operator<(const CBoeHbaInfo& other) const { return hbaAddress < other.hbaAddress; }
};

// During a phase it belongs to the one worker that took it.
class CBoeHost {
public:
    explicit CBoeHost(std::string name) : m_HostName(std::move(name)) {}

    const std::string& GetHostName() const { return m_HostName; }
    bool IsLocal() const { return m_HostName == BOE_LOCAL_HOST; }
    const std::set<CBoeHbaInfo>& GetHostData() const { return m_HostData; }  // never empty in a list
    void AddHbaEntry(const CBoeHbaInfo& port) { m_HostData.insert(port); }   // the first of a name stays

    void VoidDownload() { m_Void = true; }  // for the rest of the job
    bool DoDownload() const { return !m_Void; }

    std::optional<RM_STATUS> copyStatus;  // of the last attempt to bring it the job's file; none: it lacks that

private:
    std::string m_HostName;
    std::set<CBoeHbaInfo> m_HostData;
    bool m_Void = false;
};

// Hosts are only added between phases. The workers share one cursor, so each host goes to one of them.
class CBOEHostList {
public:
    void AddHostEntry(const BOE_BATCH_ARG& port);  // and the port to it
    CBoeHost* GetHostEntry(const std::string& name);
    size_t GetCount();

    void SelectFirstEntry();
    CBoeHost* GetNextEntry();  // null at the end

private:
    using Hosts = std::map<std::string, CBoeHost>;

    CRizThreadLock m_Lock;
    Hosts m_Hosts;
    Hosts::iterator m_Cursor = m_Hosts.end();
};
