using System.Security.Cryptography;

namespace Velmora.Engine;

/// <summary>
/// The closed ticks of a match. Each tick is stored as the difference from the previous one, which takes
/// about a dozen bytes. Network packets and recordings contain the same bytes.
/// </summary>
public sealed class TickLog(GameRules rules)
{
    const int HasInput = 1, HasFlags = 2, HasCommand = 4, HasRecord = 8;

    readonly List<int> tickEnds = [];
    readonly TickInput lastTick = new();
    byte[] bytes = new byte[4096];
    int usedBytes;

    public GameRules Rules => rules;

    public int Count => tickEnds.Count;

    /// <summary>The last tick.</summary>
    public TickInput LastTick => lastTick;

    /// <summary>Returns the bytes of a tick. Index: the number of the tick minus 1.</summary>
    public ReadOnlySpan<byte> this[int index] => Between(index, index + 1);

    /// <summary>Returns the bytes of several ticks, by their indexes. The one at the end isn't included.</summary>
    public ReadOnlySpan<byte> Between(int firstIndex, int endIndex) =>
        bytes.AsSpan(GetStart(firstIndex), GetStart(endIndex) - GetStart(firstIndex));

    int GetStart(int index) => index == 0 ? 0 : tickEnds[index - 1];

    public void Add(TickInput tick)
    {
        int changedSlots = 0, start = usedBytes;
        Reserve(2);
        for (int slot = 0; slot < Frame.MaxPlayers; slot++)
        {
            ref var current = ref tick.Slots[slot];
            ref var previous = ref lastTick.Slots[slot];
            int content = 0;
            if (current.Input != previous.Input) content |= HasInput;
            if (current.Flags != previous.Flags) content |= HasFlags;
            if (current.Command != null) content |= HasCommand;
            if (current.Record != null) content |= HasRecord;
            if (content == 0) continue;
            changedSlots |= 1 << slot;
            AppendByte((byte)content);
            if ((content & HasInput) != 0) BitConverter.TryWriteBytes(Reserve(16), current.Input);
            if ((content & HasFlags) != 0) AppendByte(current.Flags);
            if ((content & HasCommand) != 0) AppendMessage(current.Command!, (byte)CommandType(current.Command!));
            if ((content & HasRecord) != 0) AppendMessage(current.Record!, 0);
        }
        BitConverter.TryWriteBytes(bytes.AsSpan(start), (ushort)changedSlots);
        tickEnds.Add(usedBytes);
        lastTick.CopyFrom(tick);
    }

    /// <summary>Adds closed ticks from another log.</summary>
    public void Add(ReadOnlySpan<byte> ticks)
    {
        while (ticks.Length > 0)
        {
            int length = AddNext(ticks);
            ticks = ticks[length..];
        }
    }

    /// <summary>Adds the first of these ticks and returns its length in bytes.</summary>
    public int AddNext(ReadOnlySpan<byte> ticks)
    {
        int length = Read(ticks, lastTick);
        ticks[..length].CopyTo(Reserve(length));
        tickEnds.Add(usedBytes);
        return length;
    }

    /// <summary>
    /// Reads a tick into an object that must contain the tick before it. Returns the number of bytes that were read.
    /// </summary>
    public int Read(ReadOnlySpan<byte> source, TickInput tick)
    {
        int changedSlots = BitConverter.ToUInt16(source), position = 2;
        for (int slot = 0; slot < Frame.MaxPlayers; slot++)
        {
            ref var target = ref tick.Slots[slot];
            target.Command = null;
            target.Record = null;
            if (((changedSlots >> slot) & 1) == 0) continue;
            int content = source[position];
            position++;
            if ((content & HasInput) != 0)
            {
                target.Input = BitConverter.ToUInt128(source[position..]);
                position += 16;
            }
            if ((content & HasFlags) != 0)
            {
                target.Flags = source[position];
                position++;
            }
            if ((content & HasCommand) != 0)
            {
                int type = source[position];
                position++;
                var command = type < rules.Commands.Count ? rules.Commands[type]() : null;
                target.Command = ReadMessage(command, source, ref position);
            }
            if ((content & HasRecord) != 0)
            {
                position++;
                target.Record = ReadMessage(rules.NewRecord(), source, ref position);
            }
        }
        return position;
    }

    /// <summary>Returns the number that stands for a command's type on the wire.</summary>
    public int CommandType(INetworkMessage command)
    {
        for (int i = 0; i < rules.Commands.Count; i++)
            if (rules.CommandTypes[i] == command.GetType()) return i;
        throw new ArgumentException($"{command.GetType().Name} isn't a command of this game");
    }

    void AppendMessage(INetworkMessage message, byte type)
    {
        byte[] messageBytes = BitStream.Write(message);
        AppendByte(type);
        BitConverter.TryWriteBytes(Reserve(2), (ushort)messageBytes.Length);
        messageBytes.CopyTo(Reserve(messageBytes.Length));
    }

    /// <summary>Reads a command or record. Returns null if the message is damaged: all clients skip it.</summary>
    static INetworkMessage? ReadMessage(INetworkMessage? message, ReadOnlySpan<byte> source, ref int position)
    {
        int start = position + 2, length = BitConverter.ToUInt16(source[position..]);
        position = start + length;
        try
        {
            if (message != null) return BitStream.Read(message, source[start..position]);
            Log.Warning("skipped a command of unknown kind");
        }
        catch (InvalidDataException exception)
        {
            Log.Warning($"skipped a damaged {message!.GetType().Name}: {exception.Message}");
        }
        return null;
    }

    void AppendByte(byte value) => Reserve(1)[0] = value;

    Span<byte> Reserve(int count)
    {
        while (usedBytes + count > bytes.Length) Array.Resize(ref bytes, bytes.Length * 2);
        usedBytes += count;
        return bytes.AsSpan(usedBytes - count, count);
    }

    // ---- recordings: a checksum, the settings of the match, its ticks

    static ReadOnlySpan<byte> FileMarker => "VELMORA1"u8;

    public void Save(Stream file, byte[] config)
    {
        byte[] content = [.. BitConverter.GetBytes(config.Length), .. config, .. bytes.AsSpan(0, usedBytes)];
        file.Write(FileMarker);
        file.Write(SHA256.HashData(content));
        file.Write(content);
    }

    /// <exception cref="InvalidDataException">The file isn't a recording, or it is damaged.</exception>
    public static TickLog Load(Stream file, GameRules rules, out byte[] config)
    {
        using var reader = new BinaryReader(file, System.Text.Encoding.UTF8, leaveOpen: true);
        if (!reader.ReadBytes(FileMarker.Length).AsSpan().SequenceEqual(FileMarker))
            throw new InvalidDataException("this isn't a recording of a match");
        byte[] checksum = reader.ReadBytes(SHA256.HashSizeInBytes);
        byte[] content = reader.ReadBytes((int)(file.Length - file.Position));
        if (!SHA256.HashData(content).AsSpan().SequenceEqual(checksum))
            throw new InvalidDataException("the recording is damaged or incomplete");
        int ticksStart = 4 + BitConverter.ToInt32(content);
        config = content[4..ticksStart];
        var log = new TickLog(rules);
        log.Add(content.AsSpan(ticksStart));
        return log;
    }
}
