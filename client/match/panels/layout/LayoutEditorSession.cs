using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Opens the layout editor from the main menu. Only matches have controls, so this component starts a practice match.
/// When the player closes the editor, this component returns to the menu.
/// </summary>
public sealed class LayoutEditorSession : Component
{
    /// <summary>Seconds of play to skip, because a match doesn't show its controls at once.</summary>
    const int SkippedSeconds = 5;

    bool isEditorOpen;

    public static void Begin(App app)
    {
        var match = LocalMatch.CreateScene(GameData.Heroes[0], MatchModeType.Practice, 0, Random.Shared.Next(),
            app.Texts.Language, SkippedSeconds);
        match.Root.Add(new Node()).Attach(new LayoutEditorSession());
        app.Scenes.Load(match);
    }

    /// <summary>Runs after all other components, so that the editor is open in the first rendered frame.</summary>
    protected override void OnLateUpdate(float time)
    {
        if (isEditorOpen && !CustomLayout.isCustomLayout) App.Scenes.Load(GameScene.CreateNextScene());
        if (isEditorOpen) return;
        isEditorOpen = true;
        Panel.GetOrCreate<CustomLayout>(Scene).Open();
    }
}
