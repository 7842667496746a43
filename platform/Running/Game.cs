using System.Collections.Concurrent;

namespace Velmora.Running;

/// <summary>
/// A running game. What it awaits, its timers, threads and connection bring it along by themselves, so several games live in
/// one process and never meet by accident.
/// </summary>
public sealed class Game
{
    static readonly AsyncLocal<Game?> running = new();
    static readonly Game only = new();

    internal ConcurrentDictionary<object, object> Owned { get; } = new(ReferenceEqualityComparer.Instance);
    internal ConcurrentDictionary<object, object> OwnedByPlayer { get; private set; } = new(ReferenceEqualityComparer.Instance);

    /// <summary>The game that asks. The program has just the one, and begins none.</summary>
    public static Game Current => running.Value ?? only;

    /// <summary>Another game, for all that the caller does from here on. Inside an async method it ends with that method.</summary>
    public static void Begin() => running.Value = new();

    /// <summary>Who has played here has gone: the next one begins with nothing of what a <see cref="PerPlayer{T}"/> holds.</summary>
    public void ChangePlayer() => OwnedByPlayer = new(ReferenceEqualityComparer.Instance);
}

/// <summary>What each running game has for itself. It stands where a static field would.</summary>
/// <param name="first">what a game begins with; none: nothing</param>
public class PerGame<T>(Func<T>? first = null)
{
    sealed class Held(T value)
    {
        public T Value = value;
    }

    Held Mine => (Held)Place(Game.Current).GetOrAdd(this, static own => new Held(((PerGame<T>)own).First()));

    private protected virtual ConcurrentDictionary<object, object> Place(Game game) => game.Owned;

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
    private protected override ConcurrentDictionary<object, object> Place(Game game) => game.OwnedByPlayer;
}
