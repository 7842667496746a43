namespace Velmora.Client.Core;

/// <summary>Stores ask players what they think of a game, and choose the moment themselves: the game only tells them when it went well.</summary>
public interface IReviewPrompt
{
    void CountPositiveEvent();
}

/// <summary>The store of this build.</summary>
public static class ReviewPrompt
{
    /// <summary>On a desktop nobody asks.</summary>
    sealed class Nobody : IReviewPrompt
    {
        public void CountPositiveEvent() { }
    }

    static readonly PerGame<IReviewPrompt> own = new(static () => new Nobody());
    public static IReviewPrompt Store { get => own.Value; set => own.Value = value; }
}
