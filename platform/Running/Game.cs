namespace Velmora.Running;

/// <summary>
/// A running game. It flows with async calls, timers and threads, so several games can run in one process without sharing state.
/// </summary>
public sealed class Game
{
    static readonly AsyncLocal<Game?> running = new();
    static readonly Game only = new();

    internal Shelf Owned { get; } = new();
    internal Shelf OwnedByPlayer { get; private set; } = new();

    /// <summary>The caller's game. The program itself has only one and never calls <see cref="Begin"/>.</summary>
    public static Game Current => running.Value ?? only;

    /// <summary>Starts another game for everything that the caller does from here on. Inside an async method it ends with that method.</summary>
    public static void Begin() => running.Value = new();

    /// <summary>Resets every <see cref="PerPlayer{T}"/>, because another player signs in.</summary>
    public void ChangePlayer() => OwnedByPlayer = new();
}

/// <summary>The values of one game, each at an index of its own. A plain array, because each rendered frame reads hundreds of them.</summary>
sealed class Shelf
{
    static int places;
    object?[] held = [];

    public static int NewPlace() => Interlocked.Increment(ref places) - 1;

    public object? this[int place] => held is var all && place < all.Length ? all[place] : null;

    /// <returns>The value that is stored now: another thread may have been faster.</returns>
    public object Put(int place, object first)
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

    readonly int place = Shelf.NewPlace();

    Held Mine
    {
        get
        {
            var shelf = On(Game.Current);
            return (Held)(shelf[place] ?? shelf.Put(place, new Held(First())));
        }
    }

    private protected virtual Shelf On(Game game) => game.Owned;

    public T Value
    {
        get => Mine.Value;
        set => Mine.Value = value;
    }

    T First() => first == null ? default! : first();
}

/// <summary>A value for the signed-in player. It is reset when another player signs in.</summary>
/// <param name="first">Creates the first value; null: the type's default.</param>
public sealed class PerPlayer<T>(Func<T>? first = null) : PerGame<T>(first)
{
    private protected override Shelf On(Game game) => game.OwnedByPlayer;
}
