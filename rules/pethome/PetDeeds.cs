namespace Velmora.Rules;

/// <summary>
/// Updates the pet home: when the player enters it, and once a minute while they are there.
/// Returns the diamonds that bowls have yielded in the meantime.
/// </summary>
public sealed record LookIn(bool Enters) : Deed<int>(PetInfo.Class)
{
    public override int Do(Books books) => Household.In(books, home =>
    {
        int came = home.Pass(Enters);
        if (Enters) home.LookForCats();
        return came;
    });
}

/// <summary>Fills a bowl. Returns the diamonds that the old content has yielded since the last update.</summary>
/// <param name="Price">the price that the player saw</param>
/// <param name="Last">when the cat got its current food, as the player saw it</param>
public sealed record FeedCat([Most(1_000_000)] int Cat, [Most(1_000_000)] int Food, [Most(1_000_000)] int Price, [Most(Most.Any)] long Last)
    : Deed<int>(PetInfo.Class)
{
    public override int Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (cat.foodInfo.id >= 0 && cat.foodInfo.time != Last) throw new CloudException(Refused.Already, "the cat has got other food in the meantime");
        if (PetConfigInfo.OfGame.FindFoodConfig(Food) is not { } food || food.price != Price)
            throw new CloudException(Refused.BadRequest, "there is no such food, or its price has changed");
        return home.Feed(cat, food);
    });
}

/// <summary>Gives a cat a toy.</summary>
/// <param name="Price">the price that the player saw</param>
/// <param name="Last">when the cat got its current toy, as the player saw it</param>
public sealed record GiveToy([Most(1_000_000)] int Cat, [Most(1_000_000)] int Toy, [Most(1_000_000)] int Price, [Most(Most.Any)] long Last)
    : Deed<bool>(PetInfo.Class)
{
    public override bool Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (cat.toyInfo.id >= 0 && cat.toyInfo.time != Last) throw new CloudException(Refused.Already, "the cat has got another toy in the meantime");
        if (PetConfigInfo.OfGame.FindToyConfig(Toy) is not { } toy || toy.silverFish != Price)
            throw new CloudException(Refused.BadRequest, "there is no such toy, or its price has changed");
        home.Play(cat, toy);
        return true;
    });
}

/// <summary>Gives a cat silverfish as pocket money.</summary>
/// <param name="Had">the cat's pocket money that the player saw</param>
public sealed record GivePocketMoney([Most(1_000_000)] int Cat, [Most(1_000_000)] int Amount, [Most(1_000_000)] int Had) : Deed<bool>(PetInfo.Class)
{
    public override bool Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (cat.money != Had) throw new CloudException(Refused.Already, "the cat's pocket money has changed");
        if (Amount <= 0) throw new CloudException(Refused.BadRequest, "the amount must be positive");
        home.GivePocketMoney(cat, Amount);
        return true;
    });
}

/// <summary>Opens the letter of a cat that is back from an outing.</summary>
/// <param name="Left">when the cat left</param>
public sealed record OpenCatLetter([Most(1_000_000)] int Cat, [Most(Most.Any)] long Left) : Deed<PetMeowFriendCircleInfo>(PetInfo.Class)
{
    public override PetMeowFriendCircleInfo Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        return Household.HasLetter(cat) && cat.goOutInfo.time == Left ? home.OpenLetter(cat)
            : throw new CloudException(Refused.Already, "there is no such letter, or it was opened before");
    });
}

/// <summary>Reads the next stage of a book. Returns the diamonds that the cat brings if it reaches a new level.</summary>
/// <param name="Level">the cat's level that the player saw; <c>Stage</c> is the stage of the book that they saw</param>
public sealed record ReadBook([Most(1_000_000)] int Cat, [Most(1_000_000)] int Level, [Most(1_000_000)] int Book, [Most(1_000_000)] int Stage)
    : Deed<int>(PetInfo.Class)
{
    public override int Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (Book is < 0 or >= Household.BookCount) throw new CloudException(Refused.BadRequest, "there is no such book");
        return (cat.level, cat.bookStage[Book]) == (Level, Stage) ? home.Study(cat, Book)
            : throw new CloudException(Refused.Already, "the cat has read on in the meantime");
    });
}
