#include "rmapi/diag/DiagService.h"

#include <pthread.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/ProcessWide.h"
#include "rmapi/adapters/boards/BoardList.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/Runs.h"

// When a process forks, its diagnostic tests and worker threads do not continue in the child process. So the child
// creates a new service, and clears the marks of running tests.
static ProcessWide<CRizDiagnostics, AfterFork::Recreate> gService;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, forgetRunningTests);

// Returns the diagnostics service of this process.
CRizDiagnostics& gMainDiagnostic()
{
    return gService.get();
}

// ---- Finding out which ports support diagnostics

// Older drivers do not report their features, so their type and version decide. The versions are compared as texts:
// version 10 would count as older than version 6.
static bool doesOlderDriverSupportDiagnostics(const KdlDrvInfo& driver)
{
    // The numbers of three types of driver. Two of them support diagnostics only from a certain version on.
    enum { TYPE_WITHOUT_DIAGNOSTICS = 1, TYPE_NEEDING_VERSION_8 = 16, TYPE_NEEDING_VERSION_6 = 17 };
    constexpr uint32_t INTERFACE_WITHOUT_DIAGNOSTICS = 1;
    // For this type, only the version matters. The driver may report any interface level.
    if (driver.driverType == TYPE_NEEDING_VERSION_8)
        return strncmp(driver.driverVersion, "8.0.16.22", sizeof driver.driverVersion) >= 0;
    if (driver.driverType == TYPE_WITHOUT_DIAGNOSTICS || driver.interfaceLevel <= INTERFACE_WITHOUT_DIAGNOSTICS)
        return false;
    return driver.driverType != TYPE_NEEDING_VERSION_6 || strncmp(driver.driverVersion, "6.1", 3) >= 0;
}

static RM_STATUS readDiagnosticsSupport(int board, bool& hasDiagnostics)
{
    constexpr uint32_t FAMILY_WITHOUT_DIAGNOSTICS = 0xF700;  // the model KZ700
    if (AdapterFamily(board) == FAMILY_WITHOUT_DIAGNOSTICS) {
        hasDiagnostics = false;
        return RM_STATUS_OK;
    }
    if (IsDrusselUsingBoardNum(board)) {  // in spite of its name, this function is true for all converged adapters
        hasDiagnostics = true;
        return RM_STATUS_OK;
    }
    // For all other adapters, the driver decides.
    KdlDrvInfo driver;
    if (readDriverAndPortInfo(board, driver) != KDL_OK)
        return RM_STATUS_ERROR_MAILBOX_FAILED;
    hasDiagnostics = driver.version == KDL_DRV_INFO_FEATURES ? (driver.features & KDL_FEATURE_DIAGNOSTICS) != 0
                                                             : doesOlderDriverSupportDiagnostics(driver);
    return RM_STATUS_OK;
}

ReadResult<bool> CRizAdapterDiagnostic::SupportsDiagnostics()
{
    return m_hasDiagnostics.getOrRead(
        [this](bool& hasDiagnostics) { return readDiagnosticsSupport(m_board, hasDiagnostics); });
}

RM_STATUS CRizAdapterDiagnostic::CheckDiagnosticsSupport(RM_STATUS unsupportedStatus)
{
    const ReadResult<bool> hasDiagnostics = SupportsDiagnostics();
    if (!hasDiagnostics)
        return hasDiagnostics.status;
    return *hasDiagnostics ? RM_STATUS_OK : unsupportedStatus;
}

// Creates a queue of tests for each local port. Does nothing if the queues already exist.
RM_STATUS CRizDiagnostics::DiagInit()
try {
    constexpr uint32_t DIAGNOSTICS_VERSION = 4;  // DiagAvailable() returns this number to callers
    std::lock_guard lock(m_queuesLock);
    if (m_queues)
        return RM_STATUS_OK;
    std::vector<uint32_t> boards;
    const RM_STATUS listStatus = listLocalBoards(boards);
    const Queues queues = std::make_shared<std::vector<CRizAdapterDiagnostic>>(boards.size());
    for (size_t i = 0; i < boards.size(); ++i) {
        const int board = int(boards[i]);
        HBA_NAME port{};
        RizGetWwpn(board, &port);  // after a failure, the name stays 0, and no caller finds the queue by it
        CRizAdapterDiagnostic& queue = (*queues)[i];
        queue.SetAdapterAddress(board, port);
        queue.SetDiagVersion(DIAGNOSTICS_VERSION);
    }
    m_queues = queues;
    return listStatus;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_BUFFER_ALLOC;
}

CRizDiagnostics::Queues CRizDiagnostics::GetTestQueues()
{
    std::lock_guard lock(m_queuesLock);
    return m_queues;
}

// Finds the queue of a port. Returns null if the port is unknown.
CRizDiagnostics::Queue CRizDiagnostics::AdapterDiagnosticLookup(HBA_NAME port)
{
    DiagInit();
    const Queues queues = GetTestQueues();
    if (!queues)
        return nullptr;
    const auto found = std::ranges::find(*queues, port, &CRizAdapterDiagnostic::GetAdapterAddress);
    // The result points to one queue, but keeps the whole list of queues alive while the caller uses the result.
    return found == queues->end() ? nullptr : Queue(queues, &*found);
}

// Reads the version of the diagnostics, and checks that the port supports them.
RM_STATUS CRizDiagnostics::DiagAvailable(HBA_NAME port, uint32_t* version)
{
    const Queue queue = AdapterDiagnosticLookup(port);
    if (!queue)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    *version = queue->DiagVersion();
    return queue->CheckDiagnosticsSupport(RM_STATUS_ERROR_NO_DIAGNOSTICS);
}

// ---- The workers

// The main function of a worker thread. Each time QueueDiagnostic() wakes the worker, it runs the waiting tests of all
// queues until none is left.
void CRizDiagnostics::DiagThreadProc(CRizTpThread* thread, void* service)
{
    // This thread must not run signal handlers: a handler that exits the process waits for all workers, and so for this
    // thread.
    blockTerminationSignals();
    // The queues do not change while workers exist, because Stop() ends the workers first.
    const Queues queues = static_cast<CRizDiagnostics*>(service)->GetTestQueues();
    constexpr int WITHOUT_TIME_LIMIT = -1;
    // WaitForSignal() waits until QueueDiagnostic() wakes the worker.
    for (thread->WaitForSignal(WITHOUT_TIME_LIMIT); !thread->Terminated(); thread->WaitForSignal(WITHOUT_TIME_LIMIT)) {
        int hasRunTest = 1;
        while (hasRunTest && !thread->Terminated()) {
            hasRunTest = 0;
            for (CRizAdapterDiagnostic& queue : *queues)
                hasRunTest |= queue.RunNextDiagnostic();
        }
        thread->SetIdle();
    }
}

// Makes the service stop when the process exits. Only the first call registers the exit handler. It must not be earlier
// than the first test, so that the handler runs before those that destroy objects of the test.
static void registerExitHandlerOnce()
{
    [[maybe_unused]] static const int isRegistered = atexit([] {
        UncutWork::forbidNewUninterruptibleWork();
        gMainDiagnostic().Stop();
    });
}

// Returns the number of ports that have tests, including the port of the new test. Its queue does not contain the new
// test yet.
static unsigned countPortsWithTests(std::vector<CRizAdapterDiagnostic>& queues,
                                    const CRizAdapterDiagnostic* queueOfNewTest)
{
    return unsigned(std::ranges::count_if(queues, [&](CRizAdapterDiagnostic& queue) {
        return &queue == queueOfNewTest || queue.HasWaitingOrRunningTest();
    }));
}

RM_STATUS CRizDiagnostics::QueueDiagnostic(std::shared_ptr<CRizDiagBase> test, uint32_t* handle)
{
    constexpr unsigned MAX_WORKERS = 8;
    std::lock_guard lock(m_poolLock);
    const HBA_NAME port = test->GetAdapterAddress();
    const Queue queue = AdapterDiagnosticLookup(port);
    if (!queue)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (const RM_STATUS failed = queue->CheckDiagnosticsSupport(RM_STATUS_ERROR_NO_DIAGNOSTICS))
        return failed;

    registerExitHandlerOnce();
    // Each port with tests needs a worker, but there are at most MAX_WORKERS. The number of workers never decreases,
    // because AdjustThreadCount() would wait until the tests of the surplus workers have ended.
    const unsigned portsWithTests = countPortsWithTests(*GetTestQueues(), queue.get());
    const unsigned workers = std::clamp(portsWithTests, m_workerCount, MAX_WORKERS);
    if (!m_pool)
        m_pool.emplace();
    if (!m_pool->AdjustThreadCount(workers, DiagThreadProc, this))
        return RM_STATUS_ERROR;
    m_workerCount = workers;

    uint8_t slot;
    if (queue->QueueDiagnostic(std::move(test), slot) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NO_DIAGNOSTICS;
    *handle = SlotToDiagHandle(port, slot);
    m_pool->EnableThreads();  // wakes the workers, so that one of them runs the test
    return RM_STATUS_OK;
}

void CRizDiagnostics::CancelAllTests()
{
    if (const Queues queues = GetTestQueues(); queues)
        std::ranges::for_each(*queues, &CRizAdapterDiagnostic::CancelAllTests);
}

void CRizDiagnostics::Stop()
{
    std::lock_guard lock(m_poolLock);
    const Queues queues = GetTestQueues();
    if (!queues)
        return;
    std::ranges::for_each(*queues, &CRizAdapterDiagnostic::CancelAllTests);
    m_pool.reset();  // waits until all workers have ended
    m_workerCount = 0;
    // Now end the D_Port tests, which continue on the adapters without a worker.
    std::ranges::for_each(*queues, &CRizAdapterDiagnostic::StopTestsOnAdapter);

    std::lock_guard queuesLock(m_queuesLock);
    m_queues = nullptr;
}

// ---- Starting a test

// Creates a test with these arguments, and adds it to the queue of its port. If there is not enough memory, returns
// NO_MEMORY_STATUS.
template <typename Test, RM_STATUS NO_MEMORY_STATUS, typename... Arguments>
RM_STATUS CRizDiagnostics::CreateAndQueueTest(uint32_t* handle, Arguments... arguments)
try {
    return QueueDiagnostic(std::make_shared<Test>(arguments...), handle);
} catch (const std::bad_alloc&) {
    return NO_MEMORY_STATUS;
}

// Starts a power-on self test (POST).
RM_STATUS CRizDiagnostics::DiagRunPOST(HBA_NAME port, uint32_t* handle)
{
    return CreateAndQueueTest<CRizDiagPOST>(handle, port);
}

RM_STATUS CRizDiagnostics::DiagLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                            uint32_t* handle, uint8_t infinite, const char* pattern,
                                            uint32_t statisticsMode)
{
    return CreateAndQueueTest<CRizDiagLoopbackTest>(handle, port, type, cycles, stopOnError, infinite, pattern,
                                                    statisticsMode);
}

RM_STATUS CRizDiagnostics::DiagTrunkedLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles,
                                                   uint8_t stopOnError, uint32_t* handle, uint8_t infinite,
                                                   const char* pattern)
{
    return CreateAndQueueTest<CRizDiagTrunkedLoopbackTest>(handle, port, type, link, cycles, stopOnError, infinite,
                                                           pattern);
}

RM_STATUS CRizDiagnostics::DiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                               uint8_t infinite, const char* pattern)
{
    return CreateAndQueueTest<CRizDiagPciLoopBackTest>(handle, port, cycles, stopOnError, infinite, pattern);
}

RM_STATUS CRizDiagnostics::DiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle, uint8_t infinite, const char* pattern)
{
    return CreateAndQueueTest<CRizDiagEchoTest>(handle, port, destination, cycles, stopOnError, infinite, pattern);
}

RM_STATUS CRizDiagnostics::DiagDownloadFW(HBA_NAME port, const char* file, uint32_t option, uint32_t* handle)
{
    if (!file)
        return RM_STATUS_ERROR_INVALID_ARG;
    constexpr RM_STATUS NO_MEMORY_STATUS = RM_STATUS_ERROR_NO_RESOURCE;  // for all other tests, it is RM_STATUS_ERROR
    return CreateAndQueueTest<CRizDiagDownloadFW, NO_MEMORY_STATUS>(handle, port, file, option);
}

RM_STATUS CRizDiagnostics::DiagRunMDIOSelfTest(HBA_NAME port, uint32_t* handle)
{
    return CreateAndQueueTest<CRizDiagMDIOSelfTest>(handle, port);
}

// Starts a test of the copper cable (TDR stands for "time domain reflectometry").
RM_STATUS CRizDiagnostics::DiagRunTDRTest(HBA_NAME port, uint32_t* handle)
{
    return CreateAndQueueTest<CRizDiagTDRTest>(handle, port);
}

// Starts a trace route (FTR stands for "frame trace route").
RM_STATUS CRizDiagnostics::DiagRunFTRTest(HBA_NAME port, HBA_NAME destination, uint32_t* handle)
{
    return CreateAndQueueTest<CRizDiagFTRTest>(handle, port, destination);
}

RM_STATUS CRizDiagnostics::DiagRunDPort(HBA_NAME port, uint32_t* handle)
{
    return CreateAndQueueTest<CRizDiagDPort>(handle, port);
}

// ---- Results of a test, and canceling it

constexpr RM_STATUS NO_SUCH_TEST = RM_STATUS_ERROR_NO_SUCH_TEST;
constexpr RM_STATUS INVALID_HANDLE = RM_STATUS_ERROR_INVALID_HANDLE;

// Returns null if the handle does not belong to the port, or if the port is unknown.
CRizDiagnostics::Queue CRizDiagnostics::FindQueueOfTest(HBA_NAME port, uint32_t handle)
{
    return ValidateDiagHandle(handle, port) ? AdapterDiagnosticLookup(port) : nullptr;
}

RM_STATUS CRizDiagnostics::DiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results)
{
    *results = {};
    const Queue queue = FindQueueOfTest(port, handle);
    return queue ? queue->GetDiagnosticResults(DiagHandleToSlot(handle), results) : NO_SUCH_TEST;
}

// Returns the results of a trace route (FTR stands for "frame trace route").
RM_STATUS CRizDiagnostics::FTRGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                         _RM_DiagResultsFTR* route)
{
    *results = {};
    *route = {};
    const Queue queue = FindQueueOfTest(port, handle);
    return queue ? queue->GetFTRResults(DiagHandleToSlot(handle), results, route) : NO_SUCH_TEST;
}

RM_STATUS CRizDiagnostics::DPortGetResults(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results)
{
    *results = {};
    const Queue queue = FindQueueOfTest(port, handle);
    return queue ? queue->GetDPortResults(DiagHandleToSlot(handle), results) : NO_SUCH_TEST;
}

RM_STATUS CRizDiagnostics::DiagGetPortStatResults(HBA_NAME port, uint32_t handle, HBA_PORTSTATISTICS* statistics,
                                                  AddlHbaStatistics* additional)
{
    if (!statistics || !additional)
        return RM_STATUS_ERROR_INVALID_ARG;
    const Queue queue = FindQueueOfTest(port, handle);
    if (!queue)
        return NO_SUCH_TEST;
    *statistics = {};
    *additional = {};
    return queue->GetDiagnosticStatResults(DiagHandleToSlot(handle), statistics, additional);
}

RM_STATUS CRizDiagnostics::PauseDiagnostic(HBA_NAME port, uint32_t handle)
{
    if (IsDrusselUsingHbaName(port))  // the port belongs to a converged adapter
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const Queue queue = FindQueueOfTest(port, handle);
    return queue ? queue->PauseDiagnostic(DiagHandleToSlot(handle)) : INVALID_HANDLE;
}

RM_STATUS CRizDiagnostics::ResumeDiagnostic(HBA_NAME port, uint32_t handle)
{
    if (IsDrusselUsingHbaName(port))  // the port belongs to a converged adapter
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const Queue queue = FindQueueOfTest(port, handle);
    return queue ? queue->ResumeDiagnostic(DiagHandleToSlot(handle)) : INVALID_HANDLE;
}

// Cancels a test. This function does not need to wake a worker for the next test of the port: the worker of the
// canceled test looks for waiting tests before it sleeps.
RM_STATUS CRizDiagnostics::CancelDiagnostic(HBA_NAME port, uint32_t handle)
{
    const Queue queue = FindQueueOfTest(port, handle);
    return queue ? queue->CancelDiagnostic(DiagHandleToSlot(handle)) : INVALID_HANDLE;
}
