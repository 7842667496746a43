namespace Velmora.Rules;

/// <summary>
/// Changes the player's name. New players have one free change. This isn't a <see cref="PlayerAction{T}"/>, because the
/// server must reserve the name first.
/// </summary>
/// <param name="Price">the price in vouchers that the player saw</param>
public sealed record Rename([MaxSize(100)] string Name, [MaxSize(1_000_000)] int Price) : IChange<ActionResult<bool>>
{
    public const int Cost = 99;

    public static readonly string[] Classes = [PlayerRank.Class, PlayerProfile.Class];

    /// <summary>The caller must make sure that no other player has the name.</summary>
    public bool Apply(ActionContext context)
    {
        var account = context.Account;
        int price = account.changeNameCount < account.freeChangeNameCount ? 0 : Cost;
        if (price != Price) throw new CloudException(CloudError.Changed, "the price has changed");
        ActionContext.Charge(ref account.voucher, price);
        account.changeNameCount++;
        account.userName = Name;
        context.Get<PlayerProfile>().nickname = Name;
        if (context.Has<PlayerRank>()) context.Get<PlayerRank>().userName = Name;
        return true;
    }
}

/// <summary>Asks whether another player has this name, or one that looks the same.</summary>
public sealed record IsNameTaken([MaxSize(100)] string Name) : IRequest<bool>;
