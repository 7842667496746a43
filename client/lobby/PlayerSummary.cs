using Velmora.Client.Heroes;
using Velmora.Client.Profile;
using Velmora.Client.Ranks;
using Velmora.Client.Rewards;
using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>The player's part of the home screen: name, level, credit score, and red dots for unread items.</summary>
public sealed class PlayerSummary(Node home) : Component
{
    const float BarWidth = 176, EndWidth = 10;
    const int MaxShownLevel = 99;

    /// <summary>Seconds between updates of values that change with time.</summary>
    const float RefreshInterval = 1;

    Widget NameText = null!, creditScoreTxt = null!;

    /// <summary>The player's level.</summary>
    Widget PlayerLvlText = null!;

    /// <summary>The player's experience, such as "120/400".</summary>
    Widget LevelNumText = null!;

    /// <summary>The bar for the experience, and its rounded end.</summary>
    Widget PlayerLvlBar = null!, PlayerLvlEnd = null!;
    Node creditScore = null!, monthlyCard = null!, mailRedDot = null!, dailyGiftPackRedDots = null!;

    /// <summary>The dots on the buttons to the player community.</summary>
    Node[] discordRedDots = [];
    float secondsToRefresh;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    protected override void OnCreate()
    {
        NameText = home.Find<Widget>("NameText");
        (LevelNumText, PlayerLvlText) = (home.Find<Widget>("LevelNumText"), home.Find<Widget>("PlayerLvlText"));
        (PlayerLvlBar, PlayerLvlEnd) = (home.Find<Widget>("PlayerLvlBar"), home.Find<Widget>("PlayerLvlEnd"));
        creditScoreTxt = home.Find<Widget>("creditScoreTxt");
        creditScore = home.Find("creditScore");
        creditScore.Attach(new Tooltip(home.Find("creditScoreRuleDetail")));
        // Other components show these dots when the player's data have been loaded.
        foreach (string dot in (string[])["taskRedDot", "greenDot"]) home.Find(dot).Visible = false;
        home.Find<Widget>("menuTxt").Text = MenuManager.Localization("点击聊天");
        monthlyCard = home.Find("monthlyCard");
        mailRedDot = home.Find("mailRedDot");
        dailyGiftPackRedDots = home.Find("dailyGiftPackRedDots");
        PlayerLvlBar.Size.X = 0;
        PlayerLvlText.Text = "";
        LevelNumText.Text = "";
        foreach (var widget in (Node[])[PlayerLvlEnd, creditScore, monthlyCard, mailRedDot, dailyGiftPackRedDots,
            home.Find("chestKeys")])
            widget.Visible = false;
        home.Find<Widget>("ChangeNameButton").Clicked += () => NickName.Open(Scene, () =>
        {
            ShowNameAndAvatar();
            _ = Cloud.RunAndLogErrors(Rankings.GetOrCreate(Scene).Init);
        });
        // The settings page has a dot, too, because the button to the community is there.
        discordRedDots = [home.Find("discordRedDots"), Scene.Root.Find("discordRedDots2")];
        PlayerLevel.AddOnXpChangeListener(OnPlayerXpChange);
        if (GUIFeedbacksManager.Instance is { } panels) panels.PanelClosed += () =>
        {
            ShowNameAndAvatar();
            ShowDots();
            _ = Cloud.RunAndLogErrors(ShowMailDot);
        };
        ShowNameAndAvatar();
        UpdateStarterPack();
        home.Attach(new FirstNamePrompt(ShowNameAndAvatar));
        _ = Cloud.RunAndLogErrors(InitUserInfo);
    }

    protected override void OnUpdate(float time)
    {
        secondsToRefresh -= time;
        if (secondsToRefresh > 0) return;
        secondsToRefresh = RefreshInterval;
        ShowName();
        ShowCredit();
        ShowMonthlyCard();
        ShowDots();
    }

    protected override void OnDestroy() => PlayerLevel.RemoveOnXpChangeListener(OnPlayerXpChange);

    void ShowName() => NameText.Text = RichText.Escape(Player.UserName);

    void ShowNameAndAvatar()
    {
        ShowName();
        if (Player.Avatar.Length > 0)
            AsyncImageDownload.Instance.SetAsyncImage(Player.Avatar, home.Find<Widget>("Avatar"), isLocal: true);
    }

    /// <summary>
    /// Loads the player's data and shows each part when it arrives. Data that arrive after the home screen has closed
    /// are stored, but not shown.
    /// </summary>
    async Task InitUserInfo()
    {
        if (!await LoginManager.WaitForPlayer(this)) return;
        ShowNameAndAvatar();
        UpdateStarterPack();
        await Task.WhenAll(((Func<Task>[])[InitCreditScore, InitShareInfo, ShowMailDot]).Select(Cloud.RunAndLogErrors));
    }

    void OnPlayerXpChange(LevelInfo info)
    {
        float width = Math.Clamp((float)info.currentXp / info.nextLevelXP, 0, 1) * BarWidth;
        PlayerLvlText.Text = Numbers.Format(Math.Min(info.playerLevel, MaxShownLevel));
        LevelNumText.Text = $"{info.currentXp}/{info.nextLevelXP}";
        PlayerLvlBar.Size.X = width;
        PlayerLvlEnd.Visible = width > EndWidth;
        PlayerLvlEnd.Position.X = PlayerLvlBar.Position.X + width;
        if (info.levelUp) Publisher.SyncPlayerInfoOru(Publisher.PlayerEvent.LevelUp);
    }

    // ---- credit score: misconduct in a match lowers it, and it slowly recovers

    async Task InitCreditScore()
    {
        await Store.GetCreditScore(Player.ObjectId);
        if (IsDestroyed) return;
        creditScore.Visible = true;
        ShowCredit();
        if (GameLobby.Instance.State is LobbyState.Team team && ModeAccess.FindCreditProblem(team.Mode) is { } refusal)
            GameLobby.Instance.OnRefused(refusal);
    }

    void ShowCredit() => creditScoreTxt.Text = string.Format(MenuManager.Localization("信誉分：{0}"),
        Player.CreditScore);

    // ---- monthly card, community and red dots

    /// <summary>Shows how many days are left of the monthly card.</summary>
    void ShowMonthlyCard()
    {
        int days = (Player.monthlyCardEndTime.Date - DateTimeUtil.GetBeiJingTime().Date).Days;
        monthlyCard.Visible = days > 0;
        home.Find<Widget>("monthlyCardRemainder").Text = string.Format(MenuManager.Localization("{0}天"), days);
    }

    /// <summary>Shows the red dot of the community until the player has joined it.</summary>
    async Task InitShareInfo()
    {
        if (Cloud.Edition.CommunityPages.Length == 0) return;
        var share = await Store.GetShareForm();
        ShowCommunityDot(share?.joinDiscord != true);
    }

    /// <summary>Saves that the player has joined the community, and hides its red dots.</summary>
    public void JoinDiscord()
    {
        ShowCommunityDot(false);
        _ = Store.UpdateShareForm(joinDiscord: true);
    }

    void ShowCommunityDot(bool isShown)
    {
        if (IsDestroyed) return;
        foreach (var dot in discordRedDots) dot.Visible = isShown;
    }

    /// <summary>Hides the starter pack if the player has bought it or can't pay.</summary>
    public void UpdateStarterPack()
    {
        if (Player.Account.isBuyNoviceGiftPack || !Player.MayPay)
            home.Find("noviceGiftPackBtn").Visible = false;
    }

    /// <summary>Updates the dot for new mail. Called again whenever a panel closes.</summary>
    async Task ShowMailDot()
    {
        if (IsDestroyed || Player.ObjectId.Length == 0) return;
        var mails = await Store.GetMail(isNewMail: true);
        if (!IsDestroyed && mails != null) mailRedDot.Visible = mails.Count > 0;
    }

    /// <summary>Shows the chest keys, and the red dots that follow from the player's own data.</summary>
    void ShowDots()
    {
        if (IsDestroyed || LoginManager.PlayerLoaded is not { IsCompletedSuccessfully: true, Result: true }) return;
        InheritView.ShowDots(home.Find("preparationBtn"), App.Preferences);
        home.Find("chestKeys").Visible = true;
        home.Find("chestWaits").Visible = TreasureChest.OpenableCount > 0;
        var chests = TreasureChest.CurrentStage;                         // a big chest costs no keys
        home.Find<Widget>("chestKeysTxt").Text =
            chests.IsFull
                ? $"{chests.Opened}/{chests.SmallChestsNeeded}"
                : $"{Math.Min(chests.Keys, ChestStage.KeysPerChest)}/{ChestStage.KeysPerChest}";
        dailyGiftPackRedDots.Visible = !ClaimDailyCoins.IsClaimed(Player.Account, DateTimeUtil.GetBeiJingTime());
    }
}
