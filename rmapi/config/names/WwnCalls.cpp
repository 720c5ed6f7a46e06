#include "rmapi/config/names/WwnCalls.h"

#include <memory>
#include <mutex>

#include "common/ProcessWide.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/names/WwnManager.h"

namespace {

// Owns the only CRizWWNMgmt object of this process. Callers receive a shared pointer. So if another thread calls
// stopAndRemoveManager(), the object is not deleted before their calls have finished.
class MainManager {
public:
    // Returns the object. Creates it if it does not exist yet, or if stopAndRemoveManager() has removed it.
    std::shared_ptr<CRizWWNMgmt> getOrCreateManager()
    {
        const std::lock_guard lock(m_mutex);
        if (!m_manager)
            m_manager = std::make_shared<CRizWWNMgmt>();
        return m_manager;
    }

    void stopManagerThreads()
    {
        if (const std::shared_ptr<CRizWWNMgmt> manager = findManager())
            manager->Stop();
    }

    void stopAndRemoveManager()
    {
        stopManagerThreads();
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

static std::shared_ptr<CRizWWNMgmt> getOrCreateWwnManager()
{
    // When the process ends or the library is unloaded, this object stops the threads of the manager. It does not
    // delete the manager, because other threads may still be using it.
    static const struct Stopper {
        ~Stopper() { gMainWWNMgmt.get().stopManagerThreads(); }
    } stopper;
    return gMainWWNMgmt.get().getOrCreateManager();
}

void stopAndRemoveWwnManager()
{
    gMainWWNMgmt.get().stopAndRemoveManager();
}

// Checks whether the port supports the management of its names. If it does not, the functions below neither change nor
// read the names.
static RM_STATUS checkWwnManagementSupport(const HBA_NAME& port)
{
    if (hasFeature(port, FEATURE_COMSTAR))
        return RM_STATUS_ERROR_TARGET_MODE;
    return lacksFeature(port, FEATURE_CHANGEWWN) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

// Checks whether the names of the port can be managed. If they can, and `version` is not null, also returns the version
// of the name management.
RM_STATUS _IntWWNMgmtAvailable(HBA_NAME port, uint32_t* version)
{
    if (lacksFeature(port, FEATURE_CHANGEWWN))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return getOrCreateWwnManager()->WWNMgmtAvailable(port, version);
}

RM_STATUS _IntWWNMgmtGetCapability(HBA_NAME port, uint32_t* capability)
{
    const RM_STATUS refusal = checkWwnManagementSupport(port);
    return refusal ? refusal : getOrCreateWwnManager()->WWNMgmtGetCapability(port, capability);
}

RM_STATUS _IntWWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status)
{
    const RM_STATUS refusal = checkWwnManagementSupport(port);
    return refusal ? refusal : getOrCreateWwnManager()->WWNMgmtRead(port, kind, wwpn, wwnn, status);
}

RM_STATUS _IntWWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    const RM_STATUS refusal = checkWwnManagementSupport(port);
    return refusal ? refusal : getOrCreateWwnManager()->WWNMgmtChange(port, wwpn, wwnn, kind, status);
}

RM_STATUS _IntWWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    const RM_STATUS refusal = checkWwnManagementSupport(port);
    return refusal ? refusal : getOrCreateWwnManager()->WWNMgmtRestore(port, kind, status);
}
