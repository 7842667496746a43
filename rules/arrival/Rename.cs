namespace Velmora.Rules;

/// <summary>Another name. The first change is free.</summary>
/// <param name="Price">that he was shown, in vouchers</param>
public sealed record Rename([Most(100)] string Name, [Most(1_000_000)] int Price) : IChange<Done<bool>>
{
    public const int Cost = 99;

    public static readonly string[] Classes = [PlayerRank.Class, Person.Class];

    /// <summary>Nobody else is called so.</summary>
    public bool Do(Books books)
    {
        var account = books.Account;
        int price = account.changeNameCount < account.freeChangeNameCount ? 0 : Cost;
        if (price != Price) throw new CloudException(Refused.Changed, "this has another price");
        Books.Pay(ref account.voucher, price);
        account.changeNameCount++;
        account.userName = Name;
        books.Own<Person>().nickname = Name;
        if (books[PlayerRank.Class].Id != "") books.Own<PlayerRank>().userName = Name;
        return true;
    }
}

/// <summary>Whether somebody else is called so, or by a name that looks the same.</summary>
public sealed record IsNameTaken([Most(100)] string Name) : IRequest<bool>;
