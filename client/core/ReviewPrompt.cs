namespace Velmora.Client.Core;

/// <summary>Reports positive events to the store, which decides when to ask the player for a review.</summary>
public interface IReviewPrompt
{
    void CountPositiveEvent();
}

/// <summary>The review prompt of this build's store.</summary>
public static class ReviewPrompt
{
    /// <summary>Desktop builds never ask for a review.</summary>
    sealed class NoPrompt : IReviewPrompt
    {
        public void CountPositiveEvent() { }
    }

    static readonly PerGame<IReviewPrompt> current = new(static () => new NoPrompt());
    public static IReviewPrompt Store { get => current.Value; set => current.Value = value; }
}
