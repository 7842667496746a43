using System.Text.Json;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Lets the player choose a match mode, on three pages. A widget whose ID is the name of a mode starts that mode.
/// </summary>
public sealed class ModeView() : Panel("modes", opens: static sounds => sounds.PlayCommonButtonClick())
{
    /// <summary>Seconds until a shade shows that the server hasn't responded. Most rooms open sooner.</summary>
    const float ShadeDelay = .3f;

    [Id] readonly Node mask = null!, LadderPopup = null!;
    [Id] readonly Widget noviceGuidance = null!, ladderInfo = null!;

    Pages pages = null!;
    float connectingTime;

    protected override void OnCreate()
    {
        pages = new(Widgets, ["toggle0", "toggle1", "toggle2"], ["view0", "view1", "view2"]);
        StartOnTap("playBtn", MatchModeType.Matching);
        StartOnTap("aiMatchingBtn", MatchModeType.AIMatching);
        foreach (var mode in Enum.GetValues<MatchModeType>().Where(static mode => mode != MatchModeType.NoviceGuidance))
        {
            string widget = JsonNamingPolicy.CamelCase.ConvertName($"{mode}");
            if (Widgets.FindOrNull(widget) != null) StartOnTap(widget, mode);
        }
        Widgets.Find<Widget>("qualifyingBtn").Clicked += () => GetOrCreate<QualifyingView>(Scene).Open();
        Widgets.Find<Widget>("ladderMatchingBtn").Clicked += () => GetOrCreate<QualifyingView>(Scene).OpenLadder();
        noviceGuidance.Clicked += () => LocalMatch.StartTutorial(App);
        ladderInfo.Clicked += ToggleLadderInfo;
        var close = LadderPopup.Find<Widget>("close");
        close.Clicked += ToggleLadderInfo;
        close.Attach(new KeyShortcut());
    }

    void StartOnTap(string widget, MatchModeType mode) =>
        Widgets.Find<Widget>(widget).Clicked += () => MenuManager.Instance?.PlayGame((int)mode);

    /// <summary>Opens the panel with its first page.</summary>
    public override void Open()
    {
        pages.Show(0);
        base.Open();
    }

    /// <summary>Hides the panel during a search, because the player can't choose another mode.</summary>
    protected override void OnUpdate(float time)
    {
        connectingTime = MenuManager.Instance is { IsConnecting: true } ? connectingTime + time : 0;
        mask.Visible = connectingTime > ShadeDelay;
        if (MenuManager.Instance is { PopUp.IsShown: true }) Widgets.Visible = false;
    }

    void ToggleLadderInfo() => LadderPopup.Visible = !LadderPopup.Visible;
}
