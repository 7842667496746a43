namespace Velmora.Client.Core;

/// <summary>
/// The player's records in the cloud. Get reads a row and keeps it in memory; Set, Update and Save write what is a matter of
/// taste, entry by entry. What he owns changes by deeds alone.
/// </summary>
public sealed partial class TapDataStorage
{
    static readonly PerGame<TapDataStorage> own = new(static () => new());

    /// <summary>Kinds of which there is more to say.</summary>
    static HeldRows[] Special =>
    [
        new(Account.Class) { Changed = static _ => Known() },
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

    /// <summary>Of each kind one.</summary>
    internal readonly HeldRows[] all = [.. Special.UnionBy(kinds.Select(static name => new HeldRows(name)), static rows => rows.Class)];

    public static TapDataStorage Instance => own.Value;

    static UserManager Player => UserManager.Instance;
    static bool IsSignedIn => Player.ObjectId.Length > 0;

    /// <summary>
    /// Nobody knows whether the player has a row of this class: the last read got no answer. What is in memory then is no
    /// state to write.
    /// </summary>
    public bool HasFailed<T>() where T : IRow => Of<T>().HasFailed;

    /// <summary>Grows whenever the server has told what he owns, or what things cost.</summary>
    public int News => all.Sum(static rows => rows.News);

    /// <summary>Forgets what belongs to the player. The ranks stay: they are the same for everybody.</summary>
    public void ClearMemoryData()
    {
        foreach (var rows in all) rows.Clear();
        accounts.Clear();
    }

    /// <summary>The player has chosen something, and the server hasn't heard of it.</summary>
    internal bool HasUnheard => Array.Exists(all, static rows => rows.Choices.AreWaiting);

    /// <summary>All that was asked to be written has been, or has failed.</summary>
    public Task Settled() => Task.WhenAll([earning, .. all.Select(static rows => rows.Settled)]);

    // ---- how the operations run

    HeldRows Of<T>() where T : IRow => all.First(static rows => rows.Class == T.Class);

    async Task<T?> Get<T>(string? player = null, bool isFresh = false) where T : class, IRow, new() => (await If(() => Of<T>().Read(player, isFresh)))?.As<T>();

    /// <summary>Somebody has to be signed in, and a refusal is no answer.</summary>
    static async Task<T?> If<T>(Func<Task<T>> question) => IsSignedIn ? await Cloud.OrNone(question) : default;

    /// <summary>Writes what is a matter of taste, in the player's row. It counts at once, also while he is still being signed in.</summary>
    /// <param name="app">where he reads why, should the server not have it. What is only late arrives by itself</param>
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

    /// <summary>Entries of a map: what else stands there stays.</summary>
    static Fields Entries<T>(string map, Dictionary<string, T>? entries) =>
        new((entries ?? []).Select(entry => KeyValuePair.Create($"{map}/{entry.Key}", CloudJson.Write(entry.Value))));

    static async Task<List<Row>> Find(Search search) => [.. (await Cloud.Connection.Ask(new FindRows(search))).Select(row => new Row(row))];

    static async Task<Row?> Find(string className, string id) => (await Find(new Search(className).Where(Search.Id, id))).FirstOrDefault();
}
