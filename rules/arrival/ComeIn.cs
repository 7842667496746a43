namespace Velmora.Rules;

/// <summary>
/// Loads the player's data. Sent when the client starts, until it succeeds, and at each midnight. It also
/// creates missing rows and delivers mail, and can be repeated without harm.
/// </summary>
public sealed record ComeIn : IRequest<Arrival>;

/// <summary>What the client needs to know about the player, and about prices.</summary>
/// <param name="Now">the server's time, in UTC</param>
/// <param name="Own">the player's rows, one of each class</param>
/// <param name="Everybodys">shared rows, such as prices, ranks and rewards</param>
public sealed record Arrival(DateTime Now, RowData[] Own, RowData[] Everybodys);

/// <summary>The rows that every player has from the first visit on.</summary>
public static class FirstRows
{
    const int FreeSets = 3, WithdrawnPiece = 1000;

    public static readonly string[] Classes =
        [Experience.Class, Credit.Class, Battles.Class, Gear.Class, Custom.Class, Permissions.Class,
            PlayerRank.Class, SeasonPass.Class, TodaysTasks.Class, PetInfo.Class];

    public static void Make(Books books)
    {
        string name = books.Account.userName;
        Begin<Experience>(level => level.userName = name);
        Begin<Credit>(credit => credit.userName = name);
        Begin<Battles>(static battles => battles.matchData.level = 1);
        Begin<Permissions>(static _ => { });
        Begin<Custom>(static _ => { });
        Begin<PetInfo>(home => home.Begin(name));
        SeasonPass.Of(books).LogIn(books.Now);
        Equip(books.Own<Gear>(), name);
        books.Own<Credit>().Change(0, books.Now);
        books.Own<TodaysTasks>().At(Beijing.Day(books.Today));
        if (books[PlayerRank.Class].Id != "") books.Own<PlayerRank>().userName = name;

        void Begin<T>(Action<T> fill) where T : class, IRow, new()
        {
            if (books[T.Class].Id != "") return;
            fill(books.Own<T>());
            books[T.Class].Make<T>();
        }
    }

    /// <summary>
    /// Adds the free heirloom sets. Rows with a piece that has been withdrawn from the game are reset first. Sets without a name are shown by number.
    /// </summary>
    static void Equip(Gear gear, string name)
    {
        if (gear.infos.Exists(static piece => piece.id == WithdrawnPiece)) (gear.infos, gear.inheritPageInfos) = ([], []);
        while (gear.inheritPageInfos.Count < FreeSets) gear.inheritPageInfos.Add(InheritPage.Empty);
        if (gear.userName == "") gear.userName = name;
    }
}
