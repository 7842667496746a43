/*
 * Draws every animation of one puppet side by side, each under its name. OnCreate picks scale and
 * cell size from the look, then adds one label and one looping player per clip. The label also
 * fixes where its clip is drawn: OnDraw measures from the label's bounds, so moving a label moves
 * its animation too.
 */
using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Screen.Text;

namespace Velmora.Client.Gallery;

/// <summary>All animations of a puppet, each in a loop and as large as in a match.</summary>
sealed class LookScene(string look) : Scene
{
    readonly List<(SpriteClipPlayer Player, Widget Name)> clips = [];
    Vector2 cellSize = new(212, 210);
    float scale;

    protected override void OnCreate()
    {
        var puppet = App.PuppetFiles.Get(look);
        scale = .5f;
        if (look.StartsWith("puppets/")) scale = look.Contains("minion") ? .26f : .3f;
        var style = new TextStyle(20, Color.White, Colours.Parse("#2C4A2C"), 5);
        if (look.StartsWith("battle/")) cellSize *= 2;                    // buildings
        int columns = (int)(1920 / cellSize.X);
        foreach (var name in puppet.ClipNames.Order())
        {
            var clipPlayer = new SpriteClipPlayer(puppet);
            clipPlayer.Play(name, loops: true);
            // The index counts the clips added so far. Cells 212 wide give 9 columns, so clip 10
            // goes to column 1 of row 1, at (228, 218); buildings get 4 columns.
            int i = clips.Count;
            var label = Root.Add(new Widget
            {
                Text = name, Style = style, Anchor = Vector2.Zero, Pivot = Vector2.Zero,
                Position = new(16 + i % columns * cellSize.X, 8 + i / columns * cellSize.Y), Size = new(200, 30),
            });
            clips.Add((clipPlayer, label));
        }
    }

    protected override void OnUpdate(float time)
    {
        foreach (var (clipPlayer, _) in clips) clipPlayer.Update(time);
    }

    protected override void OnDraw(Painter painter)
    {
        painter.Fill(Root.Bounds, Colours.Parse("#A2D97C"));
        foreach (var (clipPlayer, name) in clips)
            clipPlayer.Draw(painter, name.Bounds.Position + cellSize * new Vector2(.45f, .88f), scale);
    }
}
