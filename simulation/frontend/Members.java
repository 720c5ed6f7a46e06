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
 * Finds the methods and constructors of a class, and the values that they store or return (see StandIn). The methods
 * throw an IllegalArgumentException for an unknown name.
 */
final class Members {
    private static final ClassValue<Members> OF_CLASS = new ClassValue<>() {
        @Override protected Members computeValue(Class<?> type)
        {
            return new Members(type);
        }
    };

    private final Class<?> owner;
    private final Map<String, List<Executable>> byName = new TreeMap<>();
    private final Map<String, Method> getters = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);
    private final Map<String, Class<?>> types = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);

    static Members of(Class<?> type) { return OF_CLASS.get(type); }

    private Members(Class<?> type)
    {
        owner = type;
        byName.put("<init>", Arrays.asList(type.getDeclaredConstructors()));
        for (Method method : type.getDeclaredMethods()) {
            if (Modifier.isPublic(method.getModifiers()))
                byName.computeIfAbsent(method.getName(), name -> new ArrayList<>()).add(method);
        }
        // The order of the names matters: if a class has getBoot and isBoot, getBoot determines the type of "boot".
        byName.values().forEach(overloads -> overloads.forEach(this::addValues));
    }

    private void addValues(Executable member)
    {
        if (!(member instanceof Method getter) || getter.getReturnType() == void.class) {
            for (Parameter parameter : member.getParameters())
                types.putIfAbsent(parameter.getName(), parameter.getType());
        } else if (givesElement(getter)) {
            types.putIfAbsent(valueOf(getter), getter.getReturnType().arrayType());
        } else if (getters.putIfAbsent(valueOf(getter), getter) == null) {
            types.put(valueOf(getter), getter.getReturnType());
        }
    }

    static String valueOf(Method getter)
    {
        String name = getter.getName();
        name = name.substring(name.startsWith("get") ? 3 : name.startsWith("is") ? 2 : 0);
        return name.endsWith("Byte") ? name.substring(0, name.length() - 4) : name;
    }

    static boolean givesElement(Method getter)
    {
        return getter.getParameterCount() > 0
            && getter.getParameterTypes()[0] == int.class && getter.getReturnType() != int.class;
    }

    List<Executable> named(String member) { return known(byName.get(member), member); }
    Method getter(String member) { return (Method) named(member).get(0); }
    Class<?> typeOf(String value) { return known(types.get(value), value); }

    /** Calls the getter of a value, and returns its result. Returns null if the value has no getter. */
    Object ask(Object object, String value)
    {
        typeOf(value);
        Method getter = getters.get(value);
        return getter == null ? null : invoke(getter, object, new Object[getter.getParameterCount()]);
    }

    /** Returns the overload of a member that accepts these arguments. */
    Executable taking(String member, Object[] arguments)
    {
        for (Executable overload : named(member)) {
            Class<?>[] wanted = overload.getParameterTypes();
            boolean fits = wanted.length == arguments.length;
            for (int i = 0; fits && i < wanted.length; ++i)
                fits = Conversions.isPossible(wanted[i], arguments[i]);
            if (fits)
                return overload;
        }
        return known(null, member + " for " + Conversions.describe(arguments));
    }

    static Object[] converted(Executable member, Object[] arguments)
    {
        Class<?>[] wanted = member.getParameterTypes();
        Object[] converted = new Object[wanted.length];
        Arrays.setAll(converted, i -> Conversions.to(wanted[i], arguments[i]));
        return converted;
    }

    static Object invoke(Executable member, Object object, Object[] arguments)
    {
        try {
            Object[] converted = converted(member, arguments);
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

    private <T> T known(T found, String name)
    {
        if (found == null)
            throw new IllegalArgumentException(owner.getName() + " has no " + name);
        return found;
    }
}
