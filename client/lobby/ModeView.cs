using System.Text.Json;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Which match? Three pages of pictures, each the way into a mode. One with the name of a mode leads there by itself.</summary>
public sealed class ModeView() : Panel("modes", opens: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly Node mask = null!, LadderPopup = null!;
    [Id] readonly Widget noviceGuidance = null!, ladderInfo = null!;

    Pages pages = null!;

    protected override void OnCreate()
    {
        pages = new(Widgets, ["toggle0", "toggle1", "toggle2"], ["view0", "view1", "view2"]);
        Lead("playBtn", MatchModeType.Matching);
        Lead("aiMatchingBtn", MatchModeType.AIMatching);
        foreach (var mode in Enum.GetValues<MatchModeType>().Where(static mode => mode != MatchModeType.NoviceGuidance))
        {
            string picture = JsonNamingPolicy.CamelCase.ConvertName($"{mode}");
            if (Widgets.Seek(picture) != null) Lead(picture, mode);
        }
        Widgets.Find<Widget>("qualifyingBtn").Clicked += () => Of<QualifyingView>(Scene).Open();
        Widgets.Find<Widget>("ladderMatchingBtn").Clicked += () => Of<QualifyingView>(Scene).OpenLadder();
        noviceGuidance.Clicked += () => LocalMatch.Teach(App);
        ladderInfo.Clicked += ShowLadder;
        var close = LadderPopup.Find<Widget>("close");
        close.Clicked += ShowLadder;
        close.Attach(new WayOut());
    }

    void Lead(string picture, MatchModeType mode) => Widgets.Find<Widget>(picture).Clicked += () => MenuManager.Instance?.PlayGame((int)mode);

    /// <summary>Always on the first page.</summary>
    public override void Open()
    {
        pages.Show(0);
        base.Open();
    }

    /// <summary>A search lies over home: while it lasts, no other mode can be chosen.</summary>
    protected override void OnUpdate(float time)
    {
        mask.Visible = MenuManager.Instance is { IsConnecting: true };
        if (MenuManager.Instance is { PopUp.IsShown: true }) Widgets.Visible = false;
    }

    void ShowLadder() => LadderPopup.Visible = !LadderPopup.Visible;
}
