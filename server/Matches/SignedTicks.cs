using System.Security.Cryptography;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// A match's closed ticks with a signature that covers all of them. Each packet carries it, so that any player can prove to
/// another machine what happened.
/// </summary>
sealed class SignedTicks(GameRules rules, byte[] key)
{
    const int Size = RelayPackets.SignatureBytes, Marked = 64;

    readonly List<byte[]> marks = [new byte[Size]];       // after every so many ticks
    readonly byte[] last = new byte[Size];
    byte[] scratch = new byte[1024];

    public TickLog Log { get; } = new(rules);

    /// <summary>Call it after each tick.</summary>
    public void Sign()
    {
        Next(last, Log.Count - 1);
        if (Log.Count % Marked == 0) marks.Add([.. last]);
    }

    void Next(byte[] signature, int tick)
    {
        var bytes = Log[tick];
        if (scratch.Length < Size + bytes.Length) scratch = new byte[Size + bytes.Length];
        signature.CopyTo(scratch, 0);
        bytes.CopyTo(scratch.AsSpan(Size));
        Span<byte> hash = stackalloc byte[HMACSHA256.HashSizeInBytes];
        HMACSHA256.HashData(key, scratch.AsSpan(0, Size + bytes.Length), hash);
        hash[..Size].CopyTo(signature);
    }

    /// <summary>Of the first so many ticks.</summary>
    public ReadOnlySpan<byte> Signature(int count)
    {
        if (count == Log.Count) return last;
        byte[] signature = [.. marks[count / Marked]];
        for (int tick = count / Marked * Marked; tick < count; tick++) Next(signature, tick);
        return signature;
    }

    /// <summary>Whether a player who has so many ticks has lived through the same match.</summary>
    public bool Agrees(int count, ReadOnlySpan<byte> signature) =>
        count >= 0 && count <= Log.Count && CryptographicOperations.FixedTimeEquals(Signature(count), signature);

    /// <summary>Up to which tick something came from the player of each slot, as far as others have told it.</summary>
    public int[] Heard { get; } = new int[Frame.MaxPlayers];

    /// <summary>What a player has brought, or null when its signature doesn't hold.</summary>
    public static SignedTicks? Read(GameRules rules, byte[] key, byte[] signature, byte[] ticks)
    {
        var read = new SignedTicks(rules, key);
        return read.Add(signature, ticks) ? read : null;
    }

    /// <summary>Takes over what was closed elsewhere, or earlier.</summary>
    /// <returns>false: the signature doesn't hold, and so nothing here does</returns>
    public bool Add(ReadOnlySpan<byte> signature, ReadOnlySpan<byte> ticks)
    {
        try
        {
            for (int at = 0; at < ticks.Length; Sign())
            {
                at += Log.AddNext(ticks[at..]);
                for (int slot = 0; slot < Heard.Length; slot++)
                    if (Log.Last.Slots[slot].Flags == 0) Heard[slot] = Log.Count;
            }
        }
        catch (Exception damaged) when (damaged is ArgumentException or IndexOutOfRangeException) { return false; }
        return CryptographicOperations.FixedTimeEquals(last, signature);
    }
}
