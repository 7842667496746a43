using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Home has no controls to place: a practice match lends its own, and leads home again as soon as they are placed.</summary>
public sealed class LayoutVisit : Component
{
    /// <summary>Seconds after which a match has greeted its players and shows its controls.</summary>
    const int Greeted = 5;

    bool isPlacing;

    public static void Begin(App app)
    {
        var match = LocalMatch.Make(GameData.Heroes[0], MatchModeType.Practice, 0, Random.Shared.Next(), app.Texts.Language, Greeted);
        match.Root.Add(new Node()).Attach(new LayoutVisit());
        app.Scenes.Load(match);
    }

    /// <summary>After all others: the first picture already shows the editor over the controls.</summary>
    protected override void OnLateUpdate(float time)
    {
        if (isPlacing && !CustomLayout.isCustomLayout) App.Scenes.Load(GameScene.Next());
        if (isPlacing) return;
        isPlacing = true;
        Panel.Of<CustomLayout>(Scene).Open();
    }
}
