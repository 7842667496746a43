using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Gallery;

/// <summary>
/// The map without the battle interface, where bots fight: <c>--gallery garden</c>. C stops the camera.
/// </summary>
sealed class GardenVisit : Component
{
    /// <summary>Seconds of play until the heroes have met.</summary>
    const int FirstFight = 30;

    GameScene Match => (GameScene)Scene;

    public static Scene Open(string language)
    {
        var match = LocalMatch.CreateScene(null, MatchModeType.AIMatching, 0, seed: 7, language, FirstFight);
        match.Root.Add(new Node()).Attach(new GardenVisit());
        return match;
    }

    protected override void OnStart()
    {
        Match.World.GetComponent<TopDownCameraController>()!.Enabled = false;
        Match.World.Attach(new TopDownCameraControllerRoom { BaseOffset = new(0, 2) });
        foreach (var panel in Match.Canvas.Children) panel.Alpha = 0;
    }

    protected override void OnUpdate(float time)
    {
        var views = EntityViews.Instance!;
        for (int i = 0; i < views.Count; i++)
        {
            if (views[i] is not CharacterEntityView { Type: UnitType.Hero } hero) continue;
            // The usual bars are part of the hidden interface.
            if (hero.GetComponent<HealthBarUpdater>() == null) hero.Attach(new HealthBarUpdater());
        }
        TopDownCameraControllerRoom.Instance!.Target ??= views.Find(GameManager.GetLocalPlayer());
    }
}
