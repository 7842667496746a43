namespace Velmora.Rules;

/// <summary>
/// The rules of the pet home, applied to a player's home at one moment. Player actions use them like this:
/// <code>
/// public override int Apply(ActionContext context) =>
///     PetHomeRules.Update(context, home => home.Feed(home.GetCat(id), food));
/// </code>
/// </summary>
public sealed partial class PetHomeRules
{
    public const int FullBowl = 100;

    readonly ActionContext context;

    /// <summary>Unix time in seconds.</summary>
    readonly long currentTime;

    PetHomeRules(ActionContext context)
    {
        this.context = context;
        currentTime = (long)(context.Now - DateTime.UnixEpoch).TotalSeconds;
        Info = context.Get<PetInfo>();
    }

    public PetInfo Info { get; }

    static PetConfigInfo Config => PetConfigInfo.OfGame;

    /// <summary>Applies rules to the player's home, and returns their result.</summary>
    public static T Update<T>(ActionContext context, Func<PetHomeRules, T> apply) => apply(new(context));

    public PetCatInfo GetCat(int id) => Info.Cats.Find(cat => cat.id == id)
        ?? throw new CloudException(CloudError.BadRequest, "the player has no such cat");

    // ---- what players buy with silverfish

    /// <summary>Fills a bowl. The old content is lost, but not the diamonds that it has yielded.</summary>
    /// <returns>the diamonds that the old content has yielded</returns>
    public int Feed(PetCatInfo cat, PetFood food)
    {
        int diamonds = UpdateFood();
        Pay(food.price);
        cat.food = FullBowl;
        cat.foodInfo = new() { id = food.id, time = currentTime,
            count = context.Random.Next(food.minValue, food.maxValue + 1) };
        return diamonds;
    }

    public void Play(PetCatInfo cat, PetToy toy)
    {
        UpdateToys();
        Pay(toy.silverFish);
        cat.toyInfo = new() { id = toy.id, time = currentTime };
    }

    public void GivePocketMoney(PetCatInfo cat, int amount)
    {
        Pay(amount);
        cat.money = AddToBalance(cat.money, amount);
    }

    void Pay(int silverfish)
    {
        if (Info.silverfish < silverfish)
            throw new CloudException(CloudError.InsufficientBalance, "not enough silverfish");
        Info.silverfish -= silverfish;
    }

    /// <summary>Returns a balance after a change. It never falls below 0, and never overflows.</summary>
    static int AddToBalance(int balance, long change) => (int)Math.Clamp(balance + change, 0, int.MaxValue);
}
