using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Highlights the button for attacks on towers while a tower is in range.</summary>
public sealed class PushTowerButtonHighlight : Component
{
    Node glow = null!;
    EntityRef tower;

    protected override void OnCreate()
    {
        glow = Node.Find("PushTowerButtonHighlight");
        MatchSimulation.Session!.Events.Subscribe<EventShowPushTowerButtonHighlight>(this, e =>
        {
            if (e.IsShow) tower = e.Tower;
            if (e.Tower == tower) glow.Visible = e.IsShow;
        });
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);
}
