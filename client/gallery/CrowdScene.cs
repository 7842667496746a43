/*
 * Fills the screen with a grid of a hundred looping animations. OnCreate builds the list of
 * players, places and scales, which stays fixed afterwards. OnUpdate advances each player, and
 * OnDraw paints them in list order, so lower rows cover the ones above.
 */
using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;

namespace Velmora.Client.Gallery;

/// <summary>Draws a hundred units, the maximum of a match, to show whether they move smoothly.</summary>
sealed class CrowdScene : Scene
{
    readonly List<(SpriteClipPlayer Player, Vector2 At, float Scale)> units = [];

    protected override void OnCreate()
    {
        var heroes = Directory.GetDirectories(Screen.Storage.DataPath.Combine("heroes"))
            .Select(f => Path.GetFileName(f)).Order();
        string[] looks = [.. heroes, "minion_soldier", "minion_mage", "minion_tank", "minion_super"];
        string[] clips = ["walk", "attack", "idle", "skill_1"];
        for (int i = 0; i < 100; i++)
        {
            string look = looks[i % looks.Length];
            var clipPlayer = new SpriteClipPlayer(App.PuppetFiles.Get("puppets/" + look)) { Flip = i % 2 == 1 };
            clipPlayer.Play(clips[i % clips.Length], i, loops: true);
            // Thirteen units fit in a row: unit 14 stands in column 1 of row 1, at (244, 294), and
            // unit 99 in the last row, 7, at y 1038.
            var place = new Vector2(100 + i % 13 * 144, 170 + i / 13 * 124);
            units.Add((clipPlayer, place, look.StartsWith("minion") ? .26f : .3f));
        }
    }

    protected override void OnUpdate(float time)
    {
        foreach (var (clipPlayer, _, _) in units) clipPlayer.Update(time);
    }

    protected override void OnDraw(Painter painter)
    {
        painter.Fill(Root.Bounds, Colours.Parse("#A2D97C"));
        foreach (var (clipPlayer, position, scale) in units) clipPlayer.Draw(painter, position, scale);
    }
}
