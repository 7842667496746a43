/*
 * Checks how Screens turns JSON tables into trees of widgets. The constructor writes the shared
 * parts, each test writes a table of its own, and Open builds it by name, puts it on a stage and
 * updates the layout. Only then do the tests look up widgets by id and compare their bounds, which
 * depend on the size of the stage.
 */
using Velmora.Running;
using Velmora.Screen.Nodes;
using Velmora.Screen.Tables;

namespace Velmora.Screen.Tests.Tables;

public sealed class ScreensTests : IDisposable
{
    const string Parts = """
        // comments are welcome
        { "styles": { "body": [28, "#2C1838", null, 0, false], "btn_gold": [34, "#FFFFFF", "#7A2E0A", 8, true] },
          "close": { "id": "close", "at": [0, 0, 90, 90], "look": "btn_round_dark", "tap": "closes",
            "kids": [ { "at": [20, 20, 50, 50], "look": "close" } ] } }
        """;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory();
    readonly Stage stage = new();
    readonly Screens screens;

    public ScreensTests()
    {
        // The tests write their tables after Screens is created, so those are read when Build asks
        // for them.
        Write("parts", Parts);
        screens = new(folder.FullName, new TextTable(folder.FullName));
    }

    public void Dispose() => folder.Delete(true);

    void Write(string name, string table) => File.WriteAllText(Path.Combine(folder.FullName, name + ".json"), table);

    /// <summary>
    /// The state names an entry of "states" whose changes are applied, and without samples the
    /// example rows of lists are left out. The layout must follow Resize, as it places the widgets
    /// for the new width.
    /// </summary>
    Node Open(string screen, string? state = null, bool samples = true, int width = 1920)
    {
        var root = stage.Root.Add(screens.Build(screen, state, samples));
        stage.Resize(width, 1080);
        stage.UpdateLayout();
        return root;
    }

    [Fact]
    public void Screen_widgets_keep_their_distance_to_the_edges_that_the_table_names()
    {
        Write("a", """
            { "widgets": [
              { "id": "left", "at": [10, 20, 100, 100], "to": "lt" },
              { "id": "right", "at": [1800, 960, 100, 100], "to": "rb" },
              { "id": "middle", "at": [910, 0, 100, 100], "to": "t" },
              { "id": "band", "at": [100, 500, 1720, 50], "to": "lr", "kids": [
                { "id": "end", "at": [1700, 0, 20, 50], "to": "r" } ] },
              { "use": "close", "id": "half", "at": [600, 600, 90, 90], "to": "lt", "scale": 0.5 } ] }
            """);
        // The stage is 2520 - 1920 = 600 wider than the table assumes. So "right" moves by 600 to
        // 2400, "middle" by half of that to 1210, and "band" grows from 1720 to 2320. "end"
        // follows the right edge of its parent: 100 + 1700 + 600 = 2400. "half" keeps its upper
        // left corner and is 90 * 0.5 = 45 wide.
        var root = Open("a", width: 2520);
        (float X, float Y, float Width) GetBounds(string id) =>
            (root.Find(id).Bounds.X, root.Find(id).Bounds.Y, root.Find(id).Bounds.Width);
        Assert.Equal((10, 20, 100), GetBounds("left"));
        Assert.Equal((2400, 960, 100), GetBounds("right"));
        Assert.Equal((1210, 0, 100), GetBounds("middle"));
        Assert.Equal((100, 500, 2320), GetBounds("band"));
        Assert.Equal((2400, 500, 20), GetBounds("end"));
        Assert.Equal((600, 600, 45), GetBounds("half"));
    }

    [Fact]
    public void Shared_parts_of_screens_are_copied_and_changed_by_id()
    {
        Write("b", """
            { "parts": { "row": { "id": "row", "at": [0, 0, 200, 50], "kids": [
                { "id": "name", "at": [0, 0, 100, 50], "text": "" },
                { "id": "mark check", "at": [150, 0, 50, 50], "look": "check_on" } ] } },
              "widgets": [ { "use": "close", "id": "close shut", "at": [1800, 0, 90, 90] },
                { "id": "list", "at": [0, 100, 400, 300], "row": "row", "across": 2, "step": [210, 60],
                  "rows": [ { "name": "[Kitty]" }, { "mark": false }, { "*": { "alpha": 0.5 } } ] } ],
              "states": { "empty": { "about": "nobody", "list": false, "shut": { "look": "btn_gold" } } } }
            """);
        var root = Open("b");
        var rows = root.FindAll<Widget>("row");
        // With two rows across and a step of 210 by 60, the third one wraps to the left edge, at
        // 100 + 60 = 160.
        Assert.Equal([new(0, 100), new(210, 100), new(0, 160)], rows.Select(r => r.Bounds.Position));
        // The brackets mark text that is shown as it stands, and aren't shown themselves.
        Assert.Equal("Kitty", rows[0].Find<Widget>("name").Text);
        // A widget can have several ids, separated by spaces: the sample row hides it as "mark",
        // and the test finds it as "check".
        Assert.False(rows[1].Find("check").Visible);
        // The entry "*" changes the row itself instead of a widget in it.
        Assert.Equal(.5f, rows[2].Alpha);
        // The copied part keeps its kids, although the screen gave it another id and place.
        Assert.Equal("close", ((Widget)root.Find("shut").Children[0]).Look);
        Assert.False(Open("b", "empty").Find("list").Visible);

        var list = Open("b", samples: false).Find<ScrollList>("list");        // in the game, the list is empty at first
        list.Count = 3;
        stage.UpdateLayout();
        Assert.Equal(3, list.FindAll<Widget>("name").Count);
    }

    /// <summary>
    /// The wrong entries are an unknown part, a change for an id that the part doesn't have, and a
    /// widget with nothing but an id. The last table is cut off, so the message can only name the
    /// file.
    /// </summary>
    [Theory]
    [InlineData("""{ "widgets": [ { "use": "shelf", "at": [0, 0, 1, 1] } ] }""", "shelf")]
    [InlineData("""{ "widgets": [ { "use": "close", "at": [0, 0, 1, 1], "set": { "label": "x" } } ] }""", "label")]
    [InlineData("""{ "widgets": [ { "id": "lost" } ] }""", "lost")]
    [InlineData("""{ "widgets": [ """, "c.json")]
    public void Screen_table_error_names_the_wrong_entry_or_the_file(string table, string expected)
    {
        Write("c", table);
        Assert.Contains(expected, Assert.Throws<InvalidDataException>(() => Open("c")).Message);
    }
}
