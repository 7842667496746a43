namespace Velmora.Rules;

/// <summary>The first lesson is through. Its present comes once.</summary>
public sealed record FinishLesson() : Deed<bool>(Experience.Class)
{
    public override bool Do(Books books)
    {
        if (books.Account.isCompletedNoviceGuidance) throw new CloudException(Refused.Already, "he has learnt it before");
        books.Account.isCompletedNoviceGuidance = true;
        books.Give(new(GiftKind.Coins, Prizes.Lesson.Coin));
        books.Give(new(GiftKind.Xp, Prizes.Lesson.Xp));
        return true;
    }
}
