using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The scoreboard, with pages for results, attributes and the local hero, and the six portraits at the top.
/// </summary>
public sealed unsafe class StatisticsView()
    : Panel("scoreboard", "statisticsView", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    const int TeamSize = 3, HeroPage = 2;

    readonly List<RecordItem> recordItems = [];
    readonly List<AttributeItem> attributeItems = [];
    MiniHeroItem[] miniHeroItems = [];
    [Id] readonly Node pool = null!;                    // shows the pot, the sum of all stakes in a ladder match
    [Id("recordContent")] readonly ScrollList records = null!;
    [Id("attributeContent")] readonly ScrollList attributes = null!;

    /// <summary>Blue is the viewer's team, red the opposing team.</summary>
    [Id] readonly Widget totalCoinBlue = null!, totalCoinRed = null!, totalPrizePool = null!;
    [Id("totalKillBlue")] readonly Widget killsBlue = null!;
    [Id("totalKillRed")] readonly Widget killsRed = null!;
    Node miniHeroUI = null!, recordContent = null!, attributeContent = null!;
    NumberLabel totalKillBlue = null!, totalKillRed = null!;
    CharacterInfoUI heroContent = null!;
    Tabs toggles = null!;
    (int Blue, int Red) shownCoins = (-1, -1);
    int localTeamID = -1, shownPot = -1;

    /// <summary>
    /// Index of the first portrait that the viewer's team uses. It isn't 0 for small teams, because portraits begin
    /// next to the score in the middle.
    /// </summary>
    int firstOwnPortrait;

    protected override void OnCreate()
    {
        miniHeroUI = Node.Find("miniHeroUI");
        miniHeroItems = [.. Enumerable.Range(0, TeamSize * 2).Select(i => new MiniHeroItem(Node.Find("miniHero" + i)))];
        Node.Find<Widget>("statisticsBtn").Clicked += OnChangeActive;
        totalKillBlue = new(killsBlue);
        totalKillRed = new(killsRed);
        pool.Visible = MatchSimulation.ModeType == MatchModeType.LadderMatching;
        toggles = CreateTabs(Widgets, 0);
        heroContent = AddTo(Scene, new CharacterInfoUI());
        CreateTabs(heroContent.Widgets, HeroPage);
        recordContent = ReplaceByPage(records);
        attributeContent = ReplaceByPage(attributes);
    }

    /// <summary>Creates the rows and portraits of the heroes that exist.</summary>
    public void Init()
    {
        if (MatchSimulation.Verified is not { } frame) return;
        localTeamID = GameManager.GetLocalEntityTeamID();
        GameManager.InitHeroes();
        foreach (var row in (HeroRow[])[.. recordItems, .. attributeItems]) row.Widgets.Destroy();
        recordItems.Clear();
        attributeItems.Clear();
        int ownCount = 0, opponentCount = 0;
        foreach (var hero in GameManager.Heroes)
        {
            bool isTeamMate = frame.Get<CharacterData>(hero).TeamID == localTeamID;
            var place = isTeamMate ? new Vector2(0, ownCount) : new Vector2(1, opponentCount);
            recordItems.Add(new(AddRow("line", recordContent, place * records.Step)));
            attributeItems.Add(new(AddRow("strength", attributeContent, place * attributes.Step)));
            if (isTeamMate) ownCount++;
            else opponentCount++;
        }
        firstOwnPortrait = Math.Max(0, TeamSize - ownCount);
        for (int i = 0; i < miniHeroItems.Length; i++)
            miniHeroItems[i].IsUsed = i >= firstOwnPortrait && i < TeamSize + opponentCount;
        UpdateStatisticsInfo(frame);
        miniHeroUI.Visible = true;
        heroContent.SetCharacterInfos(GameManager.GetLocalPlayer());
        App.Prerenderer.PreparePanel(Widgets);
        App.Prerenderer.PreparePanel(heroContent.Widgets);
    }

    /// <summary>
    /// Replaces the list by an empty page. A list can't show two columns of different lengths, one for each team.
    /// </summary>
    static Node ReplaceByPage(ScrollList rows)
    {
        var page = rows.Parent!.Add(new Node
        {
            Anchor = rows.Anchor, Pivot = rows.Pivot, Position = rows.Position, Size = rows.Size,
            Visible = rows.Visible,
        });
        rows.Destroy();
        return page;
    }

    Node AddRow(string part, Node page, Vector2 place)
    {
        var row = page.Add(App.Screens.BuildPart("scoreboard", part));
        row.Anchor = Vector2.Zero;
        row.Pivot = Vector2.Zero;
        row.Position = place;
        return row;
    }

    Tabs CreateTabs(Node panel, int pageIndex)
    {
        Widget[] buttons =
            [panel.Find<Widget>("record"), panel.Find<Widget>("attribute"), panel.Find<Widget>("hero")];
        var tabs = new Tabs(buttons, pageIndex);
        tabs.Changed += value =>
        {
            // Each panel has its own copy of the tabs, which always marks the panel's own page.
            tabs.Select(pageIndex, silent: true);
            OnChangeToggle(value);
        };
        return tabs;
    }

    /// <summary>Whether any page of the scoreboard is open.</summary>
    public bool IsShown => IsOpen || heroContent.IsOpen;

    /// <summary>Opens or closes the scoreboard.</summary>
    public void OnChangeActive()
    {
        if (heroContent.IsOpen) heroContent.Close();
        else SetActive();
    }

    /// <summary>Called when the player has tapped the tab of a page.</summary>
    public void OnChangeToggle(int page)
    {
        GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
        ShowPage(page);
    }

    void ShowPage(int page)
    {
        (Widgets.Visible, heroContent.Widgets.Visible) = (page != HeroPage, page == HeroPage);
        if (page == HeroPage)
        {
            heroContent.SetCharacterInfos(GameManager.GetLocalPlayer());
            return;
        }
        (recordContent.Visible, attributeContent.Visible) = (page == 0, page == 1);
        toggles.Select(page, silent: true);
    }

    protected override void OnUpdate(float time)
    {
        if (localTeamID < 0 || MatchSimulation.Verified is not { } frame) return;
        bool hasSwitchedTeam = localTeamID != GameManager.GetLocalEntityTeamID();
        // When a replay jumps back to its start, the heroes don't exist yet.
        if (hasSwitchedTeam || recordItems.Count != GameManager.Heroes.Count) Init();
        if (IsOpen) UpdateStatisticsInfo(frame);
    }

    public void UpdateStatisticsInfo(Frame frame)
    {
        for (int i = 0; i < recordItems.Count; i++)
        {
            var hero = CharacterProxy.Resolve(frame, GameManager.Heroes[i]);
            if (hero.CharacterData == null) continue;
            recordItems[i].SetInfo(frame, localTeamID, hero);
            attributeItems[i].SetInfo(frame, localTeamID, hero);
        }
        int opposingTeam = 1 - localTeamID;
        ShowCoins(GetTotalCoin(localTeamID), GetTotalCoin(opposingTeam));
        if (pool.Visible) ShowPot(frame);
        ref var scores = ref frame.Global.TeamScores;
        totalKillBlue.Show(scores[localTeamID].HeroKills);
        totalKillRed.Show(scores[opposingTeam].HeroKills);
    }

    void ShowCoins(int blue, int red)
    {
        if (shownCoins == (blue, red)) return;
        shownCoins = (blue, red);
        totalCoinBlue.Text = FormatThousands(blue);
        totalCoinRed.Text = FormatThousands(red);
    }

    static string FormatThousands(int coins) => Numbers.FormatDecimal(coins / 1000f, "0.0") + "k";

    /// <summary>Returns the gold that the heroes of a team have earned.</summary>
    public int GetTotalCoin(int team)
    {
        if (MatchSimulation.Verified is not { } frame) return 0;
        int sum = 0;
        foreach (var hero in GameManager.Heroes)
        {
            var unit = frame.Find<CharacterData>(hero);
            if (unit != null && unit->TeamID == team) sum += (int)unit->TotalCoins;
        }
        return sum;
    }

    void ShowPot(Frame frame)
    {
        int pot = 0;
        foreach (var hero in GameManager.Heroes)
        {
            var player = frame.Find<PlayerData>(hero);
            if (player != null) pot += HeroResult.GameStake + (int)player->RaiseCount;
        }
        if (pot == shownPot) return;
        shownPot = pot;
        totalPrizePool.Text = Numbers.Format(pot);
    }

    /// <summary>Updates the portraits: the viewer's team on the left, the opponents on the right.</summary>
    public void SetMiniHeroItemInfo()
    {
        if (MatchSimulation.Verified is not { } frame) return;
        int team = GameManager.GetLocalEntityTeamID();
        int nextOwnPortrait = firstOwnPortrait, nextOpponentPortrait = TeamSize;
        foreach (var entity in GameManager.Heroes)
        {
            var hero = CharacterProxy.Resolve(frame, entity);
            if (hero.CharacterData == null) continue;
            bool isTeamMate = hero.CharacterData->TeamID == team;
            int portraitIndex = isTeamMate ? nextOwnPortrait : nextOpponentPortrait;
            int end = isTeamMate ? TeamSize : TeamSize * 2;
            if (portraitIndex >= end) continue;                     // there are only three portraits for each team
            miniHeroItems[portraitIndex].SetInfo(frame, hero, team);
            if (isTeamMate) nextOwnPortrait++;
            else nextOpponentPortrait++;
        }
    }
}
