using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Gallery;

/// <summary>
/// The garden alone, <c>--gallery garden</c>: bots fight in it, and nothing of the battle screen lies before them. C stops the camera.
/// </summary>
sealed class GardenVisit : Component
{
    /// <summary>Seconds after which they have met.</summary>
    const int Met = 30;

    GameScene Match => (GameScene)Scene;

    public static Scene Open(string language)
    {
        var match = LocalMatch.Make(null, MatchModeType.AIMatching, 0, seed: 7, language, Met);
        match.Root.Add(new Node()).Attach(new GardenVisit());
        return match;
    }

    protected override void OnStart()
    {
        Match.World.Component<TopDownCameraController>()!.Enabled = false;
        Match.World.Attach(new TopDownCameraControllerRoom { BaseOffset = new(0, 2) });
        foreach (var panel in Match.Canvas.Kids) panel.Alpha = 0;
    }

    protected override void OnUpdate(float time)
    {
        var views = EntityViews.Instance!;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Hero } hero && hero.Component<HealthBarUpdater>() == null) hero.Attach(new HealthBarUpdater());
        TopDownCameraControllerRoom.Instance!.Target ??= views.Find(GameManager.GetLocalPlayer());
    }
}
