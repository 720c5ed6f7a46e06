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
        m_isForNow |= &vpd != port.m_Vpd.known();
        return vpd;
    }
    const KdlDrvInfo& driver() { return take(m_driver, &HbaPort::Driver); }
    bool driverOffers(uint64_t feature);
    // question(board) asks the adapter itself, and gives its status.
    template <typename Question>
    bool has(Question question)
    {
        bool answer;
        if (const RM_STATUS failed = askWhetherItHas(answer, [&] { return question(port.m_BoardNum); }))
            m_failure = failed;
        return answer;
    }

    RM_STATUS failure() const { return m_failure; }
    bool isLasting() const { return !m_failure && !m_isForNow; }
    void startRule()
    {
        m_failure = RM_STATUS_OK;
        m_isForNow = false;
    }

    const HbaPort& port;

private:
    template <typename T>
    const T& take(std::optional<Answer<T>>& answer, Answer<T> (HbaPort::*ask)() const)
    {
        static const T UNKNOWN{};
        if (!answer)
            answer = (port.*ask)();
        if (*answer)
            return **answer;
        m_failure = answer->status;
        return UNKNOWN;
    }

    std::optional<Answer<uint32_t>> m_family;
    std::optional<Answer<PciIds>> m_ids;
    std::optional<Answer<PortVpd>> m_vpd;
    std::optional<Answer<KdlDrvInfo>> m_driver;
    RM_STATUS m_failure = RM_STATUS_OK;
    bool m_isForNow = false;
};

// Tags below 100: 0, 1 or 2.
uint8_t SearchCommonHbaFeatureList(PortFacts& facts, uint32_t tag);
// The others: 0 or 1. Some ask the adapter; the caller holds the port's m_CommandLock.
uint8_t SearchSpecialHbaFeatureList(PortFacts& facts, uint32_t tag);
