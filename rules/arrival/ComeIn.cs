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
    const int MostForgiven = 90, HoursOfPoint = 2, GearPages = 3, WithdrawnPiece = 1000;

    public static readonly string[] Classes = [Levels.Class, "CreditScoreForm", "BattleData", Gear.Class, "CustomForm", "UserCustomPermissions", "QualifyingForm", SeasonPass.Class, PetInfo.Class];

    public static void Make(Books books)
    {
        string name = books.Account.userName;
        if (New(books, Levels.Class) is { } level) (level["userName"], level["xpLevel"], level["xpValue"]) = (name, 1, 0);
        if (New(books, "CreditScoreForm") is { } credit) (credit["userName"], credit["creditScore"]) = (name, FairPlay.FullCredit);
        if (New(books, "BattleData") is { } battles) (battles["totalField"], battles["matchData"]) = (0, new { totalField = 0, level = 1, win = 0, fail = 0, winRepeatedly = 0 });
        if (New(books, "UserCustomPermissions") is { } permissions) permissions["hideRecord"] = false;
        if (New(books, "CustomForm") is { } custom) custom["preparation"] = null;
        if (books[PetInfo.Class].Id == "") books.Own<PetInfo>().Begin(name);
        SeasonPass.Of(books).LogIn(books.Now);
        Equip(books.Own<Gear>(), name);
        Forgive(books["CreditScoreForm"], books.Now);
        if (books["QualifyingForm"] is { Id: not "" } rank && rank.Text("userName") != name) rank.Set("userName", name);
    }

    /// <summary>Quiet hours bring credit back, though not all of it.</summary>
    static void Forgive(Row credit, DateTime now)
    {
        int score = credit.Int("creditScore"), hours = credit.Id == "" ? 0 : (int)(now - credit.UpdatedAt).TotalHours;
        if (hours > HoursOfPoint && score < MostForgiven) credit.Set("creditScore", Math.Min(score + hours / HoursOfPoint, MostForgiven));
    }

    /// <summary>Gear with a piece that has been withdrawn from the game starts anew. Pages without a name are called by their number.</summary>
    static void Equip(Gear gear, string name)
    {
        if (gear.infos.Exists(static piece => piece.id == WithdrawnPiece)) (gear.infos, gear.inheritPageInfos) = ([], []);
        while (gear.inheritPageInfos.Count < GearPages) gear.inheritPageInfos.Add(InheritPage.Empty);
        if (gear.userName == "") gear.userName = name;
    }

    static Values? New(Books books, string className) => books[className] is { Id: "" } row ? new(row) : null;

    readonly struct Values(Row row)
    {
        public object? this[string field] { set => row.Set(field, value); }
    }
}
