namespace Velmora.Trials;

/// <summary>What holds for every hero in every tick of every match. Its name says it in plain words.</summary>
/// <param name="Break">what is seen instead; null while it holds. It looks and changes nothing</param>
sealed record Law(string Name, Func<Cat, string?> Break);

/// <summary>A law that has been broken, and where to see it.</summary>
/// <param name="Second">of play</param>
readonly record struct Breach(Law Law, int Seed, int Tick, double Second, int Slot, string Hero, string What);
