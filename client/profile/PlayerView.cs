using Velmora.Client.History;

namespace Velmora.Client.Profile;

/// <summary>
/// A cat's front door: who he is, and behind the second tab how his matches went. From home it is the player's own.
/// <code>Panel.Of&lt;PlayerView&gt;(Scene).Show(friend.User.Id, friend.User.Avatar, friend.User.Nickname);</code>
/// </summary>
public sealed class PlayerView() : Panel("profile", opens: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly Widget toggle1 = null!;

    HomePageView homePageView = null!;

    /// <summary>Who is shown; null: the player himself.</summary>
    (string UserId, string Url, string Name)? other;

    static UserManager Player => UserManager.Instance;

    protected override void OnCreate()
    {
        homePageView = new(this);
        toggle1.Clicked += ShowRecords;
    }

    /// <param name="url">the address of his picture; "" when the caller doesn't know it</param>
    public void Show(string userId, string url, string name)
    {
        other = (userId, url, name);
        if (IsOpen) OnShow();
        else Open();
    }

    protected override void OnShow()
    {
        var (userId, url, name) = other ?? (Player.ObjectId, Player.Avatar, Player.UserName);
        homePageView.Show(userId, url, name);
    }

    protected override void OnHide() => other = null;

    /// <summary>One match of them may lead to somebody else's page, and that to his matches: those lie over the first ones.</summary>
    void ShowRecords()
    {
        var (shown, history) = (other, Free<PlayerRecordView>());
        string userId = other?.UserId ?? Player.ObjectId;
        history.HomePage = () =>
        {
            other = shown;
            history.TurnTo(this);
        };
        TurnTo(history);
        history.Show(userId);
    }
}
