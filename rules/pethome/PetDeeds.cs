namespace Velmora.Rules;

/// <summary>
/// The player looks after his cats: when he comes in, and once a minute while he is there. Tells the diamonds that bowls have
/// yielded meanwhile.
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

/// <summary>Fills a bowl. Tells the diamonds that what was in it has yielded since he looked.</summary>
/// <param name="Price">that he was shown</param>
/// <param name="Last">when she got what is in it now, as he sees it</param>
public sealed record FeedCat([Most(1_000_000)] int Cat, [Most(1_000_000)] int Food, [Most(1_000_000)] int Price, [Most(Most.Any)] long Last)
    : Deed<int>(PetInfo.Class)
{
    public override int Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (cat.foodInfo.id >= 0 && cat.foodInfo.time != Last) throw new CloudException(Refused.Already, "she has got something else meanwhile");
        if (PetConfigInfo.OfGame.FindFoodConfig(Food) is not { } food || food.price != Price)
            throw new CloudException(Refused.BadRequest, "there is no such food, or it has another price");
        return home.Feed(cat, food);
    });
}

/// <summary>Gives her something to play with.</summary>
/// <param name="Price">that he was shown</param>
/// <param name="Last">when she got the toy that she has now, as he sees it</param>
public sealed record GiveToy([Most(1_000_000)] int Cat, [Most(1_000_000)] int Toy, [Most(1_000_000)] int Price, [Most(Most.Any)] long Last)
    : Deed<bool>(PetInfo.Class)
{
    public override bool Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (cat.toyInfo.id >= 0 && cat.toyInfo.time != Last) throw new CloudException(Refused.Already, "she has got another one meanwhile");
        if (PetConfigInfo.OfGame.FindToyConfig(Toy) is not { } toy || toy.silverFish != Price)
            throw new CloudException(Refused.BadRequest, "there is no such toy, or it has another price");
        home.Play(cat, toy);
        return true;
    });
}

/// <summary>Puts silverfish into a cat's own purse.</summary>
/// <param name="Had">what is in there, as he sees it</param>
public sealed record GivePocketMoney([Most(1_000_000)] int Cat, [Most(1_000_000)] int Amount, [Most(1_000_000)] int Had) : Deed<bool>(PetInfo.Class)
{
    public override bool Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (cat.money != Had) throw new CloudException(Refused.Already, "she has another amount by now");
        if (Amount <= 0) throw new CloudException(Refused.BadRequest, "this is no gift");
        home.GivePocketMoney(cat, Amount);
        return true;
    });
}

/// <summary>She is back and tells of her trip.</summary>
/// <param name="Left">when she set out</param>
public sealed record OpenCatLetter([Most(1_000_000)] int Cat, [Most(Most.Any)] long Left) : Deed<PetMeowFriendCircleInfo>(PetInfo.Class)
{
    public override PetMeowFriendCircleInfo Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        return Household.HasLetter(cat) && cat.goOutInfo.time == Left ? home.OpenLetter(cat)
            : throw new CloudException(Refused.Already, "there is no such letter any more");
    });
}

/// <summary>She reads on in one of her books. Tells the diamonds that she brings if that makes her grow up a level.</summary>
/// <param name="Level">hers, as he sees it, and how far she has read that book</param>
public sealed record ReadBook([Most(1_000_000)] int Cat, [Most(1_000_000)] int Level, [Most(1_000_000)] int Book, [Most(1_000_000)] int Stage)
    : Deed<int>(PetInfo.Class)
{
    public override int Do(Books books) => Household.In(books, home =>
    {
        var cat = home.Cat(Cat);
        if (Book is < 0 or >= Household.BookCount) throw new CloudException(Refused.BadRequest, "there is no such book");
        return (cat.level, cat.bookStage[Book]) == (Level, Stage) ? home.Study(cat, Book)
            : throw new CloudException(Refused.Already, "she has read on meanwhile");
    });
}
