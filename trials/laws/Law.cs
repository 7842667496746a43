namespace Velmora.Trials;

/// <summary>
/// A rule that must hold for every hero in every tick of every match. Its name states the rule in plain words.
/// </summary>
/// <param name="FindViolation">returns how the law is broken, or null if it holds; must not change anything</param>
sealed record Law(string Name, Func<TrackedHero, string?> FindViolation);

/// <summary>A broken law, and where it happened.</summary>
/// <param name="Second">match time</param>
readonly record struct Violation(Law Law, int Seed, int Tick, double Second, int Slot, string Hero, string Details);
