namespace Velmora.Client;

/// <summary>The store's kit that knows how old players are, and how long they may play today.</summary>
public interface IPlayTimeKit
{
    /// <summary>It says what it has decided at any time, and as often as it likes. A later listener takes the earlier one's place.</summary>
    void Init(StoreTerms store, Action<int, string> hear);

    /// <summary>Looks at who has signed in. What comes of it is heard.</summary>
    void Startup(string userId);

    /// <summary>The player's group; below 0: unknown.</summary>
    int AgeRange { get; }

    void EnterGame();
    void LeaveGame();
    void Exit();
}

/// <summary>Stores for computers have none: whoever plays here is taken for grown up.</summary>
sealed class NoPlayTimeKit : IPlayTimeKit
{
    Action<int, string>? hear;

    public int AgeRange => 18;

    public void Init(StoreTerms store, Action<int, string> hear) => this.hear = hear;
    public void Startup(string userId) => hear?.Invoke(PlayTime.MayPlay, "");
    public void EnterGame() { }
    public void LeaveGame() { }
    public void Exit() { }
}
