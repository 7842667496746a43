namespace Velmora.Rules;

/// <summary>
/// Loads the player's data. The client sends this request at each start until it succeeds, and at each midnight. The
/// server then also creates missing rows and delivers mail. Repeating the request does no harm.
/// </summary>
public sealed record LoadPlayer : IRequest<PlayerSnapshot>;

/// <summary>The data that the client needs about the player, and the prices.</summary>
/// <param name="Now">the server's time, in UTC</param>
/// <param name="Own">the player's rows, one of each class</param>
/// <param name="Everybodys">shared rows, such as prices, ranks and rewards</param>
public sealed record PlayerSnapshot(DateTime Now, RowData[] Own, RowData[] Everybodys);

/// <summary>The rows that every player has from the first visit on.</summary>
public static class InitialRows
{
    const int FreeSets = 3, WithdrawnHeirloomId = 1000;

    public static readonly string[] Classes =
        [Experience.Class, Credit.Class, MatchStatistics.Class, HeirloomInventory.Class,
            PlayerSettings.Class, PrivacySettings.Class, PlayerRank.Class, SeasonPass.Class,
            DailyTaskProgress.Class, PetInfo.Class, MonthlyCard.Class];

    public static void CreateMissing(ActionContext context)
    {
        string name = context.Account.userName;
        InitializeIfMissing<Experience>(level => level.userName = name);
        InitializeIfMissing<Credit>(credit => credit.userName = name);
        InitializeIfMissing<MatchStatistics>(static battles => battles.matchData.level = 1);
        InitializeIfMissing<PrivacySettings>(static _ => { });
        InitializeIfMissing<PlayerSettings>(static _ => { });
        InitializeIfMissing<PetInfo>(home => home.Initialize(name));
        SeasonPass.Of(context).CountLogin(context.Now);
        AddFreeSets(context.Get<HeirloomInventory>(), name);
        context.Get<Credit>().AddPoints(0, context.Now);            // saves the credit that time has restored
        context.Get<DailyTaskProgress>().SwitchTo(Beijing.FormatDay(context.BeijingNow));
        if (context.Has<PlayerRank>()) context.Get<PlayerRank>().userName = name;
        LastDay.CorrectAll(context);

        void InitializeIfMissing<T>(Action<T> fill) where T : class, IRow, new()
        {
            if (context.Has<T>()) return;
            fill(context.Get<T>());
            context[T.Class].MarkAllChanged<T>();
        }
    }

    /// <summary>
    /// Adds the free heirloom sets. If the player has an heirloom that was removed from the game, all their heirlooms
    /// and sets are deleted first. Sets without a name are shown by number.
    /// </summary>
    static void AddFreeSets(HeirloomInventory inventory, string name)
    {
        if (inventory.infos.Exists(static heirloom => heirloom.id == WithdrawnHeirloomId))
        {
            inventory.infos = [];
            inventory.inheritPageInfos = [];
        }
        while (inventory.inheritPageInfos.Count < FreeSets) inventory.inheritPageInfos.Add(InheritPage.Empty);
        if (inventory.userName == "") inventory.userName = name;
    }
}
