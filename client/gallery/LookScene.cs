using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Screen.Text;

namespace Velmora.Client.Gallery;

/// <summary>All animations of a puppet, each in a loop and as large as in a match.</summary>
sealed class LookScene(string look) : Scene
{
    readonly List<(SpriteClipPlayer Player, Widget Name)> clips = [];
    Vector2 room = new(212, 210);
    float scale;

    protected override void OnCreate()
    {
        var puppet = App.PuppetFiles.Get(look);
        scale = look.StartsWith("puppets/") ? look.Contains("minion") ? .26f : .3f : .5f;
        var style = new TextStyle(20, Color.White, Colours.Parse("#2C4A2C"), 5);
        if (look.StartsWith("battle/")) room *= 2;                    // buildings
        int across = (int)(1920 / room.X);
        foreach (var name in puppet.Sequences.Order())
        {
            var clipPlayer = new SpriteClipPlayer(puppet);
            clipPlayer.Play(name, loops: true);
            int i = clips.Count;
            clips.Add((clipPlayer, Root.Add(
                new Widget { Text = name, Style = style, Anchor = Vector2.Zero, Pivot = Vector2.Zero,
                    Position = new(16 + i % across * room.X, 8 + i / across * room.Y), Size = new(200, 30) })));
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
            clipPlayer.Draw(painter, name.Bounds.Position + room * new Vector2(.45f, .88f), scale);
    }
}
