namespace Velmora.Engine;

/// <summary>
/// A part of the rules that runs once per tick. A system receives a signal by implementing the signal's interface.
/// </summary>
public abstract class GameSystem
{
    /// <summary>
    /// The bits of this system and of all groups that contain it. The system runs while the frame has all of them set.
    /// </summary>
    internal ulong Mask;

    /// <summary>The bit of this system.</summary>
    internal ulong Bit;

    public virtual void OnInit(Frame frame) { }

    public virtual void Update(Frame frame) { }
}

public class SystemGroup(string name, params GameSystem[] children) : GameSystem
{
    public string Name => name;
    public IReadOnlyList<GameSystem> Children => children;

    public sealed override void Update(Frame frame)
    {
        foreach (var child in children) frame.Run(child);
    }
}

public interface ISignalOnPlayerDataSet
{
    void OnPlayerDataSet(Frame frame, int slot);
}

public interface ISignalOnComponentAdded<T> where T : unmanaged
{
    void OnAdded(Frame frame, EntityRef entity, ref T component);
}

/// <summary>Sent before the component is removed, while its lists are valid.</summary>
public interface ISignalOnComponentRemoved<T> where T : unmanaged
{
    void OnRemoved(Frame frame, EntityRef entity, ref T component);
}

/// <summary>The systems of a match in execution order, and the receivers of each signal.</summary>
sealed class SystemList
{
    public readonly GameSystem[] Roots;
    public readonly List<GameSystem> All = [];
    readonly Dictionary<Type, GameSystem> byType = [];
    readonly Dictionary<Type, Array> bySignal = [];
    Array?[] receivers = new Array?[256];

    // Marks a signal that no system receives. It is no array of systems, so Receivers returns null.
    static readonly Array noReceivers = Array.Empty<byte>();
    static int signalCount;

    static class Signal<T>
    {
        public static readonly int Id = Interlocked.Increment(ref signalCount);
    }

    public SystemList(GameSystem[] roots)
    {
        Roots = roots;
        foreach (var system in roots) Add(system, 0);
        if (All.Count > 64) throw new InvalidOperationException("a match holds 64 systems at most");
        // Collect the receivers in advance. Collecting them in the middle of a fight would make the game stutter.
        foreach (var signal in All.SelectMany(s => s.GetType().GetInterfaces()).Distinct())
        {
            GameSystem[] systems = [.. All.Where(signal.IsInstanceOfType)];
            var receivers = Array.CreateInstance(signal, systems.Length);
            Array.Copy(systems, receivers, systems.Length);
            bySignal[signal] = receivers;
        }
    }

    void Add(GameSystem system, ulong groupMask)
    {
        system.Bit = 1UL << All.Count;
        system.Mask = groupMask | system.Bit;
        All.Add(system);
        byType.TryAdd(system.GetType(), system);
        if (system is not SystemGroup group) return;
        foreach (var child in group.Children) Add(child, system.Mask);
    }

    public GameSystem Find<T>() => byType.TryGetValue(typeof(T), out var system)
        ? system
        : throw new InvalidOperationException($"this match has no {typeof(T).Name}");

    /// <summary>Returns null if no system receives the signal.</summary>
    public T[]? Receivers<T>() where T : class
    {
        int id = Signal<T>.Id;
        if (id >= receivers.Length) Array.Resize(ref receivers, id * 2);
        var result = receivers[id];
        if (result == null)
        {
            result = bySignal.GetValueOrDefault(typeof(T)) ?? noReceivers;
            receivers[id] = result;
        }
        return result as T[];
    }
}

/// <summary>
/// Enumerates the enabled receivers of a signal. A receiver can disable the receivers after it.
/// </summary>
public readonly ref struct ReceiverQuery<T>(Frame frame, T[]? receivers) where T : class
{
    public Enumerator GetEnumerator() => new(frame, receivers);

    public ref struct Enumerator(Frame frame, T[]? receivers)
    {
        int index = -1;

        public readonly T Current => receivers![index];

        public bool MoveNext()
        {
            if (receivers == null) return false;
            for (index++; index < receivers.Length; index++)
                if (frame.IsEnabled((GameSystem)(object)receivers[index])) return true;
            return false;
        }
    }
}
