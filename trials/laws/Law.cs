namespace Velmora.Trials;

/// <summary>A rule that must hold for every hero in every tick of every match. Its name states the rule in plain words.</summary>
/// <param name="Break">returns how the law is broken, or null if it holds; must not change anything</param>
sealed record Law(string Name, Func<Cat, string?> Break);

/// <summary>A broken law, and where it happened.</summary>
/// <param name="Second">match time</param>
readonly record struct Breach(Law Law, int Seed, int Tick, double Second, int Slot, string Hero, string What);
