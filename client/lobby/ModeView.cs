using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Which match? Three pages of pictures, each the way into a mode.</summary>
public sealed class ModeView() : Panel("modes", opens: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly Node mask = null!, toggles = null!, LadderPopup = null!;
    [Id] readonly Widget noviceGuidance = null!, ladderInfo = null!;

    Pages pages = null!;

    protected override void OnCreate()
    {
        bool hasTeams = OfTable("team") != null, hasPicker = OfTable("picker") != null;
        pages = new(Widgets, ["toggle0", "toggle1", "toggle2"], ["view0", "view1", "view2"]);
        toggles.Find("toggle1").Visible = hasTeams;
        toggles.Attach(new NoGaps(toggles.Find("toggle1").At - toggles.Find("toggle0").At, [.. toggles.Kids]));
        Lead("playBtn", static lobby => lobby.PlayGame((int)MatchModeType.Matching), hasTeams, MatchModeType.AIMatching);
        Lead("aiMatchingBtn", static lobby => lobby.AIMatchPlay(), hasTeams, MatchModeType.AIMatching);
        Lead("qualifyingBtn", static lobby => lobby.PlayQualifying(), hasTeams);
        Lead("ladderMatchingBtn", static lobby => lobby.LadderMatching(), hasTeams);
        Lead("createRoom", static lobby => lobby.PlayGame((int)MatchModeType.CreateRoom), OfTable("rooms") != null);
        Lead("solo", static lobby => lobby.PlayGame((int)MatchModeType.Solo), OfTable("room") != null, MatchModeType.Solo);
        Lead("practice", static lobby => lobby.PlayGame((int)MatchModeType.Practice), hasPicker, MatchModeType.Practice);
        noviceGuidance.Clicked += () => LocalMatch.Teach(App);
        ladderInfo.Clicked += ShowLadder;
        LadderPopup.Find<Widget>("close").Clicked += ShowLadder;
    }

    /// <summary>What a picture does. Without the screens on its way it starts a match with bots at once, or isn't there.</summary>
    void Lead(string picture, Action<MenuManager> way, bool isOpen, MatchModeType? meanwhile = null)
    {
        foreach (var part in Widgets.FindAll<Widget>(picture)) part.Visible = isOpen || meanwhile != null;
        Widgets.Find<Widget>(picture).Clicked += () =>
        {
            if (isOpen && MenuManager.Instance is { } lobby) way(lobby);
            else if (meanwhile is { } mode) App.Scenes.Load(LocalMatch.Make(GameData.Heroes[App.Preferences.GetInt("last-hero")], mode, 0, Random.Shared.Next(), App.Texts.Language));
        };
    }

    /// <summary>Always on the first page.</summary>
    public override void Open()
    {
        pages.Show(0);
        base.Open();
    }

    protected override void OnUpdate(float time) => mask.Visible = MenuManager.Instance is { IsConnecting: true };

    void ShowLadder()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        LadderPopup.Visible = !LadderPopup.Visible;
    }
}
