using System.Security.Cryptography;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// The closed ticks of a match, with a signature that covers all of them. Each packet contains the signature, so any
/// player can prove to another server what has happened.
/// </summary>
sealed class SignedTicks(GameRules rules, byte[] key)
{
    const int SignatureBytes = RelayPackets.SignatureBytes, TicksPerCheckpoint = 64;

    readonly List<byte[]> checkpoints = [new byte[SignatureBytes]];       // the signatures after every 64 ticks
    readonly byte[] lastSignature = new byte[SignatureBytes];
    // This object is kept, because preparing the key takes longer than signing a tick.
    readonly IncrementalHash hash = IncrementalHash.CreateHMAC(HashAlgorithmName.SHA256, key);

    public TickLog Log { get; } = new(rules);

    /// <summary>Call it after each tick.</summary>
    public void Sign()
    {
        Extend(lastSignature, Log.Count - 1);
        if (Log.Count % TicksPerCheckpoint == 0) checkpoints.Add([.. lastSignature]);
    }

    void Extend(byte[] signature, int tick)
    {
        hash.AppendData(signature);
        hash.AppendData(Log[tick]);
        Span<byte> newHash = stackalloc byte[HMACSHA256.HashSizeInBytes];
        hash.GetHashAndReset(newHash);
        newHash[..SignatureBytes].CopyTo(signature);
    }

    /// <summary>Returns the signature of the first ticks.</summary>
    public ReadOnlySpan<byte> GetSignature(int count)
    {
        if (count == Log.Count) return lastSignature;
        byte[] signature = [.. checkpoints[count / TicksPerCheckpoint]];
        for (int tick = count / TicksPerCheckpoint * TicksPerCheckpoint; tick < count; tick++) Extend(signature, tick);
        return signature;
    }

    /// <summary>Returns whether a player with this signature has the same first ticks.</summary>
    public bool Verify(int count, ReadOnlySpan<byte> signature) =>
        count >= 0 && count <= Log.Count && CryptographicOperations.FixedTimeEquals(GetSignature(count), signature);

    /// <summary>
    /// For each slot, the number of ticks up to the last one in which its player was present. Covers only ticks that
    /// <see cref="Add"/> has read.
    /// </summary>
    public int[] LastInputTicks { get; } = new int[Frame.MaxPlayers];

    /// <summary>Returns the ticks that a player has sent, or null if the signature is invalid.</summary>
    public static SignedTicks? Read(GameRules rules, byte[] key, byte[] signature, byte[] ticks)
    {
        var signedTicks = new SignedTicks(rules, key);
        return signedTicks.Add(signature, ticks) ? signedTicks : null;
    }

    /// <summary>Adds ticks that were closed elsewhere, or earlier.</summary>
    /// <returns>False if the signature is invalid. Then nothing in this log can be trusted.</returns>
    public bool Add(ReadOnlySpan<byte> signature, ReadOnlySpan<byte> ticks)
    {
        try
        {
            int position = 0;
            while (position < ticks.Length)
            {
                position += Log.AddNext(ticks[position..]);
                for (int slot = 0; slot < LastInputTicks.Length; slot++)
                    if (Log.LastTick.Slots[slot].IsPresent) LastInputTicks[slot] = Log.Count;
                Sign();
            }
        }
        catch (Exception exception) when (exception is ArgumentException or IndexOutOfRangeException) { return false; }
        return CryptographicOperations.FixedTimeEquals(lastSignature, signature);
    }
}
