using System.Numerics;

namespace Velmora.Engine;

/// <summary>
/// Enumerates the entities that have certain components, in the order of their indexes. Entities that are created
/// during the enumeration aren't included, and entities that are removed are skipped.
/// </summary>
public unsafe ref struct EntityQuery
{
    readonly Frame frame;
    readonly ulong* a, b, c, d, e, f;   // for each component: the entities that have it, one bit each
    readonly int words;
    fixed ulong candidates[EntityBits.Words];
    int word, index;
    ulong remainingBits;
    bool skipsCulled;

    internal EntityQuery(Frame frame, ulong* a, ulong* b, ulong* c, ulong* d, ulong* e, ulong* f)
    {
        this.frame = frame;
        this.a = a;
        this.b = b;
        this.c = c;
        this.d = d;
        this.e = e;
        this.f = f;
        words = (frame.End + 63) >> 6;
        word = -1;
        for (int w = 0; w < words; w++) candidates[w] = a[w] & b[w] & c[w] & d[w] & e[w] & f[w];
    }

    /// <summary>Also skips the entities that the player can't see, if this tick is a predicted one.</summary>
    public EntityQuery SkipCulled()
    {
        skipsCulled = true;
        return this;
    }

    public readonly EntityQuery GetEnumerator() => this;

    public readonly EntityRef Current => new(index, frame.VersionOf(index));

    public bool MoveNext()
    {
        while (true)
        {
            while (remainingBits == 0)
            {
                word++;
                if (word >= words) return false;
                remainingBits = candidates[word];
            }
            int bit = BitOperations.TrailingZeroCount(remainingBits);
            remainingBits &= remainingBits - 1;
            index = (word << 6) + bit;
            if ((a[word] & b[word] & c[word] & d[word] & e[word] & f[word] & (1UL << bit)) == 0) continue;
            if (!skipsCulled || !frame.IsCulled(index)) return true;
        }
    }
}
