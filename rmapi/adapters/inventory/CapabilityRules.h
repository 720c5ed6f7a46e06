// The rules that decide which capabilities a Fibre Channel port has. There are rules only for capabilities that have a
// name in RmAttributes.h.
#pragma once

#include <optional>

#include "rmapi/adapters/inventory/Inventory.h"

// Reads the data that the rules need about a port, each kind of data at most once.
//
// If data cannot be read, the result of the rule is invalid, and failure() returns the reason. If the adapter refuses
// to return its product data, the result is valid, but must not be stored, because this can change.
class PortFacts {
public:
    explicit PortFacts(const HbaPort& port) : port(port) {}

    uint32_t family();
    const PciIds& ids() { return getOrRead(m_ids, &HbaPort::GetOrReadPciIds); }
    const PortVpd& vpd()
    {
        const PortVpd& vpd = getOrRead(m_vpd, &HbaPort::GetOrReadVpd);
        // If the adapter refuses to return its product data, GetOrReadVpd() returns an empty record that is not cached.
        const bool isCached = &vpd == port.m_Vpd.getIfCached();
        m_isProvisional |= !isCached;
        return vpd;
    }
    const KdlDrvInfo& driver() { return getOrRead(m_driver, &HbaPort::GetOrReadDriverInfo); }
    bool hasDriverFeature(uint64_t feature);
    // Finds out whether the adapter accepts a command. Calls sendCommand(board), which sends the command and returns
    // its status; see checkSupportBySendingCommand().
    template <typename SendCommand>
    bool acceptsCommand(SendCommand sendCommand)
    {
        bool isSupported;
        if (const RM_STATUS failed =
                checkSupportBySendingCommand(isSupported, [&] { return sendCommand(port.m_BoardNum); }))
            m_failure = failed;
        return isSupported;
    }

    // Returns RM_STATUS_OK if all data for the current capability could be read, otherwise the reason of the failure.
    RM_STATUS failure() const { return m_failure; }
    // Returns false if the result of the current rule may be different at the next call, because something could not be
    // read or can still change.
    bool isCacheable() const { return !m_failure && !m_isProvisional; }
    // Call this function before you evaluate the rule of a capability. It clears the failure of the previous rule.
    void startRule()
    {
        m_failure = RM_STATUS_OK;
        m_isProvisional = false;
    }

    const HbaPort& port;

private:
    template <typename T>
    const T& getOrRead(std::optional<ReadResult<T>>& result, ReadResult<T> (HbaPort::*read)() const)
    {
        static const T UNKNOWN{};
        if (!result)
            result = (port.*read)();
        if (*result)
            return **result;
        m_failure = result->status;
        return UNKNOWN;
    }

    std::optional<ReadResult<uint32_t>> m_family;
    std::optional<ReadResult<PciIds>> m_ids;
    std::optional<ReadResult<PortVpd>> m_vpd;
    std::optional<ReadResult<KdlDrvInfo>> m_driver;
    RM_STATUS m_failure = RM_STATUS_OK;
    bool m_isProvisional = false;  // the result of the current rule must not be stored
};

// Evaluates the rule of a capability whose tag is below 100. Returns 0 if the port does not have the capability, 1 if
// it has, and 2 if it has another form than most ports (see RM_CAPABILITIES).
uint8_t SearchCommonHbaFeatureList(PortFacts& facts, uint32_t tag);
// Evaluates the rule of a capability whose tag is at least 100. Returns 1 or 0. Can send commands to the adapter, so
// the caller must have locked the port's m_CommandLock.
uint8_t SearchSpecialHbaFeatureList(PortFacts& facts, uint32_t tag);
