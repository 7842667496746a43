namespace Velmora.Client;

/// <summary>The store's service that knows how old players are, and how long they may play today.</summary>
public interface IPlayTimeKit
{
    /// <summary>
    /// Sets the callback for the service's decisions, which may come at any time and repeatedly. A second call replaces
    /// the callback.
    /// </summary>
    /// <param name="callback">receives a decision, such as <see cref="PlayTime.MayPlay"/>, and a message</param>
    void Init(StorePlatformSettings store, Action<int, string> callback);

    /// <summary>Starts the check of the player who has signed in. The callback receives the result.</summary>
    void Startup(string userId);

    /// <summary>The player's age group, such as 18 for adults; below 0 if it is unknown.</summary>
    int AgeRange { get; }

    /// <summary>Tells the service that the player begins to play.</summary>
    void EnterGame();

    /// <summary>Tells the service that the client closes.</summary>
    void LeaveGame();

    /// <summary>Ends the signed-in player's session at the service.</summary>
    void Exit();
}

/// <summary>
/// Used on desktop computers, whose stores don't check the age of players. Everybody counts as an adult.
/// </summary>
sealed class NoPlayTimeKit : IPlayTimeKit
{
    Action<int, string>? callback;

    public int AgeRange => 18;

    public void Init(StorePlatformSettings store, Action<int, string> callback) => this.callback = callback;
    public void Startup(string userId) => callback?.Invoke(PlayTime.MayPlay, "");
    public void EnterGame() { }
    public void LeaveGame() { }
    public void Exit() { }
}
