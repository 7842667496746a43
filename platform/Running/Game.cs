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

    /// <summary>The game that asks. The program has just the one, and begins none.</summary>
    public static Game Current => running.Value ?? only;

    /// <summary>Another game, for all that the caller does from here on. Inside an async method it ends with that method.</summary>
    public static void Begin() => running.Value = new();
}

/// <summary>What each running game has for itself. It stands where a static field would.</summary>
/// <param name="first">what a game begins with; none: nothing</param>
public sealed class PerGame<T>(Func<T>? first = null)
{
    sealed class Held(T value)
    {
        public T Value = value;
    }

    Held Mine => (Held)Game.Current.Owned.GetOrAdd(this, static own => new Held(((PerGame<T>)own).First()));

    public T Value
    {
        get => Mine.Value;
        set => Mine.Value = value;
    }

    T First() => first == null ? default! : first();
}
