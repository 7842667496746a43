/*
 * Sets the completion flag on the account, then gives the 50 coins and 50 XP of Prizes.Lesson.
 */
namespace Velmora.Rules;

/// <summary>Completes the tutorial. The reward is given once.</summary>
public sealed record FinishLesson() : Deed<bool>(Experience.Class)
{
    public override bool Do(Books books)
    {
        // Has to come before the gifts: a repeated request stops here with nothing changed.
        if (books.Account.isCompletedNoviceGuidance) throw new CloudException(Refused.Already, "the tutorial is already completed");
        books.Account.isCompletedNoviceGuidance = true;
        books.Give(new(GiftKind.Coins, Prizes.Lesson.Coin));
        books.Give(new(GiftKind.Xp, Prizes.Lesson.Xp));
        return true;
    }
}
