using Velmora.Client.History;

namespace Velmora.Client.Profile;

/// <summary>
/// The profile of a player, with the match history behind the second tab. Opened from the home screen, it shows the
/// player's own profile.
/// <code>Panel.GetOrCreate&lt;PlayerView&gt;(Scene).Show(friend.User.Id, friend.User.Avatar,
/// friend.User.Nickname);</code>
/// </summary>
public sealed class PlayerView() : Panel("profile", opens: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly Widget toggle1 = null!;

    HomePageView homePageView = null!;

    /// <summary>The player who is shown; null for the signed-in player.</summary>
    (string UserId, string Url, string Name)? other;

    static UserManager CurrentUser => UserManager.Instance;

    protected override void OnCreate()
    {
        homePageView = new(this);
        toggle1.Clicked += ShowRecords;
    }

    /// <param name="url">URL of the avatar; "" if the caller doesn't know it</param>
    public void Show(string userId, string url, string name)
    {
        other = (userId, url, name);
        if (IsOpen) OnShow();
        else Open();
    }

    protected override void OnShow()
    {
        var (userId, url, name) = other ?? (CurrentUser.ObjectId, CurrentUser.Avatar, CurrentUser.UserName);
        homePageView.Show(userId, url, name);
    }

    protected override void OnHide() => other = null;

    /// <summary>
    /// Opens the match history of the player. From a match in it, the player can open another player's profile and
    /// history. Those open above this profile.
    /// </summary>
    void ShowRecords()
    {
        var (shownPlayer, history) = (other, GetClosed<PlayerRecordView>());
        string userId = other?.UserId ?? CurrentUser.ObjectId;
        history.HomePage = () =>
        {
            other = shownPlayer;
            history.SwitchTo(this);
        };
        SwitchTo(history);
        history.Show(userId);
    }
}
