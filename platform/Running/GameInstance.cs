namespace Velmora.Running;

/// <summary>
/// A running game. It flows with async calls, timers and threads, so several games can run in one process without
/// sharing state.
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
    /// Starts another game for everything that the caller does from here on. Inside an async method it ends with that
    /// method.
    /// </summary>
    public static void StartNew() => running.Value = new();

    /// <summary>Resets every <see cref="PerPlayer{T}"/>, because another player signs in.</summary>
    public void ChangePlayer() => PlayerValues = new();
}

/// <summary>
/// The values of one game, each at an index of its own. A plain array, because each rendered frame reads hundreds of
/// them.
/// </summary>
sealed class ValueStore
{
    static int places;
    object?[] held = [];

    public static int ReserveIndex() => Interlocked.Increment(ref places) - 1;

    public object? this[int place] => held is var all && place < all.Length ? all[place] : null;

    /// <returns>The value that is stored now: another thread may have been faster.</returns>
    public object GetOrAdd(int place, object first)
    {
        lock (this)
        {
            if (place >= held.Length) Array.Resize(ref held, Math.Max(place + 1, 2 * held.Length));
            return held[place] ??= first;
        }
    }
}

/// <summary>A value for each running game, in place of a static field.</summary>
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
