import java.util.ArrayList;

/**
 * Declares the native methods. The library zizuvadaz implements them. Most of them call a function with a similar name,
 * which a header in the folder include describes.
 *
 * - `host` is the address of a host, or zero for this host.
 * - NIC and iSCSI ports have a Mac instead of a Wwn. For methods that need a Wwn, create one with the same bytes.
 * - `ownThread` has no effect.
 * - A result of type int is a status, unless the method says something else. RmStatus.h contains the codes and their
 *   texts. These codes are added: 1000 to 1002 if a Java class does not fit or throws an exception, 1003 if an argument
 *   is null or not valid, and 1004 if a port does not report an attribute.
 * - If a method that changes something returns a failure, a part of the change can remain. So read the settings again.
 */
@SuppressWarnings("restricted")  // Java 24 and later warn about System.loadLibrary()
class RmApiJni {
    static RmApiJni load()
    {
        System.loadLibrary("zizuvadaz");
        return new RmApiJni();
    }

    // ---- Life cycle

    /**
     * Starts the library. From now on, SIGINT and SIGTERM end the process with exit code 0, and the VM does not run its
     * shutdown hooks. JniIgnoreSignals(1) makes the process ignore both signals.
     */
    public native int JniLoadRmApi();
    /** Ends the library, even if JniLoadRmApi() has been called several times. Cancels the tests of this process. */
    public native void JniUnloadRmApi();
    public native void JniNewThread();
    public native void JniExitThread();
    public native int JniSetJniDebugMode(int mode);
    public native int JniIgnoreSignals(int flag);
    public native boolean JniIsAdminUser();
    public native boolean JniBoardInitFailed();
    public native int initIDs();
    public native int JniWeblaunchLogin(String user, String password);
    public native int JniAuthenticateUser(String user, String password, SecureManagement result);

    // ---- Settings

    public native int JniGetManagementMode(ManagementMode mode);
    public native int JniSetManagementMode(ManagementMode mode);
    public native int JniGetRMOptions(RMOptions options);
    public native int JniSetRMOptions(RMOptions options);
    public native int JniGetRemoteEnabled(int unused);
    public native String JniGetAdapterSet();
    public native String JniGetDirezeContext();
    public native int JniSaveDirezeContext(String context);
    public native int JniWriteHbaAlias(PortInfo info);
    public native int JniReadHbaAlias(PortInfo info);

    // ---- Local host

    public native int JniGetVersion(int kind, GenericStringWrapper version);
    public native String JniGetPlatform();
    public native String JniGetAppInstallDir();
    public native String JniGetAdapterType(int type);
    public native int JniGetNumberOfLocalAdapters();
    public native int JniGetLocalAdapters(ArrayList<PortInfo> ports);
    public native int JniGetVPD(Wwn host, Wwn port, HbaVPDInfo data);
    public native int JniValidateWwn(Wwn name);
    public native int JniGetDriverType(Wwn host, Wwn port);
    public native int JniImportHBAFile(String path);
    public native int JniDeleteSoftwareResource(Wwn host, Wwn port, String name);
    public native int JniGetAdapterPersonalityInfo(Wwn host, Wwn port, ArrayList<PersonalityInfo> personalities);
    public native int JniChangeAdapterPersonality(Wwn host, Wwn port, String personality);
    public native int JniIPRangeScanningAllowed();
    public native int JniIsWindowsSeven();

    // ---- Driver parameters

    public native int JniGetDriverParams(Wwn host, Wwn port, ArrayList<DriverParam> parameters, boolean ownThread);
    public native int JniGetDriverParamsGlobal(
        Wwn host, Wwn port, ArrayList<DriverParam> parameters, boolean ownThread);
    public native int JniSetDriverParam(Wwn host, Wwn port, DriverParam parameter, boolean ownThread);
    public native int JniSaveDriverParameters(
        String path, String firstText, String secondText, String thirdText, ArrayList<DriverParam> parameters);
    public native String JniValidateDpvFile(String path);

    // ---- Discovery

    /** Returns the `slot` for the other methods, or 20 if all slots are in use. */
    public native int JniRegisterForRmEvents();
    public native int JniUnregisterForRmEvents(int slot);
    public native int JniInitiateDiscovery(boolean localOnly, int slot);
    public native void JniTerminateDiscovery();
    public native int JniDoDiscoveryNow();
    public native int JniKillDiscoveryCycle();
    public native int JniDirectedDiscoveryUpdate(Wwn port, int items);
    public native int JniDiscBoardInitFailed();
    public native int JniGetDiscoverySettings(DiscoverySettings settings);
    public native int JniSetDiscoverySettings(DiscoverySettings settings);
    public native CIMHostCredentials JniGetDiscoveryCIMCredentials();
    public native CIMHostCredentials JniGetDefaultCIMCredentials();
    public native int JniSaveDiscoveryCIMCredentials(CIMHostCredentials credentials);
    public native boolean JniAreDiscoveryEntriesAvailable(int slot);
    /** Returns 7000 if no event is waiting. */
    public native int JniGetNextDiscoveryItem(DiscoveryEvent event, int slot);

    // ---- Batch jobs. boe.h describes their results (BOE_RSLT_...) and their events (BOE_CB_...).

    /**
     * Creates a job. If `batchOpType` is 2, the job already writes its driver parameters now, and permanently. Firmware
     * is only copied to the hosts. After the event BOE_CB_PREEXEC_DONE, JniBOEExecuteBatchJob() writes it. Before this
     * event, that method returns BOE_RSLT_BUSY.
     */
    public native int JniBOEInitializeBatchOperation(BatchInfo batch);
    public native int JniBOEExecuteBatchJob(int job);
    public native int JniBOEPauseBatchJob(int job);
    public native int JniBOEResumeBatchJob(int job);
    public native int JniBOECancelBatchJob(int job);
    public native int JniBOECloseBatchJob(int job);
    public native int JniAreBatchEventsAvailable(int job);
    public native int JniGetNextBatchEvent(int job, BatchEvent event);

    // ---- Remote hosts

    public native int JniGetLocalIpAddress();
    public native String JniGetLocalHostName();
    public native int JniRemoteOOBHostAddr(String name, int tcpPort, HostInfo info);
    /** Can leave out NIC and iSCSI ports, which the events of discovery report. */
    public native int JniGetAllNodeAddr(byte[] host, ArrayList<PortInfo> ports);
    public native int JniStartOOBHostRangeDiscovery(ArrayList<HostRange> ranges, boolean addCimHosts);
    public native int JniStopOOBHostRangeDiscovery();
    public native int JniGetHostRangeDiscStatistics(HostRangeDiscoveryControl control);
    public native int JniSetHostRangeDiscStatus(int status);
    /**
     * Adds a Host if `kind` is 0. Returns an OobHostResult (see hbadisc.h), but OOB_HOST_INVALID also if the host does
     * not reply.
     */
    public native int JniAddOOBHost(Object hostOrCredentials, int kind);
    public native int JniGetOOBHostList(ArrayList<OOBHost> hosts);
    public native int JniRemoveOOBHosts(ArrayList<String> hosts);
    public native int JniRemoveOOBCIMHosts(ArrayList<CIMHostCredentials> hosts);

    // ---- Attributes and statistics

    public native int JniGetServerAttributes(Wwn host, Wwn port, HostInfo attributes);
    /**
     * Stores nothing if the adapter has stopped because it is too hot (status 231). JniGetLocalAdapters() and the
     * events of discovery still report its model and serial number.
     */
    public native int JniGetAdapterAttributes(Wwn host, Wwn port, HbaAttributes attributes, boolean ownThread);
    public native int JniGetAdapterPortAttributes(Wwn host, Wwn port, HbaPortAttributes attributes, boolean ownThread);
    public native int JniGetPortStatistics(Wwn host, Wwn port, HbaPortStatistics statistics, boolean ownThread);
    public native int JniGetSffData(Wwn host, Wwn port, HbaDigitalDiagnostics transceiver, boolean ownThread);
    public native int JniGetTrunkedSffData(
        Wwn host, Wwn port, ArrayList<HbaDigitalDiagnostics> transceivers, boolean ownThread);
    public native int JniClear10GBaseTCounters(Wwn host, Wwn port);
    public native int JniResetPortStatistics(Wwn host, Wwn port);
    public native int JniGetHbaFeature(Wwn host, Wwn port, HbaFeature feature, int tag);
    public native int JniGetHbaFeatureList(Wwn host, Wwn port, HbaFeature features);
    public native int JniSystemLog(Wwn host, Wwn port, int status, String path);
    /** Writes XML if `format` is "xml" in lower case. Any other `format` writes CSV. */
    public native int JniGetReport(String path, String format);
    public native int JniGetReportingStatus();
    public native String JniGetIpAddrString(IPInfo address);
    public native int JniRizSleep(int milliseconds);
    public native String JniGetDIZAVersion();
    public native int JniIsIPV6();

    // ---- Virtual ports and machines. Each discovery event of a port contains the names of its virtual ports
    // (DiscoveryEvent.getVportList()).

    public native int JniGetNpivSupport(Wwn host, Wwn port, HbaAttributes attributes);
    public native int JniGetVportCount(Wwn host, Wwn port, GenericInt count);
    public native int JniGetVportInfo(Wwn host, Wwn port, Wwn virtualPort, VportInfo info);
    public native int JniCreateVport(Wwn host, Wwn port, VportCreateInfo info);
    public native int JniDeleteVport(Wwn host, Wwn port, Wwn virtualPort);
    public native int JniGetVMHostInfo(Wwn host, Wwn port, Object holder);
    public native int JniGetVMachineList(Wwn host, Wwn port, ArrayList<String> machines);
    public native int JniGetVPortListFromVM(Wwn host, Wwn port, String machine, ArrayList<VportInfo> virtualPorts);
    public native int JniGetVMachineInfo(Wwn host, Wwn port, String machine, VMInfo info);
    public native String JniGetVMachineFromVPort(Wwn host, Wwn port, VportInfo virtualPort);
    public native int JniGetVMachineInfoFromVPort(Wwn host, Wwn port, VportInfo virtualPort, VMInfo info);
    public native boolean JniRunningInVM();
    public native int JniGetVirtualFunctionProperties(Wwn host, Mac port, Mac virtualFunction, VFInfo info);

    // ---- Settings of ports

    public native int JniSetPfcThrottle(Wwn host, Wwn port, GenericInt value);
    public native int JniSetVnTagState(Wwn host, Wwn port, GenericInt value);
    public native int JniSetSRIOVState(Wwn host, Wwn port, GenericInt value);
    public native int JniSetVEPAState(Wwn host, Wwn port, GenericInt value);
    public native int JniSetConfPortSpeed(Wwn host, Wwn port, String speed);
    public native int JniSetVnTagInfo(Wwn host, Wwn port, String path);
    public native int JniSetPhyPortSpeedSettings(Wwn host, Wwn port, String speed, int mode, int value);
    public native int JniGetLinkReConfigInfo(Wwn host, Wwn port, LinkReconfigList configurations);
    public native int JniSetLinkReConfigInfo(Wwn host, Wwn port, int id, boolean factoryDefaults);
    /**
     * Also returns RM_STATUS_OK if some values could not be read. These values are usually 0. So store only the values
     * that the user has changed.
     */
    public native int JniGetFwParams(Wwn host, Wwn port, ArrayList<FirmwareParameters> parameters);
    /**
     * `value` is a number for TOPOLOGY. Parameters that begin with "CGN-" accept a number, too. Otherwise, "Enabled"
     * sets 1, and any other text sets 0.
     */
    public native int JniSetFwParams(Wwn host, Wwn port, String name, String value);
    public native int JniGetPriorityLevelList(Wwn host, Wwn port, PriorityLevelInfo levels);
    public native int JniSetVozudPriority(Wwn host, Wwn port, long priority);
    public native int JniGetTrunkInfo(Wwn host, Wwn port, TrunkInfo info);
    public native int JniSetTrunkMode(Wwn host, Wwn port, int mode);

    // ---- Bindings

    public native int JniGetBindingCapability(Wwn host, Wwn port, BindingCapability capability);
    public native int JniGetBindingSupport(Wwn host, Wwn port, int selector, BindingCapability support);
    public native int JniSetBindingSupport(Wwn host, Wwn port, BindingCapability support);
    public native int JniGetAutoBind(Wwn host, Wwn port);
    public native int JniSetAutoBind(Wwn host, Wwn port, int enable);
    public native int JniGetAllNodes(Wwn host, Wwn port, ArrayList<TargetMapping> targets, boolean ownThread);
    public native int JniGetPersistentBindings(Wwn host, Wwn port, ArrayList<TargetMapping> targets, boolean ownThread);
    public native int JniSetPersistentBinding(Wwn host, Wwn port, TargetMapping binding, boolean bindNow);
    public native int JniRemovePersistentBinding(Wwn host, Wwn port, TargetMapping binding);
    public native int JniRemoveAllPersistentBindings(Wwn host, Wwn port);
    public native int JniGetRangeValues(Wwn host, Wwn port, BindingCapability ranges);

    // ---- Firmware

    public native int JniSendHBAFile(Wwn host, Wwn port, String file);
    public native int JniVerifyFirmware(Wwn host, Wwn port, String file);
    public native int JniDownloadFirmware(Wwn host, Wwn port, String file);
    /** Does nothing, and returns 0. JniDownloadFirmware() writes the firmware. */
    public native int JniPerformDownload(Wwn host, Wwn port, String file);
    public native int JniResetHBA(Wwn host, Wwn port);

    // ---- Booting. `kind` selects the settings: 0 for x86, 1 for EFI, 2 for OpenBoot. With any other `kind`, a method
    // neither reads nor writes settings, but returns 0. The V2 methods always use the EFI settings.

    public native boolean JniIsBootTypeConfigured(Wwn host, Wwn port, int kind);
    public native int JniGetBootParams(Wwn host, Wwn port, BootParams parameters, int kind);
    public native int JniSetBootParams(Wwn host, Wwn port, BootParams parameters, int kind);
    public native int JniGetBootParamsV2(Wwn host, Wwn port, BootParams parameters, int kind);
    public native int JniSetBootParamsV2(Wwn host, Wwn port, BootParams parameters, int kind);
    public native int JniSetBootBiosState(Wwn host, Wwn port, boolean enable);
    public native int JniSetNetbootParams(Wwn host, Wwn port, int enable, String setting);

    // ---- Names of ports

    /** Pass 99 as `which`. With any other value, all names in `info` are the same, also the factory names. */
    public native int JniReadWWN(Wwn host, Wwn port, WWNMgmtInfo info, int which, boolean ownThread);
    public native int JniChangeWWN(
        Wwn host, Wwn port, Wwn newPortName, Wwn newNodeName, WWNMgmtInfo info, int kind, boolean ownThread);

    // ---- FCoE chip

    public native int JniVerifyZozoviFirmwareFile(String file);
    public native int JniZozoviDownload(Wwn host, Wwn port, String file);
    public native int JniGetZozoviParams(Wwn host, Wwn port, CeeInfo info, boolean ownThread);
    public native int JniGetZozoviAddnlParams(Wwn host, Wwn port, CeeAddnlInfo info, boolean ownThread);
    public native int JniSetZozoviParam(Wwn host, Wwn port, int id, int value);
    public native int JniGetEtsPgParams(Wwn host, Wwn port, FcoePgGetInfo info, boolean ownThread);
    public native int JniSetEtsPgParams(Wwn host, Wwn port, FcoePgInfo info);
    public native int JniGetFcoeFipsParams(Wwn host, Wwn port, FcoeFipInfo info, boolean ownThread);
    public native int JniSetFcoeFipsParams(Wwn host, Wwn port, FcoeFipInfo info);

    // ---- Dumps and logs

    public native int JniGenerateDump(Wwn host, Wwn port);
    public native int JniDeleteDumpFiles(Wwn host, Wwn port);
    public native String JniGetDumpDirectory(Wwn host, Wwn port);
    public native int JniChangeCIMDumpDirectory(Wwn host, Wwn port, String directory);
    public native int JniGetDumpRetentionCount(Wwn host, Wwn port, GenericInt count);
    public native int JniSetDumpRetentionCount(Wwn host, Wwn port, int count);
    public native int JniGetDumpFileNames(Wwn host, Wwn port, ArrayList<String> names);
    /** Copies files from a remote host. Returns -2 if this fails for a file, and always for files of this host. */
    public native int JniGetDumpFiles(Wwn host, Wwn port, ArrayList<String> names, int count, StringBuffer failed);
    public native int JniGenerateEfdDump(Wwn host, Mac port, int snapshotMode);
    public native int JniSetFwLog(Wwn host, Wwn port, int action, int level);
    public native int JniGetFwLog(Wwn host, Wwn port);
    public native int JniGetFwLogConfig(Wwn host, Wwn port, GenericInt state, GenericInt level);
    public native int JniGetBCEventLogInfo(Wwn host, Mac port, BCEventLogInfo info);
    public native int JniSetBCEventLogModuleInfo(Wwn host, Mac port, BCEventLogModuleInfo module);
    public native int JniSetBCEventLogTraceLevel(
        Wwn host, Mac port, int level, int mask1, int mask2, int mask3, int mask4);
    public native int JniSetBCEventLogDefault(Wwn host, Mac port);

    // ---- Diagnostics

    /**
     * Can return RM_STATUS_ERROR_HBA_BUSY while another test runs on the port. Returns 0 even if it cannot start this
     * type of test, for example RM_DIAG_TEST_DPORT.
     */
    public native int JniRunDiagTest(Wwn host, Wwn port, DiagnosticTest test);
    public native int JniGetDiagTestStatus(Wwn host, Wwn port, DiagnosticTest test);
    /** Returns 0 even if the test could not be cancelled. JniGetDiagTestStatus() reads its state. */
    public native int JniCancelDiagTest(Wwn host, Wwn port, DiagnosticTest test);
    public native int JniGetFTRTestStatus(Wwn host, Wwn port, DiagnosticTest test);
    public native int JniRunDPortTest(Wwn host, Wwn port, DPortTest test);
    public native int JniGetDPortTestStatus(Wwn host, Wwn port, DPortTest test);
    public native int JniCancelDPortTest(Wwn host, Wwn port, DPortTest test);
    public native int JniDiagSetNvp(Wwn host, Wwn port, GenericInt value);
    public native int JniReadPciRegisters(Wwn host, Wwn port, PciRegisters registers);
    public native int JniGetLoadListParams(Wwn host, Wwn port, ArrayList<LoadListParamsEntry> entries);
    public native int JniGetWakeupParams(Wwn host, Wwn port, WakeupParams parameters);
    public native int JniGetLoopMap(Wwn host, Wwn port, ArrayList<LoopMapEntry> entries);
    public native int JniGetBeaconState(Wwn host, Wwn port, GenericInt state);
    public native int JniChangeBeaconState(Wwn host, Wwn port, GenericInt state);
    public native int JniChangeBeaconStateV2(Wwn host, Wwn port, GenericInt state, GenericInt duration);

    // ---- Multipath. A text is passed as a byte array and its length.
    //
    // If the change of a route fails, paths can remain free (see RmMultipath.h). If their device has no route, or only
    // a route without paths, export them with JniExportMpPath(), so that the remote host can use them. Otherwise do not
    // export them, because the operating system would see the device twice.

    public native int JniGetMpHostEnabled(byte[] host, byte[] port);
    public native int JniGetMpAdapterNumber(byte[] host, byte[] port);
    public native int JniGetHostMpConfig(byte[] host, byte[] port, RendlowTemplate template);
    public native int JniGetTargetMpRouteInfo(byte[] host, byte[] port, byte[] target, int targetNumber, int lun,
        int unused, RendlowTemplate template, boolean refuse);
    public native int JniGetMpRouteConfig(byte[] port, byte[] key, int keyLength, RendlowTemplate template);
    public native int JniMpGetRouteCntrl(byte[] port, byte[] key, int keyLength, RendlowTemplate template);
    public native int JniMpIsPathTargetARouteTarget(byte[] port, byte[] path, int pathLength, RendlowTemplate template);
    public native int JniGetUdevName(byte[] port, byte[] scsiAddress, int scsiAddressLength, LunInfo lun);
    public native int JniMpGetUdevName(
        byte[] port, byte[] scsiAddress, int scsiAddressLength, RendlowTemplate template);
    public native int JniMpCreateRoute(byte[] port, int slotsToCheck, byte[] path, int pathLength);
    public native int JniMpAddPathToRoute(byte[] port, byte[] path, int pathLength);
    public native int JniMpDeleteRoute(byte[] port, byte[] host, byte[] route, int routeLength);
    public native int JniMpSetRouteCntrl(
        byte[] port, byte[] host, byte[] route, int routeLength, int setting, int value, int slot);
    public native int JniMpMakePathPrimaryPath(
        byte[] port, byte[] host, byte[] route, int routeLength, byte[] path, int pathLength);
    public native int JniMpGetPathStatus(
        byte[] port, byte[] host, byte[] path, int pathLength, RendlowTemplate template);
    public native int JniMpGetPathInfo(byte[] port, byte[] host, byte[] path, int pathLength, RendlowTemplate template);
    public native int JniMpSetPathStatus(
        byte[] port, byte[] host, byte[] key, int keyLength, byte[] path, int pathLength, int item, boolean value);
    public native int JniMpRemovePathFromRoute(byte[] port, byte[] host, byte[] path, int pathLength);
    public native int JniExportMpPath(byte[] port, byte[] host, byte[] path, int pathLength);
    public native int JniImportMpPath(byte[] port, byte[] host, byte[] path, int pathLength);
    public native int JniMpGetHeartbeatIntervals(byte[] port, RendlowTemplate template);
    public native int JniMpSetHeartbeatIntervals(byte[] port, int interval, int fail);

    // ---- DH-CHAP

    public native int JniGetAuthenticationCfgV2(byte[] host, byte[] port, byte[] localEntity, byte[] remoteEntity,
        ArrayList<AuthenticateEntry> entries, boolean flag, int queryKind);
    public native int JniSetAuthenticationCfgV2(byte[] host, byte[] port, ArrayList<AuthenticateEntry> entries);
    public native int JniDeleteAuthenticationCfgV2(
        byte[] host, byte[] port, ArrayList<AuthenticateEntry> entries, boolean all);
    public native int JniGetAuthenticationCfg(
        byte[] host, byte[] port, byte[] remoteEntity, boolean zeroLocal, ArrayList<AuthenticateEntry> entries);
    public native int JniSetAuthenticationCfg(byte[] host, byte[] port, byte[] remoteEntity, int mode,
        int bidirectional, int timeout, int reauthenticate, int reauthInterval, int hashChoice, String dhPriority,
        boolean zeroLocal, int passwordType, int passwordLength, byte[] password);
    public native int JniDeleteAuthenticationCfg(
        byte[] host, byte[] port, byte[] remoteEntity, int passwordType, int passwordLength, byte[] password);
    public native int JniGetAuthenticationSecret(
        byte[] host, byte[] port, ArrayList<AuthenticateEntry> entries, int index, boolean flag);
    /**
     * If there are a new local and a new remote secret, changes only the local one. To change the remote secret, call
     * this method again, and let getNewLocalSecretType() return 3, which means "no new secret".
     */
    public native int JniSetAuthenticationSecret(
        byte[] host, byte[] port, ArrayList<AuthenticateEntry> entries, int index);
    public native int JniGetAuthenPassWord(
        byte[] host, byte[] port, byte[] remoteEntity, ArrayList<AuthenticateEntry> entries);
    public native int JniSetAuthenPassWord(byte[] host, byte[] port, byte[] remoteEntity, byte[] secondPassword,
        int secondLength, int secondType, byte[] firstPassword, int firstLength, int firstType, int side);
    public native int JniInitiateAuthentication(byte[] host, byte[] port, byte[] remoteEntity);
    public native int JniDeleteAuthenticationCfgObj(byte[] host, byte[] port);
    public native int JniPersistAuthConfig(byte[] host, byte[] port);
    public native int JniGetAuthConfigList(byte[] host, byte[] port, HbaAuthenticateTemplate list);
    public native int JniGetAuthState(
        byte[] host, byte[] port, boolean zeroLocal, ArrayList<AuthenticateEntry> entries, int index);

    // ---- LUNs

    public native int JniGetLunList(Wwn host, Wwn port, Wwn target, ArrayList<LunInfo> luns);
    public native int JniGetLunMaskList(Wwn host, Wwn port, Wwn target, ArrayList<LunInfo> luns);
    public native int JniGetLunAttributes(Wwn host, Wwn port, Wwn target, LunInfo lun, boolean unused);
    public native int JniGetVpLunList(Wwn host, Wwn port, Wwn virtualPort, Wwn target, ArrayList<LunInfo> luns);
    public native int JniGetVpLunAttributes(
        Wwn host, Wwn port, Wwn virtualPort, Wwn target, LunInfo lun, boolean unused);
    public native int JniGetLunUnmaskOverride(
        Wwn host, Wwn port, Wwn target, int level, int option, GenericInt override);
    public native int JniSetLunMasking(Wwn host, Wwn port, Wwn target, int scope, int level, int osLun, boolean masked);
    public native int JniRescanLuns(Wwn host, Wwn port, Wwn target);
    public native int JniSetLunOASState(Wwn host, Wwn port, Wwn initiator, Wwn target, int osLun, int state);
    public native int JniSetLunOASInfo(
        Wwn host, Wwn port, Wwn initiator, Wwn target, int osLun, int state, byte framePriority);

    // ---- iSCSI functions

    public native int JniGetIscsiHbaAttributes(Wwn host, Mac port, IscsiHbaAttributes attributes);
    public native int JniGetIscsiPortAttributes(Wwn host, Mac port, IscsiPortAttributes attributes);
    public native int JniIscsiGetPortStatistics(Wwn host, Mac port, IscsiPortStatistics statistics);
    public native int JniGetIscsiLunList(Wwn host, Mac port, String target, ArrayList<IscsiLunInfo> luns);
    public native int JniGetIscsiLunAttributes(Wwn host, Mac port, String target, IscsiLunInfo lun);
    public native int JniGetIscsiNicConfig(Wwn host, Mac port, IscsiNicConfig network);
    public native int JniSetIscsiNicConfig(Wwn host, Mac port, IscsiNicConfig network);
    public native int JniGetQOSInfo(Wwn host, Mac port, QosInfo limits);
    public native int JniSetQOSInfo(Wwn host, Mac port, int type, QosInfo limits);
    /**
     * Not supported: always stores that the port is disabled, and returns 0. If you pass this `state` to
     * JniSetPortState(), you take the port out of service. JniGetAdapterPortAttributes() reads the real `portState`.
     */
    public native int JniGetPortState(Wwn host, Mac port, PortState state);
    public native int JniSetPortState(Wwn host, Object wwnOrMac, PortState state);
    public native int JniGetIscsiRoutingTable(Wwn host, Mac port, ArrayList<RoutingInfo> routes);
    public native int JniAddOrDeleteRoute(Wwn host, Mac port, RoutingInfo route, int action);
    public native int JniGetIscsiArpTable(Wwn host, Mac port, ArrayList<ArpInfo> entries);
    public native int JniAddOrDeleteArp(Wwn host, Mac port, ArpInfo entry, int action);
    public native int JniIscsiGetInitiatorProperties(Wwn host, Mac port, IscsiInitiatorProperties initiator);
    public native int JniIscsiSetInitiatorProperties(Wwn host, Mac port, IscsiInitiatorProperties initiator);
    public native int JniIscsiGetInitiatorDefaultLoginOptions(
        Wwn host, Mac port, IscsiInitiatorDefaultLoginOptions options);
    public native int JniIscsiSetPortBootEnable(Wwn host, Mac port, GenericInt value);

    // ---- iSCSI targets

    public native int JniIscsiGetTargetList(Wwn host, Mac port, IscsiTargetList targets);
    public native int JniIscsiAddTarget(Wwn host, Mac port, IscsiTargetListEntry target, IscsiTargetInfo info);
    public native int JniIscsiTargetLogin(Wwn host, Mac port, IscsiTargetListEntry target, IscsiTargetInfo info);
    public native int JniIscsiGetTargetProperties(
        Wwn host, Mac port, IscsiTargetListEntry target, IscsiTargetInfo info);
    public native int JniIscsiGetTargetLoginAuthProperties(
        Wwn host, Mac port, IscsiTargetListEntry target, IscsiTargetInfo info);
    public native int JniIscsiSetTargetProperties(Wwn host, Mac port, IscsiTargetInfo info);
    public native int JniIscsiSetTargetLoginAuthProperties(Wwn host, Mac port, IscsiTargetInfo info);
    public native int JniIscsiRemoveTarget(Wwn host, Mac port, IscsiTargetListEntry target);
    public native int JniIscsiGetTargetPortalList(
        Wwn host, Mac port, IscsiTargetInfo target, IscsiIpEntityList portals);
    public native int JniIscsiGetSendTargetPortalList(Wwn host, Mac port, IscsiIpEntityList addresses);
    public native int JniIscsiGetSnsList(Wwn host, Mac port, IscsiIpEntityList addresses);
    public native int JniIscsiAddSendTargetPortal(
        Wwn host, Mac port, IscsiIpEntity portal, IscsiSendTargetPortalProperties properties);
    public native int JniIscsiGetSendTargetPortalProperties(
        Wwn host, Mac port, IscsiIpEntity portal, IscsiSendTargetPortalProperties properties);
    public native int JniIscsiSetSendTargetPortalProperties(Wwn host, Mac port, Object portal, Object properties);
    public native int JniIscsiSetTargetPortalProperties(Wwn host, Mac port, Object portal, Object properties);
    public native int JniIscsiRemoveSendTargetPortal(Wwn host, Mac port, IscsiIpEntity address);
    public native int JniIscsiAddSns(Wwn host, Mac port, IscsiIpEntity address);
    public native int JniIscsiRemoveSns(Wwn host, Mac port, IscsiIpEntity address);
    public native int JniIscsiPingIpAddress(Wwn host, Mac port, IscsiIpEntity address);
    public native int JniIscsiGetSnsState(Wwn host, Mac port);
    public native int JniIscsiDiscoveriSNSServersViaDHCP(Wwn host, Mac port);
    public native int JniIscsiSetSnsState(Wwn host, Mac port, int state);
    public native int JniIscsiGetSessionList(Wwn host, Mac port, IscsiSessionList sessions);
    public native int JniIscsiGetSessionInfo(Wwn host, Mac port, IscsiSessionListEntry session, IscsiSessionInfo info);
    public native int JniIscsiTargetLogout(Wwn host, Mac port, IscsiSessionInfo session);
    public native int JniIscsiSetSessionBootState(Wwn host, Mac port, IscsiSessionInfo session, GenericInt value);

    // ---- Data Center Bridging (DCB) and FIP

    public native int JniGetCnaCeeInfo(Wwn host, Wwn port, CnaCeeInfo info, int portKind, boolean getDefaults);
    public native int JniSetCnaCeeInfo(Wwn host, Wwn port, CnaCeeInfo info, int portKind);
    public native int JniGetCnaDcbAvailability(Wwn host, Wwn port, GenericInt available);
    public native int JniGetFip(Wwn host, Wwn port, JxFcoeFipInfo info);
    public native int JniSetFip(Wwn host, Wwn port, JxFcoeFipInfo info);

    // ---- Channels, profiles and demo mode

    public native int JniGetChannelInfo(Wwn host, Wwn port, ChannelInfo info, boolean adapterOnly);
    public native int JniSetChannelInfo(
        Wwn host, Wwn port, ChannelInfo info, int typeChangeGate, boolean lockTypeAndLink);
    public native int JniSetChannelMgmtState(Wwn host, Wwn port, GenericInt enable, GenericInt mode);
    public native int JniGetAdapterConfigInfo(Wwn host, Wwn port, AdapterConfigInfo info);
    public native int JniSetAdapterConfigInfo(Wwn host, Wwn port, AdapterConfigInfo info);
    public native int JniSetAriFuncs(Wwn host, Wwn port, int count);
    public native int JniSetAdapterConfigDefaults(Wwn host, Wwn port);
    public native void JniMorvaneMockupEnabled();
    public native int JniSetAdapterTestID(int index);
    public native void JniMorvaneMockReboot(int index);
}
