/*
 * Checks how a hero's item build is edited, stored and loaded, and how the preparation page reacts
 * to taps on it. The first two tests construct a second ItemBuild on the same preferences to see
 * what was really stored. The third works through the page's widgets and compares their icons.
 */
using Velmora.Client.Equipment;

namespace Velmora.Client.Tests.Equipment;

public sealed class ItemBuildTests
{
    /// <summary>
    /// Keeps slot order but drops empty slots, which read as -1. The result hides gaps, so checks
    /// of a position read the indexer instead.
    /// </summary>
    static int[] GetItems(ItemBuild build) =>
        [.. Enumerable.Range(0, ItemBuild.SlotCount).Select(slot => build[slot]).Where(commodity => commodity > 0)];

    [Fact]
    public void Item_build_is_saved_without_gaps_and_new_items_are_added_at_its_end()
    {
        using var test = new TestScene();
        var hero = GameData.Heroes[0];
        var build = new ItemBuild(hero, test.App.Preferences);
        int[] initialItems = GetItems(build);
        // Clearing slot 0 needs an item, and the gap check needs two free slots, so that the first
        // free one isn't the last.
        Assert.InRange(initialItems.Length, 1, ItemBuild.SlotCount - 2);

        build.Add(ItemBuild.SlotCount - 1, 1101);
        Assert.Equal((-1, 1101), (build[initialItems.Length], build[ItemBuild.SlotCount - 1]));
        build.Clear(0);
        Assert.Equal(-1, build[0]);

        Assert.True(build.Save().IsCompleted);
        Assert.Equal([.. initialItems[1..], 1101], GetItems(new(hero, test.App.Preferences)));
        build.RestoreDefault();
        // Replacing has no effect on an empty slot, so the defaults must remain.
        build.Replace(ItemBuild.SlotCount - 1, 1101);
        Assert.Equal(initialItems, GetItems(build));
        // Now 1101 must land in the first free slot, though the same call above left it in the
        // last.
        build.Add(ItemBuild.SlotCount - 1, 1101);
        Assert.Equal(1101, build[initialItems.Length]);
    }

    [Theory]
    [InlineData("", new int[0])]
    [InlineData("/1101//x/-4/2205", new[] { 1101, 2205 })]
    public void Item_build_ignores_invalid_entries_and_prefers_the_build_in_the_account(string storedBuild,
        int[] expectedItems)
    {
        using var test = new TestScene();
        test.App.Preferences.SetText("preparation-" + GameData.Heroes[0].HeroName, storedBuild);
        Assert.Equal(expectedItems, GetItems(new(GameData.Heroes[0], test.App.Preferences)));

        // The account contains a newer build.
        UserManager.Instance.ObjectId = "me";
        // This entry wins outright and isn't merged: only 1304 remains, without 1101 or 2205.
        UserManager.Instance.preparation[GameData.Heroes[0].HeroName] = "/1304";
        Assert.Equal([1304], GetItems(new(GameData.Heroes[0], test.App.Preferences)));
    }

    [Fact]
    public void Tap_on_an_item_of_the_build_shows_it_and_never_replaces_it()
    {
        using var test = new TestScene();
        var page = Panel.GetOrCreate<PreparationView>(test.Scene);
        page.Open();
        test.Run(.5f, .05f);
        test.App.Stage.Tap("change");
        test.Run(.5f, .05f);
        var slots = page.Widgets.Find<ScrollList>("slots").Children;
        string[] looks = GetLooks();
        foreach (int slot in (int[])[1, 2, 2, 0])                     // the second tap on slot 2 deselects its item
        {
            test.App.Stage.Tap(slots[slot]);
            test.Run(.5f, .05f);
            Assert.Equal(looks, GetLooks());
        }
        // Slot 2 was deselected before, so these details come from the last tap, on slot 0.
        Assert.Equal(looks[0], page.Widgets.Find<Widget>("detailIcon").Look);

        string[] GetLooks() => [.. slots.Take(3).Select(static slot => slot.Find<Widget>("IconImg").Look!)];
    }
}
