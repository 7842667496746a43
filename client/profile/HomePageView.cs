using Velmora.Client.Heroes;

namespace Velmora.Client.Profile;

/// <summary>
/// The avatar, the name and the rank of a player, and six statistics. If another player has been selected before the
/// server responds, the response is ignored.
/// </summary>
sealed class HomePageView
{
    static readonly (string Icon, string Label)[] facts =
        [("sword", "总场次"), ("ladder", "天梯赛"), ("heal", "信誉分"), ("hero", "英雄"), ("crown", "皮肤"), ("calendar", "天数")];

    enum Fact { Matches, Ladder, Credit, Heroes, Skins, Days }

    [Id] readonly Widget avatarImg = null!, nameTxt = null!, rankIcon = null!, rankTxt = null!, maxRankIcon = null!,
        maxRankTxt = null!;
    [Id("facts")] readonly ScrollList list = null!;

    readonly PlayerSetting playerSetting;
    readonly string[] values = [.. facts.Select(static _ => "")];
    string userId = "", url = "";

    static UserManager CurrentUser => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    public HomePageView(PlayerView page)
    {
        IdAttribute.Bind(this, page.Widgets);
        playerSetting = new(page, UpdateOwnProfile);
        list.Bind = (row, i) =>
        {
            row.Find<Widget>("icon").Look = facts[i].Icon;
            row.Find<Widget>("value").Text = values[i];
            row.Find<Widget>("what").Text = MenuManager.Localization(facts[i].Label);
        };
        list.Count = facts.Length;
    }

    /// <summary>
    /// Shows a player. If the page already shows this player, the old values stay visible until the server has sent new
    /// ones.
    /// </summary>
    public void Show(string userId, string url, string name)
    {
        playerSetting.Show(userId == CurrentUser.ObjectId, name);
        nameTxt.Text = PlayerText.ToSingleLine(name);
        if (userId != this.userId)
        {
            (this.userId, this.url) = (userId, url);
            foreach (var fact in Enum.GetValues<Fact>()) SetFact(fact, "");
            avatarImg.ShowAvatar(url);
            HideRanks();
        }
        foreach (var update in (Func<string, Task>[])[UpdateCreditScore, UpdateQualifyingData, UpdateTotalField,
            UpdateLadderScore, UpdateUserData])
            _ = Cloud.RunAndLogErrors(() => update(userId));
    }

    /// <summary>Updates the player's own name and avatar after a change.</summary>
    void UpdateOwnProfile()
    {
        if (userId != CurrentUser.ObjectId) return;
        nameTxt.Text = PlayerText.ToSingleLine(CurrentUser.UserName);
        avatarImg.ShowAvatar(url = CurrentUser.Avatar);
    }

    void SetFact(Fact fact, string value)
    {
        values[(int)fact] = value;
        list.Refresh();
    }

    bool IsShown(string player) => player == userId && !nameTxt.IsDestroyed;

    async Task UpdateCreditScore(string player)
    {
        if (await Store.GetCreditScore(player) is { } credit && IsShown(player))
            SetFact(Fact.Credit, Numbers.Format(credit.ScoreAt(DateTimeUtil.GetWorldTime())));
    }

    /// <summary>Shows the player's current rank and their highest rank so far.</summary>
    async Task UpdateQualifyingData(string player)
    {
        var rank = await Store.FindRank(player);
        if (IsShown(player)) ShowRanks(rank?.level ?? 1, rank?.maxLevel ?? 1);
    }

    void HideRanks()
    {
        (rankIcon.Visible, maxRankIcon.Visible) = (false, false);
        (rankTxt.Text, maxRankTxt.Text) = ("", "");
    }

    void ShowRanks(int level, int bestLevel)
    {
        level = Math.Max(1, level);
        bestLevel = Math.Max(level, bestLevel);
        (rankIcon.Visible, maxRankIcon.Visible) = (true, true);
        rankIcon.ShowRank(level);
        maxRankIcon.ShowRank(bestLevel);
        rankTxt.Text = CurrentUser.GetQualifyingLevelName(level - 1, isHomePage: false);
        maxRankTxt.Text = CurrentUser.GetQualifyingLevelName(bestLevel - 1, isHomePage: false);
    }

    /// <summary>Shows in how many matches the player has played.</summary>
    async Task UpdateTotalField(string player)
    {
        int matches = await Store.GetTotalField(player);
        if (IsShown(player)) SetFact(Fact.Matches, Numbers.Format(matches));
    }

    async Task UpdateLadderScore(string player)
    {
        var rows = await TapLeaderboard.Instance.GetOwnerLeaderboard(player);
        if (rows != null && IsShown(player))
            SetFact(Fact.Ladder,
                rows is [var ownRow, ..] ? Numbers.Format((int)ownRow.Value + TapLeaderboard.FirstScore) : "0");
    }

    async Task UpdateUserData(string player)
    {
        var row = await Store.GetUserData(userId: player);
        if (row == null || !IsShown(player)) return;
        var account = row.As<Account>();
        if (url == "") avatarImg.ShowAvatar(account.userAvatar);
        SetFact(Fact.Heroes,
            Numbers.Format(GameData.Heroes.Count(hero => HeroCollection.Owns(hero, account.unlockHero))));
        SetFact(Fact.Skins, Numbers.Format(account.unlockSkins.Values.Count(static isOwned => isOwned)));
        SetFact(Fact.Days,
            Numbers.Format((int)Math.Round((DateTimeUtil.GetWorldTime() - row.CreatedAt).TotalDays) + 1));
    }
}
