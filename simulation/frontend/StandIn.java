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
 * What all classes of the stand-in front end are: named values.
 *
 * A setter or constructor keeps each argument under its parameter's name, an array as a copy. A getter gives the value
 * that its own name tells: getMode and isMode give "mode", getWwnByte(i) an element of "wwn". What nobody has set is
 * zero, an empty text, or an empty object that stays with its owner. Capitals do not count in names.
 */
abstract class StandIn {
    private final Map<String, Object> values = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);
    private final Map<String, List<List<Object>>> history = new TreeMap<>();

    StandIn(Object... arguments) { keep("<init>", arguments); }

    // ---- For the members

    final synchronized void keep(String member, Object... arguments) { keepIn(this, member, arguments); }

    /** For lists that are filled by a call for each entry. They are the value "entries". */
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

    /** The getter's own value if that was set, else one that follows from others. */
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

    /** Throws behind the end of the array. */
    final Object element(String name, int index)
    {
        Object array = values.get(name);
        return array != null ? Array.get(array, index) : null;
    }

    // ---- For programs and tests. None of these counts as a call.

    /** What was kept; else what its getter would give, or null. */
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

    /** The arguments of each call that natives have made to a member. */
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

/** A list whose calls are heard, and can fail, like those of the other classes. */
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
