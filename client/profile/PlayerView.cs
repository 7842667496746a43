using Velmora.Client.History;

namespace Velmora.Client.Profile;

/// <summary>
/// The profile of a player. The second tab leads to the match history. If the panel is opened without an argument, it
/// shows the signed-in player.
/// <code>Panel.GetOrCreate&lt;PlayerView&gt;(Scene).Show(friend.User.Id, friend.User.Avatar,
/// friend.User.Nickname);</code>
/// </summary>
public sealed class PlayerView() : Panel("profile", opens: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly Widget toggle1 = null!;

    HomePageView homePageView = null!;

    /// <summary>The player who is shown; null for the signed-in player.</summary>
    (string UserId, string Url, string Name)? other;

    static UserManager Player => UserManager.Instance;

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
        var (userId, url, name) = other ?? (Player.ObjectId, Player.Avatar, Player.UserName);
        homePageView.Show(userId, url, name);
    }

    protected override void OnHide() => other = null;

    /// <summary>
    /// Opens the match history of the player. There, players can open the profile of anybody who took part in a match.
    /// That profile opens above this one.
    /// </summary>
    void ShowRecords()
    {
        var (shownPlayer, history) = (other, GetClosed<PlayerRecordView>());
        string userId = other?.UserId ?? Player.ObjectId;
        history.OpenHomePage = () =>
        {
            other = shownPlayer;
            history.SwitchTo(this);
        };
        SwitchTo(history);
        history.Show(userId);
    }
}
