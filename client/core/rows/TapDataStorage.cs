namespace Velmora.Client.Core;

/// <summary>
/// The player's records on the server. Get methods read a row and cache it. Set, Update and Save methods write
/// settings, entry by entry. The player's possessions only change by deeds.
/// </summary>
public sealed partial class TapDataStorage
{
    static readonly PerGame<TapDataStorage> own = new(static () => new());

    /// <summary>Row classes with special behaviour.</summary>
    static HeldRows[] Special =>
    [
        new(Account.Class) { Changed = static _ => ShowBalances() },
        new(Experience.Class) { Changed = static _ => PlayerLevel.Take() },
        new(Gear.Class) { Choose = static pages => Instance.SetPages(pages) },
        new(SeasonPass.Class) { Changed = static _ => Player.Season.At(DateTimeUtil.GetWorldTime(), Random.Shared) },
        new(Battles.Class) { HoldsMissing = true },
        new(PlayerRank.Class) { HoldsMissing = true },
        new(Person.Class) { IsTold = true },
        new(Credit.Class) { HoldsMissing = true, KeepsFirst = true },
        new(Mute.Class) { HoldsMissing = true, KeepsFirst = true },
        new(Permissions.Class) { HoldsMissing = true, KeepsFirst = true },
        new(SignInRewards.Class) { IsGlobal = true },
        new(Prices.Class) { IsGlobal = true }
    ];

    static readonly string[] kinds = [.. typeof(Account).Assembly.GetTypes().Where(static type => type.IsAssignableTo(typeof(IRow)) && !type.IsAbstract)
        .Select(static type => (string)type.GetProperty(nameof(IRow.Class))!.GetValue(null)!).Distinct()];

    /// <summary>The cached rows of each class.</summary>
    internal readonly HeldRows[] all = [.. Special.UnionBy(kinds.Select(static name => new HeldRows(name)), static rows => rows.Class)];

    public static TapDataStorage Instance => own.Value;

    static UserManager Player => UserManager.Instance;
    static bool IsSignedIn => Player.ObjectId.Length > 0;

    /// <summary>
    /// Whether the last request for the player's row of this class got no answer. The cached state may then be wrong and must not be written.
    /// </summary>
    public bool HasFailed<T>() where T : IRow => Of<T>().HasFailed;

    /// <summary>Increases whenever the server has sent the player's data or prices.</summary>
    public int News => all.Sum(static rows => rows.News);

    /// <summary>Clears everything that belongs to the player. The ranks stay, because they are the same for all players.</summary>
    public void ClearMemoryData()
    {
        foreach (var rows in all) rows.Clear();
        accounts.Clear();
    }

    /// <summary>Whether the server hasn't received some of the player's changes yet.</summary>
    internal bool HasUnheard => Array.Exists(all, static rows => rows.Choices.AreWaiting);

    /// <summary>Completes when all pending writes have succeeded or failed.</summary>
    public Task Settled() => Task.WhenAll([pendingResults, .. all.Select(static rows => rows.Settled)]);

    // ---- internals

    HeldRows Of<T>() where T : IRow => all.First(static rows => rows.Class == T.Class);

    async Task<T?> Get<T>(string? player = null, bool isFresh = false) where T : class, IRow, new() => (await If(() => Of<T>().Read(player, isFresh)))?.As<T>();

    /// <summary>Sends a request if a player is signed in. Returns the default value if the server refuses it.</summary>
    static async Task<T?> If<T>(Func<Task<T>> question) => IsSignedIn ? await Cloud.OrNone(question) : default;

    /// <summary>Saves settings in the player's row. They apply at once, even while sign-in is still in progress.</summary>
    /// <param name="app">shows a message if the server rejects the change; a delayed change needs none, because it is sent again</param>
    public Task Tell<T>(Fields fields, App? app = null) where T : IRow =>
        !IsSignedIn && LoginManager.Instance is not { IsWelcome: true } ? Task.CompletedTask : Cloud.Alone(async () =>
        {
            try { await Of<T>().Choices.Make(fields); }
            catch (CloudException refusal) when (app != null && !refusal.MayPass)
            {
                MessagesUI.Tell(app, Reason.Of(refusal.Code));
                throw;
            }
        });

    /// <summary>Returns changes for single entries of a map. All other entries stay as they are.</summary>
    static Fields Entries<T>(string map, Dictionary<string, T>? entries) =>
        new((entries ?? []).Select(entry => KeyValuePair.Create($"{map}/{entry.Key}", CloudJson.Write(entry.Value))));

    static async Task<List<Row>> Find(Search search) => [.. (await Cloud.Connection.Ask(new FindRows(search))).Select(row => new Row(row))];

    static async Task<Row?> Find(string className, string id) => (await Find(new Search(className).Where(Search.Id, id))).FirstOrDefault();
}
