// The rules by which a Fibre Channel port has a capability or not. They are for capabilities that have a name.
#pragma once

#include <optional>

#include "rmapi/adapters/inventory/Inventory.h"

// What the rules look at. Each thing is asked of the port at most once, however many rules want it. An answer that
// rests on something that could not be told does not count: failure() tells why. One that rests on product data which
// the adapter refuses counts for now.
class PortFacts {
public:
    explicit PortFacts(const HbaPort& port) : port(port) {}

    uint32_t family();
    const PciIds& ids() { return take(m_ids, &HbaPort::Ids); }
    const PortVpd& vpd()
    {
        const PortVpd& vpd = take(m_vpd, &HbaPort::Vpd);
        m_isProvisional |= &vpd != port.m_Vpd.getIfCached();
        return vpd;
    }
    const KdlDrvInfo& driver() { return take(m_driver, &HbaPort::DriverInfo); }
    bool hasDriverFeature(uint64_t feature);
    // question(board) asks the adapter itself, and gives its status.
    template <typename SendCommand>
    bool supportsCommand(SendCommand sendCommand)
    {
        bool isSupported;
        if (const RM_STATUS failed = checkCommandSupport(isSupported, [&] { return sendCommand(port.m_BoardNum); }))
            m_failure = failed;
        return isSupported;
    }

    RM_STATUS failure() const { return m_failure; }
    bool isCacheable() const { return !m_failure && !m_isProvisional; }
    void startRule()
    {
        m_failure = RM_STATUS_OK;
        m_isProvisional = false;
    }

    const HbaPort& port;

private:
    template <typename T>
    const T& take(std::optional<ReadResult<T>>& answer, ReadResult<T> (HbaPort::*ask)() const)
    {
        static const T UNKNOWN{};
        if (!answer)
            answer = (port.*ask)();
        if (*answer)
            return **answer;
        m_failure = answer->status;
        return UNKNOWN;
    }

    std::optional<ReadResult<uint32_t>> m_family;
    std::optional<ReadResult<PciIds>> m_ids;
    std::optional<ReadResult<PortVpd>> m_vpd;
    std::optional<ReadResult<KdlDrvInfo>> m_driver;
    RM_STATUS m_failure = RM_STATUS_OK;
    bool m_isProvisional = false;
};

// Tags below 100: 0, 1 or 2.
uint8_t SearchCommonHbaFeatureList(PortFacts& facts, uint32_t tag);
// The others: 0 or 1. Some ask the adapter; the caller holds the port's m_CommandLock.
uint8_t SearchSpecialHbaFeatureList(PortFacts& facts, uint32_t tag);
