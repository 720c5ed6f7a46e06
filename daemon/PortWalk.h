// The library's walk over its ports. It keeps all others waiting until it has come to its end, so it always does.
#pragma once

#include "hbadisc.h"

class PortWalk {
public:
    PortWalk() : m_count(HBADisc_GetFirstHbaV3(&m_port)), m_found(m_count > 0) {}
    PortWalk(const PortWalk&) = delete;
    PortWalk& operator=(const PortWalk&) = delete;
    ~PortWalk()
    {
        while (m_found)
            next();
    }

    int count() const { return m_count; }
    explicit operator bool() const { return m_found; }  // false: at the end
    const hba_discovery_info_V3& operator*() const { return m_port; }
    void next() { m_found = HBADisc_GetNextHbaV3(&m_port) != 0; }

private:
    hba_discovery_info_V3 m_port{};
    int m_count;
    bool m_found;
};
