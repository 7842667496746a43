/*
 * Walks a record recursively, choosing by Kind at each level and passing the address of each part
 * down. Save and Load must mirror each other case by case, because the saved bytes hold no field
 * names: both visit Members in wire order, so a change to that order changes the format. A list is
 * stored in the record as a handle that belongs to one heap, so its entries are saved, printed and
 * compared, not the handle. Values without a case of their own are treated as Size raw bytes.
 */
using System.Reflection;
using System.Text;

namespace Velmora.Engine;

/// <summary>Operations that need names or wire order: saving, loading, printing and comparing.</summary>
public sealed unsafe partial class Shape
{
    public void Save(FrameWriter writer, Heap heap, byte* address)
    {
        switch (Kind)
        {
            case ShapeKind.Record:
                foreach (var member in Members) member.Shape.Save(writer, heap, address + member.Offset);
                break;
            case ShapeKind.Array:
                for (int i = 0; i < Length; i++) Element!.Save(writer, heap, address + i * Element.Size);
                break;
            case ShapeKind.Union:
                // Only the active member follows the tag. With tag 0 nothing follows, and Load
                // relies on the same rule.
                writer.WriteInt(*(int*)address);
                GetActiveMember(address)?.Save(writer, heap, address + UnionValueOffset);
                break;
            case ShapeKind.List or ShapeKind.Map:
                int list = *(int*)address;
                // -1 stands for a missing list and 0 for an empty one, so that Load can restore
                // handle 0 in the first case only.
                writer.WriteInt(list == 0 ? -1 : heap.Count(list));
                for (int i = 0, count = heap.Count(list); i < count; i++) Element!.Save(writer, heap, heap.At(list, i));
                break;
            case ShapeKind.Bool:
                writer.WriteInt(*address);
                // One byte in memory, but four in the saved frame. Load reads four and stores 1 or
                // 0.
                break;
            case ShapeKind.Text:
                ((QString64*)address)->Save(writer);
                break;
            default:
                writer.WriteBytes(address, Size);
                break;
        }
    }

    /// <summary>
    /// Handles already at the address are overwritten, not freed. If the data is invalid, the
    /// exception leaves the record partly loaded.
    /// </summary>
    public void Load(FrameReader reader, Heap heap, byte* address)
    {
        switch (Kind)
        {
            case ShapeKind.Record:
                foreach (var member in Members) member.Shape.Load(reader, heap, address + member.Offset);
                break;
            case ShapeKind.Array:
                for (int i = 0; i < Length; i++) Element!.Load(reader, heap, address + i * Element.Size);
                break;
            case ShapeKind.Union:
                int tag = reader.ReadInt();
                // Checked before the tag is stored, since it is used as an index into Members.
                if (tag < 0 || tag > Members.Length) throw new InvalidDataException($"{Name} has no member {tag}");
                // Members differ in size, so clearing the whole union keeps bytes of the former
                // value from staying behind a smaller one.
                new Span<byte>(address, Size).Clear();
                *(int*)address = tag;
                GetActiveMember(address)?.Load(reader, heap, address + UnionValueOffset);
                break;
            case ShapeKind.List or ShapeKind.Map:
                int count = reader.ReadInt();
                // Limits the count before memory is reserved for it: with 200 bytes left, a count
                // of 201 throws. -1 is allowed and becomes handle 0 below, where the loop then
                // doesn't run.
                if (count < -1 || count > reader.BytesLeft)
                    throw new InvalidDataException($"a list can't have {count} entries");
                int list = count < 0 ? 0 : heap.CreateList(Element!.Size, count);
                for (int i = 0; i < count; i++) Element!.Load(reader, heap, heap.Append(list));
                *(int*)address = list;
                break;
            case ShapeKind.Bool:
                *address = reader.ReadInt() != 0 ? (byte)1 : (byte)0;
                break;
            case ShapeKind.Text:
                ((QString64*)address)->Load(reader);
                break;
            default:
                reader.ReadInto(address, Size);
                break;
        }
    }

    /// <summary>Prints a record as text, one field per line.</summary>
    public void Print(StringBuilder text, Heap heap, byte* address, string name, int depth = 0)
    {
        // The caller passes the name, because a shape knows its type but not the field or index it
        // is stored under.
        text.Append(' ', depth * 2).Append(name);
        switch (Kind)
        {
            case ShapeKind.Record:
                text.Append('\n');
                foreach (var member in Members)
                    member.Shape.Print(text, heap, address + member.Offset, member.Name, depth + 1);
                break;
            case ShapeKind.Array:
                text.Append('\n');
                for (int i = 0; i < Length; i++)
                    Element!.Print(text, heap, address + i * Element.Size, $"[{i}]", depth + 1);
                break;
            case ShapeKind.Union:
                text.Append('\n');
                int tag = *(int*)address;
                // An active member exists only for tags from 1 to Members.Length, which makes the
                // index tag - 1 valid. Otherwise just the union's own name is printed.
                if (GetActiveMember(address) is { } active)
                    active.Print(text, heap, address + UnionValueOffset, Members[tag - 1].Name, depth + 1);
                break;
            case ShapeKind.List or ShapeKind.Map:
                int list = *(int*)address;
                text.Append(list == 0 ? " none\n" : $" {heap.Count(list)}\n");
                for (int i = 0, count = heap.Count(list); i < count; i++)
                    Element!.Print(text, heap, heap.At(list, i), $"[{i}]", depth + 1);
                break;
            default:
                text.Append(" : ").Append(Text(address)).Append('\n');
                break;
        }
    }

    /// <summary>Returns a plain value as readable text.</summary>
    string Text(byte* address) => boxer(address).ToString()!;

    /// <summary>
    /// A delegate type of its own is needed because pointers can't be type arguments, as in Func.
    /// </summary>
    delegate object Boxer(byte* at);

    /// <summary>
    /// Type is known only at run time, so Box is bound to it by reflection. The delegate is kept,
    /// and later calls for this shape skip that step.
    /// </summary>
    Boxer boxer => field ??= typeof(Shape).GetMethod(nameof(Box), BindingFlags.NonPublic | BindingFlags.Static)!
        .MakeGenericMethod(Type).CreateDelegate<Boxer>();

    /// <summary>
    /// Boxing as T makes ToString run the type's own version.
    /// </summary>
    static object Box<T>(byte* address) where T : unmanaged => *(T*)address;

    /// <summary>
    /// Returns the path of the first field that differs between two records, with both values, or null.
    /// </summary>
    public string? Difference(Heap heapA, byte* a, Heap heapB, byte* b, string path)
    {
        switch (Kind)
        {
            case ShapeKind.Record:
                foreach (var member in Members)
                {
                    // The path grows on the way down. For path "Unit" and a list field Items with
                    // 3 and 4 entries, the result is "Unit.Items: 3 / 4 entries".
                    string field = $"{path}.{member.Name}";
                    var difference = member.Shape.Difference(heapA, a + member.Offset, heapB, b + member.Offset, field);
                    if (difference != null) return difference;
                }
                return null;
            case ShapeKind.Array:
                for (int i = 0; i < Length; i++)
                {
                    int offset = i * Element!.Size;
                    var difference = Element.Difference(heapA, a + offset, heapB, b + offset, $"{path}[{i}]");
                    if (difference != null) return difference;
                }
                return null;
            case ShapeKind.Union:
                // Different tags end the comparison here, with the tag numbers as the values.
                // After this, the active member of a describes both sides.
                if (*(int*)a != *(int*)b) return $"{path}: member {*(int*)a} / {*(int*)b}";
                return GetActiveMember(a)?.Difference(heapA, a + UnionValueOffset, heapB, b + UnionValueOffset,
                    $"{path}.{Members[*(int*)a - 1].Name}");
            case ShapeKind.List or ShapeKind.Map:
                int listA = *(int*)a;
                int listB = *(int*)b;
                int count = heapA.Count(listA);
                // The counts are compared first, so that every index below exists in both lists.
                if (count != heapB.Count(listB)) return $"{path}: {count} / {heapB.Count(listB)} entries";
                for (int i = 0; i < count; i++)
                {
                    byte* itemA = heapA.At(listA, i), itemB = heapB.At(listB, i);
                    var difference = Element!.Difference(heapA, itemA, heapB, itemB, $"{path}[{i}]");
                    if (difference != null) return difference;
                }
                return null;
            default:
                // Compares the bytes and creates text only if they differ.
                return new Span<byte>(a, Size).SequenceEqual(new Span<byte>(b, Size))
                    ? null : $"{path}: {Text(a)} / {Text(b)}";
        }
    }
}
