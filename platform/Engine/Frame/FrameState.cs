/*
 * Reduces a frame to a checksum, turns it into bytes and back, and names the first difference
 * between two frames. Shapes handle the typed memory of globals, components and contacts, together
 * with the heap it refers to. Player records are managed objects outside that memory, so they are
 * handled as serialized bytes. Load reads by position what Save wrote, so a change to the order or
 * content of one must be made in the other.
 */
namespace Velmora.Engine;

/// <summary>Checksums, saving, loading and comparing of frames.</summary>
public sealed unsafe partial class Frame
{
    /// <summary>
    /// Keyed by object identity and shared by all frames, so frames that hold the same record
    /// object share its bytes. An entry doesn't keep its record alive. A record changed after its
    /// first use here would keep its old bytes.
    /// </summary>
    static readonly System.Runtime.CompilerServices.ConditionalWeakTable<INetworkMessage, byte[]> recordBytes = [];

    // Records are never changed in place, so each is serialized only once.
    static ReadOnlySpan<byte> GetRecordBytes(INetworkMessage? record) =>
        record == null ? [] : recordBytes.GetValue(record, BitStream.Write);

    static readonly Shape ContactsShape = Shape.List<int>(Shape.Of<int>());

    Shape GlobalsShape => field ??= Shape.Of(Rules.Globals);

    /// <summary>
    /// Returns a checksum of the state. It costs more than a tick, so calculate it only to compare frames.
    /// </summary>
    public ulong Checksum()
    {
        // Only chosen header fields count. Frames that differ just in MaxEnd, RemovedKinds or
        // FreedEntities, for example, get the same sum.
        ulong sum = 1;
        Shape.AddToChecksum(ref sum, (byte*)&head->Tick, sizeof(int) * 2);          // Tick and PlayerCount
        Shape.AddToChecksum(ref sum, (byte*)&head->Random, sizeof(FrameRandom));
        Shape.AddToChecksum(ref sum, (byte*)&head->Systems, sizeof(ulong));
        Shape.AddToChecksum(ref sum, (byte*)&head->ToggledRegions, sizeof(ulong));
        GlobalsShape.AddToChecksum(ref sum, Heap, GlobalsMemory);
        foreach (var entity in All())
        {
            Shape.AddToChecksum(ref sum, (byte*)&entity, sizeof(EntityRef));
            foreach (var kind in layout.Kinds)
            {
                byte* component = FindRaw(kind, entity.Index);
                if (component == null) continue;
                // The number tells kinds apart: without it, equal bytes in components of two
                // different kinds would add the same data.
                int number = kind.Number;
                Shape.AddToChecksum(ref sum, (byte*)&number, 4);
                kind.Shape.AddToChecksum(ref sum, Heap, component);
            }
        }
        ContactsShape.AddToChecksum(ref sum, Heap, (byte*)&head->Contacts);
        // A null record has an empty span, so it adds no bytes.
        foreach (var record in records)
            fixed (byte* bytes = GetRecordBytes(record))
                Shape.AddToChecksum(ref sum, bytes, GetRecordBytes(record).Length);
        return sum;
    }

    public byte[] Save()
    {
        var writer = new FrameWriter();
        writer.WriteBytes((byte*)head, sizeof(FrameHead));
        GlobalsShape.Save(writer, Heap, GlobalsMemory);
        // Places in the pools aren't saved. For each kind, every entity gets a flag: if only the
        // second of two entities has the kind, this writes 0, 1 and then that component.
        foreach (var kind in layout.Kinds)
            foreach (var entity in All())
            {
                byte* component = FindRaw(kind, entity.Index);
                writer.WriteInt(component == null ? 0 : 1);
                if (component != null) kind.Shape.Save(writer, Heap, component);
            }
        ContactsShape.Save(writer, Heap, (byte*)&head->Contacts);
        foreach (var record in records)
        {
            // Length -1 keeps a missing record distinct from one that serializes to zero bytes.
            writer.WriteInt(record == null ? -1 : GetRecordBytes(record).Length);
            writer.WriteBytes(GetRecordBytes(record));
        }
        return writer.ToArray();
    }

    /// <summary>Loads a saved frame of the same match. This frame must be new.</summary>
    public void Load(byte[] savedFrame)
    {
        var reader = new FrameReader(savedFrame);
        // The header must come first, because it holds the existing entities that the loops below
        // go through. Its Contacts handle belongs to the saved heap; the elements follow
        // separately.
        reader.ReadInto((byte*)head, sizeof(FrameHead));
        GlobalsShape.Load(reader, Heap, GlobalsMemory);
        foreach (var kind in layout.Kinds)
            foreach (var entity in All())
            {
                bool hasComponent = reader.ReadInt() != 0;
                // Adding takes the lowest free place, so a component's place can differ from the
                // one in the saved frame.
                if (hasComponent) kind.Shape.Load(reader, Heap, AddZeroed(kind, entity));
            }
        ContactsShape.Load(reader, Heap, (byte*)&head->Contacts);
        for (int slot = 0; slot < MaxPlayers; slot++)
        {
            int length = reader.ReadInt();
            records[slot] = length < 0 ? null : BitStream.Read(Rules.NewRecord(), reader.ReadBytes(length));
        }
        // The flag isn't in the saved bytes, so a loaded frame counts as verified whatever the
        // saved one was.
        IsVerified = true;
    }

    /// <summary>
    /// Returns the first field in which two frames differ, with both values, or null if they are equal.
    /// </summary>
    public string? Difference(Frame other)
    {
        if (Tick != other.Tick) return $"tick: {Tick} / {other.Tick}";
        if (!Random.Equals(other.Random)) return "the random generator: one has drawn more than the other";
        if (GlobalsShape.Difference(Heap, GlobalsMemory, other.Heap, other.GlobalsMemory, "globals") is { } globals)
            return globals;
        // Going up to the larger End also finds entities that only the longer frame has.
        for (int i = 0; i < Math.Max(End, other.End); i++)
        {
            var entity = new EntityRef(i, VersionOf(i));
            var otherEntity = new EntityRef(i, other.VersionOf(i));
            // Versions count even where neither entity exists; the message then shows the default
            // reference on both sides.
            if (entity != otherEntity || Exists(entity) != other.Exists(otherEntity))
                return $"entity {i}: {(Exists(entity) ? entity : default)}"
                    + $" / {(other.Exists(otherEntity) ? otherEntity : default)}";
            if (!Exists(entity)) continue;
            foreach (var kind in layout.Kinds)
            {
                // Kinds come from this frame's layout, so both frames must have the same rules.
                byte* a = FindRaw(kind, i), b = other.FindRaw(kind, i);
                if (a == null && b == null) continue;
                if (a == null || b == null) return $"{entity}: only one has a {kind.Name}";
                if (kind.Shape.Difference(Heap, a, other.Heap, b, $"{entity} {kind.Name}") is { } field) return field;
            }
        }
        for (int slot = 0; slot < MaxPlayers; slot++)
            if (!GetRecordBytes(records[slot]).SequenceEqual(GetRecordBytes(other.records[slot])))
                return $"the record of player {slot}";
        // Systems, ToggledRegions and the contacts have no check of their own above, so only the
        // checksums reveal a difference there.
        return Checksum() == other.Checksum() ? null : "contacts, systems or open parts of the map";
    }
}
