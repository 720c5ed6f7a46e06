import java.util.ArrayList;
import java.util.List;
import java.util.function.Supplier;

/** The calls that a thread's native makes into the stand-ins, while a test listens. */
final class Calls {
    private static final ThreadLocal<Calls> OF_THREAD = ThreadLocal.withInitial(Calls::new);

    private boolean listening;
    private List<String> heard = new ArrayList<>();
    private String failing = "";
    private int untilFailure;

    /** Throws when it is this call's turn to. False when nobody listens. */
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

    /** The next time that one listens, the n-th call of the member, or of any if that is empty, throws. */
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
