namespace Velmora.Engine;

/// <summary>Checksums, saving, loading and comparing of frames.</summary>
public sealed unsafe partial class Frame
{
    static readonly System.Runtime.CompilerServices.ConditionalWeakTable<IWire, byte[]> written = [];

    // Records are never changed in place, so each is serialized only once.
    static ReadOnlySpan<byte> Bytes(IWire? record) =>
        record == null ? [] : written.GetValue(record, BitStream.Write);

    static readonly Shape ContactsShape = Shape.List<int>(Shape.Of<int>());

    Shape GlobalsShape => field ??= Shape.Of(Rules.Globals);

    /// <summary>
    /// Returns a checksum of the state. It costs more than a tick, so calculate it only to compare frames.
    /// </summary>
    public ulong Checksum()
    {
        ulong sum = 1;
        Shape.AddToChecksum(ref sum, (byte*)&head->Tick, sizeof(int) * 2);
        Shape.AddToChecksum(ref sum, (byte*)&head->Random, sizeof(FrameRandom));
        Shape.AddToChecksum(ref sum, (byte*)&head->Systems, sizeof(ulong));
        Shape.AddToChecksum(ref sum, (byte*)&head->Regions, sizeof(ulong));
        GlobalsShape.AddToChecksum(ref sum, Heap, GlobalsMemory);
        foreach (var entity in All())
        {
            Shape.AddToChecksum(ref sum, (byte*)&entity, sizeof(EntityRef));
            foreach (var kind in layout.Kinds)
            {
                byte* component = FindRaw(kind, entity.Index);
                if (component == null) continue;
                int number = kind.Number;
                Shape.AddToChecksum(ref sum, (byte*)&number, 4);
                kind.Shape.AddToChecksum(ref sum, Heap, component);
            }
        }
        ContactsShape.AddToChecksum(ref sum, Heap, (byte*)&head->Contacts);
        foreach (var record in records)
            fixed (byte* bytes = Bytes(record))
                Shape.AddToChecksum(ref sum, bytes, Bytes(record).Length);
        return sum;
    }

    public byte[] Save()
    {
        var writer = new FrameWriter();
        writer.Bytes((byte*)head, sizeof(FrameHead));
        GlobalsShape.Save(writer, Heap, GlobalsMemory);
        foreach (var kind in layout.Kinds)
            foreach (var entity in All())
            {
                byte* component = FindRaw(kind, entity.Index);
                writer.Int(component == null ? 0 : 1);
                if (component != null) kind.Shape.Save(writer, Heap, component);
            }
        ContactsShape.Save(writer, Heap, (byte*)&head->Contacts);
        foreach (var record in records)
        {
            writer.Int(record == null ? -1 : Bytes(record).Length);
            writer.Bytes(Bytes(record));
        }
        return writer.ToArray();
    }

    /// <summary>Loads a saved frame of the same match. This frame must be new.</summary>
    public void Load(byte[] saved)
    {
        var reader = new FrameReader(saved);
        reader.Bytes((byte*)head, sizeof(FrameHead));
        GlobalsShape.Load(reader, Heap, GlobalsMemory);
        foreach (var kind in layout.Kinds)
            foreach (var entity in All())
            {
                bool isThere = reader.Int() != 0;
                if (isThere) kind.Shape.Load(reader, Heap, Place(kind, entity));
            }
        ContactsShape.Load(reader, Heap, (byte*)&head->Contacts);
        for (int slot = 0; slot < MaxPlayers; slot++)
        {
            int length = reader.Int();
            records[slot] = length < 0 ? null : BitStream.Read(Rules.NewRecord(), reader.ReadBytes(length));
        }
        IsVerified = true;
    }

    /// <summary>
    /// Returns the first field in which two frames differ, with both values, or null if they are equal.
    /// </summary>
    public string? Difference(Frame other)
    {
        if (Tick != other.Tick) return $"tick: {Tick} / {other.Tick}";
        if (!Random.Equals(other.Random)) return "the random generator: one has drawn more than the other";
        if (GlobalsShape.Difference(Heap, GlobalsMemory, other.Heap, other.GlobalsMemory, "globals") is { } found)
            return found;
        for (int i = 0; i < Math.Max(Top, other.Top); i++)
        {
            var mine = new EntityRef(i, VersionOf(i));
            var its = new EntityRef(i, other.VersionOf(i));
            if (mine != its || Exists(mine) != other.Exists(its))
                return $"entity {i}: {(Exists(mine) ? mine : default)}"
                    + $" / {(other.Exists(its) ? its : default)}";
            if (!Exists(mine)) continue;
            foreach (var kind in layout.Kinds)
            {
                byte* a = FindRaw(kind, i), b = other.FindRaw(kind, i);
                if (a == null && b == null) continue;
                if (a == null || b == null) return $"{mine}: only one has a {kind.Name}";
                if (kind.Shape.Difference(Heap, a, other.Heap, b, $"{mine} {kind.Name}") is { } field) return field;
            }
        }
        for (int slot = 0; slot < MaxPlayers; slot++)
            if (!Bytes(records[slot]).SequenceEqual(Bytes(other.records[slot]))) return $"the record of player {slot}";
        return Checksum() == other.Checksum() ? null : "contacts, systems or open parts of the map";
    }
}
