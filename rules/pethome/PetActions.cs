namespace Velmora.Rules;

/// <summary>
/// Updates what changes over time in the pet home. The client sends this when the player enters the home, and then once
/// a minute. Returns the diamonds that bowls have yielded since the last update.
/// </summary>
/// <param name="Enters">whether the player is entering the home</param>
public sealed record UpdatePetHome(bool Enters) : PlayerAction<int>(PetInfo.Class)
{
    public override int Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        int diamonds = home.AdvanceTime(Enters);
        if (Enters) home.UpdateOutings();
        return diamonds;
    });
}

/// <summary>Fills a bowl. Returns the diamonds that the old content has yielded since the last update.</summary>
/// <param name="Price">the price that the player saw</param>
/// <param name="Last">when the cat got its current food, as the player saw it</param>
public sealed record FeedCat([MaxSize(1_000_000)] int Cat, [MaxSize(1_000_000)] int Food,
    [MaxSize(1_000_000)] int Price, [MaxSize(MaxSize.Unlimited)] long Last)
    : PlayerAction<int>(PetInfo.Class)
{
    public override int Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        var cat = home.GetCat(Cat);
        if (cat.foodInfo.id >= 0 && cat.foodInfo.time != Last)
            throw new CloudException(CloudError.AlreadyDone, "the cat has got other food in the meantime");
        if (PetConfigInfo.OfGame.FindFoodConfig(Food) is not { } food || food.price != Price)
            throw new CloudException(CloudError.BadRequest, "there is no such food, or its price has changed");
        return home.Feed(cat, food);
    });
}

/// <summary>Gives a cat a toy.</summary>
/// <param name="Price">the price that the player saw</param>
/// <param name="Last">when the cat got its current toy, as the player saw it</param>
public sealed record GiveToy([MaxSize(1_000_000)] int Cat, [MaxSize(1_000_000)] int Toy, [MaxSize(1_000_000)] int Price,
    [MaxSize(MaxSize.Unlimited)] long Last)
    : PlayerAction<bool>(PetInfo.Class)
{
    public override bool Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        var cat = home.GetCat(Cat);
        if (cat.toyInfo.id >= 0 && cat.toyInfo.time != Last)
            throw new CloudException(CloudError.AlreadyDone, "the cat has got another toy in the meantime");
        if (PetConfigInfo.OfGame.FindToyConfig(Toy) is not { } toy || toy.silverFish != Price)
            throw new CloudException(CloudError.BadRequest, "there is no such toy, or its price has changed");
        home.Play(cat, toy);
        return true;
    });
}

/// <summary>Gives a cat silverfish as pocket money.</summary>
/// <param name="Had">the cat's pocket money that the player saw</param>
public sealed record GivePocketMoney([MaxSize(1_000_000)] int Cat, [MaxSize(1_000_000)] int Amount,
    [MaxSize(1_000_000)] int Had) : PlayerAction<bool>(PetInfo.Class)
{
    public override bool Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        var cat = home.GetCat(Cat);
        if (cat.money != Had) throw new CloudException(CloudError.AlreadyDone, "the cat's pocket money has changed");
        if (Amount <= 0) throw new CloudException(CloudError.BadRequest, "the amount must be positive");
        home.GivePocketMoney(cat, Amount);
        return true;
    });
}

/// <summary>Opens the letter of a cat that is back from an outing.</summary>
/// <param name="Left">when the cat left for the outing</param>
public sealed record OpenCatLetter([MaxSize(1_000_000)] int Cat, [MaxSize(MaxSize.Unlimited)] long Left)
    : PlayerAction<PetMeowFriendCircleInfo>(PetInfo.Class)
{
    public override PetMeowFriendCircleInfo Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        var cat = home.GetCat(Cat);
        if (!PetHomeRules.HasLetter(cat) || cat.goOutInfo.time != Left)
            throw new CloudException(CloudError.AlreadyDone, "there is no such letter, or it was opened before");
        return home.OpenLetter(cat);
    });
}

/// <summary>
/// Reads the next stage of a book. Returns the diamonds that the cat brings if it reaches a new level.
/// </summary>
/// <param name="Level">the cat's level that the player saw</param>
/// <param name="Stage">the stage of the book that the player saw</param>
public sealed record ReadBook([MaxSize(1_000_000)] int Cat, [MaxSize(1_000_000)] int Level,
    [MaxSize(1_000_000)] int Book, [MaxSize(1_000_000)] int Stage)
    : PlayerAction<int>(PetInfo.Class)
{
    public override int Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        var cat = home.GetCat(Cat);
        if (Book is < 0 or >= PetHomeRules.BookCount)
            throw new CloudException(CloudError.BadRequest, "there is no such book");
        if ((cat.level, cat.bookStage[Book]) != (Level, Stage))
            throw new CloudException(CloudError.AlreadyDone, "the cat has read on in the meantime");
        return home.ReadNextStage(cat, Book);
    });
}
