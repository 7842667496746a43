namespace Velmora.Engine;

/// <summary>
/// The random numbers of the rules. The state is part of the frame, so a tick that runs again draws the same numbers.
/// </summary>
public struct FrameRandom(int seed)
{
    ulong state = (uint)seed;

    ulong Next()
    {
        state += 0x9E3779B97F4A7C15;
        ulong z = state;
        z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9;
        z = (z ^ z >> 27) * 0x94D049BB133111EB;
        return z ^ z >> 31;
    }

    // If the range has only one value, no random number is drawn.
    long Next(long from, long to) =>
        to - from <= 1 ? from : from + (long)Math.BigMul(Next(), (ulong)(to - from), out _);

    /// <summary>Returns an integer in [from, to).</summary>
    public int Next(int from, int to) => (int)Next((long)from, to);

    /// <summary>Returns a number in [from, to).</summary>
    public Fp Next(Fp from, Fp to) => new(Next(from.Raw, to.Raw));

    /// <summary>Returns a number in [from, to].</summary>
    public Fp NextInclusive(Fp from, Fp to) => new(Next(from.Raw, to.Raw + 1));
}
