using Velmora.Client.Heroes;
using Velmora.Client.Profile;
using Velmora.Client.Ranks;
using Velmora.Client.Rewards;
using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>What home shows of the player: who he is, how far he has come, and what waits for him.</summary>
public sealed class Player(Node home) : Component
{
    const float BarWidth = 176, EndWidth = 10;
    const int HighestShown = 99;

    /// <summary>Seconds from one look at what changes by itself to the next.</summary>
    const float LookAgain = 1;

    Widget NameText = null!, LevelNumText = null!, PlayerLvlText = null!, PlayerLvlBar = null!, PlayerLvlEnd = null!, creditScoreTxt = null!;
    Node monthlyCard = null!, mailRedDot = null!, dailyGiftPackRedDots = null!;
    Node[] discordRedDots = [];
    float untilLook;

    static UserManager Own => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    protected override void OnCreate()
    {
        NameText = home.Find<Widget>("NameText");
        (LevelNumText, PlayerLvlText) = (home.Find<Widget>("LevelNumText"), home.Find<Widget>("PlayerLvlText"));
        (PlayerLvlBar, PlayerLvlEnd) = (home.Find<Widget>("PlayerLvlBar"), home.Find<Widget>("PlayerLvlEnd"));
        creditScoreTxt = home.Find<Widget>("creditScoreTxt");
        creditScoreTxt.Attach(new Tooltip(home.Find("creditScoreRuleDetail")));
        // Whoever fills the others shows them.
        foreach (string dot in (string[])["taskRedDot", "greenDot"]) home.Find(dot).Visible = false;
        home.Find<Widget>("menuTxt").Text = MenuManager.Localization("点击聊天");
        (monthlyCard, mailRedDot, dailyGiftPackRedDots) = (home.Find("monthlyCard"), home.Find("mailRedDot"), home.Find("dailyGiftPackRedDots"));
        (PlayerLvlBar.Size.X, PlayerLvlText.Text, LevelNumText.Text) = (0, "", "");
        foreach (var unknown in (Node[])[PlayerLvlEnd, creditScoreTxt, monthlyCard, mailRedDot, dailyGiftPackRedDots, home.Find("chestKeys")])
            unknown.Visible = false;
        home.Find<Widget>("ChangeNameButton").Clicked += () => NickName.Ask(Scene, () =>
        {
            ShowName();
            _ = Cloud.RunAndLogErrors(Rankings.GetOrCreate(Scene).Init);
        });
        // The settings have one, too: there the way leads to the community.
        discordRedDots = [home.Find("discordRedDots"), Scene.Root.Find("discordRedDots2")];
        PlayerLevel.AddOnXpChangeListener(OnPlayerXpChange);
        if (GUIFeedbacksManager.Instance is { } panels) panels.Closed += () =>
        {
            ShowName();
            _ = Cloud.RunAndLogErrors(ShowDots);
        };
        ShowName();
        ShowPack();
        home.Attach(new FirstNamePrompt(ShowName));
        _ = Cloud.RunAndLogErrors(InitUserInfo);
    }

    protected override void OnUpdate(float time)
    {
        if ((untilLook -= time) > 0) return;
        untilLook = LookAgain;
        ShowCredit();
        ShowMonthlyCard();
    }

    protected override void OnDestroy() => PlayerLevel.RemoveOnXpChangeListener(OnPlayerXpChange);

    void ShowName()
    {
        NameText.Text = RichText.Escape(Own.UserName);
        if (Own.Avatar.Length > 0) AsyncImageDownload.Instance.SetAsyncImage(Own.Avatar, home.Find<Widget>("Avatar"), isLocal: true);
    }

    /// <summary>Each answer shows as soon as it is there. Home may have gone by then: what has been read stays known, and no widget is touched.</summary>
    async Task InitUserInfo()
    {
        if (!await LoginManager.WaitForPlayer(this)) return;
        ShowName();
        ShowPack();
        await Task.WhenAll(((Func<Task>[])[InitCreditScore, InitShareInfo, ShowDots]).Select(Cloud.RunAndLogErrors));
    }

    void OnPlayerXpChange(LevelInfo info)
    {
        float width = Math.Clamp((float)info.currentXp / info.nextLevelXP, 0, 1) * BarWidth;
        (PlayerLvlText.Text, LevelNumText.Text) = (Numbers.Format(Math.Min(info.playerLevel, HighestShown)), $"{info.currentXp}/{info.nextLevelXP}");
        (PlayerLvlBar.Size.X, PlayerLvlEnd.Visible) = (width, width > EndWidth);
        PlayerLvlEnd.Position.X = PlayerLvlBar.Position.X + width;
        if (info.levelUp) Publisher.SyncPlayerInfoOru(Publisher.PlayerEvent.LevelUp);
    }

    // ---- credit: how reliable he is towards others. It comes back with time, and goes when a match is judged

    async Task InitCreditScore()
    {
        await Store.GetCreditScore(Own.ObjectId);
        if (IsDestroyed) return;
        creditScoreTxt.Visible = true;
        ShowCredit();
        if (GameLobby.Instance.State is LobbyState.Team team && ModeAccess.FindCreditProblem(team.Mode) is { } refusal)
            GameLobby.Instance.Handle(new Rejected(refusal));
    }

    void ShowCredit() => creditScoreTxt.Text = string.Format(MenuManager.Localization("信誉分：{0}"), Own.CreditScore);

    // ---- what is there today

    /// <summary>While a card runs it does its task by itself.</summary>
    void ShowMonthlyCard()
    {
        int days = (Own.monthlyCardEndTime.Date - DateTimeUtil.GetBeiJingTime().Date).Days;
        monthlyCard.Visible = days > 0;
        home.Find<Widget>("monthlyCardRemainder").Text = string.Format(MenuManager.Localization("{0}天"), days);
    }

    /// <summary>The community calls until he has been there.</summary>
    async Task InitShareInfo()
    {
        if (Cloud.Edition.CommunityPages.Length == 0) return;
        var own = await Store.GetShareForm();
        ShowCommunity(own?.joinDiscord != true);
    }

    public void JoinDiscord()
    {
        ShowCommunity(false);
        _ = Store.UpdateShareForm(joinDiscord: true);
    }

    void ShowCommunity(bool calls)
    {
        if (IsDestroyed) return;
        foreach (var dot in discordRedDots) dot.Visible = calls;
    }

    /// <summary>The starter pack is offered until somebody has it.</summary>
    public void ShowPack()
    {
        if (Own.Account.isBuyNoviceGiftPack || !Own.MayPay) home.Find("noviceGiftPackBtn").Visible = false;
    }

    /// <summary>What calls the player. Asked again whenever he comes back from a panel.</summary>
    async Task ShowDots()
    {
        if (IsDestroyed || Own.ObjectId.Length == 0) return;
        var mails = await Store.GetMail(isNewMail: true);
        if (IsDestroyed) return;
        if (mails != null) mailRedDot.Visible = mails.Count > 0;
        InheritView.ShowDots(home.Find("preparationBtn"), App.Preferences);
        home.Find("chestKeys").Visible = true;
        home.Find("chestWaits").Visible = TreasureChest.OpenableCount > 0;
        var chests = TreasureChest.CurrentStage;                         // a big one costs no keys
        home.Find<Widget>("chestKeysTxt").Text =
            chests.IsFull ? $"{chests.Opened}/{chests.SmallChestsNeeded}" : $"{Math.Min(chests.Keys, ChestStage.KeysPerChest)}/{ChestStage.KeysPerChest}";
        dailyGiftPackRedDots.Visible = !ClaimDailyCoins.IsTaken(Own.Account, DateTimeUtil.GetBeiJingTime());
    }
}
