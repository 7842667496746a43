namespace Velmora.Engine;

/// <summary>Draws numbers for the rules. Its state lies in the frame, so that a tick that runs again draws the same.</summary>
public struct FrameRandom(int seed)
{
    ulong state = (uint)seed;

    ulong Next()
    {
        ulong z = state += 0x9E3779B97F4A7C15;
        z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9;
        z = (z ^ z >> 27) * 0x94D049BB133111EB;
        return z ^ z >> 31;
    }

    // A range of one value, or of none, draws nothing.
    long Next(long from, long to) => to - from <= 1 ? from : from + (long)Math.BigMul(Next(), (ulong)(to - from), out _);

    /// <summary>A whole number in [from, to).</summary>
    public int Next(int from, int to) => (int)Next((long)from, to);

    /// <summary>A number in [from, to).</summary>
    public Fp Next(Fp from, Fp to) => new(Next(from.Raw, to.Raw));

    /// <summary>A number in [from, to].</summary>
    public Fp NextInclusive(Fp from, Fp to) => new(Next(from.Raw, to.Raw + 1));
}
