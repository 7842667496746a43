namespace Velmora.Engine;

/// <summary>
/// Describes a record's memory as a short list of steps: runs of plain data, lists and unions. Operations
/// that need neither names nor wire order use these steps, because they are faster than visiting each field.
/// </summary>
public sealed unsafe partial class Shape
{
    enum StepKind { Run, List, Union }

    // Shape: the elements of a list, or the union itself
    readonly record struct Step(StepKind Kind, int Offset, int Bytes, Shape? Shape);

    Step[] Plan => field ??= CreatePlan();

    Step[] CreatePlan()
    {
        var steps = new List<Step>();
        Collect(this, 0, steps);
        steps.Sort((a, b) => a.Offset.CompareTo(b.Offset));
        for (int i = steps.Count - 1; i > 0; i--)
        {
            var (a, b) = (steps[i - 1], steps[i]);
            if (a.Kind != StepKind.Run || b.Kind != StepKind.Run || a.Offset + a.Bytes != b.Offset) continue;
            steps[i - 1] = a with { Bytes = a.Bytes + b.Bytes };
            steps.RemoveAt(i);
        }
        return [.. steps];
    }

    /// <summary>Creates the list of steps in advance, so that its first use doesn't take longer.</summary>
    internal void Prepare()
    {
        foreach (var step in Plan)
            if (step.Kind == StepKind.List) step.Shape!.Prepare();
            else if (step.Kind == StepKind.Union)
                foreach (var member in step.Shape!.Members) member.Shape.Prepare();
    }

    static void Collect(Shape shape, int offset, List<Step> steps)
    {
        switch (shape.Kind)
        {
            case ShapeKind.Record:
                foreach (var member in shape.Members) Collect(member.Shape, offset + member.Offset, steps);
                break;
            case ShapeKind.Array:
                for (int i = 0; i < shape.Length; i++) Collect(shape.Element!, offset + i * shape.Element!.Size, steps);
                break;
            case ShapeKind.List or ShapeKind.Map:
                steps.Add(new(StepKind.List, offset, 4, shape.Element));
                break;
            case ShapeKind.Union:
                steps.Add(new(StepKind.Union, offset, shape.Size, shape));
                break;
            default:
                steps.Add(new(StepKind.Run, offset, shape.Size, null));
                break;
        }
    }

    /// <summary>Returns the shape of a union's active member, or null.</summary>
    Shape? GetActiveMember(byte* union)
    {
        int tag = *(int*)union;
        return tag > 0 && tag <= Members.Length ? Members[tag - 1].Shape : null;
    }

    /// <summary>Frees all lists of a record, nested ones included, and sets their handles to 0.</summary>
    public void FreeLists(Heap heap, byte* address)
    {
        if (!HasHandles) return;
        foreach (var step in Plan)
            if (step.Kind == StepKind.List)
            {
                int list = *(int*)(address + step.Offset);
                if (step.Shape!.HasHandles)
                    for (int i = 0, count = heap.Count(list); i < count; i++)
                        step.Shape.FreeLists(heap, heap.At(list, i));
                heap.Free(list);
                *(int*)(address + step.Offset) = 0;
            }
            else if (step.Kind == StepKind.Union)
                step.Shape!.GetActiveMember(address + step.Offset)?.FreeLists(heap,
                    address + step.Offset + UnionValueOffset);
    }

    /// <summary>
    /// Copies a record's lists to another heap, nested lists included, and makes the record refer to the copies. Call
    /// it after the record's bytes have been copied.
    /// </summary>
    public void CopyLists(Heap sourceHeap, Heap targetHeap, byte* address)
    {
        if (!HasHandles) return;
        foreach (var step in Plan)
            if (step.Kind == StepKind.List)
            {
                int source = *(int*)(address + step.Offset);
                if (source == 0) continue;
                var element = step.Shape!;
                int count = sourceHeap.Count(source);
                int list = targetHeap.CreateList(element.Size, count);
                for (int i = 0; i < count; i++)
                {
                    byte* copy = targetHeap.Append(list);
                    Buffer.MemoryCopy(sourceHeap.At(source, i), copy, element.Size, element.Size);
                    element.CopyLists(sourceHeap, targetHeap, copy);
                }
                *(int*)(address + step.Offset) = list;
            }
            else if (step.Kind == StepKind.Union)
                step.Shape!.GetActiveMember(address + step.Offset)?.CopyLists(sourceHeap, targetHeap,
                    address + step.Offset + UnionValueOffset);
    }

    /// <summary>Returns a hash of a record's plain data, without the padding between the fields.</summary>
    public int Hash(byte* address)
    {
        ulong sum = (ulong)Seed;
        AddToChecksum(ref sum, default, address);
        return (int)(sum ^ sum >> 32);
    }

    /// <summary>Adds a record with its lists to a checksum.</summary>
    public void AddToChecksum(ref ulong sum, Heap heap, byte* address)
    {
        foreach (var step in Plan)
        {
            byte* data = address + step.Offset;
            switch (step.Kind)
            {
                case StepKind.Run:
                    AddToChecksum(ref sum, data, step.Bytes);
                    break;
                case StepKind.Union:
                    AddToChecksum(ref sum, data, 4);
                    step.Shape!.GetActiveMember(data)?.AddToChecksum(ref sum, heap, data + UnionValueOffset);
                    break;
                case StepKind.List:
                    if (heap.IsNone) break;
                    int list = *(int*)data;
                    int count = heap.Count(list);
                    AddToChecksum(ref sum, (byte*)&count, 4);
                    for (int i = 0; i < count; i++) step.Shape!.AddToChecksum(ref sum, heap, heap.At(list, i));
                    break;
            }
        }
    }

    internal static void AddToChecksum(ref ulong sum, byte* data, int bytes)
    {
        ulong s = sum;
        for (; bytes >= 8; bytes -= 8, data += 8) s = (ulong.RotateLeft(s, 27) ^ *(ulong*)data) * 0x9E3779B97F4A7C15;
        for (; bytes > 0; bytes--, data++) s = (ulong.RotateLeft(s, 9) ^ *data) * 0x9E3779B97F4A7C15;
        sum = s;
    }
}
