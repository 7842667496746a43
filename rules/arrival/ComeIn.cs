namespace Velmora.Rules;

/// <summary>
/// A player is here: asked at the start until it is answered, and at each midnight. It makes what he hasn't yet, brings his
/// letters, and can be asked as often as one likes.
/// </summary>
public sealed record ComeIn : IRequest<Arrival>;

/// <summary>All that his game needs to know of him, and of what things cost.</summary>
/// <param name="Now">world time</param>
/// <param name="Own">his rows, one of each class that he has</param>
/// <param name="Everybodys">prices, ranks, presents</param>
public sealed record Arrival(DateTime Now, RowData[] Own, RowData[] Everybodys);

/// <summary>What every player has from his first visit on.</summary>
public static class FirstRows
{
    const int GearPages = 3, WithdrawnPiece = 1000;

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

    /// <summary>Gear with a piece that has been withdrawn from the game starts anew. Pages without a name are called by their number.</summary>
    static void Equip(Gear gear, string name)
    {
        if (gear.infos.Exists(static piece => piece.id == WithdrawnPiece)) (gear.infos, gear.inheritPageInfos) = ([], []);
        while (gear.inheritPageInfos.Count < GearPages) gear.inheritPageInfos.Add(InheritPage.Empty);
        if (gear.userName == "") gear.userName = name;
    }
}
