using System.Numerics;

namespace Velmora.Engine;

/// <summary>One bit for each possible entity of a frame.</summary>
public unsafe struct EntityBits
{
    public const int Words = Frame.MaxEntities / 64;

    public fixed ulong Word[Words];

    public readonly bool Has(int i) => ((Word[i >> 6] >> i) & 1) != 0;

    public void Set(int i) => Word[i >> 6] |= 1UL << i;

    public void Clear(int i) => Word[i >> 6] &= ~(1UL << i);

    /// <summary>Index after the highest set bit; 0 if none is set.</summary>
    public readonly int End
    {
        get
        {
            for (int w = Words - 1; w >= 0; w--)
                if (Word[w] != 0) return ((w + 1) << 6) - BitOperations.LeadingZeroCount(Word[w]);
            return 0;
        }
    }

    /// <summary>Returns the lowest bit that is clear in both sets, or -1.</summary>
    public static int LowestFree(in EntityBits taken, in EntityBits freedThisTick)
    {
        for (int w = 0; w < Words; w++)
        {
            ulong free = ~(taken.Word[w] | freedThisTick.Word[w]);
            if (free != 0) return (w << 6) + BitOperations.TrailingZeroCount(free);
        }
        return -1;
    }
}
