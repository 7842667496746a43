namespace Velmora.Running;

/// <summary>
/// A running game. Async calls, timers and threads belong to the same game as the code that starts them. Several games
/// can therefore run in one process without sharing state.
/// </summary>
public sealed class GameInstance
{
    static readonly AsyncLocal<GameInstance?> currentGame = new();
    static readonly GameInstance defaultGame = new();

    internal ValueStore Values { get; } = new();
    internal ValueStore PlayerValues { get; private set; } = new();

    /// <summary>The caller's game. The program itself has only one and never calls <see cref="StartNew"/>.</summary>
    public static GameInstance Current => currentGame.Value ?? defaultGame;

    /// <summary>
    /// Starts another game. Everything that the caller runs after this call belongs to the new game. If the caller is
    /// an async method, its own caller isn't affected.
    /// </summary>
    public static void StartNew() => currentGame.Value = new();

    /// <summary>Resets every <see cref="PerPlayer{T}"/>. Call it when another player signs in.</summary>
    public void ChangePlayer() => PlayerValues = new();
}

/// <summary>
/// The values of one game, each at its own index. The values are in a plain array, because the client reads hundreds of
/// them for each rendered frame.
/// </summary>
sealed class ValueStore
{
    static int indexCount;
    object?[] values = [];

    public static int ReserveIndex() => Interlocked.Increment(ref indexCount) - 1;

    public object? this[int index] => values is var array && index < array.Length ? array[index] : null;

    /// <returns>The stored value: the given one, or one that another thread has stored first.</returns>
    public object GetOrAdd(int index, object initialValue)
    {
        lock (this)
        {
            if (index >= values.Length) Array.Resize(ref values, Math.Max(index + 1, 2 * values.Length));
            return values[index] ??= initialValue;
        }
    }
}

/// <summary>A value for each running game. Use it instead of a static field.</summary>
/// <param name="createFirst">Creates the first value; null: the type's default.</param>
public class PerGame<T>(Func<T>? createFirst = null)
{
    sealed class ValueHolder(T value)
    {
        public T Value = value;
    }

    readonly int index = ValueStore.ReserveIndex();

    ValueHolder Current
    {
        get
        {
            var store = GetStore(GameInstance.Current);
            return (ValueHolder)(store[index] ?? store.GetOrAdd(index, new ValueHolder(CreateValue())));
        }
    }

    private protected virtual ValueStore GetStore(GameInstance game) => game.Values;

    public T Value
    {
        get => Current.Value;
        set => Current.Value = value;
    }

    T CreateValue() => createFirst == null ? default! : createFirst();
}

/// <summary>A value for the signed-in player. It is reset when another player signs in.</summary>
/// <param name="createFirst">Creates the first value; null: the type's default.</param>
public sealed class PerPlayer<T>(Func<T>? createFirst = null) : PerGame<T>(createFirst)
{
    private protected override ValueStore GetStore(GameInstance game) => game.PlayerValues;
}
