namespace Velmora.Rules;

/// <summary>Changes the player's name. The first change is free.</summary>
/// <param name="Price">the price in vouchers that the player saw</param>
public sealed record Rename([Most(100)] string Name, [Most(1_000_000)] int Price) : IChange<Done<bool>>
{
    public const int Cost = 99;

    public static readonly string[] Classes = [PlayerRank.Class, Person.Class];

    /// <summary>The caller has made sure that no other player has the name.</summary>
    public bool Do(Books books)
    {
        var account = books.Account;
        int price = account.changeNameCount < account.freeChangeNameCount ? 0 : Cost;
        if (price != Price) throw new CloudException(Refused.Changed, "the price has changed");
        Books.Pay(ref account.voucher, price);
        account.changeNameCount++;
        account.userName = Name;
        books.Own<Person>().nickname = Name;
        if (books[PlayerRank.Class].Id != "") books.Own<PlayerRank>().userName = Name;
        return true;
    }
}

/// <summary>Asks whether another player has this name, or one that looks the same.</summary>
public sealed record IsNameTaken([Most(100)] string Name) : IRequest<bool>;
