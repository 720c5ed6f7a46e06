import java.time.Duration;
import java.util.ArrayList;
import java.util.HashMap;
import java.util.Map;
import java.util.function.Predicate;

/**
 * ShowStorage [HOST...]: prints the ports of this host, the LUNs of a target, and the multipath routes of remote hosts.
 * Then it waits up to three minutes until a link changes.
 *
 * This example shows how a Java program uses the management API through JNI, with the native methods of the class
 * RmApiJni:
 * 1. JniLoadRmApi() starts the library.
 * 2. Methods such as JniGetAdapterAttributes() fill an object with the values that they read.
 * 3. JniRegisterForRmEvents() and JniGetNextDiscoveryItem() report the events of discovery.
 * 4. JniUnloadRmApi() ends the library.
 *
 * A real front end has its own classes for these objects. This example uses the classes of simulation/frontend, which
 * store each value under a name. For example, adapter.value("model") returns the model.
 */
public class ShowStorage {
    private static final RmApiJni api = RmApiJni.load();
    private static final Wwn THIS_HOST = new Wwn();
    /**
     * The longest time that waitForEvent() waits. By default, discovery reads all ports every 45 seconds. The limit is
     * several times longer, so that it also suffices if reading takes long.
     */
    private static final Duration TIME_LIMIT = Duration.ofMinutes(3);

    public static void main(String[] arguments) throws InterruptedException
    {
        try {
            show(arguments);
        } catch (Failure failure) {
            System.err.println("ShowStorage: " + failure.getMessage());
            System.exit(1);
        }
    }

    private static void show(String[] hosts) throws InterruptedException
    {
        final int NOT_PRIVILEGED = 65;
        int loaded = api.JniLoadRmApi();
        if (loaded == NOT_PRIVILEGED)
            throw new Failure("only root may use the management library");
        checkStatus(loaded, "starting the management library");
        try {
            ArrayList<PortInfo> ports = new ArrayList<>();
            api.JniGetLocalAdapters(ports); // the status is ignored: it only concerns the last port
            showPorts(ports);
            if (!ports.isEmpty())
                showLuns(ports.get(0).value("portWWN"));
            for (String host : hosts)
                showRoutes(host);
            waitForLinkChange();
        } finally {
            api.JniUnloadRmApi();
        }
    }

    private static void showPorts(ArrayList<PortInfo> ports)
    {
        String row = "%-23s  %-8s  %-11s  %s%n";
        System.out.printf(row, "Port", "Model", "Firmware", "Link");
        for (PortInfo port : ports) {
            Wwn name = port.value("portWWN");
            HbaAttributes adapter = new HbaAttributes();
            HbaPortAttributes link = new HbaPortAttributes();
            int status = api.JniGetAdapterAttributes(THIS_HOST, name, adapter, false);
            if (status == 0)
                status = api.JniGetAdapterPortAttributes(THIS_HOST, name, link, false);
            if (status != 0) { // the adapter may be busy or too hot; the other ports can still be read
                System.out.printf("%s  cannot be read: status %d%n", name, status);
                continue;
            }
            String model = adapter.value("model"), firmware = adapter.value("firmwareVersion");
            System.out.printf(row, name, model, firmware, stateText(link.value("portState")));
        }
    }

    /** Prints the LUNs of the first target that the port sees. */
    private static void showLuns(Wwn port)
    {
        ArrayList<TargetMapping> targets = new ArrayList<>();
        checkStatus(api.JniGetAllNodes(THIS_HOST, port, targets, false), "listing the targets");
        if (targets.isEmpty())
            return;
        Wwn target = targets.get(0).value("portWwn");
        ArrayList<LunInfo> luns = new ArrayList<>();
        checkStatus(api.JniGetLunList(THIS_HOST, port, target, luns), "listing the LUNs");
        System.out.printf("%nTarget %s%n", target);
        for (LunInfo lun : luns) {
            int status = api.JniGetLunAttributes(THIS_HOST, port, target, lun, false);
            int number = lun.value("scsiOSLun");
            if (status != 0) {
                System.out.printf("LUN %-3d  cannot be read: status %d%n", number, status);
                continue;
            }
            long lastBlock = lun.value("lastBlock"), blockLength = lun.value("blockLength");
            String vendor = lun.value("vendor"), product = lun.value("product"), device = lun.value("deviceName");
            System.out.printf("LUN %-3d  %s %s  %6.1f GB  %s%n", number, vendor, product,
                (lastBlock + 1) * blockLength / 1e9, device);
        }
    }

    /** Prints the multipath routes of a remote host, as its first port sees them. */
    private static void showRoutes(String hostName)
    {
        final int DEFAULT_PORT = 0; // 0 selects the usual TCP port of the management agent
        HostInfo info = new HostInfo();
        checkStatus(api.JniRemoteOOBHostAddr(hostName, DEFAULT_PORT, info), "finding " + hostName);
        byte[] host = info.value("ipAddress");
        ArrayList<PortInfo> ports = new ArrayList<>();
        checkStatus(api.JniGetAllNodeAddr(host, ports), "listing the ports of " + hostName);
        if (ports.isEmpty())
            return;
        Wwn port = ports.get(0).value("portWWN");
        RendlowTemplate routes = new RendlowTemplate();
        final int NOT_SUPPORTED = 2;
        int status = api.JniGetHostMpConfig(host, port.bytes(), routes);
        if (status == NOT_SUPPORTED) {
            System.out.printf("%nHost %s has no multipath driver%n", hostName);
            return;
        }
        checkStatus(status, "reading the multipath routes");
        int count = routes.value("routeCount"), free = routes.value("freeCount");
        String names = routes.value("routeNames");
        System.out.printf("%nHost %s has %d multipath routes (%s) and %d free paths%n", hostName, count, names, free);
    }

    /** Prints the first link that changes. Discovery first reports all ports, and then each change. */
    private static void waitForLinkChange() throws InterruptedException
    {
        final int CYCLE_DONE = 99; // the event at the end of a discovery cycle that a program has started
        final boolean LOCAL_ONLY = true;
        System.out.printf("%nWaiting for the discovery daemon%n");
        int slot = api.JniRegisterForRmEvents(); // identifies this program in the other calls for events
        checkStatus(api.JniInitiateDiscovery(LOCAL_ONLY, slot), "starting discovery");
        Map<String, String> links = new HashMap<>();
        // If the discovery daemon cannot be started, no method returns an error, but no events arrive.
        if (!waitForEvent(slot,
                event -> storeLinkState(event, links) == null && event.value("eventID").equals(CYCLE_DONE)))
            throw new Failure("the discovery daemon does not reply");
        System.out.printf("Waiting for a link to change%n");
        boolean hasChanged = waitForEvent(slot, event -> {
            String change = storeLinkState(event, links);
            if (change != null)
                System.out.println(change);
            return change != null;
        });
        if (!hasChanged)
            System.out.printf("No link has changed%n");
        api.JniTerminateDiscovery();
        api.JniUnregisterForRmEvents(slot);
    }

    /** Reads events until `isExpected` accepts one. Returns false if this does not happen within the time limit. */
    private static boolean waitForEvent(int slot, Predicate<DiscoveryEvent> isExpected) throws InterruptedException
    {
        final int NO_EVENT = 7000;
        for (long start = System.nanoTime(); System.nanoTime() - start < TIME_LIMIT.toNanos();) {
            DiscoveryEvent event = new DiscoveryEvent();
            int status = api.JniGetNextDiscoveryItem(event, slot);
            if (status == NO_EVENT) {
                Thread.sleep(100);
                continue;
            }
            checkStatus(status, "reading an event");
            if (isExpected.test(event))
                return true;
        }
        return false;
    }

    /**
     * Stores the link state of the event's port in `links`. Returns a text for the user if the state has changed,
     * otherwise null.
     */
    private static String storeLinkState(DiscoveryEvent event, Map<String, String> links)
    {
        PortInfo port = event.value("port");
        if (port == null)
            return null;
        String name = port.value("portWWN").toString(), link = stateText(port.value("linkA"));
        String before = links.put(name, link);
        return before == null || before.equals(link) ? null : name + "  link " + link;
    }

    private static String stateText(int state)
    {
        final int UNKNOWN = 1, ONLINE = 2, LINK_DOWN = 6; // values of the HBA API
        final int NOT_REPORTED = 0;
        final int ONLINE_PERSIST_DOWN = 20, DOWN_PERSIST_DOWN = 21, HELD_DOWN = 22; // values of RmAttributes.h
        if (state == ONLINE || state == ONLINE_PERSIST_DOWN)
            return "up";
        if (state == LINK_DOWN || state == DOWN_PERSIST_DOWN)
            return "down";
        if (state == HELD_DOWN)
            return "disabled";
        return state == UNKNOWN || state == NOT_REPORTED ? "unknown" : "state " + state;
    }

    private static class Failure extends RuntimeException {
        private static final long serialVersionUID = 1;

        Failure(String message) { super(message); }
    }

    /** Throws a Failure if a step has failed. Then main() prints the message, and ends the program. */
    private static void checkStatus(int status, String step)
    {
        if (status != 0)
            throw new Failure(step + " failed with status " + status);
    }
}
