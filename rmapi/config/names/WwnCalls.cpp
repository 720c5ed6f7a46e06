#include "rmapi/config/names/WwnCalls.h"

#include <memory>
#include <mutex>

#include "common/ProcessWide.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/names/WwnManager.h"

namespace {

// The manager, made at its first use after each start. Who is in a call keeps his own alive.
class MainManager {
public:
    std::shared_ptr<CRizWWNMgmt> manager()
    {
        const std::lock_guard lock(m_mutex);
        if (!m_manager)
            m_manager = std::make_shared<CRizWWNMgmt>();
        return m_manager;
    }

    void stopThreads()
    {
        if (const std::shared_ptr<CRizWWNMgmt> manager = present())
            manager->Stop();
    }

    void end()
    {
        stopThreads();
        const std::lock_guard lock(m_mutex);
        m_manager.reset();
    }

private:
    std::shared_ptr<CRizWWNMgmt> present()
    {
        const std::lock_guard lock(m_mutex);
        return m_manager;
    }

    std::mutex m_mutex;
    std::shared_ptr<CRizWWNMgmt> m_manager;
};

// A child has none of its threads.
ProcessWide<MainManager, AfterFork::Recreate> gMainWWNMgmt;

}  // namespace

static std::shared_ptr<CRizWWNMgmt> mainWWNMgmt()
{
    // Only its threads end with the process or the library: other threads may still ask it then.
    static const struct Stopper {
        ~Stopper() { gMainWWNMgmt.get().stopThreads(); }
    } stopper;
    return gMainWWNMgmt.get().manager();
}

void stopWWNMgmt()
{
    gMainWWNMgmt.get().end();
}

static RM_STATUS checkPort(const HBA_NAME& port)
{
    if (hasFeature(port, FEATURE_COMSTAR))
        return RM_STATUS_ERROR_TARGET_MODE;
    return lacksFeature(port, FEATURE_CHANGEWWN) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

RM_STATUS _IntWWNMgmtAvailable(HBA_NAME port, uint32_t* version)
{
    if (lacksFeature(port, FEATURE_CHANGEWWN))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return mainWWNMgmt()->WWNMgmtAvailable(port, version);
}

RM_STATUS _IntWWNMgmtGetCapability(HBA_NAME port, uint32_t* capability)
{
    const RM_STATUS refused = checkPort(port);
    return refused ? refused : mainWWNMgmt()->WWNMgmtGetCapability(port, capability);
}

RM_STATUS _IntWWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status)
{
    const RM_STATUS refused = checkPort(port);
    return refused ? refused : mainWWNMgmt()->WWNMgmtRead(port, kind, wwpn, wwnn, status);
}

RM_STATUS _IntWWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    const RM_STATUS refused = checkPort(port);
    return refused ? refused : mainWWNMgmt()->WWNMgmtChange(port, wwpn, wwnn, kind, status);
}

RM_STATUS _IntWWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    const RM_STATUS refused = checkPort(port);
    return refused ? refused : mainWWNMgmt()->WWNMgmtRestore(port, kind, status);
}
