namespace Velmora.Running;

/// <summary>
/// A running game. Async calls, timers and threads belong to the same game as the code that starts them. So several
/// games can run in one process without sharing state.
/// </summary>
public sealed class GameInstance
{
    static readonly AsyncLocal<GameInstance?> running = new();
    static readonly GameInstance only = new();

    internal ValueStore Values { get; } = new();
    internal ValueStore PlayerValues { get; private set; } = new();

    /// <summary>The caller's game. The program itself has only one and never calls <see cref="StartNew"/>.</summary>
    public static GameInstance Current => running.Value ?? only;

    /// <summary>
    /// Starts another game. The code that the caller runs after this call belongs to it. If the caller is an async
    /// method, this ends when the method returns.
    /// </summary>
    public static void StartNew() => running.Value = new();

    /// <summary>Resets every <see cref="PerPlayer{T}"/>. Call it when another player signs in.</summary>
    public void ChangePlayer() => PlayerValues = new();
}

/// <summary>
/// The values of one game, each at its own index. They are in a plain array, because each rendered frame reads hundreds
/// of them.
/// </summary>
sealed class ValueStore
{
    static int places;
    object?[] held = [];

    public static int ReserveIndex() => Interlocked.Increment(ref places) - 1;

    public object? this[int place] => held is var all && place < all.Length ? all[place] : null;

    /// <returns>The stored value: the given one, or the value that another thread has added before.</returns>
    public object GetOrAdd(int place, object first)
    {
        lock (this)
        {
            if (place >= held.Length) Array.Resize(ref held, Math.Max(place + 1, 2 * held.Length));
            return held[place] ??= first;
        }
    }
}

/// <summary>A value for each running game. Use it instead of a static field.</summary>
/// <param name="first">Creates the first value; null: the type's default.</param>
public class PerGame<T>(Func<T>? first = null)
{
    sealed class Held(T value)
    {
        public T Value = value;
    }

    readonly int place = ValueStore.ReserveIndex();

    Held Current
    {
        get
        {
            var store = GetStore(GameInstance.Current);
            return (Held)(store[place] ?? store.GetOrAdd(place, new Held(CreateFirst())));
        }
    }

    private protected virtual ValueStore GetStore(GameInstance game) => game.Values;

    public T Value
    {
        get => Current.Value;
        set => Current.Value = value;
    }

    T CreateFirst() => first == null ? default! : first();
}

/// <summary>A value for the signed-in player. It is reset when another player signs in.</summary>
/// <param name="first">Creates the first value; null: the type's default.</param>
public sealed class PerPlayer<T>(Func<T>? first = null) : PerGame<T>(first)
{
    private protected override ValueStore GetStore(GameInstance game) => game.PlayerValues;
}
