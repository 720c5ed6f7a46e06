#include "rmapi/config/names/WwnCalls.h"

#include <memory>
#include <mutex>

#include "common/ProcessWide.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/names/WwnManager.h"

namespace {

// Owns the CRizWWNMgmt of this process. It is created at the first use, and again at the first use after
// stopAndRemove(). The functions below keep a shared pointer to it during a call, so that it is not deleted before the
// call has finished.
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
        if (const std::shared_ptr<CRizWWNMgmt> manager = findManager())
            manager->Stop();
    }

    void stopAndRemove()
    {
        stopThreads();
        const std::lock_guard lock(m_mutex);
        m_manager.reset();
    }

private:
    std::shared_ptr<CRizWWNMgmt> findManager()
    {
        const std::lock_guard lock(m_mutex);
        return m_manager;
    }

    std::mutex m_mutex;
    std::shared_ptr<CRizWWNMgmt> m_manager;
};

// A forked child needs its own manager, because it has no copies of the manager's threads.
ProcessWide<MainManager, AfterFork::Recreate> gMainWWNMgmt;

}  // namespace

static std::shared_ptr<CRizWWNMgmt> getMainWWNMgmt()
{
    // When the process ends or the library is unloaded, only the threads of the manager are stopped. The manager itself
    // is not deleted, because other threads may still be using it.
    static const struct Stopper {
        ~Stopper() { gMainWWNMgmt.get().stopThreads(); }
    } stopper;
    return gMainWWNMgmt.get().manager();
}

void stopWWNMgmt()
{
    gMainWWNMgmt.get().stopAndRemove();
}

static RM_STATUS checkNameManagement(const HBA_NAME& port)
{
    if (hasFeature(port, FEATURE_COMSTAR))
        return RM_STATUS_ERROR_TARGET_MODE;
    return lacksFeature(port, FEATURE_CHANGEWWN) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

RM_STATUS _IntWWNMgmtAvailable(HBA_NAME port, uint32_t* version)
{
    if (lacksFeature(port, FEATURE_CHANGEWWN))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return getMainWWNMgmt()->WWNMgmtAvailable(port, version);
}

RM_STATUS _IntWWNMgmtGetCapability(HBA_NAME port, uint32_t* capability)
{
    const RM_STATUS refusal = checkNameManagement(port);
    return refusal ? refusal : getMainWWNMgmt()->WWNMgmtGetCapability(port, capability);
}

RM_STATUS _IntWWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status)
{
    const RM_STATUS refusal = checkNameManagement(port);
    return refusal ? refusal : getMainWWNMgmt()->WWNMgmtRead(port, kind, wwpn, wwnn, status);
}

RM_STATUS _IntWWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    const RM_STATUS refusal = checkNameManagement(port);
    return refusal ? refusal : getMainWWNMgmt()->WWNMgmtChange(port, wwpn, wwnn, kind, status);
}

RM_STATUS _IntWWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    const RM_STATUS refusal = checkNameManagement(port);
    return refusal ? refusal : getMainWWNMgmt()->WWNMgmtRestore(port, kind, status);
}
