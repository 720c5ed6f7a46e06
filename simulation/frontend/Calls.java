import java.util.ArrayList;
import java.util.List;
import java.util.function.Supplier;

/** Records the calls from natives to Java objects, for each thread. A test can make one of these calls fail. */
final class Calls {
    private static final ThreadLocal<Calls> OF_THREAD = ThreadLocal.withInitial(Calls::new);

    private boolean listening;
    private List<String> heard = new ArrayList<>();
    private String failing = "";
    private int untilFailure;

    /**
     * Records a call. Throws an IllegalStateException if a test has requested that this call fails. Returns false,
     * and records nothing, if the call does not come from a native.
     */
    static boolean hear(String type, String member)
    {
        Calls calls = OF_THREAD.get();
        if (!calls.listening)
            return false;
        String call = type + "." + member;
        calls.heard.add(call);
        boolean counts = calls.failing.isEmpty() || calls.failing.equals(member) || calls.failing.equals(call);
        if (counts && calls.untilFailure > 0 && --calls.untilFailure == 0)
            throw new IllegalStateException(call + " was made to fail");
        return true;
    }

    static <T> T unheard(Supplier<T> work) { return OF_THREAD.get().run(false, work); }

    static <T> T listenTo(Supplier<T> work)
    {
        Calls calls = OF_THREAD.get();
        calls.heard = new ArrayList<>();
        try {
            return calls.run(true, work);
        } finally {
            calls.untilFailure = 0;
        }
    }

    /**
     * Lets the n-th call to a member fail while the next native runs. If the name of the member is empty, calls to all
     * members count.
     */
    static void fail(String member, int n)
    {
        OF_THREAD.get().failing = member;
        OF_THREAD.get().untilFailure = n;
    }

    static List<String> heard() { return OF_THREAD.get().heard; }

    private <T> T run(boolean listen, Supplier<T> work)
    {
        boolean before = listening;
        listening = listen;
        try {
            return work.get();
        } finally {
            listening = before;
        }
    }
}
