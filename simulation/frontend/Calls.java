import java.util.ArrayList;
import java.util.List;
import java.util.function.Supplier;

/**
 * Records the calls that native methods make to Java objects. Each thread has its own record. A test can make one of
 * these calls fail.
 */
final class Calls {
    private static final ThreadLocal<Calls> OF_THREAD = ThreadLocal.withInitial(Calls::new);

    private boolean isRecording;
    private List<String> recorded = new ArrayList<>();
    private String failingMember = ""; // empty if calls to any member can fail
    private int callsUntilFailure; // 1 if the next call fails, 0 if no call fails

    /**
     * Every member that natives can call must call this method. If the call to the member comes from a native, this
     * method records it and returns true. Otherwise it returns false. If a test has requested that this call fails,
     * the method throws an IllegalStateException.
     */
    static boolean record(String type, String member)
    {
        Calls calls = OF_THREAD.get();
        if (!calls.isRecording)
            return false;
        String call = type + "." + member;
        calls.recorded.add(call);
        calls.failIfRequested(member, call);
        return true;
    }

    private void failIfRequested(String member, String call)
    {
        boolean canFail = failingMember.isEmpty() || failingMember.equals(member) || failingMember.equals(call);
        if (!canFail || callsUntilFailure == 0)
            return;
        --callsUntilFailure;
        if (callsUntilFailure == 0)
            throw new IllegalStateException(call + " was made to fail");
    }

    /** Runs `work` without recording its calls to Java objects, because these calls do not come from a native. */
    static <T> T withoutRecording(Supplier<T> work) { return OF_THREAD.get().run(false, work); }

    /** Runs a native method, and records its calls. Removes the previous record. */
    static <T> T whileRecording(Supplier<T> work)
    {
        Calls calls = OF_THREAD.get();
        calls.recorded = new ArrayList<>();
        try {
            return calls.run(true, work);
        } finally {
            calls.callsUntilFailure = 0;
        }
    }

    /**
     * Makes the n-th call to this member fail while the next native runs. If the name of the member is empty, the n-th
     * call to any member fails.
     */
    static void fail(String member, int n)
    {
        OF_THREAD.get().failingMember = member;
        OF_THREAD.get().callsUntilFailure = n;
    }

    static List<String> recordedCalls() { return OF_THREAD.get().recorded; }

    private <T> T run(boolean recordCalls, Supplier<T> work)
    {
        boolean before = isRecording;
        isRecording = recordCalls;
        try {
            return work.get();
        } finally {
            isRecording = before;
        }
    }
}
