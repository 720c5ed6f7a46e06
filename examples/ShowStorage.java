import java.time.Duration;
import java.util.ArrayList;
import java.util.HashMap;
import java.util.Map;
import java.util.function.Predicate;

/**
 * ShowStorage [HOST...]: what a Java front end learns through the bridge. Lists the ports of this host, the LUNs of a
 * target and the multipath routes of other hosts; then waits some minutes for a link to change.
 *
 * The classes that the bridge fills are the front end's own. Here they are those of platform/frontend, which keep what
 * they get under the names of their setters' parameters.
 */
public class ShowStorage {
    private static final RmApiJni api = RmApiJni.load();
    private static final Wwn THIS_HOST = new Wwn();
    private static final Duration PATIENCE = Duration.ofMinutes(3); // discovery's cycle is 45 s by default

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
            throw new Failure("only root may use the adapters");
        require(loaded, "loading");
        try {
            ArrayList<PortInfo> ports = new ArrayList<>();
            api.JniGetLocalAdapters(ports); // its status is only that of the last port
            showPorts(ports);
            if (!ports.isEmpty())
                showLuns(ports.get(0).value("portWWN"));
            for (String host : hosts)
                showRoutes(host);
            awaitLinkChange();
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
            if (status != 0) { // it may be busy or too hot, and the next one well
                System.out.printf("%s  cannot be read: status %d%n", name, status);
                continue;
            }
            String model = adapter.value("model"), firmware = adapter.value("firmwareVersion");
            System.out.printf(row, name, model, firmware, stateText(link.value("portState")));
        }
    }

    /** Of the port's first target. */
    private static void showLuns(Wwn port)
    {
        ArrayList<TargetMapping> targets = new ArrayList<>();
        require(api.JniGetAllNodes(THIS_HOST, port, targets, false), "listing the targets");
        if (targets.isEmpty())
            return;
        Wwn target = targets.get(0).value("portWwn");
        ArrayList<LunInfo> luns = new ArrayList<>();
        require(api.JniGetLunList(THIS_HOST, port, target, luns), "listing the LUNs");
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

    /** As the host's first port sees them. */
    private static void showRoutes(String hostName)
    {
        HostInfo info = new HostInfo();
        require(api.JniRemoteOOBHostAddr(hostName, 0, info), "finding " + hostName);
        byte[] host = info.value("ipAddress");
        ArrayList<PortInfo> ports = new ArrayList<>();
        require(api.JniGetAllNodeAddr(host, ports), "listing the ports of " + hostName);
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
        require(status, "reading the routes");
        int count = routes.value("routeCount"), free = routes.value("freeCount");
        String names = routes.value("routeNames");
        System.out.printf("%nHost %s has %d multipath routes (%s) and %d free paths%n", hostName, count, names, free);
    }

    /** Discovery first tells every port that it knows, and from then on what changes. */
    private static void awaitLinkChange() throws InterruptedException
    {
        final int CYCLE_DONE = 99;
        System.out.printf("%nWaiting for the discovery daemon%n");
        int slot = api.JniRegisterForRmEvents();
        require(api.JniInitiateDiscovery(true, slot), "starting discovery");
        Map<String, String> links = new HashMap<>();
        // The bridge does not tell that no daemon can be started: it only stays silent.
        if (!awaitEvent(slot, event -> noteLink(event, links) == null && event.value("eventID").equals(CYCLE_DONE)))
            throw new Failure("the discovery daemon does not answer");
        System.out.printf("Listening%n");
        boolean hasChanged = awaitEvent(slot, event -> {
            String change = noteLink(event, links);
            if (change != null)
                System.out.println(change);
            return change != null;
        });
        if (!hasChanged)
            System.out.printf("No link has changed%n");
        api.JniTerminateDiscovery();
        api.JniUnregisterForRmEvents(slot);
    }

    /** Takes events until one is the awaited one. False when that does not come in time. */
    private static boolean awaitEvent(int slot, Predicate<DiscoveryEvent> isAwaited) throws InterruptedException
    {
        final int NO_EVENT = 7000;
        for (long start = System.nanoTime(); System.nanoTime() - start < PATIENCE.toNanos();) {
            DiscoveryEvent event = new DiscoveryEvent();
            int status = api.JniGetNextDiscoveryItem(event, slot);
            if (status == NO_EVENT) {
                Thread.sleep(100);
                continue;
            }
            require(status, "taking an event");
            if (isAwaited.test(event))
                return true;
        }
        return false;
    }

    /** What to tell when the event's port is known with another state of its link; else null. */
    private static String noteLink(DiscoveryEvent event, Map<String, String> links)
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
        final int ONLINE = 2, LINK_DOWN = 6; // of the HBA API
        final int ONLINE_PERSIST_DOWN = 20, DOWN_PERSIST_DOWN = 21, HELD_DOWN = 22; // of RmAttributes.h
        if (state == ONLINE || state == ONLINE_PERSIST_DOWN)
            return "up";
        if (state == LINK_DOWN || state == DOWN_PERSIST_DOWN)
            return "down";
        return state == HELD_DOWN ? "disabled" : "state " + state;
    }

    private static class Failure extends RuntimeException {
        private static final long serialVersionUID = 1;

        Failure(String message) { super(message); }
    }

    private static void require(int status, String step)
    {
        if (status != 0)
            throw new Failure(step + " ended with status " + status);
    }
}
