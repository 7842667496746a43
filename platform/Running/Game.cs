namespace Velmora.Running;

/// <summary>
/// A running game. What it awaits, its timers, threads and connection bring it along by themselves, so several games live in
/// one process and never meet by accident.
/// </summary>
public sealed class Game
{
    static readonly AsyncLocal<Game?> running = new();
    static readonly Game only = new();

    internal Shelf Owned { get; } = new();
    internal Shelf OwnedByPlayer { get; private set; } = new();

    /// <summary>The game that asks. The program has just the one, and begins none.</summary>
    public static Game Current => running.Value ?? only;

    /// <summary>Another game, for all that the caller does from here on. Inside an async method it ends with that method.</summary>
    public static void Begin() => running.Value = new();

    /// <summary>Who has played here has gone: the next one begins with nothing of what a <see cref="PerPlayer{T}"/> holds.</summary>
    public void ChangePlayer() => OwnedByPlayer = new();
}

/// <summary>What a game holds, each thing at a place of its own: every picture asks for hundreds of them.</summary>
sealed class Shelf
{
    static int places;
    object?[] held = [];

    public static int NewPlace() => Interlocked.Increment(ref places) - 1;

    public object? this[int place] => held is var all && place < all.Length ? all[place] : null;

    /// <returns>what lies there from now on: another thread may have been sooner</returns>
    public object Put(int place, object first)
    {
        lock (this)
        {
            if (place >= held.Length) Array.Resize(ref held, Math.Max(place + 1, 2 * held.Length));
            return held[place] ??= first;
        }
    }
}

/// <summary>What each running game has for itself. It stands where a static field would.</summary>
/// <param name="first">what a game begins with; none: nothing</param>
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

/// <summary>The same for what belongs to whoever is signed in: it ends with him, and the next one has his own.</summary>
/// <param name="first">what he begins with; none: nothing</param>
public sealed class PerPlayer<T>(Func<T>? first = null) : PerGame<T>(first)
{
    private protected override Shelf On(Game game) => game.OwnedByPlayer;
}
