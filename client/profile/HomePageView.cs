using Velmora.Client.Heroes;

namespace Velmora.Client.Profile;

/// <summary>A player's face, name and rank, and six numbers to be proud of. An answer counts only while he is the one who is shown.</summary>
sealed class HomePageView
{
    static readonly (string Icon, string What)[] facts =
        [("sword", "总场次"), ("ladder", "天梯赛"), ("heal", "信誉分"), ("hero", "英雄"), ("crown", "皮肤"), ("calendar", "天数")];

    enum Fact { Matches, Ladder, Credit, Heroes, Skins, Days }

    [Id] readonly Widget avatarImg = null!, nameTxt = null!, rankIcon = null!, rankTxt = null!, maxRankIcon = null!, maxRankTxt = null!;
    [Id("facts")] readonly ScrollList list = null!;

    readonly PlayerSetting playerSetting;
    readonly string[] values = [.. facts.Select(static _ => "")];
    string userId = "", url = "";

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    public HomePageView(PlayerView page)
    {
        IdAttribute.Bind(this, page.Widgets);
        playerSetting = new(page, ShowOwn);
        list.Bind = (row, i) => (row.Find<Widget>("icon").Look, row.Find<Widget>("value").Text, row.Find<Widget>("what").Text) =
            (facts[i].Icon, values[i], MenuManager.Localization(facts[i].What));
        list.Count = facts.Length;
    }

    /// <summary>What was known of him stays until the answers are there: all of it may have changed since.</summary>
    public void Show(string userId, string url, string name)
    {
        playerSetting.Show(userId == Player.ObjectId, name);
        nameTxt.Text = Typed.Line(name);
        if (userId != this.userId)
        {
            (this.userId, this.url) = (userId, url);
            foreach (var fact in Enum.GetValues<Fact>()) Tell(fact, "");
            avatarImg.ShowFace(url);
            HideRanks();
        }
        foreach (var read in (Func<string, Task>[])[UpdateCreditScore, UpdateQualifyingData, UpdateTotalField, UpdateLadderScore, UpdateUserData])
            _ = Cloud.Alone(() => read(userId));
    }

    /// <summary>The player has a new name or a new picture.</summary>
    void ShowOwn()
    {
        if (userId != Player.ObjectId) return;
        nameTxt.Text = Typed.Line(Player.UserName);
        avatarImg.ShowFace(url = Player.Avatar);
    }

    void Tell(Fact fact, string value)
    {
        values[(int)fact] = value;
        list.Refresh();
    }

    bool IsShown(string who) => who == userId && !nameTxt.IsDestroyed;

    async Task UpdateCreditScore(string who)
    {
        if (await Store.GetCreditScore(who) is { } credit && IsShown(who)) Tell(Fact.Credit, Numbers.Of(credit.At(DateTimeUtil.GetWorldTime())));
    }

    async Task UpdateQualifyingData(string who)
    {
        var rank = await Store.FindRank(who);
        if (IsShown(who)) ShowRanks(rank?.level ?? 1, rank?.maxLevel ?? 1);
    }

    void HideRanks()
    {
        (rankIcon.Visible, maxRankIcon.Visible) = (false, false);
        (rankTxt.Text, maxRankTxt.Text) = ("", "");
    }

    void ShowRanks(int level, int best)
    {
        level = Math.Max(1, level);
        best = Math.Max(level, best);
        (rankIcon.Visible, maxRankIcon.Visible) = (true, true);
        rankIcon.ShowRank(level);
        maxRankIcon.ShowRank(best);
        (rankTxt.Text, maxRankTxt.Text) =
            (Player.GetQualifyingLevelName(level - 1, isHomePage: false), Player.GetQualifyingLevelName(best - 1, isHomePage: false));
    }

    async Task UpdateTotalField(string who)
    {
        int matches = await Store.GetTotalField(who);
        if (IsShown(who)) Tell(Fact.Matches, Numbers.Of(matches));
    }

    async Task UpdateLadderScore(string who)
    {
        var place = await TapLeaderboard.Instance.GetOwnerLeaderboard(who);
        if (place != null && IsShown(who)) Tell(Fact.Ladder, place is [var own, ..] ? Numbers.Of((int)own.Value + TapLeaderboard.FirstScore) : "0");
    }

    async Task UpdateUserData(string who)
    {
        var row = await Store.GetUserData(userId: who);
        if (row == null || !IsShown(who)) return;
        var account = row.As<Account>();
        if (url == "") avatarImg.ShowFace(account.userAvatar);
        Tell(Fact.Heroes, Numbers.Of(GameData.Heroes.Count(hero => Wardrobe.Has(hero, account.unlockHero))));
        Tell(Fact.Skins, Numbers.Of(account.unlockSkins.Values.Count(static isOwned => isOwned)));
        Tell(Fact.Days, Numbers.Of((int)Math.Round((DateTimeUtil.GetWorldTime() - row.CreatedAt).TotalDays) + 1));
    }
}
