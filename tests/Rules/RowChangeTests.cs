/*
 * Reads a stored row through a typed object and checks which fields the row would save. Only
 * fields whose typed value has changed count, so fields that the type doesn't know stay untouched.
 */
namespace Velmora.Rules.Tests;

public sealed class RowChangeTests
{
    [Fact]
    public void Row_saves_only_changed_fields_and_keeps_unknown_ones()
    {
        var row = new Row(new(HeirloomInventory.Class, "1", 0, 0, new Fields
        {
            ["keyCount"] = 2.5, ["chestIndex"] = "many", ["later"] = 7, ["infos"] = new[] { new { id = 101 } }
        }));
        var inventory = row.As<HeirloomInventory>();
        // A fraction is cut off and a text becomes 0. Neither conversion counts as a change, so
        // reading alone never overwrites the stored value.
        Assert.Equal((2, 0), (inventory.keyCount, inventory.chestIndex));
        Assert.Equal((101, 0), (inventory.infos[0].id, inventory.inheritPageInfos.Count));
        Assert.Empty(row.ChangedFields);
        inventory.infos[0].level++;
        Assert.Equal(["infos"], row.ChangedFields.Keys);
        Assert.Equal(7, row.GetValue("later")?.GetInt32());
        // The typed object already holds this field, and a second way to write it could contradict
        // the first.
        Assert.Throws<InvalidOperationException>(() => row.SetValue("keyCount", CloudJson.Write(5)));

        row = new(new(HeirloomInventory.Class, "1", 0, 0,
            new Fields { ["infos"] = new object[] { new { id = 101 }, "odd" } }));
        row.As<HeirloomInventory>().infos.Add(new());
        // Saving the changed list would drop the entry that couldn't be read, so the row throws
        // instead.
        Assert.Throws<InvalidDataException>(() => row.ChangedFields);
    }
}
