import java.lang.reflect.Array;
import java.lang.reflect.Executable;
import java.lang.reflect.Method;
import java.lang.reflect.Parameter;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.Map;
import java.util.TreeMap;
import java.util.function.Supplier;

/**
 * Base class of the classes that replace the real front end in tests. An object stores named values:
 *
 * - A setter or a constructor stores each argument under the name of its parameter. Arrays are copied.
 * - A getter returns the value that its name contains: getMode() and isMode() return "mode", getWwnByte(i) returns an
 *   element of "wwn".
 * - A value that was never set is zero, an empty text, or an empty object. The empty object is stored when a getter
 *   returns it for the first time.
 * - Names of values ignore case.
 */
abstract class StandIn {
    private final Map<String, Object> values = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);
    private final Map<String, List<List<Object>>> history = new TreeMap<>();

    StandIn(Object... arguments) { keep("<init>", arguments); }

    // ---- Used by the setters and getters of subclasses

    final synchronized void keep(String member, Object... arguments) { keepIn(this, member, arguments); }

    /** Stores the arguments in a new object, and adds this object to the list "entries". */
    final synchronized void keepEntry(Supplier<StandIn> kind, String member, Object... arguments)
    {
        StandIn entry = Calls.unheard(kind);
        keepIn(entry, member, arguments);
        ArrayList<StandIn> entries = value("entries");
        Calls.unheard(() -> entries.add(entry));
    }

    final <T> T give(String getter, Object... arguments)
    {
        Method method = members().getter(getter);
        String name = Members.valueOf(method);
        if (Members.givesElement(method))
            return giveFrom(getter, () -> element(name, (Integer) arguments[0]), arguments);
        Supplier<Object> empty = () -> put(name, Conversions.empty(method.getReturnType()));
        return giveOr(getter, empty, arguments);
    }

    /** Returns the value of a getter if it was set. Otherwise returns the value that `otherwise` creates. */
    final <T> T giveOr(String getter, Supplier<Object> otherwise, Object... arguments)
    {
        String name = Members.valueOf(members().getter(getter));
        return giveFrom(getter, () -> values.containsKey(name) ? values.get(name) : otherwise.get(), arguments);
    }

    @SuppressWarnings("unchecked")
    final synchronized<T> T giveFrom(String getter, Supplier<Object> source, Object... arguments)
    {
        hear(getter, arguments);
        return (T) Calls.unheard(() -> Conversions.to(members().getter(getter).getReturnType(), source.get()));
    }

    final Object put(String name, Object value)
    {
        values.put(name, value);
        return value;
    }

    /** Returns an element of an array, or null if the array was not set. Throws if the index is too high. */
    final Object element(String name, int index)
    {
        Object array = values.get(name);
        return array != null ? Array.get(array, index) : null;
    }

    // ---- Used by tests. These calls are not recorded.

    /** Returns a stored value. If there is none, returns what its getter returns, or null if it has no getter. */
    @SuppressWarnings("unchecked") final synchronized<T> T value(String name)
    {
        if (values.containsKey(name))
            return (T) values.get(name);
        return (T) Calls.unheard(() -> members().ask(this, name));
    }

    final synchronized void set(String name, Object value)
    {
        Class<?> type = members().typeOf(name);
        values.put(name, type.isPrimitive() ? value : Conversions.to(type, value));
    }

    /** Returns the arguments of each call that natives have made to a member. */
    final synchronized List<List<Object>> calls(String member)
    {
        members().named(member);
        return List.copyOf(history.getOrDefault(member, List.of()));
    }

    @Override public synchronized String toString()
    {
        StringBuilder text = new StringBuilder();
        values.forEach((name, value) -> text.append(", " + name + "=" + Conversions.describe(value)));
        return getClass().getName() + "{" + text.substring(Math.min(2, text.length())) + "}";
    }

    private Members members() { return Members.of(getClass()); }

    private void keepIn(StandIn keeper, String member, Object[] arguments)
    {
        Object[] copies = arguments.clone();
        for (int i = 0; i < copies.length; ++i)
            copies[i] = Conversions.copy(copies[i]);
        hear(member, copies);
        if (copies.length == 0)
            return;
        Executable overload = members().taking(member, copies);
        int i = 0;
        for (Parameter parameter : overload.getParameters())
            keeper.values.put(parameter.getName(), copies[i++]);
    }

    private void hear(String member, Object[] arguments)
    {
        if (Calls.hear(getClass().getName(), member))
            history.computeIfAbsent(member, name -> new ArrayList<>()).add(Arrays.asList(arguments));
    }
}

/** A list that records calls from natives, and can let them fail, like the other classes. */
class StandInList<T> extends ArrayList<T> {
    @Override public boolean add(T element)
    {
        Calls.hear("ArrayList", "add");
        return super.add(element);
    }

    @Override public void add(int index, T element)
    {
        Calls.hear("ArrayList", "add");
        super.add(index, element);
    }

    @Override public T get(int index)
    {
        Calls.hear("ArrayList", "get");
        return super.get(index);
    }

    @Override public int size()
    {
        Calls.hear("ArrayList", "size");
        return super.size();
    }
}
