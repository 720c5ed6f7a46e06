import java.lang.reflect.Constructor;
import java.lang.reflect.Executable;
import java.lang.reflect.InvocationTargetException;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.lang.reflect.Parameter;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.Map;
import java.util.TreeMap;

/**
 * The members of a class: its methods and constructors, and the values that they store or return (see StandIn). The
 * name of a constructor is "<init>". If the class has no member or value with the requested name, the methods below
 * throw an IllegalArgumentException.
 */
final class Members {
    private static final ClassValue<Members> OF_CLASS = new ClassValue<>() {
        @Override protected Members computeValue(Class<?> type)
        {
            return new Members(type);
        }
    };

    private final Class<?> owner;
    private final Map<String, List<Executable>> overloadsByName = new TreeMap<>();
    // The getters and the types of the values that objects of this class store. The key is the name of the value: for
    // example, getMode() is the getter of the value "mode".
    private final Map<String, Method> getters = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);
    private final Map<String, Class<?>> types = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);

    static Members of(Class<?> type) { return OF_CLASS.get(type); }

    private Members(Class<?> type)
    {
        owner = type;
        overloadsByName.put("<init>", Arrays.asList(type.getDeclaredConstructors()));
        for (Method method : type.getDeclaredMethods()) {
            if (Modifier.isPublic(method.getModifiers()))
                overloadsByName.computeIfAbsent(method.getName(), name -> new ArrayList<>()).add(method);
        }
        // If a class has both getBoot() and isBoot(), getBoot() determines the type of the value "boot", because the
        // map is sorted by name.
        overloadsByName.values().forEach(overloads -> overloads.forEach(this::addValues));
    }

    private void addValues(Executable member)
    {
        if (!(member instanceof Method getter) || getter.getReturnType() == void.class) {
            for (Parameter parameter : member.getParameters())
                types.putIfAbsent(parameter.getName(), parameter.getType());
        } else if (returnsElement(getter)) {
            types.putIfAbsent(valueNameOf(getter), getter.getReturnType().arrayType());
        } else if (getters.putIfAbsent(valueNameOf(getter), getter) == null) {
            types.put(valueNameOf(getter), getter.getReturnType());
        }
    }

    /** Returns the name of the value that a getter returns: "Wwn" for getWwnByte(), and "Mode" for isMode(). */
    static String valueNameOf(Method getter)
    {
        return getter.getName().replaceFirst("^(get|is)", "").replaceFirst("Byte$", "");
    }

    /** Returns whether a getter returns a single element of an array. Its first parameter is the index. */
    static boolean returnsElement(Method getter)
    {
        return getter.getParameterCount() > 0
            && getter.getParameterTypes()[0] == int.class && getter.getReturnType() != int.class;
    }

    List<Executable> overloadsOf(String member) { return requireFound(overloadsByName.get(member), member); }
    Method getter(String member) { return (Method) overloadsOf(member).get(0); }
    Class<?> typeOf(String value) { return requireFound(types.get(value), value); }

    /** Returns the result of the getter of a value, or null if the value has no getter. */
    Object callGetter(Object object, String value)
    {
        typeOf(value);
        Method getter = getters.get(value);
        return getter == null ? null : invoke(getter, object, new Object[getter.getParameterCount()]);
    }

    /** Returns the overload of a member that can be called with these arguments. */
    Executable findOverload(String member, Object[] arguments)
    {
        for (Executable overload : overloadsOf(member)) {
            Class<?>[] wanted = overload.getParameterTypes();
            boolean fits = wanted.length == arguments.length;
            for (int i = 0; fits && i < wanted.length; ++i)
                fits = Conversions.isPossible(wanted[i], arguments[i]);
            if (fits)
                return overload;
        }
        return requireFound(null, member + " for " + Conversions.describe(arguments));
    }

    static Object[] convertArguments(Executable member, Object[] arguments)
    {
        Class<?>[] wanted = member.getParameterTypes();
        Object[] converted = new Object[wanted.length];
        Arrays.setAll(converted, i -> Conversions.convert(wanted[i], arguments[i]));
        return converted;
    }

    static Object invoke(Executable member, Object object, Object[] arguments)
    {
        try {
            Object[] converted = convertArguments(member, arguments);
            return member instanceof Method method ? method.invoke(object, converted)
                                                   : ((Constructor<?>) member).newInstance(converted);
        } catch (InvocationTargetException thrown) {
            if (thrown.getCause() instanceof Error error)
                throw error;
            throw(RuntimeException) thrown.getCause();
        } catch (ReflectiveOperationException refused) {
            throw new IllegalArgumentException(refused);
        }
    }

    private <T> T requireFound(T found, String name)
    {
        if (found == null)
            throw new IllegalArgumentException(owner.getName() + " has no " + name);
        return found;
    }
}
