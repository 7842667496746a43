using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Covers a match that began before the player entered it, until it has reached the present. Otherwise, everything that
/// has happened so far would rush past.
/// </summary>
public sealed class CatchUpView() : Panel("catchup", opens: static _ => { }, closes: static _ => { })
{
    [Id] readonly Widget stateTxt = null!;
    Action? afterwards;

    /// <summary>Whether the match may have begun earlier. Spectators can enter at any time.</summary>
    public static bool IsNeeded => MatchSimulation.Session is RelaySession
        && (MatchSimulation.IsWatching || IsReturning);

    static bool IsReturning => MenuManager.Instance is { IsReturning: true };

    /// <param name="afterwards">called when the match has reached the present</param>
    public static void OpenFor(GameScene scene, Action afterwards)
    {
        var view = GetOrCreate<CatchUpView>(scene);
        view.afterwards = afterwards;
        if (!IsReturning) view.stateTxt.Text = MenuManager.Localization("游戏加载中");
        view.OpenAtOnce();
    }

    protected override void OnCreate() =>
        PuppetNode.Replace(Widgets.Find<Widget>("walker"), App.PuppetFiles.Get("puppets/cat"), "walk");

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Session is not RelaySession { IsCatchingUp: false }) return;
        Close();
        afterwards?.Invoke();
    }
}
