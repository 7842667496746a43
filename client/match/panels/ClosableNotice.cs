using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A notice on the battle screen with a button that closes it.</summary>
/// <param name="close">ID of the button</param>
/// <param name="until">seconds of play after which the notice closes by itself; 0 if it stays</param>
sealed class ClosableNotice(string close, int until = 0) : Component
{
    protected override void OnCreate()
    {
        var button = Node.Find<Widget>(close);
        button.Clicked += () => Node.Visible = false;
        button.Attach(new KeyShortcut());
    }

    protected override void OnUpdate(float time)
    {
        if (until > 0 && MatchSimulation.Verified is { } frame && frame.Global.GameTime > until) Node.Visible = false;
    }
}
