using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Something to read on the battle screen, which its button takes away.</summary>
/// <param name="close">the button</param>
/// <param name="until">Seconds of play: by then everybody has read it, and who hasn't found the button sees the fight again. 0: it stays.</param>
sealed class Poster(string close, int until = 0) : Component
{
    protected override void OnCreate()
    {
        var button = Node.Find<Widget>(close);
        button.Clicked += () => Node.Visible = false;
        button.Attach(new WayOut());
    }

    protected override void OnUpdate(float time)
    {
        if (until > 0 && MatchSimulation.Verified is { } frame && frame.Global.GameTime > until) Node.Visible = false;
    }
}
