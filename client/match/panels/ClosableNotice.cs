using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A notice on the battle screen with a button that closes it.</summary>
/// <param name="closeButtonId">ID of the button</param>
/// <param name="closeAfterSeconds">seconds of play after which the notice closes by itself; 0 if it stays</param>
sealed class ClosableNotice(string closeButtonId, int closeAfterSeconds = 0) : Component
{
    protected override void OnCreate()
    {
        var button = Node.Find<Widget>(closeButtonId);
        button.Clicked += () => Node.Visible = false;
        button.Attach(new KeyShortcut());
    }

    protected override void OnUpdate(float time)
    {
        if (closeAfterSeconds > 0 && MatchSimulation.Verified is { } frame && frame.Global.GameTime > closeAfterSeconds)
            Node.Visible = false;
    }
}
