/*
 * Show puts the known name and avatar on the page at once, then starts five independent requests
 * that fill in the ranks and statistics as they arrive. The field userId holds the player on
 * display; each request carries the ID it was started for and compares the two after its await.
 * Statistics go through SetFact into an array of texts, from which the list draws its rows.
 */
using Velmora.Client.Heroes;

namespace Velmora.Client.Profile;

/// <summary>
/// The avatar, the name and the rank of a player, and six statistics. If another player has been selected before the
/// server responds, the response is ignored.
/// </summary>
sealed class HomePageView
{
    /// <summary>
    /// The order must match the Fact enum, whose values index both this table and the texts.
    /// </summary>
    static readonly (string Icon, string Label)[] facts =
        [("sword", "总场次"), ("ladder", "天梯赛"), ("heal", "信誉分"), ("hero", "英雄"), ("crown", "皮肤"), ("calendar", "天数")];

    /// <summary>The indexes of <see cref="facts"/>.</summary>
    enum Fact { Matches, Ladder, Credit, Heroes, Skins, Days }

    [Id] readonly Widget avatarImg = null!, nameTxt = null!, rankIcon = null!, rankTxt = null!, maxRankIcon = null!,
        maxRankTxt = null!;
    [Id("facts")] readonly ScrollList factList = null!;

    readonly PlayerSetting playerSetting;
    readonly string[] values = [.. facts.Select(static _ => "")];
    /// <summary>
    /// An empty avatarUrl means that the caller knew none; UpdateUserData then shows the one from
    /// the account.
    /// </summary>
    string userId = "", avatarUrl = "";

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    public HomePageView(PlayerView page)
    {
        // Must come first, since the lines below already use the bound widgets.
        IdAttribute.Bind(this, page.Widgets);
        playerSetting = new(page, UpdateOwnProfile);
        factList.Bind = (row, i) =>
        {
            row.Find<Widget>("icon").Look = facts[i].Icon;
            row.Find<Widget>("value").Text = values[i];
            row.Find<Widget>("what").Text = MenuManager.Localization(facts[i].Label);
        };
        factList.Count = facts.Length;
    }

    /// <summary>
    /// Shows a player. If the page already shows this player, the old values stay visible until the server has sent new
    /// ones.
    /// </summary>
    public void Show(string userId, string avatarUrl, string name)
    {
        playerSetting.Show(userId == Player.ObjectId, name);
        nameTxt.Text = PlayerText.ToSingleLine(name);
        if (userId != this.userId)
        {
            (this.userId, this.avatarUrl) = (userId, avatarUrl);
            // Another player's values must not stay visible while the requests run, or if one of
            // them brings nothing.
            foreach (var fact in Enum.GetValues<Fact>()) SetFact(fact, "");
            avatarImg.ShowAvatar(avatarUrl);
            HideRanks();
        }
        // The lambda captures the parameter userId, not the field, so a later Show can't change
        // which player a running request asks for. The tasks aren't awaited, and a failing one
        // leaves the others running.
        foreach (var update in (Func<string, Task>[])[UpdateCreditScore, UpdateQualifyingData, UpdateTotalField,
            UpdateLadderScore, UpdateUserData])
            _ = Cloud.RunAndLogErrors(() => update(userId));
    }

    /// <summary>Updates the player's own name and avatar after a change.</summary>
    void UpdateOwnProfile()
    {
        // The page may be showing somebody else when the player's own profile changes.
        if (userId != Player.ObjectId) return;
        nameTxt.Text = PlayerText.ToSingleLine(Player.UserName);
        avatarUrl = Player.Avatar;
        avatarImg.ShowAvatar(avatarUrl);
    }

    void SetFact(Fact fact, string value)
    {
        values[(int)fact] = value;
        factList.Refresh();
    }

    /// <summary>
    /// Needed after each await: meanwhile another player may have been selected or the page
    /// destroyed.
    /// </summary>
    bool IsShown(string playerId) => playerId == userId && !nameTxt.IsDestroyed;

    async Task UpdateCreditScore(string playerId)
    {
        if (await Store.GetCreditScore(playerId) is { } credit && IsShown(playerId))
            SetFact(Fact.Credit, Numbers.Format(credit.ScoreAt(DateTimeUtil.GetWorldTime())));
    }

    /// <summary>Shows the player's current rank and their highest rank so far.</summary>
    async Task UpdateQualifyingData(string playerId)
    {
        var rank = await Store.FindRank(playerId);
        // A player without a rank record is shown at level 1.
        if (IsShown(playerId)) ShowRanks(rank?.level ?? 1, rank?.maxLevel ?? 1);
    }

    void HideRanks()
    {
        (rankIcon.Visible, maxRankIcon.Visible) = (false, false);
        (rankTxt.Text, maxRankTxt.Text) = ("", "");
    }

    void ShowRanks(int level, int bestLevel)
    {
        level = Math.Max(1, level);
        // The best rank is never shown below the current one: level 5 with a stored best of 3
        // gives 5 for both. Names are looked up from zero, so level 5 asks for index 4.
        bestLevel = Math.Max(level, bestLevel);
        (rankIcon.Visible, maxRankIcon.Visible) = (true, true);
        rankIcon.ShowRank(level);
        maxRankIcon.ShowRank(bestLevel);
        rankTxt.Text = Player.GetQualifyingLevelName(level - 1, isHomePage: false);
        maxRankTxt.Text = Player.GetQualifyingLevelName(bestLevel - 1, isHomePage: false);
    }

    /// <summary>Shows in how many matches the player has played.</summary>
    async Task UpdateTotalField(string playerId)
    {
        int matches = await Store.GetTotalField(playerId);
        if (IsShown(playerId)) SetFact(Fact.Matches, Numbers.Format(matches));
    }

    async Task UpdateLadderScore(string playerId)
    {
        var rows = await TapLeaderboard.Instance.GetOwnerLeaderboard(playerId);
        // Null leaves the old text in place, whereas an empty result means no ladder entry and
        // shows 0. Otherwise FirstScore is added to the stored value.
        if (rows != null && IsShown(playerId))
            SetFact(Fact.Ladder,
                rows is [var ownRow, ..] ? Numbers.Format((int)ownRow.Value + TapLeaderboard.FirstScore) : "0");
    }

    async Task UpdateUserData(string playerId)
    {
        var row = await Store.GetUserData(userId: playerId);
        if (row == null || !IsShown(playerId)) return;
        var account = row.As<Account>();
        if (avatarUrl == "") avatarImg.ShowAvatar(account.userAvatar);
        SetFact(Fact.Heroes,
            Numbers.Format(GameData.Heroes.Count(hero => HeroCollection.Owns(hero, account.unlockHero))));
        // The dictionary can also hold skins marked false, so its size would be too high.
        SetFact(Fact.Skins, Numbers.Format(account.unlockSkins.Values.Count(static isOwned => isOwned)));
        // The first day counts as 1: an account created 2.6 days ago rounds to 3 and shows 4. A
        // creation time ahead of the clock still gives 1.
        SetFact(Fact.Days,
            Numbers.Format(Math.Max((int)Math.Round((DateTimeUtil.GetWorldTime() - row.CreatedAt).TotalDays), 0) + 1));
    }
}
