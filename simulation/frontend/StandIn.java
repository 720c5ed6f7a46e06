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
 * In tests, subclasses of this class replace the classes of the real front end. An object stores values, each of which
 * has a name:
 *
 * - A setter or a constructor stores each argument. The name of the value is that of the parameter. Arrays are copied.
 * - The name of a getter says which value it returns: getMode() and isMode() return "mode", and getWwnByte(i)
 *   returns an element of "wwn".
 * - If no value was stored, a getter returns zero, an empty text, or an empty object. An empty object is then
 *   stored, so that the getter always returns the same one.
 * - The names of values can be written in upper or lower case.
 */
abstract class StandIn {
    private final Map<String, Object> values = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);
    private final Map<String, List<List<Object>>> history = new TreeMap<>();

    StandIn(Object... arguments) { store("<init>", arguments); }

    // ---- Used by the setters and getters of subclasses. The first argument is the name of the setter or getter.

    final synchronized void store(String member, Object... arguments) { storeIn(this, member, arguments); }

    /** Stores the arguments not in this object, but in a new one, which is added to the list "entries". */
    final synchronized void storeEntry(Supplier<StandIn> constructor, String member, Object... arguments)
    {
        StandIn entry = Calls.withoutRecording(constructor);
        storeIn(entry, member, arguments);
        ArrayList<StandIn> entries = value("entries");
        Calls.withoutRecording(() -> entries.add(entry));
    }

    final <T> T load(String getter, Object... arguments)
    {
        Method method = members().getter(getter);
        String name = Members.valueNameOf(method);
        if (Members.returnsElement(method))
            return recordAndLoad(getter, () -> element(name, (Integer) arguments[0]), arguments);
        Supplier<Object> empty = () -> put(name, Conversions.createEmpty(method.getReturnType()));
        return loadOrDefault(getter, empty, arguments);
    }

    /** Like load(), but if no value was stored, returns the result of `getDefault`. */
    final <T> T loadOrDefault(String getter, Supplier<Object> getDefault, Object... arguments)
    {
        String name = Members.valueNameOf(members().getter(getter));
        return recordAndLoad(getter, () -> values.containsKey(name) ? values.get(name) : getDefault.get(), arguments);
    }

    /** Records the call of the getter, and returns the result of `source`, converted to the type of the getter. */
    @SuppressWarnings("unchecked")
    final synchronized<T> T recordAndLoad(String getter, Supplier<Object> source, Object... arguments)
    {
        recordCall(getter, arguments);
        return (T) Calls.withoutRecording(
            () -> Conversions.convert(members().getter(getter).getReturnType(), source.get()));
    }

    final Object put(String name, Object value)
    {
        values.put(name, value);
        return value;
    }

    /** Returns an element of a stored array, or null if there is no array with this name. */
    final Object element(String name, int index)
    {
        Object array = values.get(name);
        return array != null ? Array.get(array, index) : null;
    }

    // ---- Used by tests. These calls are not recorded.

    /** Returns a stored value. If there is none, returns the result of its getter, or null if it has no getter. */
    @SuppressWarnings("unchecked") final synchronized<T> T value(String name)
    {
        if (values.containsKey(name))
            return (T) values.get(name);
        return (T) Calls.withoutRecording(() -> members().callGetter(this, name));
    }

    final synchronized void set(String name, Object value)
    {
        Class<?> type = members().typeOf(name);
        values.put(name, type.isPrimitive() ? value : Conversions.convert(type, value));
    }

    /** Returns the arguments of each call that natives have made to a member. */
    final synchronized List<List<Object>> calls(String member)
    {
        members().overloadsOf(member);
        return List.copyOf(history.getOrDefault(member, List.of()));
    }

    @Override public synchronized String toString()
    {
        StringBuilder text = new StringBuilder();
        values.forEach((name, value) -> text.append(", " + name + "=" + Conversions.describe(value)));
        return getClass().getName() + "{" + text.substring(Math.min(2, text.length())) + "}";
    }

    private Members members() { return Members.of(getClass()); }

    private void storeIn(StandIn target, String member, Object[] arguments)
    {
        Object[] copies = arguments.clone();
        for (int i = 0; i < copies.length; ++i)
            copies[i] = Conversions.copy(copies[i]);
        recordCall(member, copies);
        if (copies.length == 0)
            return;
        Executable overload = members().findOverload(member, copies);
        int i = 0;
        for (Parameter parameter : overload.getParameters())
            target.values.put(parameter.getName(), copies[i++]);
    }

    private void recordCall(String member, Object[] arguments)
    {
        if (Calls.record(getClass().getName(), member))
            history.computeIfAbsent(member, name -> new ArrayList<>()).add(Arrays.asList(arguments));
    }
}

/**
 * The list that tests pass to natives. Like the methods of the other classes, its methods record their calls, and can
 * fail.
 */
class StandInList<T> extends ArrayList<T> {
    @Override public boolean add(T element)
    {
        Calls.record("ArrayList", "add");
        return super.add(element);
    }

    @Override public void add(int index, T element)
    {
        Calls.record("ArrayList", "add");
        super.add(index, element);
    }

    @Override public T get(int index)
    {
        Calls.record("ArrayList", "get");
        return super.get(index);
    }

    @Override public int size()
    {
        Calls.record("ArrayList", "size");
        return super.size();
    }
}
