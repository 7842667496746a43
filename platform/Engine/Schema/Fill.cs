/*
 * Writes parsed JSON data into a record's memory by descending through the shape and the data
 * together. Fill chooses by Kind: records look up each data field among Members, unions go through
 * FillUnion, lists are built on the heap and their handle is stored, and FillValue converts plain
 * values by Type. Data that doesn't match goes to ReportError, and filling goes on with the next
 * value. An object given for a list of unions is a set of changes to the list already there, which
 * ApplyListChanges merges into a new list.
 */
using System.Globalization;
using System.Text.Json;

namespace Velmora.Engine;

/// <summary>Resolves asset names and receives the errors while records are filled from data.</summary>
public interface IDataReader
{
    /// <summary>
    /// Returns the ID of an asset. A name without a slash means an asset in the folder of
    /// the data file. If the asset doesn't exist, reports an error and returns 0.
    /// </summary>
    long Resolve(string name, Type assetClass, DataNode node);

    /// <summary>
    /// Callers go on after this returns, so one pass can report several errors.
    /// </summary>
    void ReportError(DataNode node, string fix);
}

/// <summary>
/// Fills records from data. Fields that are missing in the data keep their values, so a prototype can start with a copy
/// of its base. After an error, reading continues.
/// </summary>
public sealed unsafe partial class Shape
{
    /// <summary>
    /// The memory at address must already hold a valid value, zeroed or copied from a base: union
    /// tags and list handles in it are read before they are replaced.
    /// </summary>
    public void Fill(IDataReader reader, Heap heap, byte* address, DataNode data)
    {
        // The order of the cases matters. Those with a condition take the accepted notations, and
        // the unconditional ones after them report whatever is left.
        switch (Kind)
        {
            case ShapeKind.Record when !data.IsObject:
                reader.ReportError(data, $"a {Name} is written {{ … }}");
                break;
            case ShapeKind.Record:
                foreach (var (name, value) in data.Fields)
                {
                    // Names must match exactly, including upper and lower case.
                    int index = System.Array.FindIndex(Members, member => member.Name == name);
                    // The message for an unknown name offers only settings, sorted by name. A
                    // field that exists but isn't a setting gets a message of its own.
                    if (index < 0)
                        reader.ReportError(value, $"{Name} has no \"{name}\"; it has "
                            + string.Join(", ", Members.Where(m => m.IsSetting).Select(m => m.Name).Order()));
                    else if (!Members[index].IsSetting)
                        reader.ReportError(value,
                            $"\"{name}\" belongs to the match; \"velmora fields {Name}\" says what can be set");
                    else Members[index].Shape.Fill(reader, heap, address + Members[index].Offset, value);
                }
                break;
            // The single field's name selects the member and its value fills it, so an object with
            // no field or with two is an error.
            case ShapeKind.Union when data.IsObject && data.Fields.Count == 1:
                FillUnion(reader, heap, address, data.Fields[0].Name, data.Fields[0].Value);
                break;
            case ShapeKind.Union:
                ReportInvalidUnion(reader, data);
                break;
            case ShapeKind.List when data.IsList:
                // A list in the data replaces the one from the base as a whole. An empty one is
                // stored as handle 0, without creating a list.
                int list = data.Items.Count == 0 ? 0 : heap.CreateList(Element!.Size, data.Items.Count);
                foreach (var item in data.Items) Element!.Fill(reader, heap, heap.Append(list), item);
                *(int*)address = list;
                break;
            // An object instead of a list means changes to the list whose handle is stored here.
            // The handle of the merged list then takes its place.
            case ShapeKind.List when data.IsObject && Element!.Kind == ShapeKind.Union:
                *(int*)address = ApplyListChanges(reader, heap, *(int*)address, data);
                break;
            // Elements beyond the given ones keep their values: with Length 4 and two items,
            // elements 2 and 3 stay as they are.
            case ShapeKind.Array when data.IsList && data.Items.Count <= Length:
                for (int i = 0; i < data.Items.Count; i++)
                    Element!.Fill(reader, heap, address + i * Element.Size, data.Items[i]);
                break;
            case ShapeKind.List or ShapeKind.Map or ShapeKind.Array:
                reader.ReportError(data, Kind == ShapeKind.Array ? $"a list of {Length} at most is written [ … ]"
                    : "a list is written [ … ]");
                break;
            default:
                FillValue(reader, address, data);
                break;
        }
    }

    /// <summary>
    /// Applies changes, written { "NAME": { … } }, to a list of unions from the base. NAME is the kind of the element
    /// to change. If the list has none of this kind, a new element is added at the front. Returns the changed copy of
    /// the list.
    /// </summary>
    int ApplyListChanges(IDataReader reader, Heap heap, int baseList, DataNode data)
    {
        // The tag is the first int of each union, so the kinds can be read without looking at the
        // values.
        int[] baseTags = [.. Enumerable.Range(0, heap.Count(baseList)).Select(i => *(int*)heap.At(baseList, i))];
        // Enough room for the case that every change adds an element. With 3 base elements and 2
        // changes, one of them for a kind that exists, 5 are reserved and 4 used.
        int list = heap.CreateList(Element!.Size, baseTags.Length + data.Fields.Count);
        // New elements are appended in this first pass, before any base element is copied. That
        // puts them at the front.
        foreach (var (name, value) in data.Fields)
        {
            int count = baseTags.Count(tag => tag == Element.TagOf(name));
            if (count == 0) Element.FillUnion(reader, heap, heap.Append(list), name, value);
            else if (count > 1)
                reader.ReportError(value,
                    $"the base has {count} of {name}, so it's unclear which is meant; write the whole list, [ … ]");
        }
        // The second pass keeps the order of the base. Each element is copied first and changed
        // afterwards, so fields that the data doesn't name keep the base's values.
        for (int i = 0; i < baseTags.Length; i++)
        {
            byte* element = heap.Append(list);
            Buffer.MemoryCopy(heap.At(baseList, i), element, Element.Size, Element.Size);
            foreach (var (name, value) in data.Fields)
                if (Element.TagOf(name) == baseTags[i]) Element.FillUnion(reader, heap, element, name, value);
        }
        return list;
    }

    /// <summary>Returns the number of the member with this name, counted from 1, or 0 if there is none.</summary>
    int TagOf(string name) => System.Array.FindIndex(Members, m => m.Name.ToUpperInvariant() == name) + 1;

    /// <summary>
    /// Selects the member by its upper-case name and fills its value. An unknown name leaves the
    /// union untouched.
    /// </summary>
    void FillUnion(IDataReader reader, Heap heap, byte* address, string name, DataNode data)
    {
        int tag = TagOf(name);
        if (tag == 0)
        {
            ReportInvalidUnion(reader, data);
            return;
        }
        // Bytes of another member would be misread as fields of the new one, so they are cleared.
        // If the tag stays the same, the old values remain and the data only overrides some of
        // them.
        if (*(int*)address != tag) new Span<byte>(address, Size).Clear();
        *(int*)address = tag;
        Members[tag - 1].Shape.Fill(reader, heap, address + UnionValueOffset, data);
    }

    void ReportInvalidUnion(IDataReader reader, DataNode data)
    {
        string names = string.Join(", ", Members.Select(m => m.Name.ToUpperInvariant()));
        reader.ReportError(data, $"{Name} is one of {names}, written {{ \"NAME\": {{ … }} }}");
    }

    /// <summary>
    /// Each branch needs both the right Type and a fitting notation. A number that doesn't parse
    /// also falls through to the error at the end: 256 for a byte, or 1.5 for an int, is reported
    /// as "expected a whole number".
    /// </summary>
    void FillValue(IDataReader reader, byte* address, DataNode data)
    {
        var invariant = CultureInfo.InvariantCulture;
        if (Type == typeof(Fp) && data.IsNumber) *(Fp*)address = Fp.Parse(data.Text);
        else if (Type == typeof(FpVec2) && data.IsList && data.Items.Count == 2 && data.Items.All(i => i.IsNumber))
            *(FpVec2*)address = new(Fp.Parse(data.Items[0].Text), Fp.Parse(data.Items[1].Text));
        else if (Type == typeof(FpVec3) && data.IsList && data.Items.Count == 3 && data.Items.All(i => i.IsNumber))
            *(FpVec3*)address = new(Fp.Parse(data.Items[0].Text), Fp.Parse(data.Items[1].Text),
                Fp.Parse(data.Items[2].Text));
        else if (Type == typeof(bool) && data.Kind is JsonTokenType.True or JsonTokenType.False)
            *(bool*)address = data.Kind == JsonTokenType.True;
        else if (Type == typeof(int) && data.IsNumber
            && int.TryParse(data.Text, NumberStyles.AllowLeadingSign, invariant, out int number))
                *(int*)address = number;
        else if (Type == typeof(byte) && data.IsNumber
            && byte.TryParse(data.Text, NumberStyles.None, invariant, out byte byteValue)) *address = byteValue;
        else if (Type.IsEnum && data.IsText)
        {
            // Several names separated by commas are accepted if each one is defined. "3" would
            // pass TryParse, but AreDefined rejects it because it isn't a name.
            if (!System.Enum.TryParse(Type, data.Text, out var value) || !AreDefined(data.Text))
                reader.ReportError(data,
                    $"{Name} has no \"{data.Text}\"; it has {string.Join(", ", System.Enum.GetNames(Type))}");
            else if (Size == 4) *(int*)address = Convert.ToInt32(value);
            else *(long*)address = Convert.ToInt64(value);
        }
        else if (Type == typeof(QString64) && data.IsText)
        {
            *(QString64*)address = QString64.Truncate(data.Text);
            // The shortened text has already been stored at this point; the error is reported in
            // addition.
            if (data.Text.Length > QString64.MaxUnits)
                reader.ReportError(data, $"\"{data.Text}\" is too long; {QString64.MaxUnits} characters fit");
        }
        else if (Type.IsGenericType && Type.GetGenericTypeDefinition() == typeof(AssetRef<>) && data.IsText)
            *(long*)address = data.Text.Length == 0 ? 0
                : reader.Resolve(data.Text, Type.GetGenericArguments()[0], data);
        else
        {
            // Objects and lists are shown as brackets, other values as they were written.
            string actualText = data.Kind switch
            {
                JsonTokenType.StartObject => "{ … }",
                JsonTokenType.StartArray => "[ … ]",
                _ => data.Text,
            };
            reader.ReportError(data, $"expected {DescribeExpected()}, not {actualText}");
        }
    }

    // Enum.TryParse also accepts numbers.
    bool AreDefined(string names) => names.Split(',').All(n => System.Enum.IsDefined(Type, n.Trim()));

    /// <summary>
    /// Names the notation that FillValue accepts for this Type. Enums, texts and asset references
    /// all end at "a name".
    /// </summary>
    string DescribeExpected()
    {
        if (Type == typeof(Fp)) return "a number";
        if (Type == typeof(int) || Type == typeof(byte)) return "a whole number";
        if (Type == typeof(bool)) return "true or false";
        if (Type == typeof(FpVec2)) return "[x, y]";
        return Type == typeof(FpVec3) ? "[x, y, z]" : "a name";
    }
}
