using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>Home has no controls to place: a practice match lends its own, and leads home again as soon as they are placed.</summary>
public sealed class LayoutVisit : Component
{
    const float Settling = .5f;

    bool isPlacing;

    public static void Begin(App app)
    {
        var match = LocalMatch.Make(GameData.Heroes[0], MatchModeType.Practice, 0, Random.Shared.Next(), app.Texts.Language);
        match.Root.Add(new Node()).Attach(new LayoutVisit());
        app.Scenes.Load(match);
    }

    protected override void OnUpdate(float time)
    {
        if (isPlacing && !CustomLayout.isCustomLayout) App.Scenes.Load(GameScene.Next());
        if (isPlacing || MatchSimulation.Verified?.Global is not { Status: GamePlayStatus.Game } global || global.GameTime < (Fp)Settling) return;
        isPlacing = true;
        Panel.Of<CustomLayout>(Scene).Open();
    }
}
