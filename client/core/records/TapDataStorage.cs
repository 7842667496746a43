namespace Velmora.Client.Core;

/// <summary>
/// The player's records in the cloud. Get reads a row and keeps it in memory; Set, Update and Save write what is a matter of
/// taste, entry by entry. A new class needs a <see cref="HeldRows"/> and these. What he owns changes by deeds alone.
/// </summary>
public sealed partial class TapDataStorage
{
    static readonly Own<TapDataStorage> own = new(static () => new());

    readonly HeldRows
        qualifyingData = new("QualifyingForm") { HoldsMissing = true, Changed = static row => Player.qualifyingLevel = row.Int("level") }, userData = new(Account.Class) { Changed = static row => Known(row) },
        signInData = new("SignInData") { IsGlobal = true }, heroPriceList = new(Prices.Class) { IsGlobal = true },
        customData = new("CustomForm"), battleData = new("BattleData") { HoldsMissing = true, Changed = Fought },
        matchingForm = new("MatchingForm"), suspensionForm = new(Suspension.Class),
        creditScoreData = new("CreditScoreForm") { HoldsMissing = true, KeepsFirst = true, Changed = static row => Player.CreditScore = row.Int("creditScore") }, playerXp = new("PlayerXpForm") { Changed = PlayerLevel.Take },
        userCustomPermissions = new("UserCustomPermissions") { HoldsMissing = true, KeepsFirst = true },
        chatBannedData = new("ChatBannedForm") { HoldsMissing = true, KeepsFirst = true },
        monthlyCardData = new("MonthlyCardForm") { Changed = static row => (Player.monthlyCardEndTime, Player.monthlyCardCollectionDate) = (row.Time("endTime") ?? default, row.Text("recentCollectionDate")) }, shareData = new("ShareForm"), petData = new(PetInfo.Class),
        battlePassData = new(SeasonPass.Class) { Changed = static _ => Player.Season.At(DateTimeUtil.GetWorldTime(), Random.Shared) }, taskData = new(DailyTasks.Class), inheritData = new(Gear.Class) { Choose = static pages => Instance.SetPages(pages) },
        ladder = new("_User") { Changed = static row => Player.LadderScore = TapLeaderboard.FirstScore + row.Int("score") };

    readonly HeldRows[] all;
    List<Row>? qualifyingConfigData;

    TapDataStorage() => all =
    [
        qualifyingData, userData, signInData, heroPriceList, customData, battleData, matchingForm, suspensionForm, creditScoreData, playerXp,
        userCustomPermissions, chatBannedData, monthlyCardData, shareData, petData, battlePassData, taskData, inheritData, ladder
    ];

    public static TapDataStorage Instance => own.Value;

    static UserManager Player => UserManager.Instance;
    static bool IsSignedIn => Player.ObjectId.Length > 0;

    /// <summary>
    /// Nobody knows whether the player has a row of this class: the last read got no answer. What is in memory then is no
    /// state to write.
    /// </summary>
    public bool HasFailed(string className) => all.First(rows => rows.Class == className).HasFailed;

    /// <summary>Forgets what belongs to the player. The ranks stay: they are the same for everybody.</summary>
    public void ClearMemoryData()
    {
        foreach (var rows in all) rows.Clear();
        accounts.Clear();
        Player.userDataObjectId = "";
    }

    /// <summary>All that was asked to be written has been, or has failed.</summary>
    public Task Settled() => Task.WhenAll([earning, .. all.Select(static rows => rows.Settled)]);

    // ---- how the operations run

    static Task<Row?> Get(HeldRows rows, string? player = null) => If(() => rows.Read(player));

    /// <summary>Somebody has to be signed in, and a refusal is no answer.</summary>
    static async Task<T?> If<T>(Func<Task<T>> question) => IsSignedIn ? await Cloud.OrNone(question) : default;

    /// <summary>Writes what is a matter of taste, in the player's row.</summary>
    static Task Tell(HeldRows rows, Fields fields) => IsSignedIn ? Cloud.Alone(() => rows.Choices.Make(fields)) : Task.CompletedTask;

    /// <summary>Entries of a map: what else stands there stays.</summary>
    static Fields Entries<T>(string map, Dictionary<string, T>? entries) =>
        new((entries ?? []).Select(entry => KeyValuePair.Create($"{map}/{entry.Key}", CloudJson.Write(entry.Value))));

    static async Task<List<Row>> Find(Search search) => [.. (await Cloud.Connection.Ask(new FindRows(search))).Select(row => new Row(row))];

    static async Task<Row?> Find(string className, string id) => (await Find(new Search(className).Where(Search.Id, id))).FirstOrDefault();
}
